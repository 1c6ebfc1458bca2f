#include "agent/core/stats_exchange.h"

#include <algorithm>
#include <utility>

#include "agent/core/guarded.h"
#include "agent/core/logic.h"
#include "agent/endpoint/stats.h"
#include "runtime/clocks.h"

namespace harlen {
namespace {

// Milliseconds
constexpr int aSecond = 1000;
constexpr int consoleTimeout = 10'000;
// The session of a passive agent ends after ten seconds of silence, with nothing reported.
constexpr int passiveConsoleTimeout = 5'000;

StatsExchange::StatsSelection consoleOnly() {
    StatsExchange::StatsSelection attributes;
    attributes.set(wire::HarlenClient::i_thumbnail::ordinal);
    attributes.set(wire::HarlenClient::i_consoleUser::ordinal);
    return attributes;
}

}  // namespace

StatsExchange::StatsExchange(HarlenClientLogic& logic)
    : m_logic(logic), m_answerTimer(logic.processInterface().eventContext().createTimer()) {
    getCpuLoad(m_sampler);  // which begins to measure
    m_answerTimer->setSingleShot(true);
    m_answerTimer->eventFired.connect(&m_slots, guarded([this] { answer(); }));
}

void StatsExchange::request(const StatsSelection& wanted) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::onRequestStats");
    m_requested = wanted;
    if (eventConsoleStatsRequested.connectionCount() == 0)
        return send(wanted);
    if (!m_answerTimer->isPending()) {
        m_requestTime = clocks::monotonicMilliseconds();
        getCpuLoad(m_sampler);
        m_console = {};
        const bool isPassive =
            m_logic.settings().connectionType() == HarlenClientConnectionType::Passive;
        m_answerTimer->restart(isPassive ? passiveConsoleTimeout : consoleTimeout);
    }
    askConsole();
}

void StatsExchange::askConsole() {
    m_lastAsked = clocks::monotonicMilliseconds();
    m_isRepeatWanted = false;
    m_isConsoleAwaited = true;
    StatsSelection fromConsole = m_requested;
    fromConsole.intersect(consoleOnly());
    eventConsoleStatsRequested.emit(fromConsole);
}

void StatsExchange::repeatRequest() {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::requestSendStats");
    if (!m_requested.any())
        return;
    if (!m_answerTimer->isPending())
        request(StatsSelection(m_requested));
    else if (m_isConsoleAwaited && clocks::monotonicMilliseconds() - m_lastAsked >= aSecond)
        askConsole();
    else
        m_isRepeatWanted = true;
}

void StatsExchange::submit(const wire::HarlenClient& consoleStats) {
    if (!std::exchange(m_isConsoleAwaited, false))
        return;
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::submitConsoleStats");
    for (unsigned ordinal = 0; ordinal < m_console.metaClass().attributeCount(); ++ordinal) {
        const dato::mo::AttributeBase& attribute = consoleStats.attribute(ordinal);
        if (consoleOnly().test(ordinal) && attribute.validate().empty())
            m_console.attribute(ordinal).copyFrom(attribute, false);
    }
    const int64_t passed = clocks::monotonicMilliseconds() - m_requestTime;
    m_answerTimer->restart(int(std::max<int64_t>(aSecond - passed, 0)));
}

void StatsExchange::answer() {
    m_isConsoleAwaited = false;
    if (!m_logic.isConnected()) {
        LOG(HARLEN_CLIENT, WARNING) << "Not sending stats (2) since we are not connected.";
        return;
    }

    wire::HarlenClient record;
    collect(record, m_requested);
    // What nobody has submitted is empty, or the appliance would go on showing those who left.
    copyAttributes(record, m_console, consoleOnly(), true);

    StatsSelection news;
    for (unsigned ordinal = 0; ordinal < m_sent.metaClass().attributeCount(); ++ordinal) {
        const dato::mo::AttributeBase& sent = m_sent.attribute(ordinal);
        const bool isKnown =
            sent.isSet() && sent.compare(dato::mo::Comparison::Equal, record.attribute(ordinal));
        news.set(ordinal, m_requested.test(ordinal) && !isKnown);
    }
    copyAttributes(m_sent, record, news, true);
    m_logic.session().uploadStats(m_sent, news);
    if (m_isRepeatWanted)
        repeatRequest();
}

void StatsExchange::sendAll() {
    StatsSelection all;
    all.setAll();
    all.subtract(consoleOnly());  // the service would name its own user
    send(all);
}

void StatsExchange::send(const StatsSelection& wanted) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::sendStats");
    if (!m_logic.isConnected()) {
        LOG(HARLEN_CLIENT, WARNING) << "Not sending stats since we are not connected.";
        return;
    }
    const StatsSelection written = collect(m_sent, wanted);
    m_logic.session().uploadStats(m_sent, written);
}

StatsExchange::StatsSelection StatsExchange::collect(wire::HarlenClient& record,
                                                     const StatsSelection& wanted) {
    HarlenClientProcessInterface& process = m_logic.processInterface();
    StatsSelection written =
        collectHarlenClientStats(record, wanted, m_sampler, m_logic.isEnabled(), process.isDrone(),
                                 &process.connectionFactory());
    const std::string headless = m_logic.settings().db().getValue("headless", "0", "install");
    record.isHeadless.setAndMark(written, headless == "1");
    return written;
}

}  // namespace harlen
