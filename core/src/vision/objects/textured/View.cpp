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
    return std::lerp(std::lerp(row[x], row[after], u - x), std::lerp(next[x], next[after], u - x),
                     v - y);
}

void approach(std::vector<double>& remembered, const std::vector<double>& view, double share) {
    for (std::size_t i = 0; i < remembered.size(); ++i) {
        remembered[i] = std::lerp(remembered[i], view[i], share);
    }
}

void normalise(std::vector<double>& view) {
    const double square = std::inner_product(view.begin(), view.end(), view.begin(), 0.0);
    if (square == 0) return;
    for (double& value : view) value /= std::sqrt(square);
}

}  // namespace

std::vector<double> viewOf(const Image& frame, const Placement& placement, const Size& size,
                           int side) {
    std::vector<double> view;
    std::vector<double> weights;
    const Vector centre = placement({});
    const Vector across = placement({size.getWidth() * 1.0, 0}) - centre;
    const Vector down = placement({0, size.getHeight() * 1.0}) - centre;
    double sum = 0;
    double total = 0;
    for (int row = 0; row < side; ++row) {
        for (int column = 0; column < side; ++column) {
            const double x = (column + 0.5) / side - 0.5;
            const double y = (row + 0.5) / side - 0.5;
            view.push_back(greyAt(frame, centre + across * x + down * y));
            weights.push_back((1 - 4 * x * x) * (1 - 4 * y * y));
            sum += view.back() * weights.back();
            total += weights.back();
        }
    }
    for (std::size_t i = 0; i < view.size(); ++i) {
        view[i] = (view[i] - sum / total) * std::sqrt(weights[i]);
    }
    normalise(view);
    return view;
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
