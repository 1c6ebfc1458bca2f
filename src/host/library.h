#pragma once

#include <dlfcn.h>

#include <initializer_list>

namespace host {

// A library of the system that is loaded by the first who needs it: few processes do, and a machine
// may lack it. It is never unloaded, as many don't expect that. List its functions in a subclass,
// which has them by their own names:
//
//     struct PipeWire : Library {
//         PipeWire() : Library({"libpipewire-0.3.so.0"}) {}
//         FROM_LIBRARY(pw_init);
//     };
class Library {
public:
    // Each release may have its own name for it: the first that is there.
    explicit Library(std::initializer_list<const char*> names) {
        for (const char* name : names) {
            if (!m_library)
                m_library = dlopen(name, RTLD_NOW);
        }
    }

    // Whether it has all that is listed. What is missing is null.
    bool isWhole() const { return m_isWhole; }

protected:
    template <class Function>
    Function find(const char* name) {
        void* const found = m_library ? dlsym(m_library, name) : nullptr;
        m_isWhole &= found != nullptr;
        return reinterpret_cast<Function>(found);
    }

private:
    void* m_library = nullptr;
    bool m_isWhole = true;
};

#define FROM_LIBRARY(name) decltype(&::name) const name = find<decltype(&::name)>(#name)

}  // namespace host
