/*
 * Measures, orients, tests and clips planar polygons and builds convex hulls, relying on the sign
 * or size of one cross product, Turn. Clip orients a copy of the window counter-clockwise and cuts
 * the subject by one window edge after another through PartLeftOf, so each cut works on what the
 * last one left. ConvexHull sorts its points and runs AppendChain forwards and then backwards over
 * them.
 */
#include "libs/multiview/geometry/PolygonUtils.h"

#include <algorithm>
#include <cmath>
#include <ranges>

namespace PolygonUtils {
namespace {

const tnl_vector_2& Vertex(tmv_points_2d polygon, std::size_t i) {
    return polygon[i % polygon.size()];
}

/// Positive when `c` lies to the left of the line from `a` to `b`.
double Turn(const tnl_vector_2& a, const tnl_vector_2& b, const tnl_vector_2& c) {
    return Cross2(b - a, c - a);
}

/// True when `test` gives one answer for every vertex's index.
bool SameEverywhere(tmv_points_2d polygon, const auto& test) {
    // An empty polygon passes without test(0) being run, which is why IsConvex accepts it and
    // Contains checks for it first.
    return std::ranges::all_of(std::views::iota(std::size_t{0}, polygon.size()),
                               [&](std::size_t i) { return test(i) == test(0); });
}

/// One step of Sutherland and Hodgman's algorithm.
Polygon PartLeftOf(const tnl_vector_2& a, const tnl_vector_2& b, tmv_points_2d subject) {
    Polygon part;
    for (std::size_t i = 0; i < subject.size(); ++i) {
        const tnl_vector_2& start = Vertex(subject, i + subject.size() - 1);
        const tnl_vector_2& end = subject[i];
        const double startSide = Turn(a, b, start), endSide = Turn(a, b, end);
        // One side is positive and the other is not, so the divisor below cannot be zero: sides 3
        // and -1 give 0.75 of the way. A vertex on the line itself is not kept as an end, but a
        // crossing into or out of the kept side puts it back, with a fraction of 0 or 1.
        if ((startSide > 0) != (endSide > 0)) {
            // Unlike the lines' intersection, this stays on an edge that all but lies along a-b.
            const double along = startSide / (startSide - endSide);
            part.emplace_back(std::lerp(start.x(), end.x(), along),
                              std::lerp(start.y(), end.y(), along));
        }
        if (endSide > 0) part.push_back(end);
    }
    return part;
}

/// Appends one half of Andrew's monotone chain, without its last point, which starts the other.
void AppendChain(const auto& sortedPoints, Polygon& hull) {
    const std::size_t start = hull.size();
    for (const tnl_vector_2& point : sortedPoints) {
        // Counting from start keeps the second chain from removing points of the first. A point in
        // line with its neighbours is popped too, as it makes no left turn.
        while (hull.size() >= start + 2 && !IsLeftTurn(hull.end()[-2], hull.back(), point)) {
            hull.pop_back();
        }
        hull.push_back(point);
    }
    hull.pop_back();
}

}  // namespace

// Sums a fan of triangles from the first vertex, so fewer than three vertices give 0. The unit
// square has two triangles with a Turn of 1 each, and so an area of 1.
double SignedArea(tmv_points_2d polygon) {
    double twice = 0;
    for (std::size_t i = 2; i < polygon.size(); ++i) {
        twice += Turn(polygon[0], polygon[i - 1], polygon[i]);
    }
    return twice / 2;
}

double Area(tmv_points_2d polygon) {
    return std::abs(SignedArea(polygon));
}

bool IsCounterClockwise(tmv_points_2d polygon) {
    return SignedArea(polygon) > 0;
}

bool IsClockwise(tmv_points_2d polygon) {
    return !IsCounterClockwise(polygon);
}

double MakeCounterClockwise(Polygon& polygon) {
    const double area = SignedArea(polygon);
    if (!(area > 0)) std::ranges::reverse(polygon);
    return area;
}

double MakeClockwise(Polygon& polygon) {
    const double area = SignedArea(polygon);
    if (area > 0) std::ranges::reverse(polygon);
    return area;
}

bool IsCounterClockwiseAtCorner(tmv_points_2d polygon) {
    for (std::size_t i = 0; i < polygon.size(); ++i) {
        const auto &a = polygon[i], &b = Vertex(polygon, i + 1), &c = Vertex(polygon, i + 2);
        if (a != b && b != c && a != c) return IsLeftTurn(a, b, c);
    }
    return false;
}

bool IsClockwiseAtCorner(tmv_points_2d polygon) {
    return !IsCounterClockwiseAtCorner(polygon);
}

bool IsConvex(tmv_points_2d polygon) {
    return SameEverywhere(polygon, [&](std::size_t i) {
        return IsLeftTurn(polygon[i], Vertex(polygon, i + 1), Vertex(polygon, i + 2));
    });
}

bool Contains(tmv_points_2d polygon, const tnl_vector_2& p) {
    return !polygon.empty() && SameEverywhere(polygon, [&](std::size_t i) {
        return IsLeftTurn(polygon[i], Vertex(polygon, i + 1), p);
    });
}

bool Clip(tmv_points_2d clipPolygon, tmv_points_2d subject, Polygon& result) {
    Polygon window(clipPolygon.begin(), clipPolygon.end());
    Polygon inside(subject.begin(), subject.end());
    // A window without area holds nothing, even when it has no edge to say so.
    if (MakeCounterClockwise(window) == 0) inside.clear();
    for (std::size_t i = 0; i < window.size(); ++i) {
        const tnl_vector_2& next = Vertex(window, i + 1);
        // A repeated vertex spans no line: Turn would be 0 for every point, and PartLeftOf would
        // drop them all.
        if (window[i] != next) inside = PartLeftOf(window[i], next, inside);
    }
    result = std::move(inside);
    return !result.empty();
}

bool ClipRectangle(double x, double y, double w, double h, tmv_points_2d clipPolygon,
                   Polygon& result) {
    return Clip(clipPolygon, RectangleCorners(x, y, w, h), result);
}

std::array<tnl_vector_2, 4> RectangleCorners(double x, double y, double w, double h) {
    return {{{x, y}, {x + w, y}, {x + w, y + h}, {x, y + h}}};
}

void ConvexHull(tmv_points_2d points, Polygon& hull) {
    Polygon sorted(points.begin(), points.end());
    // NaN has no place in the order of LexicographicLess, and sorting with it would be undefined.
    std::erase_if(sorted, [](const tnl_vector_2& p) { return p.hasNaN(); });
    std::ranges::sort(sorted, LexicographicLess);
    sorted.erase(std::unique(sorted.begin(), sorted.end()), sorted.end());
    // AppendChain drops the last point it adds, so a lone point would vanish from the hull.
    if (sorted.size() < 2) {
        hull = sorted;
        return;
    }
    hull.clear();
    AppendChain(sorted, hull);
    AppendChain(std::views::reverse(sorted), hull);
}

double Cross2(const tnl_vector_2& a, const tnl_vector_2& b) {
    return a.x() * b.y() - a.y() * b.x();
}

tnl_vector_3 Cross3(const tnl_vector_3& a, const tnl_vector_3& b) {
    return tnl_cross_matrix(a) * b;
}

bool IsLeftTurn(const tnl_vector_2& a, const tnl_vector_2& b, const tnl_vector_2& c) {
    return Turn(a, b, c) > 0;
}

bool IsRightTurn(const tnl_vector_2& a, const tnl_vector_2& b, const tnl_vector_2& c) {
    return !(Turn(a, b, c) >= 0);
}

tnl_vector_2 LineIntersection(const tnl_vector_2& a, const tnl_vector_2& b, const tnl_vector_2& c,
                              const tnl_vector_2& d) {
    // Crossing with d - c leaves only the fraction of the way from a to b. For a = (0, 0), b = (2,
    // 0), c = (1, -1) and d = (1, 1) it is 2 / 4, giving (1, 0).
    return a + Cross2(c - a, d - c) / Cross2(b - a, d - c) * (b - a);
}

bool LexicographicLess(const tnl_vector_2& p, const tnl_vector_2& q) {
    return p.x() < q.x() || (p.x() == q.x() && p.y() < q.y());
}

}  // namespace PolygonUtils
