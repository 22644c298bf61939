/*
 * Applies the chain rule to turn a prior's derivatives by element values into a block Jacobian by
 * the scene's parameters, and derives the gradient and the diagonal blocks of J^T J from it. The
 * constructor records which elements each residual touches, and assembly replays that record. The
 * residuals are computed before the gradient, which multiplies them by the transposed Jacobian.
 */
#include "libs/bundle/tbl_prior.h"

#include <iterator>

namespace {

// Ties a kind's value length to the two methods that serve it. Calls through these member pointers
// are still virtual, so they reach the overrides of the derived prior.
struct element_kind {
    int value_size;
    decltype(&tbl_prior_impl::elements_of_kind_1) elements;
    decltype(&tbl_prior_impl::jacobian_of_kind_1) jacobian;
};

// In the order of the scene's arrays.
constexpr element_kind kKinds[] = {
    {5, &tbl_prior_impl::elements_of_kind_1, &tbl_prior_impl::jacobian_of_kind_1},
    {4, &tbl_prior_impl::elements_of_kind_2, &tbl_prior_impl::jacobian_of_kind_2},
    {3, &tbl_prior_impl::elements_of_kind_3, &tbl_prior_impl::jacobian_of_kind_3},
    {4, &tbl_prior_impl::elements_of_kind_4, &tbl_prior_impl::jacobian_of_kind_4},
};

}  // namespace

tbl_prior::tbl_prior(tbl_prior_impl* impl) : _impl(impl) {
    tnl_require(impl && impl->n_residuals() >= 0);
    const int count = impl->n_residuals();
    for (int residual = 0; residual < count; ++residual) {
        for (int kind = 0; kind < std::ssize(kKinds); ++kind) {
            std::vector<int> elements = (impl->*kKinds[kind].elements)(residual);
            if (!elements.empty()) _dependencies.push_back({kind, residual, std::move(elements)});
        }
        _uses_lenses = _uses_lenses || !impl->elements_of_kind_5(residual).empty();
    }
    _residuals.setZero(count);
    // Each residual is a block row of height 1, and the columns follow the scene's blocks.
    _jacobian =
        std::make_shared<tbl_block_matrix>(std::vector<int>(count, 1), impl->scene().block_sizes());
}

double tbl_prior::cost() {
    _impl->compute_residuals(_residuals);
    return 0.5 * _residuals.squaredNorm();
}

void tbl_prior::cost_and_gradient(double& value, tnl_vector_view gradient) {
    tnl_require(gradient.size() == _impl->scene().n_parameters());
    value = cost();
    assemble_jacobian();
    if (_uses_parameters) {
        _jacobian->transpose_mult(_residuals, gradient);
    } else {
        gradient.setZero();
    }
}

void tbl_prior::cost_gradient_jacobian(double& value, tnl_vector_view gradient,
                                       tnl_implicit_matrix<double>& jacobian,
                                       tbl_diagonal_blocks& blocks) {
    cost_and_gradient(value, gradient);
    // Both outputs are reset before the early return, so a prior without parameters leaves nothing
    // of the caller's old contents.
    blocks.assign(_jacobian->n_block_cols(), {});
    jacobian = {};
    if (!_uses_parameters) return;
    jacobian = _jacobian;
    _jacobian->jtwj_diagonal_blocks(tnl_vector::Ones(_residuals.size()), blocks);
}

void tbl_prior::assemble_jacobian() {
    tnl_require(!_uses_lenses && n_local_parameters() == 0);
    const tbl_scene_euclidean& scene = _impl->scene();
    _jacobian->clear();
    tnl_matrix rows;
    for (const dependency& d : _dependencies) {
        rows.setZero(std::ssize(d.elements), kKinds[d.kind].value_size);
        (_impl->*kKinds[d.kind].jacobian)(d.residual, rows);
        // Row k is 1x4 for a rotation; times that element's 4xn Jacobian it gives a 1xn block,
        // once for its own block and once for a shared one.
        for (int k = 0; k < rows.rows(); ++k) {
            scene.array(d.kind).for_each_block(d.elements[k], [&](int block, const tnl_matrix& J) {
                tnl_require(J.rows() == rows.cols());
                _jacobian->add_block(rows.row(k).lazyProduct(J), d.residual,
                                     scene.block_offset(d.kind) + block);
                _uses_parameters = true;
            });
        }
    }
    if (_uses_parameters) _jacobian->finalise();
}
