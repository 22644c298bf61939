#include "quarnel/vision/OverlayDetector.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "core/src/image/Planes.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {
namespace {

constexpr unsigned int kFewestFrames = 3;
constexpr unsigned int kMostFrames = 255;
constexpr int kBlackLevel = 32;
constexpr int kWhiteLevel = 235;
/// A pixel may be an overlay when it stays this near its mean, or flips this far from it.
constexpr int kSteady = 30;
constexpr int kFlipped = 200;

Color colorAt(const Image& image, unsigned int x, unsigned int y) {
    unsigned char red = 0;
    unsigned char green = 0;
    unsigned char blue = 0;
    if (image.isYUV()) {
        Image::convertYUVToRGB(red, green, blue, planes::row(image, y)[x],
                               planes::sampleOfPixel(image, 1, x, y),
                               planes::sampleOfPixel(image, 2, x, y));
    } else {
        image.getRGB(x, y, red, green, blue);
    }
    return {red, green, blue};
}

unsigned char greyAt(const Image& image, unsigned int x, unsigned int y) {
    if (!planes::isPackedColor(image)) return planes::row(image, y)[x];
    const Color color = colorAt(image, x, y);
    return (299 * color.getRed() + 587 * color.getGreen() + 114 * color.getBlue()) / 1000;
}

/// The first and the last of `count` lines that lie inside the margins.
template <typename IsBright>
std::pair<int, int> findInside(int count, int padding, IsBright isBright) {
    const int half = count / 2;
    int first = 0;
    while (first < half && !isBright(first)) ++first;
    int last = count - 1;
    while (last > half && !isBright(last)) --last;

    // A margin that reaches the middle ends beside it.
    first = std::min(first, half - 1);
    last = std::max(last, half + 1);
    first = first > 0 ? first + padding : 0;
    last = last < count - 1 ? last - padding : count - 1;
    return {first, std::max(first, last)};
}

}  // namespace

const Color OverlayDetector::WHITE(kWhiteLevel, kWhiteLevel, kWhiteLevel);
const Color OverlayDetector::BLACK(kBlackLevel, kBlackLevel, kBlackLevel);

bool OverlayDetector::initialize() {
    _initialized = true;
    return true;
}

void OverlayDetector::reset() {
    _colors.clear();
    _size = {};
    _frameCount = 0;
    _pixels = std::vector<Statistics>();
}

bool OverlayDetector::addImage(const Image& frame) {
    if (!_initialized || _frameCount == kMostFrames || planes::isEmpty(frame)) return false;
    if (_frameCount > 0 && frame.getSize() != _size) return false;
    return checks::guarded([&] {
        if (_colors.empty()) _colors = {WHITE, BLACK};
        if (_frameCount == 0) {
            startRun(frame);
        } else {
            continueRun(frame);
        }
        ++_frameCount;
        return true;
    });
}

void OverlayDetector::startRun(const Image& frame) {
    _size = frame.getSize();
    _pixels.reserve(std::size_t{_size.getWidth()} * _size.getHeight());
    double sum = 0;
    for (unsigned int y = 0; y < _size.getHeight(); ++y) {
        for (unsigned int x = 0; x < _size.getWidth(); ++x) {
            const unsigned char grey = greyAt(frame, x, y);
            _pixels.push_back({0, grey, grey});
            sum += grey;
        }
    }
    _brightnessOffset = static_cast<int>((sum / _pixels.size() - 150) * 0.6 + 0.5);
}

void OverlayDetector::continueRun(const Image& frame) {
    auto pixel = _pixels.begin();
    for (unsigned int y = 0; y < _size.getHeight(); ++y) {
        for (unsigned int x = 0; x < _size.getWidth(); ++x, ++pixel) {
            const unsigned char grey = greyAt(frame, x, y);
            const int change = std::abs(pixel->mean - grey);
            if ((change <= kSteady || change >= kFlipped) && isOverlayColor(colorAt(frame, x, y))) {
                ++pixel->hits;
            }
            pixel->mean = (pixel->mean * _frameCount + grey) / (_frameCount + 1);
            pixel->maximum = std::max(pixel->maximum, grey);
        }
    }
}

bool OverlayDetector::isOverlayColor(const Color& color) const {
    // Nothing is too bright for white ink, or too dark for black.
    const auto distance = [&](int seen, int sought) {
        return std::abs(std::clamp(seen - _brightnessOffset, kBlackLevel, kWhiteLevel) - sought);
    };
    return std::ranges::any_of(_colors, [&](const Color& overlay) {
        return distance(color.getRed(), overlay.getRed()) <= 45 &&
               distance(color.getGreen(), overlay.getGreen()) <= 35 &&
               distance(color.getBlue(), overlay.getBlue()) <= 55;
    });
}

bool OverlayDetector::detect(Mask& mask) const {
    return detect(mask, Rectangle(0, 0, _size));
}

bool OverlayDetector::detect(Mask& mask, const Rectangle& region) const {
    if (_frameCount < kFewestFrames || !Rectangle(0, 0, _size).contains(region) ||
        !mask.setSize(_size)) {
        return false;
    }
    mask.clear();
    // The first frame casts no vote.
    const int needed = static_cast<int>((_frameCount - 1) * NEEDED_VOTES + 0.5);
    for (int y = region.getY(); y < region.getTop(); ++y) {
        const Statistics* row = &_pixels[std::size_t{_size.getWidth()} * y];
        for (int x = region.getX(); x < region.getRight(); ++x) {
            mask.setValue(x, y, row[x].hits >= needed);
        }
    }
    return mask.getImage().dilate(Size(DILATE_KERNEL_SIZE, DILATE_KERNEL_SIZE));
}

bool OverlayDetector::detectMargins(Rectangle& inside) const {
    if (_frameCount < kFewestFrames) return false;
    // Whether the median of a line's maxima exceeds the black level.
    const auto isBright = [&](std::size_t first, std::size_t step, std::size_t length) {
        std::size_t dark = 0;
        for (std::size_t i = 0; i < length; ++i) {
            dark += _pixels[first + i * step].maximum <= kBlackLevel;
        }
        return dark <= length / 2;
    };
    const std::size_t width = _size.getWidth();
    const std::size_t height = _size.getHeight();
    const auto [left, right] =
        findInside(width, MARGIN_PADDING, [&](int x) { return isBright(x, width, height); });
    const auto [top, bottom] =
        findInside(height, MARGIN_PADDING, [&](int y) { return isBright(y * width, 1, width); });
    inside = Rectangle(left, top, Size(right - left + 1, bottom - top + 1));
    return true;
}

bool OverlayDetector::detectMarginsAndOverlays(Rectangle& inside, Mask& mask) const {
    return detectMargins(inside) && detect(mask, inside);
}

bool OverlayDetector::detect(Mask& mask, const std::list<Image*>& frames,
                             const std::list<Color>& colors) {
    if (!_initialized) return false;
    reset();
    setOverlayColors(colors);
    return std::ranges::all_of(frames,
                               [&](const Image* frame) { return frame && addImage(*frame); }) &&
           detect(mask);
}

bool OverlayDetector::detect(Mask& mask, const std::list<Image*>& frames) {
    return detect(mask, frames, {});
}

}  // namespace quarnel::vision
