/*
 * Keeps a yes/no value for each pixel as a byte of the grey image `_image`, and fills, converts,
 * reverses and groups these values. New values are written as 255 or 0, but scaling can leave
 * bytes in between, so code that reads them goes through `toBoolean` instead of comparing with
 * 255. The filling and reversing methods clip their regions to the image first, whereas copying,
 * clipping, scaling and morphology are handed to the image as they come. A mask read from a
 * configuration element is sized first and then painted with the rectangles of its children.
 */
#include "quarnel/image/Mask.h"

#include <algorithm>
#include <locale>
#include <sstream>
#include <string_view>

#include "core/src/image/Planes.h"
#include "core/src/image/kernels/MaskClusters.h"
#include "core/src/image/kernels/RegionKernels.h"
#include "quarnel/base/ConfigurationFileElement.h"

namespace quarnel::vision {
namespace {

// Lets `fill` and `reverse` take regions that stick out of the image: only the overlap is touched.
Rectangle clipTo(const Image& image, const Rectangle& region) {
    return Rectangle::intersection(region, planes::bounds(image));
}

void fill(Image& image, const Rectangle& region, bool value) {
    RegionKernels::setGreyRegion(image, clipTo(image, region), value ? 255 : 0);
}

/// Replaces each byte of a region inside the image by `map` of it.
template <typename Map>
void mapBytes(Image& image, const Rectangle& region, Map map) {
    // `getTop()` is the first row past the region, so an empty region maps nothing.
    for (int y = region.getY(); y < region.getTop(); ++y) {
        unsigned char* bytes = planes::at(image, region.getX(), y);
        std::transform(bytes, bytes + region.getWidth(), bytes, map);
    }
}

/// Whatever follows the digits is ignored.
bool readNumber(unsigned int& number, const ConfigurationFileElement& element, const char* name) {
    std::istringstream stream(element.getAttributeValue(name));
    // The classic locale has no digit grouping, so the same configuration text gives the same
    // number whatever the global locale is.
    stream.imbue(std::locale::classic());
    return static_cast<bool>(stream >> number);
}

bool readSize(Size& size, const ConfigurationFileElement& element) {
    unsigned int width = 0;
    unsigned int height = 0;
    if (!readNumber(width, element, "width") || !readNumber(height, element, "height")) {
        return false;
    }
    // Set only once both numbers have been read, so a failure leaves `size` as it was.
    size.set(width, height);
    return true;
}

std::vector<Rectangle> readRectangles(const ConfigurationFileElement& parent) {
    std::vector<Rectangle> rectangles;
    for (const ConfigurationFileElement& child : parent.getElements()) {
        unsigned int x = 0;
        unsigned int y = 0;
        Size size;
        if (child.getName() == "Rectangle" && readNumber(x, child, "x") &&
            readNumber(y, child, "y") && readSize(size, child)) {
            rectangles.emplace_back(static_cast<int>(x), static_cast<int>(y), size);
        }
    }
    return rectangles;
}

bool meansTrue(std::string text) {
    constexpr std::string_view kDenials[] = {"n", "no", "f", "false", "0"};
    for (char& letter : text) letter = std::tolower(letter, std::locale::classic());
    // Everything that isn't a listed denial counts as true, so "off" is true; "No" is false,
    // because the letters were lowered first.
    return std::ranges::find(kDenials, text) == std::end(kDenials);
}

}  // namespace

Mask::Mask() : _image(Image::GREYSCALE, Image::TOP_LEFT) {}

bool Mask::setSize(const Size& size) {
    if (!_image.setSize(size)) return false;
    fill(_image, planes::bounds(_image), true);
    return true;
}

bool Mask::setSize(unsigned int width, unsigned int height) {
    return setSize(Size(width, height));
}

bool Mask::set(const Image& image) {
    return set(image, planes::bounds(image));
}

bool Mask::set(const Image& image, const Rectangle& region) {
    // The mask takes the size of the overlap, not of `region`: for an image 100 wide, a region at
    // x = 90 that is 30 wide gives a mask 10 wide.
    const Rectangle inside = clipTo(image, region);
    Image grey;
    if (!image.toGreyscale(grey) || !_image.setSize(inside.getSize())) return false;
    for (unsigned int y = 0; y < getHeight(); ++y) {
        const unsigned char* levels = planes::at(grey, inside.getX(), inside.getY() + y);
        std::transform(levels, levels + getWidth(), getRow(y),
                       [](unsigned char level) { return toBoolean(level) ? 255 : 0; });
    }
    return true;
}

bool Mask::set(const std::vector<Rectangle>& rectangles, bool value) {
    bool allInside = true;
    for (const Rectangle& rectangle : rectangles) {
        fill(_image, rectangle, value);
        // A rectangle that sticks out is still painted where it overlaps the mask; it only turns
        // the answer to false.
        allInside &= planes::contains(_image, rectangle);
    }
    return allInside;
}

bool Mask::set(const ConfigurationFileElement& element) {
    Size size;
    if (!readSize(size, element) || !setSize(size)) return false;
    const bool value = meansTrue(element.getAttributeValue("value"));
    // `setSize` left the whole mask true. To paint true rectangles the background must become
    // false first; false rectangles need the true background as it is.
    if (value) clear();
    set(readRectangles(element), value);
    return true;
}

bool Mask::getImage(Image& out) const {
    return _image.copy(out);
}

void Mask::clear() {
    clear(planes::bounds(_image));
}

void Mask::clear(const Rectangle& region) {
    fill(_image, region, false);
}

void Mask::reverse() {
    reverse(planes::bounds(_image));
}

void Mask::reverse(const Rectangle& region) {
    // In-between bytes are mirrored, not rounded: 100 becomes 155.
    mapBytes(_image, clipTo(_image, region), [](unsigned char byte) { return 255 - byte; });
}

bool Mask::reverse(Mask& out) const {
    if (!copy(out)) return false;
    out.reverse();
    return true;
}

bool Mask::copy(Mask& out) const {
    return _image.copy(out._image);
}

bool Mask::clip(Mask& out, const Rectangle& region) const {
    return _image.clip(out._image, region);
}

bool Mask::clip(Mask& out, unsigned int x, unsigned int y, const Size& size) const {
    return _image.clip(out._image, x, y, size);
}

bool Mask::scale(Mask& out, double factor) const {
    return _image.scale(out._image, factor);
}

bool Mask::scale(Mask& out, double horizontalFactor, double verticalFactor) const {
    return _image.scale(out._image, horizontalFactor, verticalFactor);
}

bool Mask::dilate(const Size& window) {
    return _image.dilate(window);
}

bool Mask::dilate(const Size& window, const Rectangle& region) {
    return _image.dilate(window, region);
}

bool Mask::erode(const Size& window) {
    return _image.erode(window);
}

bool Mask::erode(const Size& window, const Rectangle& region) {
    return _image.erode(window, region);
}

void Mask::getBinaryMask(unsigned char* out) const {
    for (unsigned int y = 0; y < getHeight(); ++y) {
        // `transform` returns the end of what it wrote, so the rows are packed without padding and
        // `out` needs room for width times height bytes.
        out = std::transform(getRow(y), getRow(y) + getWidth(), out, toBoolean);
    }
}

void Mask::getBinaryMask(Matrix<float>& out) const {
    if (!out.setParameters(getHeight(), getWidth(), Matrix<float>::REAL)) return;
    for (unsigned int y = 0; y < getHeight(); ++y) {
        std::transform(getRow(y), getRow(y) + getWidth(), out.getRowAddress(y), toBoolean);
    }
}

void Mask::getRectangles(std::vector<Rectangle>& out, bool value) const {
    out = findClusters(*this, value);
}

bool Mask::getRectanglesFast(std::vector<Rectangle>& out, const Rectangle& region) const {
    const Size size = region.getSize();
    if (planes::isEmpty(size) || size.getWidth() > getWidth() || size.getHeight() > getHeight()) {
        return false;
    }
    // Without this, `resize` below would keep the caller's old rectangles and `include` would
    // widen them.
    out.clear();
    Image labels;
    if (!_image.clip(labels, region)) return false;
    // Scaling leaves bytes between 1 and 127, which are false but would be labelled.
    const Rectangle whole = planes::bounds(labels);
    mapBytes(labels, whole, [](unsigned char byte) { return toBoolean(byte) ? 255 : 0; });
    int count = 0;
    // The dilation makes areas that lie close together touch, so that they share a label. The
    // bounds collected below are therefore those of the grown areas.
    if (!labels.dilate(Size(15, 15)) ||
        RegionKernels::labelMarkers(labels, count, whole) != KernelStatus::Ok) {
        return false;
    }

    out.resize(count);
    for (int y = 0; y < whole.getTop(); ++y) {
        const unsigned char* row = planes::row(labels, y);
        for (int x = 0; x < whole.getRight(); ++x) {
            // Only the ends of a run can widen its area's bounds.
            const bool inRun = x > 0 && x + 1 < whole.getRight() && row[x - 1] && row[x + 1];
            // Label n belongs to `out[n - 1]`, as 0 marks the background. The coordinates count
            // from the corner of the clipped copy.
            if (row[x] && !inRun) out[row[x] - 1].include(Point<int>(x, y));
        }
    }
    return true;
}

}  // namespace quarnel::vision
