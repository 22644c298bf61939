#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "core/src/image/Planes.h"

namespace quarnel::vision {

/// Sums over boxes of a region of a grey image, in four reads each. Positions are the image's.
///
/// The running sums wrap around, which leaves exact every box whose own sum fits 31 bits.
class IntegralImage {
public:
    /// Sums `valueOf(byte)` over `region`, which lies inside the image.
    template <typename ValueOf>
    void build(const Image& grey, const Rectangle& region, ValueOf valueOf) {
        _left = region.getX();
        _top = region.getY();
        _width = static_cast<int>(region.getWidth());
        _height = static_cast<int>(region.getHeight());
        _sums.resize(stride() * (_height + 1));
        std::fill_n(_sums.begin(), stride(), 0);
        for (int y = 0; y < _height; ++y) {
            const unsigned char* pixels = planes::at(grey, _left, _top + y);
            const std::uint32_t* above = &_sums[y * stride()];
            std::uint32_t* sums = &_sums[(y + 1) * stride()];
            std::uint32_t along = sums[0] = 0;
            for (int x = 0, width = _width; x < width; ++x) {
                along += valueOf(pixels[x]);
                sums[x + 1] = along + above[x + 1];
            }
        }
    }

    /// A box that must lie inside the region.
    int sum(int row, int column, int rows, int columns) const {
        const int x = column - _left;
        const int y = row - _top;
        return between(x, y, x + columns, y + rows);
    }

    /// The part of a box that lies inside the region.
    int clippedSum(int row, int column, int rows, int columns) const {
        const int x = column - _left;
        const int y = row - _top;
        return between(std::clamp(x, 0, _width), std::clamp(y, 0, _height),
                       std::clamp(x + columns, 0, _width), std::clamp(y + rows, 0, _height));
    }

private:
    std::ptrdiff_t stride() const { return std::ptrdiff_t{_width} + 1; }

    int between(int left, int top, int right, int bottom) const {
        const std::uint32_t* upper = _sums.data() + top * stride();
        const std::uint32_t* lower = _sums.data() + bottom * stride();
        return static_cast<int>(lower[right] - lower[left] - upper[right] + upper[left]);
    }

    int _left = 0;
    int _top = 0;
    int _width = 0;
    int _height = 0;
    std::vector<std::uint32_t> _sums;  ///< With a leading row and column of zeros.
};

/// Blob responses and descriptors are stated for grey levels from 0 to 1.
inline constexpr double kGreyUnit = 1.0 / 255;

}  // namespace quarnel::vision
