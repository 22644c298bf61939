#pragma once

#include <concepts>
#include <memory>
#include <utility>

#include "libs/numerics/tnl_matrix.h"

/// A linear operator of fixed shape that can only multiply a vector. Operators keep scratch space,
/// so each multiplies on one thread at a time.
template <class T>
class tnl_implicit_matrix_impl {
    static_assert(std::same_as<T, double>);

public:
    virtual ~tnl_implicit_matrix_impl() = default;

    virtual int rows() const = 0;
    virtual int cols() const = 0;

    /// y = A x. Throws tnl_exception, and leaves `y` alone, unless both have the right length.
    void mult(tnl_const_vector_view x, tnl_vector_view y) const {
        tnl_require(x.size() == cols() && y.size() == rows());
        do_mult(x, y);
    }

    /// y = A^T x, likewise.
    void transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const {
        tnl_require(x.size() == rows() && y.size() == cols());
        do_transpose_mult(x, y);
    }

protected:
    virtual void do_mult(tnl_const_vector_view x, tnl_vector_view y) const = 0;
    virtual void do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const = 0;
};

/// Shares an operator. Using a null handle throws tnl_exception.
template <class T>
class tnl_implicit_matrix {
public:
    tnl_implicit_matrix() = default;
    template <class Impl>
    tnl_implicit_matrix(std::shared_ptr<Impl> impl) : _impl(std::move(impl)) {}

    explicit operator bool() const { return _impl != nullptr; }

    const tnl_implicit_matrix_impl<T>* operator->() const {
        tnl_require(_impl != nullptr);
        return _impl.get();
    }

    /// Makes this handle the sum of its operator and `B`.
    tnl_implicit_matrix& operator+=(const tnl_implicit_matrix& B);

private:
    std::shared_ptr<const tnl_implicit_matrix_impl<T>> _impl;
};

tnl_vector operator*(const tnl_implicit_matrix<double>& A, tnl_const_vector_view x);
tnl_implicit_matrix<double> operator*(double s, const tnl_implicit_matrix<double>& A);
tnl_implicit_matrix<double> operator*(const tnl_implicit_matrix<double>& A,
                                      const tnl_implicit_matrix<double>& B);
