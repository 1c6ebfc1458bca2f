#include "config/ini_file_config_db.h"

#include <stdexcept>

#include "log/log.h"

using host::Error;

namespace {

// What a file said at one moment.
class IniSnapshot : public AIniConfigDB {
public:
    IniSnapshot(std::shared_ptr<const std::string> text, std::string section)
        : AIniConfigDB(std::move(section)), m_text(std::move(text)) {}

    std::unique_ptr<AConfigDB> openSection(std::string_view name) override {
        return std::make_unique<IniSnapshot>(m_text, within(name));
    }

private:
    IniText read() const override { return IniText(*m_text); }
    bool change(const Edit&) override { return false; }

    const std::shared_ptr<const std::string> m_text;
};

}  // namespace

CINIFileConfigDB::CINIFileConfigDB(const CPath& path, std::string_view section,
                                   bool createIfMissing)
    : AIniConfigDB(std::string(section)), m_file(path) {
    if (!createIfMissing)
        return;
    if (const host::ErrorCode error = m_file.create())
        LOGF(UTIL, ERROR, "%s -- Failed to touch [%s] [err:%d]",
             "CINIFileConfigDB::CINIFileConfigDB", m_file.path().path().c_str(), int(error));
}

std::unique_ptr<AConfigDB> CINIFileConfigDB::openSection(std::string_view name) {
    return std::unique_ptr<AConfigDB>(new CINIFileConfigDB(m_file, within(name)));
}

std::unique_ptr<AConfigDB> CINIFileConfigDB::snapshot() {
    return std::make_unique<IniSnapshot>(std::make_shared<std::string>(read().take()), within({}));
}

IniText CINIFileConfigDB::read() const {
    auto text = m_file.read();
    if (text)
        return IniText(*std::move(text));

    const host::ErrorCode error = text.code();
    const std::string failure =
        "can't read " + m_file.path().path() + " -- " + host::errorText(error);
    if (error == Error::NotAllowed)
        LOG(UTIL, ERROR) << failure;
    else if (error != Error::NotFound && error != Error::PathNotFound)
        throw std::runtime_error(failure);
    return IniText({});
}

bool CINIFileConfigDB::change(const Edit& edit) {
    const host::ErrorCode error = m_file.change([&](std::string old) {
        IniText text(std::move(old));
        edit(text);
        return text.take();
    });
    if (error)
        LOG(UTIL, ERROR) << "can't change " << m_file.path().path() << " -- "
                         << host::errorText(error);
    return !error;
}
