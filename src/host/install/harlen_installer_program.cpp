// harlen-installer ANSWER MSIEXEC ARGUMENT...
//
// Installs a package or removes a product as installer.h tells, and writes the code and what the
// package's program said into the file ANSWER, if that still exists.
//
// harlen-installer --exchange FOLDER OTHER
//
// Gives each folder the other's name in one step, for packages that replace a running version.

#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "host/files.h"
#include "host/install/products.h"
#include "host/named_lock.h"
#include "host/process.h"

namespace {

using namespace host;
using Arguments = std::vector<std::string>;

struct Request {
    std::string package, product, log;
    Arguments properties;
};

Request parse(const Arguments& arguments) {
    Request request;
    for (size_t i = 1; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        std::string* const value = argument == "/i"     ? &request.package
                                   : argument == "/x"   ? &request.product
                                   : argument == "/l*v" ? &request.log
                                                        : nullptr;
        if (value && i + 1 < arguments.size())
            *value = arguments[++i];
        else if (!argument.starts_with('/') && argument.find('=') != argument.npos)
            request.properties.push_back(argument);
    }
    return request;
}

// The program that does what is asked.
Result<Arguments> commandFor(const Request& request) {
    if (!request.package.empty()) {
        // It came as a file to read.
        std::error_code error;
        const auto package = std::filesystem::absolute(request.package, error);
        std::filesystem::permissions(package, std::filesystem::perms::owner_exec,
                                     std::filesystem::perm_options::add, error);
        return error ? Failure{Error::PackageUnreadable} : Result(Arguments{package});
    }
    const auto product = installer::findProduct(request.product);
    if (!product)
        return Failure{product.code()};
    try {
        return product->at("remove").get<Arguments>();
    } catch (const nlohmann::json::exception&) {
        return Failure{Error::DamagedStore};
    }
}

installer::Outcome install(const Request& request) {
    const auto lock = InstanceLock::take("installer", InstanceLock::Reach::System);
    if (!lock)
        return {Error::InstallerBusy, {}};
    const Descriptor log(
        request.log.empty()
            ? -1
            : open(request.log.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    // Who orders a removal doesn't ask again.
    if (!log && !request.log.empty() && !request.package.empty())
        return {Error::InstallationLogFailed, {}};

    const auto fail = [&](ErrorCode code) -> installer::Outcome {
        writeAll(log.get(), errorText(code) + "\n");
        return {code, {}};
    };
    auto command = commandFor(request);
    if (!command)
        return fail(command.code());
    command->insert(command->end(), request.properties.begin(), request.properties.end());
    const auto output = run(*command);
    if (!output)
        return fail(request.package.empty() ? Error::InstallationFailed : Error::PackageUnreadable);
    writeAll(log.get(), output->text);
    return {output->exitCode == 0 ? Error::None : Error::InstallationFailed, output->text};
}

int exchange(const char* folder, const char* other) {
    if (renameat2(AT_FDCWD, folder, AT_FDCWD, other, RENAME_EXCHANGE) == 0)
        return 0;
    std::perror("can't exchange the folders");
    return 1;
}

}  // namespace

int main(int count, char** arguments) {
    if (count == 4 && arguments[1] == std::string_view("--exchange"))
        return exchange(arguments[2], arguments[3]);
    if (count < 3)
        return 2;
    signal(SIGPIPE, SIG_IGN);
    const auto [code, output] = install(parse(Arguments(arguments + 2, arguments + count)));
    const Descriptor answer(open(arguments[1], O_WRONLY | O_CLOEXEC | O_NOFOLLOW));
    writeAll(answer.get(), std::to_string(code) + "\n" + output);
    return code ? 1 : 0;
}
