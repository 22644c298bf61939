#include "core/src/codecs/mpeg2/video/FramePresenter.h"

#include <algorithm>

namespace quarnel::codecs::mpeg2 {
namespace {

/// A display extension crops, but never enlarges or empties.
Size visibleSize(const Sequence& sequence) {
    const auto visible = [](unsigned display, unsigned picture) {
        return display == 0 ? picture : std::min(display, picture);
    };
    return Size(visible(sequence.getDisplayWidth(), sequence.getPictureWidth()),
                visible(sequence.getDisplayHeight(), sequence.getPictureHeight()));
}

bool presentPlanes(const Frame& frame, const Sequence& sequence, Image& image) {
    constexpr Image::ColorSpaceEnum kSpaces[] = {Image::YUV420, Image::YUV422, Image::YUV444};
    const Raster raster = Raster::ofFrames(sequence);
    const unsigned lumaStride = raster.lumaStride, chromaStride = raster.chromaStride;
    const unsigned strides[] = {lumaStride, chromaStride, chromaStride};

    // An image holds whole chroma samples only, so an odd size takes in one more coded line.
    const Size visible = visibleSize(sequence);
    const Size size(visible.getWidth() + (visible.getWidth() & raster.chromaShiftX),
                    visible.getHeight() + (visible.getHeight() & raster.chromaShiftY));
    return image.assignReference(frame.planes.data(), size,
                                 kSpaces[sequence.getChromaFormat() - Sequence::CHROMA_420],
                                 strides, Image::TOP_LEFT, 3);
}

}  // namespace

bool FramePresenter::capture(const Image& image) {
    if (_captured) return true;
    if (image.isRGB()) {
        _converter.reset(YUVToRGBConverterFactory().allocate(image.getColorSpace()));
        if (!_converter) return false;
        _converter->buildTables();
    }
    if (_colorSpace != image.getColorSpace()) _converted = {};  // fourth bytes must be zero
    _colorSpace = image.getColorSpace();
    _captured = true;
    return true;
}

bool FramePresenter::present(const Frame& frame, const Sequence& sequence, Image& image) {
    return Image::isYUV(_colorSpace) ? presentPlanes(frame, sequence, image)
                                     : presentConverted(frame, sequence, image);
}

bool FramePresenter::presentConverted(const Frame& frame, const Sequence& sequence, Image& image) {
    const Raster raster = Raster::ofFrames(sequence);
    _converter->configure(raster.width, raster.height, sequence.getChromaFormat(), 0);
    ZeroedMemory& pixels = _converted[frame.index];
    if (pixels.size() != _converter->getBufferSize(0))
        pixels = ZeroedMemory(_converter->getBufferSize(0));
    if (!pixels.data()) return false;

    // The chroma of a field picture belongs to that field's lines alone.
    const bool byFields =
        frame.picture.getStructure() != Picture::STRUCTURE_FRAME && raster.height % 32 == 0;
    const Raster lines = byFields ? raster.ofFields() : raster;
    for (int parity = 0; parity < (byFields ? 2 : 1); ++parity) {
        _converter->startFrame(pixels.data(), byFields ? 1 : 2, parity == 0);
        for (int y = 0; y < lines.height; y += 16) {
            _converter->convertRow(lines.at(raster.field(frame.planes, parity), 0, y).data(), y);
        }
    }
    return image.assignReference(pixels.data(), visibleSize(sequence), _colorSpace,
                                 raster.width * Image::getBytesPerPixel(_colorSpace),
                                 Image::TOP_LEFT);
}

}  // namespace quarnel::codecs::mpeg2
