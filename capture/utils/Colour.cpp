/*
 * Converts a colour by finding which sixth of the hue circle it lies in and blending between the
 * neighbouring corner colours.
 */
#include "capture/utils/Colour.h"

#include <cmath>

void hsv_to_rgb(double h, double s, double v, double* r, double* g, double* b) {
    const auto set = [&](double red, double green, double blue) {
        *r = red;
        *g = green;
        *b = blue;
    };
    if (s == 0 || std::isnan(s)) return set(v, v, v);

    // Hue 1 is the same red as hue 0. Hue 0.5 gives position 3 and fraction 0, which at full
    // saturation and value is (0, 1, 1).
    const double position = 6 * h == 6 ? 0 : 6 * h;
    const double sector = std::trunc(position);
    const double fraction = position - sector;
    const double lowest = v * (1 - s);
    const double falling = v * (1 - s * fraction);
    const double rising = v * (1 - s * (1 - fraction));
    if (sector == 0) return set(v, rising, lowest);
    if (sector == 1) return set(falling, v, lowest);
    if (sector == 2) return set(lowest, v, rising);
    if (sector == 3) return set(lowest, falling, v);
    if (sector == 4) return set(rising, lowest, v);
    set(v, lowest, falling);
}
