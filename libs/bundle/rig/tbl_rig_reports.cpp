/*
 * Writes a comma-separated table of points with their residuals in each camera, and gathers
 * residual statistics camera by camera. The report puts out a header and then one row per point,
 * so the order of the header's columns has to match what a row streams. The statistics add each
 * observation to its camera's tally and then turn each tally into named figures. Both multiply a
 * residual by its camera's entry in `camera_scales` first.
 */
#include <algorithm>
#include <cmath>
#include <compare>
#include <ostream>

#include "libs/bundle/rig/tbl_reprojection_euclidean_pandrel.h"

namespace {

// A row writes eight cells per camera, filled or blank, so a name added here needs a cell in both
// cases. Camera 2 starts with `Rx_2`.
constexpr const char* kCameraColumns[] = {"Rx_",    "Ry_",  "Obsx_",    "Obsy_",
                                          "Theta_", "Phi_", "ThetErr_", "PhiErr_"};

constexpr std::pair<const char*, double> kPercentiles[] = {
    {"Percentile_0.5", 0.5},   {"Percentile_0.8", 0.8},     {"Percentile_0.9", 0.9},
    {"Percentile_0.99", 0.99}, {"Percentile_0.999", 0.999}, {"Percentile_1", 1.0},
};

/// The residuals of one camera.
struct residual_tally {
    std::vector<double> lengths;
    double inliers = 0;
    double inlier_squares = 0;

    void add(double length, bool inlier) {
        lengths.push_back(length);
        if (!inlier) return;
        ++inliers;
        inlier_squares += length * length;
    }

    tbl_reprojection_euclidean_pandrel::statistics summarise() {
        const auto count = static_cast<double>(lengths.size());
        // The rms covers the inliers alone and is not a number if there are none.
        tbl_reprojection_euclidean_pandrel::statistics summary{
            {"rms", std::sqrt(inlier_squares / inliers)},
            {"inliers", inliers / count},
            {"number", count}};
        // A total order keeps the sort well defined even if a length is not a number, where plain
        // `<` would not.
        std::ranges::sort(lengths, [](double a, double b) { return std::strong_order(a, b) < 0; });
        for (const auto& [key, fraction] : kPercentiles) {
            // The index is truncated, not interpolated: of 10 residuals, 0.5 gives 4.5 and so the
            // fifth smallest. Outliers count here too. Without residuals the index would start
            // from -1, hence the test.
            summary[key] = count == 0 ? 0.0 : lengths[std::size_t((count - 1) * fraction)];
        }
        return summary;
    }
};

}  // namespace

void tbl_reprojection_euclidean_pandrel::write_point_report(
    std::ostream& stream, double scale, const std::vector<double>& camera_scales,
    const std::vector<std::string>* labels) const {
    tnl_require(!labels || std::ssize(*labels) == _rig->n_points());
    tnl_require(std::ssize(camera_scales) >= _rig->n_cameras());

    stream << "X,Y,Z,Resid," << (labels ? "Label," : "");
    for (int camera = 0; camera < _rig->n_cameras(); ++camera) {
        for (const char* name : kCameraColumns) stream << name << camera << ',';
    }
    stream << std::endl;
    for (int point = 0; point < _rig->n_points(); ++point) {
        write_point_row(stream, point, scale, camera_scales, labels ? &(*labels)[point] : nullptr);
    }
}

void tbl_reprojection_euclidean_pandrel::write_point_row(std::ostream& stream, int point,
                                                         double scale,
                                                         const std::vector<double>& camera_scales,
                                                         const std::string* label) const {
    const std::vector<int> by_camera = observations_by_camera(point);
    const auto scale_of = [&](int i) { return camera_scales[observations()[i].camera]; };
    const int start = tracks().track_start(point);
    const int length = tracks().track_length(point);
    double squares = 0;
    for (int i = start; i < start + length; ++i) {
        squares += (scale_of(i) * _residuals[i]).squaredNorm();
    }

    const tbl_X& X = _rig->point_array().get(point);
    // Divides by the fourth coordinate before scaling: (2, 4, 6, 2) at scale 10 prints 10,20,30.
    for (int axis = 0; axis < 3; ++axis) stream << X[axis] / X.w() * scale << ',';
    stream << std::sqrt(squares / length) << ',';
    if (label) stream << *label << ',';
    for (const int i : by_camera) {
        // A negative index stands for a camera without an observation of this point. The negated
        // comparison also blanks the cells if the x residual is zero or not a number.
        if (i < 0 || !(std::abs(scale_of(i) * _residuals[i].x()) > 0)) {
            stream << ",,,,,,,,";
            continue;
        }
        const tnl_vector_2 r = scale_of(i) * _residuals[i];
        const tnl_vector_2 seen = scale_of(i) * observations()[i].position;
        for (const double value : {r.x(), r.y(), seen.x(), seen.y(), 0.0, 0.0, 0.0, 0.0}) {
            stream << value << ',';
        }
    }
    stream << std::endl;
}

void tbl_reprojection_euclidean_pandrel::camera_statistics(
    std::vector<statistics>& out, const std::vector<double>& camera_scales) const {
    tnl_require(std::ssize(camera_scales) >= _rig->n_cameras());
    std::vector<residual_tally> tallies(_rig->n_cameras());
    for (int i = 0; i < std::ssize(observations()); ++i) {
        const int camera = observations()[i].camera;
        tnl_require_index(camera, std::ssize(tallies));
        tallies[camera].add((camera_scales[camera] * _residuals[i]).norm(), is_inlier(i));
    }
    // The old list is dropped only after every camera index has passed its check. A camera without
    // observations still gets an entry, so entry i belongs to camera i.
    out.clear();
    for (residual_tally& tally : tallies) out.push_back(tally.summarise());
}
