#pragma once

#include <cstdint>

#include "capture/pixels/pixel_block.h"

namespace nspw {

// Gives the target the source's pixels in its own format. Both blocks have the same size and don't
// overlap. False, with the target as it was, for pairs that nobody needs: from packed pixels of 24
// bits, for example, or from YUV to YUV.
//
// Pixels of 2 bits are four levels of grey, one in each byte. Bits that the target has for no
// colour are set, so that alpha reads as opaque. YUV is that of Rec. 601.
bool convertBitmap(const PixelBlock& source, const PixelBlock& target);

// The nearest of the four levels 0, 84, 171 and 255 to how bright a colour looks.
uint8_t greyLevelOf(uint8_t red, uint8_t green, uint8_t blue);

}  // namespace nspw
