#pragma once

#include <vector>

#include "libs/bundle/tbl_lens_model.h"

// The lenses of the head-mounted cameras. Their radial correction s = 1 + k1 r^2 + k2 r^4 is
// evaluated at the observed position, so it never has to be inverted. Depth is not tested: a point
// in the camera's plane gives non-finite results.

/// Compares the projection divided by s with the observation, in normalised image coordinates.
/// Its parameters are k1 and k2.
class tbl_lens_pandrel : public tbl_lens_model {
public:
    tbl_lens_pandrel(double k1, double k2, bool fixed) : _k1(k1), _k2(k2), _fixed(fixed) {}

    tnl_vector_2 residual(const tnl_vector_3& point, const tnl_vector_2& observed) const override;
    tnl_matrix_fixed<2, 3> point_jacobian(const tnl_vector_3& point,
                                          const tnl_vector_2& observed) const override;
    /// 2x2, even when fixed.
    void lens_jacobian(const tnl_vector_3& point, const tnl_vector_2& observed,
                       tnl_matrix& out) const override;

    int n_lens_parameters() const override { return _fixed ? 0 : 2; }
    /// These accept a vector that is too long.
    void get_lens_parameters(tnl_vector_view x) const override;
    void set_lens_parameters(tnl_const_vector_view x) override;

private:
    double _k1;
    double _k2;
    bool _fixed;
};

/// What the lenses that work in pixels share. The principal point is the centre of distortion, and
/// skew is ignored. The parameters are those of f, cx, cy, k1, k2 that are free; f keeps fy / fx.
class tbl_lens_pandrel_pixels : public tbl_lens_model {
public:
    /// `n_radial` of the coefficients are free. A lens with more than two throws tnl_exception when
    /// its parameters are used.
    tbl_lens_pandrel_pixels(const tnl_matrix_3x3& K, double k1, double k2, bool fixed, int n_radial,
                            bool free_principal_point, bool free_focal_length);

    tnl_matrix_3x3 K() const;
    double k1() const { return _values[radial_1]; }
    double k2() const { return _values[radial_2]; }

    void lens_jacobian(const tnl_vector_3& point, const tnl_vector_2& observed,
                       tnl_matrix& out) const override;
    int n_lens_parameters() const override { return static_cast<int>(_free.size()) + _surplus; }
    void get_lens_parameters(tnl_vector_view x) const override;
    void set_lens_parameters(tnl_const_vector_view x) override;

protected:
    /// The derivative of the residual by f, cx, cy, k1 and k2.
    virtual tnl_matrix_fixed<2, 5> full_jacobian(const tnl_vector_3& point,
                                                 const tnl_vector_2& observed) const = 0;

    double f() const { return _values[focal]; }
    /// (1, fy / fx).
    tnl_vector_2 aspect() const { return {1.0, _aspect}; }
    tnl_vector_2 centred(const tnl_vector_2& observed) const {
        return observed - _values.segment<2>(centre_x);
    }

private:
    enum value : int { focal, centre_x, centre_y, radial_1, radial_2 };

    tnl_matrix_3x3 _K;
    double _aspect;
    tnl_vector_fixed<5> _values;
    std::vector<value> _free;
    int _surplus = 0;
};

/// Compares the projection divided by s with the observation, in pixels.
class tbl_lens_pandrel_K : public tbl_lens_pandrel_pixels {
public:
    using tbl_lens_pandrel_pixels::tbl_lens_pandrel_pixels;

    tnl_vector_2 residual(const tnl_vector_3& point, const tnl_vector_2& observed) const override;
    tnl_matrix_fixed<2, 3> point_jacobian(const tnl_vector_3& point,
                                          const tnl_vector_2& observed) const override;

private:
    tnl_matrix_fixed<2, 5> full_jacobian(const tnl_vector_3& point,
                                         const tnl_vector_2& observed) const override;
};

/// Compares the projection, with fx on both axes, with the observation multiplied by s.
class tbl_lens_pandrel_K_raw_rescaling : public tbl_lens_pandrel_pixels {
public:
    using tbl_lens_pandrel_pixels::tbl_lens_pandrel_pixels;

    tnl_vector_2 residual(const tnl_vector_3& point, const tnl_vector_2& observed) const override;
    tnl_matrix_fixed<2, 3> point_jacobian(const tnl_vector_3& point,
                                          const tnl_vector_2& observed) const override;

private:
    tnl_matrix_fixed<2, 5> full_jacobian(const tnl_vector_3& point,
                                         const tnl_vector_2& observed) const override;
};
