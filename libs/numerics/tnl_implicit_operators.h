/*
 * Composes linear operators into trees whose nodes are themselves operators, so that a result can
 * serve as an operand again. A node holds handles to its operands or its own coefficients, and
 * reports a shape taken from them. The overrides of the product functions are private: callers go
 * through the base class, where lengths are checked. Nodes that need room for intermediate vectors
 * keep it as mutable members, since multiplying is const, and this makes a shared node unfit for
 * two threads at once.
 */
#pragma once

#include <vector>

#include "libs/numerics/tnl_implicit_matrix.h"

// Operators made from others, which they keep alive. Shapes that do not agree throw tnl_exception.

enum tnl_sum_mode : int { tnl_add = 0, tnl_subtract = 1 };

/// s A.
template <class T>
class tnl_implicit_matrix_scale_impl : public tnl_implicit_matrix_impl<T> {
public:
    tnl_implicit_matrix_scale_impl(tnl_implicit_matrix<T> A, T s);

    int rows() const override { return _A->rows(); }
    int cols() const override { return _A->cols(); }

private:
    void do_mult(tnl_const_vector_view x, tnl_vector_view y) const override;
    void do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const override;

    tnl_implicit_matrix<T> _A;
    T _s;
};

/// A + B or A - B.
template <class T>
class tnl_implicit_matrix_sum_impl : public tnl_implicit_matrix_impl<T> {
public:
    // `mode` is an int, so values outside tnl_sum_mode can be passed; the constructor throws on
    // them.
    tnl_implicit_matrix_sum_impl(tnl_implicit_matrix<T> A, tnl_implicit_matrix<T> B,
                                 int mode = tnl_add);

    int rows() const override { return _A->rows(); }
    int cols() const override { return _A->cols(); }

private:
    void do_mult(tnl_const_vector_view x, tnl_vector_view y) const override;
    void do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const override;

    // Keep the operands declared above the scratch vectors: members are initialised in this order,
    // and the vectors take their lengths from `_A`.
    tnl_implicit_matrix<T> _A;
    tnl_implicit_matrix<T> _B;
    // 1 to add and -1 to subtract, so that one formula serves both modes.
    T _sign;
    // Holds B x, with one entry per row; its counterpart below holds B^T x, with one per column.
    mutable tnl_vector _product;
    mutable tnl_vector _transposed_product;
};

/// A B.
template <class T>
class tnl_implicit_matrix_product_impl : public tnl_implicit_matrix_impl<T> {
public:
    tnl_implicit_matrix_product_impl(tnl_implicit_matrix<T> A, tnl_implicit_matrix<T> B);

    int rows() const override { return _A->rows(); }
    int cols() const override { return _B->cols(); }

private:
    void do_mult(tnl_const_vector_view x, tnl_vector_view y) const override;
    void do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const override;

    tnl_implicit_matrix<T> _A;
    tnl_implicit_matrix<T> _B;
    // Holds B x on the way forward and A^T x on the way back. Both have as many entries as `_B`
    // has rows.
    mutable tnl_vector _between;
};

/// diag(d).
template <class T>
class tnl_implicit_matrix_diag_impl : public tnl_implicit_matrix_impl<T> {
public:
    explicit tnl_implicit_matrix_diag_impl(tnl_vector d);

    int rows() const override { return static_cast<int>(_d.size()); }
    int cols() const override { return rows(); }

private:
    void do_mult(tnl_const_vector_view x, tnl_vector_view y) const override;
    void do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const override;

    tnl_vector _d;
};

/// A^T W A, where W is the identity, diag(d), or tridiagonal with `e` beside the diagonal `d`.
template <class T>
class tnl_implicit_matrix_AtA_impl : public tnl_implicit_matrix_impl<T> {
public:
    explicit tnl_implicit_matrix_AtA_impl(tnl_implicit_matrix<T> A);
    tnl_implicit_matrix_AtA_impl(tnl_implicit_matrix<T> A, tnl_vector d);
    tnl_implicit_matrix_AtA_impl(tnl_implicit_matrix<T> A, tnl_vector d, tnl_vector e);

    // The result is square in the columns of `A`, however many rows that has: a 5 by 3 `A` gives a
    // 3 by 3 operator.
    int rows() const override { return _A->cols(); }
    int cols() const override { return _A->cols(); }

private:
    void do_mult(tnl_const_vector_view x, tnl_vector_view y) const override;
    void do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const override;

    tnl_implicit_matrix<T> _A;
    // Empty when W is the identity.
    tnl_vector _d;
    // Entry i links rows i and i + 1 of A x, in both directions. Empty unless W is tridiagonal.
    tnl_vector _e;
    mutable tnl_vector _product;
    // Gets its length from the first weighted product, and stays empty without weights.
    mutable tnl_vector _weighted;
};

/// s I, with `n` rows.
template <class T>
class tnl_implicit_matrix_identity_impl : public tnl_implicit_matrix_diag_impl<T> {
public:
    // Stores `s` once per row and leaves the multiplying to the diagonal operator.
    tnl_implicit_matrix_identity_impl(int n, T s);
};

/// At least one operator, each below the one before.
template <class T>
class tnl_implicit_matrix_stack_impl : public tnl_implicit_matrix_impl<T> {
public:
    explicit tnl_implicit_matrix_stack_impl(std::vector<tnl_implicit_matrix<T>> blocks);

    int rows() const override { return _rows; }
    int cols() const override { return _blocks.front()->cols(); }

private:
    void do_mult(tnl_const_vector_view x, tnl_vector_view y) const override;
    void do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const override;

    std::vector<tnl_implicit_matrix<T>> _blocks;
    // Starts at zero because the constructor adds the height of each block to it.
    int _rows = 0;
    // Holds one block's share of a transposed product, so its length is the common number of
    // columns.
    mutable tnl_vector _term;
};
