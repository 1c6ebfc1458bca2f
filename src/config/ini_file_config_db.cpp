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

bool isMissing(host::ErrorCode error) {
    return error == Error::NotFound || error == Error::PathNotFound;
}

}  // namespace

struct CINIFileConfigDB::Unstored {
    using Value = std::optional<std::string>;

    struct Change {
        IniEdit edit;
        std::optional<Value> replaced;  // what the file said instead, once it could be read

        bool operator==(const Change&) const = default;
    };

    static Value valueIn(const IniText& text, const IniEdit& edit) {
        const auto value = text.value(edit.section, edit.key);
        return value ? Value(*value) : std::nullopt;
    }

    void add(const IniEdit& edit, const std::optional<std::string>& file) {
        Change change{edit, {}};
        if (file)
            change.replaced = valueIn(IniText(*file), edit);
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

    // Makes them in what the file says, and returns them. A value that somebody has stored since is
    // newer, and stays.
    std::vector<Change> make(IniText& text) {
        const std::lock_guard lock(mutex);
        if (changes.empty())
            return {};
        const IniText present = text;
        for (auto& [edit, replaced] : changes) {
            const Value value = valueIn(present, edit);
            if (!replaced)
                replaced = value;
            if (!value || value == *replaced)
                edit(text);
        }
        return changes;
    }

    std::mutex mutex;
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
        else if (!isMissing(error))
            throw std::runtime_error(failure);
    }
    IniText text(file ? *std::move(file) : std::string());
    m_unstored->make(text);
    return text;
}

bool CINIFileConfigDB::change(const IniEdit& edit) {
    std::vector<Unstored::Change> earlier;
    std::optional<std::string> present;
    const host::ErrorCode error = m_file.change([&](std::string old) {
        present = old;
        IniText text(std::move(old));
        earlier = m_unstored->make(text);
        edit(text);
        return text.take();
    });
    if (error) {
        LOG(UTIL, ERROR) << "can't change " << m_file.path().path() << " -- "
                         << host::errorText(error);
        if (auto file = m_file.read(); !present && (file || isMissing(file.code())))
            present = file ? *std::move(file) : "";
        m_unstored->add(edit, present);
    } else if (!earlier.empty()) {
        m_unstored->remove(earlier);
    }
    return !error;
}
