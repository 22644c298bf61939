/*
 * Estimates a rigid object's shape, and its pose in each frame, from observed markers. One route
 * starts from the first frame's canonical shape and alternates between fitting the poses to the
 * shape and averaging the shape over the poses. The other takes the median of the canonical shapes
 * of all frames and fits the poses once. The fitting variants run one of these routes and then
 * overwrite the observations with the predicted markers, in the same order of frames and markers.
 */
#include "libs/bundle/rigid/tbl_rigid_object.h"

#include <algorithm>
#include <cmath>
#include <ostream>

#include "libs/bundle/tbl_rotation.h"

namespace {

constexpr int kAlternations = 5;

int frame_count(tbl_point_span observed, int n) {
    tnl_require(n > 0);
    // The division drops markers after the last whole frame: 10 markers with n = 4 make 2 frames.
    return static_cast<int>(std::ssize(observed) / n);
}

tbl_point_span frame_of(tbl_point_span observed, int n, int frame) {
    return observed.subspan(std::size_t(frame) * n, n);
}

}  // namespace

void tbl_rigid_object_canonical_shape(tbl_point_span observed, int n, tbl_point_list& shape) {
    tnl_require(n > 2 && std::ssize(observed) >= n && std::ssize(observed) % n == 0);
    const tnl_vector_3 origin = observed[0];
    const tnl_matrix_3x3 frame = tbl_canonical_frame(observed[1] - origin, observed[2] - origin);
    shape.resize(n);
    for (int k = 0; k < n; ++k) shape[k] = frame * (observed[k] - origin);
    // What the frame makes zero is exactly zero.
    for (int k = 0; k < 3; ++k) shape[k].tail(3 - k).setZero();
}

void tbl_rigid_object_median_shape(tbl_point_span observed, int n, tbl_point_list& shape,
                                   std::ostream* debug) {
    std::vector<tbl_point_list> shapes(frame_count(observed, n));
    tnl_require(!shapes.empty());
    for (int frame = 0; frame < std::ssize(shapes); ++frame) {
        tbl_rigid_object_canonical_shape(frame_of(observed, n, frame), n, shapes[frame]);
    }

    shape.resize(n);
    std::vector<double> values(shapes.size());
    for (int k = 0; k < n; ++k) {
        for (int axis = 0; axis < 3; ++axis) {
            std::ranges::transform(shapes, values.begin(),
                                   [&](const tbl_point_list& one) { return one[k][axis]; });
            // Canonical shapes can be compared across frames whatever the poses. The median keeps
            // one bad frame from pulling the shape: 1, 2 and 9 give 2.
            shape[k][axis] = tbl_median(values);
            if (!debug) continue;
            *debug << "m=" << k << ", i=" << axis << ", min=" << std::ranges::min(values)
                   << ", med=" << shape[k][axis] << ", max=" << std::ranges::max(values)
                   << std::endl;
        }
    }
}

double tbl_rigid_object_poses_from_shape(tbl_point_span observed, int n,
                                         tbl_point_list& translations, tbl_rotation_list& rotations,
                                         const tbl_point_list& shape, std::ostream* debug) {
    const int frames = frame_count(observed, n);
    translations.resize(frames);
    rotations.resize(frames);
    double squares = 0;
    for (int frame = 0; frame < frames; ++frame) {
        tnl_matrix_3x3 R;
        const double rms =
            tbl_rigid_fit(translations[frame], R, shape, frame_of(observed, n, frame));
        rotations[frame] = tbl_quaternion_from_rotation_matrix(R);
        // Each frame has the same number of markers, so the mean of the squared frame values is
        // the mean over all markers: frames with 3 and 4 give sqrt(12.5).
        squares += rms * rms;
        if (debug) *debug << "frame_rms[" << frame << "] : " << rms << std::endl;
    }
    return std::sqrt(squares / frames);
}

void tbl_rigid_object_shape_from_poses(tbl_point_span observed, int n, tbl_point_list& shape,
                                       const tbl_point_list& translations,
                                       const tbl_rotation_list& rotations) {
    const int frames = frame_count(observed, n);
    tnl_require(std::ssize(translations) == frames && std::ssize(rotations) == frames);
    shape.assign(n, tnl_vector_3::Zero());
    for (int frame = 0; frame < frames; ++frame) {
        // The transpose undoes the rotation. With the poses held, the mean of the markers brought
        // back to object coordinates is the least-squares shape.
        const tnl_matrix_3x3 back = tbl_rotation_matrix(rotations[frame]).transpose();
        const tbl_point_span markers = frame_of(observed, n, frame);
        for (int k = 0; k < n; ++k) shape[k] += back * (markers[k] - translations[frame]);
    }
    for (tnl_vector_3& marker : shape) marker /= frames;
}

void tbl_rigid_object_transform(tbl_point_list& points, const tbl_point_list& shape,
                                const tnl_vector_3& translation, const tbl_R& rotation) {
    tbl_rigid_object_predict(points, shape, {translation}, {rotation});
}

void tbl_rigid_object_predict(tbl_point_list& predicted, const tbl_point_list& shape,
                              const tbl_point_list& translations,
                              const tbl_rotation_list& rotations) {
    tnl_require(translations.size() >= rotations.size());
    // Built aside, so that `predicted` may be the same list as `shape` or `translations`.
    // Translations beyond the number of rotations are ignored.
    tbl_point_list points;
    for (std::size_t frame = 0; frame < rotations.size(); ++frame) {
        const tnl_matrix_3x3 R = tbl_rotation_matrix(rotations[frame]);
        for (const tnl_vector_3& marker : shape) points.push_back(R * marker + translations[frame]);
    }
    predicted = std::move(points);
}

double tbl_rigid_object_estimate(tbl_point_span observed, int n, tbl_point_list& shape,
                                 tbl_point_list& translations, tbl_rotation_list& rotations) {
    if (std::ssize(observed) < n) return -1;
    // Throws if the last frame is incomplete, whereas the median route ignores such a remainder.
    tbl_rigid_object_canonical_shape(observed, n, shape);
    for (int pass = 0; pass < kAlternations; ++pass) {
        tbl_rigid_object_poses_from_shape(observed, n, translations, rotations, shape);
        tbl_rigid_object_shape_from_poses(observed, n, shape, translations, rotations);
    }
    // The last pass changed the shape after the poses, so these are fitted once more, and the
    // residual belongs to the shape and poses handed back.
    return tbl_rigid_object_poses_from_shape(observed, n, translations, rotations, shape);
}

void tbl_rigid_object_estimate_median(tbl_point_span observed, int n, tbl_point_list& shape,
                                      tbl_point_list& translations, tbl_rotation_list& rotations) {
    if (std::ssize(observed) < n) return;
    tbl_rigid_object_median_shape(observed, n, shape);
    tbl_rigid_object_poses_from_shape(observed, n, translations, rotations, shape);
}

double tbl_rigid_object_fit(tbl_point_list& translations, tbl_rotation_list& rotations,
                            tbl_point_list& shape, tbl_point_list& observed, int n) {
    const double rms = tbl_rigid_object_estimate(observed, n, shape, translations, rotations);
    // At -1 no pose was estimated, so the observations stay as they are.
    if (rms >= 0) tbl_rigid_object_predict(observed, shape, translations, rotations);
    return rms;
}

void tbl_rigid_object_fit_median(tbl_point_list& translations, tbl_rotation_list& rotations,
                                 tbl_point_list& shape, tbl_point_list& observed, int n) {
    // The estimate returns nothing to show that it gave up, so the test is repeated here.
    // Otherwise the prediction would replace the observations using whatever poses the caller
    // passed in.
    if (std::ssize(observed) < n) return;
    tbl_rigid_object_estimate_median(observed, n, shape, translations, rotations);
    // The list shrinks to whole frames: 10 observations with n = 4 become 8 predictions.
    tbl_rigid_object_predict(observed, shape, translations, rotations);
}
