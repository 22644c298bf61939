/*
 * Treats one colour as a mark for missing pixels. `cleanKeyColour` spreads the exact key over the
 * pixels near it in colour and place, and `convertKeyedRow` makes exactly matching pixels
 * transparent.
 */
#include "core/src/vision/mosaic/still/files/KeyColour.h"

namespace quarnel::vision::sim {
namespace {

bool resembles(const std::uint8_t* pixel, const Colour& colour) {
    constexpr int kSquaredReach = 1024;
    int distance = 0;
    for (int c = 0; c < 3; ++c) distance += (pixel[c] - colour[c]) * (pixel[c] - colour[c]);
    // The colours must be less than 32 apart. Against 0, 128, 0 a green of 159 gives 961 and
    // resembles it, while 160 gives 1024 and does not.
    return distance < kSquaredReach;
}

tic_grey_image dilateInterior(const tic_grey_image& marks) {
    tic_grey_image grown = marks.clone();
    const int width = marks.width();
    for (int y = 1; y + 1 < marks.height(); ++y) {
        std::uint8_t* to = grown.row(y);
        // Reads from `marks` and writes to the copy, so that one call grows the area by one pixel
        // and no more.
        for (const std::uint8_t* from : {marks.row(y - 1), marks.row(y), marks.row(y + 1)}) {
            for (int x = 1; x + 1 < width; ++x) to[x] |= from[x - 1] | from[x] | from[x + 1];
        }
    }
    return grown;
}

}  // namespace

void convertKeyedRow(const std::uint8_t* pixels, int width, const Colour& key, const Colour& hidden,
                     std::uint8_t* rgba) {
    for (int x = 0; x < width; ++x, pixels += 3, rgba += 4) {
        const bool isKey = hasColour(pixels, key);
        // Reversing turns blue, green, red into red, green, blue, for `hidden` as well.
        std::reverse_copy(isKey ? hidden.data() : pixels, (isKey ? hidden.data() : pixels) + 3,
                          rgba);
        rgba[3] = isKey ? 0 : 255;
    }
}

void cleanKeyColour(tic_colour_image& image, const Colour& key) {
    tic_grey_image marks(image.width(), image.height());
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x) marks(x, y) = resembles(&image(x, y), key);
    }
    marks = dilateInterior(dilateInterior(marks));
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); ++x) {
            if (marks(x, y)) std::ranges::copy(key, &image(x, y));
        }
    }
}

}  // namespace quarnel::vision::sim
