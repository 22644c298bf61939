#include "quarnel/vision/LineDetector.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "libs/checks/Guarded.h"

namespace quarnel::vision {
namespace {

using Points = std::vector<Point<double>>;

/// `EdgeDetector` reaches over a gap of one pixel.
bool isStep(const Point<double>& from, const Point<double>& to) {
    return std::abs(to.getX() - from.getX()) <= 2 && std::abs(to.getY() - from.getY()) <= 2;
}

/// An edge that was entered in its middle runs to one end, jumps back and runs to the other. This
/// turns its first part round, so that it runs from end to end.
void undoJump(Points& points) {
    const auto isJump = std::not_fn(isStep);
    const auto jump = std::adjacent_find(points.begin(), points.end(), isJump);
    if (jump == points.end()) return;
    const auto rest = jump + 1;
    if (*rest != points.front() && isStep(points.front(), *rest) &&
        std::adjacent_find(rest, points.end(), isJump) == points.end()) {
        std::reverse(points.begin(), rest);
    }
}

/// A run of an edge's points, as a node of the tree of cuts.
struct Piece {
    std::size_t first;
    std::size_t last;
    double significance = 0;
    /// The index of its first half, which the second follows; 0 while it is whole.
    std::size_t halves = 0;
};

/// Sets the piece's own significance, and returns the inner point farthest from its chord.
std::size_t findMaximumDeviationPoint(Piece& piece, const Points& points, double minimumDeviation) {
    const Point<double>& start = points[piece.first];
    const double dx = points[piece.last].getX() - start.getX();
    const double dy = points[piece.last].getY() - start.getY();
    const double squaredLength = dx * dx + dy * dy;

    std::size_t farthest = piece.first + 1;
    if (!(squaredLength > 0)) return farthest;
    double deviation = 0;
    for (std::size_t i = piece.first + 1; i < piece.last; ++i) {
        const double area =
            (points[i].getX() - start.getX()) * dy - (points[i].getY() - start.getY()) * dx;
        if (const double squared = area * area / squaredLength; squared > deviation) {
            deviation = squared;
            farthest = i;
        }
    }
    piece.significance = squaredLength / std::max(minimumDeviation, deviation);
    return farthest;
}

/// Cuts the edge down to the shortest pieces. A straight edge makes the tree as deep as the edge
/// is long, which is why nothing here recurses.
std::vector<Piece> splitSegments(const Points& points, std::size_t minimumLength,
                                 double minimumDeviation) {
    std::vector<Piece> tree{{0, points.size() - 1}};
    for (std::size_t i = 0; i < tree.size(); ++i) {
        const std::size_t first = tree[i].first;
        const std::size_t last = tree[i].last;
        if (last - first <= minimumLength) continue;
        const std::size_t cut = findMaximumDeviationPoint(tree[i], points, minimumDeviation);
        tree[i].halves = tree.size();
        tree.insert(tree.end(), {{first, cut}, {cut, last}});
    }
    return tree;
}

/// Undoes the cuts that gave nothing more significant than the whole.
void prune(std::vector<Piece>& tree) {
    for (auto piece = tree.rbegin(); piece != tree.rend(); ++piece) {
        if (piece->halves == 0) continue;
        const double best =
            std::max(tree[piece->halves].significance, tree[piece->halves + 1].significance);
        if (piece->significance < best) {
            piece->significance = best;
        } else {
            piece->halves = 0;
        }
    }
}

void appendLeaves(std::list<LineDetector::LineStruct>& lines, const std::vector<Piece>& tree,
                  const Points& points) {
    for (std::vector<std::size_t> open{0}; !open.empty();) {
        const Piece& piece = tree[open.back()];
        open.pop_back();
        if (piece.halves == 0) {
            lines.push_back({points[piece.first], points[piece.last]});
        } else {
            open.insert(open.end(), {piece.halves + 1, piece.halves});
        }
    }
}

}  // namespace

LineDetector::~LineDetector() = default;

bool LineDetector::detect(std::list<LineStruct>& lines,
                          const std::list<std::list<Point<double>>>& edges,
                          unsigned int minimumLength, double minimumDeviation) const {
    lines.clear();
    return checks::guarded([&] {
        for (const auto& edge : edges) {
            if (edge.empty()) continue;
            Points points(edge.begin(), edge.end());
            undoJump(points);
            // A single step cannot be cut.
            auto tree = splitSegments(points, std::max(minimumLength, 1U), minimumDeviation);
            prune(tree);
            appendLeaves(lines, tree, points);
        }
        return edges.empty() || !lines.empty();
    });
}

}  // namespace quarnel::vision
