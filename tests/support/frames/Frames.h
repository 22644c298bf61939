#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <stdexcept>
#include <string_view>

#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"
#include "tests/support/photos/Photographs.h"

// Photographs and drawn scenes as images of the SDK.
namespace quarnel::test {

/// A `GREYSCALE` image that starts with its pixels.
struct GreyFrame : Image {
    /// See `photographPath`.
    explicit GreyFrame(std::string_view photograph) { take(greyPhotograph(photograph)); }

    /// What lies at p in the grey `source` lies at `map` p here; the rest is black.
    GreyFrame(const Image& source, const vision::Homography& map) {
        const tic_grey_image pixels(source.getWidth(), source.getHeight(),
                                    const_cast<unsigned char*>(source.getBaseAddress()),
                                    source.getStride());
        take(warped(pixels, tnl_matrix_3x3::NullaryExpr([&](int r, int c) { return map(r, c); })));
    }

    GreyFrame(const Size& size, const std::function<double(int x, int y)>& grey) {
        paint(size, grey);
    }

    Rectangle bounds() const { return {0, 0, getSize()}; }

private:
    void paint(const Size& size, const std::function<double(int x, int y)>& grey) {
        if (!setParameters(size, GREYSCALE, TOP_LEFT)) throw std::bad_alloc();
        for (unsigned int y = 0; y < getHeight(); ++y) {
            for (unsigned int x = 0; x < getWidth(); ++x) {
                setGrey(x, y, std::lround(std::clamp(grey(x, y), 0.0, 255.0)));
            }
        }
    }
    void take(const tic_grey_image& pixels) {
        paint(Size(pixels.width(), pixels.height()), [&](int x, int y) { return pixels(x, y); });
    }
};

inline vision::Homography toHomography(const tnl_matrix_3x3& map) {
    vision::Homography homography;
    homography.setRealValues(map.data(), 3, 3, vision::Homography::ROW_MAJOR);
    return homography;
}

/// Turns and scales about the middle of a frame, then shifts.
inline vision::Homography motionOf(const Image& frame, double degrees, double scale, double dx,
                                   double dy) {
    return toHomography(
        similarity(degrees, scale, {frame.getWidth() / 2.0, frame.getHeight() / 2.0}, {dx, dy}));
}

/// The farthest that two transforms put a corner of `region` apart.
inline double cornerError(const vision::Homography& a, const vision::Homography& b,
                          const Rectangle& region) {
    const auto first = a * region;
    const auto second = b * region;
    double error = 0;
    for (std::size_t i = 0; i < first.size(); ++i) {
        const double distance = (first[i] - second[i]).getLength();
        if (!(distance <= error)) error = std::isnan(distance) ? HUGE_VAL : distance;
    }
    return error;
}

}  // namespace quarnel::test
