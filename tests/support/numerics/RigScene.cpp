/*
 * Simulates four cameras around a cloud of points and sets up a bundle adjustment of them.
 * RigScene computes the tracks from the true cameras and points, but stores disturbed poses and
 * points as the start. RigAdjustment turns that start into lens, pose and point groups, joins them
 * into a scene and hands it to the bundler with the tracks. The options decide what is free,
 * whether cameras form rigid pairs, and how much noise and distortion the images have.
 */
#include "tests/support/numerics/RigScene.h"

#include <numbers>
#include <random>

#include "libs/bundle/tbl_rotation.h"

namespace quarnel::test {
namespace {

constexpr double kDegree = std::numbers::pi / 180;

/// Solves offset (1 + k1 |offset|^2) = ideal.
tnl_vector_2 distort(const tnl_vector_2& ideal, double k1) {
    // Each pass divides by the factor of the last estimate. For an ideal offset of (100, 0) and k1
    // = 1e-6, x goes from 100 to 99.010 and 99.029, where it settles.
    tnl_vector_2 offset = ideal;
    for (int pass = 0; pass < 50; ++pass) offset = ideal / (1 + k1 * offset.squaredNorm());
    return offset;
}

std::vector<tbl_lens_model*> makeLenses(std::deque<tbl_lens_pandrel_K>& storage,
                                        const RigOptions& options) {
    const tnl_matrix_3x3 K =
        tbl_intrinsics_matrix({RigScene::kFocalLength, RigScene::kFocalLength,
                               RigScene::kPrincipalPoint, RigScene::kPrincipalPoint});
    std::vector<tbl_lens_model*> lenses;
    for (int camera = 0; camera < RigScene::kCameras; ++camera) {
        // A deque does not move its elements when it grows at the end, so the pointers collected
        // here stay valid.
        lenses.push_back(&storage.emplace_back(K, options.k1, 0.0, !options.freeLenses,
                                               options.freeRadial, true, true));
    }
    return lenses;
}

std::unique_ptr<tbl_parameter_group<tbl_Rt>> makePoses(const RigScene& start) {
    if (!start.options.rigidPairs) {
        return std::make_unique<tbl_group_Rt>(start.rotations, start.centres);
    }
    // The pairs must be the ones that RigScene moves together, cameras 0 and 1 and cameras 2 and
    // 3.
    return std::make_unique<tbl_group_Rt_rigid_blocks>(
        start.rotations, start.centres, std::vector<std::vector<int>>{{0, 1}, {2, 3}});
}

tbl_parameter_array<tbl_X> join(tbl_group_X_fixed& first, tbl_group_X& second) {
    // The fixed points go first because the tracks were added in that order.
    tbl_parameter_array<tbl_X> array(&first);
    array.add_group(&second);
    return array;
}

}  // namespace

RigScene::RigScene(const RigOptions& chosen) : options(chosen) {
    // With a fixed seed, runs differ only through their options. Noise is drawn even when its
    // scale is 0, so changing the scale leaves the rest of the scene alone.
    std::mt19937 generator(7);
    std::normal_distribution<double> normal;
    std::uniform_real_distribution<double> uniform(-1, 1);
    const auto draw = [&](auto& distribution) {
        return tnl_vector_3{distribution(generator), distribution(generator),
                            distribution(generator)};
    };

    std::vector<tbl_P> cameras;
    tnl_vector_3 turn, shift;
    for (int camera = 0; camera < kCameras; ++camera) {
        const tnl_vector_3 view(camera % 2 ? 15 : -15, camera / 2 ? 30 : -30, 0);
        const tbl_R rotation = tbl_quaternion_from_rotation_vector(view * kDegree);
        // The third row of the rotation is the viewing direction, so stepping back 200 along it
        // puts the origin on the camera's axis.
        const tbl_t centre = -200 * tbl_rotation_matrix(rotation).row(2).transpose();
        cameras.push_back(tbl_camera_matrix({rotation, centre}));

        // In a rigid pair the odd camera reuses the turn and shift of the even one before it;
        // otherwise every camera draws its own.
        if (!options.rigidPairs || camera % 2 == 0) {
            turn = 0.3 * kDegree * draw(normal).normalized();
            shift = draw(normal).normalized();
        }
        const tbl_R motion = tbl_quaternion_from_rotation_vector(turn);
        // The rotation takes the inverse of the motion and the centre the motion itself, which
        // keeps the relative pose of two cameras that share it.
        rotations.push_back(tbl_quaternion_product(tbl_quaternion_inverse(motion), rotation));
        centres.push_back(tbl_rotation_matrix(motion) * centre + shift);
    }

    for (int point = 0; point < kPoints; ++point) {
        tbl_X X;
        X << draw(uniform).cwiseProduct(tnl_vector_3(60, 60, 25)), 1;
        std::vector<tnl_vector_2> seen;
        for (const tbl_P& P : cameras) {
            const tnl_vector_3 x = P * X;
            seen.push_back(distort(kFocalLength * x.head<2>() / x.z(), options.k1) +
                           tnl_vector_2::Constant(kPrincipalPoint) +
                           options.noise * draw(normal).head<2>());
        }
        tracks.add_track(seen, {0, 1, 2, 3}, options.threshold);
        // Comes after the images are made, so the tracks still show the true point. Free points
        // start a distance of 1 away from it, the first kFixedPoints exactly on it.
        if (point >= kFixedPoints) X.head<3>() += draw(normal).normalized();
        points.push_back(X);
    }
}

// Members are built from the addresses of others, and makeLenses() fills `lenses`, so each must be
// declared after those it uses. The tracks are passed by address too, so `start` should outlive
// this object.
RigAdjustment::RigAdjustment(const RigScene& start, std::optional<tnl_step_metric> metric)
    : lensGroup(makeLenses(lenses, start.options)),
      poseGroup(makePoses(start)),
      fixedPoints({start.points.begin(), start.points.begin() + RigScene::kFixedPoints}),
      freePoints({start.points.begin() + RigScene::kFixedPoints, start.points.end()}),
      lensArray(&lensGroup),
      poseArray(poseGroup.get()),
      pointArray(join(fixedPoints, freePoints)),
      scene(&lensArray, &poseArray, &pointArray),
      term(&scene, &start.tracks),
      bundler(&scene, &start.tracks, &term, metric) {}

}  // namespace quarnel::test
