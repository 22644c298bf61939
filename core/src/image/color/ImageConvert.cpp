// Whole images from one colour space to another.

#include <opencv2/imgproc.hpp>
#include <optional>
#include <vector>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/color/ExactConversion.h"
#include "core/src/image/color/YuvRows.h"
#include "libs/checks/Guarded.h"
#include "quarnel/image/ImageUtilities.h"

namespace quarnel {
namespace {

// Pixel size and the place of blue are all that tell the packed layouts apart here, so one
// converter serves both directions.
const yuv::RowConverter& converterFor(const Image& packed) {
    return yuv::RowConverter::forPixels(packed.getBytesPerPixel(), packed.getBlueOffset() == 0);
}

/// Full-resolution planes are taken as three slices of one layout.
bool hasUsableStrides(const Image& yuv) {
    return yuv.getColorSpace() != Image::YUV444 ||
           (yuv.getStride(1) == yuv.getStride(0) && yuv.getStride(2) == yuv.getStride(0));
}

// Needs whole chroma. At height 5 a YUV420 image has chroma rows 0 and 1, but row 4 would read 4
// >> 1 = 2, past the end. convertPixels() sends such sizes to convertExactly() instead.
void convertFromYUV(Image& destination, const Image& source) {
    const yuv::RowConverter& converter = converterFor(destination);
    const planes::Subsampling shift = planes::subsampling(source.getColorSpace(), 1);
    for (unsigned int y = 0; y < source.getHeight(); ++y) {
        converter.toColor(planes::row(destination, y), planes::row(source, y),
                          planes::row(source, y >> shift.y, 1),
                          planes::row(source, y >> shift.y, 2), shift.x != 0, source.getWidth());
    }
}

// Goes by chroma row and writes the one or two luma rows that belong to it. An odd last luma row
// would be left unwritten, so this too relies on whole chroma.
void convertToYUV(Image& destination, const Image& source) {
    const yuv::RowConverter& converter = converterFor(source);
    const planes::Subsampling shift = planes::subsampling(destination.getColorSpace(), 1);
    const unsigned int width = source.getWidth();
    for (unsigned int chromaRow = 0; chromaRow < planes::height(destination, 1); ++chromaRow) {
        const unsigned int top = chromaRow << shift.y;
        // The last row of the group, inclusive: top + 1 for YUV420 and top itself otherwise.
        // YUV422 therefore passes the same row twice to toHalfChroma.
        const unsigned int bottom = top + shift.y;
        for (unsigned int y = top; y <= bottom; ++y) {
            converter.toLuma(planes::row(destination, y), planes::row(source, y), width);
        }
        unsigned char* u = planes::row(destination, chromaRow, 1);
        unsigned char* v = planes::row(destination, chromaRow, 2);
        if (shift.x == 0) {
            converter.toChroma(u, v, planes::row(source, top), width);
        } else {
            converter.toHalfChroma(u, v, planes::row(source, top), planes::row(source, bottom),
                                   width);
        }
    }
}

/// The OpenCV conversion that writes all of the destination's bytes as they should be, if any does.
std::optional<cv::ColorConversionCodes> wholePixelConversion(const Image& destination,
                                                             const Image& source) {
    // These conversions write each byte of a pixel, so a destination whose fourth byte belongs to
    // the caller cannot use them.
    if (planes::hasFiller(destination)) return std::nullopt;
    const bool swap = source.getRedOffset() != destination.getRedOffset();
    switch (source.getBytesPerPixel()) {
        case 1: return destination.hasAlpha() ? cv::COLOR_GRAY2BGRA : cv::COLOR_GRAY2BGR;
        case 3:
            // The spaces differ, and neither a filler nor an alpha is involved, so two three-byte
            // layouts can only differ in the order of red and blue.
            if (!destination.hasAlpha()) return cv::COLOR_BGR2RGB;
            return swap ? cv::COLOR_BGR2RGBA : cv::COLOR_BGR2BGRA;
        default:
            if (!destination.hasAlpha()) return swap ? cv::COLOR_BGRA2RGB : cv::COLOR_BGRA2BGR;
            // Two different spaces with alpha differ in channel order only. A source with a filler
            // gets no conversion, because its fourth byte would be taken for alpha.
            return source.hasAlpha() ? std::optional(cv::COLOR_BGRA2RGBA) : std::nullopt;
    }
}

/// Between two different spaces that are not YUV.
void repack(Image& destination, const Image& source) {
    const cv::Mat from = planes::view(source);
    cv::Mat to = planes::view(destination);
    if (const auto conversion = wholePixelConversion(destination, source)) {
        // The view already has the size and type of the result, so OpenCV keeps its memory and
        // writes straight into the image.
        cv::cvtColor(from, to, *conversion);
        return;
    }
    if (from.channels() == 4 && source.getRedOffset() == destination.getRedOffset()) {
        from.copyTo(to);
    } else {
        // Pairs of source and destination channel, as mixChannels expects them. Channels that are
        // not named, such as a filler, stay untouched.
        const std::vector<unsigned int> moves = {
            source.getRedOffset(),        destination.getRedOffset(), source.getGreenOffset(),
            destination.getGreenOffset(), source.getBlueOffset(),     destination.getBlueOffset()};
        cv::mixChannels(from, to, std::vector<int>(moves.begin(), moves.end()));
    }
    // Makes the pixels opaque. Alpha destinations only come this far from a source with a filler,
    // whose fourth byte says nothing about opacity. The zeros leave the colours unchanged.
    if (destination.hasAlpha()) cv::bitwise_or(to, cv::Scalar(0, 0, 0, 255), to);
}

/// Into a destination that has its shape already, and another colour space than the source.
bool convertPixels(Image& destination, const Image& source) {
    if (source.isRGB() && destination.isRGB()) {
        return checks::guarded([&] { repack(destination, source); });
    }
    // The row converters only handle colour on one side and YUV on the other. Grey to YUV and YUV
    // to YUV go on to convertExactly().
    if (planes::isPackedColor(source) || planes::isPackedColor(destination)) {
        const Image& yuv = source.isYUV() ? source : destination;
        if (!hasUsableStrides(yuv)) return false;
        if (planes::hasWholeChroma(yuv.getSize(), yuv.getColorSpace())) {
            source.isYUV() ? convertFromYUV(destination, source)
                           : convertToYUV(destination, source);
            return true;
        }
    }
    convertExactly(destination, source);
    return true;
}

}  // namespace

bool Image::convert(Image& destination, ColorSpaceEnum colorSpace) const {
    if (colorSpace == _colorSpace) return copy(destination);
    if (colorSpace == GREYSCALE) return toGreyscale(destination);
    // Reshaping the image would change the source before it is read.
    if (&destination == this) {
        return planes::inPlace(destination,
                               [&](Image& result) { return convert(result, colorSpace); });
    }
    if (!planes::shape(destination, getSize(), colorSpace, _origin)) return false;
    // Tested after shaping, so an empty image still gives a destination in the requested space.
    if (planes::isEmpty(*this)) return true;
    // hasFiller looks at the destination's space, which is only right once shape() has run. The
    // three-byte step keeps the channel order, so the second conversion just moves three channels
    // across.
    if (_colorSpace == YUV422 && planes::hasFiller(destination)) {
        // By way of three bytes, which leaves the fourth to the caller.
        Image colors;
        return convert(colors, colorSpace == RGB32 ? RGB24 : BGR24) &&
               convertPixels(destination, colors);
    }
    return convertPixels(destination, *this);
}

bool Image::toGreyscale(Image& destination) const {
    // YUV needs no weights, as its luma plane already is a grey image. Its levels are taken as
    // stored: black that convertRGBToYUV made 16 stays 16.
    if (!isYUV()) return toGreyscale(destination, planes::kLumaWeights);
    if (_numberOfPlanes == 0 || !planes::shape(destination, getSize(), GREYSCALE, _origin)) {
        return false;
    }
    planes::copyPlane(destination, *this, 0);
    return true;
}

bool Image::toGreyscale(Image& destination, const double weights[3]) const {
    // Checked before anything else, so bad weights are refused even for a grey source, which then
    // ignores valid ones and is simply copied.
    if (!planes::areValidWeights(weights)) return false;
    if (_colorSpace == GREYSCALE) return copy(destination);
    if (&destination == this) {
        return planes::inPlace(destination,
                               [&](Image& result) { return toGreyscale(result, weights); });
    }
    if (!planes::shape(destination, getSize(), GREYSCALE, _origin)) return false;
    if (planes::isEmpty(*this)) return true;
    if (_colorSpace == YUV444) return ImageUtilities::toGreyscale(destination, *this, weights);
    return ImageSupplement::convertToWeightedGrey(destination.getBaseAddress(),
                                                  destination.getStride(), *this, weights);
}

}  // namespace quarnel
