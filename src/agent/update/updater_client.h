#pragma once

#include <cstdint>
#include <exception>
#include <stdexcept>
#include <string>
#include <vector>

#include "config/config_db.h"
#include "platform/file.h"
#include "runtime/signals.h"
#include "wire/fennor_version.h"

// What becomes of the program while an installer runs. The numbers come from the appliance.
enum class ExecuteBehavior : int64_t {
    EndAgent = 1,
    Wait = 2,  // a package's success ends it, too
    GoOn = 3,
};

struct Installer {
    CFile file;  // is deleted with this object, unless whoever runs it keeps it
    std::vector<std::string> arguments;
    ExecuteBehavior behavior;
    bool asConsoleUser = false;  // in the session of the user at the machine; not for packages
};

// What a program knows of its own build, and how it gets another.
//
// What it remembers of its attempts lies in the settings, so make one wherever it is needed. A
// program that has to be told of an upgrade, or to hand it to somebody else, derives its own.
class CAutoUpdaterClient {
public:
    // The installer has failed.
    struct UpdateException : std::runtime_error {
        UpdateException(int code, const std::string& text)
            : std::runtime_error(text), exitCode(code) {}
        int exitCode;  // -1: it didn't start
    };
    // The user has to get the new build by himself, from this host.
    struct ManualUpdateException : std::runtime_error {
        ManualUpdateException(std::string appliance, const std::string& text)
            : std::runtime_error("ManualUpdateException -- " + text),
              host(std::move(appliance)),
              message(text) {}
        std::string host, message;
    };
    // From an executeUpdateFile() that leaves the installer to somebody else and goes on.
    struct IgnoringUpdateExecution : std::exception {};

    explicit CAutoUpdaterClient(AConfigDB& settings);
    virtual ~CAutoUpdaterClient() = default;

    AConfigDB& settings() const { return m_settings; }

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
    // The next attempt counts as the first, and may come at once.
    void forgetAttempts();
    // That, and deletes the installers that they left.
    void clearAutoUpdateState();

    // Of a download: the appliance, and how many bytes have come; those to come when it starts.
    signals::signal<std::string, int, bool> eventProgress;
    // Tells it. False cancels the download.
    virtual bool softwareUpdateProgress(const std::string& host, int64_t bytes, bool isStarting);

    // Runs an installer whose publisher has been checked. Returns when it leaves this program
    // running. Throws std::runtime_error when it fails and when the thread is asked to stop
    // meanwhile; the installer goes on then.
    virtual void executeUpdateFile(const FennorVersion& version, Installer& installer);
    // So that the new build can take this one's place. Doesn't return.
    virtual void terminateProcess();

private:
    AConfigDB& m_settings;
};
