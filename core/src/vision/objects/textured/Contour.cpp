#include "core/src/vision/objects/textured/Contour.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numbers>

namespace quarnel::vision::objects {
namespace {

constexpr int kSectors = 48;
/// In square pixels.
constexpr double kMinimumArea = 2.5;

/// For each sector around `centre` that has edge points, the offset of the farthest.
std::vector<Vector> outermostPoints(const Edges& edges, const Vector& centre,
                                    const Vector& motion) {
    const bool isMoving = motion.getX() != 0 && motion.getY() != 0;
    std::array<Vector, kSectors + 1> farthest;
    for (const auto& edge : edges) {
        bool isSampled = false;
        for (const Vector& point : edge) {
            isSampled = !isSampled;
            if (!isSampled) continue;
            Vector offset = point - centre;
            if (isMoving && offset.dot(motion) < 0) offset = offset + motion;
            const double turn = std::atan2(offset.getY(), offset.getX()) / (2 * std::numbers::pi);
            Vector& best = farthest[truncateTo<int>(std::ceil((turn + 0.5) * kSectors))];
            if (offset.dot(offset) > best.dot(best)) best = offset;
        }
    }
    std::vector<Vector> outline(farthest.begin(), farthest.end());
    std::erase(outline, Vector());
    return outline;
}

/// Drops the very farthest points, and those of the nearest that make inward spikes.
std::vector<Vector> withoutOutliers(const std::vector<Vector>& outline) {
    const std::size_t count = outline.size();
    std::vector<double> radii;  // Squared.
    for (const Vector& point : outline) radii.push_back(point.dot(point));
    std::ranges::sort(radii);
    const double lower = count > 15 ? radii[count / 8] : 0;
    const double upper = count > 40 ? radii[count / 40 * 39] : std::numeric_limits<double>::max();

    std::vector<Vector> kept;
    for (std::size_t i = 0; i < count; ++i) {
        const Vector& point = outline[i];
        const Vector& previous = kept.empty() ? outline.back() : kept.back();
        const Vector& next = i + 1 < count ? outline[i + 1] : kept.empty() ? point : kept.front();
        const bool isSpike = point.dot(point) < lower && (previous - point).dot(next - point) > 0;
        if (!isSpike && point.dot(point) <= upper) kept.push_back(point);
    }
    return kept;
}

}  // namespace

std::optional<Contour> getContour(const Edges& edges, const Rectangle& region,
                                  const Vector& motion) {
    const Vector centre = centreOf(region);
    const std::vector<Vector> outline = withoutOutliers(outermostPoints(edges, centre, motion));

    Contour contour;
    double twiceArea = 0;
    Vector moment;
    for (std::size_t i = 0; i < outline.size(); ++i) {
        const Vector& next = outline[(i + 1) % outline.size()];
        const double cross = outline[i].cross(next).getZ();
        twiceArea += cross;
        moment = moment + (outline[i] + next) * cross;
        contour.points.push_back(centre + outline[i]);
    }
    if (std::abs(twiceArea) < 2 * kMinimumArea) return std::nullopt;

    contour.points.push_back(contour.points.front());
    contour.area = std::abs(twiceArea / 2) / areaOf(region);
    contour.centroid = centre + moment * (1 / (3 * twiceArea));
    return contour;
}

bool Contour::contains(const Vector& point) const {
    bool isInside = false;
    for (std::size_t i = 1; i < points.size(); ++i) {
        const Vector& a = points[i - 1];
        const Vector& b = points[i];
        const bool spansRow = (a.getY() <= point.getY()) != (b.getY() <= point.getY());
        if (!spansRow || point.getX() > std::max(a.getX(), b.getX())) continue;
        const double side = (b - a).cross(point - a).getZ();
        if (side == 0) return true;
        if ((side > 0) == (a.getY() <= b.getY())) isInside = !isInside;
    }
    return isInside;
}

bool Contour::contains(const Feature& feature, double fraction) const {
    const double reach = std::clamp(fraction - 0.5, 0.0, 0.5);
    const Vector centre = feature.getPosition();
    if (reach == 0) return contains(centre);
    const Vector across(feature.getWidth() * reach, 0);
    const Vector down(0, feature.getHeight() * reach);
    return contains(centre - across) && contains(centre - down) && contains(centre + across) &&
           contains(centre + down);
}

std::list<Feature> Contour::filter(std::list<Feature> features, double fraction) const {
    features.remove_if([&](const Feature& feature) {
        return feature.isTracked() && !contains(feature, fraction);
    });
    return features;
}

}  // namespace quarnel::vision::objects
