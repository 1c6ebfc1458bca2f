#include "platform/date_time.h"

#include <ctime>
#include <iomanip>
#include <locale>
#include <sstream>

std::string CDateTime::asHTTPDate() const {
    const std::time_t time = m_seconds;
    std::tm utc;
    gmtime_r(&time, &utc);
    std::ostringstream text;
    text.imbue(std::locale::classic());
    text << std::put_time(&utc, "%a, %d %b %Y %H:%M:%S GMT");
    return text.str();
}
