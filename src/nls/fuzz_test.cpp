// Random packs, texts and arguments. What comes out doesn't matter: the sanitizers look for reads
// outside of what was given, and ctest for hangs.

#include <gtest/gtest.h>

#include <random>
#include <stdexcept>

#include "nls/testing.h"
#include "nls/translator.h"

namespace {

using namespace nls::testing;
using std::string;

constexpr std::string_view pieces[] = {
    "%", "%",  "%", "%%",  "#", "##",  "1$",      "2$",      "99999", "0",
    "5", ".",  "-", "+",   "l", "I64", "h",       "d",       "s",     "S",
    "c", "C",  "f", "x",   "u", "A",   "COMPANY", "PRODUCT", "date",  "timeinterval",
    " ", "\\", ";", "\xC3"};

class Dice {
public:
    size_t below(size_t limit) { return m_engine() % limit; }

    string format() {
        string text;
        for (size_t left = below(12); left > 0; --left)
            text += pieces[below(std::size(pieces))];
        return text;
    }

private:
    std::mt19937 m_engine{20240229};
};

TEST(Fuzz, randomPacksAndTextsDoNoHarm) {
    const PackFolder folder;
    Dice dice;
    CTranslator translator;
    int loaded = 0;
    for (int round = 0; round < 1000; ++round) {
        const string key = dice.format();
        string bytes =
            pack({{key, dice.format()}, {"End", dice.format()}},
                 {{"COMPANY", dice.format()}, {"PRODUCT", dice.format()}}, {{"nix_locale", "C"}});
        for (size_t damages = dice.below(4); damages > 0; --damages) {
            const size_t at = dice.below(bytes.size());
            if (dice.below(4) == 0)
                bytes.erase(at, dice.below(8));
            else
                bytes[at] = char(dice.below(2) ? 0x80 + dice.below(0x20) : dice.below(256));
        }
        try {
            loaded += translator.LoadRDF(folder.write(bytes), "", dice.below(2), false);
        } catch (const std::runtime_error&) {
        }

        for (const string& text : {key, string("End"), dice.format()}) {
            translator.TR(text);
            translator.TR(text, 1, "text", 2.5, 'c', u"wide", int64_t(-1));
            translator.unpack_ex_tr("#!$arg1=7;arg2=#COMPANY;arg3=\xC3;body=" + text);
        }
    }
    EXPECT_GT(loaded, 0);
}

}  // namespace
