#pragma once

#include <memory>

#include "plugins/gl/Objects.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"

namespace quarnel::plugins::gl {

/// How OpenGL reads the pixels of an image.
struct PixelFormat {
    unsigned int format;  ///< Such as `GL_BGRA`.
    int internalFormat;   ///< With as many components.
};

/// False for the YUV colour spaces.
bool getPixelFormat(PixelFormat& format, Image::ColorSpaceEnum colorSpace);

/// A stride in OpenGL's terms: pixels in a row, and the power of two that its bytes are rounded up
/// to. False when there are none that give this stride.
bool getPixelStore(int& rowLength, int& alignment, unsigned int stride, unsigned int bytesPerPixel);

/// The image itself or, where OpenGL cannot read its pixels, `copy` in colours that it can. Null
/// when memory is short.
const Image* makeReadable(const Image& image, Image& copy);

/// Draws images of any colour space, with the texture of the last one if that had the same shape.
class Picture {
public:
    /// Which edge of `destination` the image's first row touches.
    enum FirstRowEnum { AT_LOW_Y, AT_HIGH_Y };

    /// Scales the region `source` of the rows and columns in memory to `destination`, in pixels of
    /// the viewport. False when no context is current, or the image has no such region.
    bool draw(const Image& image, const Rectangle& source, const Rectangle& destination,
              FirstRowEnum firstRow);

private:
    bool upload(const Image& image);

    std::unique_ptr<Texture> _texture;
    Image _copy;
};

}  // namespace quarnel::plugins::gl
