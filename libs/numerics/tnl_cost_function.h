#pragma once

#include <memory>
#include <optional>

#include "libs/numerics/tnl_matrix.h"

/// A symmetric matrix H, known only through products. The caller sizes `y`.
class tnl_preconditioned_operator {
public:
    virtual ~tnl_preconditioned_operator() = default;

    /// y = H x.
    virtual void mult(tnl_const_vector_view x, tnl_vector_view y) = 0;
    /// y = M^-1 x, for some M that resembles H.
    virtual void precondition(tnl_const_vector_view x, tnl_vector_view y) = 0;
};

/// The Hessian of a cost function.
template <class T>
class tnl_hessian_impl : public tnl_preconditioned_operator {
public:
    /// Solves H y = x outright, at the price of some dozens of products. False when it cannot.
    virtual bool solve(tnl_const_vector_view /*x*/, tnl_vector_view /*y*/) { return false; }
    /// y = D x, where D is the block diagonal of H.
    virtual void block_diag_mult(tnl_const_vector_view x, tnl_vector_view y) = 0;
};

template <class T>
using tnl_hessian = std::shared_ptr<tnl_hessian_impl<T>>;

/// A function to minimise. The caller sizes the gradient `g`.
template <class T>
class tnl_cost_function {
public:
    virtual ~tnl_cost_function() = default;

    virtual int n_unknowns() const = 0;
    virtual void compute_f_g_H(const tnl_vector& x, T& f, tnl_vector& g, tnl_hessian<T>& H) = 0;
    virtual void compute_f_g(const tnl_vector& x, T& f, tnl_vector& g) = 0;
    virtual void compute_f(const tnl_vector& x, T& f) = 0;

    /// The central second difference of the cost along `d`, with step `h`. `f` is the cost at `x`,
    /// where that is known.
    T curvature_along(const tnl_vector& x, const tnl_vector& d, T h, std::optional<T> f = {}) {
        tnl_require(x.size() == n_unknowns() && d.size() == n_unknowns());
        T ahead = 0, behind = 0;
        compute_f(x + h * d, ahead);
        compute_f(x - h * d, behind);
        if (!f) compute_f(x, f.emplace());
        return (ahead + behind - 2 * *f) / (h * h);
    }
};
