#pragma once

#include <cstdint>
#include <string>

#include "config/config_db.h"
#include "wire/fennor_version.h"

// What the agent knows of its own build, and what it remembers of its attempts to get another.
// It all lies in the settings, so make one wherever it is needed.
class CAutoUpdaterClient {
public:
    explicit CAutoUpdaterClient(AConfigDB& settings) : m_settings(settings) {}

    // The installed build. Empty when the installation hasn't written it down.
    FennorVersion clientVersion() const;

    // The appliance gives it out at the login and wants it back with a request for an installer.
    std::string updateToken() const;
    void setUpdateToken(const std::string& token);

    // Until then (since 1970) the agent asks for no update; 0: whenever it is told to.
    int64_t autoUpdateDelayTimestamp() const;
    // Counts an attempt and puts the next one off, by a minute at first and by six hours at last.
    // Throws std::runtime_error when that can't be stored, as attempts would have no limit then.
    void beginAttempt();

    // Forgets all attempts and deletes the installers that they left.
    void clearAutoUpdateState();

private:
    AConfigDB& m_settings;
};
