// Adjusts a noisy four-camera rig to within 1e-6 of its least cost, set-up included, against Ceres
// on one thread with automatic derivatives and the dense Schur solver.

#include <ceres/ceres.h>
#include <ceres/rotation.h>

#include <stdexcept>

#include "benchmarks/bundle/StopAtCost.h"
#include "benchmarks/support/Bench.h"
#include "libs/bundle/tbl_rotation.h"
#include "tests/support/numerics/RigScene.h"

extern "C" void openblas_set_num_threads(int count);

namespace {

using quarnel::test::RigAdjustment;
using quarnel::test::RigScene;

// The reprojection error in pixels, with the principal point taken off the observation instead of
// added to the projection. With x = (1, 2, 10), a tenth of the focal length is compared with the
// first coordinate of that difference.
struct PinholeResidual {
    template <class T>
    bool operator()(const T* pose, const T* point, T* residual) const {
        const T relative[3] = {point[0] - pose[3], point[1] - pose[4], point[2] - pose[5]};
        T x[3];
        ceres::AngleAxisRotatePoint(pose, relative, x);
        for (int axis = 0; axis < 2; ++axis) {
            residual[axis] =
                RigScene::kFocalLength * x[axis] / x[2] - (seen[axis] - RigScene::kPrincipalPoint);
        }
        return true;
    }

    tnl_vector_2 seen;
};

// A target of 0 is used to find the least cost: the loop then goes on until `iterate` returns
// true, unless the cost itself gets to 0.
double adjust(const RigScene& rig, double target) {
    RigAdjustment adjustment(rig);
    while (!adjustment.bundler.iterate() && adjustment.bundler.cost() > target) {
    }
    return adjustment.bundler.cost();
}

double adjustWithCeres(const RigScene& rig, double target) {
    std::vector<tnl_vector_fixed<6>> poses(RigScene::kCameras);
    for (int i = 0; i < RigScene::kCameras; ++i) {
        poses[i] << tbl_rotation_vector_from_quaternion(rig.rotations[i]), rig.centres[i];
    }
    // A copy, since Ceres writes its solution into the points and the rig has to serve the next
    // run unchanged.
    std::vector<tbl_X> points = rig.points;
    ceres::Problem problem;
    for (const tbl_observation& seen : rig.tracks.observations()) {
        problem.AddResidualBlock(new ceres::AutoDiffCostFunction<PinholeResidual, 2, 6, 3>(
                                     new PinholeResidual{seen.position}),
                                 nullptr, poses[seen.camera].data(), points[seen.track].data());
    }
    // The first points are held still, as otherwise the rig and its points could move together
    // without changing the cost. This must follow the loop above, because Ceres accepts only
    // blocks that the problem already has.
    for (int i = 0; i < RigScene::kFixedPoints; ++i) {
        problem.SetParameterBlockConstant(points[i].data());
    }

    return quarnel::bench::solveToCost(problem, ceres::DENSE_SCHUR, target);
}

}  // namespace

int main() {
    openblas_set_num_threads(1);
    const RigScene rig({.noise = 0.2});
    const double target = adjust(rig, 0) + 1e-6;
    // Turns a solver into a run that can be timed and that throws if the target is missed. The
    // solver is captured by value because the parameter is gone once `reach` has returned; the rig
    // and the target live on in `main`.
    const auto reach = [&](auto solver) {
        return [&, solver] {
            if (solver(rig, target) > target) throw std::runtime_error("the cost was not reached");
        };
    };
    const auto timing = quarnel::bench::compare(reach(adjust), reach(adjustWithCeres), 200);
    quarnel::bench::report("bundle", timing.ratio(), "ours %.2f ms, Ceres %.2f ms, to cost %.6f",
                           1e3 * timing.ours, 1e3 * timing.peer, target);
}
