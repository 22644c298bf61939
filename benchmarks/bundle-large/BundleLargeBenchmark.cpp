// Adjusts an aerial survey of 100 cameras and 10,000 ground points to within a millionth of its
// least cost, set-up included, against the quickest of Ceres' Schur solvers on one thread.
// Positions are in image widths, as the mosaics give them; the focal length is then 1.

#include <ceres/ceres.h>
#include <ceres/rotation.h>

#include <stdexcept>

#include "benchmarks/bundle/StopAtCost.h"
#include "benchmarks/support/Bench.h"
#include "libs/bundle/tbl_lens_pinhole.h"
#include "libs/bundle/tbl_rotation.h"
#include "libs/bundle/views/tbl_point_groups.h"
#include "tests/support/numerics/SurveyScene.h"

extern "C" void openblas_set_num_threads(int count);

namespace {

using namespace quarnel;
using test::SurveyScene;

// The difference between where a camera sees a ground point and where it was observed. A pose is
// an angle-axis rotation followed by the camera's centre. It is a template so that Ceres can also
// call it with its derivative type.
struct GroundResidual {
    template <class T>
    bool operator()(const T* pose, const T* point, T* residual) const {
        // The ground is the plane z = 0, so a point has two parameters and its height relative to
        // the camera is -pose[5]. For an unrotated camera at (0, 0, 10) and the point (2, 1), this
        // is (2, 1, -10), which projects to (-0.2, -0.1).
        const T relative[3] = {point[0] - pose[3], point[1] - pose[4], -pose[5]};
        T x[3];
        ceres::AngleAxisRotatePoint(pose, relative, x);
        for (int axis = 0; axis < 2; ++axis) {
            residual[axis] = x[axis] / x[2] - seen[axis];
        }
        return true;
    }

    tnl_vector_2 seen;
};

// Builds the whole adjustment anew, so that set-up is timed too. It ends when `iterate` returns
// true or the cost is down to the target; a target of 0 leaves the end to `iterate` as long as the
// cost is positive.
double adjust(const SurveyScene& survey, double target) {
    tbl_group_K_fixed calibration(survey.K, survey.cameras());
    tbl_group_X_known_plane ground(survey.points, {0, 0, 1, 0});
    tbl_lens_pinhole lens;
    test::SurveyAdjustment adjustment(survey, calibration, ground, lens);
    while (!adjustment.bundler.iterate() && adjustment.bundler.cost() > target) {
    }
    return adjustment.bundler.cost();
}

double adjustWithCeres(const SurveyScene& survey, double target, ceres::LinearSolverType solver) {
    std::vector<tnl_vector_fixed<6>> poses(survey.cameras());
    for (int i = 0; i < survey.cameras(); ++i) {
        poses[i] << tbl_rotation_vector_from_quaternion(survey.rotations[i]), survey.centres[i];
    }
    // Ceres changes its parameters in place, so it gets a copy and the next run starts from the
    // same survey. The problem keeps pointers into both vectors, which must not be resized from
    // here on.
    std::vector<tnl_vector_3> points = survey.points;
    ceres::Problem problem;
    for (const tbl_observation& seen : survey.tracks.observations()) {
        problem.AddResidualBlock(new ceres::AutoDiffCostFunction<GroundResidual, 2, 6, 2>(
                                     new GroundResidual{seen.position}),
                                 nullptr, poses[seen.camera].data(), points[seen.track].data());
    }
    return bench::solveToCost(problem, solver, target);
}

}  // namespace

int main() {
    openblas_set_num_threads(1);
    const SurveyScene survey({.side = 10, .points = 10'000, .noise = 0.5, .pixel = 1e-3});
    const double target = adjust(survey, 0) * (1 + 1e-6);
    // Either side must really reach the target, or its time would not be comparable.
    const auto require = [&](double cost) {
        if (cost > target) throw std::runtime_error("the cost was not reached");
    };

    // The huge first times let the first solver tried replace them. After that a pair is kept only
    // if its peer is no slower, and our time always comes from the same comparison as the peer's.
    bench::Timing timing{1e9, 1e9};
    ceres::LinearSolverType solver{};
    for (const auto tried : {ceres::DENSE_SCHUR, ceres::SPARSE_SCHUR, ceres::ITERATIVE_SCHUR}) {
        const auto pair = bench::compare([&] { require(adjust(survey, target)); },
                                         [&] { require(adjustWithCeres(survey, target, tried)); });
        if (pair.peer > timing.peer) continue;
        timing = pair;
        solver = tried;
    }
    bench::report("bundle-large", timing.ratio(),
                  "ours %.0f ms, Ceres %s %.0f ms, %d observations, to cost %.6f",
                  1e3 * timing.ours, ceres::LinearSolverTypeToString(solver), 1e3 * timing.peer,
                  survey.tracks.n_observations(), target);
}
