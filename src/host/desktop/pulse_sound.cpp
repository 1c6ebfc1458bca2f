/*
 * Records what the default device plays, lists the recording devices and whether they are played
 * back, and watches for changes. SoundServer::connect() checks that the client library could be
 * loaded before anything else calls it. A SoundServer runs the library's loop on the thread that
 * calls work() or wait(), and callbacks run inside these. ServerDevices hands a connection on to a
 * ServerSound, which is driven by calls of next(), or to a ChangeWatch with its own thread.
 * Without a server, silent devices or an empty list take its place.
 */
#include <pulse/pulseaudio.h>

#include <set>
#include <string_view>
#include <thread>

#include "host/clock.h"
#include "host/desktop/sound.h"
#include "host/library.h"
#include "host/thread.h"
#include "host/wait.h"

// Sound by PulseAudio's client library, which PipeWire's server understands, too.
namespace host {

namespace {

using namespace std::chrono_literals;

struct PulseAudio : Library {
    PulseAudio() : Library({"libpulse.so.0"}) {}
    FROM_LIBRARY(pa_context_connect);
    FROM_LIBRARY(pa_context_disconnect);
    FROM_LIBRARY(pa_context_errno);
    FROM_LIBRARY(pa_context_get_sink_info_by_name);
    FROM_LIBRARY(pa_context_get_sink_input_info_list);
    FROM_LIBRARY(pa_context_get_source_info_list);
    FROM_LIBRARY(pa_context_get_source_output_info_list);
    FROM_LIBRARY(pa_context_get_state);
    FROM_LIBRARY(pa_context_new);
    FROM_LIBRARY(pa_context_set_subscribe_callback);
    FROM_LIBRARY(pa_context_subscribe);
    FROM_LIBRARY(pa_context_unref);
    FROM_LIBRARY(pa_mainloop_dispatch);
    FROM_LIBRARY(pa_mainloop_free);
    FROM_LIBRARY(pa_mainloop_get_api);
    FROM_LIBRARY(pa_mainloop_new);
    FROM_LIBRARY(pa_mainloop_poll);
    FROM_LIBRARY(pa_mainloop_prepare);
    FROM_LIBRARY(pa_operation_cancel);
    FROM_LIBRARY(pa_operation_get_state);
    FROM_LIBRARY(pa_operation_unref);
    FROM_LIBRARY(pa_proplist_gets);
    FROM_LIBRARY(pa_stream_connect_record);
    FROM_LIBRARY(pa_stream_disconnect);
    FROM_LIBRARY(pa_stream_drop);
    FROM_LIBRARY(pa_stream_get_state);
    FROM_LIBRARY(pa_stream_new);
    FROM_LIBRARY(pa_stream_peek);
    FROM_LIBRARY(pa_stream_unref);
};

// Loaded at the first use and never destroyed, so it outlasts everything that calls it.
const PulseAudio& pulse() {
    static const auto& library = *new PulseAudio;
    return library;
}

struct Release {
    void operator()(pa_mainloop* loop) const { pulse().pa_mainloop_free(loop); }
    void operator()(pa_context* context) const {
        pulse().pa_context_disconnect(context);
        pulse().pa_context_unref(context);
    }
    // Cancelling keeps the callback from coming later, when the data it points to, such as
    // forEach()'s answer, is gone.
    void operator()(pa_operation* operation) const {
        pulse().pa_operation_cancel(operation);
        pulse().pa_operation_unref(operation);
    }
    void operator()(pa_stream* stream) const {
        pulse().pa_stream_disconnect(stream);
        pulse().pa_stream_unref(stream);
    }
};
template <class T>
using Owned = std::unique_ptr<T, Release>;

// A connection to the sound server. It lives only while somebody calls work() or wait().
class SoundServer {
public:
    static constexpr Wait patience{5s};

    // NotFound: there is none.
    static Result<std::unique_ptr<SoundServer>> connect() {
        if (!pulse().isWhole())
            return Failure{Error::NotFound};
        std::unique_ptr<SoundServer> server(new SoundServer);
        pa_context* const context = server->context();
        // Without autospawn, connecting doesn't start a server. When nobody listens, the library
        // reports a refused connection, which below counts as there being none.
        pulse().pa_context_connect(context, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr);
        const ErrorCode error = server->wait(
            patience, [&] { return pulse().pa_context_get_state(context) == PA_CONTEXT_READY; });
        if (error == Error::Disconnected && server->error() == PA_ERR_CONNECTIONREFUSED)
            return Failure{Error::NotFound};
        if (error)
            return Failure{error};
        return server;
    }

    pa_context* context() const { return m_context.get(); }
    int error() const { return pulse().pa_context_errno(context()); }

    // Handles what the server has sent. False when nothing comes within that time.
    bool work(std::chrono::microseconds time) {
        pa_mainloop* const loop = m_loop.get();
        // One round of the loop needs this order: prepare with the longest time to sleep, poll,
        // then dispatch the callbacks. False also stands for a failed step.
        return pulse().pa_mainloop_prepare(loop, int(time.count())) >= 0 &&
               pulse().pa_mainloop_poll(loop) >= 0 && pulse().pa_mainloop_dispatch(loop) > 0;
    }

    // Disconnected: the server has gone, or refuses.
    template <std::predicate IsTrue>
    ErrorCode wait(const Wait& limit, IsTrue isTrue) {
        const auto isGone = [this] {
            return !PA_CONTEXT_IS_GOOD(pulse().pa_context_get_state(context()));
        };
        const ErrorCode error = waitUntil(
            limit, [&](auto slice) { return isTrue() || isGone() || (work(slice), false); });
        return !error && isGone() ? ErrorCode(Error::Disconnected) : error;
    }

    template <class Info>
    using Receive = void (*)(pa_context*, const Info*, int end, void* data);

    // Runs a query and returns when its last answer has come. For two devices the callback runs
    // twice with end 0, then once with a positive end and no info. The info is the library's and
    // lasts only for the callback, so each() must copy what it keeps.
    template <class Info, class Ask, std::invocable<const Info&> Each>
    ErrorCode forEach(Ask ask, Each each) {
        struct Answer {
            Each& each;
            int end = 0;  // negative: failed
        } answer{each};
        const Receive<Info> receive = [](pa_context*, const Info* info, int end, void* data) {
            auto& receiving = *static_cast<Answer*>(data);
            receiving.end = end;
            if (!end)
                receiving.each(*info);
        };
        // Declared after the answer and so released before it, also when the wait has run out of
        // time.
        const Owned<pa_operation> asking(ask(context(), receive, &answer));
        const ErrorCode error = wait(patience, [&] { return answer.end != 0; });
        return !error && answer.end < 0 ? ErrorCode(Error::Failed) : error;
    }

    // Tells of all that happens after it has returned.
    ErrorCode onEvent(int which, std::function<void()> call) {
        // Stored first, as the callback may already come during the wait below, on the caller's
        // thread. The library keeps this object's address, so it mustn't move.
        m_onEvent = std::move(call);
        const auto tell = [](pa_context*, pa_subscription_event_type_t, uint32_t, void* self) {
            static_cast<SoundServer*>(self)->m_onEvent();
        };
        pulse().pa_context_set_subscribe_callback(context(), tell, this);
        const Owned<pa_operation> asking(pulse().pa_context_subscribe(
            context(), pa_subscription_mask_t(which), nullptr, nullptr));
        return wait(patience, [&] {
            return pulse().pa_operation_get_state(asking.get()) != PA_OPERATION_RUNNING;
        });
    }

private:
    SoundServer() = default;

    // Made before the context, which needs its API, and freed after it.
    const Owned<pa_mainloop> m_loop{pulse().pa_mainloop_new()};
    std::function<void()> m_onEvent;
    // The library names it after the program.
    const Owned<pa_context> m_context{
        pulse().pa_context_new(pulse().pa_mainloop_get_api(m_loop.get()), nullptr)};
};

// It follows the default device when that changes or goes. The server mustn't do so: PulseAudio
// gives a recorder whose device has gone the microphone.
class ServerSound : public PlayedSound {
public:
    explicit ServerSound(std::unique_ptr<SoundServer> server) : m_server(std::move(server)) {
        m_server->onEvent(PA_SUBSCRIPTION_MASK_SERVER, [this] { m_isOutdated = true; });
    }

    // The step that failed, as SoundDevices::play() has it.
    ErrorCode start() {
        // For a moment after the default device has gone there may be none.
        std::string device;
        const auto hasDevice = [&] {
            // Cleared before asking: a change that comes during the query sets it again, and
            // next() starts anew.
            m_isOutdated = false;
            // A sink's monitor is a source that gives what the sink plays. An error leaves the
            // name empty, and the wait asks again.
            m_server->forEach<pa_sink_info>(
                [](pa_context* context, auto receive, void* data) {
                    return pulse().pa_context_get_sink_info_by_name(context, "@DEFAULT_SINK@",
                                                                    receive, data);
                },
                [&](const pa_sink_info& sink) { device = sink.monitor_source_name; });
            return !device.empty();
        };
        if (m_server->wait(SoundServer::patience, hasDevice))
            return 2;

        constexpr pa_sample_spec format{PA_SAMPLE_S16LE, 48000, 2};
        constexpr auto any = uint32_t(-1);
        // The last field is the size of the pieces to be sent, here 20 ms. The others are left to
        // the server.
        constexpr pa_buffer_attr buffer{any, any, any, any, 2 * packetSize};
        // This releases the old stream. What it has delivered stays in m_bytes, ahead of the new
        // stream's sound.
        m_stream.reset(
            pulse().pa_stream_new(m_server->context(), "System sound", &format, nullptr));
        pulse().pa_stream_connect_record(
            m_stream.get(), device.c_str(), &buffer,
            pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE));
        m_server->wait(SoundServer::patience, [&] { return state() != PA_STREAM_CREATING; });
        return state() == PA_STREAM_READY ? 0 : 7;
    }

    // Gives one packet of 10 ms, or nothing when less has come. It doesn't wait for sound, but a
    // restart can take as long as start() does. Failure 1 is a lost stream, 2 a failed read.
    Result<std::optional<SoundPacket>> next() override {
        do {
            // The server kills a stream whose device has gone, and then a new one is tried. Other
            // failures of the stream end the sound.
            const bool isDeviceGone =
                state() == PA_STREAM_FAILED && m_server->error() == PA_ERR_KILLED;
            if ((m_isOutdated || isDeviceGone) && start() != 0)
                return Failure{1};
            if (state() != PA_STREAM_READY)
                return Failure{1};
            if (!read())
                return Failure{2};
        } while (m_bytes.size() < packetSize && m_server->work(0us));
        if (m_bytes.size() < packetSize)
            return std::optional<SoundPacket>();

        const auto now = std::chrono::duration_cast<std::chrono::milliseconds>(monotonicTime());
        // With 3840 bytes waiting, the first is 20 ms old, and that is the packet's age. The next
        // packet then gets 10 ms.
        const std::chrono::milliseconds age(m_bytes.size() * 10 / packetSize);
        const auto end = m_bytes.begin() + packetSize;
        SoundPacket packet{{m_bytes.begin(), end}, now - age};
        m_bytes.erase(m_bytes.begin(), end);
        return std::optional(std::move(packet));
    }

private:
    static constexpr uint32_t packetSize = 480 * 4;  // 10 ms

    pa_stream_state_t state() const { return pulse().pa_stream_get_state(m_stream.get()); }

    // Takes all that has come.
    bool read() {
        const void* data = nullptr;
        size_t size = 0;
        // The data is valid until the drop, so it is copied before. Size 0 means an empty buffer,
        // where nothing may be dropped.
        while (pulse().pa_stream_peek(m_stream.get(), &data, &size) >= 0) {
            if (size == 0)
                return true;
            const auto* const bytes = static_cast<const char*>(data);
            // A gap has a size but no data. Zeros of that length are silence and keep later sound
            // in time.
            if (bytes)
                m_bytes.insert(m_bytes.end(), bytes, bytes + size);
            else  // a gap
                m_bytes.resize(m_bytes.size() + size);
            pulse().pa_stream_drop(m_stream.get());
        }
        return false;
    }

    // Declared before the stream, so that the stream is released while its context exists.
    const std::unique_ptr<SoundServer> m_server;
    Owned<pa_stream> m_stream;
    bool m_isOutdated = false;
    std::vector<char> m_bytes;
};

// Has nothing more to tell once its server has gone.
class ChangeWatch {
public:
    explicit ChangeWatch(std::unique_ptr<SoundServer> server) : m_server(std::move(server)) {
        // Started in the body, when the other members exist. The condition is never true, so only
        // the flag or a lost server ends the wait.
        m_thread = std::thread([this] {
            nameThread("sound-changes");
            m_server->wait({.abort = &m_isOver}, [] { return false; });
        });
    }
    // After the join no more calls come. A thread can't join itself, so the callback mustn't
    // release the last reference to the watch.
    ~ChangeWatch() {
        m_isOver = true;
        m_thread.join();
    }

private:
    const std::unique_ptr<SoundServer> m_server;
    AbortFlag m_isOver = false;
    std::thread m_thread;
};

// Empty for a stream without a group. Such names aren't put into the set of groups, so these
// streams don't match each other.
std::string groupOf(const pa_proplist* properties) {
    const char* const group = pulse().pa_proplist_gets(properties, "node.link-group");
    return group ? group : "";
}

// The numbers of the recording devices whose input is played back at once. PulseAudio does that by
// a module of its own, PipeWire by a recording and a playing stream of one group.
Result<std::set<uint32_t>> devicesPlayedBack(SoundServer& server) {
    std::set<std::string> groups;
    // The playing streams are asked first, since a recording stream counts when its group is among
    // theirs.
    ErrorCode error = server.forEach<pa_sink_input_info>(
        pulse().pa_context_get_sink_input_info_list, [&](const pa_sink_input_info& playing) {
            const std::string group = groupOf(playing.proplist);
            // Plays what the machine plays anyway, to take it out of the microphone's input.
            if (!group.empty() && !group.starts_with("echo-cancel"))
                groups.insert(group);
        });
    std::set<uint32_t> devices;
    if (!error)
        error = server.forEach<pa_source_output_info>(
            pulse().pa_context_get_source_output_info_list,
            [&](const pa_source_output_info& recording) {
                if (std::string_view(recording.driver) == "module-loopback.c" ||
                    groups.contains(groupOf(recording.proplist)))
                    devices.insert(recording.source);
            });
    return error ? Result<std::set<uint32_t>>(Failure{error}) : devices;
}

// Each call has a connection of its own, so none waits for another, and a server that was started
// again is found.
class ServerDevices : public SoundDevices {
public:
    // The step of a failure is 1 for the connection, or that of start(): 2 for no device, 7 for no
    // stream.
    Result<std::unique_ptr<PlayedSound>> play() override {
        auto server = SoundServer::connect();
        if (server.code() == Error::NotFound)
            return silentSoundDevices()->play();
        if (!server)
            return Failure{1};
        auto sound = std::make_unique<ServerSound>(*std::move(server));
        if (const ErrorCode step = sound->start())
            return Failure{step};
        return std::unique_ptr<PlayedSound>(std::move(sound));
    }

    RecordingDevices recording() override {
        const auto server = SoundServer::connect();
        if (server.code() == Error::NotFound)
            return {};
        if (!server)
            return {{}, 1, server.code()};

        const auto playedBack = devicesPlayedBack(**server);
        if (!playedBack)
            return {{}, 2, playedBack.code()};
        RecordingDevices devices;
        const ErrorCode error = (*server)->forEach<pa_source_info>(
            pulse().pa_context_get_source_info_list, [&](const pa_source_info& device) {
                using enum RecordingDevice::Listening;
                // Leaves out the monitors, which record a playing device and not a microphone.
                if (device.monitor_of_sink == PA_INVALID_INDEX)
                    devices.all.push_back(
                        {device.description, playedBack->contains(device.index) ? On : Off});
            });
        return error ? RecordingDevices{{}, 2, error} : devices;
    }

    Result<std::shared_ptr<void>> onChange(std::function<void()> call) override {
        auto server = SoundServer::connect();
        if (server.code() == Error::NotFound)
            return silentSoundDevices()->onChange(std::move(call));
        if (!server)
            return Failure{server.code()};
        // Playing a microphone back starts or ends a recording stream, hence the source outputs.
        constexpr int changes = PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SOURCE |
                                PA_SUBSCRIPTION_MASK_SOURCE_OUTPUT;
        if (const ErrorCode error = (*server)->onEvent(changes, std::move(call)))
            return Failure{error};
        // Only the pointer moves, so the server keeps the address that onEvent() gave the library.
        // Releasing the result ends the watch.
        return std::shared_ptr<void>(std::make_shared<ChangeWatch>(*std::move(server)));
    }
};

}  // namespace

std::shared_ptr<SoundDevices> soundDevices() {
    return std::make_shared<ServerDevices>();
}

}  // namespace host
