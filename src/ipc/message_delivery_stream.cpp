#include "ipc/message_delivery_stream.h"

#include <stdexcept>
#include <utility>

#include "log/log.h"

namespace ipc {

MessageDeliveryStream::MessageDeliveryStream(std::unique_ptr<MessageStream> stream,
                                             ev::ContextInterface* context, std::string_view tag)
    : m_stream(std::move(stream)),
      m_delegator(context ? context->createCallDelegator() : nullptr),
      m_threadName("ipc-mdstr:" + std::string(tag)) {
    if (!m_stream)
        throw std::runtime_error("MessageDeliveryStream -- invalid stream given");
}

MessageDeliveryStream::~MessageDeliveryStream() {
    m_stream->close();
    m_thread.requestStop();
    if (!m_thread.wait({std::chrono::seconds(8)}))
        LOG(UTIL, ERROR) << "MessageDeliveryStream -- timed out while waiting on the read thread "
                            "the finish -- a crash is likely soon";
}

void MessageDeliveryStream::ready() {
    if (!std::exchange(m_started, true))
        m_thread.start(m_threadName, [this] { readMessages(); });
}

void MessageDeliveryStream::readMessages() {
    bool isEndTold = false;
    const auto tellEnd = [&] {
        if (!std::exchange(isEndTold, true))
            deliver("eventReceiveEnd", [this] { eventReceiveEnd.emit(); });
    };

    try {
        while (!AThread::current().isStopRequested()) {
            try {
                std::string message;
                if (m_stream->readMessage(message, 5000))
                    deliver("eventReceived",
                            [this, message = std::move(message)] { eventReceived.emit(message); });
            } catch (const StreamEnd& end) {
                if (!end.moreMayCome())
                    throw;
                LOG(UTIL, DBG1) << "MessageDeliveryStream -- end but more may come -- "
                                << end.what();
                tellEnd();
            }
        }
    } catch (const StreamEnd& end) {
        LOG(UTIL, DBG1) << "MessageDeliveryStream -- end of stream -- " << end.what();
    } catch (const std::exception& error) {
        LOG(UTIL, FATAL_ERROR) << "MessageDeliveryStream -- exception -- " << error.what();
    } catch (...) {  // from a slot on this thread
        tellEnd();
        throw;
    }
    tellEnd();
}

template <class Emit>
void MessageDeliveryStream::deliver(const char* signal, Emit emit) {
    auto emitLogged = [signal, emit = std::move(emit)] {
        try {
            emit();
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
