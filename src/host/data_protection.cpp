#include "host/data_protection.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <climits>

#include "host/openssl.h"
#include "host/secure_memory.h"
#include "host/stored_key.h"

namespace host {

namespace {

// A blob is the mark, a letter for the key, the nonce, the encrypted text and the tag. The nonce
// is random, and the mark and the letter are covered by the tag.
constexpr std::string_view mark = "HDP1";
constexpr size_t headSize = mark.size() + 1;
constexpr size_t nonceSize = 12;
constexpr size_t tagSize = 16;

using Context = openssl::Owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;

const unsigned char* bytesOf(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

unsigned char* bytesOf(auto& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}

// Null when the library fails.
Context begin(const SecretKey& key, std::string_view head, std::string_view nonce, bool encrypt) {
    Context context(EVP_CIPHER_CTX_new());
    int size;
    if (!EVP_CipherInit_ex2(context.get(), EVP_aes_256_gcm(), key.bytes.data(), bytesOf(nonce),
                            encrypt, nullptr) ||
        !EVP_CipherUpdate(context.get(), nullptr, &size, bytesOf(head), head.size()))
        context.reset();
    return context;
}

}  // namespace

Result<std::string> protectData(std::string_view clear, KeyOf whose) {
    if (clear.size() > INT_MAX)
        return Failure{Error::BadParameter};
    const auto key = storedKey(whose, IfMissing::Make);
    if (!key)
        return Failure{key.code()};

    const std::string head = std::string(mark) + (whose == KeyOf::Machine ? 's' : 'u');
    std::string nonce(nonceSize, '\0');
    std::string text(clear.size(), '\0');
    std::string tag(tagSize, '\0');
    int size;
    if (RAND_bytes(bytesOf(nonce), nonceSize) != 1)
        return Failure{Error::Failed};
    const Context context = begin(*key, head, nonce, true);
    if (!context ||
        !EVP_CipherUpdate(context.get(), bytesOf(text), &size, bytesOf(clear), clear.size()) ||
        !EVP_CipherFinal_ex(context.get(), nullptr, &size) ||
        !EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, tagSize, tag.data()))
        return Failure{Error::Failed};
    return head + nonce + text + tag;
}

Result<std::vector<char>> unprotectData(std::string_view blob) {
    constexpr Failure damaged{Error::BadData};
    if (blob.size() < headSize + nonceSize + tagSize || blob.size() > INT_MAX ||
        !blob.starts_with(mark))
        return damaged;
    const std::string_view head = blob.substr(0, headSize);
    const std::string_view nonce = blob.substr(headSize, nonceSize);
    const std::string_view text =
        blob.substr(headSize + nonceSize, blob.size() - headSize - nonceSize - tagSize);
    std::string tag(blob.substr(blob.size() - tagSize));
    if (head.back() != 's' && head.back() != 'u')
        return damaged;

    const auto key = storedKey(head.back() == 's' ? KeyOf::Machine : KeyOf::User, IfMissing::Fail);
    if (!key)
        return key.code() == Error::NotFound ? damaged : Failure{key.code()};

    std::vector<char> clear(text.size());
    int size;
    const Context context = begin(*key, head, nonce, false);
    if (!context ||
        !EVP_CipherUpdate(context.get(), bytesOf(clear), &size, bytesOf(text), text.size()))
        return Failure{Error::Failed};
    if (!EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, tagSize, tag.data()) ||
        EVP_CipherFinal_ex(context.get(), nullptr, &size) != 1) {
        wipe(clear.data(), clear.size());
        return damaged;
    }
    return clear;
}

}  // namespace host
