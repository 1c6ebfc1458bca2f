#pragma once

#include "capture/pixels/pixel_block.h"

namespace nspw {

// The picture that a source is scaled to. The target may be a part of it: what lies elsewhere
// isn't drawn.
struct ScaledPicture {
    int width;
    int height;
    int x = 0;  // of the target in it
    int y = 0;
};

// Copies pixels and converts and scales them as that takes. The blocks may overlap. False, with
// the target as it was, when the formats can't be converted: see convertBitmap(). Scaling only
// knows packed pixels of 32, 16 and 8 bits and YUV.
//
// It scales sharply: all the pixels that one of the target covers are weighed.
bool copyBitmap(const PixelBlock& source, const PixelBlock& target, const ScaledPicture& picture);

// The same, but it scales quickly: with `smooth` some neighbours are mixed, else pixels are left
// out or repeated.
bool stretchBitmap(const PixelBlock& source, const PixelBlock& target, const ScaledPicture& picture,
                   bool smooth);

// Draws a picture over what is there. Mixing gets both with 32 bits a pixel and of one size, and
// changes the lower one.
using Mixing = bool (*)(const PixelBlock& over, const PixelBlock& under);
bool blendBitmap(const PixelBlock& source, const PixelBlock& target, const ScaledPicture& picture,
                 Mixing mix);

}  // namespace nspw
