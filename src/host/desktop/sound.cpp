#include "host/desktop/sound.h"

#include "host/clock.h"

namespace host {

namespace {

using namespace std::chrono_literals;

class Silence : public PlayedSound {
public:
    Result<std::optional<SoundPacket>> next() override {
        constexpr auto length = 10ms;
        constexpr size_t bytes = 480 * 4;
        if (monotonicTime() < m_end + length)
            return std::optional<SoundPacket>();
        const auto begin = std::chrono::duration_cast<std::chrono::milliseconds>(m_end);
        m_end += length;
        return std::optional(SoundPacket{std::vector<char>(bytes), begin});
    }

private:
    std::chrono::microseconds m_end = monotonicTime();  // of the previous packet
};

class SilentDevices : public SoundDevices {
public:
    Result<std::unique_ptr<PlayedSound>> play() override {
        return std::unique_ptr<PlayedSound>(std::make_unique<Silence>());
    }
    RecordingDevices recording() override { return {}; }
    // Nothing ever does.
    Result<std::shared_ptr<void>> onChange(std::function<void()>) override {
        return std::shared_ptr<void>();
    }
};

}  // namespace

std::shared_ptr<SoundDevices> silentSoundDevices() {
    return std::make_shared<SilentDevices>();
}

}  // namespace host
