#include "host/desktop/row_scaler.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace host {

RowScaler::RowScaler(int sourceWidth, int sourceHeight, const Pixels& target, bool smooth)
    : m_sourceWidth(sourceWidth),
      m_sourceHeight(sourceHeight),
      m_target(target),
      m_smooth(smooth),
      m_fewRows(size_t(sourceWidth) * 4),
      m_sums(m_fewRows.size()) {
    for (int x = 0; x < target.width; ++x)
        m_columns.push_back(sourceOf(x, target.width, sourceWidth));
}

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
        } else if (!m_smooth) {
            for (size_t x = 0; x < m_columns.size(); ++x)
                std::memcpy(to + x * 4, row + size_t(m_columns[x].begin) * 4, 4);
        } else {
            const bool isLast = sourceRow + 1 == rows.end;
            for (size_t i = 0; i < m_fewRows.size(); ++i)
                m_fewRows[i] += row[i];
            if (isLast || sourceRow % (UINT16_MAX / UINT8_MAX) == 0)
                addFewRows();
            if (!isLast)
                return;
            writeRow(to, rows.end - rows.begin);
        }
        ++m_targetRow;
    }
}

void RowScaler::addFewRows() {
    for (size_t i = 0; i < m_sums.size(); ++i)
        m_sums[i] += std::exchange(m_fewRows[i], 0);
}

void RowScaler::writeRow(uint8_t* to, int rows) {
    for (const Span& columns : m_columns) {
        const uint64_t count = uint64_t(columns.end - columns.begin) * uint64_t(rows);
        uint64_t sums[4] = {count / 2, count / 2, count / 2, count / 2};
        for (int column = columns.begin; column < columns.end; ++column) {
            for (int channel = 0; channel < 4; ++channel)
                sums[channel] += m_sums[size_t(column) * 4 + size_t(channel)];
        }
        for (const uint64_t sum : sums)
            *to++ = uint8_t(sum / count);
    }
    std::ranges::fill(m_sums, 0);
}

}  // namespace host
