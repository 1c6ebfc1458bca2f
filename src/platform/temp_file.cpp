#include "platform/temp_file.h"

#include "host/files.h"
#include "log/log.h"
#include "platform/guid.h"

CPath CEnvironment::MakeTempFile(std::string_view prefix, const CDir& folder) {
    return folder /
           (std::string(prefix.substr(0, 8)) + "-" + CGuid::generate().toString() + ".tmp");
}

TempFileMaker::TempFileMaker(std::string_view prefix, const CDir& folder)
    : CFile(CEnvironment::MakeTempFile(prefix, folder)) {
    // So that nobody else has it open from before it was protected.
    const host::ErrorCode code = host::replaceFile(path(), "", FilePerms::ownerOnly().rule());
    if (code)
        LOG(UTIL, WARNING) << "can't make " << path() << " -- " << host::errorText(code);
    if (openMode("r+b"))
        removeOnDestroy();
}
