/*
 * Gives the caller an image of a decoded frame in the colour space that `capture` fixed
 * beforehand. `present` first obtains planes in Studio 601 form, either the frame's own or a
 * converted copy, and then refers a YUV image to them or runs them through the RGB converter. The
 * copies are kept per frame index and reused, so an image stays valid only until its buffer is
 * written again.
 */
#include "core/src/codecs/mpeg2/video/FramePresenter.h"

#include <algorithm>

namespace quarnel::codecs::mpeg2 {
namespace {

/// A display extension crops, but never enlarges or empties.
Size visibleSize(const Sequence& sequence) {
    // Zero means that no display size is given. For a picture 720 wide, a display width of 704
    // gives 704, while 1920 gives 720.
    const auto visible = [](unsigned display, unsigned picture) {
        return display == 0 ? picture : std::min(display, picture);
    };
    return Size(visible(sequence.getDisplayWidth(), sequence.getPictureWidth()),
                visible(sequence.getDisplayHeight(), sequence.getPictureHeight()));
}

/// The chroma of a field picture belongs to that field's lines alone.
bool isInFields(const Frame& frame, const Raster& raster) {
    // Each field must consist of whole rows of 16 lines, since conversion goes by such rows. A
    // height of 576 gives fields of 288 lines, or 18 rows; 720 would give 22.5, so such a frame is
    // converted as one piece.
    return frame.picture.getStructure() != Picture::STRUCTURE_FRAME && raster.height % 32 == 0;
}

bool presentPlanes(const Planes& planes, const Sequence& sequence, Image& image) {
    constexpr Image::ColorSpaceEnum kSpaces[] = {Image::YUV420, Image::YUV422, Image::YUV444};
    const Raster raster = Raster::ofFrames(sequence);
    const unsigned lumaStride = raster.lumaStride, chromaStride = raster.chromaStride;
    const unsigned strides[] = {lumaStride, chromaStride, chromaStride};

    // An image holds whole chroma samples only, so an odd size takes in one more coded line.
    const Size visible = visibleSize(sequence);
    // The shift is 1 where chroma is halved and 0 elsewhere, so it serves as a mask for the odd
    // bit: with halved chroma lines a height of 575 becomes 576, otherwise it stays.
    const Size size(visible.getWidth() + (visible.getWidth() & raster.chromaShiftX),
                    visible.getHeight() + (visible.getHeight() & raster.chromaShiftY));
    return image.assignReference(planes.data(), size,
                                 kSpaces[sequence.getChromaFormat() - Sequence::CHROMA_420],
                                 strides, Image::TOP_LEFT, 3);
}

}  // namespace

bool FramePresenter::capture(const Image& image) {
    // Later images are not looked at until `reset`, so the colour space cannot change between
    // frames.
    if (_captured) return true;
    if (image.isRGB()) {
        _converter.reset(YUVToRGBConverterFactory().allocate(image.getColorSpace()));
        // `_captured` is still false here, so the next call tries again.
        if (!_converter) return false;
        _converter->buildTables();
    }
    if (_colorSpace != image.getColorSpace()) _converted = {};  // fourth bytes must be zero
    _colorSpace = image.getColorSpace();
    _captured = true;
    return true;
}

bool FramePresenter::present(const Frame& frame, const Sequence& sequence, Image& image) {
    const Planes planes = studioPlanes(frame, Raster::ofFrames(sequence));
    if (!planes[0]) return false;
    return Image::isYUV(_colorSpace) ? presentPlanes(planes, sequence, image)
                                     : presentConverted(frame, planes, sequence, image);
}

Planes FramePresenter::studioPlanes(const Frame& frame, const Raster& raster) {
    if (frame.coding.isStudio601()) return frame.planes;
    ZeroedMemory& samples = _studio[frame.index];
    // A new sequence may change the frame size, and a buffer is replaced only when its frame index
    // is next used.
    if (samples.size() != raster.size()) samples = ZeroedMemory(raster.size());
    if (!samples.data()) return {};

    const Planes planes = raster.planesAt(samples.data());
    const yuv::StudioConverter converter(frame.coding);
    const bool inFields = isInFields(frame, raster);
    const Raster lines = inFields ? raster.ofFields() : raster;
    const std::array<std::ptrdiff_t, 3> strides = {lines.lumaStride, lines.chromaStride,
                                                   lines.chromaStride};
    // Fields are converted one after the other, each with its own chroma lines; otherwise a single
    // pass covers the whole frame.
    for (int parity = 0; parity < (inFields ? 2 : 1); ++parity) {
        const Planes from = raster.field(frame.planes, parity);
        converter.convert({{from[0], from[1], from[2]}, strides},
                          {raster.field(planes, parity), strides}, lines.width, lines.height,
                          {lines.chromaShiftX, lines.chromaShiftY});
    }
    return planes;
}

bool FramePresenter::presentConverted(const Frame& frame, const Planes& planes,
                                      const Sequence& sequence, Image& image) {
    const Raster raster = Raster::ofFrames(sequence);
    // Repeated for each frame because the sequence may have changed, and the buffer size asked for
    // below depends on it.
    _converter->configure(raster.width, raster.height, sequence.getChromaFormat(), 0);
    ZeroedMemory& pixels = _converted[frame.index];
    if (pixels.size() != _converter->getBufferSize(0)) {
        pixels = ZeroedMemory(_converter->getBufferSize(0));
    }
    if (!pixels.data()) return false;

    const bool inFields = isInFields(frame, raster);
    const Raster lines = inFields ? raster.ofFields() : raster;
    for (int parity = 0; parity < (inFields ? 2 : 1); ++parity) {
        _converter->startFrame(pixels.data(), inFields ? 1 : 2, parity == 0);
        for (int y = 0; y < lines.height; y += 16) {
            _converter->convertRow(lines.at(raster.field(planes, parity), 0, y).data(), y);
        }
    }
    // The stride follows the coded width, not the visible one, because whole rows were converted.
    // Cropping thus just leaves the right and lower edges out of the image.
    return image.assignReference(pixels.data(), visibleSize(sequence), _colorSpace,
                                 raster.width * Image::getBytesPerPixel(_colorSpace),
                                 Image::TOP_LEFT);
}

}  // namespace quarnel::codecs::mpeg2
