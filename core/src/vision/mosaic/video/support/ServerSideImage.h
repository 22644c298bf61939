#pragma once

#include "core/src/vision/mosaic/video/interfaces/Data.h"
#include "libs/imagecore/tic_image.h"

namespace Tarrow {

/// Shares the pixels of an image of the image core.
class ServerSideImage final : public IImageWrapper {
public:
    /// Empty and grey.
    ServerSideImage() = default;
    explicit ServerSideImage(const tic_grey_image& image) : _image(image) {}
    explicit ServerSideImage(const tic_colour_image& image, EFormat format = EFormatBGR)
        : _image(image), _format(format) {}

    int getWidth() const override { return _image.width(); }
    int getHeight() const override { return _image.height(); }
    int getFormat() const override { return _format; }
    int getStride() const override { return _image.stride(); }
    const std::uint8_t* getData() const override { return _image.address(0, 0); }
    void release() override { delete this; }

private:
    tic_image_base _image;
    EFormat _format = EFormatLum;
};

inline tic_ipp_size sizeOf(const IImageWrapper& image) {
    return {image.getWidth(), image.getHeight()};
}

/// A view that does not keep the pixels alive.
tic_image_base borrowPixels(const IImageWrapper& image);

// Copies, from any format. `grey` is resized, and keeps its memory where it can.

void copyAsGrey(const IImageWrapper& image, tic_grey_image& grey);
tic_colour_image copyAsBGR(const IImageWrapper& image);

}  // namespace Tarrow
