#pragma once

#include <string>

#include "capture/pixels/bitmap.h"

namespace nspw {

// The bytes of a BMP file that shows the bitmap. An odd width loses its last column. Empty when
// there is nothing to show, and for YUV and grey levels, which such a file can't hold.
std::string writeBitmapFile(const BitmapBuffer& bitmap);

}  // namespace nspw
