/*
 * Finds the offset that a time gets, and gives each thread a configuration of its own, made at
 * first use.
 */
#include "nls/translator_configuration.h"

int64_t TimeOffset::at(int64_t time) const {
    const int64_t answer = provider && time != 0 ? provider(time) : 0;
    return answer != 0 ? answer : seconds;
}

TranslatorConfiguration& TranslatorConfiguration::instance() {
    static thread_local TranslatorConfiguration configuration;
    return configuration;
}
