/*
 * Supplies what the enhancement tests share: photographs in a chosen colour space, an exact
 * comparison, and a bridge to the Python reference. The bridge sends the geometry as words and the
 * pixels as raw bytes, and returns the script's output as bytes to compare with.
 */
#pragma once

#include <sstream>

#include "tests/core/src/image/Pictures.h"
#include "tests/support/Process.h"
#include "tests/support/photos/Photographs.h"

namespace quarnel::test {

/// A photograph in any colour space. Its alpha, if it has any, is noise.
struct Photo : Image {
    explicit Photo(std::string_view name, ColorSpaceEnum space = RGB24) {
        tic_colour_image pixels = colourPhotograph(name);
        Image view;
        // The view only refers to the decoded pixels, so they must live until the conversion has
        // filled this image.
        EXPECT_TRUE(view.assignReference(pixels.data(), Size(pixels.width(), pixels.height()),
                                         RGB24, pixels.stride(), TOP_LEFT));
        EXPECT_TRUE(view.convert(*this, space));
        if (hasAlpha()) setChannel(Picture::noise(getSize(), GREYSCALE), ALPHA);
    }
};

inline bool samePixels(const Image& a, const Image& b) {
    // Equal bytes in RGB24 and BGR24 are different pictures, hence the check of the space.
    return a.getColorSpace() == b.getColorSpace() && pixelsOf(a) == pixelsOf(b);
}

/// What reference.py makes of a packed image.
inline Bytes byNumPy(std::string_view operation, const Image& image, const Rectangle& region,
                     std::string_view more = {}) {
    // The words are the operation, width, bytes per pixel, region and extras, such as: dehaze 640
    // 4 30 50 400 300. The height is not sent, but follows from the number of bytes.
    std::ostringstream arguments;
    arguments << operation << ' ' << image.getWidth() << ' ' << image.getBytesPerPixel() << ' '
              << region.getX() << ' ' << region.getY() << ' ' << region.getWidth() << ' '
              << region.getHeight() << ' ' << more;
    const Bytes pixels = pixelsOf(image);
    const std::string result =
        runPython("tests/core/src/vision/enhancement/reference.py", words(arguments.str()),
                  std::string(pixels.begin(), pixels.end()));
    return {result.begin(), result.end()};
}

}  // namespace quarnel::test
