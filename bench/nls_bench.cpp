// Translating texts with one argument, beside gettext with snprintf. Both go through the same
// catalogue, as large as that of a program with a user interface. They take turns, and their
// fastest rounds are compared.

#include <benchmark/benchmark.h>
#include <libintl.h>

#include <algorithm>
#include <chrono>
#include <clocale>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <limits>
#include <stdexcept>
#include <string>
#include <thread>

#include "host/process.h"
#include "nls/testing.h"
#include "nls/text.h"
#include "nls/translator.h"

namespace {

constexpr int textCount = 1000;
// 20 passes over the catalogue, 20,000 calls, so no text is asked for twice in a row.
constexpr int callsPerRound = 20 * textCount;

// gettext translates nothing in the "C" locale, and C.UTF-8 is on every machine.
void useCatalogue(const nls::testing::PackFolder& folder, const nls::testing::Pairs& texts) {
    // gettext looks for folder/language/LC_MESSAGES/domain.mo, so these names have to match what
    // LANGUAGE, bindtextdomain() and textdomain() are given below.
    const std::string messages = folder.path() + "xx/LC_MESSAGES/";
    std::filesystem::create_directories(messages);
    std::ofstream source(messages + "bench.po");
    // The entry with the empty key is the catalogue's header, from which gettext learns the
    // character set.
    source << "msgid \"\"\nmsgstr \"Content-Type: text/plain; charset=UTF-8\\n\"\n";
    // Nothing is escaped here, so the texts must not contain quotes or backslashes.
    for (const auto& [key, translation] : texts)
        source << "msgid \"" << key << "\"\nmsgstr \"" << translation << "\"\n";
    // msgfmt reads the file in another process, so everything buffered has to be written first.
    source.close();
    if (const auto made = host::run({"msgfmt", "-o", messages + "bench.mo", messages + "bench.po"});
        !made || made->exitCode != 0)
        throw std::runtime_error("msgfmt (Debian package gettext) failed");
    setenv("LANGUAGE", "xx", 1);
    setlocale(LC_ALL, "C.UTF-8");
    bindtextdomain("bench", folder.path().c_str());
    textdomain("bench");
}

double nanoseconds(const nls::testing::Pairs& texts, auto translateOne) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < callsPerRound; ++i)
        benchmark::DoNotOptimize(translateOne(texts[size_t(i % textCount)].first));
    const std::chrono::duration<double, std::nano> taken = std::chrono::steady_clock::now() - start;
    return taken.count() / callsPerRound;
}

void translate(benchmark::State& state) {
    // Locks are cheaper in a process that never had a second thread.
    std::thread([] {}).join();

    nls::testing::Pairs texts;
    for (int i = 0; i < textCount; ++i)
        texts.emplace_back("Connection " + std::to_string(i) + " to %s",
                           "Verbindung " + std::to_string(i) + " mit %s");
    const nls::testing::PackFolder folder;
    currentTranslator().LoadRDF(folder.write(nls::testing::pack(texts)), "xx", true, false);
    useCatalogue(folder, texts);

    const std::string host = "support.example.com";
    const auto ours = [&](const std::string& text) { return TR(text, host); };
    const auto gettexts = [&](const std::string& text) {
        // The longest result, "Verbindung 999 mit support.example.com", has 38 characters. It
        // fits, so size is also the number of characters written.
        char buffer[256];
        const int size = snprintf(buffer, sizeof buffer, gettext(text.c_str()), host.c_str());
        return std::string(buffer, size_t(size));
    };
    // Had both missed their catalogues, they would return the same English text and still agree,
    // so the start is checked too. This pass also touches every text before the timing begins.
    for (const auto& [key, translation] : texts)
        if (ours(key) != gettexts(key) || !ours(key).starts_with("Verbindung"))
            return state.SkipWithError("the two don't translate alike");

    // Starting from the largest value lets the first round replace it whatever its time.
    double ourFastest = std::numeric_limits<double>::max();
    double gettextFastest = ourFastest;
    for (auto _ : state) {
        ourFastest = std::min(ourFastest, nanoseconds(texts, ours));
        gettextFastest = std::min(gettextFastest, nanoseconds(texts, gettexts));
    }
    state.counters["ours_ns"] = ourFastest;
    // Above 1 when gettext takes longer: 300 ns against 150 ns give 2.
    state.counters["gettext/ours"] = gettextFastest / ourFastest;
}
BENCHMARK(translate)->Unit(benchmark::kMillisecond);

}  // namespace
