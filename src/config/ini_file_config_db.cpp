#include "config/ini_file_config_db.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <vector>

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
    struct Change {
        IniEdit edit;
        std::optional<std::string> replaced;  // what the file said instead

        bool operator==(const Change&) const = default;
    };

    std::vector<Change> all() const {
        const std::lock_guard lock(mutex);
        return changes;
    }
    void add(const IniEdit& edit, const IniText& present) {
        Change change{edit, {}};
        if (const auto value = present.value(edit.section, edit.key))
            change.replaced = *value;
        const std::lock_guard lock(mutex);
        std::erase_if(changes, [&](const auto& earlier) { return edit.supersedes(earlier.edit); });
        changes.push_back(std::move(change));
    }
    void remove(const std::vector<Change>& stored) {
        const std::lock_guard lock(mutex);
        std::erase_if(changes, [&](const Change& change) {
            return std::ranges::find(stored, change) != stored.end();
        });
    }

    // A value that somebody has stored since is newer, and stays.
    static void make(const std::vector<Change>& changes, IniText& text) {
        if (changes.empty())
            return;
        const IniText present = text;
        for (const auto& [edit, replaced] : changes) {
            const auto value = present.value(edit.section, edit.key);
            if (!value || value == replaced)
                edit(text);
        }
    }

    mutable std::mutex mutex;
    std::vector<Change> changes;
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
    Unstored::make(m_unstored->all(), text);
    return text;
}

bool CINIFileConfigDB::change(const IniEdit& edit) {
    std::vector<Unstored::Change> earlier;
    std::optional<std::string> present;
    const host::ErrorCode error = m_file.change([&](std::string old) {
        present = old;
        IniText text(std::move(old));
        earlier = m_unstored->all();
        Unstored::make(earlier, text);
        edit(text);
        return text.take();
    });
    if (error) {
        LOG(UTIL, ERROR) << "can't change " << m_file.path().path() << " -- "
                         << host::errorText(error);
        if (auto file = m_file.read(); !present && file)
            present = *std::move(file);
        m_unstored->add(edit, IniText(present.value_or("")));
    } else if (!earlier.empty()) {
        m_unstored->remove(earlier);
    }
    return !error;
}
