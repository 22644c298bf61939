#pragma once

#include "libs/numerics/tnl_matrix.h"

/// M = Q R, with Q orthogonal and R upper triangular. Their signs are LAPACK's.
class tnl_qr_3x3 {
public:
    explicit tnl_qr_3x3(const tnl_matrix_3x3& M);

    bool valid() const { return _valid; }
    const tnl_matrix_3x3& Q() const { return _Q; }
    const tnl_matrix_3x3& R() const { return _R; }

private:
    tnl_matrix_3x3 _Q;
    tnl_matrix_3x3 _R;
    bool _valid;
};
