/*
 * Tests how a MessageDeliveryStream hands on messages, answers requests and reports its end, with
 * a plain MessageStream as its peer over a real local pipe. The fixture makes both ends in one
 * process; each test connects its slots, calls ready() and then acts through the peer. Slots may
 * run on another thread, so tests wait on the promise that the end signal fulfils before they look
 * at the results.
 */
#include "ipc/message_delivery_stream.h"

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
using ipc::MessageStream;

namespace {

class DeliveryStream : public testing::Test {
protected:
    // Can be called again within a test: both ends, the counter and the promise are then replaced.
    // The peer connects first and waits in the listener, so accept() on the same thread finds it
    // there.
    void open(ev::ContextInterface* context = nullptr) {
        auto listener = host::PipeListener::open("agent", {});
        m_peer = std::make_unique<MessageStream>(*host::Pipe::connect("agent"),
                                                 MessageStream::Side::Client);
        m_stream = std::make_unique<MessageDeliveryStream>(
            std::make_unique<MessageStream>(*listener->accept({}), MessageStream::Side::Server),
            context);
        m_ends = 0;
        m_end = {};
        m_stream->eventReceiveEnd.connect(&m_slots, [this] {
            // A promise takes a value once and throws the second time. A repeated end is therefore
            // just counted, and the tests see it in m_ends.
            if (++m_ends == 1)
                m_end.set_value();
        });
    }

    host::TestHost m_machine;
    std::unique_ptr<MessageStream> m_peer;
    std::atomic<int> m_ends = 0;
    std::promise<void> m_end;
    // Declared after m_ends and m_end, so it is destroyed before them; the slot connected in
    // open() uses both.
    std::unique_ptr<MessageDeliveryStream> m_stream;
    signals::has_slots m_slots;
};

TEST_F(DeliveryStream, tellsItsEndOnceHoweverItEnds) {
    TestContext context;
    // Stands outside the table because one of the cases waits on it in the middle of its own
    // ending.
    std::future<void> ended;
    const struct {
        const char* name;
        std::function<void()> end;
        ev::ContextInterface* context = nullptr;
    } cases[] = {
        {"peer leaves", [&] { m_peer.reset(); }},
        {"peer stops sending and leaves",
         [&] {
             // Ends the messages but not the connection, so the end has to be told while the peer
             // is still there. Its leaving afterwards must not be told as a second end.
             m_peer->closeForWrite();
             ended.wait();
             m_peer.reset();
         }},
        {"slot throws what no handler takes", [&] { m_peer->writeMessage("exit", {}); }},
        {"this side stops reading",
         [&] {
             // Sends the news CFR. The peer obeys it inside readMessage() by sending CFW, and that
             // answer ends this side.
             m_stream->closeForRead();
             m_peer->readMessage({});  // and answers
         }},
        {"closed", [&] { m_stream->close(); }},
        {"found by a request",
         [&] {
             m_peer.reset();
             EXPECT_THROW(m_stream->request("?", {}, [](auto&) { return true; }), ipc::StreamError);
         },
         &context},
    };
    for (const auto& [name, end, where] : cases) {
        SCOPED_TRACE(name);
        open(where);
        // Has to follow open(), which puts a new promise in place, and a promise gives out its
        // future once.
        ended = m_end.get_future();
        m_stream->eventReceived.connect(&m_slots, [] { throw ev::ExitException(0, {}); });
        m_stream->ready();
        // The repeated call must neither fail nor lead to a second end.
        m_stream->ready();
        end();
        ended.wait();
        EXPECT_TRUE(m_stream->hasEnded());
        // The count is checked after the stream is gone, so an end told during its destruction
        // would be noticed too.
        m_stream.reset();
        EXPECT_EQ(m_ends, 1);
    }
}

TEST_F(DeliveryStream, tellsInOrderOnTheThreadOfItsContext) {
    TestContext context;
    open(&context);
    std::vector<std::string> received;
    m_stream->eventReceived.connect(&m_slots, [&](const std::string& message) {
        EXPECT_TRUE(context.isProcessingThread());
        received.push_back(message);
        // An ordinary exception from a slot costs nothing but this message: "last" must still
        // arrive.
        if (message == "bad")
            throw std::runtime_error("can't read this");
    });
    for (const char* message : {"first", "bad", "last"})
        m_peer->writeMessage(message, {});
    // The peer is gone before delivery starts, yet what it wrote must come before the end is told.
    m_peer.reset();
    m_stream->ready();
    m_end.get_future().wait();
    EXPECT_EQ(received, (std::vector<std::string>{"first", "bad", "last"}));
}

// And gets it on the context's own thread.
TEST_F(DeliveryStream, aSlotMayWaitForAnAnswer) {
    TestContext context;
    open(&context);
    std::vector<std::string> received;
    m_stream->eventReceived.connect(&m_slots, [&](const std::string& message) {
        received.push_back(message);
        if (message == "begin") {
            // The slot blocks the context's thread until the answer is there. The predicate turns
            // "event" down, so that stays an ordinary message, delivered after this slot has
            // returned; "answer" is taken and never reaches the slot.
            EXPECT_TRUE(m_stream->request(
                "question", {}, [](const std::string& answer) { return answer == "answer"; }));
        }
    });
    m_stream->ready();
    m_peer->writeMessage("begin", {});
    EXPECT_EQ(m_peer->readMessage({}), "question");
    for (const char* message : {"event", "answer", "later"})
        m_peer->writeMessage(message, {});
    m_peer.reset();
    m_end.get_future().wait();
    EXPECT_EQ(received, (std::vector<std::string>{"begin", "event", "later"}));
    m_stream.reset();  // before its context
}

TEST_F(DeliveryStream, aRequestEndsInTime) {
    TestContext context;
    open(&context);
    m_stream->ready();
    // The predicate would take anything, but the peer writes nothing, so the request returns false
    // after 20 ms instead of throwing.
    EXPECT_FALSE(m_stream->request("?", {20ms}, [](auto&) { return true; }));
    m_stream.reset();
}

}  // namespace
