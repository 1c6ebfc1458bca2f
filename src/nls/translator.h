#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>

#include "nls/argument.h"
#include "platform/path.h"
#include "runtime/clocks.h"

// Translates with the language pack that it has loaded; until then texts stay English. Whoever
// only has texts to translate calls the functions of nls/text.h, which ask currentTranslator().
//
// Any thread may translate while another loads: it uses the old pack or the new.
class CTranslator {
public:
    CTranslator();

    template <class... Args>
    std::string TR(std::string_view text, const Args&... args) const {
        return translate(text, std::array<nls::Argument, sizeof...(args)>{args...});
    }
    std::string translate(std::string_view text, std::span<const nls::Argument> arguments) const;
    std::string unpack_ex_tr(std::string_view packed);

    // False or a std::runtime_error when the file is no pack that can be used; then all stays as
    // it was. With `clear` the words of earlier packs, such as #COMPANY, are forgotten. A
    // preloaded pack isn't recorded in localeCode() and loadedAt().
    bool LoadRDF(const CPath& path, std::string_view localeCode, bool clear, bool preload);

    // Texts are English again until the next pack is loaded.
    void resetIndex();

    // What the pack has under an id that stands for a text; none when it doesn't know it.
    std::optional<std::string> textForId(std::string_view id) const;

    std::string localeCode() const;
    clocks::Seconds loadedAt() const;  // monotonic; 0 for never
    // How systems call the pack's language: "de_DE" and "german". Empty before the first pack.
    std::string nixLocale() const;
    std::string winLocale() const;

private:
    struct Tables;

    std::shared_ptr<const Tables> tables() const;
    void replaceTables(Tables tables);
    static std::string unpack(const Tables& tables, std::string_view packed);

    mutable std::mutex m_mutex;
    std::shared_ptr<const Tables> m_tables;                   // never changed, only replaced
    std::unordered_map<std::string, std::string> m_unpacked;  // with these tables
};

// The translator of this process, and the one that the calling thread uses: the same, unless its
// TranslatorConfiguration names another.
CTranslator& globalTranslator();
CTranslator& currentTranslator();
