#include "security/storable_secure_buffer.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <stdexcept>
#include <string>

#include "host/testing.h"

using namespace std::string_literals;
using Secret = security::SecureBuffer;

namespace {

Secret bufferOf(std::string_view text, char level) {
    return Secret(text.data(), text.size(), level);
}

std::string textOf(const Secret& buffer) {
    const auto clear = buffer.data();
    return {clear.begin(), clear.end()};
}

std::string errorOf(std::string_view text) {
    try {
        return "read: " + textOf(Secret::importText(text));
    } catch (const std::exception& e) {
        return e.what();
    }
}

class StorableSecureBuffer : public testing::Test {
    host::TestHost m_machine;
};

TEST_F(StorableSecureBuffer, everyLevelKeepsItsContent) {
    for (const char level : {'n', '\0', 'p', 's', 'u'}) {
        for (const size_t length : {0, 1, 16, 300}) {
            const std::string whole = std::string(length, 'a') + "b\0c"s;
            const Secret buffer = bufferOf(whole, level);
            EXPECT_EQ(buffer.size(), whole.size());
            EXPECT_EQ(textOf(buffer), whole);

            const std::string text = buffer.exportText();
            EXPECT_EQ(text[0], level);
            EXPECT_EQ(text.find("aaa"), level == 'n' && length > 1 ? 1 : text.npos);
            const Secret read = Secret::importText(text);
            EXPECT_EQ(read.protectionLevel(), level);
            EXPECT_EQ(textOf(read), whole);
        }
    }
}

TEST_F(StorableSecureBuffer, textHasItsForm) {
    EXPECT_EQ(bufferOf("abc", 'n').exportText(), "nabc");
    const std::string text = bufferOf("abc", 'p').exportText();
    EXPECT_EQ(text.substr(0, 21), "p3ciW7=?210bp\0\0\0\3\0\0\0\x10"s);
    EXPECT_EQ(text.size(), 21u + 16);

    const Secret none = Secret::importText("", 'u');
    EXPECT_TRUE(none.empty());
    EXPECT_EQ(none.protectionLevel(), 'u');
    EXPECT_THROW(bufferOf("abc", 'x').exportText(), std::logic_error);
}

TEST_F(StorableSecureBuffer, bytesAreAnotherKindThanCharacters) {
    using Bytes = security::BasicSecureBuffer<unsigned char>;
    const std::string text = Bytes("\xFFkey", 4, 's').exportText();
    EXPECT_EQ(Bytes::importText(text).data()[0], 0xFF);
    EXPECT_EQ(errorOf(text), "class type is not the same as serialized buffer type unsigned char");
}

TEST_F(StorableSecureBuffer, growsWithoutItsCopies) {
    Secret buffer('s');
    buffer.append("abc", 3);
    const Secret copy = buffer;
    buffer.append("de", 2);
    EXPECT_EQ(textOf(Secret::importText(buffer.exportText())), "abcde");
    EXPECT_EQ(textOf(copy), "abc");
}

// A settings value that a process wrote is read after its end.
TEST_F(StorableSecureBuffer, anotherProcessReadsWhatTheMachineProtects) {
    int channel[2];
    ASSERT_EQ(pipe(channel), 0);
    const pid_t writer = fork();
    if (writer == 0) {
        const std::string text = bufferOf("secret", 's').exportText();
        _exit(write(channel[1], text.data(), text.size()) < 0);
    }
    close(channel[1]);
    std::string text(1000, '\0');
    text.resize(read(channel[0], text.data(), text.size()));
    close(channel[0]);
    waitpid(writer, nullptr, 0);
    EXPECT_EQ(errorOf(text), "read: secret");
}

TEST_F(StorableSecureBuffer, damageIsNoticed) {
    for (const char level : {'s', 'u'}) {
        const std::string text = bufferOf("secret", level).exportText();
        for (size_t i = 0; i < text.size(); ++i) {
            std::string damaged = text;
            damaged[i] ^= 1;
            EXPECT_THROW(textOf(Secret::importText(damaged)), std::exception) << i;
            EXPECT_THROW(Secret::importText(text.substr(0, std::max<size_t>(i, 1))), std::exception)
                << i;
        }
    }
}

TEST_F(StorableSecureBuffer, errorsSayWhatIsWrong) {
    const std::string head = "p3ciW7=?210bp";
    const struct {
        std::string text, error;
    } cases[] = {
        {"p4ciW7=?210bp", "input not a olvane secure key"},
        {"p3ciW7=?211bp", "input key incompatible version"},
        {"p3ciW7=?210?p", "unknown input buffer type"},
        {"p3ciW7=?210op",
         "class type is not the same as serialized buffer type unsigned long long int"},
        {"p3ciW7=?210kp", "class type is not the same as serialized buffer type unsigned char"},
        {"x3ciW7=?210bx", "invalid protection level (b) -- 120"},
        {head, "error reading input as secure key"},
        {head + "\0\0\0\x3\xff\xff\xff\xff"s, "error reading input as secure key"},
        {head + "\0\0\0\x11\0\0\0\x10"s + std::string(16, 'x'),
         "error reading input as secure key"},
    };
    for (const auto& [text, error] : cases)
        EXPECT_EQ(errorOf(text), error);
}

}  // namespace
