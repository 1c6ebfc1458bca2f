#include "thin/vocabulary.h"

#include <algorithm>
#include <iterator>

namespace {

struct Entry {
    uint32_t id;
    const char* name;
};

constexpr Entry messageTypes[] = {
#define THIN_MESSAGE_TYPE(id, name) {id, #name},
#include "thin/message_types.inc"
};

constexpr Entry environment[] = {
#define THIN_ENVIRONMENT(id, name) {id, #name},
#define THIN_ENVIRONMENT_ALIAS(id, name)
#include "thin/environment.inc"
};

static_assert(std::ranges::is_sorted(messageTypes, std::ranges::less_equal(), &Entry::id));
static_assert(std::ranges::is_sorted(environment, std::ranges::less_equal(), &Entry::id));

const char* nameIn(const auto& table, uint32_t id) {
    const auto* entry = std::ranges::lower_bound(table, id, {}, &Entry::id);
    return entry != std::end(table) && entry->id == id ? entry->name : "unknown";
}

}  // namespace

const char* thinMessageTypeName(uint32_t type) {
    return nameIn(messageTypes, type);
}

const char* thinEnvironmentName(uint32_t id) {
    return nameIn(environment, id);
}
