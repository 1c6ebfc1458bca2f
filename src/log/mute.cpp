/*
 * Mutes the given categories in the writer for the lifetime of one object, so nested or repeated
 * mutes add up.
 */
#include <utility>

#include "log/config.h"
#include "log/writer.h"

namespace tavlo {

Mute::Mute(std::vector<Category> categories) : m_categories(std::move(categories)) {
    Writer::instance().mute(m_categories, 1);
}

Mute::~Mute() {
    Writer::instance().mute(m_categories, -1);
}

}  // namespace tavlo
