// Uncompressed blocks.

#include <algorithm>
#include <cstring>
#include <numeric>

#include "core/src/image/Planes.h"
#include "core/src/nitf/segments/ImageDecoding.h"

namespace quarnel::nitf {
namespace {

/// For each byte of a decoded pixel, the band that it comes from.
using BandOrder = std::vector<unsigned int>;

/// Where the samples lie: the bytes from one to the next along each axis.
struct Layout {
    std::size_t column;
    std::size_t row;
    std::size_t band;
};

/// The eight bits that are kept of a sample begin `shift` bits into its byte `offset`.
struct Reduction {
    unsigned int offset;
    unsigned int shift;
};

/// Without overflow, whatever the fields hold.
double blockLength(const ImageSubheader& subheader) {
    const Size block = blockSize(subheader);
    return 1.0 * block.getWidth() * block.getHeight() * subheader.getNumberOfBands() *
           subheader.getNumberOfBitsPerPixelPerBand() / 8;
}

/// A block said to be smaller than the image is believed to be the image only if nothing is left
/// over.
bool isComplete(const ImageSubheader& subheader, ByteSpan block) {
    const auto covers = [](unsigned int stated, unsigned int needed) {
        return stated == 0 || stated >= needed;
    };
    const Size size = significantSize(subheader);
    if (covers(subheader.getNumberOfPixelsPerBlockHorizontal(), size.getWidth()) &&
        covers(subheader.getNumberOfPixelsPerBlockVertical(), size.getHeight())) {
        return block.size() >= blockLength(subheader);
    }
    return holdsOnlySamples(subheader, block);
}

/// Empty for bands that make no picture.
BandOrder bandOrder(const ImageSubheader& subheader) {
    const std::string representation = representationOf(subheader);
    const unsigned int bands = subheader.getNumberOfBands();
    if (representation == "MONO" && bands == 1) return {0};
    if ((representation != "RGB" && representation != "MULTI") || (bands != 3 && bands != 4)) {
        return {};
    }
    const BandOrder named = bandsNamed(subheader, {"R", "G", "B"});
    if (!named.empty() || bands == 4) return named;
    // Three bands without colours are taken to go by rising wavelength, unless the first is red.
    const bool redIsFirst = StringUtilities::trimRight(subheader.getBandRepresentation(0)) == "R";
    return redIsFirst ? BandOrder{0, 1, 2} : BandOrder{2, 1, 0};
}

std::optional<Layout> layoutOf(const ImageSubheader& subheader) {
    const std::size_t sample = subheader.getNumberOfBitsPerPixelPerBand() / 8;
    const std::size_t bands = subheader.getNumberOfBands();
    const Size block = blockSize(subheader);
    const std::size_t line = sample * block.getWidth();
    const std::string mode = subheader.getImageMode();
    if (mode == "P") return Layout{sample * bands, line * bands, sample};
    if (mode == "R") return Layout{sample, line * bands, line};
    if (mode == "B") return Layout{sample, line, line * block.getHeight()};
    return std::nullopt;
}

std::optional<Reduction> reductionOf(const ImageSubheader& subheader) {
    const unsigned int stored = subheader.getNumberOfBitsPerPixelPerBand();
    const unsigned int significant = std::max(subheader.getActualBitsPerPixelPerBand(), 8U);
    const std::string justification = subheader.getPixelJustification();
    if (significant > stored || (justification != "R" && justification != "L")) return std::nullopt;
    const unsigned int unused = justification == "R" ? stored - significant : 0;
    return Reduction{unused / 8, unused % 8};
}

/// The greys that a look-up table gives a band; empty without one. The second of two would add
/// lower bits.
std::vector<unsigned char> greyTable(const ImageSubheader& subheader) {
    const unsigned int tables = subheader.getBandNumberOfLUTS(0);
    if (representationOf(subheader) != "MONO" || (tables != 1 && tables != 2)) return {};
    std::vector<unsigned char> greys = subheader.getBandDataOfTheLUT(0);
    greys.resize(std::min<std::size_t>(greys.size(), subheader.getBandNumberOfLUTEntries(0)));
    return greys;
}

using ByteMap = std::array<std::uint8_t, 256>;

/// What each kept byte becomes where it is no brightness on the scale of 255: an entry of the
/// look-up table, or fewer than eight significant bits, which get the full range.
std::optional<ByteMap> byteMap(const ImageSubheader& subheader) {
    const unsigned int bits = subheader.getActualBitsPerPixelPerBand();
    const std::vector<unsigned char> greys = greyTable(subheader);
    if (bits == 0 || bits > 8 || (bits == 8 && greys.empty())) return std::nullopt;
    const unsigned int largest = (1U << bits) - 1;
    const unsigned int unused = subheader.getPixelJustification() == "L" ? 8 - bits : 0;
    ByteMap map;
    for (unsigned int byte = 0; byte < map.size(); ++byte) {
        const std::size_t sample = std::min(byte >> unused, largest);
        map[byte] = greys.empty() ? (sample * 255 + largest / 2) / largest
                                  : greys[std::min(sample, greys.size() - 1)];
    }
    return map;
}

template <std::size_t Bands, class Reduce>
void gatherRows(Image& image, const std::uint8_t* samples, Layout layout, const BandOrder& order,
                Reduce reduce) {
    std::array<std::size_t, Bands> offsets;
    for (std::size_t i = 0; i < Bands; ++i) offsets[i] = order[i] * layout.band;
    const std::size_t width = image.getWidth();
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        const std::uint8_t* in = samples + y * layout.row;
        std::uint8_t* out = planes::row(image, y);
        for (std::size_t x = 0; x < width; ++x) {
#pragma GCC unroll 4
            for (std::size_t i = 0; i < Bands; ++i) {
                *out++ = reduce(in + x * layout.column + offsets[i]);
            }
        }
    }
}

template <class Reduce>
void gather(Image& image, const std::uint8_t* samples, Layout layout, const BandOrder& order,
            Reduce reduce) {
    switch (order.size()) {
        case 1: return gatherRows<1>(image, samples, layout, order, reduce);
        case 3: return gatherRows<3>(image, samples, layout, order, reduce);
        default: return gatherRows<4>(image, samples, layout, order, reduce);
    }
}

void copyRows(Image& image, const std::uint8_t* samples, Layout layout) {
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        std::memcpy(planes::row(image, y), samples + y * layout.row, planes::rowLength(image));
    }
}

/// Whether there is a fourth band that is no alpha: the filler of a pixel, or an infrared band.
bool hasUnnamedBand(const ImageSubheader& subheader, const BandOrder& order) {
    return order.size() == 4 &&
           StringUtilities::trimRight(subheader.getBandRepresentation(order.back())).empty();
}

void makeOpaque(Image& image) {
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        std::uint8_t* pixel = planes::row(image, y);
        for (unsigned int x = 0; x < image.getWidth(); ++x, pixel += 4) pixel[3] = 255;
    }
}

Image::ColorSpaceEnum colorSpaceOf(const BandOrder& order) {
    if (order.size() == 1) return Image::GREYSCALE;
    return order.size() == 3 ? Image::RGB24 : Image::RGBA32;
}

}  // namespace

BandOrder bandsNamed(const ImageSubheader& subheader, std::initializer_list<const char*> colors) {
    BandOrder order(subheader.getNumberOfBands());
    std::iota(order.begin(), order.end(), 0);
    auto next = order.begin();
    for (const char* color : colors) {
        const auto found = std::find_if(next, order.end(), [&](unsigned int band) {
            return StringUtilities::trimRight(subheader.getBandRepresentation(band)) == color;
        });
        if (found == order.end()) return {};
        std::iter_swap(next++, found);
    }
    return order;
}

bool holdsOnlySamples(const ImageSubheader& subheader, ByteSpan data) {
    return data.size() == blockLength(subheader);
}

bool decodeUncompressed(Image& image, const ImageSubheader& subheader, ByteSpan block) {
    const Size size = significantSize(subheader);
    const BandOrder order = bandOrder(subheader);
    const std::optional<Layout> layout = layoutOf(subheader);
    const std::optional<Reduction> reduction = reductionOf(subheader);
    if (planes::isEmpty(size) || order.empty() || !layout || !reduction ||
        !isComplete(subheader, block) ||
        !image.setParameters(size, colorSpaceOf(order), Image::TOP_LEFT)) {
        return false;
    }

    const std::uint8_t* samples = block.data() + reduction->offset;
    const bool hasPackedBytes =
        subheader.getNumberOfBitsPerPixelPerBand() == 8 && layout->column == order.size();
    if (const std::optional<ByteMap> map = byteMap(subheader)) {
        gather(image, samples, *layout, order,
               [&map = *map](const std::uint8_t* sample) { return map[*sample]; });
    } else if (hasPackedBytes && std::ranges::is_sorted(order)) {
        copyRows(image, samples, *layout);
    } else if (reduction->shift == 0) {
        gather(image, samples, *layout, order, [](const std::uint8_t* sample) { return *sample; });
    } else {
        gather(image, samples, *layout, order,
               [shift = reduction->shift](const std::uint8_t* sample) {
                   return static_cast<std::uint8_t>(sample[0] << shift | sample[1] >> (8 - shift));
               });
    }
    if (hasUnnamedBand(subheader, order)) makeOpaque(image);
    return true;
}

}  // namespace quarnel::nitf
