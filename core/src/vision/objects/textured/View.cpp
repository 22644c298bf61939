#include "core/src/vision/objects/textured/View.h"

#include <algorithm>
#include <array>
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

/// For each pixel of a patch: 1 in its middle, and nearly 0 at its edge.
constexpr auto kWeights = [] {
    const auto centrality = [](int place) {
        const int offset = place - kPatchSide / 2;
        return 1 - 4.0 * offset * offset / (kPatchSide * kPatchSide);
    };
    std::array<double, kPatchSide * kPatchSide> weights{};
    for (int i = 0; i < kPatchSide * kPatchSide; ++i) {
        weights[i] = centrality(i % kPatchSide) * centrality(i / kPatchSide);
    }
    return weights;
}();

/// Of a patch, the middle of which counts most. The dot product of two views is their likeness, up
/// to 1, whatever the light.
std::vector<double> viewOf(const Image& frame, const Vector& centre, double angle) {
    const Placement turn{{}, angle};
    const Vector along = turn({1, 0});
    const Vector across = turn({0, 1});
    std::vector<double> view(kWeights.size());
    double sum = 0;
    double total = 0;
    for (int i = 0; i < kPatchSide * kPatchSide; ++i) {
        const int x = i % kPatchSide - kPatchSide / 2;
        const int y = i / kPatchSide - kPatchSide / 2;
        view[i] = greyAt(frame, centre + (along * x + across * y));
        sum += view[i] * kWeights[i];
        total += kWeights[i];
    }
    double square = 0;
    for (std::size_t i = 0; i < view.size(); ++i) {
        view[i] = (view[i] - sum / total) * std::sqrt(kWeights[i]);
        square += view[i] * view[i];
    }
    if (square > 0) {
        for (const double length = std::sqrt(square); double& value : view) value /= length;
    }
    return view;
}

}  // namespace

void describe(Feature& corner, const Image& frame, double angle) {
    corner.setDescriptor(viewOf(frame, corner.getPosition(), angle));
}

double settle(Feature& corner, const std::vector<double>& remembered, const Image& frame,
              double angle) {
    const auto likeness = [&](const Vector& shift) {
        const std::vector<double> view = viewOf(frame, corner.getPosition() + shift, angle);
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
    if (difference < kClearView) {
        for (std::size_t i = 0; i < look.size(); ++i) {
            look[i] = std::lerp(look[i], corner.getDescriptor()[i], kRenewal);
        }
    }
    corner.setDescriptor(std::move(look));
    return difference;
}

}  // namespace quarnel::vision::objects
