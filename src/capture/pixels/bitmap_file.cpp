#include "capture/pixels/bitmap_file.h"

#include <boost/endian/conversion.hpp>

#include "capture/pixels/channel_tables.h"

namespace nspw {
namespace {

class File {
public:
    template <class Number>
    void append(Number number) {
        boost::endian::native_to_little_inplace(number);
        m_bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
    }
    void append(const uint8_t* bytes, size_t size) {
        m_bytes.append(reinterpret_cast<const char*>(bytes), size);
    }
    void pad(size_t size) { m_bytes.append(size, '\0'); }

    std::string take() { return std::move(m_bytes); }

private:
    std::string m_bytes;
};

}  // namespace

std::string writeBitmapFile(const BitmapBuffer& bitmap) {
    const std::lock_guard lock(bitmap.mutex());
    const PixelBlock pixels = bitmap.pixels();
    const PixelFormat& format = pixels.format();
    const uint32_t width = uint32_t(pixels.width()) / 2 * 2;
    const auto height = uint32_t(pixels.height());
    if (width == 0 || height == 0 || format.isPlanar() || format.bitsPerPixel == 2)
        return {};

    constexpr uint32_t fileHeader = 14, header = 40, colourTable = 1024, masks = 12;
    constexpr uint32_t plainColours = 0, coloursByMasks = 3;
    const bool is8 = format.bitsPerPixel == 8, is16 = format.bitsPerPixel == 16;
    const uint32_t start = fileHeader + header + (is8 ? colourTable : 0) + (is16 ? masks : 0);
    const auto bitsPerPixel = uint16_t(format.bytesPerPixel() * 8);

    File file;
    file.append(uint16_t('B' | 'M' << 8));
    file.append(bitmap.byteLength() + start);
    file.append(uint32_t(0));
    file.append(start);

    file.append(header);
    file.append(width);
    file.append(height);  // above 0: the last row comes first
    file.append(uint16_t(1));
    file.append(bitsPerPixel);
    file.append(is16 ? coloursByMasks : plainColours);
    file.append(is16 ? 2 * width * height : 0);
    file.pad(16);  // no resolution, all colours

    if (is8) {
        const ChannelReader red(format.red()), green(format.green()), blue(format.blue());
        const auto reds = eightBitValues(format.red(), Widening::RepeatBits);
        const auto greens = eightBitValues(format.green(), Widening::RepeatBits);
        const auto blues = eightBitValues(format.blue(), Widening::RepeatBits);
        for (uint32_t pixel = 0; pixel < 256; ++pixel)
            file.append(reds[red(pixel)] << 16 | greens[green(pixel)] << 8 | blues[blue(pixel)]);
    }
    if (is16) {
        for (const auto& channel : {format.red(), format.green(), format.blue()})
            file.append(channel.mask());
    }

    const size_t rowBytes = size_t(width) * size_t(format.bytesPerPixel());
    for (int y = pixels.height() - 1; y >= 0; --y) {
        file.append(pixels.row(y), rowBytes);
        file.pad(rowBytes % 4);  // to a multiple of 4, as rows have an even length
    }
    return file.take();
}

}  // namespace nspw
