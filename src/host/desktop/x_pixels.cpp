#include "host/desktop/x_pixels.h"

#include <algorithm>
#include <cstring>

namespace host::x11 {

PixelLayout::PixelLayout(const Server& server) {
    const xcb_setup_t& setup = *xcb_get_setup(server.connection());
    const xcb_screen_t& screen = server.screen();
    for (auto format = xcb_setup_pixmap_formats_iterator(&setup); format.rem;
         xcb_format_next(&format)) {
        const int bits = format.data->bits_per_pixel;
        if (format.data->depth == screen.root_depth && (bits == 16 || bits == 32) &&
            setup.image_byte_order == XCB_IMAGE_ORDER_LSB_FIRST) {
            m_size = size_t(bits / 8);
            m_rowUnit = std::max<size_t>(format.data->scanline_pad / 8, 1);
        }
    }
    for (auto depth = xcb_screen_allowed_depths_iterator(&screen); depth.rem;
         xcb_depth_next(&depth)) {
        for (auto visual = xcb_depth_visuals_iterator(depth.data); visual.rem;
             xcb_visualtype_next(&visual)) {
            const xcb_visualtype_t& type = *visual.data;
            if (type.visual_id == screen.root_visual && type._class == XCB_VISUAL_CLASS_TRUE_COLOR)
                m_masks = {type.blue_mask, type.green_mask, type.red_mask};
        }
    }
}

bool PixelLayout::hasColours() const {
    return std::ranges::count(m_masks, 0U) == 0;
}

size_t PixelLayout::stride(int width) const {
    return (size_t(width) * m_size + m_rowUnit - 1) / m_rowUnit * m_rowUnit;
}

RowConverter::RowConverter(const PixelLayout& layout, int width) : m_layout(layout) {
    const bool isOurs =
        layout.m_size == 4 && layout.m_masks == std::array<uint32_t, 3>{0xFF, 0xFF00, 0xFF0000};
    if (!isOurs)
        m_converted.resize(size_t(width) * 4);
}

const uint8_t* RowConverter::operator()(const uint8_t* row) {
    if (m_converted.empty())
        return row;
    for (size_t at = 0; at < m_converted.size(); at += 4, row += m_layout.m_size) {
        uint32_t pixel = 0;
        std::memcpy(&pixel, row, m_layout.m_size);
        for (size_t i = 0; i < m_layout.m_masks.size(); ++i) {
            const uint32_t mask = m_layout.m_masks[i];
            m_converted[at + i] = uint8_t(uint64_t(pixel & mask) * 255 / mask);
        }
    }
    return m_converted.data();
}

}  // namespace host::x11
