#pragma once

#include "libs/numerics/tnl_matrix.h"

/// Dense least squares by the Householder factorisation A = Q R.
class tnl_qr {
public:
    explicit tnl_qr(tnl_const_matrix_view A);

    /// False when the factorisation failed, as it does for an empty or non-finite matrix.
    bool valid() const { return _valid; }

    /// The x that brings A x nearest to `b`. Throws tnl_exception when `b` has the wrong length,
    /// A is wider than high, not `valid()` or has dependent columns, or the result is not finite.
    tnl_vector solve(tnl_const_vector_view b) const;
    /// Likewise; A must be square.
    tnl_matrix inverse() const;

private:
    bool has_independent_columns() const;

    Eigen::MatrixXd _factors;
    tnl_vector _scalars;
    bool _valid = false;
};
