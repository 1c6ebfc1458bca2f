#include "agent/update/installed_package.h"

#include <optional>

#include "host/install/installer.h"
#include "log/log.h"
#include "platform/dir.h"
#include "platform/file.h"

namespace installer = host::installer;

namespace {

// Where the package should be but isn't.
std::optional<std::string> missingPackage(const std::string& product) {
    const auto package = installer::property(product, "LocalPackage");
    if (package.code() == host::Error::ProductUnknown) {
        LOGF(AUTO_UPDATER, WARNING, "MsiGetProductInfoA(%s) returned ERROR_UNKNOWN_PRODUCT\n",
             product.c_str());
    } else if (!package) {
        LOGF(AUTO_UPDATER, WARNING, "MsiGetProductInfoA(%s) returned %u\n", product.c_str(),
             package.code());
    } else if (CPath::existsPath(*package)) {
        LOGF(AUTO_UPDATER, INFO, "MsiGetProductInfoA(%s) returned SUCCESS and cached msi exists\n",
             product.c_str());
    } else {
        LOGF(AUTO_UPDATER, WARNING, "old product %s cached MSI missing at: %s\n", product.c_str(),
             package->c_str());
        return *package;
    }
    return std::nullopt;
}

// Where the user had it when he installed the product. Empty when that isn't known.
std::string originalMsiSourcePath(const std::string& product) {
    const auto sources = installer::source(product, installer::Context::User, "LastUsedSource");
    const auto name = installer::source(product, installer::Context::User, "PackageName");
    if (!sources || !name || name->empty())
        return {};
    const CDir folder = sources->substr(sources->rfind(';') + 1);  // of "n;1;/media/usb"
    return folder.path().empty() ? std::string() : (folder / *name).path();
}

void restoreForAll(const std::string& product, const std::string& copy,
                   const std::string& package) {
    if (package.empty()) {
        LOG(AUTO_UPDATER, WARNING) << "cannot determine LocalPackage path for product " << product;
        return;
    }
    LOG(AUTO_UPDATER, NOTICE) << "restoring stashed MSI to cached path: " << package;
    if (CFile::copy(copy, package))
        LOG(AUTO_UPDATER, NOTICE) << "successfully restored cached MSI: " << package;
    else
        LOG(AUTO_UPDATER, WARNING) << "failed to copy stashed MSI to " << package;
}

void restoreForUser(const std::string& product, const std::string& copy) {
    const CPath source = originalMsiSourcePath(product);
    if (source.path().empty()) {
        LOG(AUTO_UPDATER, WARNING) << "cannot determine original source path for product "
                                   << product << ", cannot restore missing cached MSI";
        return;
    }
    CDir(source.getDirectory()).create();
    LOG(AUTO_UPDATER, NOTICE) << "restoring stashed MSI to original source path: " << source.path();
    if (CFile::copy(copy, source))
        LOG(AUTO_UPDATER, NOTICE) << "successfully restored MSI to original source path: "
                                  << source.path();
    else
        LOG(AUTO_UPDATER, WARNING) << "failed to copy stashed MSI to " << source.path();
}

}  // namespace

void restoreInstalledPackage(const std::string& product, const std::string& copy,
                             bool machineWide) {
    const auto package = missingPackage(product);
    if (!package)
        return;
    if (!CPath::existsPath(copy)) {
        LOG(AUTO_UPDATER, WARNING)
            << "stashed MSI not available (original_msi=" << copy
            << "), cannot restore missing cached MSI for product " << product;
    } else if (machineWide) {
        restoreForAll(product, copy, *package);
    } else {
        restoreForUser(product, copy);
    }
}
