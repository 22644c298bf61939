/*
 * Writes PNG files by passing the address and stride of existing pixels to an `Image`, grey ones
 * directly and colour ones after conversion to a temporary picture with alpha.
 */
#include "core/src/vision/mosaic/still/files/PngWriter.h"

#include "quarnel/base/Logger.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision::sim {
namespace {

bool write(const std::string& path, const tic_image_base& pixels, Image::ColorSpaceEnum space) {
    Image image;
    // The test for emptiness comes first, because an empty image has no pixel at 0, 0 to take the
    // address of.
    return !pixels.empty() &&
           image.assignReference(pixels.address(0, 0), Size(pixels.width(), pixels.height()), space,
                                 static_cast<unsigned int>(pixels.stride()), Image::TOP_LEFT) &&
           image.writePNG(path);
}

}  // namespace

bool writePNG(const std::string& path, const tic_image_base& image) {
    // `write` passes on the distance between rows but not between pixels, so the pixels must be
    // adjacent.
    if (image.is_colour() || image.pixel_type() != tic_8u || !image.has_adjacent_pixels()) {
        Logger::log("Image", "writePNG", "Only black-white PNG is supported");
        return false;
    }
    return write(path, image, Image::GREYSCALE);
}

bool writeKeyedPNG(const std::string& path, const tic_colour_image& image, const Colour& key) {
    tic_image<std::uint8_t, 4> rgba(image.width(), image.height());
    for (int y = 0; y < image.height(); ++y) {
        convertKeyedRow(image.row(y), image.width(), key, kNeutralGrey, rgba.row(y));
    }
    return write(path, rgba, Image::RGBA32);
}

}  // namespace quarnel::vision::sim
