#pragma once

#include <chrono>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

namespace tavlo {

// What somebody else may have this process log, whatever he makes it do: 256 KiB in ten minutes, in
// lines that are cut to 2000 bytes. The line that is too much says so, those that follow are left
// out.
//
//     tavlo::Share m_share{"alice"};       // one for each user
//     ...
//     const tavlo::Sharing his(m_share);   // for what this thread logs in this scope
class Share {
public:
    explicit Share(std::string owner) : m_owner(std::move(owner)) {}

    // The text that may be logged in place of this one, or none.
    std::string take(std::string_view text);

private:
    const std::string m_owner;
    std::mutex m_mutex;
    std::chrono::microseconds m_end{};  // of the ten minutes
    size_t m_used = 0;
};

class Sharing {
public:
    explicit Sharing(Share& share);
    ~Sharing();
    Sharing(const Sharing&) = delete;
    Sharing& operator=(const Sharing&) = delete;

private:
    Share* const m_outer;
};

}  // namespace tavlo
