#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <string>
#include <string_view>

#include "security/wiped.h"

// For tests of what becomes of secrets.
namespace security {

// A password that no memory holds but that of the code under test.
struct Password {
    size_t length;

    char operator[](size_t i) const {
        return static_cast<char>('a' + (i + 3) * length * 2654435761 / 65536 % 26);
    }
};

// Whether a core file written now would show the second half of the password, as UTF-8 or UTF-16.
// Memory that is released loses its beginning to the allocator.
inline bool isInMemory(const Password& password) {
    const auto isAt = [&password](const char* at, size_t width) {
        for (size_t i = password.length / 2; i < password.length; ++i, at += width)
            if (at[0] != password[i] || (width == 2 && at[1] != 0))
                return false;
        return true;
    };

    static char chunk[1 << 20];
    const ssize_t overlap = 2 * password.length;
    const int memory = open("/proc/self/mem", O_RDONLY);
    bool found = false;
    const auto search = [&](size_t from, size_t to) {
        for (; from < to && !found; from += sizeof chunk - overlap) {
            const ssize_t size = pread(memory, chunk, std::min(sizeof chunk, to - from), from);
            const char* const end = chunk + std::max<ssize_t>(size - overlap, 0);
            for (const char* at = chunk; at < end && !found; ++at) {
                at = static_cast<const char*>(memchr(at, password[password.length / 2], end - at));
                if (!at)
                    break;
                found = isAt(at, 1) || isAt(at, 2);
            }
        }
    };

    std::ifstream maps("/proc/self/smaps");
    size_t from = 0, to = 0;
    for (std::string line; std::getline(maps, line);) {
        char access[5];
        size_t begin, end;
        if (sscanf(line.c_str(), "%zx-%zx %4s", &begin, &end, access) == 3) {
            from = begin;
            to = access[1] == 'w' ? end : begin;
        } else if (line.starts_with("VmFlags:") && line.find(" dd") == line.npos) {
            search(from, to);
        }
    }
    close(memory);
    return found;
}

inline WipedVector<char> bytesOf(const Password& password, std::string_view before = "",
                                 std::string_view after = "") {
    WipedVector<char> bytes(before.begin(), before.end());
    for (size_t i = 0; i < password.length; ++i)
        bytes.push_back(password[i]);
    bytes.insert(bytes.end(), after.begin(), after.end());
    return bytes;
}

}  // namespace security
