#include "capture/sound_capture.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host/clock.h"
#include "host/desktop/testing.h"
#include "log/config.h"
#include "runtime/clocks.h"

namespace {

using namespace std::chrono_literals;
using host::RecordingDevice;
using testing::ElementsAre;
using testing::IsEmpty;
using Listening = RecordingDevice::Listening;

const RecordingDevice quiet{.name = "Line"};
const RecordingDevice listening{.name = "Headset", .listening = Listening::On};

class SoundCapture : public testing::Test {
protected:
    void listen() {
        capture.eventSoundData.connect(&slots, [this](int64_t time, const auto& block) {
            const std::lock_guard lock(mutex);
            times.push_back(time);
            sizes.push_back(block->size());
            changed.notify_all();
        });
        capture.eventSoundStopped.connect(&slots, [this] { count(stops); });
        capture.eventSoundFailed.connect(&slots, [this] { count(failures); });
    }
    void count(int& what) {
        const std::lock_guard lock(mutex);
        ++what;
        changed.notify_all();
    }
    template <class IsTrue>
    void waitUntil(IsTrue isTrue) {
        std::unique_lock lock(mutex);
        EXPECT_EQ(host::waitFor(changed, lock, host::Wait{10s}, isTrue), host::Error::None);
    }
    void addFrames(size_t frames, std::chrono::milliseconds time) {
        sound->addPacket({std::vector<char>(frames * 4), time});
    }

    const tavlo::Capture log{tavlo::Category::NSPW};
    const std::shared_ptr<host::ScriptedSound> sound = std::make_shared<host::ScriptedSound>();
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<int64_t> times;
    std::vector<size_t> sizes;
    int stops = 0, failures = 0;
    signals::has_slots slots;
    nspw::SoundCaptureWinWASAPI capture{sound};
};

TEST_F(SoundCapture, GivesBlocksOfOneSize) {
    EXPECT_FALSE(capture.start());  // nobody listens
    listen();
    const auto now = std::chrono::milliseconds(clocks::monotonicMilliseconds());
    addFrames(750, now);
    addFrames(500, now + 1ms);  // 210 fit
    addFrames(960, now + 2ms);
    addFrames(960, now - 1h);
    addFrames(960, now - 1h);
    EXPECT_TRUE(capture.start());
    EXPECT_FALSE(capture.start());
    waitUntil([this] { return sizes.size() == 4; });
    EXPECT_THAT(sizes, testing::Each(3840));
    EXPECT_EQ(times[0], now.count() + 1);
    EXPECT_EQ(times[1], now.count() + 2);
    // From the first wrong time on the packets' times don't count.
    EXPECT_EQ(times[2], (now - 1h).count());
    EXPECT_GE(times[3], now.count());
}

TEST_F(SoundCapture, RefusesWhileAMicrophoneIsPlayedBack) {
    sound->setRecording({{quiet, listening}});
    listen();
    EXPECT_FALSE(capture.start());
    EXPECT_FALSE(capture.start());
    EXPECT_EQ(stops, 1);
    EXPECT_THAT(log.texts(),
                ElementsAre("[WASAPI] refusing system sound capture: 'Headset' is set to play back "
                            "through a playback device"));
    sound->setRecording({{quiet}});
    EXPECT_FALSE(capture.start());
}

TEST_F(SoundCapture, StopsWhenAMicrophoneIsPlayedBack) {
    listen();
    EXPECT_TRUE(capture.start());
    sound->setRecording({{listening}});
    waitUntil([this] { return stops == 1; });
    addFrames(960, 0ms);
    addFrames(960, 0ms);
    EXPECT_FALSE(capture.start());
    EXPECT_EQ(failures, 0);
    EXPECT_THAT(sizes, IsEmpty());
}

TEST_F(SoundCapture, LooksForMicrophonesWhenNobodyTells) {
    sound->noticeFailure = 5;
    listen();
    EXPECT_TRUE(capture.start());
    sound->setRecording({{listening}});
    host::shiftClocks(0ms, 2s);
    waitUntil([this] { return stops == 1; });
    EXPECT_TRUE(
        log.contains("endpoint notifications unavailable (hr=5); falling back to polling "
                     "every 2000ms"));
}

TEST_F(SoundCapture, TellsWhenRecordingFails) {
    sound->playFailure = 2;
    listen();
    EXPECT_TRUE(capture.start());
    waitUntil([this] { return failures == 1; });
    EXPECT_THAT(log.texts(), ElementsAre("[WASAPI] Failed to get default audio endpoint"));
}

TEST(MicLoopbackProbe, TakesWhatItCantReadForAMicrophone) {
    const auto sound = std::make_shared<host::ScriptedSound>();
    const auto found = [&](host::RecordingDevices devices) {
        sound->setRecording(std::move(devices));
        const auto result = nspw::MicLoopbackProbe(sound).probe();
        return result.found ? result.description : "nothing";
    };
    using Access = RecordingDevice::Access;
    EXPECT_EQ(found({}), "nothing");
    EXPECT_EQ(found({{quiet, quiet}}), "nothing");
    EXPECT_EQ(found({{{.listening = Listening::On}}}), "(unnamed device)");
    EXPECT_EQ(found({{quiet, {.name = "Mic", .listening = Listening::Unreadable}}}),
              "Mic (listen state unreadable)");
    EXPECT_EQ(found({{{.access = Access::NoDevice}}}), "capture endpoint unreadable");
    EXPECT_EQ(found({{{.access = Access::NoProperties}}}),
              "capture endpoint properties unreadable");
    EXPECT_EQ(found({{}, 1, 5}), "device enumerator unavailable");
    EXPECT_EQ(found({{}, 3, 5}), "capture endpoint count failed");
}

TEST(SilentSound, IsAsLongAsTime) {
    const auto devices = host::silentSoundDevices();
    const auto played = *devices->play();
    EXPECT_FALSE(*played->next());
    host::shiftClocks(0ms, 25ms);
    EXPECT_EQ((*played->next())->bytes.size(), 1920);
    EXPECT_TRUE(*played->next());
}

}  // namespace
