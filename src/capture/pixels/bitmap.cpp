/*
 * Keeps pictures as packed rows or YUV planes in a buffer that several bitmaps may share, and
 * copies, clears and shows parts of them. Callers use logical units, which toPixels() turns into
 * stored pixels by a scale in percent. A copy runs from blit() through copyRectTo() or
 * copyScaledTo() to copyOf(), which cuts it to what both bitmaps have, and ends in copyBitmap().
 * The mutex is recursive, so methods call each other while holding it. Format, size and stride
 * describe the bytes and have to change together with them.
 */
#include "capture/pixels/bitmap.h"

#include <algorithm>
#include <exception>
#include <limits>
#include <numeric>

#include "log/log.h"

namespace nspw {
namespace {

// Keeps every number of pixels well within an int.
constexpr int maxScale = 10'000;
constexpr uint32_t maxStride = std::numeric_limits<int>::max();  // that libyuv can count with

// Rounds towards minus infinity, also below zero, where % gives a negative rest: with a step of
// 16, 5 becomes 0 and -5 becomes -16.
int roundedDown(int value, int step) {
    const int rest = value % step;
    return value - (rest < 0 ? rest + step : rest);
}

// Mirrors the number, so 17 with a step of 16 goes through -17 and -32 to 32.
int roundedUp(int value, int step) {
    return -roundedDown(-value, step);
}

// The memory of a plane, which has room for whole blocks of 16 x 16 pixels.
struct PlaneMemory {
    int stride;
    int rows;

    uint64_t size() const { return uint64_t(stride) * uint64_t(rows); }
};

// 60 x 45 pixels take a stride of 64 and 48 rows, 3072 bytes. Resize() and pixels() both rely on
// this, so the size reserved and the places of the planes agree.
PlaneMemory lumaMemory(int width, int height) {
    return {roundedUp(width, 16), roundedUp(height, 16)};
}

// For a luma plane of 64 x 48 each I420 plane has 32 x 24 bytes. The stride is rounded again, so
// it can exceed half of luma's: 48 gives 32, not 24.
PlaneMemory chromaMemory(PixelFormat::YuvKind kind, const PlaneMemory& luma) {
    return kind == PixelFormat::I420 ? PlaneMemory{roundedUp(luma.stride / 2, 16), luma.rows / 2}
                                     : luma;
}

// What both bitmaps have of a copy, along one axis.
struct Span {
    int from;
    int to;
    int length;
};

// The cut at the beginning moves both sides alike. From -4 to 10 with a length of 20, a source of
// 100 and a target of 20: cut is 4, end is 10, and 6 units go from 0 to 14.
Span clipped(const Span& copy, int sourceLength, int targetLength) {
    const int cut = std::max({0, -copy.from, -copy.to});
    const int end = std::min({copy.length, sourceLength - copy.from, targetLength - copy.to});
    return {copy.from + cut, copy.to + cut, std::max(0, end - cut)};
}

// A source that reaches over its bitmap's end fills as much less of the target. The share is
// counted in thousandths; even lengths make up for what that loses.
void leaveOutMissing(int from, uint16_t& sourceLength, uint16_t& targetLength, int available) {
    // Returning for a length of 0 also keeps the division below from dividing by zero.
    if (sourceLength == 0 || from + sourceLength <= available)
        return;
    // With 60 of 90 units available the share is 666. That makes 59 of the 90, and rounding up to
    // an even number restores 60. A source that begins behind the bitmap's end gets a share of 0,
    // and both lengths become 0.
    const int share = std::max(0, available - from) * 1000 / sourceLength;
    sourceLength = uint16_t(roundedUp(sourceLength * share / 1000, 2));
    targetLength = uint16_t(roundedUp(targetLength * share / 1000, 2));
}

}  // namespace

struct BitmapBuffer::Area {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;

    Area() = default;
    Area(int left, int top, int w, int h) : x(left), y(top), width(w), height(h) {}
    Area(const Rectangle& rectangle)
        : Area(rectangle.x, rectangle.y, rectangle.width, rectangle.height) {}

    bool isEmpty() const { return width <= 0 || height <= 0; }

    // Areas that don't meet give a negative width or height. isEmpty() covers that, so ask it
    // before using the result.
    Area within(const Area& bounds) const {
        const int left = std::max(x, bounds.x), top = std::max(y, bounds.y);
        return {left, top, std::min(x + width, bounds.x + bounds.width) - left,
                std::min(y + height, bounds.y + bounds.height) - top};
    }
};

// A scale of 0 or less becomes 100. An alignment of 1 makes rounding a stride up leave it as it
// is.
BitmapBuffer::BitmapBuffer(int scale, unsigned flags)
    : m_scale(scale > 0 ? std::min(scale, maxScale) : 100),
      m_alignment(flags & AlignedRows ? 4 : 1),
      m_topDown(!(flags & BottomUp)) {}

BitmapBuffer::BitmapBuffer(const PixelFormat& format, Size size, int scale, unsigned flags)
    : BitmapBuffer(scale, flags) {
    // While this constructor runs, a subclass doesn't exist yet, so its Resize() couldn't be
    // reached anyway; the qualified name says so.
    BitmapBuffer::Resize(size, format);
}

bool BitmapBuffer::Resize(Size size, const PixelFormat& requested) {
    std::unique_lock lock(mutex());
    if (BitmapBuffer* parent = m_parent) {
        // Keeping this mutex while waiting for the parent's could deadlock with a thread that
        // holds them the other way round.
        lock.unlock();  // setView() locks both
        BitmapBuffer::setView(*parent, {{}, size});
        return true;
    }
    // The same size and format may still need work when the bytes are gone. An empty size needs
    // none.
    const bool hasPixels = m_bytes.size() > 0 || size.isEmpty();
    if (size == m_size && requested == m_format && hasPixels)
        return false;

    // A locked format is applied after this replacement, and therefore wins over it, too.
    PixelFormat format = requested.depth < formats::rgb332.depth ? formats::rgb332 : requested;
    if (m_formatLocked)
        format = m_format;
    const Area pixels = toPixels(Rectangle({}, size));
    int stride;
    uint64_t length;
    if (format.isPlanar()) {
        const auto luma = lumaMemory(pixels.width, pixels.height);
        stride = luma.stride;
        length = luma.size() + 2 * chromaMemory(format.yuvKind, luma).size();
    } else {
        stride = roundedUp(pixels.width * format.bytesPerPixel(), m_alignment);
        // At the greatest scale a row of 65535 units has 6,553,500 pixels, about 26 MB with 4
        // bytes each. That fits an int, but the product with the height needs 64 bits.
        length = uint64_t(stride) * uint64_t(pixels.height);
    }
    // Rejected before any member has changed, so the old picture stays usable.
    if (length > std::numeric_limits<uint32_t>::max()) {
        LOGF(NONE, ERROR,
             "BitmapBuffer::Resize: rejected %ux%u @ %u bpp (scale %u) — size=%llu bytes exceeds "
             "unsigned-int capacity",
             size.width, size.height, unsigned(format.bytesPerPixel()), unsigned(m_scale),
             static_cast<unsigned long long>(length));
        return false;
    }

    m_format = format;
    m_stride = uint32_t(stride);
    // When memory can't be had the bitmap becomes empty, so that its size never promises pixels
    // that don't exist. The comparison at the end then reports the failure.
    m_size = m_bytes.allocate(uint32_t(length)) ? size : Size();
    if (format.isPlanar())
        m_bytes.fill(greyChroma);
    return m_size == size;
}

// The lock survives clear(), but assignBitmap(), assignBuffer() and setView() lift it, as they
// bring a format of their own.
void BitmapBuffer::lockFormat() {
    const std::lock_guard lock(mutex());
    m_formatLocked = true;
}

// Format, scale, row order and a locked format stay. Without a parent a former view is an ordinary
// bitmap again, for which Resize() allocates memory.
void BitmapBuffer::clear() {
    const std::lock_guard lock(mutex());
    m_bytes.clear();
    m_size = {};
    m_stride = 0;
    m_parent = nullptr;
}

std::shared_ptr<BitmapBuffer> BitmapBuffer::createCompatible() const {
    return std::make_shared<BitmapBuffer>(scale(), flags());
}

// Alignment and smoothing remain this bitmap's own. The stride comes from the source, as it
// describes the shared bytes; the alignment counts again at the next Resize().
void BitmapBuffer::assignBitmap(const BitmapBuffer& source) {
    const PairLock lock(mutex(), source.mutex());
    m_bytes.assign(source.m_bytes);
    m_format = source.m_format;
    m_size = source.m_size;
    m_scale = source.m_scale;
    m_stride = source.m_stride;
    m_topDown = source.m_topDown;
    m_formatLocked = false;
    m_parent = nullptr;
}

void BitmapBuffer::assignBuffer(const Buffer& bytes, const PixelFormat& format, Size size,
                                uint32_t stride) {
    const PairLock lock(mutex(), bytes.mutex());
    // Comes first so that each early return leaves an empty bitmap instead of the old pixels under
    // a new format.
    BitmapBuffer::clear();
    m_format = format;
    m_formatLocked = false;

    const Area pixels = toPixels(Rectangle({}, size));
    const auto rowBytes = uint32_t(pixels.width * format.bytesPerPixel());
    // The stride of a single row may be anything.
    if (stride == 0 || pixels.height == 1)
        stride = uint32_t(roundedUp(int(rowBytes), m_alignment));
    // The last row needs no padding: 10 rows of 90 bytes with a stride of 100 take 990 bytes, not
    // 1000. Emptiness is tested before the height is reduced by 1, which for 0 rows would turn
    // into a huge unsigned number.
    const bool fits = stride >= rowBytes && stride <= maxStride && !pixels.isEmpty() &&
                      uint64_t(stride) * uint64_t(pixels.height - 1) + rowBytes <= bytes.size();
    if (!fits || format.isPlanar())
        return;
    m_bytes.assign(bytes);
    m_size = size;
    m_stride = stride;
}

void BitmapBuffer::setView(BitmapBuffer& parent, const Rectangle& part) {
    const PairLock lock(mutex(), parent.mutex());
    const Rectangle shown =
        parent.m_format.isPlanar() ? Rectangle() : part.intersect(parent.rectangle());
    const Area pixels = parent.toPixels(shown);
    // The view starts at its first pixel and keeps the parent's stride: x 10, y 2 with 4 bytes per
    // pixel and a stride of 400 begin at byte 840. y counts rows in memory, for bottom-up parents
    // as well.
    m_bytes.assign(parent.m_bytes, uint32_t(pixels.y) * parent.m_stride +
                                       uint32_t(pixels.x * parent.m_format.bytesPerPixel()));
    m_format = parent.m_format;
    m_size = shown.size();
    m_scale = parent.m_scale;
    m_stride = parent.m_stride;
    m_topDown = parent.m_topDown;
    m_formatLocked = false;
    // Kept even when nothing is shown, so a later Resize() can still make this a view of the same
    // parent.
    m_parent = &parent;
    if (shown.isEmpty())
        m_bytes.clear();
}

Size BitmapBuffer::size() const {
    const std::lock_guard lock(mutex());
    return m_size;
}

PixelFormat BitmapBuffer::format() const {
    const std::lock_guard lock(mutex());
    return m_format;
}

int BitmapBuffer::scale() const {
    const std::lock_guard lock(mutex());
    return m_scale;
}

unsigned BitmapBuffer::flags() const {
    const std::lock_guard lock(mutex());
    return (m_alignment > 1 ? AlignedRows : 0U) | (m_topDown ? 0U : BottomUp);
}

uint32_t BitmapBuffer::byteLength() const {
    const std::lock_guard lock(mutex());
    if (m_format.isPlanar())
        return m_bytes.size();
    const Area pixels = allPixels();
    // The rest of a view's rows belongs to its parent.
    const auto stride = m_parent ? uint32_t(pixels.width * m_format.bytesPerPixel()) : m_stride;
    // A view 10 pixels wide with 4 bytes each counts 40 bytes per row, however long the parent's
    // rows are.
    return stride * uint32_t(pixels.height);
}

bool BitmapBuffer::smoothing() const {
    const std::lock_guard lock(mutex());
    return m_smoothing;
}

void BitmapBuffer::setSmoothing(bool smoothing) {
    const std::lock_guard lock(mutex());
    m_smoothing = smoothing;
}

int BitmapBuffer::blit(BitmapBuffer& target, const Rectangle& from, const Rectangle& to) const {
    const PairLock lock(mutex(), target.mutex());
    try {
        // Only the logical sizes decide. Between bitmaps of different scales an unscaled copy can
        // still have a different number of pixels on either side, which copyOf() works out.
        return from.size() == to.size() ? copyRectTo(target, from, to.origin())
                                        : copyScaledTo(target, from, to);
    } catch (const std::exception&) {
        // To the caller a copy that failed looks like one that had nothing to do.
        LOG(NSPW, FATAL_ERROR) << "Buffer overrun";
        return 0;
    }
}

int BitmapBuffer::blitUnscaled(BitmapBuffer& target, const Rectangle& from, Point to) const {
    return blit(target, from, {to, from.size()});
}

int BitmapBuffer::writeBuffer(const Buffer& bytes, Size size, Point to) {
    const PairLock lock(mutex(), bytes.mutex());
    // A temporary bitmap at scale 100 with rows that follow each other wraps the bytes. If they
    // are too few, or this bitmap has planes, it stays empty and the copy returns 0.
    BitmapBuffer written;
    written.assignBuffer(bytes, m_format, size);
    return written.blitUnscaled(*this, written.rectangle(), to);
}

// Adds up the rows of each rectangle, so two of 10 rows side by side count as 20. The mutex is
// taken for each one anew, and other threads may get in between unless the caller holds it.
int BitmapBuffer::clearRegion(const Region& region) {
    int rows = 0;
    for (const auto& rectangle : region.rectangles())
        rows += clearRectangle(rectangle);
    return rows;
}

int BitmapBuffer::clearRectangle(const Rectangle& rectangle) {
    const std::lock_guard lock(mutex());
    const Area cleared = Area(rectangle).within(Area(this->rectangle()));
    if (cleared.isEmpty() || m_bytes.size() == 0)
        return 0;
    const bool isPlanar = m_format.isPlanar();
    // Planes are cleared outwards to whole samples of chroma, since a sample can't be black for
    // just some of its pixels. At scale 100 a single pixel at 1 clears 0 and 1. The result still
    // counts the logical rows asked for.
    const auto block =
        blockOf(isPlanar ? toWholeSamples(cleared).within(allPixels()) : toPixels(cleared));
    fillRows(block.planes()[0], isPlanar ? blackLuma : 0);
    for (const auto& chroma : block.planes().subspan(1))
        fillRows(chroma, greyChroma);
    return cleared.height;
}

bool BitmapBuffer::fill(uint8_t byte) {
    const std::lock_guard lock(mutex());
    const PixelBlock block = pixels();
    for (const auto& plane : block.planes())
        fillRows(plane, byte);
    return !block.isEmpty();
}

PixelBlock BitmapBuffer::pixels() const {
    const std::lock_guard lock(mutex());
    if (m_bytes.size() == 0)
        return {};
    const Area all = allPixels();
    PixelBlock block(m_format, all.width, all.height);
    const auto planes = block.planes();
    planes[0].data = m_bytes.data();
    planes[0].stride = m_stride;
    if (m_format.isPlanar()) {
        // The three planes follow each other in one piece of memory. Their places are computed as
        // in Resize(), and a change to one needs the same in the other.
        const auto luma = lumaMemory(all.width, all.height);
        const auto chroma = chromaMemory(m_format.yuvKind, luma);
        planes[1].data = planes[0].data + luma.size();
        planes[2].data = planes[1].data + chroma.size();
        planes[1].stride = planes[2].stride = chroma.stride;
    } else if (!isTopDown()) {
        // Starting at the last row in memory and stepping backwards makes row 0 the top of the
        // picture: 3 rows with a stride of 100 start at byte 200 and go on by -100.
        planes[0].data = planes[0].row(all.height - 1);
        planes[0].stride = -planes[0].stride;
    }
    return block;
}

BitmapBuffer::Copy BitmapBuffer::unscaledCopy(BitmapBuffer& target, const Rectangle& from,
                                              Point to) const {
    const Span x = clipped({from.x, to.x, from.width}, m_size.width, target.m_size.width);
    const Span y = clipped({from.y, to.y, from.height}, m_size.height, target.m_size.height);
    // Both sides keep the same logical lengths, which lets copyOf() recognise a copy that needs no
    // scaling.
    return copyOf(target, {x.from, y.from, x.length, y.length}, {x.to, y.to, x.length, y.length});
}

BitmapBuffer::Copy BitmapBuffer::scaledCopy(BitmapBuffer& target, const Rectangle& from,
                                            const Rectangle& to) const {
    // The target isn't cut here, because the scaling factor follows from its full size; copyOf()
    // notes which part of it is visible.
    return copyOf(target, Area(from).within(rectangle()), to);
}

BitmapBuffer::Copy BitmapBuffer::copyOf(BitmapBuffer& target, const Area& from,
                                        const Area& to) const {
    const bool isVisible = !from.isEmpty() && !to.within(target.rectangle()).isEmpty();
    if (!isVisible || m_format.isEmpty() || target.m_format.isEmpty() || m_bytes.size() == 0 ||
        target.m_bytes.size() == 0)
        return {};
    const bool isYuvToYuv = m_format.isPlanar() && target.m_format.isPlanar();
    Area source = (isYuvToYuv ? toWholeSamples(from) : toPixels(from)).within(allPixels());
    Area picture = isYuvToYuv ? target.toWholeSamples(to) : target.toPixels(to);
    Area shown = picture.within(target.allPixels());
    const bool isSameSize =
        m_scale == target.m_scale && from.width == to.width && from.height == to.height;
    // At scale 100, 2 units from 1 widen to 4 pixels, but 2 units to 2 stay at 2. Taking the
    // smaller number on both sides keeps a plain copy plain.
    if (isYuvToYuv && isSameSize) {
        // The places may have been rounded differently. That is no reason to scale.
        source.width = shown.width = std::min(source.width, shown.width);
        source.height = shown.height = std::min(source.height, shown.height);
        picture = shown;
    }
    // Something visible in logical units can still have no pixel: 1 unit at scale 50 rounds to 0.
    if (source.isEmpty() || shown.isEmpty())
        return {};

    // The offsets tell how much of the scaled picture is hidden before the shown part: a picture
    // at -10 starts with x = 10. For a bottom-up target y is counted from the other end, as blocks
    // begin at the top.
    return {
        .source = blockOf(source),
        .target = target.blockOf(shown),
        .picture = {.width = picture.width,
                    .height = picture.height,
                    .x = shown.x - picture.x,
                    .y = target.isTopDown() ? shown.y - picture.y
                                            : picture.y + picture.height - shown.y - shown.height},
        .rows = from.height};
}

int BitmapBuffer::copyRectTo(BitmapBuffer& target, const Rectangle& from, Point to) const {
    const Copy copy = unscaledCopy(target, from, to);
    return copy.rows > 0 && copyBitmap(copy.source, copy.target, copy.picture) ? copy.rows : 0;
}

int BitmapBuffer::copyScaledTo(BitmapBuffer& target, const Rectangle& from,
                               const Rectangle& to) const {
    // Copies, because each axis may be shortened where the source reaches over its bitmap's end.
    Rectangle source = from, picture = to;
    leaveOutMissing(from.x, source.width, picture.width, m_size.width);
    leaveOutMissing(from.y, source.height, picture.height, m_size.height);
    const Copy copy = scaledCopy(target, source, picture);
    // Gives just 1 or 0, unlike copyRectTo(), which gives the number of rows.
    return copy.rows > 0 && copyBitmap(copy.source, copy.target, copy.picture);
}

// Each number is rounded towards zero by itself: 3 units at scale 150 become 4 pixels.
BitmapBuffer::Area BitmapBuffer::toPixels(const Area& logical) const {
    const auto scaled = [this](int number) { return int(int64_t(number) * m_scale / 100); };
    return {scaled(logical.x), scaled(logical.y), scaled(logical.width), scaled(logical.height)};
}

BitmapBuffer::Area BitmapBuffer::allPixels() const {
    return toPixels(rectangle());
}

// The area counts rows in memory order, the block from the top of the picture. Of 100 bottom-up
// rows, the 20 from 10 on begin at row 70 of the block.
PixelBlock BitmapBuffer::blockOf(const Area& area) const {
    const PixelBlock all = pixels();
    // A bottom-up picture counts its rows in memory, too, from below.
    const int top = isTopDown() ? area.y : all.height() - area.y - area.height;
    return all.part(area.x, top, area.width, area.height);
}

BitmapBuffer::Area BitmapBuffer::toWholeSamples(const Area& logical) const {
    // At scale 150 the step is 2 units, or 3 pixels. For 2 units from 3, the beginning goes down
    // to 2 units, 3 pixels and then the even 2; the end goes from 5 up to 6 units, 9 pixels and
    // then 10. The area may reach beyond the bitmap, so callers cut it with allPixels().
    const int step = 100 / std::gcd(100, m_scale);  // from one whole pixel to the next
    const auto begin = [&](int at) {
        return roundedDown(int(int64_t(roundedDown(at, step)) * m_scale / 100), 2);
    };
    const auto end = [&](int at) {
        return roundedUp(int(int64_t(roundedUp(at, step)) * m_scale / 100), 2);
    };
    const int left = begin(logical.x), top = begin(logical.y);
    return {left, top, end(logical.x + logical.width) - left,
            end(logical.y + logical.height) - top};
}

}  // namespace nspw
