/*
 * Thins squared gradient magnitudes to ridges one label per pixel, and links the ridges into
 * chains. Each stage reads the labels that the one before it left: suppression makes candidates
 * and minor peaks, bridging turns some minor peaks into candidates, hysteresis turns candidates
 * into edges, and following the edges uses them up. Pixels are addressed by one running index, y *
 * width + x, so a neighbour is a fixed offset away.
 */
#include "core/src/vision/features/edges/EdgeMap.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "core/src/image/matrix/Elements.h"
#include "core/src/vision/features/Gradients.h"

namespace quarnel::vision {
namespace {

constexpr double kShareBelowHighThreshold = 0.9;
// Both thresholds apply to squared magnitudes, so in terms of the gradient itself the ratio is
// about 0.63.
constexpr double kLowOverHighThreshold = 0.4;
/// Smoothing may leave this much of a flat region.
constexpr double kRounding = 1e-9;

struct Step {
    int x;
    int y;
};

/// Where a chain looks for its next pixel: next to it first, and then across a gap of one.
constexpr Step kSearchOrder[] = {{1, -1},  {0, -1},  {-1, -1}, {-1, 0}, {-1, 1}, {0, 1},
                                 {1, 1},   {1, 0},   {2, -1},  {2, -2}, {1, -2}, {0, -2},
                                 {-1, -2}, {-2, -2}, {-2, -1}, {-2, 0}, {-2, 1}, {-2, 2},
                                 {-1, 2},  {0, 2},   {1, 2},   {2, 2},  {2, 1},  {2, 0}};

}  // namespace

EdgeMap::EdgeMap(const Matrix<double>& gradientX, const Matrix<double>& gradientY,
                 std::vector<double>& magnitudes, std::vector<unsigned char>& labels)
    : _gradientX(gradientX),
      _gradientY(gradientY),
      _magnitudes(magnitudes),
      _labels(labels),
      _width(gradientX.getNumberOfColumns()),
      _height(gradientX.getNumberOfRows()),
      _neighbours{1, 1 - _width, -_width, -1 - _width, -1, _width - 1, _width, _width + 1} {
    // Pixels in the margin keep this label for good, which stops every search before it can leave
    // the region.
    _labels.assign(_width * _height, kNone);
    _magnitudes.resize(_labels.size());
    elements::forEach(gradientX, [&](unsigned int y, unsigned int x) {
        _magnitudes[y * _width + x] =
            gradientX(y, x) * gradientX(y, x) + gradientY(y, x) * gradientY(y, x);
    });
}

// Compares the pixel with the magnitudes interpolated on both sides along the gradient. For a
// gradient of (3, 1) the weight is 1 / 4, so one side is 0.75 of the left pixel plus 0.25 of the
// upper left one. The test is strict on that side only, so of two equal pixels across an edge the
// first is kept and not both. A zero magnitude must leave early, since the weight would be 0 / 0.
bool EdgeMap::peaksAcrossEdge(Index pixel, double gx, double gy) const {
    const double* here = &_magnitudes[pixel];
    if (*here == 0) return false;
    const bool isSteep = std::abs(gy) > std::abs(gx);
    const bool sameSigns = (gx > 0 && gy > 0) || (gx < 0 && gy < 0);
    // These lead up or left; the other side lies opposite.
    const Index side = isSteep ? -_width : -1;
    const Index diagonal = sameSigns ? -_width - 1 : (isSteep ? 1 - _width : _width - 1);
    const double weight = std::abs(isSteep ? gx : gy) / (std::abs(gx) + std::abs(gy));
    return *here > (1 - weight) * here[side] + weight * here[diagonal] &&
           *here >= (1 - weight) * here[-side] + weight * here[-diagonal];
}

bool EdgeMap::peaksInAnyDirection(Index pixel) const {
    const double* here = &_magnitudes[pixel];
    // The first four steps and their opposites cover all eight neighbours.
    return std::ranges::any_of(std::span(_neighbours).first(4), [&](Index step) {
        return *here > here[step] && *here > here[-step];
    });
}

void EdgeMap::suppressNonMaxima(double low, bool minorEdges) {
    forEachInner([&](Index pixel, Index x, Index y) {
        if (_magnitudes[pixel] < low) return;
        if (peaksAcrossEdge(pixel, _gradientX(y, x), _gradientY(y, x))) {
            _labels[pixel] = kCandidate;
        } else if (minorEdges && peaksInAnyDirection(pixel)) {
            _labels[pixel] = kMinor;
        }
    });
}

void EdgeMap::chooseThresholds(double& low, double& high) const {
    const double largest = std::ranges::max(_magnitudes);
    if (!(largest > kRounding) || std::min(_width, _height) <= 2 * kMargin) return;
    std::vector<double> inner;
    inner.reserve((_width - 2 * kMargin) * (_height - 2 * kMargin));
    forEachInner([&](Index pixel, Index, Index) { inner.push_back(_magnitudes[pixel]); });
    // An interior of 1000 pixels gives a share of 900, and so the rank 901.
    const double share = kShareBelowHighThreshold * inner.size();
    high = binnedQuantile(inner, largest, std::floor(share) + 1);
    // Where a tenth of the pixels are as strong as the strongest, all ridges count.
    if (high == largest) high = 0;
    low = kLowOverHighThreshold * high;
}

/// Searches depth first through minor peaks, using them up, and keeps the first path to a
/// candidate. `start` lies beside a candidate already, so its own neighbours do not count.
void EdgeMap::bridgeFrom(Index start) {
    struct Visit {
        Index pixel;
        std::size_t tried = 0;
    };
    std::vector<Visit> path{{start}};
    _labels[start] = kNone;
    while (!path.empty()) {
        Visit& last = path.back();
        if (last.tried == _neighbours.size()) {
            path.pop_back();
            continue;
        }
        // The reference to the last visit must not be used after push_back, which may move the
        // path.
        const Index next = last.pixel + _neighbours[last.tried++];
        if (_labels[next] == kCandidate && path.size() > 1) break;
        if (_labels[next] == kMinor) {
            _labels[next] = kNone;
            path.push_back({next});
        }
    }
    // If the search failed the path is empty, and the minor peaks it tried stay erased. A label of
    // its own keeps later searches from taking this bridge for a candidate to reach.
    for (const Visit& visit : path) _labels[visit.pixel] = kBridge;
}

void EdgeMap::bridgeMinorEdges() {
    forEachInner([&](Index pixel, Index, Index) {
        if (_labels[pixel] != kCandidate) return;
        for (Index step : _neighbours) {
            if (_labels[pixel + step] == kMinor) bridgeFrom(pixel + step);
        }
    });
    std::ranges::replace(_labels, kBridge, kCandidate);
}

// Grows edges from the candidates at or above the high threshold through neighbouring candidates
// above the low one. A pixel is relabelled as it is pushed, so none is pushed twice.
void EdgeMap::applyHysteresis(double low, double high) {
    std::vector<Index> open;
    const auto accept = [&](Index pixel) {
        _labels[pixel] = kEdge;
        open.push_back(pixel);
    };
    forEachInner([&](Index pixel, Index, Index) {
        if (_labels[pixel] == kCandidate && _magnitudes[pixel] >= high) accept(pixel);
    });
    while (!open.empty()) {
        const Index pixel = open.back();
        open.pop_back();
        for (Index step : _neighbours) {
            const Index next = pixel + step;
            if (_labels[next] == kCandidate && _magnitudes[next] > low) accept(next);
        }
    }
}

// Mirrors the search order by the signs of the direction, so that the opposite direction makes the
// walk prefer the other way along the edge. Each pixel found is erased, which ends the walk even
// on a closed loop. A step reaches two pixels at most, within the margin of three.
void EdgeMap::walk(std::vector<Index>& chain, Index from, double directionX, double directionY) {
    const Index across = directionX >= 0 ? 1 : -1;
    const Index down = directionY >= 0 ? _width : -_width;
    const auto reach = [&](const Step& step) { return from + step.x * across + step.y * down; };
    for (;;) {
        const Step* step = std::ranges::find_if(
            kSearchOrder, [&](const Step& s) { return _labels[reach(s)] == kEdge; });
        if (step == std::end(kSearchOrder)) return;
        from = reach(*step);
        _labels[from] = kNone;
        chain.push_back(from);
    }
}

// A chain holds its start, then one arm from it, then the other, so its points may jump back once
// in the middle. Chains that are too short are dropped, but their pixels are used up all the same.
EdgeMap::Chains EdgeMap::followEdges(const Point<int>& origin, unsigned int minimumLength) {
    Chains edges;
    std::vector<Index> chain;
    forEachInner([&](Index start, Index x, Index y) {
        if (_labels[start] != kEdge) return;
        _labels[start] = kNone;
        chain.assign(1, start);
        walk(chain, start, _gradientX(y, x), _gradientY(y, x));
        walk(chain, start, -_gradientX(y, x), -_gradientY(y, x));
        if (chain.size() < minimumLength) return;
        auto& points = edges.emplace_back();
        for (Index pixel : chain) {
            // With a width of 100 and an origin of (10, 20), pixel 1234 becomes (44, 32).
            points.emplace_back(origin.getX() + pixel % _width, origin.getY() + pixel / _width);
        }
    });
    return edges;
}

}  // namespace quarnel::vision
