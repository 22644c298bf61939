#pragma once

#include <map>
#include <string>
#include <vector>

#include "libs/bundle/rig/tbl_scene_euclidean_pandrel.h"
#include "libs/bundle/tbl_reprojection.h"

/// The reprojection term of a camera rig. Evaluating it throws tnl_exception when an observation
/// names a camera that the scene lacks; its Jacobian, when a parameter block is never observed.
class tbl_reprojection_euclidean_pandrel : public tbl_reprojection {
public:
    using statistics = std::map<std::string, double>;

    tbl_reprojection_euclidean_pandrel(tbl_scene_euclidean_pandrel* scene,
                                       const tbl_track_set* tracks);

    void compute_residuals() override;
    void compute_jacobian() override;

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
    /// The derivative of a projection matrix's 12 entries by one block of pose parameters.
    struct pose_block {
        int column;
        tnl_matrix derivative;
    };
    struct camera_state {
        const tbl_lens_model* lens = nullptr;
        tbl_P projection;
        std::vector<int> lens_columns;
        std::vector<pose_block> pose_blocks;
    };

    void refresh_cameras();
    void differentiate_camera(int index);
    void write_point_row(std::ostream& stream, int point, double scale,
                         const std::vector<double>& camera_scales, const std::string* label) const;

    const tbl_scene_euclidean_pandrel* _rig;
    std::vector<camera_state> _cameras;
    tnl_matrix _by_lens;
};
