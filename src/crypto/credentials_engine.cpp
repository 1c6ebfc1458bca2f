#include "crypto/credentials_engine.h"

#include <exception>

#include "log/log.h"

namespace crypto {

namespace {

// Callers tell errors apart by their code, so that everything else gets one.
template <class Call>
auto withCode(Error code, Call call) {
    try {
        return call();
    } catch (const std::system_error&) {
        throw;
    } catch (const std::exception& error) {
        throw std::system_error(code, error.what());
    }
}

}  // namespace

std::string Engine::createKey(const std::string& id, unsigned format,
                              const key::KeyPairParams& params) {
    if (hasKey(id))
        throw std::system_error(Error::DuplicateKey, "Key ID already in use");
    return withCode(Error::KeyCreation, [&] {
        const auto key = std::make_shared<const key::KeyPair>(params);
        addKey(id, key);
        return key->exportCertificate(format);
    });
}

void Engine::addKey(const std::string& id, const KeyPointer& key) {
    const std::lock_guard lock(m_mutex);
    if (!m_keys.try_emplace(id, key).second)
        throw std::system_error(Error::KeyAddition);
    if (!m_thread.isRunning())
        m_thread.start("crypto_engine_queue", [this] { m_queue.exec(); });
    const auto expire = [this, id, added = std::weak_ptr(key)] {
        if (const KeyPointer stillUsed = added.lock())
            deleteKey(id, stillUsed);
    };
    m_queue.postDelayed(expire, 1000 * key->secondsRemaining());
}

// The id may belong to another key by now, which stays.
void Engine::deleteKey(const std::string& id, const KeyPointer& key) {
    const std::lock_guard lock(m_mutex);
    const auto found = m_keys.find(id);
    if (found == m_keys.end() || found->second != key)
        return;
    LOG(UTIL, DBG3) << "Deleting key " << id;
    m_keys.erase(found);
}

void Engine::deleteKey(const std::string& id) {
    if (const KeyPointer key = findKey(id))
        deleteKey(id, key);
}

Engine::KeyPointer Engine::findKey(const std::string& id) const {
    const std::lock_guard lock(m_mutex);
    const auto found = m_keys.find(id);
    return found == m_keys.end() ? nullptr : found->second;
}

Engine::KeyPointer Engine::requireKey(const std::string& id) const {
    KeyPointer key = findKey(id);
    return key ? key : throw std::system_error(Error::NoKeyPair);
}

SecureBuffer Engine::decrypt(const std::string& id, const std::string& message) {
    const KeyPointer key = requireKey(id);
    if (key->isExpired())
        deleteKey(id, key);
    return withCode(Error::Decryption, [&] { return key->decrypt(message); });
}

std::string Engine::encrypt(const std::string& id, const std::string& recipient, const void* data,
                            size_t length) const {
    const KeyPointer key = requireKey(id);
    return withCode(Error::Encryption, [&] { return key->encrypt(recipient, data, length); });
}

std::string CredentialsEngine::createEphemeralCertificate(const std::string& id,
                                                          key::KeyPairParams& params,
                                                          bool replace) {
    if (replace)
        deleteKey(id);
    if (params.keyBits != 2048) {
        LOG(NONE, INFO) << "Credentials Engine forcing RSA key size to 2048 bits.";
        params.keyBits = 2048;
    }
    return createKey(id, 1, params);
}

SecureBuffer SecureBufferEngine::decrypt(const std::string& id, const std::string& message) const {
    struct Deletion {
        Engine& engine;
        const std::string& id;
        ~Deletion() { engine.deleteKey(id); }
    } const afterwards{m_engine, id};
    return m_engine.decrypt(id, message);
}

}  // namespace crypto
