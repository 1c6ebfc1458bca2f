#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/error.h"

// What the machine plays, and the devices that record.
namespace host {

// 48000 frames a second of two 16-bit samples.
struct SoundPacket {
    std::vector<char> bytes = {};
    std::chrono::milliseconds time;  // monotonic
};

// Records what the default device plays, from its creation on.
class PlayedSound {
public:
    virtual ~PlayedSound() = default;
    // The next packet that has come, never waiting for one. The code of a failure is its step:
    // 1 looking for a packet, 2 reading it.
    virtual Result<std::optional<SoundPacket>> next() = 0;
};

struct RecordingDevice {
    // Whether the device's input is played back at once.
    enum class Listening { Off, On, Unreadable };
    // What can't be opened has neither name nor switch.
    enum class Access { Full, NoDevice, NoProperties };

    std::string name = {};  // may be empty
    Listening listening = Listening::Off;
    Access access = Access::Full;
};

struct RecordingDevices {
    std::vector<RecordingDevice> all = {};
    int failedStep = 0;  // 1 reaching the sound system, 2 listing, 3 counting; 0: none
    ErrorCode code = Error::None;
};

class SoundDevices {
public:
    virtual ~SoundDevices() = default;

    // The code of a failure is its step: 1 the sound system, 2 its default device, 3 a client for
    // that, 4 its format, 5 setting ours, 6 the recorder, 7 starting it.
    virtual Result<std::unique_ptr<PlayedSound>> play() = 0;
    virtual RecordingDevices recording() = 0;
    // Calls back on any thread when devices or their switches have changed, until the result is
    // destroyed. Don't destroy it inside the call. The code tells why nobody can say.
    virtual Result<std::shared_ptr<void>> onChange(std::function<void()> call) = 0;
};

// Those of the user's sound server. Without a server the machine is silent.
std::shared_ptr<SoundDevices> soundDevices();

// A machine that plays silence and records nothing.
std::shared_ptr<SoundDevices> silentSoundDevices();

}  // namespace host
