#pragma once

#include <vector>

#include "libs/bundle/tbl_reprojection.h"

/// A reprojection term whose cameras map a point X to P X, which a lens then compares with the
/// observation. A derived class says what P is and how it depends on the parameters.
///
/// Evaluating it throws tnl_exception when an observation names a camera or lens that the scene
/// lacks; its Jacobian, when a parameter block is never observed.
class tbl_reprojection_matrix_cameras : public tbl_reprojection {
public:
    void compute_residuals() override;
    void compute_jacobian() override;

    /// Whether the gradient agrees with central differences in every parameter block. It evaluates
    /// the scene twice for each, and leaves it as it was.
    bool check_gradients();

protected:
    /// The derivative of P's 12 entries, row by row, by one of the scene's parameter blocks.
    struct camera_block {
        int column;
        tnl_matrix derivative;
    };
    using camera_blocks = std::vector<camera_block>;

    /// `points` and `lenses` are the places of those arrays. Without the latter, lenses are ideal.
    tbl_reprojection_matrix_cameras(tbl_array_scene* scene, const tbl_track_set* tracks, int points,
                                    int lenses);

    virtual tbl_P projection(int camera) const = 0;
    virtual void differentiate_projection(int camera, camera_blocks& out) const = 0;

    /// Appends the blocks that move the camera's element of the array at `place`, given the
    /// derivative of P by that element's value.
    void chain(int place, int camera, tnl_const_matrix_view by_value, camera_blocks& out) const;

private:
    struct camera_state {
        const tbl_lens_model* lens = nullptr;
        tbl_P projection;
        std::vector<int> lens_columns;
        camera_blocks blocks;
    };

    void refresh_cameras();
    void differentiate_camera(int index);
    const camera_state& camera_of(const tbl_observation& seen) const;

    tbl_array_scene* _arrays;
    int _points;
    int _lenses;
    std::vector<camera_state> _cameras;
    tnl_matrix _by_lens;
};
