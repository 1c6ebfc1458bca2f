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
    void writeRow(uint8_t* to, int rows);

    const int m_sourceWidth;
    const int m_sourceHeight;
    const Pixels m_target;
    const bool m_smooth;
    int m_sourceRow = 0;
    int m_targetRow = 0;
    std::vector<uint32_t> m_sums;  // of the rows for the next one of the target
};

}  // namespace host
