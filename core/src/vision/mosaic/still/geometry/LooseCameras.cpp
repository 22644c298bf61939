/*
 * Gives one camera of a cluster a new centre and the rotation that best fits the tie points it
 * shares with held cameras. The held cameras' pixels are undistorted and cast onto the ground
 * plane, and the places found there are paired with the moved camera's own undistorted pixels.
 * findRotation() turns these pairs into a rotation, which is joined with the old calibration and
 * the new centre. The result is then tested by its median reprojection error; the geometry passed
 * in stays unchanged.
 */
#include "core/src/vision/mosaic/still/geometry/LooseCameras.h"

#include <Eigen/LU>

#include "core/src/vision/mosaic/still/geometry/ClusterGraph.h"
#include "libs/multiview/camera_matrix.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "libs/multiview/tmv_radial_div_uu.h"
#include "libs/numerics/linear/SVD.h"
#include "libs/numerics/tnl_median.h"

namespace quarnel::vision::sim {
namespace {

/// Points of the ground, and where an image shows them.
struct Sightings {
    std::vector<tnl_vector_3> places;
    std::vector<tnl_vector_2> pixels;
};

/// The rotation that turns `places`, seen from `centre`, nearest to the rays of `pixels`.
tnl_matrix_3x3 findRotation(const Sightings& seen, const tnl_matrix_3x3& K,
                            const tnl_vector_3& centre) {
    const tnl_matrix_3x3 toRay = K.inverse();
    // The rotation nearest to this sum of outer products maximises the summed cosines between rays
    // and turned directions. As both are unit vectors, far places weigh no more than near ones.
    tnl_matrix_3x3 sum = tnl_matrix_3x3::Zero();
    for (std::size_t i = 0; i < seen.places.size(); ++i) {
        const tnl_vector_3 ray = (toRay * tmv_homogenize(seen.pixels[i])).normalized();
        sum += ray * (seen.places[i] - centre).normalized().transpose();
    }
    return NearestRotation(FixedSizeSVD<3, 3>(sum));
}

}  // namespace

LooseCameras::LooseCameras(const MosaicJob& job, const Cluster& cluster)
    : _frame(job.getFrame()), _pairs(getClusterPairs(cluster, job.results.acceptedPairs)) {}

std::optional<tnl_matrix_3x4> LooseCameras::moveCamera(const ClusterGeometry& geometry,
                                                       std::size_t place,
                                                       const tnl_vector_3& centre,
                                                       const std::vector<bool>& held,
                                                       double tolerance) const {
    const auto undistort = [&](int image, tnl_vector_2 pixel) {
        tmv_radial_div_uu lens;
        const double width = _frame.width, height = _frame.height;
        lens.set(width / 2, height / 2, geometry.radialCoefficients[image], width, height, width,
                 height);
        lens.undistort_point(pixel, pixel);
        return pixel;
    };
    Sightings seen;
    const auto addSightings = [&](int other, const std::vector<tnl_vector_2>& theirs,
                                  const std::vector<tnl_vector_2>& ours) {
        if (!held[other]) return;
        // From the ground to pixels, and back.
        tnl_matrix_4x4 system;
        // A point X of the plane has plane · X = 0, so the system maps it to its homogeneous pixel
        // followed by 0. That is why three columns of the inverse are enough to lead from pixel to
        // ground.
        system << geometry.cameras[other], geometry.plane.transpose();
        const tnl_matrix_4x4 toGround = system.inverse();
        for (std::size_t i = 0; i < ours.size(); ++i) {
            const tnl_vector_3 pixel = tmv_homogenize(undistort(other, theirs[i]));
            seen.places.push_back(tmv_dehomogenize(tnl_vector_4(toGround.leftCols<3>() * pixel)));
            seen.pixels.push_back(undistort(static_cast<int>(place), ours[i]));
        }
    };
    for (const MatchedPair& pair : _pairs) {
        if (pair.first == static_cast<int>(place)) {
            addSightings(pair.second, pair.secondPoints, pair.firstPoints);
        } else if (pair.second == static_cast<int>(place)) {
            addSightings(pair.first, pair.firstPoints, pair.secondPoints);
        }
    }
    if (seen.places.empty()) return {};

    tnl_matrix_3x3 K;
    tmv_camera pose;
    // The calibration is kept, while the old pose is dropped in favour of the new rotation and
    // centre.
    camera_matrix_decompose_KRt(geometry.cameras[place], K, pose, true);
    tnl_matrix_3x4 moved;
    moved << findRotation(seen, K, centre), tnl_vector_3::Zero();
    moved.col(3) = -moved.leftCols<3>() * centre;
    moved = K * moved;
    std::vector<double> errors;
    for (std::size_t i = 0; i < seen.places.size(); ++i) {
        errors.push_back((tmv_project(moved, seen.places[i]) - seen.pixels[i]).norm());
    }
    // Written as a negation so that a median that is not a number is refused too. With a tolerance
    // of 0.01 and a frame 4000 wide, the median must stay below 40 pixels.
    if (!(tnl_median(std::move(errors)) < tolerance * _frame.width)) return {};
    return moved;
}

}  // namespace quarnel::vision::sim
