/*
 * Turns CIE L*a*b* pixels into sRGB in place. `whiteOf` finds the white that the colours relate
 * to, and `convertLabToBGR` makes one matrix for it. Each pixel then goes through the inverse of
 * CIE's function to XYZ, through the matrix to linear light and through a table to its levels.
 */
#include "core/src/image/files/TiffLab.h"

#include <array>
#include <cmath>
#include <opencv2/core.hpp>

#include "core/src/image/Planes.h"

namespace quarnel::imagefiles {
namespace {

// Scales the white so that Y is 1: D65 becomes about 0.950, 1, 1.089.
cv::Vec3d toXYZ(const White& white) {
    return {white.x / white.y, 1, (1 - white.x - white.y) / white.y};
}

/// From XYZ, relative to the picture's white, to linear sRGB, whose white is D65 (IEC 61966-2-1).
/// The eye's adaptation from one to the other is Bradford's, as in ICC profiles.
cv::Matx33d findTransform(const White& white) {
    const cv::Matx33d toCones(0.8951, 0.2664, -0.1614, -0.7502, 1.7135, 0.0367, 0.0389, -0.0685,
                              1.0296);
    const cv::Matx33d toRGB(3.2404542, -1.5371385, -0.4985314, -0.9692660, 1.8760108, 0.0415560,
                            0.0556434, -0.2040259, 1.0572252);
    const cv::Vec3d from = toXYZ(white), to = toXYZ({0.3127, 0.3290});
    cv::Vec3d gains;
    cv::divide(toCones * to, toCones * from, gains);
    // Applies from right to left: scale by the picture's white, go to cone responses, adapt them,
    // go back to XYZ and on to RGB.
    return toRGB * toCones.inv() * cv::Matx33d::diag(gains) * toCones * cv::Matx33d::diag(from);
}

/// The inverse of CIE 15's f.
double cubed(double value) {
    constexpr double kDelta = 6.0 / 29;
    // The straight piece for dark values meets the cube at 6 / 29, where both give about 0.00886.
    return value > kDelta ? value * value * value : 3 * kDelta * kDelta * (value - 4.0 / 29);
}

/// sRGB levels of linear light in steps of 1 / 4095.
std::array<unsigned char, 4096> makeLevels() {
    std::array<unsigned char, 4096> levels{};
    for (std::size_t i = 0; i < levels.size(); ++i) {
        const double light = static_cast<double>(i) / 4095;
        const double level =
            light <= 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
        levels[i] = static_cast<unsigned char>(std::lround(255 * level));
    }
    return levels;
}

}  // namespace

White whiteOf(TIFF* tiff) {
    constexpr White kD50{0.3457, 0.3585};
    const float* white = nullptr;
    if (!TIFFGetField(tiff, TIFFTAG_WHITEPOINT, &white)) return kD50;
    // `toXYZ` divides by y, and z is what x and y leave of 1. The limits keep y well above zero
    // and z positive.
    const bool isPlausible = white[0] > 0.2F && white[0] < 0.6F && white[1] > 0.2F &&
                             white[1] < 0.6F && white[0] + white[1] < 0.95F;
    return isPlausible ? White{white[0], white[1]} : kD50;
}

void convertLabToBGR(Image& image, const White& white) {
    static const std::array<unsigned char, 4096> levels = makeLevels();
    const cv::Matx33d transform = findTransform(white);
    for (unsigned int y = 0; y < image.getHeight(); ++y) {
        unsigned char* pixel = planes::row(image, y);
        for (unsigned int x = 0; x < image.getWidth(); ++x, pixel += image.getBytesPerPixel()) {
            // Byte 2 holds the lightness, byte 1 the first colour axis and byte 0 the second. A
            // lightness of 255 stands for 100 and gives (100 + 16) / 116 = 1.
            const double lightness = (pixel[2] / 2.55 + 16) / 116;
            const cv::Vec3d light =
                transform * cv::Vec3d(cubed(lightness + (pixel[1] - 128) / 500.0), cubed(lightness),
                                      cubed(lightness - (pixel[0] - 128) / 200.0));
            for (int i = 0; i < 3; ++i) {
                // Colours outside sRGB are cut to its limits, which also keeps the index within
                // the table. Adding 0.5 rounds to the nearest step.
                const double step = std::clamp(light[i] * 4095 + 0.5, 0.0, 4095.0);
                pixel[2 - i] = levels[static_cast<std::size_t>(step)];
            }
        }
    }
}

}  // namespace quarnel::imagefiles
