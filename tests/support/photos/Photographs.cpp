/*
 * Supplies real photographs as packed images and moves them by known maps, so that a test can
 * compute where each point should land. Files are found in the system's sample folders, decoded by
 * FreeImage to 24 bits and copied into the library's layout; grey pictures are derived from the
 * colour ones. Maps are 3x3 matrices acting on column vectors, shared by the warping and by the
 * mapping of single points. Video is passed through ffmpeg and back to pick up real coding losses.
 */
#include "tests/support/photos/Photographs.h"

#include <FreeImage.h>

#include <cmath>
#include <filesystem>
#include <numbers>

#include "libs/imagecore/warp/Warp.h"
#include "tests/support/Process.h"

namespace quarnel::test {
namespace {

using Bitmap = std::unique_ptr<FIBITMAP, decltype(&FreeImage_Unload)>;

Bitmap loadColours(const std::string& path) {
    const FREE_IMAGE_FORMAT format = FreeImage_GetFileType(path.c_str());
    const Bitmap stored(
        FreeImage_Load(format, path.c_str(), format == FIF_JPEG ? JPEG_ACCURATE : 0),
        FreeImage_Unload);
    // A failed load gives null, and converting null gives null again, so the one check below
    // covers both steps. The stored bitmap is freed on return, as the conversion makes a new one.
    Bitmap colours(FreeImage_ConvertTo24Bits(stored.get()), FreeImage_Unload);
    if (!colours) throw std::runtime_error("Cannot decode " + path);
    return colours;
}

template <class Image>
Image warpWhole(const Image& image, const tnl_matrix_3x3& map, int width, int height) {
    // Width and height fall back to the image's own separately, so one may be given and the other
    // left at zero.
    Image result = Image::packed(width ? width : image.width(), height ? height : image.height());
    imagecore::Projection projection;
    tnl_matrix_3x3::Map(projection.data()) = map;
    if (imagecore::warp(result, result.bounds(), image, image.bounds(), projection,
                        {imagecore::Interpolation::Cubic}) != imagecore::WarpResult::Done) {
        throw std::runtime_error("Cannot warp the photograph");
    }
    return result;
}

}  // namespace

// Folders are tried in order, so a name that both have comes from the first.
std::string photographPath(std::string_view name) {
    for (const char* folder : {"/usr/share/doc/opencv-doc/examples/data/",
                               "/usr/lib/python3/dist-packages/skimage/data/"}) {
        const std::string path = folder + std::string(name);
        if (std::filesystem::exists(path)) return path;
    }
    throw std::runtime_error("No photograph " + std::string(name) + "; see scripts/install-deps");
}

tic_colour_image colourPhotograph(std::string_view name) {
    const Bitmap bitmap = loadColours(photographPath(name));
    auto image = tic_colour_image::packed(FreeImage_GetWidth(bitmap.get()),
                                          FreeImage_GetHeight(bitmap.get()));
    for (int y = 0; y < image.height(); ++y) {
        const BYTE* pixel = FreeImage_GetScanLine(bitmap.get(), image.height() - 1 - y);
        for (int x = 0; x < image.width(); ++x, pixel += 3) {
            // The order of the bytes in a FreeImage pixel depends on the platform, hence its index
            // constants.
            image(x, y, 0) = pixel[FI_RGBA_RED];
            image(x, y, 1) = pixel[FI_RGBA_GREEN];
            image(x, y, 2) = pixel[FI_RGBA_BLUE];
        }
    }
    return image;
}

tic_grey_image greyPhotograph(std::string_view name) {
    const tic_colour_image colours = colourPhotograph(name);
    auto grey = tic_grey_image::packed(colours.width(), colours.height());
    const std::uint8_t* rgb = colours.data();
    std::uint8_t* levels = grey.data();
    // Both images are packed, so one run over the pixels serves without regard to rows.
    for (std::size_t i = 0; i < grey.size(); ++i, rgb += 3) {
        // The weights add up to 1000 and the 500 rounds to nearest, so white stays 255 and never
        // overflows. Pure red gives (76245 + 500) / 1000 = 76.
        levels[i] = (299 * rgb[0] + 587 * rgb[1] + 114 * rgb[2] + 500) / 1000;
    }
    return grey;
}

tnl_matrix_3x3 translation(double dx, double dy) {
    return tnl_matrix_3x3{{1, 0, dx}, {0, 1, dy}, {0, 0, 1}};
}

tnl_matrix_3x3 similarity(double degrees, double scale, const tnl_vector_2& centre,
                          const tnl_vector_2& shift) {
    const double c = scale * std::cos(degrees * std::numbers::pi / 180);
    const double s = scale * std::sin(degrees * std::numbers::pi / 180);
    // Read from right to left: the centre goes to the origin, the picture is turned and scaled,
    // then goes back with the shift added. With 90 degrees about (100, 100), the point (110, 100)
    // lands at (100, 110), which is clockwise because y points down.
    return translation(centre.x() + shift.x(), centre.y() + shift.y()) *
           tnl_matrix_3x3{{c, -s, 0}, {s, c, 0}, {0, 0, 1}} * translation(-centre.x(), -centre.y());
}

tnl_vector_2 mapPoint(const tnl_matrix_3x3& map, const tnl_vector_2& point) {
    const tnl_vector_3 mapped = map * tnl_vector_3(point.x(), point.y(), 1);
    // The division matters for homographies; translations and similarities leave z at 1.
    return mapped.head<2>() / mapped.z();
}

tic_grey_image warped(const tic_grey_image& image, const tnl_matrix_3x3& map, int width,
                      int height) {
    return warpWhole(image, map, width, height);
}

tic_colour_image warped(const tic_colour_image& image, const tnl_matrix_3x3& map, int width,
                        int height) {
    return warpWhole(image, map, width, height);
}

std::string compressed(std::string_view frames, int frameRate, const std::string& options) {
    // The coded stream is held in memory between the two runs. The encoder cuts its input into
    // frames by size alone, 320 x 240 = 76,800 bytes each, so `frames` should hold a whole number
    // of them.
    const std::string coded =
        run(words("ffmpeg -v error -f rawvideo -pix_fmt gray -s 320x240 -r " +
                  std::to_string(frameRate) + " -i - -c:v libx264 -preset veryfast -threads 1 " +
                  options + " -f h264 -"),
            frames);
    return run(words("ffmpeg -v error -f h264 -i - -pix_fmt gray -f rawvideo -"), coded);
}

}  // namespace quarnel::test
