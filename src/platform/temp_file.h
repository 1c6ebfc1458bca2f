#pragma once

#include <string_view>

#include "platform/file.h"
#include "platform/folders.h"

namespace CEnvironment {

// A path that no file has yet: up to 8 characters of the prefix, "-", a GUID and ".tmp".
CPath MakeTempFile(std::string_view prefix, const CDir& folder);

}  // namespace CEnvironment

// A new file that only the present user can read, open for writing and reading. It dies with the
// object. isOpen() tells whether it could be made.
class TempFileMaker : public CFile {
public:
    explicit TempFileMaker(std::string_view prefix = "tmp",
                           const CDir& folder = CEnvironment::GetSystemTempDir());
};
