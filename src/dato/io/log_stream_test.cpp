#include "dato/io/log_stream.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "log/config.h"

namespace dato {
namespace {

// Takes nothing but errors.
class Errors : public LogStreamInterface {
public:
    bool isEnabled(int, int severity) const override { return severity == 0; }
    void write(int module, int, const std::string& text) override {
        lines.push_back(std::to_string(module) + " " + text);
    }

    std::vector<std::string> lines;
};

TEST(LogStream, getsTheLinesThatItWants) {
    int built = 0;
    const auto log = [&] {
        DATO_LOG(Calls, Error) << "error " << ++built;
        DATO_LOG(Messages, Info) << "more " << ++built;
    };
    log();
    EXPECT_EQ(built, 0) << "silent at first";

    Errors errors;
    LogStreamInterface::setInstance(&errors);
    contrib::TavloLogStream::install();  // not in place of another
    log();
    EXPECT_EQ(errors.lines, std::vector<std::string>{"5 error 1"});

    LogStreamInterface::setInstance(nullptr);
    contrib::TavloLogStream::install();
    const tavlo::Capture info(tavlo::Category::DATO, tavlo::Level::INFO);
    log();
    DATO_LOG(Calls, Debug) << "unwanted";
    EXPECT_EQ(info.texts(), (std::vector<std::string>{"error 2", "more 3"}));
}

}  // namespace
}  // namespace dato
