/*
 * Turns English texts into those of a language pack and fills in their arguments. LoadRDF() builds
 * a complete set of tables aside and publishes it in one step; translate() and unpack_ex_tr() take
 * hold of the current set once and work with it to the end, so a load in between can't mix two
 * packs. Both look the text up first and then give the result to a CTextFormatter. The mutex
 * guards just the pointer to the tables and the cache of unpacked texts, which is emptied whenever
 * the tables are replaced.
 */
#include "nls/translator.h"

#include <algorithm>
#include <locale>
#include <map>
#include <stdexcept>

#include "log/log.h"
#include "nls/rdf_reader.h"
#include "nls/text_formatter.h"
#include "nls/translator_configuration.h"
#include "text/escaped_text.h"
#include "text/strings.h"

struct CTranslator::Tables {
    // What the pack has for a text: the translation, or null.
    const std::string_view* find(std::string_view text) const {
        // Null has two causes: the text is unknown, or the pack lists it without a translation.
        // unpack() tells them apart to log the second.
        const auto entry = translations.byText.find(text);
        return entry != translations.byText.end() && entry->second ? &*entry->second : nullptr;
    }

    std::shared_ptr<const std::string> pack;  // holds the translations' texts
    Translations translations;
    std::vector<FormatSpecifier> specifiers = CFormatSpecifierFactory::CreateDefaults();
    std::locale locale = std::locale::classic();
    std::string nixLocale, winLocale;
    std::string localeCode;
    clocks::Seconds loadedAt;
};

namespace {

// Argument numbers come from the packed text and set the size of a vector, so they need a bound.
constexpr size_t maxArguments = 99;
constexpr size_t maxUnpacked = 1000;

// How the pack's language writes numbers and dates. Systems seldom have all locales installed,
// so a missing one costs no more than that.
std::locale localeNamed(std::string name) {
    LOG(NLS, DBG3) << "Setting locale to [" << name << "]";
    // "de_DE" alone means an older character set.
    const size_t modifier = std::min(name.find('@'), name.size());
    // Puts UTF-8 in place of any character set and keeps the modifier: "de_DE" becomes
    // "de_DE.UTF-8", and "de_DE.ISO-8859-1@euro" becomes "de_DE.UTF-8@euro". Taking the minimum
    // turns a failed find into the end of the name.
    const size_t codeset = std::min(name.find('.'), modifier);
    // An empty name stays empty, which std::locale takes as the locale of the environment.
    if (!name.empty())
        name.replace(codeset, modifier - codeset, ".UTF-8");
    try {
        return std::locale(name);
    } catch (const std::runtime_error&) {
        LOG(NLS, WARNING) << "bad locale name [" << name << "], keeping C";
        return std::locale::classic();
    }
}

std::string valueOr(std::string_view fallback,
                    const std::map<std::string_view, std::string_view>& metadata,
                    std::string_view key) {
    const auto found = metadata.find(key);
    // An empty value counts as a missing one.
    return std::string(found == metadata.end() || found->second.empty() ? fallback : found->second);
}

void merge(std::vector<FormatSpecifier>& specifiers, std::vector<FormatSpecifier> ofPack) {
    for (FormatSpecifier& added : ofPack) {
        // Names stay unique: a known one keeps its place and kind and gets the new format. As
        // added ones are searched too, the last of several equal names in a pack wins.
        const auto known = std::ranges::find(specifiers, added.name, &FormatSpecifier::name);
        if (known == specifiers.end())
            specifiers.push_back(std::move(added));
        else
            known->format = std::move(added.format);
    }
}

}  // namespace

CTranslator::CTranslator() : m_tables(std::make_shared<Tables>()) {}

std::shared_ptr<const CTranslator::Tables> CTranslator::tables() const {
    // The lock covers the copying of the pointer; afterwards the copy alone keeps the tables and
    // their pack alive.
    const std::lock_guard lock(m_mutex);
    return m_tables;
}

void CTranslator::replaceTables(Tables tables) {
    auto replacement = std::make_shared<const Tables>(std::move(tables));
    const std::lock_guard lock(m_mutex);
    // Pointer and cache change under one lock, so no text of the old pack is found with the new.
    // The old tables move into `replacement`, which is destroyed after the lock is released, so
    // freeing them holds up nobody.
    m_tables.swap(replacement);
    m_unpacked.clear();
}

bool CTranslator::LoadRDF(const CPath& path, std::string_view localeCode, bool clear,
                          bool preload) {
    TRACE(NLS, DBG1, "CTranslator::LoadRDF");
    LOG(NLS, DBG1) << "Loading file: '" << path.path() << "' localeCode: '" << localeCode
                   << "' clear: '" << clear << "'";
    CRDFReader reader(path);
    if (!reader.Init()) {
        LOG(NLS, ERROR) << "failed to load file";
        return false;
    }
    const auto metadata = reader.ReadMetadata();
    Translations translations = reader.ReadTranslations();
    std::vector<FormatSpecifier> specifiers = reader.ReadFormatters();
    // Either of the two is enough: a pack may bring words alone.
    if (translations.byText.empty() && specifiers.empty()) {
        LOG(NLS, WARNING) << "translations and formatters were both empty";
        return false;
    }

    Tables loaded;
    const auto previous = tables();
    // The translations are views into this content, so the tables must hold it as long as they
    // live.
    loaded.pack = reader.content();
    loaded.translations = std::move(translations);
    loaded.translations.byText.erase("");  // of an entry without a key
    // The earlier specifiers had their markers replaced when they were loaded. If PRODUCT became
    // "100% Ajax" then, it stays so even when this pack renames COMPANY.
    if (!clear)
        loaded.specifiers = previous->specifiers;
    merge(loaded.specifiers, std::move(specifiers));
    if (const auto locale = metadata.find("nix_locale"); locale != metadata.end())
        loaded.locale = localeNamed(std::string(locale->second));
    loaded.nixLocale = valueOr("en_US", metadata, "nix_locale");
    loaded.winLocale = valueOr("english", metadata, "win_locale");

    // Each sees what has become of those before it.
    CTextFormatter formatter(loaded.specifiers, loaded.locale);
    // The formatter refers to this same vector, so it sees each new format at once: with COMPANY
    // as "Ajax", PRODUCT "100% #COMPANY" becomes "100% Ajax", and a later APPLIANCE "#PRODUCT box"
    // becomes "100% Ajax box". A marker for a later specifier gets that one's text as it stands in
    // the pack. The vector must not grow here.
    for (FormatSpecifier& specifier : loaded.specifiers)
        specifier.format = formatter.replaceMarkers(specifier.format);

    loaded.localeCode = preload ? previous->localeCode : localeCode;
    loaded.loadedAt = preload ? previous->loadedAt : clocks::monotonicSeconds();
    replaceTables(std::move(loaded));
    return true;
}

void CTranslator::resetIndex() {
    // Published tables are const and may be in use by other threads, so a copy is changed. Ids,
    // specifiers and locale stay.
    Tables reset = *tables();
    reset.translations.byText.clear();
    reset.loadedAt = 0;
    replaceTables(std::move(reset));
}

std::optional<std::string> CTranslator::textForId(std::string_view id) const {
    const auto tables = this->tables();
    const auto text = tables->translations.byId.find(id);
    return text == tables->translations.byId.end() ? std::nullopt
                                                   : std::optional<std::string>(text->second);
}

std::string CTranslator::localeCode() const {
    return tables()->localeCode;
}

clocks::Seconds CTranslator::loadedAt() const {
    return tables()->loadedAt;
}

std::string CTranslator::nixLocale() const {
    return tables()->nixLocale;
}

std::string CTranslator::winLocale() const {
    return tables()->winLocale;
}

std::string CTranslator::translate(std::string_view text,
                                   std::span<const nls::Argument> arguments) const {
    // A packed text belongs in unpack_ex_tr(). Here it comes back in brackets, without its
    // arguments filled in.
    if (text.starts_with("#!$")) {
        LOG(NLS, FATAL_ERROR)
            << "An EX_TR()'d string with variable arguments was passed to TR() [String: " << text
            << "]";
        return "[" + std::string(text) + "]";
    }
    const auto tables = this->tables();
    // Keys are looked up without surrounding white space, and the result loses it too, even if
    // there is no translation.
    text = trim(text);
    if (const auto* translation = tables->find(text))
        text = *translation;
    return CTextFormatter(tables->specifiers, tables->locale).format(text, arguments);
}

std::string CTranslator::unpack_ex_tr(std::string_view packed) {
    if (TranslatorConfiguration::instance().timeOffset)
        return unpack(*tables(), packed);  // its times are those of this thread only
    std::string key(packed);
    std::unique_lock lock(m_mutex);
    if (const auto known = m_unpacked.find(key); known != m_unpacked.end())
        return known->second;
    // Read directly, since tables() would lock the same mutex a second time.
    const auto tables = m_tables;
    lock.unlock();  // an interval in the text translates its units

    std::string text = unpack(*tables, packed);
    lock.lock();
    if (m_unpacked.size() >= maxUnpacked)
        m_unpacked.clear();
    // If a load came in between, this text belongs to the old pack and must not enter the new
    // cache. If another thread stored the same key first, emplace() changes nothing.
    if (m_tables == tables)
        m_unpacked.emplace(std::move(key), text);
    return text;
}

std::string CTranslator::unpack(const Tables& tables, std::string_view packed) {
    TRACE(NLS, DBG3, "CTranslator::unpack_ex_tr_impl");
    // For a text shorter than three characters this is the whole text and the rest is empty, so
    // neither substr() can throw.
    const std::string_view form = packed.substr(0, 3);
    const std::string_view rest = packed.substr(form.size());
    if (form == "#&%")
        return std::string(rest);
    if (form == "#^|") {
        const auto text = tables.translations.byId.find(rest);
        return std::string(text == tables.translations.byId.end() ? "" : text->second);
    }

    std::map<std::string, std::string> packedArguments;
    std::string body(packed);
    if (form == "#!$") {
        packedArguments = escapedTextToMap(rest);
        body = packedArguments["body"];
    }
    if (const auto* translation = tables.find(body))
        body = *translation;

    std::vector<std::string> arguments;
    // The map is sorted by text, with "arg10" before "arg2", so the place comes from the number in
    // the name and not from the order. Numbers that are left out become empty arguments.
    for (const auto& [name, value] : packedArguments) {
        if (!name.starts_with("arg"))
            continue;
        const auto number = stringToNumber<uint32_t>(std::string_view(name).substr(3));
        if (number < 1 || number > maxArguments)
            continue;
        if (arguments.size() < number)
            arguments.resize(number);
        // An argument that is itself a key is translated as well: "One" can become "Eins" within a
        // longer text.
        const auto* translation = tables.find(value);
        arguments[number - 1] = translation ? *translation : value;
        if (!translation && tables.translations.byText.contains(value))
            LOG(NLS, ERROR) << "Failed to retrieve translation for string: " << value;
    }
    try {
        return CTextFormatter(tables.specifiers, tables.locale).formatPacked(body, arguments);
    } catch (const std::exception& error) {
        // One text that can't be unpacked, such as one with "%ld", comes out empty instead of
        // failing the caller.
        LOG(NLS, ERROR) << "exception -- " << error.what();
        return {};
    }
}

CTranslator& globalTranslator() {
    // Threads may still translate while the process ends, so it is never destroyed.
    static auto& translator = *new CTranslator;
    return translator;
}

CTranslator& currentTranslator() {
    // The reference shares no ownership: it holds while this thread's configuration, or somebody
    // else, keeps the translator.
    const auto& own = TranslatorConfiguration::instance().translator;
    return own ? *own : globalTranslator();
}
