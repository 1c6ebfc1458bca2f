#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "log/log.h"

// Categories and levels as log lines show them. The configuration may write them in any case.
namespace tavlo {

std::string lower(std::string_view text);

std::string_view nameOf(Category category);
std::string_view nameOf(Level level);
std::optional<Category> categoryOf(std::string_view name);
std::optional<Level> levelOf(std::string_view name);

}  // namespace tavlo
