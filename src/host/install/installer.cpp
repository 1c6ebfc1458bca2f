#include "host/install/installer.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>

#include "host/descriptor.h"
#include "host/files.h"
#include "host/install/products.h"
#include "host/process.h"
#include "host/root.h"
#include "text/command_line.h"
#include "text/strings.h"

namespace host::installer {

namespace {

using Arguments = std::vector<std::string>;

// `answer` is the file for the outcome, empty when nobody wants it. Arguments have always come
// here as one text, where `NAME=""` is an empty value.
Result<Arguments> commandFor(const std::string& answer, const Arguments& msiexec) {
    const auto self = programOf(getpid());
    if (!self)
        return Failure{self.code()};
    Arguments command = splitCommandLine(buildCommandLine(msiexec));
    command.insert(command.begin(),
                   {self->substr(0, self->rfind('/') + 1) + "harlen-installer", answer});
    return command;
}

Result<std::string> textOf(const Result<nlohmann::json>& product, std::string_view name) {
    if (!product)
        return Failure{product.code()};
    const auto text = product->find(name);
    if (text == product->end() || !text->is_string())
        return Failure{Error::NotFound};
    return text->get<std::string>();
}

}  // namespace

Outcome run(const Arguments& msiexec, const Wait& wait) {
    if (const auto forced = forcedFailure("installer.run"))
        return {*forced, {}};
    std::string answer = folder(Folder::Temp) + "installation-XXXXXX";
    if (!Descriptor(mkostemp(answer.data(), O_CLOEXEC)))
        return {fromErrno(errno), {}};

    const auto command = commandFor(answer, msiexec);
    const auto installer = command ? host::start(*command) : Failure{command.code()};
    const auto exitCode = installer ? waitFor(*installer, wait) : Failure{installer.code()};
    const auto text = readFile(answer);
    unlink(answer.c_str());
    if (!exitCode)
        return {exitCode.code(), {}};

    // The code stands in the first line, the output below.
    const size_t end = text ? text->find('\n') : std::string::npos;
    if (end == std::string::npos)  // the disk is full, or the output too long
        return {*exitCode == 0 ? Error::None : Error::InstallationFailed, {}};
    return {stringToNumber<ErrorCode>(*text), text->substr(end + 1)};
}

ErrorCode start(const Arguments& msiexec) {
    const auto command = commandFor("", msiexec);
    return command ? startDetached(*command).code() : command.code();
}

Result<std::string> property(std::string_view product, std::string_view name) {
    return textOf(findProduct(product), name);
}

Result<std::string> source(std::string_view product, Context context, std::string_view name) {
    return textOf(productIn(context, product), name);
}

}  // namespace host::installer
