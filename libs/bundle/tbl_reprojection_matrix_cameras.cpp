/*
 * Projects each observed point through its camera's matrix and lens to fill the residuals, and
 * builds the Jacobian by the chain rule. Both passes first refresh a per-camera cache of
 * projection and lens. The Jacobian pass then differentiates each camera once and combines that
 * with the derivatives at each observation. It reuses the camera-frame points stored by the
 * residual pass, so that pass must have run for the same parameters.
 */
#include "libs/bundle/tbl_reprojection_matrix_cameras.h"

#include "libs/bundle/tbl_lens_pinhole.h"

namespace {

template <int Width, int N>
void multiply_fixed(double* out, const tnl_matrix_fixed<2, N>& outer, const tnl_matrix& inner) {
    // The maps take their sizes from the template arguments, so the caller must ensure that
    // `inner` is N by Width and that `out` holds 2 * Width numbers.
    const tnl_matrix_fixed<2, Width> product =
        outer.lazyProduct(tnl_matrix_fixed<N, Width>::Map(inner.data()));
    tnl_matrix_fixed<2, Width>::Map(out) = product;
}

/// Stores outer * inner as the next block, with fixed sizes when it has one of the `Usual` widths.
template <int... Usual, int N>
[[gnu::flatten]] void store_product(tbl_block_matrix& jacobian, int row, int column,
                                    const tnl_matrix_fixed<2, N>& outer, const tnl_matrix& inner) {
    tnl_require(inner.rows() == N);
    auto block = jacobian.reserve_block(2, static_cast<int>(inner.cols()), row, column);
    // The fold stops at the first width that matches. With widths 6, 3, 9, an `inner` of 3 columns
    // fails the first test and is stored by the second; one of 5 columns matches none and takes
    // the general product below.
    const bool stored = (... || (inner.cols() == Usual &&
                                 (multiply_fixed<Usual>(block.data(), outer, inner), true)));
    if (!stored) block = outer.lazyProduct(inner);
}

}  // namespace

tbl_reprojection_matrix_cameras::tbl_reprojection_matrix_cameras(tbl_array_scene* scene,
                                                                 const tbl_track_set* tracks,
                                                                 int points, int lenses)
    : tbl_reprojection(scene, tracks),
      _arrays(scene),
      _points(points),
      _lenses(lenses),
      _cameras(scene->n_cameras()) {
    // Given sizes let an observation of a fixed point by a fixed camera go without any block.
    _jacobian = std::make_shared<tbl_block_matrix>(std::vector<int>(tracks->n_observations(), 2),
                                                   std::vector<int>(scene->n_blocks(), 0));
    _jacobian->resize_blocks(3 * tracks->n_observations());
}

void tbl_reprojection_matrix_cameras::refresh_cameras() {
    // Being static, this lens outlives the cameras that point to it.
    static const tbl_lens_pinhole ideal;
    for (int index = 0; index < std::ssize(_cameras); ++index) {
        camera_state& camera = _cameras[index];
        camera.projection = projection(index);
        if (!_arrays->has(_lenses)) {
            camera.lens = &ideal;
        } else if (index < _arrays->array(_lenses).size()) {
            camera.lens = _arrays->array_of<tbl_lens_model*>(_lenses).get(index);
        }
    }
}

inline auto tbl_reprojection_matrix_cameras::camera_of(const tbl_observation& seen) const
    -> const camera_state& {
    tnl_require_index(seen.camera, std::ssize(_cameras));
    tnl_require(_cameras[seen.camera].lens != nullptr);
    return _cameras[seen.camera];
}

void tbl_reprojection_matrix_cameras::compute_residuals() {
    refresh_cameras();
    const auto& points = _arrays->array_of<tbl_X>(_points);
    int row = 0;
    for (const tbl_observation& seen : observations()) {
        const camera_state& camera = camera_of(seen);
        // Kept for `compute_jacobian`, which differentiates the lens at this point. The track's
        // index doubles as the index of its point.
        _camera_points[row].noalias() = camera.projection * points.get(seen.track);
        _residuals[row] = camera.lens->residual(_camera_points[row], seen.position);
        ++row;
    }
}

void tbl_reprojection_matrix_cameras::chain(int place, int camera, tnl_const_matrix_view by_value,
                                            camera_blocks& out) const {
    _arrays->array(place).for_each_block(camera, [&](int block, const tnl_matrix& jacobian) {
        tnl_require(jacobian.rows() == by_value.cols());
        // Block numbers are local to their array, so its offset is added: block 2 of an array
        // starting at 4 is column 6. The product has 12 rows, one for each entry of P.
        out.push_back({_arrays->block_offset(place) + block, by_value.lazyProduct(jacobian)});
    });
}

void tbl_reprojection_matrix_cameras::differentiate_camera(int index) {
    camera_state& camera = _cameras[index];
    camera.blocks.clear();
    differentiate_projection(index, camera.blocks);

    camera.lens_columns.clear();
    // An ideal lens has no parameters and so no columns.
    if (!_arrays->has(_lenses) || !camera.lens) return;
    _arrays->array(_lenses).for_each_block(index, [&](int block, const tnl_matrix&) {
        camera.lens_columns.push_back(_arrays->block_offset(_lenses) + block);
    });
}

void tbl_reprojection_matrix_cameras::compute_jacobian() {
    refresh_cameras();
    // How P depends on the parameters is the same for all points a camera sees, so it is worked
    // out once here and not for each observation.
    for (int index = 0; index < std::ssize(_cameras); ++index) differentiate_camera(index);
    const auto& points = _arrays->array_of<tbl_X>(_points);
    const int first_point_column = _arrays->block_offset(_points);

    // Refills the same matrix object, which the base class's solver and Hessian share.
    _jacobian->clear();
    int row = 0;
    for (const tbl_observation& seen : observations()) {
        const camera_state& camera = camera_of(seen);
        const tnl_vector_3& x = _camera_points[row];
        const tnl_matrix_fixed<2, 3> by_x = camera.lens->point_jacobian(x, seen.position);

        if (!camera.lens_columns.empty()) camera.lens->lens_jacobian(x, seen.position, _by_lens);
        for (const int column : camera.lens_columns) _jacobian->add_block(_by_lens, row, column);

        // x = P X is linear in the entries of P as well as in X.
        tnl_matrix_fixed<2, 12> by_projection;
        const tbl_X& X = points.get(seen.track);
        for (int k = 0; k < 3; ++k) {
            // Row k of P affects only coordinate k of x, with derivative X. For X = (2, 3, 4, 1),
            // columns 4 to 7 are the second column of `by_x` times 2, 3, 4 and 1.
            by_projection.middleCols<4>(4 * k) = by_x.col(k) * X.transpose();
        }
        for (const camera_block& block : camera.blocks) {
            store_product<6, 3, 9>(*_jacobian, row, block.column, by_projection, block.derivative);
        }

        const tnl_matrix_fixed<2, 4> by_point = by_x * camera.projection;
        // A fixed point has no parameter block, so nothing is stored for it.
        points.for_each_block(seen.track, [&](int block, const tnl_matrix& jacobian) {
            store_product<4, 3>(*_jacobian, row, first_point_column + block, by_point, jacobian);
        });
        ++row;
    }
    _jacobian->finalise();
}

bool tbl_reprojection_matrix_cameras::check_gradients() {
    // The scene's block sizes split the parameters into the consecutive runs that the check probes
    // one by one.
    return gradient_agrees(_arrays->block_sizes());
}
