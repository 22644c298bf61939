#pragma once

#include <algorithm>
#include <iosfwd>
#include <string_view>

/// The region x0 <= x < x1, y0 <= y < y1. `T` is int or double.
template <class T>
struct tic_rectangle {
    /// All zero and not valid: the result that means "no region".
    constexpr tic_rectangle() = default;
    /// Valid, with the corners as given.
    constexpr tic_rectangle(T left, T top, T right, T bottom)
        : x0(left), y0(top), x1(right), y1(bottom), valid(true) {}

    /// Valid and normalised: x0 <= x1 and y0 <= y1 whichever corners are given.
    static constexpr tic_rectangle from_corners(T xa, T ya, T xb, T yb) {
        return {std::min(xa, xb), std::min(ya, yb), std::max(xa, xb), std::max(ya, yb)};
    }

    /// Not normalised: a negative size gives an inverted rectangle.
    static constexpr tic_rectangle from_size(T x, T y, T width, T height) {
        return {x, y, x + width, y + height};
    }

    /// Rectangles that only touch meet in a valid one without area. Ignores the inputs' `valid`.
    static constexpr tic_rectangle intersect(const tic_rectangle& a, const tic_rectangle& b) {
        if (a.x1 < b.x0 || b.x1 < a.x0 || a.y1 < b.y0 || b.y1 < a.y0) return {};
        return from_corners(std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1),
                            std::min(a.y1, b.y1));
    }

    /// As `intersect`, but not valid unless the two share some area.
    static constexpr tic_rectangle shared_area(const tic_rectangle& a, const tic_rectangle& b) {
        const tic_rectangle both(std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1),
                                 std::min(a.y1, b.y1));
        return both.x0 < both.x1 && both.y0 < both.y1 ? both : tic_rectangle();
    }

    constexpr T width() const { return x1 - x0; }
    constexpr T height() const { return y1 - y0; }
    /// An inverted rectangle does not count as empty.
    constexpr bool is_empty() const { return x1 == x0 || y1 == y0; }

    constexpr bool contains(T x, T y) const { return x >= x0 && x < x1 && y >= y0 && y < y1; }
    /// False for an inverted `other`.
    constexpr bool contains(const tic_rectangle& other) const {
        return x0 <= other.x0 && other.x0 <= other.x1 && other.x1 <= x1 && y0 <= other.y0 &&
               other.y0 <= other.y1 && other.y1 <= y1;
    }

    /// With `margin` more on every side.
    constexpr tic_rectangle grown(T margin) const {
        return {x0 - margin, y0 - margin, x1 + margin, y1 + margin};
    }

    bool operator==(const tic_rectangle&) const = default;

    T x0 = 0;
    T y0 = 0;
    T x1 = 0;
    T y1 = 0;
    bool valid = false;
};

/// Round outwards and inwards, by truncating towards zero with or without 0.9999 added.
tic_rectangle<int> tic_rectangle_outer(const tic_rectangle<double>& rect);
tic_rectangle<int> tic_rectangle_inner(const tic_rectangle<double>& rect);

tic_rectangle<double> tic_rectangle_to_double(const tic_rectangle<int>& rect);

/// The smallest rectangle that holds the corners of `rect` mapped by the 3 x 3 matrix `H`.
template <class Matrix>
tic_rectangle<double> tic_rectangle_bounding_box(const tic_rectangle<double>& rect,
                                                 const Matrix& H) {
    const auto extent = [&](int row) {
        const auto map = [&](double x, double y) {
            return (H(row, 0) * x + H(row, 1) * y + H(row, 2)) /
                   (H(2, 0) * x + H(2, 1) * y + H(2, 2));
        };
        return std::minmax({map(rect.x0, rect.y0), map(rect.x1, rect.y0), map(rect.x1, rect.y1),
                            map(rect.x0, rect.y1)});
    };
    const auto [left, right] = extent(0);
    const auto [top, bottom] = extent(1);
    return {left, top, right, bottom};
}

/// Reads "x,y,width,height"; a part without a number counts as 0. Not valid with fewer parts.
tic_rectangle<int> tic_rectangle_from_string(std::string_view text);

std::ostream& operator<<(std::ostream& stream, const tic_rectangle<int>& rect);
std::ostream& operator<<(std::ostream& stream, const tic_rectangle<double>& rect);
