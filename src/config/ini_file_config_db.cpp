#include "config/ini_file_config_db.h"

#include <stdexcept>

#include "log/log.h"

using host::Error;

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
