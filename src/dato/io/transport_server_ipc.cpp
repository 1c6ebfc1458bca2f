/*
 * Accepts clients, reads each one's messages on a thread of its own and handles them on the
 * context's thread. A text goes from Client::forward() through m_forward to handle() and answer(),
 * where a slot may supply a reply that sendMessage() passes to the client. The connections of one
 * user share a Sender, whose room is taken before a text is decoded and given back after handling.
 * The server's m_mutex guards its maps, a client's own guards its unsent texts. A client that ends
 * is only marked; removeEnded() takes it out later.
 */
#include "dato/io/transport_server_ipc.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <stdexcept>
#include <utility>
#include <vector>

#include "dato/io/log_stream.h"
#include "host/process.h"
#include "host/user.h"
#include "ipc/message_delivery_stream.h"
#include "runtime/clocks.h"
#include "runtime/thread.h"

using dato::io::Message;

namespace {

// How many bytes may wait for a client to take them.
constexpr size_t maxUnsent = 1 << 20;
// What a message counts beside its text: many short ones take time.
constexpr size_t sizeOfMessage = 8192;

}  // namespace

// One client with the thread that reads what it sends, and another while it is slow to take what it
// is sent.
class TransportServerIPC::Client {
public:
    // Members are initialized in the order of their declaration, so `accepted` is still there when
    // m_isOwnProcess asks for its pid; `stream`, the last, takes it over.
    Client(TransportServerIPC& server, int number, std::unique_ptr<ipc::MessageStream> accepted,
           std::shared_ptr<dato::io::Sender> user)
        : sender(std::move(user)),
          m_server(server),
          m_number(number),
          m_isOwnProcess(accepted->peerIdentity().pid == getpid()),
          stream(std::move(accepted), nullptr, &sender->log) {
        stream.eventReceived.connect(&m_slots, [this](const std::string& text) { forward(text); });
        stream.eventReceiveEnd.connect(&m_slots, [this] { end(); });
        stream.ready();
    }
    ~Client() {
        hasEnded = true;  // the server goes, not the client
        // Closed before the wait, as the writer may be in the middle of a write that is allowed 15
        // seconds.
        stream.close();
        m_writer.wait();
    }

    // Never waits.
    void send(std::string text);

    const std::shared_ptr<dato::io::Sender> sender;
    std::atomic<bool> hasEnded = false;

private:
    void forward(const std::string& text);
    void end();
    void startWriter();
    void writeUnsent();
    [[noreturn]] void giveUp();

    TransportServerIPC& m_server;
    const int m_number;
    const bool m_isOwnProcess;

    std::mutex m_mutex;
    std::deque<std::string> m_unsent;
    // Bytes of all texts in m_unsent, with the one that is being written.
    size_t m_unsentSize = 0;

    CThread m_writer;
    signals::has_slots m_slots;

public:
    ipc::MessageDeliveryStream stream;  // the last: a slot on its thread may wait until that ends
};

void TransportServerIPC::Client::end() {
    if (hasEnded.exchange(true))
        return;
    m_server.eventClientDisconnected.emit(m_number);
    // Deferred, because removing the client here could destroy it inside a slot of its own stream.
    // The call holds the server and not the client, which addStream() may have removed by then.
    m_server.m_delegator->defer([&server = m_server] { server.removeEnded(); });
}

// On the client's own thread, so that the time of arrival is true also when the context is busy.
void TransportServerIPC::Client::forward(const std::string& text) {
    const int64_t receivedAt = clocks::monotonicMicroseconds();
    // A text of 100 bytes counts 8292. While there is no room this thread stands still and reads
    // nothing more from the client.
    const size_t cost = text.size() + sizeOfMessage;
    if (!sender->waitForRoom(cost))
        return;
    auto message = dato::io::fromText(text);
    DATO_LOG(Messages, Traffic) << "TransportServerIPC -- received ["
                                << dato::io::forLog(text, !message || m_server.m_isSecret(*message))
                                << "]";
    if (!message) {
        // handle() won't see this message, so its room is given back here. The connection stays
        // open.
        sender->giveBack(cost);
        DATO_LOG(Messages, Error)
            << "TransportServerIPC::addStream::<lambda_1>::operator () -- failed to "
               "unarchive message from address "
            << m_number;
        return;
    }
    // Replaces whatever number the client has put there, so that the answer finds this connection.
    // Other fields of the actor, such as the username, stay as they were sent.
    message->actor.value().clientId.set(m_number);
    message->receivedAt = receivedAt;
    message->sender = sender;
    if (m_isOwnProcess)
        m_server.m_instance.checkDeadlock(*message);
    m_server.m_forward(std::move(message), cost);
}

void TransportServerIPC::Client::send(std::string text) {
    const std::lock_guard lock(m_mutex);
    // Written directly only when nothing is queued; otherwise this text would overtake earlier
    // ones.
    if (m_unsent.empty() && stream.write(text, {std::chrono::milliseconds(0)}))
        return;
    // Tested before the text is added, so the queue may exceed the limit by one text: at exactly
    // 1048576 bytes another is accepted, and the one after it is not.
    if (m_unsentSize > maxUnsent)
        giveUp();
    if (m_unsent.empty())
        startWriter();
    m_unsentSize += text.size();
    m_unsent.push_back(std::move(text));
}

// It waits for the caller's lock.
void TransportServerIPC::Client::startWriter() try {
    m_writer.wait();  // it has sent what there was and is about to end
    m_writer.start("ipc-writer", [this] {
        const tavlo::Sharing his(sender->log);
        try {
            writeUnsent();
        } catch (const std::exception& error) {
            DATO_LOG(Messages, Error) << "TransportServerIPC -- " << error.what();
        }
    });
} catch (const std::exception&) {
    stream.close();  // better than a client that misses a message
    throw;
}

void TransportServerIPC::Client::writeUnsent() {
    std::unique_lock lock(m_mutex);
    while (!m_unsent.empty()) {
        // The reference holds without the lock: push_back() on a deque leaves it valid, and no
        // other thread removes texts. The text stays queued until it is written, so that send()
        // keeps the order.
        const std::string& text = m_unsent.front();
        lock.unlock();
        if (!stream.write(text, {std::chrono::seconds(15)}))
            giveUp();
        lock.lock();
        m_unsentSize -= text.size();
        m_unsent.pop_front();
    }
}

void TransportServerIPC::Client::giveUp() {
    stream.close();
    throw std::runtime_error("timed out while sending message to address: " +
                             std::to_string(m_number));
}

// With 1000 descriptors m_maxClients is 500, with 10000 it is the 2048 of maxClients.
TransportServerIPC::TransportServerIPC(ev::ContextInterface& context, Test isSecret)
    : m_instance(context),
      m_isSecret(std::move(isSecret)),
      m_maxClients(std::min(maxClients, host::allowManyDescriptors() / 2)),
      m_delegator(context.createCallDelegator()),
      m_forward(*m_delegator,
                [this](std::unique_ptr<Message> message, size_t cost) { handle(*message, cost); }) {
}

TransportServerIPC::~TransportServerIPC() {
    m_server.close();
    decltype(m_clients) clients;  // their threads end while all that they use is there
    // Released before `clients` is destroyed: that waits for threads whose slots may want this
    // lock, for instance through peerIdentity().
    const std::lock_guard lock(m_mutex);
    clients.swap(m_clients);
}

void TransportServerIPC::listen(const std::string& endpoint, const FilePerms& perms) {
    m_server.listen(endpoint, perms, [this](std::unique_ptr<ipc::MessageStream> stream) {
        addStream(std::move(stream));
    });
}

void TransportServerIPC::addStream(std::unique_ptr<ipc::MessageStream> stream) {
    try {
        eventVerifyStream.emit(stream.get());
    } catch (const std::exception& error) {
        DATO_LOG(Messages, Traffic)
            << "TransportServerIPC -- exception while verifying stream -- " << error.what();
        return;
    } catch (...) {
        DATO_LOG(Messages, Traffic)
            << "TransportServerIPC -- unknown exception while verifying stream";
        return;
    }

    removeEnded();  // the context may be busy
    const auto [pid, uid, program, user] = stream->peerIdentity();
    const std::lock_guard lock(m_mutex);
    // The entry outlives the connections, so a user who reconnects gets the same Sender and not a
    // fresh allowance.
    auto& sender = m_senders[user];
    if (!sender)
        sender = std::make_shared<dato::io::Sender>(user);
    const tavlo::Sharing his(sender->log);
    const auto isHis = [&](const auto& client) { return client.second->sender == sender; };
    // The 33rd connection of a user is refused whoever he is; the total doesn't bind the process's
    // own user. Counting and adding happen under one lock, so two threads can't both take the last
    // place.
    if (std::ranges::count_if(m_clients, isHis) >= maxClientsPerUser ||
        (m_clients.size() >= m_maxClients && uid != host::userId(geteuid()))) {
        DATO_LOG(Messages, Error) << "TransportServerIPC -- too many connections of user " << user;
        return;
    }
    static std::atomic<int> lastNumber = 0;
    const int number = ++lastNumber;
    // The client may read its first message before it is in the map. The answer still finds it, as
    // find() has to wait for the lock held here.
    m_clients.emplace(std::to_string(number),
                      std::make_shared<Client>(*this, number, std::move(stream), sender));
}

void TransportServerIPC::removeEnded() {
    std::vector<std::shared_ptr<Client>> ended;  // destroyed without the lock
    const std::lock_guard lock(m_mutex);
    std::erase_if(m_clients, [&](const auto& client) {
        // Read once, since the client's thread may set it at any moment: what is erased must also
        // be in `ended`, or it could be destroyed under the lock.
        const bool hasEnded = client.second->hasEnded;
        if (hasEnded)
            ended.push_back(client.second);
        return hasEnded;
    });
}

void TransportServerIPC::handle(const Message& message, size_t cost) {
    const tavlo::Sharing his(message.sender->log);
    const std::string address = std::to_string(*message.actor->clientId);
    try {
        // This also fails when the client has gone before its answer could be sent; closeClient()
        // then finds nobody and does nothing.
        answer(address, message);
    } catch (const ev::ExitException&) {
        closeClient(address);
        throw;
    } catch (const std::exception& error) {
        DATO_LOG(Messages, Error)
            << "TransportServerIPC -- exception while handling received message -- "
            << error.what();
        closeClient(address);
    } catch (...) {
        DATO_LOG(Messages, Error)
            << "TransportServerIPC -- unknown exception while handling received message";
        closeClient(address);
    }
    dato::io::Instance::endService(message);
    message.sender->giveBack(cost);
}

void TransportServerIPC::answer(const std::string& address, const Message& message) {
    std::unique_ptr<Message> answer;
    Received received{address, message, answer};
    eventMessageReceived.emit(received);
    if (answer)
        sendMessage(address, *answer);
}

void TransportServerIPC::sendMessage(const std::string& address, const Message& message) {
    std::string text = toText(message);
    DATO_LOG(Messages, Traffic) << "TransportServerIPC -- sending ["
                                << dato::io::forLog(text, message.isSecret) << "]";
    // Shared ownership keeps the client alive during send(), even if removeEnded() drops it
    // meanwhile.
    const auto client = find(address);
    if (!client)
        throw std::runtime_error("could not find a client with address: " + address);
    client->send(std::move(text));
}

ipc::PeerIdentity TransportServerIPC::peerIdentity(const std::string& address) const {
    const auto client = find(address);
    return client ? client->stream.peerIdentity() : ipc::PeerIdentity();
}

void TransportServerIPC::closeClient(const std::string& address) {
    if (const auto client = find(address))
        client->stream.close();
}

std::shared_ptr<TransportServerIPC::Client> TransportServerIPC::find(
    const std::string& address) const {
    const std::lock_guard lock(m_mutex);
    const auto client = m_clients.find(address);
    return client == m_clients.end() ? nullptr : client->second;
}
