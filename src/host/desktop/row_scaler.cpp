#include "host/desktop/row_scaler.h"

#include <algorithm>
#include <cstring>

namespace host {

RowScaler::RowScaler(int sourceWidth, int sourceHeight, const Pixels& target, bool smooth)
    : m_sourceWidth(sourceWidth),
      m_sourceHeight(sourceHeight),
      m_target(target),
      m_smooth(smooth),
      m_sums(size_t(sourceWidth) * 4) {}

RowScaler::Span RowScaler::sourceOf(int index, int targetSize, int sourceSize) const {
    const auto at = [&](int64_t halves) { return int(halves * sourceSize / (2 * targetSize)); };
    if (!m_smooth) {
        const int centre = at(2 * int64_t(index) + 1);
        return {centre, centre + 1};
    }
    const int begin = at(2 * int64_t(index));
    return {begin, std::max(at(2 * int64_t(index) + 2), begin + 1)};
}

void RowScaler::add(const uint8_t* row) {
    const int sourceRow = m_sourceRow++;
    // When the target is higher, one row may make several.
    while (m_targetRow < m_target.height) {
        const Span rows = sourceOf(m_targetRow, m_target.height, m_sourceHeight);
        if (sourceRow < rows.begin)
            return;
        uint8_t* const to = m_target.rows + ptrdiff_t(m_targetRow) * m_target.stride;
        if (m_target.width == m_sourceWidth && rows.end == rows.begin + 1) {
            std::memcpy(to, row, m_sums.size());
        } else {
            for (size_t i = 0; i < m_sums.size(); ++i)
                m_sums[i] += row[i];
            if (sourceRow + 1 < rows.end)
                return;
            writeRow(to, rows.end - rows.begin);
            std::ranges::fill(m_sums, 0);
        }
        ++m_targetRow;
    }
}

void RowScaler::writeRow(uint8_t* to, int rows) {
    for (int x = 0; x < m_target.width; ++x) {
        const Span columns = sourceOf(x, m_target.width, m_sourceWidth);
        const uint64_t count = uint64_t(columns.end - columns.begin) * uint64_t(rows);
        uint64_t sums[4] = {count / 2, count / 2, count / 2, count / 2};
        for (int column = columns.begin; column < columns.end; ++column) {
            for (int channel = 0; channel < 4; ++channel)
                sums[channel] += m_sums[size_t(column) * 4 + size_t(channel)];
        }
        for (const uint64_t sum : sums)
            *to++ = uint8_t(sum / count);
    }
}

}  // namespace host
