#include "host/data_protection.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <vector>

#include "host/secure_memory.h"
#include "host/testing.h"
#include "host/user.h"

using host::Error;
using host::KeyOf;
using host::Within;

namespace {

// A process of its own whose function begins with go() and gives a text.
class Child {
public:
    explicit Child(const std::function<std::string()>& body) {
        EXPECT_EQ(pipe(m_start), 0);
        EXPECT_EQ(pipe(m_result), 0);
        m_process = fork();
        if (m_process == 0) {
            char go;
            if (read(m_start[0], &go, 1) == 1) {
                const std::string text = body();
                [[maybe_unused]] const ssize_t sent = write(m_result[1], text.data(), text.size());
            }
            _exit(0);
        }
    }

    void go() { EXPECT_EQ(write(m_start[1], "", 1), 1); }

    std::string result() {
        close(m_result[1]);
        std::string text(1000, '\0');
        text.resize(std::max<ssize_t>(read(m_result[0], text.data(), text.size()), 0));
        waitpid(m_process, nullptr, 0);
        return text;
    }

private:
    int m_start[2], m_result[2];
    pid_t m_process;
};

std::string protectedBy(KeyOf whose) {
    const auto blob = host::protectData("secret", whose);
    return blob ? *blob : "error " + std::to_string(blob.code());
}

TEST(DataProtection, processesThatMakeTheFirstKeyAtOnceAgree) {
    for (const KeyOf whose : {KeyOf::Machine, KeyOf::User}) {
        for (int round = 0; round < 5; ++round) {
            host::TestHost machine;
            std::vector<Child> children;
            for (int i = 0; i < 4; ++i)
                children.emplace_back([=] { return protectedBy(whose); });
            for (Child& child : children)
                child.go();
            for (Child& child : children) {
                const auto clear = host::unprotectData(child.result());
                ASSERT_TRUE(clear) << clear.code();
                EXPECT_EQ(std::string(clear->begin(), clear->end()), "secret");
            }
        }
    }
}

TEST(DataProtection, whatIsNotWholeIsRefused) {
    host::TestHost machine;
    const std::string blob = protectedBy(KeyOf::User);
    for (size_t i = 0; i < blob.size(); ++i) {
        std::string damaged = blob;
        damaged[i] ^= 1;
        EXPECT_EQ(host::unprotectData(damaged).code(), Error::BadData) << i;
        EXPECT_EQ(host::unprotectData(blob.substr(0, i)).code(), Error::BadData) << i;
    }
    EXPECT_EQ(host::unprotectData(blob + "x").code(), Error::BadData);

    const auto empty = host::protectData("", KeyOf::Machine);
    ASSERT_TRUE(empty);
    EXPECT_TRUE(host::unprotectData(*empty)->empty());
    EXPECT_NE(protectedBy(KeyOf::User), blob);

    host::TestHost other;
    EXPECT_EQ(host::unprotectData(blob).code(), Error::BadData);
    EXPECT_NE(protectedBy(KeyOf::User), "");
    EXPECT_EQ(host::unprotectData(blob).code(), Error::BadData);
}

TEST(DataProtection, replacesADamagedKeyOnceTheDiskTakesIt) {
    host::TestHost machine;
    std::ofstream(machine.path() + "machine.key") << "short";
    {
        const host::FileSizeLimit fullDisk(5);
        EXPECT_FALSE(host::protectData("secret", KeyOf::Machine));
    }
    const std::string blob = protectedBy(KeyOf::Machine);
    EXPECT_TRUE(host::unprotectData(blob));
    protectedBy(KeyOf::Machine);
    EXPECT_TRUE(host::unprotectData(blob));
}

TEST(DataProtection, neverWaitsForAKey) {
    host::TestHost machine;
    protectedBy(KeyOf::User);
    const std::string key = machine.path() + "user/" + std::to_string(geteuid()) + "/user.key";
    std::filesystem::remove(key);
    ASSERT_EQ(mkfifo(key.c_str(), 0600), 0);
    EXPECT_TRUE(host::protectData("secret", KeyOf::User));
}

TEST(DataProtection, usersShareTheMachinesKeyOnly) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act for others";
    host::TestHost machine;
    const host::User nobody = host::userOf(65534);
    const std::string ofRoot = protectedBy(KeyOf::User);
    {
        host::ActingAs acting(nobody);
        EXPECT_EQ(protectedBy(KeyOf::Machine), "error 5");
        EXPECT_NE(protectedBy(KeyOf::User), "error 5");
        EXPECT_EQ(host::unprotectData(ofRoot).code(), Error::BadData);
    }
    const std::string ofMachine = protectedBy(KeyOf::Machine);
    host::ActingAs acting(nobody);
    const auto clear = host::unprotectData(ofMachine);
    ASSERT_TRUE(clear) << clear.code();
    EXPECT_EQ(std::string(clear->begin(), clear->end()), "secret");
}

std::string protect(std::string text, Within reach) {
    return host::protectMemory(std::as_writable_bytes(std::span(text)), reach) == 0 ? text : "";
}

std::string unprotect(std::string text, Within reach) {
    return host::unprotectMemory(std::as_writable_bytes(std::span(text)), reach) == 0 ? text : "";
}

TEST(SecureMemory, protectionReachesAsFarAsAsked) {
    host::TestHost machine;
    const std::string secret = "a text of exactly thirty-two b.";
    const std::string block = secret + '\0';
    const struct {
        Within reach;
        const char* session;
        bool readable;
    } cases[] = {
        {Within::Process, "1", false},
        {Within::Machine, "2", true},
        {Within::Session, "1", true},
        {Within::Session, "2", false},
    };
    for (const auto& [reach, session, readable] : cases) {
        setenv("XDG_SESSION_ID", session, 1);
        Child other([&, &reach = reach] { return protect(block, reach); });
        setenv("XDG_SESSION_ID", "1", 1);
        EXPECT_EQ(unprotect(protect(block, reach), reach), block);
        EXPECT_NE(protect(block, reach), block);
        other.go();
        const std::string foreign = other.result();
        ASSERT_EQ(foreign.size(), block.size());
        EXPECT_EQ(unprotect(foreign, reach) == block, readable) << static_cast<int>(reach);
    }
    std::byte odd[17];
    EXPECT_EQ(host::protectMemory(odd, Within::Process), Error::BadParameter);
    EXPECT_EQ(host::protectMemory({}, Within::Process), 0u);
}

TEST(SecureMemory, lockedBlocksStayOutOfDumps) {
    const size_t page = sysconf(_SC_PAGESIZE);
    for (const size_t size : {size_t(1), page, page + 1, 100 * page}) {
        auto* block = static_cast<char*>(host::allocateLocked(size));
        ASSERT_TRUE(block);
        std::fill(block, block + size, 'x');

        std::ifstream maps("/proc/self/smaps");
        char start[32];
        snprintf(start, sizeof start, "%lx-", reinterpret_cast<unsigned long>(block));
        std::string line;
        while (std::getline(maps, line) && !line.starts_with(start)) {
        }
        while (std::getline(maps, line) && !line.starts_with("VmFlags:")) {
        }
        EXPECT_NE(line.find(" dd"), line.npos) << line;
        host::freeLocked(block, size);
    }
    EXPECT_FALSE(host::allocateLocked(SIZE_MAX));
    EXPECT_FALSE(host::allocateLocked(SIZE_MAX / 2));
    host::freeLocked(nullptr, 1);
}

}  // namespace
