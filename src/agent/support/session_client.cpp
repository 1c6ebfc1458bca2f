#include "agent/support/session_client.h"

#include <algorithm>
#include <filesystem>
#include <stdexcept>
#include <vector>

#include "config/site_settings.h"
#include "crypto/hash.h"
#include "log/log.h"
#include "platform/environment.h"
#include "platform/file.h"
#include "platform/folders.h"
#include "runtime/thread.h"
#include "socket/http_request.h"
#include "socket/socket_watch.h"
#include "text/strings.h"

using namespace std::chrono_literals;
using namespace std::string_view_literals;
using crypto::hash::sha256OfFile;

namespace harlen {
namespace {

constexpr int64_t secondsBetweenChecks = 300;
constexpr size_t shortestStartInfo = 30;
constexpr size_t longestHash = 256;
constexpr int64_t largestProgram = 150 << 20;
constexpr auto copyPrefix = "launch-"sv;

bool isValid(const std::string& startInfo) {
    if (startInfo.size() >= shortestStartInfo)
        return true;
    LOG(NONE, NOTICE) << "ignoring invalid spawnSession request";
    return false;
}

bool haveSameContent(const CPath& a, const CPath& b) {
    const std::string digest = sha256OfFile(a);
    return !digest.empty() && digest == sha256OfFile(b);
}

// The hash comes from outside, and need not be one.
std::string cacheFileName(std::string hash, const std::string& name) {
    std::ranges::replace_if(
        hash, [](char c) { return "/\\\0"sv.find(c) != std::string_view::npos; }, '_');
    return hash + "-" + name;
}

// Those that this one replaces, and their copies, but for one that still runs. Their names begin
// with the digest.
void removeOldPrograms(const std::string& present) {
    constexpr size_t digestSize = 64;
    for (const CDir& folder : {CEnvironment::GetCacheDir(), CEnvironment::GetTempDir()}) {
        for (const CPath& file : CPath::listEntries(folder)) {
            std::string name = file.getFileName();
            if (name.starts_with(copyPrefix))
                name.erase(0, copyPrefix.size());
            if (name != present && name.find_first_not_of("0123456789abcdefABCDEF") == digestSize &&
                name[digestSize] == '-' && CFile().open(file, "ab"))
                CFile::remove(file);
        }
    }
}

// Returns the digest of what it has written.
std::string saveBody(CHTTPResponse& response, CFile& file) {
    LOG(NONE, INFO) << "starting download of WQC";
    const auto digest = crypto::hash::engine().createStream(crypto::hash::Algorithm::SHA256);
    std::vector<char> piece(65536);
    int64_t total = 0;
    while (const int size = response.read(piece.data(), int(piece.size()))) {
        total += size;
        if (total > largestProgram)
            throw std::runtime_error("file size has exceeded sanity limit");
        digest->update(piece.data(), size_t(size));
        file.writeString({piece.data(), size_t(size)});
        LOG(NONE, DBG1) << "size downloaded of WQC: " << total;
    }
    if (!file.close())
        throw std::runtime_error("error while writing to file: " + file.path());
    LOG(NONE, INFO) << "download of WQC complete";
    return digest->final().toHex();
}

// A session may still run from the copy of an earlier one, which is then replaced, not changed.
std::string makeLaunchCopy(const CPath& program) {
    const CPath copy =
        CEnvironment::GetTempDir() / (std::string(copyPrefix) + program.getFileName());
    if (!CFile::copy(program, copy) && !haveSameContent(program, copy))
        throw std::runtime_error("can't copy " + program.path() + " to " + copy.path());
    return copy.path();
}

}  // namespace

void SessionClient::spawnSession(const std::string& startInfo) {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::spawnSession");
    constexpr int mostWaiting = 10;
    const auto prepare = [this, startInfo, now = clocks::monotonicSeconds()] {
        prepareSession(startInfo, now, desktopOfConsole);
    };
    if (isValid(startInfo) && !m_worker.perform(prepare, mostWaiting))
        LOG(NONE, ERROR) << "ignoring spawnSession request since too many others wait";
}

void SessionClient::spawnSessionFromLink(const std::string& startInfo, const std::string& user,
                                         const Desktop& desktop) {
    constexpr int64_t secondsBetweenLinks = 10;
    if (!isValid(startInfo))
        return;
    const clocks::Seconds now = clocks::monotonicSeconds();
    const auto [found, isFirst] = m_links.try_emplace(user, now, true);
    LastLink& last = found->second;
    if (!isFirst && (last.isWaiting || now < last.time + secondsBetweenLinks)) {
        LOG(NONE, ERROR) << "ignoring a link of user " << user << " so soon after his last one";
        return;
    }
    last.time = now;
    last.isWaiting = true;
    m_linkWorker.perform([this, startInfo, now, desktop, &last] {
        prepareSession(startInfo, now, [&] { return desktop; });
        last.isWaiting = false;
    });
}

void SessionClient::prepareSession(const std::string& startInfo, clocks::Seconds ordered,
                                   const FindDesktop& findDesktop) {
    const char* step = "downloading wqc installer";
    try {
        const std::string program = downloadPatiently(ordered);
        step = "launching wqc";
        m_delegator->defer([this, copy = makeLaunchCopy(program), startInfo,
                            desktop = findDesktop()] { launch(copy, startInfo, desktop); });
    } catch (const std::exception& error) {
        LOG(NONE, ERROR) << "exception while " << step << " -- " << error.what();
    }
}

// One lost answer must not cost a session that somebody waits for.
std::string SessionClient::downloadPatiently(clocks::Seconds ordered) {
    constexpr int64_t secondsToTry = 120;
    for (std::chrono::seconds pause = 1s;; pause = std::min<std::chrono::seconds>(2 * pause, 15s)) {
        try {
            return download_wqc();
        } catch (const std::exception& error) {
            if (clocks::monotonicSeconds() + pause.count() > ordered + secondsToTry)
                throw;
            LOG(NONE, NOTICE) << "downloading wqc installer again in " << pause.count() << " s -- "
                              << error.what();
        }
        if (!interruptibleSleep(pause))
            throw std::runtime_error("stopped while waiting to try again");
    }
}

void SessionClient::launch(const std::string& program, const std::string& startInfo,
                           const Desktop& desktop) {
    if (eventLaunchWQC.connectionCount() == 0)
        LOG(HARLEN_CLIENT, ERROR) << "no slots connected to eventLaunchWQC";
    try {
        eventLaunchWQC.emit(program, startInfo, desktop);
    } catch (const std::exception& error) {
        LOG(NONE, ERROR) << "exception while launching wqc -- " << error.what();
    }
}

std::string SessionClient::download_wqc() {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::download_wqc");
    const auto lock = host::lockWithin(m_mutex, host::Wait{-1ms, &AThread::current().stopFlag()});
    if (!lock)
        throw std::runtime_error("stopped while waiting for another download");

    const std::string hash = findCachedHash();
    if (!hash.empty() && m_lastCheck &&
        clocks::monotonicSeconds() < *m_lastCheck + secondsBetweenChecks) {
        LOG(HARLEN_CLIENT, INFO)
            << "returning cached path since we have already downloaded/checked in the last 300s";
        return m_settings.cachedWqcPath();
    }

    const auto socket = m_factory.connectHTTP(true, 300);
    if (!socket)
        throw std::runtime_error("could not connect to download wqc");
    CHTTPRequest request(getSiteSetting("WWWHOST"), CHTTPRequest::Get10, "/get_wqc");
    request.setParameter("platform", CEnvironment::GetPlatformName());
    request.setParameter("legacy_response", "1");
    request.setParameter("hash", hash);
    LOG(HARLEN_CLIENT, DBG1) << "requesting platform: [" << CEnvironment::GetPlatformName() << "]";

    // Each step may take a minute, but an appliance that says a byte a minute is none.
    const SocketWatch watch({1h});
    CHTTPResponse response = request.beginResponse(*socket, {1min});
    const unsigned status = response.getStatusCode();
    std::string path;
    if (status == 304 && !hash.empty())
        path = m_settings.cachedWqcPath();
    else if (status == 200)
        path = store(response);
    else
        throw std::runtime_error("unhandled http status code: " + std::to_string(status));
    m_lastCheck = clocks::monotonicSeconds();
    return path;
}

// Empty unless the program is there as it was downloaded.
std::string SessionClient::findCachedHash() {
    const CPath path = m_settings.cachedWqcPath();
    const std::string recorded = m_settings.cachedWqcHash();
    if (recorded.empty() || path.path().empty() || !path.exists())
        return {};
    const std::string actual = sha256OfFile(path);
    if (actual == recorded)
        return recorded;

    if (actual.empty())
        LOG(NONE, NOTICE) << "downloaded wqc [" << path.path()
                          << "] doesn't exist or couldn't be opened -- forcing re-download";
    else
        LOG(NONE, NOTICE) << "downloaded wqc's [" << path.path() << "] actual hash [" << actual
                          << "] doesn't match the recorded hash [" << recorded
                          << "] -- forcing re-download";
    CFile::remove(path, true);
    return {};
}

// The answer is a line of success, the program's name, its hash and the program.
std::string SessionClient::store(CHTTPResponse& response) {
    response.readCheck("0 Successful");
    const std::string name = response.readString();
    LOG(NONE, INFO) << "wqc baseFilename: " << name;
    if (name.empty())
        throw std::runtime_error("no baseFilename returned during WQC pull");
    if (name.find_first_of("/\\\0"sv) != name.npos)
        throw std::runtime_error("rejecting baseFilename contains that '/'");
    const std::string hash = response.readString();
    LOG(NONE, INFO) << "wqc hash: " << hash;
    if (hash.empty())
        throw std::runtime_error("no hash returned during WQC pull");
    if (hash.size() > longestHash)
        throw std::runtime_error("hash length returned during WQC pull");

    const CPath path = CEnvironment::GetCacheDir() / cacheFileName(hash, name);
    CFile file;
    if (!file.open(path.path() + ".tmp", "wb"))
        throw std::runtime_error("error opening for write: " + path.path() + ".tmp");
    file.removeOnDestroy();
    if (!equalsIgnoreCase(saveBody(response, file), hash))
        throw std::runtime_error("downloaded wqc does not match its hash");
    // It runs as the user at the console.
    std::filesystem::permissions(file.path(), std::filesystem::perms(0755));
    if (file.renameTo(path) != 0)
        throw std::runtime_error("error renaming downloaded WQC");

    m_settings.setCachedWqcHash(hash);
    m_settings.setCachedWqcPath(path.path());
    removeOldPrograms(path.getFileName());
    return path.path();
}

}  // namespace harlen
