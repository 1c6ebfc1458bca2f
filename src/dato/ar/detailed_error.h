#pragma once

#include <exception>
#include <string>
#include <utility>

#include "dato/ar/archiver.h"
#include "dato/ar/unarchiver.h"

// How an operation ended: well, or with a message for the user and maybe details.
struct DetailedError {
    bool success = true;
    std::string message;
    std::string details;

    std::string toString() const { return details.empty() ? message : message + " --- " + details; }
    bool operator==(const DetailedError&) const = default;
};

// The texts travel only with a failure.
dato::ar::Archiver& operator<<(dato::ar::Archiver& out, const DetailedError& error);
dato::ar::Unarchiver& operator>>(dato::ar::Unarchiver& in, DetailedError& error);

class DetailedErrorException : public DetailedError, public std::exception {
public:
    explicit DetailedErrorException(std::string text, std::string moreText = {})
        : DetailedError{false, std::move(text), std::move(moreText)}, m_what(toString()) {}

    const char* what() const noexcept override { return m_what.c_str(); }

private:
    std::string m_what;
};
