#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// The path of a file or folder. Any text converts to one, so functions that take a path can be
// given either.
//
//     if (CPath(file).getExtension() == "msi") ...
//
// "\" is read as "/", doubled separators count once, and double quotes vanish: stored paths and
// those of the appliance may be written either way. Every question asks the disk anew.
class CPath {
public:
    CPath() = default;
    template <std::convertible_to<std::string_view> Text>
    CPath(const Text& path) : m_path(normalise(path)) {}

    const std::string& path() const { return m_path; }

    bool exists() const;
    bool isFile() const;
    bool isDirectory() const;
    bool isReadable() const;
    bool isRoot() const { return m_path == "/"; }
    // Seconds since 1970. Throws std::runtime_error when there is nothing at the path.
    int64_t getModificationTime() const;

    // Absolute, without "." and "..". Links stay as they are.
    std::string getFullPath(bool trailingSeparator = false) const;

    // "/a/b.c" has the directory "/a", the file name "b.c" and the extension "c". A separator at
    // the end doesn't matter, so a folder has a name and a directory, too.
    std::string getDirectory(bool trailingSeparator = false) const;
    std::string getFileName() const;
    std::string getExtension(bool withDot = false) const;

    static bool existsPath(const CPath& path) { return path.exists(); }

    // What a folder holds, in no order. To learn more of each, or whether that was all, use
    // CDirEnum.
    static std::vector<CPath> listEntries(const CPath& folder);

    // Creates an empty file or gives an existing one the present time. 0 or an errno.
    static int touch(const CPath& path);

private:
    static std::string normalise(std::string_view path);

    std::string m_path;
};
