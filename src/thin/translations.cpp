#include "thin/translations.h"

#include <mutex>

namespace {

struct Translations {
    std::mutex mutex;
    std::map<std::string, std::string> texts;
};

Translations& translations() {
    static auto& all = *new Translations;
    return all;
}

}  // namespace

std::string thinTranslate(const std::string& text) {
    const std::lock_guard lock(translations().mutex);
    const auto& texts = translations().texts;
    const auto translation = texts.find(text);
    return translation == texts.end() ? text : translation->second;
}

void setThinTranslations(std::map<std::string, std::string> texts) {
    const std::lock_guard lock(translations().mutex);
    translations().texts = std::move(texts);
}
