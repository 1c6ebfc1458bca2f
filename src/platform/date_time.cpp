#include "platform/date_time.h"

#include <ctime>
#include <iomanip>
#include <locale>
#include <sstream>

CDateTime::Fields CDateTime::local() const {
    const std::time_t time = m_seconds;
    std::tm fields;
    localtime_r(&time, &fields);
    return {fields.tm_year + 1900, fields.tm_mon + 1, fields.tm_mday,
            fields.tm_hour,        fields.tm_min,     fields.tm_sec};
}

std::string CDateTime::asHTTPDate() const {
    const std::time_t time = m_seconds;
    std::tm utc;
    gmtime_r(&time, &utc);
    std::ostringstream text;
    text.imbue(std::locale::classic());
    text << std::put_time(&utc, "%a, %d %b %Y %H:%M:%S GMT");
    return text.str();
}
