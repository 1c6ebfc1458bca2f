// Writing and reading a full endpoint record, beside nlohmann-json with the same values.

#include <benchmark/benchmark.h>

#include <chrono>
#include <nlohmann/json.hpp>

#include "wire/testing.h"

namespace {

using dato::mo::Attribute;
using dato::mo::AttributeBase;
using nlohmann::json;

// Sets the attribute to the example that has its type, and `value` to what JSON has for it.
template <class T>
bool fill(AttributeBase& attribute, json& value, const T& example, const json& sameInJson) {
    // The cast gives null if the attribute holds another type. The caller then tries its next
    // example, and `value` stays as it was.
    auto* typed = dynamic_cast<Attribute<T>*>(&attribute);
    if (!typed)
        return false;
    typed->set(example);
    value = sameInJson;
    return true;
}

template <class T>
bool fill(AttributeBase& attribute, json& value, const T& example) {
    // For types that nlohmann-json converts by itself, such as numbers, texts and maps of texts.
    return fill(attribute, value, example, json(example));
}

// Values that travel as a text have the same one in JSON.
template <class T>
bool fillText(AttributeBase& attribute, json& value, const T& example) {
    return fill(attribute, value, example, example.toString());
}

template <class... Enums>
bool fillEnum(AttributeBase& attribute, json& value) {
    // The fold stops at the first enum that fits. Each one gets its value 1, which JSON has as a
    // plain number.
    return (fill(attribute, value, Enums(1), 1) || ...);
}

json fieldsOf(const net::NetworkInterface& interface) {
    // Pairs that each begin with a text make a JSON object here, not an array.
    return {{"name", interface.name},
            {"ipAddress", interface.ipAddress},
            {"broadcastAddress", interface.broadcastAddress},
            {"prefixLength", interface.prefixLength},
            {"subnetAddress", interface.subnetAddress},
            {"hardwareAddress", interface.hardwareAddress},
            {"gatewayAddress", interface.gatewayAddress},
            {"gatewayHardwareAddress", interface.gatewayHardwareAddress}};
}

// Gives each attribute of the record a value and puts the same under its name into `values`, so
// that both sides write equally many fields. An attribute of a type without an example throws, so
// a new type in the record needs a line here.
void fillAll(dato::mo::Object& record, json& values) {
    const net::NetworkInterface ethernet = wire::exampleClient().networkInterfaces->front();
    const ManualProxyInfo proxy{net::ProxyServer::FromString("proxy:3128"), "ada", "x"};

    for (unsigned i = 0; i < record.metaClass().attributeCount(); ++i) {
        AttributeBase& attribute = record.attribute(i);
        // Adds a null under this name, which the matching `fill` replaces.
        json& value = values[std::string(attribute.meta().name)];
        // The type of an example decides which attributes it fits, so the casts matter: 1234567 is
        // for int alone, and an int64_t attribute is passed over by the text, the int and the bool
        // before its own example fits. The chain ends there, and later examples aren't even made.
        const bool isFilled =
            fill(attribute, value, std::string("workstation-17.example.com")) ||
            fill(attribute, value, 1234567) || fill(attribute, value, true) ||
            fill(attribute, value, int64_t(1700000000)) ||
            fill(attribute, value, uint64_t(1700000000)) ||
            fill(attribute, value, clocks::Seconds(1700000000), 1700000000) ||
            fill(attribute, value, wire::TextMap{{"/", "40"}, {"/home", "71"}}) ||
            fill(attribute, value, std::vector<uint8_t>{192, 168, 1, 17}) ||
            fill(attribute, value, HarlenInstallId{7}, 7) ||
            fill(attribute, value, wire::NetworkInterfaces{ethernet},
                 json::array({fieldsOf(ethernet)})) ||
            fill(attribute, value, proxy, proxy.toMap()) ||
            fillText(attribute, value, CGuid::generate()) ||
            fillText(attribute, value, FennorVersion{"22.3.1", "r5", "2024-01-02"}) ||
            fillText(attribute, value, VorlaGroupId::fromString("vorla_group:shared:7")) ||
            fillText(attribute, value, QuietMode::fromInt(1)) ||
            fillEnum<VorlaItemType, VorlaItemEndpointAgreementPolicy, HarlenClientType,
                     HarlenClientInstallMode, HarlenClientConnectionType,
                     HarlenClientUnavailableReason, CEnvironment::OSTypeValue>(attribute, value);
        if (!isFilled)
            throw std::logic_error("no example for " + std::string(attribute.meta().name));
    }
}

// The whole way there and back: the record becomes a text, and a new record is read from it.
// `dumpJson` does the same with the JSON values, so the two times cover like work.
void archive(const wire::HarlenClient& record) {
    std::string text;
    dato::ar::Archiver out(text);
    out << record;
    wire::HarlenClient copy;
    dato::ar::Unarchiver in(text);
    in >> copy;
    // Without this the compiler could drop a copy that nobody reads.
    benchmark::DoNotOptimize(copy);
}

void dumpJson(const json& values) {
    const std::string text = values.dump();
    json copy = json::parse(text);
    benchmark::DoNotOptimize(copy);
}

// Many rounds in a row, so that neither pays for the memory that the other leaves scattered.
template <class Value>
double secondsFor(void (*work)(const Value&), const Value& value) {
    // One pair of clock readings covers all 1000 rounds, so the cost of reading the clock vanishes
    // in the sum.
    const auto start = std::chrono::steady_clock::now();
    for (int round = 0; round < 1000; ++round)
        work(value);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void endpointRecord(benchmark::State& state) {
    wire::HarlenClient record;
    json values;
    // Filled once, outside the timing: only writing and reading are compared.
    fillAll(record, values);

    double archiveTime = 0, jsonTime = 0;
    for (auto _ : state) {
        archiveTime += secondsFor(archive, record);
        jsonTime += secondsFor(dumpJson, values);
    }
    // Both sums have the same number of rounds, so these cancel out. 3 means that JSON takes three
    // times as long.
    state.counters["nlohmann_json/ours"] = jsonTime / archiveTime;
}
BENCHMARK(endpointRecord)->Unit(benchmark::kMillisecond);

}  // namespace
