/*
 * Turns separate planes of integer samples into an image with eight bits for each of red, green
 * and blue. The lists run in parallel, with one entry per component; `convert` checks them, picks
 * a component for each colour and wraps it in a `Channel`, which scales the samples as they are
 * read.
 */
#include "quarnel/protocols/jpip/ComponentConverter.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace quarnel::protocols::jpip {

namespace {

/// The top eight bits of one component's samples, or the full range of shorter ones.
class Channel {
public:
    Channel(const int* samples, bool isSigned, unsigned int precision) : _samples(samples) {
        const unsigned int bits = std::min(precision, 32u);
        // Signed samples move up to start at 0: with 8 bits, -128 becomes 0 and 127 becomes 255. A
        // precision of 0 would make this shift invalid, so `convert` refuses it.
        _offset = isSigned ? 1u << (bits - 1) : 0;
        _shift = std::max(bits, 8u) - 8;
        if (bits < 8) _largest = (1u << bits) - 1;
    }

    unsigned char operator[](std::size_t index) const {
        const std::uint32_t sample = _samples[index] + _offset;
        // With 12 bits the shift is 4, and 4095 gives 255. Samples have to be within their
        // precision, as nothing is clamped on this path.
        if (_largest == 0) return sample >> _shift;
        // Rounds to the nearest value: with 5 bits, 16 gives (4080 + 15) / 31 = 132.
        return (std::min(sample, _largest) * 255 + _largest / 2) / _largest;
    }

private:
    const int* _samples;
    std::uint32_t _offset;
    unsigned int _shift;
    std::uint32_t _largest = 0;  ///< Of a sample of fewer than eight bits.
};

}  // namespace

ComponentConverter::~ComponentConverter() = default;

bool ComponentConverter::convert(Image& image, const Size& size, const std::list<int*>& components,
                                 const std::list<bool>& isSigned,
                                 const std::list<unsigned int>& precisions) {
    const std::size_t count = components.size(), width = size.getWidth(), height = size.getHeight();
    if (count == 0 || isSigned.size() != count || precisions.size() != count || width == 0 ||
        height == 0 || std::ranges::count(components, nullptr) > 0 ||
        std::ranges::count(precisions, 0u) > 0) {
        return false;
    }
    if (!image.setParameters(size, Image::RGB24, Image::TOP_LEFT) || !image.getBaseAddress()) {
        return false;
    }

    const auto channel = [&](int colour) {
        // One or two components give grey, taken from the first. Those after the third are not
        // shown.
        const int component = count < 3 ? 0 : colour;
        return Channel(*std::next(components.begin(), component),
                       *std::next(isSigned.begin(), component),
                       *std::next(precisions.begin(), component));
    };
    const Channel red = channel(0), green = channel(1), blue = channel(2);
    for (std::size_t y = 0; y < height; ++y) {
        // Rows start a stride apart, which can be more than the three bytes per pixel.
        unsigned char* pixel = image.getBaseAddress() + y * image.getStride();
        for (std::size_t i = y * width; i < (y + 1) * width; ++i) {
            *pixel++ = red[i];
            *pixel++ = green[i];
            *pixel++ = blue[i];
        }
    }
    return true;
}

}  // namespace quarnel::protocols::jpip
