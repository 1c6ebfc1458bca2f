/*
 * Tests the sound devices against a real pulseaudio process, started anew for each test of the
 * fixture, with a speaker and a microphone that need no hardware. Environment variables lead both
 * pactl and the tested code to its socket. The tests change the server by pactl and, as changes
 * take time to arrive, repeat their checks until they hold or time runs out. The last test has no
 * server.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <cstring>

#include "host/clock.h"
#include "host/desktop/sound.h"
#include "host/process.h"
#include "host/testing.h"
#include "host/wait.h"

namespace {

using namespace std::chrono_literals;
using host::Error;
using host::RecordingDevice;

// A sound server for one test, with a device that plays and one that records.
class ServerSound : public testing::Test {
protected:
    void SetUp() override {
        // It looks for its files there, too.
        setenv("HOME", m_machine.path().c_str(), 1);
        setenv("XDG_RUNTIME_DIR", m_machine.path().c_str(), 1);
        setenv("PULSE_SERVER", ("unix:" + socket).c_str(), 1);
        // With -n it loads just the modules named here, so the tests know every device. The idle
        // time of -1 keeps it running while nobody is connected.
        const auto started = host::start(
            {"pulseaudio", "-n", "--daemonize=no", "--use-pid-file=no", "--exit-idle-time=-1",
             "--log-level=error", "--load=module-null-sink sink_name=speaker norewinds=1",
             "--load=module-null-source source_name=microphone description=Microphone",
             "--load=module-native-protocol-unix auth-anonymous=1 socket=" + socket});
        // The test's body isn't run then, and server stays 0, which the destructor checks.
        if (!started)
            GTEST_SKIP() << "needs the package pulseaudio";
        server = *started;
        // The socket's file can be there before the server answers, so pactl has to succeed, too.
        EXPECT_TRUE(isSoon([&] {
            return access(socket.c_str(), F_OK) == 0 && host::run({"pactl", "info"})->exitCode == 0;
        }));
    }
    ~ServerSound() override {
        if (!server)
            return;
        host::kill(server);
        [[maybe_unused]] const auto ended = host::waitFor(server, {});
    }

    template <class IsTrue>
    static bool isSoon(IsTrue isTrue) {
        return host::waitUntil(host::Wait{30s}, [&](auto) {
                   return isTrue() || (usleep(2'000), false);
               }) == Error::None;
    }

    // What `pactl` prints: the number of a module that it has loaded.
    static std::string control(std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), "pactl");
        const auto output = host::run(arguments);
        EXPECT_EQ(output->exitCode, 0) << arguments[1];
        return output->text.substr(0, output->text.find('\n'));
    }

    // Of the next fifth of a second, to 5 Hz.
    static int frequency(host::PlayedSound& sound) {
        int waves = 0;
        int16_t previous = 0;
        for (int packets = 0; packets < 20; ++packets) {
            std::optional<host::SoundPacket> packet;
            EXPECT_TRUE(isSoon([&] { return (packet = *sound.next()).has_value(); }));
            EXPECT_EQ(packet->bytes.size(), 1920);
            for (size_t i = 0; i < packet->bytes.size(); i += 4) {
                int16_t left;
                std::memcpy(&left, &packet->bytes[i], sizeof left);
                // A wave is counted where the left channel rises through zero. Twenty packets of
                // 10 ms are a fifth of a second, so 1000 Hz gives 200 waves, and 200 * 5 is 1000
                // again.
                waves += previous < 0 && left >= 0;
                previous = left;
            }
        }
        return waves * 5;
    }

    const host::TestHost m_machine;
    const std::string socket = m_machine.path() + "sound";
    pid_t server = 0;
    // Can be made before SetUp() sets the environment, as only the calls on it connect to a
    // server.
    const std::shared_ptr<host::SoundDevices> devices = host::soundDevices();
};

TEST_F(ServerSound, IsThatOfTheDefaultDevice) {
    const auto sound = *devices->play();
    const auto plays = [&](int wanted) {
        // One wave more or less is 5 Hz, so this allows for two. Sound from before a change may
        // still be queued, hence the repeating.
        return isSoon([&] { return std::abs(frequency(*sound) - wanted) <= 10; });
    };
    const std::string tone = control({"load-module", "module-sine", "frequency=1000"});
    EXPECT_TRUE(plays(1000));
    std::optional<host::SoundPacket> packet;
    EXPECT_TRUE(isSoon([&] { return (packet = *sound->next()).has_value(); }));
    EXPECT_LT(packet->time, host::monotonicTime());
    EXPECT_GT(packet->time, host::monotonicTime() - 10s);

    control({"unload-module", tone});
    const std::string headset =
        control({"load-module", "module-null-sink", "sink_name=headset", "norewinds=1"});
    control({"set-default-sink", "headset"});
    // A new tone plays on the default device, by now the headset, so it is heard only if the
    // recorder has followed.
    control({"load-module", "module-sine", "frequency=3000"});
    EXPECT_TRUE(plays(3000));
    control({"unload-module", headset});  // the tone goes on in the speaker
    EXPECT_TRUE(plays(3000));

    host::kill(server);
    EXPECT_TRUE(isSoon([&] { return sound->next().code() == 1; }));
}

TEST_F(ServerSound, TellsWhichMicrophoneIsPlayedBack) {
    using enum RecordingDevice::Listening;
    const auto microphone = [&] {
        const host::RecordingDevices found = devices->recording();
        // The speaker's monitor is a source as well, but it mustn't be listed.
        EXPECT_EQ(found.all.size(), 1);
        EXPECT_EQ(found.all.at(0).name, "Microphone");
        return found.all.at(0).listening;
    };
    EXPECT_EQ(microphone(), Off);
    const std::string loopback =
        control({"load-module", "module-loopback", "source=microphone", "sink=speaker"});
    EXPECT_EQ(microphone(), On);
    control({"unload-module", loopback});
    EXPECT_EQ(microphone(), Off);
}

TEST_F(ServerSound, TellsOfChanges) {
    std::atomic<int> changes = 0;
    const auto watch = devices->onChange([&] { ++changes; });
    ASSERT_TRUE(watch);
    // In turn: a new source, a changed source, a changed sink and a new recording stream, so each
    // kind of event that onChange() asks for comes up.
    for (const std::vector<std::string>& change : std::vector<std::vector<std::string>>{
             {"load-module", "module-null-source", "source_name=line"},
             {"set-source-mute", "microphone", "1"},
             {"set-sink-mute", "speaker", "1"},
             {"load-module", "module-loopback", "source=line", "sink=speaker"}}) {
        changes = 0;
        control(change);
        EXPECT_TRUE(isSoon([&] { return changes > 0; })) << change[1];
    }
}

TEST(NoSoundServer, IsSilence) {
    const host::TestHost machine;
    setenv("PULSE_SERVER", ("unix:" + machine.path() + "sound").c_str(), 1);
    const auto devices = host::soundDevices();
    EXPECT_EQ(devices->recording().failedStep, 0);
    EXPECT_TRUE(devices->onChange([] {}));
    const auto sound = *devices->play();
    // Moves the clocks on by the length of one packet, so that next() has one to give.
    host::shiftClocks(0ms, 10ms);
    EXPECT_THAT((*sound->next())->bytes, testing::Each(0));
}

}  // namespace
