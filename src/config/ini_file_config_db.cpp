#include "config/ini_file_config_db.h"

#include <algorithm>
#include <mutex>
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
    bool change(const IniEdit&) override { return false; }

    const std::shared_ptr<const std::string> m_text;
};

}  // namespace

struct CINIFileConfigDB::Unstored {
    std::vector<IniEdit> all() const {
        const std::lock_guard lock(mutex);
        return edits;
    }
    void add(const IniEdit& edit) {
        const std::lock_guard lock(mutex);
        std::erase_if(edits, [&](const IniEdit& earlier) { return edit.supersedes(earlier); });
        edits.push_back(edit);
    }
    void remove(const std::vector<IniEdit>& stored) {
        const std::lock_guard lock(mutex);
        std::erase_if(edits, [&](const IniEdit& edit) {
            return std::ranges::find(stored, edit) != stored.end();
        });
    }

    mutable std::mutex mutex;
    std::vector<IniEdit> edits;
};

CINIFileConfigDB::CINIFileConfigDB(const CPath& path, std::string_view section,
                                   bool createIfMissing)
    : AIniConfigDB(std::string(section)), m_file(path), m_unstored(std::make_shared<Unstored>()) {
    if (!createIfMissing)
        return;
    if (const host::ErrorCode error = m_file.create())
        LOGF(UTIL, ERROR, "%s -- Failed to touch [%s] [err:%d]",
             "CINIFileConfigDB::CINIFileConfigDB", m_file.path().path().c_str(), int(error));
}

std::unique_ptr<AConfigDB> CINIFileConfigDB::openSection(std::string_view name) {
    return std::unique_ptr<AConfigDB>(new CINIFileConfigDB(*this, within(name)));
}

std::unique_ptr<AConfigDB> CINIFileConfigDB::snapshot() {
    return std::make_unique<IniSnapshot>(std::make_shared<std::string>(read().take()), within({}));
}

IniText CINIFileConfigDB::read() const {
    auto file = m_file.read();
    if (const host::ErrorCode error = file.code()) {
        const std::string failure =
            "can't read " + m_file.path().path() + " -- " + host::errorText(error);
        if (error == Error::NotAllowed)
            LOG(UTIL, ERROR) << failure;
        else if (error != Error::NotFound && error != Error::PathNotFound)
            throw std::runtime_error(failure);
    }
    IniText text(file ? *std::move(file) : std::string());
    for (const IniEdit& edit : m_unstored->all())
        edit(text);
    return text;
}

bool CINIFileConfigDB::change(const IniEdit& edit) {
    std::vector<IniEdit> earlier;
    const host::ErrorCode error = m_file.change([&](std::string old) {
        IniText text(std::move(old));
        earlier = m_unstored->all();
        for (const IniEdit& unstored : earlier)
            unstored(text);
        edit(text);
        return text.take();
    });
    if (error) {
        LOG(UTIL, ERROR) << "can't change " << m_file.path().path() << " -- "
                         << host::errorText(error);
        m_unstored->add(edit);
    } else if (!earlier.empty()) {
        m_unstored->remove(earlier);
    }
    return !error;
}
