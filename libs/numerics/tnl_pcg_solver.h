#pragma once

#include "libs/numerics/tnl_implicit_matrix.h"

/// Multiplies by the inverse of a symmetric positive definite M.
template <class T>
class tnl_symmetric_preconditioner_impl {
public:
    virtual ~tnl_symmetric_preconditioner_impl() = default;

    virtual int size() const = 0;

    /// y = M^-1 x. Throws tnl_exception unless both have the right length.
    void apply(tnl_const_vector_view x, tnl_vector_view y) const {
        tnl_require(x.size() == size() && y.size() == size());
        do_apply(x, y);
    }

protected:
    virtual void do_apply(tnl_const_vector_view x, tnl_vector_view y) const = 0;
};

/// The identity.
template <class T>
class tnl_dummy_preconditioner_impl : public tnl_symmetric_preconditioner_impl<T> {
public:
    explicit tnl_dummy_preconditioner_impl(int n) : _n(n) {}

    int size() const override { return _n; }

private:
    void do_apply(tnl_const_vector_view x, tnl_vector_view y) const override { y = x; }

    int _n;
};

/// Solves symmetric positive definite systems of one size by conjugate gradients.
class tnl_pcg_solver {
public:
    explicit tnl_pcg_solver(int n) : _n(n) {}

    /// Improves `x` until |M^-1 (b - A x)| <= `tolerance` |M^-1 b|, and says whether that was
    /// reached. It gives up after `max_iterations`, or on a direction in which A is flat; `x` is
    /// then the last iterate. Throws tnl_exception for a wrong size.
    bool solve(const tnl_implicit_matrix<double>& A, const tnl_vector& b, tnl_vector& x,
               int max_iterations, double tolerance,
               const tnl_symmetric_preconditioner_impl<double>& M) const;
    /// The same without a preconditioner.
    bool solve(const tnl_implicit_matrix<double>& A, const tnl_vector& b, tnl_vector& x,
               int max_iterations, double tolerance) const;

private:
    int _n;
};
