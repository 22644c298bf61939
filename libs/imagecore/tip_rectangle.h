#pragma once

#include <iosfwd>

/// The columns x0 <= x < x1 of the rows y0 <= y < y1.
struct tip_rectangle {
    tip_rectangle() = default;
    tip_rectangle(int left, int top, int right, int bottom)
        : x0(left), x1(right), y0(top), y1(bottom) {}

    int width() const { return x1 - x0; }
    int height() const { return y1 - y0; }
    /// An inverted rectangle does not count as empty.
    bool is_empty() const { return x1 == x0 || y1 == y0; }

    bool contains(int x, int y) const { return x >= x0 && x < x1 && y >= y0 && y < y1; }
    bool contains(const tip_rectangle& other) const {
        return contains(other.x0, other.y0) && contains(other.x1 - 1, other.y1 - 1);
    }

    /// All zero where the two share no pixel.
    static tip_rectangle intersection(const tip_rectangle& a, const tip_rectangle& b);

    bool operator==(const tip_rectangle&) const = default;

    int x0 = 0;
    int x1 = 0;
    int y0 = 0;
    int y1 = 0;
};

std::ostream& operator<<(std::ostream& stream, const tip_rectangle& rect);
