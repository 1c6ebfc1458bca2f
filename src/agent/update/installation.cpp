#include "agent/update/installation.h"

#include <filesystem>
#include <optional>
#include <stdexcept>

#include "agent/update/installed_package.h"
#include "config/site_settings.h"
#include "host/files.h"
#include "host/install/installer.h"
#include "host/process.h"
#include "log/config.h"
#include "log/log.h"
#include "platform/environment.h"
#include "platform/folders.h"
#include "platform/impersonator.h"
#include "platform/temp_file.h"
#include "runtime/thread.h"
#include "text/command_line.h"
#include "text/escaped_text.h"
#include "text/strings.h"

using namespace std::chrono_literals;
using host::Error;

host::ErrorCode verifyInstallerSignature(const std::string& path, const SignedCode& code) {
    if (!SignedCode::isSupported()) {
        LOG(UTIL, NOTICE) << "Signed code not supported/implemented on this platform. Unable to "
                             "determine trust settings";
        return Error::ForbiddenByPolicy;
    }
    const auto yesOrNo = [](bool value) { return value ? "Yes" : "No"; };
    LOG(UTIL, INFO) << "Signature Check:\tPath: [" << path << "]\tSigned: ["
                    << yesOrNo(code.isSigned()) << "]\tValid: [" << yesOrNo(code.isTrusted())
                    << "]";
    if (!code.isTrusted()) {
        LOG(UTIL, ERROR) << "Signature Check: " << host::errorText(code.trust());
        return code.trust();
    }
    for (const std::string& subject :
         escapedTextToVector(getSiteSetting("ACCEPT_CODE_SIGNING_CERT_SUBJECTS"))) {
        if (code.HasSignatureFromPublisher(SignedCodePublisher(subject))) {
            LOG(UTIL, INFO) << "Signature Check: matching subject found: [" << subject
                            << "] (pass)";
            return Error::None;
        }
    }
    LOG(UTIL, ERROR) << "The signed file's signatures subject did not match any expected subject "
                        "names (fail)";
    return Error::ForbiddenByPolicy;
}

std::string& legacyInstallDir() {
    static std::string& folder = *new std::string;
    return folder;
}

namespace {

using UpdateException = CAutoUpdaterClient::UpdateException;
using Arguments = std::vector<std::string>;

std::string installDir() {
    return legacyInstallDir().empty() ? CEnvironment::GetExeDir().path() : legacyInstallDir();
}

// An installer that starts in the agent's folders would keep them from being removed.
class AwayFromHome {
public:
    AwayFromHome() { CEnvironment::GetWindowsDir().chdir(); }
    ~AwayFromHome() { m_home.chdir(); }

private:
    const CDir m_home = getCurrentWorkingDir();
};

bool isMachineWide(AConfigDB& settings) {
    const int chosen = settings.getInt("system_install", -1);
    const bool isWide = chosen < 0 ? isRunningAsService() : chosen != 0;
    if (isWide && !CEnvironment::IsElevated())
        LOG(AUTO_UPDATER, WARNING)
            << "system_install is set but process does not have elevated rights";
    return isWide;
}

// Of a package's installation. Empty for none.
std::string installationLog() {
    return tavloLogFileBeside("-msi", tavlo::Level::DBG1);
}

Arguments msiexecCommand(const Installer& installer, AConfigDB& settings, bool machineWide,
                         const std::string& log) {
    Arguments command = {"msiexec.exe", "/qn"};
    if (!log.empty())
        command.insert(command.end(), {"/l*v", log});
    command.insert(command.end(), {"/i", installer.file.path()});

    // They are written as parts of a command line. An option among them could name another package
    // than the one that has been checked.
    for (std::string& argument : splitCommandLine(joinStrings(installer.arguments, " "))) {
        if (!argument.starts_with('/') && !argument.starts_with('-'))
            command.push_back(std::move(argument));
    }
    command.insert(command.end(), {"REMOVE_INSTALLER=1", "IS_AUTO_UPDATE=2"});
    for (const auto& [name, key] : {std::pair("PREV_UPGRADE_CODE=", "msi_upgrade_code"),
                                    std::pair("PREV_PRODUCT_CODE=", "msi_product_code")}) {
        if (const std::string code = settings.getValue(key); !code.empty())
            command.push_back(name + code);
    }
    command.push_back("PREV_APP_DATA=" + CEnvironment::GetAppDataDir().path());
    command.push_back(machineWide ? "ALLUSERS=1" : "ALLUSERS=\"\"");
    command.push_back("INSTALLDIR=" + installDir());
    return command;
}

class Installation {
public:
    Installation(CAutoUpdaterClient& updater, Installer& installer)
        : m_updater(updater), m_settings(updater.settings()), m_installer(installer) {}

    void run();

private:
    void runProgram();
    void waitForProgram(pid_t program, const CPath& output);
    void runPackage();
    void installPackage(bool machineWide);

    [[noreturn]] void failToStart(host::ErrorCode error) const {
        LOG(AUTO_UPDATER, ERROR) << "error starting '" << m_installer.file.path() << "' -- "
                                 << host::errorText(error);
        throw UpdateException(-1, m_installer.behavior == ExecuteBehavior::GoOn
                                      ? "error spawning update installer (2)"
                                      : "error spawning update installer (1)");
    }
    [[noreturn]] void leaveRunning() {
        m_installer.file.removeOnDestroy(false);
        throw std::runtime_error("the agent was stopped while the installer ran");
    }

    CAutoUpdaterClient& m_updater;
    AConfigDB& m_settings;
    Installer& m_installer;
};

void Installation::run() {
    const AwayFromHome away;
    const bool isPackage = toLower(m_installer.file.getExtension()) == "msi";
    if (m_installer.behavior < ExecuteBehavior::EndAgent ||
        m_installer.behavior > ExecuteBehavior::GoOn)
        throw std::runtime_error(isPackage ? "MSI - unhandled executeBehavior"
                                           : "unhandled executeBehavior");
    if (isPackage)
        runPackage();
    else
        runProgram();
    m_installer.file.removeOnDestroy(false);  // it may still run, and the process may end here
    if (m_installer.behavior != ExecuteBehavior::GoOn)
        m_updater.terminateProcess();
}

void Installation::runProgram() {
    TRACE(AUTO_UPDATER, DBG1, "CAutoUpdaterClient::prvExecuteWin32EXE_noverify");
    const std::string& path = m_installer.file.path();
    Arguments command = {path};
    command.insert(command.end(), m_installer.arguments.begin(), m_installer.arguments.end());
    command.insert(command.end(), {"/U", installDir()});
    command = splitCommandLine(buildCommandLine(command));  // as programs expect them

    using std::filesystem::perms;
    const perms whoseToRun = m_installer.asConsoleUser ? perms(0555) : perms::owner_exec;
    std::error_code error;
    std::filesystem::permissions(path, whoseToRun, std::filesystem::perm_options::add, error);
    host::StartOptions options;
    options.check = [&](int program) {  // the file that it sees is the one that runs
        return verifyInstallerSignature(path, SignedCode(program));
    };
    std::optional<host::Session> session;
    if (m_installer.asConsoleUser) {
        const auto found = Impersonator::GetToken();
        if (!found)
            failToStart(found.code());
        options.session = &session.emplace(*found);
    }
    if (m_installer.behavior != ExecuteBehavior::Wait) {
        const auto program = host::startDetached(command, options);
        if (!program)
            failToStart(program.code());
        // The upgrade is over when the installer is.
        while (m_installer.behavior == ExecuteBehavior::GoOn && host::programOf(*program) &&
               interruptibleSleep(1s)) {
        }
        return;
    }
    const TempFileMaker output;
    options.output = output.path();
    const auto program = host::start(command, options);
    if (!program)
        failToStart(program.code());
    waitForProgram(*program, output);
}

// It is expected to end the agent, so that it ends itself means that it failed.
void Installation::waitForProgram(pid_t program, const CPath& output) {
    const auto exitCode = host::waitFor(program, {.abort = &AThread::current().stopFlag()});
    if (exitCode.code() == Error::Cancelled)
        leaveRunning();
    const auto text = host::readFile(output.path());
    const int code = exitCode ? *exitCode : -1;
    throw UpdateException(code, "the update installer ended with " + std::to_string(code) + " -- " +
                                    (text ? *text : host::errorText(text.code())));
}

void Installation::runPackage() {
    TRACE(AUTO_UPDATER, DBG1, "CAutoUpdaterClient::prvExecuteWin32MSI_noverify");
    const bool machineWide = isMachineWide(m_settings);
    if (const std::string product = m_settings.getValue("msi_product_code"); !product.empty())
        restoreInstalledPackage(product, m_settings.getValue("original_msi"), machineWide);

    if (m_installer.behavior != ExecuteBehavior::EndAgent)
        installPackage(machineWide);
    else if (const host::ErrorCode error = host::installer::start(
                 msiexecCommand(m_installer, m_settings, machineWide, installationLog())))
        failToStart(error);
}

void Installation::installPackage(bool machineWide) {
    const host::Waiting patience({2h});
    std::string log = installationLog();
    while (true) {
        const auto [code, output] =
            host::installer::run(msiexecCommand(m_installer, m_settings, machineWide, log),
                                 {.abort = &AThread::current().stopFlag()});
        if (code == Error::None || code == Error::RestartBegun || code == Error::RestartNeeded)
            return;
        if (code == Error::Cancelled)
            leaveRunning();
        if (patience.over())
            throw UpdateException(int(code), "timed out trying to install the msi -- " + output);
        if (code == Error::InstallationLogFailed && !log.empty()) {
            log.clear();
            continue;
        }
        if (code != Error::InstallerBusy)
            throw UpdateException(
                int(code), "failed to install the msi -- (" + std::to_string(code) + ") " + output);
        if (!interruptibleSleep(30s))
            throw std::runtime_error("the agent was stopped while another installation ran");
    }
}

}  // namespace

void CAutoUpdaterClient::executeUpdateFile(const FennorVersion& /*version*/, Installer& installer) {
    TRACE(AUTO_UPDATER, DBG1, "CAutoUpdaterClient::executeUpdateFile");
    Installation(*this, installer).run();
}

bool runInstaller(CAutoUpdaterClient& updater, const FennorVersion& version, Installer& installer) {
    TRACE(AUTO_UPDATER, DBG1, "CAutoUpdaterClient::prvExecuteUpdateFile");
    CFile& file = installer.file;
    file.removeOnDestroy(updater.settings().getValue("autoupdate_cleanup", "1") != "0");
    if (verifyInstallerSignature(file.path(), SignedCode(file.path())) != Error::None)
        return false;
    try {
        updater.executeUpdateFile(version, installer);
    } catch (const CAutoUpdaterClient::IgnoringUpdateExecution&) {
        LOG(AUTO_UPDATER, INFO) << "IgnoringUpdateExecution caught -- process continuing to run";
        file.removeOnDestroy(false);
    } catch (const std::exception& error) {
        LOG(AUTO_UPDATER, FATAL_ERROR) << "executeUpdateFile threw exception -- " << error.what();
        throw;
    } catch (...) {
        LOG(AUTO_UPDATER, FATAL_ERROR) << "executeUpdateFile threw unknown exception";
        throw;
    }
    return true;
}
