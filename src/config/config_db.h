#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "security/storable_secure_buffer.h"

// A store of settings: texts by key, in sections that nest ("Proxy\Manual"). The empty section
// is the store's root.
//
//     const std::string state = settings.getValue("state", "disconnected");
//     const int delay = settings.getInt("delay", 60, "ActiveReconnect");
//     settings.setValue("state", "connected");
//
// Any text can be a value, but an empty one reads like none. Names ignore the case of A to Z.
// Every call may come from any thread and is complete in itself; two calls are not one.
//
// What can't be read for the moment, for want of descriptors for instance, isn't absent: then
// reading throws std::runtime_error.
class AConfigDB {
public:
    enum ValueType : uint32_t { Text = 1, ExpandableText = 2, Number = 4 };

    // A value as the store keeps it: what a prefix marks as encoded or secured still is.
    struct StoredValue {
        std::string text;
        uint32_t type = Text;
    };

    virtual ~AConfigDB() = default;

    std::string getValue(std::string_view key, std::string_view fallback = {},
                         std::string_view section = {}, uint32_t* type = nullptr);
    bool setValue(std::string_view key, std::string_view value, std::string_view section = {},
                  uint32_t type = Text);

    // A text that isn't a number reads as 0, one with a number at its start as that.
    int getInt(std::string_view key, int fallback = 0, std::string_view section = {});
    bool setInt(std::string_view key, int value, std::string_view section = {});

    // Passwords and their like, protected on the disk as the buffer's level says. A plain text that
    // is found is stored again with the level of the fallback. getValue() reads secured values,
    // too. One that can't be made clear, such as another machine's, is logged and reads like none.
    security::SecureBuffer getSecureValue(std::string_view key,
                                          const security::SecureBuffer& fallback,
                                          std::string_view section = {});
    bool setSecureValue(std::string_view key, const security::SecureBuffer& value,
                        std::string_view section = {});

    // Lists lie in keys of their own: "name_count", "name_0", "name_1" and so on.
    std::vector<std::string> getArray(std::string_view name, std::string_view section = {});
    bool setArray(std::string_view name, const std::vector<std::string>& items,
                  std::string_view section = {});

    // In place of any value of the new name. False when there is nothing to rename or the new one
    // can't be stored; the old one stays then.
    bool renameValue(std::string_view key, std::string_view newKey, std::string_view section = {});

    // A store whose root is that section, whether it exists yet or not. It may outlive this one.
    // Without a name it is a second store of the same settings.
    virtual std::unique_ptr<AConfigDB> openSection(std::string_view name) = 0;

    // For reading several values of one moment at the cost of one. It may not notice what changes
    // from now on, so don't keep it, and change the settings elsewhere.
    virtual std::unique_ptr<AConfigDB> snapshot() { return openSection({}); }

    // Adds the values of a section to one of another store, and with `recursive` all below it.
    void copySubtree(std::string_view from, AConfigDB& target, std::string_view to, bool recursive);

    virtual void deleteValue(std::string_view key, std::string_view section = {}) = 0;
    virtual void deleteSection(std::string_view section) = 0;  // with all below it

    virtual std::vector<std::string> listKeys(std::string_view section = {}) = 0;
    // Those directly below, by the last part of their names.
    virtual std::vector<std::string> listSections(std::string_view section = {}) = 0;

    // For stores made of other stores.
    virtual std::optional<StoredValue> getStored(std::string_view key,
                                                 std::string_view section) = 0;
    virtual bool setStored(std::string_view key, std::string_view section,
                           const StoredValue& value) = 0;

protected:
    // The same text in characters that survive everywhere. getValue() undoes it.
    static std::string encoded(std::string_view text);
};

// "Proxy" and "Manual" give "Proxy\Manual"; either may be empty.
std::string joinSections(std::string_view parent, std::string_view name);
