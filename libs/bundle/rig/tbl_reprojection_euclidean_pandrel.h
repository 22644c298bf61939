#pragma once

#include <map>
#include <string>
#include <vector>

#include "libs/bundle/rig/tbl_scene_euclidean_pandrel.h"
#include "libs/bundle/tbl_reprojection_matrix_cameras.h"

/// The reprojection term of a camera rig.
class tbl_reprojection_euclidean_pandrel : public tbl_reprojection_matrix_cameras {
public:
    using statistics = std::map<std::string, double>;

    tbl_reprojection_euclidean_pandrel(tbl_scene_euclidean_pandrel* scene,
                                       const tbl_track_set* tracks);

    tnl_step_metric step_metric() const override { return tnl_step_metric::block_diagonal; }

    // The reports read the last evaluation and multiply each camera's figures by its scale.
    // They throw tnl_exception when a scale is missing.

    /// Comma-separated: a row for each point, with its position times `scale`, its RMS residual,
    /// its label if there are labels (one for each point), and eight columns for each camera.
    virtual void write_point_report(std::ostream& stream, double scale,
                                    const std::vector<double>& camera_scales,
                                    const std::vector<std::string>* labels = nullptr) const;

    /// For each camera: "number" of observations, the fraction of "inliers" and their "rms", and
    /// "Percentile_0.5" ... "Percentile_1" of all residual lengths.
    void camera_statistics(std::vector<statistics>& out,
                           const std::vector<double>& camera_scales) const;

private:
    tbl_P projection(int camera) const override;
    void differentiate_projection(int camera, camera_blocks& out) const override;
    void write_point_row(std::ostream& stream, int point, double scale,
                         const std::vector<double>& camera_scales, const std::string* label) const;

    const tbl_scene_euclidean_pandrel* _rig;
};
