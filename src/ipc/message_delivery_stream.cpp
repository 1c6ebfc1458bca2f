#include "ipc/message_delivery_stream.h"

#include <stdexcept>
#include <utility>

#include "log/log.h"

namespace ipc {

namespace {

constexpr host::Wait onlyLook{std::chrono::milliseconds(0)};

// Nothing when the lines are the process's own.
std::optional<tavlo::Sharing> shareOf(tavlo::Share* log) {
    return log ? std::optional<tavlo::Sharing>(std::in_place, *log) : std::nullopt;
}

}  // namespace

MessageDeliveryStream::MessageDeliveryStream(std::unique_ptr<MessageStream> stream,
                                             ev::ContextInterface* context, tavlo::Share* log,
                                             std::string_view tag)
    : m_log(log),
      m_threadName("ipc-mdstr:" + std::string(tag)),
      m_stream(std::move(stream)),
      m_delegator(context ? context->createCallDelegator() : nullptr) {
    if (!m_stream)
        throw std::runtime_error("MessageDeliveryStream::init -- invalid stream given");
}

MessageDeliveryStream::~MessageDeliveryStream() {
    const auto share = shareOf(m_log);
    m_isEndTold = true;  // nobody wants to know any more
    m_thread.requestStop();
    close();
    if (!m_thread.wait({std::chrono::seconds(8)}))
        LOG(UTIL, ERROR) << "MessageDeliveryStream -- timed out while waiting on the read thread "
                            "the finish -- a crash is likely soon";
    m_thread.wait();
    m_stream.reset();
}

void MessageDeliveryStream::ready() {
    std::call_once(m_isReady, [this] { m_thread.start(m_threadName, [this] { readMessages(); }); });
}

void MessageDeliveryStream::close() {
    m_isOver = true;
    m_stream->close();
}

bool MessageDeliveryStream::request(std::string_view message, host::Wait wait,
                                    const Test& isAnswer) {
    if (!m_delegator)
        throw std::logic_error("MessageDeliveryStream::request -- needs a context");
    const host::Waiting waiting(wait);
    const auto reading = host::lockWithin(m_reading, waiting);
    if (!reading || !write(message, waiting.rest()))
        return false;

    bool isAnswered = false;
    do {
        auto received = read(waiting.rest());
        if (hasEnded())
            throw StreamError("broken pipe");
        isAnswered = received && isAnswer(*received);
        if (received && !isAnswered)
            tell(*std::move(received));
    } while (!isAnswered && !waiting.over());
    tellRest();
    return isAnswered;
}

void MessageDeliveryStream::readMessages() {
    constexpr std::chrono::milliseconds rest(5);
    const auto share = shareOf(m_log);
    try {
        while (!m_isOver) {
            if (m_delegator)  // else nobody comes in between
                m_stream->waitForData();
            if (const std::unique_lock reading{m_reading, std::try_to_lock}) {
                if (auto message = read(m_delegator ? onlyLook : host::Wait{}))
                    tell(*std::move(message));
                tellRest();
            } else {
                // It was for a waiting thread. More requests often follow, so don't wake for each.
                interruptibleSleep(rest);
            }
        }
    } catch (...) {  // from a slot on this thread
        close();
        tellEnd();
        throw;
    }
    tellEnd();
}

std::optional<std::string> MessageDeliveryStream::read(host::Wait wait) {
    try {
        return m_stream->readMessage(wait);
    } catch (const StreamEnd& end) {
        LOG(UTIL, DBG1) << (end.moreMayCome() ? "MessageDeliveryStream -- end but more may come -- "
                                              : "MessageDeliveryStream -- end of stream -- ")
                        << end.what();
        if (!end.moreMayCome())
            close();
    } catch (const std::exception& error) {
        if (!m_isOver)  // else it was closed on this side
            LOG(UTIL, FATAL_ERROR) << "MessageDeliveryStream -- exception -- " << error.what();
        close();
    }
    tellEnd();
    return {};
}

// Nothing wakes the thread for what has been received already.
void MessageDeliveryStream::tellRest() {
    while (m_stream->hasMessage() && !m_isOver) {
        if (auto message = read(onlyLook))
            tell(*std::move(message));
    }
}

void MessageDeliveryStream::tell(std::string message) {
    deliver("eventReceived", [this, message = std::move(message)] { eventReceived.emit(message); });
}

void MessageDeliveryStream::tellEnd() {
    if (!m_isEndTold.exchange(true))
        deliver("eventReceiveEnd", [this] { eventReceiveEnd.emit(); });
}

template <class Emission>
void MessageDeliveryStream::deliver(const char* signal, Emission emission) {
    auto emitLogged = [signal, emission = std::move(emission)] {
        try {
            emission();
        } catch (const std::exception& error) {
            LOG(UTIL, WARNING) << "MessageDeliveryStream -- exception while emitting " << signal
                               << " -- " << error.what();
        }
    };
    if (m_delegator)
        m_delegator->defer(std::move(emitLogged));
    else
        emitLogged();
}

}  // namespace ipc
