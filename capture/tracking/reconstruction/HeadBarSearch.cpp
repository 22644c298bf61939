#include "capture/tracking/reconstruction/HeadBarSearch.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <limits>
#include <numbers>
#include <optional>
#include <vector>

#include "capture/data/DataManager.h"
#include "capture/project/EigenViews.h"
#include "capture/tracking/reconstruction/Geometry.h"

namespace Fenra {
namespace {

using TPixels = std::vector<Eigen::Vector2d>;

constexpr std::size_t kFewest = 6;  // Fewer do not tell where a camera is.
constexpr double kLeastShare = 0.75;
constexpr double kTolerance = 8;  // pixels, by which a camera that moves changes the dots' layout
constexpr double kRollStep = 1.5 * std::numbers::pi / 180;
constexpr int kRollSteps = 20;  // to either side

TPixels FindHeadBar(const VDataManager& project, SensorId sensor, FrameId frame) {
    TPixels pixels;
    for (const PointId point : project.GetHeadBarPointIds()) {
        VBlob_V3 blob;
        if (project.GetTrackedDetection(point, sensor, blob, frame)) {
            pixels.push_back(AsEigen(blob.GetCentreD()));
        }
    }
    return pixels;
}

TPixels FindMarkers(const VDataManager& project, SensorId sensor, FrameId frame) {
    TPixels pixels;
    for (const VBlob_V3& blob : project.GetDetectionList(frame, sensor)) {
        if (blob.IsDetected()) pixels.push_back(AsEigen(blob.GetCentreD()));
    }
    return pixels;
}

/// The marker there, or null.
const Eigen::Vector2d* FindMarker(const TPixels& markers, const Eigen::Vector2d& place) {
    const auto isThere = [&](const Eigen::Vector2d& marker) {
        return (marker - place).squaredNorm() < kTolerance * kTolerance;
    };
    const auto found = std::ranges::find_if(markers, isThere);
    return found != markers.end() ? &*found : nullptr;
}

/// Where the picture shows the dots after the roll and the shift that lay most of them onto
/// markers. Of several the smallest move, since the dots of an even head bar that is partly hidden
/// also fit when they are moved on by one.
std::optional<TPixels> FindMovedDots(const TPixels& dots, const TPixels& markers) {
    double fewestMisses = dots.size() - std::max<double>(kFewest, kLeastShare * dots.size());
    double smallestMove = std::numeric_limits<double>::infinity();
    std::optional<TPixels> best;
    TPixels places(dots.size());
    const auto tryMove = [&](const Eigen::Rotation2Dd& roll, const Eigen::Vector2d& shift) {
        double misses = 0, move = 0;
        for (std::size_t i = 0; i < dots.size(); ++i) {
            places[i] = roll * dots[i] + shift;
            misses += !FindMarker(markers, places[i]);
            if (misses > fewestMisses) return;
            move += (places[i] - dots[i]).norm();
        }
        if (misses == fewestMisses && move >= smallestMove) return;
        fewestMisses = misses;
        smallestMove = move;
        best = places;
    };
    for (int i = 0; i <= 2 * kRollSteps; ++i) {  // from none outwards, which is fastest
        const Eigen::Rotation2Dd roll((i % 2 ? i + 1 : -i) / 2 * kRollStep);
        for (const Eigen::Vector2d& dot : dots) {
            for (const Eigen::Vector2d& marker : markers) tryMove(roll, marker - roll * dot);
        }
    }
    return best;
}

}  // namespace

void AimAtHeadBar(VDataManager& i_Project, SensorId i_Sensor, FrameId i_Previous, FrameId i_Frame) {
    const TPixels dots = FindHeadBar(i_Project, i_Sensor, i_Previous);
    const TPixels markers = FindMarkers(i_Project, i_Sensor, i_Frame);
    VCameraPose pose;
    VRadialDistortion lens;
    TMatrix3 K;
    if (dots.size() < kFewest || !i_Project.GetCameraModel(i_Sensor, K) ||
        !i_Project.GetSensorCalibration(i_Sensor, lens) ||
        !i_Project.FindCameraPose(i_Sensor, GlobalStructureId, i_Frame, pose.R, pose.t)) {
        return;
    }
    const auto places = FindMovedDots(dots, markers);
    if (!places) return;

    const auto rayOf = [&](const Eigen::Vector2d& pixel) -> Eigen::Vector3d {
        Eigen::Vector3d ideal(0, 0, 1);
        lens.Correct(pixel.x(), pixel.y(), ideal.x(), ideal.y());
        return (AsEigen(K).inverse() * ideal).normalized();
    };
    Eigen::Matrix3Xd before(3, 0), after(3, 0);
    const auto add = [](Eigen::Matrix3Xd& rays, const Eigen::Vector3d& ray) {
        rays.conservativeResize(3, rays.cols() + 2);
        rays.rightCols<2>() << ray, -ray;  // Both ways, so that their mean is the camera's centre.
    };
    for (std::size_t i = 0; i < dots.size(); ++i) {
        const Eigen::Vector2d* marker = FindMarker(markers, (*places)[i]);
        if (!marker) continue;
        add(before, rayOf(dots[i]));
        add(after, rayOf(*marker));
    }
    const Eigen::Matrix4d turn = Eigen::umeyama(before, after, /*with_scaling=*/false);
    i_Project.SetCameraPose(i_Sensor, GlobalStructureId, i_Frame,
                            ToArray(turn.topLeftCorner<3, 3>() * AsEigen(pose.R)), pose.t);
}

}  // namespace Fenra
