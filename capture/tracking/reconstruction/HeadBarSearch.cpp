#include "capture/tracking/reconstruction/HeadBarSearch.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <optional>
#include <vector>

#include "capture/data/DataManager.h"
#include "capture/project/EigenViews.h"
#include "capture/tracking/reconstruction/Geometry.h"

namespace Fenra {
namespace {

using TPixels = std::vector<TVector2>;

constexpr std::size_t kFewest = 6;  // Fewer do not tell where a camera is.
constexpr double kLeastShare = 0.75;
constexpr double kTolerance = 8;  // pixels, by which a camera that rolls changes the dots' layout

TPixels FindHeadBar(const VDataManager& project, SensorId sensor, FrameId frame) {
    TPixels pixels;
    for (const PointId point : project.GetHeadBarPointIds()) {
        VBlob_V3 blob;
        if (project.GetTrackedDetection(point, sensor, blob, frame)) {
            pixels.push_back(blob.GetCentreD());
        }
    }
    return pixels;
}

TPixels FindMarkers(const VDataManager& project, SensorId sensor, FrameId frame) {
    TPixels pixels;
    for (const VBlob_V3& blob : project.GetDetectionList(frame, sensor)) {
        if (blob.IsDetected()) pixels.push_back(blob.GetCentreD());
    }
    return pixels;
}

TVector2 Moved(const TVector2& pixel, const TVector2& shift) {
    return {pixel[0] + shift[0], pixel[1] + shift[1]};
}

/// The shift that lays most of the dots onto markers. Of several the smallest, since the dots of an
/// even head bar that is partly hidden also fit when they are moved on by one.
std::optional<TVector2> FindShift(const TPixels& dots, const TPixels& markers) {
    const auto countHits = [&](const TVector2& shift) {
        return std::ranges::count_if(dots, [&](const TVector2& dot) {
            const TVector2 place = Moved(dot, shift);
            return std::ranges::any_of(markers, [&](const TVector2& marker) {
                return SquaredDistance(place, marker) < kTolerance * kTolerance;
            });
        });
    };
    std::ptrdiff_t most = 0;
    TVector2 best{};
    for (const TVector2& dot : dots) {
        for (const TVector2& marker : markers) {
            const TVector2 shift{marker[0] - dot[0], marker[1] - dot[1]};
            const std::ptrdiff_t hits = countHits(shift);
            if (hits < most) continue;
            if (hits == most && SquaredDistance(shift, {}) >= SquaredDistance(best, {})) continue;
            most = hits;
            best = shift;
        }
    }
    const double fewest = std::max<double>(kFewest, kLeastShare * dots.size());
    return most >= fewest ? std::optional(best) : std::nullopt;
}

}  // namespace

void AimAtHeadBar(VDataManager& i_Project, SensorId i_Sensor, FrameId i_Previous, FrameId i_Frame) {
    const TPixels dots = FindHeadBar(i_Project, i_Sensor, i_Previous);
    VCameraPose pose;
    VRadialDistortion lens;
    TMatrix3 K;
    if (dots.size() < kFewest || !i_Project.GetCameraModel(i_Sensor, K) ||
        !i_Project.GetSensorCalibration(i_Sensor, lens) ||
        !i_Project.FindCameraPose(i_Sensor, GlobalStructureId, i_Frame, pose.R, pose.t)) {
        return;
    }
    const auto shift = FindShift(dots, FindMarkers(i_Project, i_Sensor, i_Frame));
    if (!shift) return;

    const auto rayOf = [&](const TVector2& pixel) -> Eigen::Vector3d {
        Eigen::Vector3d ideal(0, 0, 1);
        lens.Correct(pixel[0], pixel[1], ideal.x(), ideal.y());
        return AsEigen(K).inverse() * ideal;
    };
    const TVector2& dot = dots[dots.size() / 2];
    const auto turn = Eigen::Quaterniond::FromTwoVectors(rayOf(dot), rayOf(Moved(dot, *shift)));
    i_Project.SetCameraPose(i_Sensor, GlobalStructureId, i_Frame,
                            ToArray(turn.toRotationMatrix() * AsEigen(pose.R)), pose.t);
}

}  // namespace Fenra
