// Copying, clipping, flipping and clearing.

#include <cstring>
#include <optional>

#include "core/src/image/PlaneViews.h"

#include "libs/checks/Guarded.h"

namespace quarnel {
namespace {

/// Copies a row's worth of pixels into row `y`, but for a fourth byte that carries no colour.
void writeRow(Image& destination, unsigned int y, const unsigned char* pixels, unsigned int plane) {
    unsigned char* out = planes::row(destination, y, plane);
    const std::size_t length = planes::rowLength(destination, plane);
    if (!planes::hasFiller(destination)) {
        // The rows may overlap when two images refer to the same memory, which `memcpy` would not
        // allow.
        std::memmove(out, pixels, length);
        return;
    }
    // Copies three bytes of every four, so the destination keeps its own filler byte.
    for (std::size_t offset = 0; offset < length; offset += 4) {
        std::memmove(out + offset, pixels + offset, 3);
    }
}

/// Where `channel` lies in a pixel of the image.
std::optional<int> channelOffset(const Image& image, Image::ChannelEnum channel) {
    // A grey image answers 0 for every channel, so that `copyChannel` can use it on either side.
    if (image.getColorSpace() == Image::GREYSCALE) return 0;
    // Planar images have no channel inside a pixel, and alpha counts only where the fourth byte
    // really holds it.
    if (!planes::isPackedColor(image) ||
        channel > (image.hasAlpha() ? Image::ALPHA : Image::BLUE)) {
        return std::nullopt;
    }
    // Indexed by the channel's enum value. In a blue-first layout red is found at 2 and blue at 0.
    const unsigned int offsets[] = {image.getRedOffset(), image.getGreenOffset(),
                                    image.getBlueOffset(), 3};
    return static_cast<int>(offsets[channel]);
}

/// The part of `length` cells from `start` that lies in [0, limit), as its first cell and its end.
std::pair<unsigned int, unsigned int> visibleSpan(std::int64_t start, unsigned int length,
                                                  unsigned int limit) {
    // With a limit of 20, start -3 and length 10 give (0, 7), while start 30 gives (20, 20), an
    // empty span. The 64-bit start keeps the sum from wrapping.
    return {std::clamp<std::int64_t>(start, 0, limit),
            std::clamp<std::int64_t>(start + length, 0, limit)};
}

}  // namespace

// Reshapes the destination and then copies plane by plane. Copying onto itself, or from an empty
// image, succeeds without moving a pixel.
bool Image::copy(Image& destination) const {
    if (!planes::shapeLike(destination, *this)) return false;
    if (&destination != this && !planes::isEmpty(*this)) {
        for (unsigned int plane = 0; plane < _numberOfPlanes; ++plane) {
            planes::copyPlane(destination, *this, plane);
        }
    }
    return true;
}

bool Image::copy(Image& destination, const Rectangle& region) const {
    return copy(destination, region, Point<int>(0, 0));
}

// Writes into the destination as it is, without reshaping it, so both images need the same colour
// space and both rectangles must fit. An empty region that fits counts as done.
bool Image::copy(Image& destination, const Rectangle& region, Point<int> position) const {
    const Rectangle target(position, region.getSize());
    if (destination._colorSpace != _colorSpace || !planes::contains(*this, region) ||
        !planes::contains(destination, target)) {
        return false;
    }
    return planes::isEmpty(region.getSize()) ||
           ImageSupplement::copyRegion(destination, target, *this, region);
}

bool Image::clip(Image& destination, unsigned int x, unsigned int y, const Size& size) const {
    return clip(destination, Rectangle(static_cast<int>(x), static_cast<int>(y), size));
}

// Unlike copying a region, this gives the destination the region's size and refuses an empty
// region.
bool Image::clip(Image& destination, const Rectangle& region) const {
    if (!planes::contains(*this, region) || planes::isEmpty(region.getSize())) return false;
    // Shaping the destination would discard the very pixels still to be read, so the work is done
    // on a separate result.
    if (&destination == this) {
        return planes::inPlace(destination, [&](Image& result) { return clip(result, region); });
    }
    if (!planes::shape(destination, region.getSize(), _colorSpace, _origin)) return false;
    for (unsigned int plane = 0; plane < _numberOfPlanes; ++plane) {
        // A shared sample takes the chroma of its last pixel, and so an odd corner rounds up.
        const planes::Subsampling shift = planes::subsampling(_colorSpace, plane);
        const unsigned int width = planes::width(destination, plane);
        const unsigned int height = planes::height(destination, plane);
        // With chroma halved, x = 3 becomes (3 + 1) >> 1 = 2. The upper bound keeps the rounded
        // window inside the plane: 4 of 8 pixels need 2 of 4 samples, so `left` may be 2 at most.
        // The region lies inside the image, so the subtraction does not wrap.
        const unsigned int left =
            std::min((region.getX() + shift.x) >> shift.x, planes::width(*this, plane) - width);
        const unsigned int top =
            std::min((region.getY() + shift.y) >> shift.y, planes::height(*this, plane) - height);
        for (unsigned int y = 0; y < height; ++y) {
            writeRow(destination, y, planes::at(*this, left, top + y, plane), plane);
        }
    }
    return true;
}

// Turns the rows of each plane upside down when the origin changes, and is a plain copy when it
// does not.
bool Image::moveOrigin(Image& destination, OriginEnum origin) const {
    if (origin == _origin) return copy(destination);
    // Flipping within one buffer would overwrite rows before they are read.
    if (&destination == this) {
        return planes::inPlace(destination,
                               [&](Image& result) { return moveOrigin(result, origin); });
    }
    if (!planes::shape(destination, getSize(), _colorSpace, origin)) return false;
    for (unsigned int plane = 0; plane < _numberOfPlanes && !planes::isEmpty(*this); ++plane) {
        const unsigned int height = planes::height(*this, plane);
        for (unsigned int y = 0; y < height; ++y) {
            // Of 4 rows, row 0 goes to row 3 and row 3 to row 0.
            writeRow(destination, height - 1 - y, planes::row(*this, y, plane), plane);
        }
    }
    return true;
}

void Image::clear() {
    clear(planes::bounds(*this));
}

// Clears the part of the region that lies in the image, so a region partly or wholly outside is no
// error.
void Image::clear(Rectangle region) {
    const auto [left, right] = visibleSpan(region.getX(), region.getSize().getWidth(), _width);
    const auto [top, bottom] = visibleSpan(region.getY(), region.getSize().getHeight(), _height);
    if (left == right || top == bottom) return;
    for (unsigned int plane = 0; plane < _numberOfPlanes; ++plane) {
        const planes::Subsampling shift = planes::subsampling(_colorSpace, plane);
        // The chroma range is rounded outwards. Pixels 3 and 4 give samples 1 up to but not
        // including (5 + 1) >> 1 = 3, so the neighbouring pixels 2 and 5, which share those
        // samples, lose their colour too.
        const unsigned int first = left >> shift.x;
        const unsigned int end =
            std::min((right + shift.x) >> shift.x, planes::width(*this, plane));
        const unsigned int endRow =
            std::min((bottom + shift.y) >> shift.y, planes::height(*this, plane));
        for (unsigned int y = top >> shift.y; y < endRow; ++y) {
            // Zero means black in the first plane, but chroma is colourless only at its neutral
            // value. In four-byte pixels the fourth byte becomes 0 as well.
            std::memset(planes::at(*this, first, y, plane), plane == 0 ? 0 : planes::kNeutralChroma,
                        std::size_t{end - first} * getBytesPerPixel());
        }
    }
}

bool Image::copyChannel(Image& destination, const Image& source, ChannelEnum channel) {
    return copyChannel(destination, source, channel, planes::bounds(source));
}

// Copies one channel between two images of equal size. The destination is not shaped here and must
// already have its size and colour space, and its other channels stay as they are.
bool Image::copyChannel(Image& destination, const Image& source, ChannelEnum channel,
                        const Rectangle& region) {
    const std::optional<int> from = channelOffset(source, channel);
    const std::optional<int> to = channelOffset(destination, channel);
    // Allowed are grey to colour, colour to grey, and colour to colour with equally wide pixels.
    // Grey to grey is refused.
    const bool pixelsSuit = source._colorSpace == GREYSCALE
                                ? destination._colorSpace != GREYSCALE
                                : destination._colorSpace == GREYSCALE ||
                                      destination.getBytesPerPixel() == source.getBytesPerPixel();
    if (!from || !to || !pixelsSuit || destination.getSize() != source.getSize() ||
        planes::isEmpty(region.getSize()) || !planes::contains(source, region)) {
        return false;
    }
    return checks::guarded([&] {
        const cv::Rect box = planes::toRect(region);
        // The views share the images' memory, so this writes straight into the destination. The
        // pair maps a byte offset in the source pixel to one in the destination pixel, which may
        // differ between red-first and blue-first layouts.
        cv::mixChannels(planes::view(source)(box), planes::view(destination)(box), {*from, *to});
    });
}

bool Image::getChannel(Image& destination, ChannelEnum channel) const {
    return copyChannel(destination, *this, channel);
}

bool Image::getChannel(Image& destination, ChannelEnum channel, const Rectangle& region) const {
    return copyChannel(destination, *this, channel, region);
}

// The same copy as `getChannel` with the roles swapped: this image is written, and must already
// match the source in size.
bool Image::setChannel(const Image& source, ChannelEnum channel) {
    return copyChannel(*this, source, channel);
}

bool Image::setChannel(const Image& source, ChannelEnum channel, const Rectangle& region) {
    return copyChannel(*this, source, channel, region);
}

}  // namespace quarnel
