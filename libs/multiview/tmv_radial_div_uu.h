#pragma once

#include "libs/numerics/tnl_matrix.h"

/// Maps pixels through a lens. Where a point has no image the outputs are unchanged.
class tmv_radial_model_base {
public:
    virtual ~tmv_radial_model_base() = default;

    virtual bool undistort(double x, double y, double& out_x, double& out_y) const = 0;
    virtual bool distort(double x, double y, double& out_x, double& out_y) const = 0;

    virtual void undistort_point(const tnl_vector_2& in, tnl_vector_2& out) const {
        undistort(in.x(), in.y(), out.x(), out.y());
    }
    virtual void distort_point(const tnl_vector_2& in, tnl_vector_2& out) const {
        distort(in.x(), in.y(), out.x(), out.y());
    }
};

/// The arguments of tmv_radial_div_uu::set.
struct tmv_radial_lens {
    int width;
    int height;
    double sx;
    double sy;
    double cx;
    double cy;
    double k;
};

/// The division model: an offset from the centre is divided by 1 + k rho^2, where rho is the length
/// of the undistorted offset in image widths. The identity until it is set.
class tmv_radial_div_uu : public tmv_radial_model_base {
public:
    /// rho^2 = dx^2 / W^2 + dy^2 sy^2 / (sx^2 Hh^2); square pixels have sx = W and sy = Hh.
    virtual void set(double cx, double cy, double k, double W, double Hh, double sx, double sy);
    virtual void set_from_lens(const tmv_radial_lens& lens);

    /// False beyond the largest radius that a positive k can give.
    bool undistort(double x, double y, double& out_x, double& out_y) const override;
    /// False where k rho^2 is outside [-0.999, 1].
    bool distort(double x, double y, double& out_x, double& out_y) const override;

private:
    double k_rho2(double dx, double dy) const { return _kA * dx * dx + _kB * dy * dy; }

    double _cx = 0;
    double _cy = 0;
    double _kA = 0;
    double _kB = 0;
};
