#include "core/src/vision/objects/textured/View.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/src/image/Planes.h"

namespace quarnel::vision::objects {
namespace {

/// Of a corner's patch, in pixels.
constexpr int kPatchSide = 9;
/// Of the likeness over a pixel to each side, below which it has no clear peak.
constexpr double kLeastCurvature = 0.05;
/// Views that differ by more may show what hides the corner.
constexpr double kClearView = 0.5;
constexpr double kRenewal = 0.05;
/// Of a region: less of it in the frame does not tell whether it is the same.
constexpr double kLeastSeen = 0.5;
/// In squared grey levels: what varies less shows nothing.
constexpr double kPlain = 1e-6;

double between(double first, double second, double share) {
    return first + (second - first) * share;
}

/// Outside the frame its border goes on.
double greyAt(const Image& frame, const Vector& position) {
    const int right = frame.getWidth() - 1;
    const int top = frame.getHeight() - 1;
    const double u = std::clamp<double>(position.getX(), 0, right);
    const double v = std::clamp<double>(position.getY(), 0, top);
    const int x = truncateTo<int>(u);
    const int y = truncateTo<int>(v);
    const unsigned char* row = planes::row(frame, y);
    const unsigned char* next = planes::row(frame, std::min(y + 1, top));
    const int after = std::min(x + 1, right);
    return between(between(row[x], row[after], u - x), between(next[x], next[after], u - x), v - y);
}

void approach(std::vector<double>& remembered, const std::vector<double>& view, double share) {
    for (std::size_t i = 0; i < remembered.size(); ++i) {
        remembered[i] = std::lerp(remembered[i], view[i], share);
    }
}

void normalise(std::vector<double>& view) {
    const double length =
        std::sqrt(std::inner_product(view.begin(), view.end(), view.begin(), 0.0));
    if (length == 0) return;
    for (double& value : view) value /= length;
}

/// Shows it the middles of `side` x `side` cells of a region, row by row, and their weights.
template <typename Visit>
void visitSamples(const Placement& placement, const Size& size, int side, const Visit& visit) {
    const Vector centre = placement({});
    const Vector across = placement({size.getWidth() * 1.0, 0}) - centre;
    const Vector down = placement({0, size.getHeight() * 1.0}) - centre;
    const auto offsetOf = [&](int index) { return (index + 0.5) / side - 0.5; };
    const auto weightOf = [&](int index) { return 1 - 4 * offsetOf(index) * offsetOf(index); };
    for (int row = 0; row < side; ++row) {
        const Vector start = centre + down * offsetOf(row);
        for (int column = 0; column < side; ++column) {
            visit(start + across * offsetOf(column), weightOf(row) * weightOf(column));
        }
    }
}

}  // namespace

std::vector<double> viewOf(const Image& frame, const Placement& placement, const Size& size,
                           int side) {
    std::vector<double> view;
    view.reserve(static_cast<std::size_t>(side) * side);
    std::vector<double> weights;
    weights.reserve(view.capacity());
    double sum = 0;
    double total = 0;
    visitSamples(placement, size, side, [&](const Vector& position, double weight) {
        view.push_back(greyAt(frame, position));
        weights.push_back(weight);
        sum += view.back() * weight;
        total += weight;
    });
    for (std::size_t i = 0; i < view.size(); ++i) {
        view[i] = (view[i] - sum / total) * std::sqrt(weights[i]);
    }
    normalise(view);
    return view;
}

double likenessTo(const std::vector<double>& remembered, const Image& frame,
                  const Placement& placement, const Size& size, int side) {
    // Up to the middles of the outermost pixels.
    const Rectangle bounds(0, 0, Size(frame.getWidth() - 1, frame.getHeight() - 1));
    double total = 0, seen = 0;
    double now = 0, before = 0, nowNow = 0, beforeBefore = 0, both = 0;
    auto memory = remembered.begin();
    visitSamples(placement, size, side, [&](const Vector& position, double weight) {
        const double root = std::sqrt(weight);
        const double then = *memory++;
        total += weight;
        if (!bounds.contains(position)) return;
        const double grey = greyAt(frame, position) * root;
        seen += weight;
        now += grey * root;
        before += then * root;
        nowNow += grey * grey;
        beforeBefore += then * then;
        both += grey * then;
    });
    if (seen < kLeastSeen * total) return 0;
    const double variance = (nowNow - now * now / seen) * (beforeBefore - before * before / seen);
    return variance > kPlain ? (both - now * before / seen) / std::sqrt(variance) : 0;
}

void renew(std::vector<double>& remembered, const std::vector<double>& view, double share) {
    approach(remembered, view, share);
    normalise(remembered);
}

void describe(Feature& corner, const Image& frame, double angle) {
    corner.setDescriptor(
        viewOf(frame, {corner.getPosition(), angle}, Size(kPatchSide, kPatchSide), kPatchSide));
}

double settle(Feature& corner, const std::vector<double>& remembered, const Image& frame,
              double angle) {
    const auto likeness = [&](const Vector& shift) {
        const std::vector<double> view = viewOf(frame, {corner.getPosition() + shift, angle},
                                                Size(kPatchSide, kPatchSide), kPatchSide);
        return std::inner_product(view.begin(), view.end(), remembered.begin(), 0.0);
    };
    const double middle = likeness({});
    const auto peakAlong = [&](const Vector& step) {
        const double before = likeness(step * -1);
        const double after = likeness(step);
        const double curvature = before - 2 * middle + after;
        if (curvature > -kLeastCurvature) return Vector();
        return step * std::clamp((before - after) / (2 * curvature), -1.0, 1.0);
    };
    corner.setPosition(corner.getPosition() + peakAlong({1, 0}) + peakAlong({0, 1}));
    describe(corner, frame, angle);

    Feature memory;
    memory.setDescriptor(remembered);
    const double difference = memory.getDescriptorDistance(corner);
    std::vector<double> look = remembered;
    if (difference < kClearView) approach(look, corner.getDescriptor(), kRenewal);
    corner.setDescriptor(std::move(look));
    return difference;
}

}  // namespace quarnel::vision::objects
