#pragma once

#include "libs/multiview/tmv_homogeneous.h"

// Sampson's first-order estimates of how far a correspondence (x1, x2) of homogeneous points must
// move to fit a transform. Errors are squared distances, and not finite for degenerate input.

/// The algebraic error of a correspondence, and its Jacobian by (x1, y1, x2, y2).
struct tmv_sampson_linearisation {
    tnl_matrix_fixed<2, 4> J;
    tnl_matrix_2x2 JJt_inverse;
    tnl_vector_2 epsilon;
};

/// For x2 ~ H x1.
class tmv_H_sampson_metric {
public:
    explicit tmv_H_sampson_metric(const tnl_matrix_3x3& H) : _H(H) {}

    /// For points whose last coordinate is 1.
    tmv_sampson_linearisation linearise(const tnl_vector_3& x1, const tnl_vector_3& x2) const;

    double error(const tnl_vector_3& x1, const tnl_vector_3& x2) const {
        return euclidean_error(tmv_dehomogenize(x1), tmv_dehomogenize(x2));
    }
    /// The same for points that are already dehomogenised.
    double euclidean_error(const tnl_vector_2& x1, const tnl_vector_2& x2) const {
        return terms_at(x1, x2).error();
    }

    /// What to subtract from (x1, y1, x2, y2). Its squared length is the error.
    tnl_vector_4 correction(const tnl_vector_3& x1, const tnl_vector_3& x2) const;

private:
    /// epsilon = (e0, e1) and J = [a b 0 w; c d -w 0], as scalars for the estimators' inner loops.
    struct terms {
        double e0, e1, a, b, c, d, w;

        double m00() const { return a * a + b * b + w * w; }
        double m01() const { return a * c + b * d; }
        double m11() const { return c * c + d * d + w * w; }
        double determinant() const { return m00() * m11() - m01() * m01(); }
        double error() const {
            return (m11() * e0 * e0 - 2 * m01() * e0 * e1 + m00() * e1 * e1) / determinant();
        }
    };

    terms terms_at(const tnl_vector_2& p, const tnl_vector_2& q) const {
        const auto row = [&](int r) { return _H(r, 0) * p.x() + _H(r, 1) * p.y() + _H(r, 2); };
        const double w = row(2);
        return {.e0 = q.y() * w - row(1),
                .e1 = row(0) - q.x() * w,
                .a = q.y() * _H(2, 0) - _H(1, 0),
                .b = q.y() * _H(2, 1) - _H(1, 1),
                .c = _H(0, 0) - q.x() * _H(2, 0),
                .d = _H(0, 1) - q.x() * _H(2, 1),
                .w = w};
    }

    tnl_matrix_3x3 _H;
};

/// For a similarity or affine transform, of which the last row is not read.
class tmv_S_sampson_metric : public tmv_H_sampson_metric {
public:
    explicit tmv_S_sampson_metric(const tnl_matrix_3x3& A);
};

/// For x2^T F x1 = 0.
class tmv_F_sampson_metric {
public:
    explicit tmv_F_sampson_metric(const tnl_matrix_3x3& F) : _F(F), _Ft(F.transpose()) {}

    double error(const tnl_vector_3& x1, const tnl_vector_3& x2) const {
        const tnl_vector_3 a = _F * x1;
        const tnl_vector_2 b = _Ft.topRows<2>() * x2;
        const double e = x2.dot(a);
        return e * e /
               (x2.z() * x2.z() * a.head<2>().squaredNorm() + x1.z() * x1.z() * b.squaredNorm());
    }

private:
    tnl_matrix_3x3 _F;
    tnl_matrix_3x3 _Ft;
};
