#include "ipc/message_delivery_stream.h"
#include "host/clock.h"

#include <gtest/gtest.h>

#include <functional>
#include <future>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "host/testing.h"
#include "runtime/testing.h"

using namespace std::chrono_literals;
using ipc::MessageDeliveryStream;
using ipc::MessageStreamWithCloseSignaling;

namespace {

class DeliveryStream : public testing::Test, public signals::has_slots {
protected:
    void open(ev::ContextInterface* context = nullptr) {
        auto listener = host::PipeListener::open("agent", {});
        m_peer = std::make_unique<MessageStreamWithCloseSignaling>(*host::Pipe::connect("agent"));
        m_stream = std::make_unique<MessageDeliveryStream>(
            std::make_unique<MessageStreamWithCloseSignaling>(*listener->accept({-1ms})), context);
        m_stream->eventReceiveEnd.connect(this, [this] {
            if (++m_ends == 1)
                m_end.set_value();
        });
    }

    host::TestHost m_machine;
    std::unique_ptr<MessageStreamWithCloseSignaling> m_peer;
    int m_ends = 0;
    std::promise<void> m_end;
    std::unique_ptr<MessageDeliveryStream> m_stream;
};

TEST_F(DeliveryStream, tellsItsEndOnceHoweverItEnds) {
    std::future<void> ended;
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"peer leaves", [&] { m_peer.reset(); }},
        {"peer stops sending and leaves",
         [&] {
             m_peer->closeForWrite();
             ended.wait();
             m_peer.reset();
         }},
        {"garbage", [&] { m_peer->MessageStream::writeMessage("?", 0); }},
        {"slot throws what no handler takes", [&] { m_peer->writeMessage("exit", 0); }},
        {"this side stops reading",
         [&] {
             m_stream->closeForRead();
             host::shiftClocks(0s, 5s);
         }},
        {"destroyed", [&] { m_stream.reset(); }},
    };
    for (const auto& [name, end] : cases) {
        SCOPED_TRACE(name);
        m_ends = 0;
        m_end = {};
        ended = m_end.get_future();
        open();
        m_stream->eventReceived.connect(this, [] { throw ev::ExitException(0, {}); });
        m_stream->ready();
        m_stream->ready();
        end();
        ended.wait();
        m_stream.reset();
        EXPECT_EQ(m_ends, 1);
    }
}

TEST_F(DeliveryStream, emitsInOrderOnTheThreadOfItsContext) {
    TestContext context;
    open(&context);
    std::vector<std::string> received;
    m_stream->eventReceived.connect(this, [&](const std::string& message) {
        EXPECT_TRUE(context.isProcessingThread());
        received.push_back(message);
        if (message == "bad")
            throw std::runtime_error("can't read this");
    });
    for (const char* message : {"first", "bad", "last"})
        m_peer->writeMessage(message, 0);
    m_peer.reset();
    m_stream->ready();
    m_end.get_future().wait();
    EXPECT_EQ(received, (std::vector<std::string>{"first", "bad", "last"}));
    m_stream.reset();
}

}  // namespace
