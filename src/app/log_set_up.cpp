#include "app/log_set_up.h"

#include <string>
#include <vector>

#include "config/site_settings.h"
#include "host/files.h"
#include "host/session.h"
#include "log/config.h"
#include "log/log.h"
#include "platform/environment.h"
#include "platform/folders.h"
#include "socket/address.h"
#include "socket/local_network.h"

namespace {

std::vector<CDir> configurationFolders() {
    std::vector<CDir> folders = {CEnvironment::GetWindowsDir(),
                                 host::folder(host::Folder::Programs)};
    // Nobody else's files may tell a service where to write.
    if (!CEnvironment::IsElevated())
        folders.insert(folders.end(), {CEnvironment::GetHomeDir(), CEnvironment::GetDesktopDir()});
    return folders;
}

CPath findConfiguration() {
    const std::string company = getSiteSetting("COMPANY");
    const std::string names[] = {
        "tavlo-" + getSiteSetting("CLIENT_CNAME") + "-" + company + ".ini",
        "tavlo-" + company + ".ini",
        "tavlo.ini",
    };
    const std::vector<CDir> folders = configurationFolders();
    for (const char* ending : {"", ".txt"}) {  // editors like to add one
        for (const CDir& folder : folders) {
            for (const std::string& name : names) {
                if (const CPath path = folder / (name + ending); path.exists())
                    return path;
            }
        }
    }
    return folders[0] / names[2];  // it may come later
}

// A link to a session tells what is needed to enter it, also behind an option that is mistyped.
std::string loggableArguments(const CCmdLineArgs& arguments) {
    std::string text;
    for (std::string argument : arguments) {
        if (const size_t query = argument.find('?'); query != argument.npos)
            argument.replace(query + 1, argument.npos, "hidden");
        text += "[" + argument + "] ";
    }
    return text;
}

void logNetwork() {
    const auto interfaces = net::getNetworkInterfaces();
    if (!interfaces || interfaces->empty())
        return;
    LOG(NONE, INFO) << "Found the following NICs:";
    for (const net::NetworkInterface& each : *interfaces)
        LOG(NONE, INFO) << "NIC:" << each.name
                        << " MAC:" << net::formatMacAddress(each.hardwareAddress)
                        << " IP:" << net::addressBytesToString(each.ipAddress)
                        << " PREFIX:" << each.prefixLength;
}

}  // namespace

void setUpLog() {
    tavloSetBuiltinConfig(
        "[tavlo/fennorDefault1]\nannouncements=0\noutput=syslog\ncategory.USER=Info\n"
        "include_prefix=0\n" +
        tavloGetBuiltinConfig());
    tavloReadConfig(findConfiguration().path());
}

void logStart(const CCmdLineArgs& arguments) {
    if (!tavlo::isEnabled(tavlo::Category::NONE, tavlo::Level::INFO))
        return;
    LOG(NONE, INFO) << "Process Started";
    LOG(NONE, INFO) << "Licensed Product: " << getSiteSetting("PRODUCT");
    LOG(NONE, INFO) << "Build ID: " << getSiteSetting("BUILD_ID");
    LOG(NONE, INFO) << "Build Version: " << CEnvironment::GetBuildVersion();
    LOG(NONE, INFO) << "Build Time: " << CEnvironment::GetBuildTime();
    LOG(NONE, INFO) << "Command Line: " << loggableArguments(arguments);
    LOG(NONE, INFO) << "Session ID: " << host::ownSession();
    for (const auto& [name, value] : CEnvironment::GetSystemInfoMap())
        LOG(NONE, INFO) << name << ": " << value;
    logNetwork();
}

void tagProcess(const std::string& tag) {
    tavloSetProcessTag(CEnvironment::IsElevated() ? tag + ":E" : tag);
}
