#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <system_error>

#include "platform/path.h"

// What lies in a folder, one entry after the other, in no order:
//
//     CDirEnum files(folder, CDirEnum::Files);
//     while (const auto file = files.next())
//         size += file->size;
//     if (files.lastError()) ...
//
// A link counts as what it leads to. Names with "\" or double quotes are left out, as their paths
// would mean other files; CDir::removeTree() removes those, too.
class CDirEnum {
public:
    enum Kinds { Files = 1, Folders = 2, Others = 4, All = 7 };
    struct Entry {
        CPath path;
        Kinds kind;
        int64_t size;              // of a file, else 0
        int64_t modificationTime;  // seconds since 1970
    };

    explicit CDirEnum(const CPath& folder, int kinds = All);

    // None at the end, and when the folder can't be read any further.
    std::optional<Entry> next();
    // An errno; 0: that was all.
    int lastError() const { return m_error.value(); }

private:
    const int m_kinds;
    std::error_code m_error;
    std::filesystem::directory_iterator m_next;
};
