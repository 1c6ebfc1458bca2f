#include "log/log.h"

#include <gmock/gmock.h>

#include <stdexcept>

#include "log/config.h"
#include "log/line.h"

using namespace std::chrono_literals;
using tavlo::Capture;
using tavlo::Category;
using tavlo::Level;
using testing::ElementsAre;
using testing::MatchesRegex;

TEST(Log, buildsLinesFromWhatIsStreamed) {
    const Capture log(Category::SOCK);
    const char* nothing = nullptr;
    const std::string longText(5000, 'x');

    LOG(SOCK, INFO) << "a" << 'b' << std::string("c") << -5 << uint8_t(200) << true << 1.5
                    << nothing;
    LOG(SOCK, INFO).writeBracketed(443) << (void*)0x1f;
    LOG(SOCK, INFO) << "start " << longText << " end";
    LOGF(SOCK, INFO, "%s %d", longText.c_str(), 7);

    EXPECT_THAT(log.texts(), ElementsAre("abc-520011.5(null)", "[443]0x1f",
                                         "start " + longText + " end", longText + " 7"));
}

TEST(Log, buildsNothingThatNobodyWants) {
    const Capture log(Category::SOCK, Level::INFO);
    int built = 0;
    const auto text = [&] { return ++built; };

    LOG(SOCK, DBG1) << text();
    LOGF(SOCK, DBG1, "%d", text());
    LOG(UTIL, ERROR) << text();
    LOG(SOCK, INFO) << text();

    EXPECT_EQ(built, 1);
    EXPECT_THAT(log.texts(), ElementsAre("1"));
}

TEST(Log, keepsQuietWhileItIsMuted) {
    const Capture log(Category::SOCK, Level::INFO);
    {
        const tavlo::Mute mute({Category::SOCK});
        LOG(SOCK, ERROR) << "muted";
        const Capture debugging(Category::SOCK, Level::DBG1);
        LOG(SOCK, INFO) << "debugged";
    }
    LOG(SOCK, INFO) << "again";
    EXPECT_EQ(log.texts(), (std::vector<std::string>{"debugged", "again"}));
}

TEST(Log, tracesAScope) {
    const Capture log(Category::SOCK);
    const auto connect = [](bool fail) {
        TRACE(SOCK, DBG1, "CTCPSocket::connect");
        if (fail)
            throw std::runtime_error("refused");
    };

    connect(false);
    EXPECT_THROW(connect(true), std::runtime_error);

    EXPECT_THAT(
        log.texts(),
        ElementsAre("-> (func:CTCPSocket::connect calls:1)",
                    MatchesRegex(R"(<- \(func:CTCPSocket::connect ms:[0-9]+\))"),
                    "-> (func:CTCPSocket::connect calls:2)",
                    MatchesRegex(R"(<- \(func:CTCPSocket::connect ms:[0-9]+\) \(throwing\))")));
}

TEST(LineFormat, showsLinesInTheStyleOfTheOutlet) {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", true);
    tavlo::LineFormat format;
    format.setProcessId(4711);
    const std::string program = program_invocation_short_name;
    // The first second of summer time.
    tavlo::Line line{
        Category::SOCK_HTTP, Level::DBG1, 1711846800s + 45678us, 12ms, 0x4d2, "main", "GET /"};

    const auto text = [&](const tavlo::Style& style) {
        std::string result;
        format.append(result, line, style);
        return result;
    };
    EXPECT_EQ(text({}),
              "20240331 03:00:00     12 " + program + " 4711 main(000004d2) SOCK_HTTP:DBG1> GET /");
    format.setTag("HSVC:E");
    EXPECT_EQ(text({.program = false, .subseconds = 3}),
              "20240331 03:00:00.045     12 4711 main(000004d2) HSVC:E SOCK_HTTP:DBG1> GET /");
    line.time -= 1s;
    EXPECT_EQ(text({.program = false, .subseconds = 6}),
              "20240331 01:59:59.045678     12 4711 main(000004d2) HSVC:E SOCK_HTTP:DBG1> GET /");

    line.text = "name\r\n20240331 03:00:00 forged\n\n";
    EXPECT_EQ(text({.prefix = false}), "name\\r\\n20240331 03:00:00 forged");
    line.text = "\x1b[2J\tn\u00fc\u009b\x7f\xc2";
    EXPECT_EQ(text({.prefix = false}), "\\x1b[2J\tn\u00fc\\x9b\\x7f\xc2");
}
