/*
 * Sends a crash dump to the site's collector as an HTTPS form, then clears it away. reportCrash()
 * runs two stages: sendIfDue() asks the callback, checks the pause since the last report,
 * completes the fields and posts them; cleanUp() and removeOldDumps() follow even if sending has
 * failed. The count and the time of the last report are kept in an INI file for the user, as each
 * crash is reported by a new process.
 */
#include "crash/crash_report.h"

#include <cstdlib>
#include <filesystem>
#include <stdexcept>

#include "config/ini_file_config_db.h"
#include "config/registry_config_db.h"
#include "config/site_settings.h"
#include "log/log.h"
#include "platform/environment.h"
#include "platform/file.h"
#include "platform/folders.h"
#include "runtime/clocks.h"
#include "socket/host_port_pair.h"
#include "socket/socket_watch.h"
#include "socket/tls_socket.h"
#include "text/strings.h"

using namespace std::chrono_literals;

namespace {

constexpr int64_t shortestPause = 3601;   // seconds
constexpr uintmax_t mostBytes = 8 << 20;  // of all files together

// Three products written one after the other, so digits only and at most 30 of them. The factors
// are unsigned, so a product that is too large wraps around and doesn't overflow.
std::string makeBoundary() {
    std::string boundary;
    for (int i = 0; i < 3; ++i)
        boundary += std::to_string(uint32_t(rand()) * uint32_t(rand()));
    return boundary;
}

// The files as parts of the report. One that can't be sent leaves the reason among the fields.
std::string fileParts(CrashReport& report, const std::string& boundary) {
    std::string parts;
    int number = -1;
    for (const auto& [name, path] : report.files) {
        // A file that is skipped uses up its number too: if the second of three can't be opened,
        // the parts are FILE0 and FILE2.
        const std::string part = "FILE" + std::to_string(++number);
        CFile file;
        if (!file.open(path, "rb")) {
            report.fields[name] =
                "open failed, error = " + std::to_string(file.lastError()) + " -- " + path.path();
            continue;
        }
        std::error_code error;
        const uintmax_t size = std::filesystem::file_size(path.path(), error);
        LOG(NONE, INFO) << part << "=" << path.path() << " (" << size << ")";
        // A failed file_size returns the largest value there is. Testing `size` by itself first
        // keeps the sum from wrapping around. `parts` includes the headers, so a file of exactly 8
        // MiB fits only as the first one sent.
        if (error || size > mostBytes || parts.size() + size > mostBytes) {
            LOG(NONE, INFO) << " TOO BIG, SKIPPED";
            report.fields[name] = std::to_string(size) + " too big, skipped";
            continue;
        }
        std::string content(size, '\0');
        // The file may have become shorter since its size was taken. What wasn't read is cut off,
        // so no padding is sent.
        content.resize(file.read(content.data(), 1, size));
        parts += "--" + boundary + "\r\nContent-Disposition: form-data; name=\"" + part +
                 "\"; filename=\"" + name + "\"\r\nContent-Type: application/octet-stream\r\n\r\n" +
                 content + "\r\n";
    }
    return parts;
}

std::string buildBody(CrashReport& report, const std::string& boundary) {
    LOG(NONE, INFO) << "------------ BEGIN CRASHDUMP ------------";
    // Before the fields are written, as fileParts() adds the reasons for skipped files to them. In
    // the body the fields still come first.
    const std::string files = fileParts(report, boundary);
    std::string body;
    for (const auto& [name, value] : report.fields) {
        LOG(NONE, INFO) << name << "=" << value;
        body += "--" + boundary + "\r\nContent-Disposition: form-data; name=\"" + name +
                "\"\r\n\r\n" + value + "\r\n";
    }
    LOG(NONE, INFO) << "------------  END  CRASHDUMP ------------";
    return body + files + "--" + boundary + "--\r\n";
}

// A dump may hold anything that the process knew, so it goes to nobody who only claims to be the
// collector.
void connectToCollector(CTCPSSLClientSocket& socket) {
    // Returns only with a verified connection and throws otherwise. As post() writes nothing
    // before that, no part of the dump reaches a stranger.
    const std::string collector = getSiteSetting("CRASH_HOST");
    const auto address = net::splitHostPort(collector);
    if (!address)
        throw std::runtime_error("there is no collector");
    // The port is negative when the setting names only a host.
    const net::HostPortPair target(address->host,
                                   address->port < 0 ? 443 : uint16_t(address->port));
    if (!socket.connect(target.host(), target.port(), {20s}))
        throw std::runtime_error("can't connect to " + collector);
    if (!socket.isVerified())
        throw std::runtime_error("can't verify the identity of " + collector);
}

// Makes one attempt. Failing to connect throws, failing to write is logged, and the response is
// only logged too: whatever the collector says, the dump is cleaned up afterwards.
void post(const std::string& body, const std::string& boundary) {
    SocketWatch watch({25s});  // the crashed process waits for a minute
    CTCPSSLClientSocket socket;
    connectToCollector(socket);
    const std::string request = "POST / HTTP/1.0\r\nHost: " + socket.getRemoteHost() +
                                "\r\nUser-Agent: KS-CrashDump\r\n"
                                "Content-Type: multipart/form-data; boundary=" +
                                boundary + "\r\nContent-Length: " + std::to_string(body.size()) +
                                "\r\n\r\n" + body;
    int error;
    // A short write counts as a failure too, since the collector would wait for the rest of the
    // announced length.
    if (socket.writeString(request, error) != int(request.size())) {
        LOG(NONE, ERROR) << "HttpsPost error " << error;
        return;
    }
    // A new limit for the response. 25 and 30 seconds together stay below the minute.
    watch.restart({30s});
    char line[1024];
    int length;
    do {
        // A line longer than the buffer arrives in pieces, with an error of -1 that lets the loop
        // go on. A negative length or a positive error ends it.
        length = socket.readLine(line, sizeof line, error);
        const std::string_view text = line;
        if (text.starts_with("NS-") || text.starts_with("KS-") || text.starts_with("HTTP"))
            LOG(NONE, ERROR) << "CrashDump response: " << text;
    } while (length >= 0 && error <= 0);  // -1: there is more of the line
}

void sendIfDue(const CPath& dump, CrashReport& report) {
    // Asked before the counter is touched, so a crash that the program doesn't want to report is
    // neither counted nor starts a new pause. What the callback adds lands in this same report.
    if (report.isWanted && !report.isWanted(report)) {
        LOG(NONE, INFO) << "not sending crashdump -- callback returned false";
        return;
    }
    // One file for each user, with a section for each program, so that one program's crashes don't
    // hold up the reports of another.
    CINIFileConfigDB counter(CEnvironment::GetSystemTempDir() /
                                 ("kscs-" + CEnvironmentUser::GetCurrentProcessUserId() + ".ini"),
                             CEnvironment::GetExePath().getFileName());
    // Read before it is set back to 0 below, as the report still needs it. After a report, three
    // crashes within the pause raise it to 3, and the next report says 3.
    const int count = counter.getInt("count");
    if (clocks::isRecent(stringToInt64(counter.getValue("last-send")), shortestPause)) {
        counter.setInt("count", count + 1);
        LOG(NONE, INFO) << "not sending crashdump -- crashing too frequently";
        return;
    }
    // Now, as one that can't be sent isn't tried again either.
    counter.setInt("count", 0);
    counter.setValue("last-send", std::to_string(clocks::wallSeconds()));
    // Replaces a file that the caller may have listed under this name.
    report.files["crash.dmp"] = dump;
    // merge() leaves existing names alone, so the caller's fields win over these.
    report.fields.merge(std::map<std::string, std::string>{
        {"Company", getSiteSetting("COMPANY")},
        {"CrashCountSinceLastSend", std::to_string(count)},
        {"NSPlatform", "Win32"},
        {"NSProduct", toUpper(getSiteSetting("TOUCHID"))},
        {"NSProductVersion", CEnvironment::GetBuildVersion()},
        {"OS", CEnvironment::GetWindowsProductName()},
        {"OSVersion", CEnvironment::GetOSVersionString()},
    });
    const std::string boundary = makeBoundary();
    post(buildBody(report, boundary), boundary);
}

bool isLastDumpWanted() {
    return CRegistryConfigDB(host::Hive::LocalMachine, "SOFTWARE\\Olvane")
               .getInt("DisableCrashdumpCleanup") == 1;
}

void cleanUp(const CPath& dump) {
    if (isLastDumpWanted()) {
        const std::string last = dump.getDirectory(true) + "last-dump.dmp";
        LOG(NONE, INFO) << "preserving last dump file as " << last;
        // 0 is success. After a failure the code goes on to remove the dump, so it doesn't stay
        // under its own name.
        if (CFile(dump).renameTo(last) == 0)
            return;
        LOG(NONE, ERROR) << "renamed to last-dump.dmp failed (file exists as different user?) -- "
                            "removing dump file";
    } else {
        LOG(NONE, INFO) << "removing dump file";
    }
    CFile::remove(dump);
}

// Those of crashes that nobody could report, as this program didn't start then for instance.
void removeOldDumps(const CPath& dump) {
    // Far longer than post() takes, so a dump that another process is still sending isn't deleted
    // under it.
    constexpr auto longestReport = 10min;
    std::error_code error;
    // With an error code the iterator doesn't throw: a folder that can't be read ends the loop,
    // and the next crash gets another try.
    for (std::filesystem::directory_iterator entry(dump.getDirectory(true), error), end;
         !error && entry != end; entry.increment(error)) {
        const std::filesystem::path& file = entry->path();
        std::error_code isGone;
        // Only names made of digits, such as 1234.dmp. That spares last-dump.dmp and the files of
        // others.
        const bool isOurs = file.extension() == ".dmp" && file.stem().string().find_first_not_of(
                                                              "0123456789") == std::string::npos;
        // Another process may delete the file between the listing and this question. `isGone` is
        // set by last_write_time(), so it can only be tested after it.
        if (isOurs &&
            std::filesystem::file_time_type::clock::now() - entry->last_write_time(isGone) >
                longestReport &&
            !isGone)
            CFile::remove(file.string());
    }
}

}  // namespace

void reportCrash(const CPath& dump, CrashReport report) {
    try {
        sendIfDue(dump, report);
    } catch (const std::exception& error) {
        LOG(NONE, ERROR) << "HttpsPost: exception -- " << error.what();
    }
    // A block of its own, so that an exception while sending doesn't keep the dump from being
    // removed.
    try {
        cleanUp(dump);
        removeOldDumps(dump);
    } catch (const std::exception& error) {
        LOG(NONE, ERROR) << "exception in -sendcrash cleanup -- " << error.what();
        // If the cleanup itself has thrown, the dump is still deleted, even one that was to be
        // kept.
        CFile::remove(dump);
    }
}
