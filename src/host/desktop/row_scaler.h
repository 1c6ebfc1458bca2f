#pragma once

#include <cstdint>
#include <vector>

#include "host/desktop/screen.h"

namespace host {

// Stretches a picture whose rows come one after the other, so that it never has to be held whole.
class RowScaler {
public:
    RowScaler(int sourceWidth, int sourceHeight, const Pixels& target, bool smooth);

    void add(const uint8_t* row);  // from the top

private:
    struct Span {
        int begin, end;
    };
    // The source's columns or rows that one of the target's is made from.
    Span sourceOf(int index, int targetSize, int sourceSize) const;
    void addFewRows();
    void writeRow(uint8_t* to, int rows);

    const int m_sourceWidth;
    const int m_sourceHeight;
    const Pixels m_target;
    const bool m_smooth;
    int m_sourceRow = 0;
    int m_targetRow = 0;
    std::vector<Span> m_columns;      // of each pixel
    std::vector<uint16_t> m_fewRows;  // narrow sums take half the time, but hold no more
    std::vector<uint32_t> m_sums;     // of all for the next row of the target
};

}  // namespace host
