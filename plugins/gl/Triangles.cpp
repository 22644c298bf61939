/*
 * Tests polygons for inward corners and cuts them into triangles by clipping ears: a corner goes
 * when the triangle with its neighbours holds no other corner. Both functions work on an
 * `Outline`, a copy of the corners closed into a ring. Only x and y decide the turns and areas; z
 * is carried along.
 */
#include "plugins/gl/Triangles.h"

#include <algorithm>
#include <vector>

namespace quarnel::plugins::gl {
namespace {

using Corner = Point<double>;

/// Twice the area of a triangle, positive where its corners run anticlockwise.
double getArea(const Corner& a, const Corner& b, const Corner& c) {
    return (b.getX() - a.getX()) * (c.getY() - a.getY()) -
           (b.getY() - a.getY()) * (c.getX() - a.getX());
}

/// The corners of a polygon, with the neighbours of each.
class Outline {
public:
    explicit Outline(const std::list<Corner>& polygon) : _corners(polygon.begin(), polygon.end()) {}

    std::size_t size() const { return _corners.size(); }
    // Adding the size first keeps the unsigned index from wrapping below 0.
    const Corner& before(std::size_t i) const { return _corners[(i + size() - 1) % size()]; }
    const Corner& at(std::size_t i) const { return _corners[i]; }
    const Corner& after(std::size_t i) const { return _corners[(i + 1) % size()]; }
    double getTurn(std::size_t i) const { return getArea(before(i), at(i), after(i)); }

    void runAnticlockwise() {
        double area = 0;
        // The triangles from the first corner sum to twice the signed area, even where corners
        // point inwards, since the parts outside cancel out.
        for (std::size_t i = 0; i < size(); ++i) area += getArea(at(0), at(i), after(i));
        if (area < 0) std::ranges::reverse(_corners);
    }

    /// Whether the triangle of a corner and its neighbours lies inside, with no other corner in it.
    bool canCutOff(std::size_t i) const {
        const Corner &a = before(i), &b = at(i), &c = after(i);
        // A turn of 0 is let through, so straight corners go too, as flat triangles. Corners that
        // coincide with one of the three do not block the cut.
        return getTurn(i) >= 0 && std::ranges::none_of(_corners, [&](const Corner& other) {
                   return !(other == a || other == b || other == c) && getArea(a, b, other) >= 0 &&
                          getArea(b, c, other) >= 0 && getArea(c, a, other) >= 0;
               });
    }
    void remove(std::size_t i) { _corners.erase(_corners.begin() + static_cast<long>(i)); }

private:
    std::vector<Corner> _corners;
};

}  // namespace

bool isConvex(const std::list<Corner>& polygon) {
    const Outline outline(polygon);
    bool turnsLeft = false;
    bool turnsRight = false;
    for (std::size_t i = 0; i < outline.size(); ++i) {
        turnsLeft |= outline.getTurn(i) > 0;
        turnsRight |= outline.getTurn(i) < 0;
    }
    // Straight corners turn to neither side, and fewer than three corners pass as convex.
    return !turnsLeft || !turnsRight;
}

std::list<Corner> cutIntoTriangles(const std::list<Corner>& polygon) {
    std::list<Corner> triangles;
    Outline left(polygon);
    left.runAnticlockwise();
    // A cut changes both neighbours, so the search restarts at 0. It ends with fewer than three
    // corners, or when none can be cut off.
    for (std::size_t i = 0; left.size() >= 3 && i < left.size();) {
        if (!left.canCutOff(i)) {
            ++i;
            continue;
        }
        triangles.insert(triangles.end(), {left.before(i), left.at(i), left.after(i)});
        left.remove(i);
        i = 0;
    }
    return triangles;
}

}  // namespace quarnel::plugins::gl
