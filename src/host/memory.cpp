#include "host/memory.h"

#include <link.h>
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <span>
#include <vector>

namespace host {
namespace {

using Pages = std::span<std::byte>;

// Adds what the process can't have written to, as nothing else would come back.
int findCode(dl_phdr_info* object, size_t, void* found) {
    const uintptr_t page = sysconf(_SC_PAGESIZE);
    for (const auto& segment : std::span(object->dlpi_phdr, object->dlpi_phnum)) {
        if (segment.p_type != PT_LOAD || segment.p_flags & PF_W)
            continue;
        const uintptr_t begin = object->dlpi_addr + segment.p_vaddr;
        const uintptr_t lead = begin % page;
        static_cast<std::vector<Pages>*>(found)->emplace_back(
            reinterpret_cast<std::byte*>(begin - lead), segment.p_memsz + lead);
    }
    return 0;
}

}  // namespace

void releaseMemory() {
    std::vector<Pages> code;
    dl_iterate_phdr(findCode, &code);
    malloc_trim(0);
    // Last, as each of the above reads some of it.
    for (const Pages pages : code)
        madvise(pages.data(), pages.size(), MADV_DONTNEED);
}

}  // namespace host
