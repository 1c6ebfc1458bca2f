#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "crypto/key_pair.h"
#include "runtime/event_queue.h"
#include "runtime/thread.h"

namespace crypto {

// Keeps key pairs by an id and deletes each when its life is over. Any thread may use it. Failures
// throw std::system_error.
class Engine {
public:
    // Gives the new key's certificate, in a format of KeyPair::exportCertificate(). An id that is
    // in use keeps its key.
    std::string createKey(const std::string& id, unsigned format, const key::KeyPairParams& params);
    bool hasKey(const std::string& id) const { return bool(findKey(id)); }
    void deleteKey(const std::string& id);

    // With the id's key, as KeyPair does it. An expired key is deleted at once.
    SecureBuffer decrypt(const std::string& id, const std::string& message);
    std::string encrypt(const std::string& id, const std::string& recipient, const void* data,
                        size_t length) const;

private:
    using KeyPointer = std::shared_ptr<const key::KeyPair>;

    void addKey(const std::string& id, const KeyPointer& key);
    void deleteKey(const std::string& id, const KeyPointer& key);
    KeyPointer findKey(const std::string& id) const;  // null when there is none
    KeyPointer requireKey(const std::string& id) const;

    mutable std::mutex m_mutex;
    std::map<std::string, KeyPointer> m_keys;
    ev::RunnableQueue m_queue;
    CThread m_thread;  // runs from the first key on
};

// Makes the keys to which the appliance encrypts credentials.
class CredentialsEngine : public Engine {
public:
    // Gives the certificate as PKCS #7. The key always has 2048 bits, which `params` says then.
    std::string createEphemeralCertificate(const std::string& id, key::KeyPairParams& params,
                                           bool replace);
};

// Opens one message with a key and deletes the key, also when that fails.
class SecureBufferEngine {
public:
    explicit SecureBufferEngine(Engine& engine) : m_engine(engine) {}
    SecureBuffer decrypt(const std::string& id, const std::string& message) const;

private:
    Engine& m_engine;
};

}  // namespace crypto
