/*
 * Multiplies by composite operators without forming their matrices: a product is passed from
 * operator to operator as a vector. The base class checks lengths and calls do_mult or
 * do_transpose_mult here, and these call the checked mult and transpose_mult of their operands in
 * turn. Intermediate results go into scratch members that the next product overwrites. The
 * overloaded operators near the end only build new nodes around shared operands, so the arithmetic
 * waits until someone multiplies.
 */
#include "libs/numerics/tnl_implicit_operators.h"

#include <algorithm>
#include <span>

template <class T>
tnl_implicit_matrix_scale_impl<T>::tnl_implicit_matrix_scale_impl(tnl_implicit_matrix<T> A, T s)
    : _A(std::move(A)), _s(s) {}

template <class T>
void tnl_implicit_matrix_scale_impl<T>::do_mult(tnl_const_vector_view x, tnl_vector_view y) const {
    _A->mult(x, y);
    y *= _s;
}

template <class T>
void tnl_implicit_matrix_scale_impl<T>::do_transpose_mult(tnl_const_vector_view x,
                                                          tnl_vector_view y) const {
    _A->transpose_mult(x, y);
    y *= _s;
}

// Reading the shape of a null `A` throws through operator-> while the scratch vectors are being
// sized.
template <class T>
tnl_implicit_matrix_sum_impl<T>::tnl_implicit_matrix_sum_impl(tnl_implicit_matrix<T> A,
                                                              tnl_implicit_matrix<T> B, int mode)
    : _A(std::move(A)),
      _B(std::move(B)),
      _sign(mode == tnl_add ? 1 : -1),
      _product(_A->rows()),
      _transposed_product(_A->cols()) {
    tnl_require(_A->rows() == _B->rows() && _A->cols() == _B->cols());
    // The initialiser has already turned an unknown mode into -1, so this check is what keeps such
    // a value from subtracting.
    tnl_require(mode == tnl_add || mode == tnl_subtract);
}

template <class T>
void tnl_implicit_matrix_sum_impl<T>::do_mult(tnl_const_vector_view x, tnl_vector_view y) const {
    _A->mult(x, y);
    // `x` is read again after `y` has been written, so the two must not overlap. B's result needs
    // its own vector because mult overwrites its output and `y` already holds A x.
    _B->mult(x, _product);
    y += _sign * _product;
}

template <class T>
void tnl_implicit_matrix_sum_impl<T>::do_transpose_mult(tnl_const_vector_view x,
                                                        tnl_vector_view y) const {
    _A->transpose_mult(x, y);
    _B->transpose_mult(x, _transposed_product);
    y += _sign * _transposed_product;
}

// The shared inner dimension sets the length of `_between`: a 4 by 3 `A` and a 3 by 5 `B` meet in
// a vector of 3.
template <class T>
tnl_implicit_matrix_product_impl<T>::tnl_implicit_matrix_product_impl(tnl_implicit_matrix<T> A,
                                                                      tnl_implicit_matrix<T> B)
    : _A(std::move(A)), _B(std::move(B)), _between(_B->rows()) {
    tnl_require(_A->cols() == _B->rows());
}

template <class T>
void tnl_implicit_matrix_product_impl<T>::do_mult(tnl_const_vector_view x,
                                                  tnl_vector_view y) const {
    _B->mult(x, _between);
    _A->mult(_between, y);
}

template <class T>
void tnl_implicit_matrix_product_impl<T>::do_transpose_mult(tnl_const_vector_view x,
                                                            tnl_vector_view y) const {
    // (A B)^T = B^T A^T, so the operands are applied in the opposite order to do_mult, and
    // `_between` has the right length here as well.
    _A->transpose_mult(x, _between);
    _B->transpose_mult(_between, y);
}

template <class T>
tnl_implicit_matrix_diag_impl<T>::tnl_implicit_matrix_diag_impl(tnl_vector d) : _d(std::move(d)) {}

template <class T>
void tnl_implicit_matrix_diag_impl<T>::do_mult(tnl_const_vector_view x, tnl_vector_view y) const {
    y = _d.cwiseProduct(x);
}

template <class T>
void tnl_implicit_matrix_diag_impl<T>::do_transpose_mult(tnl_const_vector_view x,
                                                         tnl_vector_view y) const {
    // A diagonal matrix is its own transpose.
    do_mult(x, y);
}

template <class T>
tnl_implicit_matrix_AtA_impl<T>::tnl_implicit_matrix_AtA_impl(tnl_implicit_matrix<T> A)
    : _A(std::move(A)), _product(_A->rows()) {}

template <class T>
tnl_implicit_matrix_AtA_impl<T>::tnl_implicit_matrix_AtA_impl(tnl_implicit_matrix<T> A,
                                                              tnl_vector d)
    : _A(std::move(A)), _d(std::move(d)), _product(_A->rows()) {
    tnl_require(_d.size() == _A->rows());
}

// Delegating checks `d` against the rows of `A` first. `e` holds one entry for each pair of
// neighbouring rows, so `d` must have at least one entry here.
template <class T>
tnl_implicit_matrix_AtA_impl<T>::tnl_implicit_matrix_AtA_impl(tnl_implicit_matrix<T> A,
                                                              tnl_vector d, tnl_vector e)
    : tnl_implicit_matrix_AtA_impl(std::move(A), std::move(d)) {
    tnl_require(e.size() + 1 == _d.size());
    _e = std::move(e);
}

template <class T>
void tnl_implicit_matrix_AtA_impl<T>::do_mult(tnl_const_vector_view x, tnl_vector_view y) const {
    _A->mult(x, _product);
    // An empty `_d` stands for identity weights, so the product goes straight back through A^T.
    if (_d.size() == 0) {
        _A->transpose_mult(_product, y);
        return;
    }
    // Applies the tridiagonal W. With d = (2, 3), e = (1) and A x = (1, 4), the diagonal gives (2,
    // 12), and the neighbours add 1 * 4 and 1 * 1, which makes (6, 13). An empty `_e` makes
    // `pairs` zero, and the next two updates then do nothing.
    _weighted = _d.cwiseProduct(_product);
    const Eigen::Index pairs = _e.size();
    _weighted.head(pairs) += _e.cwiseProduct(_product.tail(pairs));
    _weighted.tail(pairs) += _e.cwiseProduct(_product.head(pairs));
    _A->transpose_mult(_weighted, y);
}

template <class T>
void tnl_implicit_matrix_AtA_impl<T>::do_transpose_mult(tnl_const_vector_view x,
                                                        tnl_vector_view y) const {
    // W is symmetric, and so is A^T W A.
    do_mult(x, y);
}

// The base is built before the body runs, so a negative `n` is clamped to zero to get as far as
// the check, which then throws tnl_exception.
template <class T>
tnl_implicit_matrix_identity_impl<T>::tnl_implicit_matrix_identity_impl(int n, T s)
    : tnl_implicit_matrix_diag_impl<T>(tnl_vector::Constant(std::max(n, 0), s)) {
    tnl_require(n >= 0);
}

template <class T>
tnl_implicit_matrix_stack_impl<T>::tnl_implicit_matrix_stack_impl(
    std::vector<tnl_implicit_matrix<T>> blocks)
    : _blocks(std::move(blocks)) {
    // This has to come before the first use of front(), which needs a block to be there.
    tnl_require(!_blocks.empty());
    _term.resize(_blocks.front()->cols());
    for (const auto& block : _blocks) {
        // The first block sets the width that the others must share, while their heights may
        // differ and add up to `_rows`.
        tnl_require(block->cols() == _term.size());
        _rows += block->rows();
    }
}

template <class T>
void tnl_implicit_matrix_stack_impl<T>::do_mult(tnl_const_vector_view x, tnl_vector_view y) const {
    int first = 0;
    for (const auto& block : _blocks) {
        // Each block writes its own slice of `y`: heights of 2 and 3 fill entries 0 to 1 and then
        // 2 to 4.
        block->mult(x, y.segment(first, block->rows()));
        first += block->rows();
    }
}

template <class T>
void tnl_implicit_matrix_stack_impl<T>::do_transpose_mult(tnl_const_vector_view x,
                                                          tnl_vector_view y) const {
    // The first block overwrites `y`, which spares clearing it. The later ones go through `_term`,
    // because transpose_mult would replace the sum instead of adding to it.
    int first = _blocks.front()->rows();
    _blocks.front()->transpose_mult(x.head(first), y);
    for (const auto& block : std::span(_blocks).subspan(1)) {
        block->transpose_mult(x.segment(first, block->rows()), _term);
        y += _term;
        first += block->rows();
    }
}

template <class T>
tnl_implicit_matrix<T>& tnl_implicit_matrix<T>::operator+=(const tnl_implicit_matrix& B) {
    // The sum takes copies of both handles before `_impl` is replaced, so it holds the old
    // operator and not itself. Adding a handle to itself therefore works, and other handles to the
    // old operator do not change.
    _impl = std::make_shared<tnl_implicit_matrix_sum_impl<T>>(*this, B, tnl_add);
    return *this;
}

tnl_vector operator*(const tnl_implicit_matrix<double>& A, tnl_const_vector_view x) {
    // The result is sized up front because mult checks lengths and does not resize.
    tnl_vector y(A->rows());
    A->mult(x, y);
    return y;
}

tnl_implicit_matrix<double> operator*(double s, const tnl_implicit_matrix<double>& A) {
    return std::make_shared<tnl_implicit_matrix_scale_impl<double>>(A, s);
}

tnl_implicit_matrix<double> operator*(const tnl_implicit_matrix<double>& A,
                                      const tnl_implicit_matrix<double>& B) {
    return std::make_shared<tnl_implicit_matrix_product_impl<double>>(A, B);
}

// The member templates are defined in this source file, so other files can link only to what is
// instantiated here. The base class accepts nothing but double.
template class tnl_implicit_matrix<double>;
template class tnl_implicit_matrix_scale_impl<double>;
template class tnl_implicit_matrix_sum_impl<double>;
template class tnl_implicit_matrix_product_impl<double>;
template class tnl_implicit_matrix_diag_impl<double>;
template class tnl_implicit_matrix_AtA_impl<double>;
template class tnl_implicit_matrix_identity_impl<double>;
template class tnl_implicit_matrix_stack_impl<double>;
