#pragma once

#include <map>
#include <string>

// The peer's translation of a text, or the text itself. From any thread.
std::string thinTranslate(const std::string& text);

// Replaces all of them.
void setThinTranslations(std::map<std::string, std::string> translations);
