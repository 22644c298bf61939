#pragma once

#include <algorithm>
#include <cstdint>

#include "quarnel/codecs/jpeg2000/TilePartHeader.h"

namespace quarnel::codecs::jpeg2000 {

/// For a value that is not negative.
constexpr std::int64_t ceilDivide(std::int64_t value, std::int64_t divisor) {
    return (value + divisor - 1) / divisor;
}

constexpr std::int64_t ceilShift(std::int64_t value, unsigned int bits) {
    return (value + (std::int64_t{1} << bits) - 1) >> bits;
}

constexpr bool isHighPassInX(TilePartHeader::SubBandEnum band) {
    return band & 1;
}
constexpr bool isHighPassInY(TilePartHeader::SubBandEnum band) {
    return band & 2;
}

/// A rectangle of samples; (x1, y1) lies just outside it. Wide enough that no arithmetic on a
/// header's 32-bit coordinates overflows.
struct Area {
    std::int64_t x0 = 0, y0 = 0, x1 = 0, y1 = 0;

    template <class T>
    static Area between(const Point<T>& upperLeft, const Point<T>& lowerRight) {
        return {upperLeft.getX(), upperLeft.getY(), lowerRight.getX(), lowerRight.getY()};
    }

    bool operator==(const Area&) const = default;
    bool empty() const { return x1 <= x0 || y1 <= y0; }
    std::int64_t width() const { return empty() ? 0 : x1 - x0; }
    std::int64_t height() const { return empty() ? 0 : y1 - y0; }
    std::uint64_t count() const { return static_cast<std::uint64_t>(width()) * height(); }
    Size size() const { return Size(width(), height()); }

    template <class T = unsigned int>
    Point<T> upperLeft() const {
        return Point<T>(x0, y0);
    }
    template <class T = unsigned int>
    Point<T> lowerRight() const {
        return Point<T>(x1, y1);
    }

    Area operator&(const Area& other) const {
        return {std::max(x0, other.x0), std::max(y0, other.y0), std::min(x1, other.x1),
                std::min(y1, other.y1)};
    }

    Area moved(std::int64_t dx, std::int64_t dy) const {
        return {x0 + dx, y0 + dy, x1 + dx, y1 + dy};
    }

    /// By so many samples on each side.
    Area grown(std::int64_t margin) const {
        return {x0 - margin, y0 - margin, x1 + margin, y1 + margin};
    }

    /// On the grid of a component with that separation.
    Area subsampled(const Point<unsigned int>& separation) const {
        const std::int64_t dx = separation.getX(), dy = separation.getY();
        return {ceilDivide(x0, dx), ceilDivide(y0, dy), ceilDivide(x1, dx), ceilDivide(y1, dy)};
    }

    /// After that many decompositions.
    Area reduced(unsigned int levels) const {
        return {ceilShift(x0, levels), ceilShift(y0, levels), ceilShift(x1, levels),
                ceilShift(y1, levels)};
    }

    /// The share of one subband in the next decomposition.
    Area subband(TilePartHeader::SubBandEnum band) const {
        return moved(-isHighPassInX(band), -isHighPassInY(band)).reduced(1);
    }

    /// The columns and rows of the cells that this touches, in a grid of 2^x by 2^y samples.
    Area cells(const Point<unsigned int>& exponents) const {
        if (empty()) return {};
        const unsigned int x = exponents.getX(), y = exponents.getY();
        return {x0 >> x, y0 >> y, ceilShift(x1, x), ceilShift(y1, y)};
    }

    /// One cell of such a grid.
    static Area cell(std::int64_t column, std::int64_t row, const Point<unsigned int>& exponents) {
        const unsigned int x = exponents.getX(), y = exponents.getY();
        return {column << x, row << y, (column + 1) << x, (row + 1) << y};
    }
};

/// The tile; or with a component, a level and a subband, that part of it.
template <class... Which>
Area areaOf(const TilePartHeader& tile, Which... which) {
    return Area::between(tile.getUpperLeftCoordinate(which...),
                         tile.getLowerRightCoordinate(which...));
}

/// The columns and rows that a level's precincts have in the grid that starts at (0, 0).
inline Area precinctCells(const TilePartHeader& tile, unsigned int component,
                          unsigned int resolution) {
    return areaOf(tile, component, resolution)
        .cells(tile.getPrecinctExponents(component, resolution));
}

/// On the reference grid.
inline Area imageArea(const MainHeader& main) {
    const Size grid = main.getReferenceGridSize();
    return Area::between(main.getOriginOffset(), {grid.getWidth(), grid.getHeight()});
}

/// The columns and rows of the tiles that a part of the image touches.
inline Area tileCells(const MainHeader& main, const Area& part) {
    const std::int64_t x = main.getTileOffset().getX(), y = main.getTileOffset().getY();
    const std::int64_t width = main.getTileSize().getWidth(),
                       height = main.getTileSize().getHeight();
    const Area area = part.moved(-x, -y);
    return {area.x0 / width, area.y0 / height, ceilDivide(area.x1, width),
            ceilDivide(area.y1, height)};
}

}  // namespace quarnel::codecs::jpeg2000
