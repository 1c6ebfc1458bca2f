#include "agent/languages/nls_context.h"

#include <algorithm>
#include <functional>
#include <future>
#include <stdexcept>

#include "config/site_settings.h"
#include "host/files.h"
#include "log/log.h"
#include "nls/rdf_parser.h"
#include "nls/translator.h"
#include "platform/folders.h"
#include "runtime/clocks.h"
#include "runtime/event_queue.h"
#include "socket/http_request.h"
#include "socket/socket_watch.h"
#include "text/escaped_text.h"
#include "text/strings.h"

using namespace std::chrono_literals;

namespace {

constexpr auto section = "nls";
constexpr auto listKey = "locale_list";
constexpr auto listBuildKey = "locale_list_fetch_build_date";  // the agent's build that fetched it
constexpr char attemptKey[] = "last_downloaded_rdf_fetch_timestamp_";
constexpr char timestampKey[] = "RDF_timestamp_";
constexpr char filenameKey[] = "last_downloaded_rdf_filename_";

// These two outside the section.
constexpr auto chosenKey = "previouslySelectedLocaleCode";
constexpr auto spokenKey = "locale_code";  // last, chosen or not

constexpr auto fallback = "en-us";
constexpr auto success = "0 Successful";

constexpr auto longestTransfer = 2min;
constexpr size_t largestPack = 16 << 20;

CHTTPRequest requestFor(const std::string& page, const std::string& application) {
    CHTTPRequest request(getSiteSetting("WWWHOST"), CHTTPRequest::Get10, page);
    request.setParameter("comp", application);
    return request;
}

std::string languageOf(std::string_view locale) {
    return std::string(locale.substr(0, locale.find('-')));
}

// The code becomes part of a file's name.
bool isLocaleCode(std::string_view code) {
    return !code.empty() && std::ranges::all_of(code, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               c == '-' || c == '_';
    });
}

bool isWholePack(const std::string& path) {
    const auto content = host::readFile(path);
    return content && CRDFParser::isWhole(*content);
}

struct Pack {
    std::string localeCode, path;
};

Pack downloadRDF(CHTTPRequest& request, CTCPSocket& socket, AConfigDB& settings) {
    const SocketWatch watch({longestTransfer});
    CHTTPResponse response = request.beginResponse(socket, {});
    response.readCheck(success);
    const std::string code = response.readString();
    if (code.empty())
        throw std::runtime_error("no locale_code returned during RDF pull");
    if (!isLocaleCode(code))
        throw std::runtime_error("bad locale_code returned during RDF pull");

    const std::string timestamp = response.readString();
    const std::string path = CEnvironment::GetAppDataDir().path() + code + ".rdf";
    const std::string key = timestampKey + code;
    if (settings.getValue(key, {}, section) != timestamp || !isWholePack(path)) {
        response.readBody(largestPack);
        // Without a length in the answer only the pack itself shows that the connection broke.
        if (!CRDFParser::isWhole(response.getBody()))
            throw std::runtime_error("the language pack isn't complete");
        // Every user's process may read it.
        if (const auto error =
                host::replaceFile(path, response.getBody(), host::AccessRule::localUsers()))
            throw std::runtime_error("error writing " + path + ": " + host::errorText(error));
        settings.setValue(key, timestamp, section);
    }
    return {code, path};
}

}  // namespace

bool NLSContext::handleArgument(std::string_view argument) {
    if (argument != "--getlocalelist")
        return false;
    fetchLocaleList(true);
    throw ev::ExitException(0, {});
}

std::vector<NLSContext::LocaleInfo> NLSContext::fetchLocaleList(bool askAgain) {
    TRACE(CORE, DBG1, "NLSContext::fetchLocaleList");
    std::vector<std::string> list = m_settings.getArray(listKey, section);
    if (askAgain || list.empty() ||
        m_settings.getValue(listBuildKey, {}, section) != m_settings.getValue("build_date")) {
        try {
            list = downloadLocaleList();
        } catch (const std::exception& error) {
            LOG(CORE, ERROR) << "exception while getting locale list -- " << error.what();
        }
    }
    std::vector<LocaleInfo> locales;
    for (const std::string& text : list) {
        auto locale = escapedTextToMap(text);
        locales.push_back(
            {locale["locale_code"], locale["native_locale_name"], locale["preferred"] == "1"});
    }
    return locales;
}

std::vector<std::string> NLSContext::downloadLocaleList() {
    const auto socket = m_factory.connectHTTP(true, 60);
    if (!socket)
        throw std::runtime_error("no connection");
    const SocketWatch watch({longestTransfer});
    CHTTPResponse response =
        requestFor("/get_locale_list", m_application).beginResponse(*socket, {});
    response.readCheck(success);
    std::vector<std::string> list;
    for (auto& [number, locale] : response.readMap())
        list.push_back(locale);
    m_settings.setArray(listKey, list, section);
    m_settings.setValue(listBuildKey, m_settings.getValue("build_date"), section);
    return list;
}

NLSContext::LocaleInfo NLSContext::systemLocaleCode(std::string_view systemLocale) {
    std::string wanted =
        toLower(std::string(systemLocale.substr(0, systemLocale.find_first_of(".@"))));
    std::ranges::replace(wanted, '_', '-');
    LOG(CORE, DBG3) << "systemLocaleCode: OS locale=" << systemLocale << " normalized=" << wanted;

    const std::string language = languageOf(wanted);
    const std::vector<LocaleInfo> locales = fetchLocaleList();
    const std::function<bool(const LocaleInfo&)> wishes[] = {
        [&](auto& locale) { return locale.code == wanted; },
        [&](auto& locale) {
            return locale.code != language && languageOf(locale.code) == language;
        },
        [&](auto& locale) { return locale.code == language; },
        [](auto& locale) { return locale.isPreferred; },
    };
    for (const auto& fits : wishes) {
        if (const auto found = std::ranges::find_if(locales, fits); found != locales.end())
            return *found;
    }
    return {fallback, "English (US)", true};
}

std::string NLSContext::localeCode(bool validate) {
    const std::string chosen = m_settings.getValue(chosenKey);
    if (!validate)
        return chosen;
    const std::vector<LocaleInfo> locales = fetchLocaleList();
    if (std::ranges::find(locales, chosen, &LocaleInfo::code) != locales.end())
        return chosen;
    const std::string preferred = preferredOf(locales);
    return preferred.empty() ? fallback : preferred;
}

// The last, if there are several.
std::string NLSContext::preferredOf(const std::vector<LocaleInfo>& locales) {
    std::string preferred;
    for (const LocaleInfo& locale : locales)
        if (locale.isPreferred)
            preferred = locale.code;
    return preferred;
}

std::string NLSContext::fetchRDF(const std::string& localeCode, const std::string& gskey,
                                 bool interactive) {
    TRACE(CORE, DBG1, "NLSContext::fetchRDF");
    if (localeCode.empty() && gskey.empty()) {
        LOG(CORE, ERROR) << "cannot fetch RDF -- both localeCode and gskey are empty";
        return {};
    }
    if (!localeCode.empty()) {
        const std::string key = attemptKey + localeCode;
        if (clocks::isRecent(stringToInt64(m_settings.getValue(key, {}, section)), 180)) {
            LOG(CORE, INFO) << "skipping rdf download since one was already done very recently";
            return lastDownloadedRDFFilename(localeCode).empty() ? "" : localeCode;
        }
        m_settings.setValue(key, std::to_string(clocks::wallSeconds()), section);
    }

    try {
        CHTTPRequest request = requestFor("/get_rdf", m_application);
        if (localeCode.empty())
            request.setParameter("gskey", gskey);
        else
            request.setParameter("locale_code", localeCode);

        const auto socket = m_factory.connectHTTP(true, 120, interactive);
        if (!socket)
            return {};
        const Pack pack = downloadRDF(request, *socket, m_settings);
        m_settings.setValue(filenameKey + pack.localeCode, pack.path, section);
        eventDownloaded.emit(pack.path);
        return pack.localeCode;
    } catch (const std::exception& error) {
        LOG(CORE, ERROR) << "exception while downloading RDF -- " << error.what();
        return {};
    }
}

std::string NLSContext::lastDownloadedRDFFilename(std::string_view localeCode) {
    return m_settings.getValue(filenameKey + std::string(localeCode), {}, section);
}

bool NLSContext::loadRDF(const std::string& localeCode) {
    const std::string path = lastDownloadedRDFFilename(localeCode);
    if (path.empty()) {
        LOG(CORE, ERROR) << "loadRDF failed because fetchRDF has not been performed for locale "
                         << localeCode;
        return false;
    }
    if (!CPath::existsPath(path)) {
        LOG(CORE, ERROR) << "loadRDF failed because filename for locale " << localeCode
                         << " does not exist [" << path << "]";
        return false;
    }
    CTranslator& translator = globalTranslator();
    translator.resetIndex();
    if (!translator.LoadRDF(path, localeCode, true, false))
        return false;
    m_settings.setValue(spokenKey, localeCode);
    eventLoaded.emit();
    return true;
}

// The pack's language, or nothing.
std::string NLSContext::fetchAndLoadRDF(const std::string& localeCode, const std::string& gskey,
                                        bool interactive) {
    const std::string fetched = fetchRDF(localeCode, gskey, interactive);
    if (!fetched.empty())
        return speak(fetched) ? fetched : "";
    LOG(CORE, INFO) << "exception in fetchAndLoadRDF -- failed to fetch";
    m_isOwed = true;
    return {};
}

// With the pack that is here. False: it can't be used.
bool NLSContext::speak(const std::string& localeCode) {
    try {
        if (loadRDF(localeCode))
            return true;
        LOG(CORE, INFO) << "exception in fetchAndLoadRDF -- failed to load";
    } catch (const std::exception& error) {
        LOG(CORE, INFO) << "exception in fetchAndLoadRDF -- " << error.what();
    }
    // It has to be fetched again, though that was done just now and the appliance has no newer one.
    for (const char* key : {timestampKey, attemptKey})
        m_settings.deleteValue(key + localeCode, section);
    return false;
}

bool NLSContext::speakChosen(const std::string& localeCode, const std::string& gskey,
                             bool interactive) {
    // For agents without a key the appliance has one choice.
    const bool isForAll = localeCode.empty() && gskey.empty();
    const std::string chosen =
        fetchAndLoadRDF(isForAll ? preferredOf(fetchLocaleList()) : localeCode, gskey, interactive);
    if (!chosen.empty())
        m_settings.setValue(chosenKey, chosen);
    return !chosen.empty();
}

bool NLSContext::loadGlobalRDF(const std::string& localeCode, const std::string& gskey,
                               bool interactive) {
    std::packaged_task<bool()> load([=, this] {
        if (speakChosen(localeCode, gskey, interactive))
            return true;
        const bool hasOther = !fetchAndLoadRDF(this->localeCode(true), {}, interactive).empty();
        if (m_isOwed)  // or it would soon be too early to ask again
            m_settings.deleteValue(attemptKey + localeCode, section);
        return hasOther;
    });
    std::future<bool> isLoaded = load.get_future();
    m_loading.perform(std::move(load));
    if (!host::waitUntil(
            host::Wait{5s, &AThread::current().stopFlag()},
            [&](auto slice) { return isLoaded.wait_for(slice) == std::future_status::ready; }) &&
        isLoaded.get())
        return true;
    const std::string last = m_settings.getValue(spokenKey);
    return !last.empty() && speak(last);
}

void NLSContext::askForChoice(const std::string& gskey) {
    m_loading.perform(
        [=, this] {
            const std::string chosen = localeCode(false);
            if (std::exchange(m_isOwed, false) || chosen.empty())
                speakChosen(chosen, gskey, false);
        },
        2);
}
