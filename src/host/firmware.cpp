#include "host/firmware.h"

#include <boost/endian/conversion.hpp>
#include <optional>

#include "host/files.h"
#include "host/root.h"

namespace host {

namespace {

// Major and minor version and revision, from the entry point of either generation.
std::optional<std::string> versionOf(const std::string& entry) {
    if (entry.starts_with("_SM3_") && entry.size() > 8)
        return std::string{entry[7], entry[8], 0};
    if (entry.starts_with("_SM_") && entry.size() > 0x1E)
        return std::string{entry[6], entry[7], entry[0x1E]};
    return std::nullopt;
}

}  // namespace

Result<std::string> smbiosTable() {
    const std::string folder = systemPath("/sys/firmware/dmi/tables/");
    const auto entry = readFile(folder + "smbios_entry_point");
    if (!entry)
        return entry;
    const auto structures = readFile(folder + "DMI");
    if (!structures)
        return structures;
    const auto version = versionOf(*entry);
    if (!version)
        return Failure{Error::BadData};

    std::string table = '\0' + *version + std::string(4, '\0');
    boost::endian::store_little_u32(reinterpret_cast<unsigned char*>(&table[4]),
                                    uint32_t(structures->size()));
    return table + *structures;
}

}  // namespace host
