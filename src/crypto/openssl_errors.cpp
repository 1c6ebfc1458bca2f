/*
 * Turns the errors that OpenSSL has queued for the calling thread into log lines and one
 * exception.
 */
#include "crypto/openssl_errors.h"

#include <openssl/err.h>

#include <stdexcept>

#include "log/log.h"

namespace crypto::util {

void throwOpenSSLErrors(std::string message) {
    LOG(CRYPTO, ERROR) << "OpenSSL errors: ";
    unsigned long latest = 0;
    char text[256] = "";
    const char *file, *data;
    int line;
    // Each call removes the oldest entry and 0 means that the queue is empty, so the last one read
    // is the latest, and its description stays in the text.
    while (const unsigned long error = ERR_get_error_all(&file, &line, nullptr, &data, nullptr)) {
        latest = error;
        ERR_error_string_n(error, text, sizeof text);
        LOG(CRYPTO, ERROR) << "  Error: " << text << ':' << file << ':' << line << ':' << data;
    }
    if (latest != 0)
        message += " : (" + std::to_string(static_cast<int>(latest)) + ") " + text;
    throw std::runtime_error(message);
}

}  // namespace crypto::util
