#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "host/desktop/screen.h"
#include "host/desktop/x11.h"

namespace host::x11 {

// How a server stores the pixels of its screen. Most have our bytes B, G, R, X; remote desktops
// may save bandwidth with 16 bits, and some monitors get 10 bits a colour.
class PixelLayout {
public:
    explicit PixelLayout(const Server& server);

    bool hasWholeBytes() const { return m_size > 0; }  // two or four, the lowest first
    bool hasColours() const;                           // in the pixels, not in a palette
    size_t stride(int width) const;
    PixelBits bits() const { return {int(m_size * 8), m_masks[2], m_masks[1], m_masks[0]}; }

private:
    friend class RowConverter;

    size_t m_size = 0;
    size_t m_rowUnit = 1;
    std::array<uint32_t, 3> m_masks = {};  // of blue, green and red
};

// Makes rows of such pixels B, G, R, X.
class RowConverter {
public:
    RowConverter(const PixelLayout& layout, int width);

    // Valid until the next call, and as long as the row.
    const uint8_t* operator()(const uint8_t* row);

private:
    const PixelLayout m_layout;
    std::vector<uint8_t> m_converted;  // empty: there is nothing to do
};

}  // namespace host::x11
