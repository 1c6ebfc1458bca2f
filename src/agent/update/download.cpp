#include "agent/update/download.h"

#include <algorithm>
#include <cerrno>
#include <stdexcept>
#include <vector>

#include "host/files.h"
#include "log/log.h"
#include "platform/file.h"
#include "platform/folders.h"
#include "socket/socket_watch.h"

using namespace std::chrono_literals;

namespace {

// An earlier download goes, unless something keeps it there.
CPath findCacheFile() {
    const CDir folder = CEnvironment::GetCacheDir();
    CPath path;
    for (int number = 0; number <= 100; ++number) {
        path = folder / ("autoupdate-installer" + (number ? std::to_string(number) : ""));
        if (const int error = CFile::remove(path); error == 0 || error == ENOENT)
            break;
    }
    return path;
}

}  // namespace

CPath downloadInstaller(CTCPSocket& socket, int64_t size,
                        const std::function<void(int64_t bytes, int64_t size)>& progress,
                        int64_t largest) {
    const CPath path = findCacheFile();
    LOG(AUTO_UPDATER, INFO) << "downloading installer to cache location: " << path.path();
    // It holds the key of the installation. Nobody may have it open from before it was protected.
    CFile file;
    if (host::replaceFile(path.path(), "", FilePerms::ownerOnly().rule()) ||
        !file.open(path, "r+b"))
        throw std::runtime_error("error opening cache file for write: " + path.path());
    file.removeOnDestroy();

    std::vector<char> buffer(65536);
    int64_t total = 0;
    // A line that comes back after minutes may stay silent for twice as long, and one that many
    // agents share is slow for hours. Only what trickles for ever ends.
    SocketWatch watch({30min});
    int64_t counted = 0;
    const auto receive = [&](CTCPSocket::WaitTypes wait, size_t most) {
        const SocketWatch pause({10min});
        int error;
        const int length = socket.read(wait, buffer.data(), int(most), error);
        if (const host::ErrorCode over = SocketWatch::over())
            throw std::runtime_error("the installer stopped coming -- " + host::errorText(over));
        return std::string_view(buffer.data(), size_t(std::max(length, 0)));
    };
    constexpr std::string_view markedScript = "##!/";
    for (std::string_view block = receive(CTCPSocket::WaitAll, markedScript.size()); !block.empty();
         block = receive(CTCPSocket::WaitSome, buffer.size())) {
        // Scripts come with a mark before their first line.
        if (total == 0 && block == markedScript) {
            block.remove_prefix(1);
            --size;
        }
        total += int64_t(block.size());
        if (total > largest)
            throw std::runtime_error("bad filesize");
        if (total - counted >= int64_t(buffer.size())) {
            counted = total;
            watch.restart({30min});
        }
        if (!file.writeBytes(block.data(), block.size()))
            break;
        LOG(AUTO_UPDATER, DBG3) << "Received " << block.size() << " bytes [Total: " << total
                                << "] (" << (size < 1 ? 0 : total * 100 / size) << "%)";
        progress(total, size);
    }
    if (file.lastError() || !file.close())
        throw std::runtime_error("error writing cache file: " + path.path() + " -- " +
                                 std::generic_category().message(file.lastError()));
    file.removeOnDestroy(false);
    LOG(AUTO_UPDATER, NOTICE) << "Download complete [" << total << "/" << size << " bytes]";
    return path;
}
