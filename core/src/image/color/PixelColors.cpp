// The colour arithmetic of single pixels.

#include <algorithm>
#include <array>
#include <cmath>

#include "quarnel/image/Image.h"

namespace quarnel {
namespace {

constexpr double kPerLevel = 1.0 / 255;
constexpr double kSectorsPerDegree = 1.0 / 60;

unsigned char clampToByte(int value) {
    return static_cast<unsigned char>(std::clamp(value, 0, 255));
}

/// Truncates; anything outside 0 to 1 saturates.
unsigned char toLevel(double share) {
    // NaN fails the comparison and becomes 0, so the cast only sees values from 0 to 255. A share
    // of 0.5 gives 127.
    return share > 0 ? static_cast<unsigned char>(std::min(share, 1.0) * 255) : 0;
}

/// A colour on the scale 0 to 1, as both cylindrical models see it.
struct UnitColor {
    UnitColor(unsigned char red, unsigned char green, unsigned char blue)
        : r(red * kPerLevel), g(green * kPerLevel), b(blue * kPerLevel) {}

    double highest() const { return std::max({r, g, b}); }
    double lowest() const { return std::min({r, g, b}); }
    double chroma() const { return highest() - lowest(); }

    double hue() const {
        // Grey has no hue; 0 stands in for it and avoids a division by zero.
        if (chroma() == 0) return 0;
        // Testing for equality is sound, because highest() returns one of the three values
        // unchanged. On a tie red goes before green and green before blue.
        const double sector = highest() == r   ? (g - b) / chroma()
                              : highest() == g ? (b - r) / chroma() + 2
                                               : (r - g) / chroma() + 4;
        const double degrees = 60 * sector;
        // Only the red case can be negative: magenta (1, 0, 1) gives sector -1, thus -60, and ends
        // up at 300.
        return degrees < 0 ? degrees + 360 : degrees;
    }

    double r, g, b;
};

/// Red, green and blue above the colour's lowest component; none for a hue outside 0 to 360.
std::array<double, 3> pureHue(double hue, double chroma) {
    const double sector = hue == 360 ? 0 : hue * kSectorsPerDegree;
    // Written so that NaN fails too. The zeros returned leave compose() with a grey of the lowest
    // level.
    if (!(sector >= 0 && sector < 6)) return {};
    // The middle component rises and falls over each pair of sectors. Hue 90 is sector 1.5, so the
    // factor is 1 - |1.5 - 0 - 1| = 0.5 and the result is half red with full green.
    const double middle = chroma * (1 - std::abs(sector - 2 * std::floor(sector / 2) - 1));
    const std::array<double, 3> sectors[] = {{chroma, middle, 0}, {middle, chroma, 0},
                                             {0, chroma, middle}, {0, middle, chroma},
                                             {middle, 0, chroma}, {chroma, 0, middle}};
    return sectors[static_cast<int>(sector)];
}

void compose(unsigned char& r, unsigned char& g, unsigned char& b, double hue, double chroma,
             double lowest) {
    const auto [red, green, blue] = pureHue(hue, chroma);
    r = toLevel(red + lowest);
    g = toLevel(green + lowest);
    b = toLevel(blue + lowest);
}

}  // namespace

// The chroma weights add up to 0, so any grey gets exactly 128 for u and v. Luma runs from 16 for
// black to 219 + 16 = 235 for white. The divisions truncate toward zero before the offset is
// added, and the results stay within a byte without clamping.
void Image::convertRGBToYUV(unsigned char& y, unsigned char& u, unsigned char& v, unsigned char r,
                            unsigned char g, unsigned char b) {
    y = static_cast<unsigned char>((257 * r + 504 * g + 98 * b) / 1000 + 16);
    u = static_cast<unsigned char>((439 * b - 291 * g - 148 * r) / 1000 + 128);
    v = static_cast<unsigned char>((439 * r - 368 * g - 71 * b) / 1000 + 128);
}

// Does not exactly undo convertRGBToYUV: white is stored as 235, and 1164 * 219 / 1000 truncates
// to 254. Clamping is needed because many YUV triples lie outside RGB; luma 0 with neutral chroma
// gives -18 and becomes 0.
void Image::convertYUVToRGB(unsigned char& r, unsigned char& g, unsigned char& b, unsigned char y,
                            unsigned char u, unsigned char v) {
    const int luma = 1164 * (y - 16);
    r = clampToByte((luma + 1596 * (v - 128)) / 1000);
    g = clampToByte((luma - 391 * (u - 128) - 813 * (v - 128)) / 1000);
    b = clampToByte((luma + 2018 * (u - 128)) / 1000);
}

void Image::convertRGBToGrayscale(double& grey, unsigned char r, unsigned char g, unsigned char b) {
    grey = (299 * r + 587 * g + 114 * b) * 0.001;
}

// The weights are used unchecked, so the result can leave 0 to 255 if they are negative or add up
// to more than 1.
void Image::convertRGBToGrayscale(double& grey, unsigned char r, unsigned char g, unsigned char b,
                                  const double weights[3]) {
    grey = weights[0] * r + weights[1] * g + weights[2] * b;
}

// Goes through RGB instead of returning y, which also removes the luma offset: 16 with neutral
// chroma gives 0, not 16.
void Image::convertYUVToGrayscale(double& grey, unsigned char y, unsigned char u, unsigned char v) {
    unsigned char r, g, b;
    convertYUVToRGB(r, g, b, y, u, v);
    convertRGBToGrayscale(grey, r, g, b);
}

void Image::convertYUVToGrayscale(double& grey, unsigned char y, unsigned char u, unsigned char v,
                                  const double weights[3]) {
    unsigned char r, g, b;
    convertYUVToRGB(r, g, b, y, u, v);
    convertRGBToGrayscale(grey, r, g, b, weights);
}

void Image::convertRGBToHSV(double& h, double& s, double& v, unsigned char r, unsigned char g,
                            unsigned char b) {
    const UnitColor color(r, g, b);
    h = color.hue();
    v = color.highest();
    // Black would otherwise divide 0 by 0.
    s = v == 0 ? 0 : color.chroma() / v;
}

void Image::convertHSVToRGB(unsigned char& r, unsigned char& g, unsigned char& b, double h,
                            double s, double v) {
    const double chroma = v * s;
    // The highest component is v, so the lowest is v less the chroma. Hue 0 with s = 0.5 and v = 1
    // has chroma 0.5 and lowest 0.5, which gives 255, 127, 127.
    compose(r, g, b, h, chroma, v - chroma);
}

void Image::convertRGBToHSL(double& h, double& s, double& l, unsigned char r, unsigned char g,
                            unsigned char b) {
    const UnitColor color(r, g, b);
    const double sum = color.highest() + color.lowest();
    h = color.hue();
    l = sum * 0.5;
    // The largest chroma possible at this lightness, which shrinks toward both black and white. At
    // either end it is 0, but so is the chroma, and the next line then skips the division.
    const double range = l > 0.5 ? 2 - color.highest() - color.lowest() : sum;
    s = color.chroma() == 0 ? 0 : color.chroma() / range;
}

void Image::convertHSLToRGB(unsigned char& r, unsigned char& g, unsigned char& b, double h,
                            double s, double l) {
    // The same limit as in convertRGBToHSL, scaled by the saturation. Lightness lies midway
    // between lowest and highest, hence the half chroma below: l = 0.75 with s = 1 gives chroma
    // 0.5 and components from 0.5 to 1.
    const double chroma = (l > 0.5 ? 2 - 2 * l : 2 * l) * s;
    compose(r, g, b, h, chroma, l - chroma / 2);
}

}  // namespace quarnel
