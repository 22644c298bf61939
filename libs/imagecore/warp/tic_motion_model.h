#pragma once

#include <memory>
#include <vector>

#include "libs/numerics/tnl_matrix.h"

enum tic_motion_kind : int {
    tic_motion_translation,
    tic_motion_rigid,
    tic_motion_similarity,
    tic_motion_affine,
    tic_motion_projective,
};

/// A map between images with a few parameters, all of which are 0 for the identity. Angles are in
/// radians, and turn anticlockwise on a screen.
class tic_motion_model {
public:
    virtual ~tic_motion_model() = default;

    virtual int n_params() const = 0;
    virtual std::vector<double> get_params() const = 0;
    /// Reads the first `n_params()` values; throws std::out_of_range when there are fewer.
    virtual void set_params(const std::vector<double>& params) = 0;
    virtual tnl_matrix_3x3 to_matrix() const = 0;
    /// Takes from H / H(2, 2) the entries that the model has, and ignores the others.
    virtual void set_from_matrix(const tnl_matrix_3x3& H) = 0;
    virtual int kind() const = 0;

    /// The identity of a kind; null for an unknown one.
    static std::unique_ptr<tic_motion_model> create(int kind);
};

template <tic_motion_kind Kind>
class tic_motion_model_of final : public tic_motion_model {
public:
    tic_motion_model_of() = default;
    explicit tic_motion_model_of(const tnl_matrix_3x3& H) { set_from_matrix(H); }

    int n_params() const override { return kCounts[Kind]; }
    std::vector<double> get_params() const override;
    void set_params(const std::vector<double>& params) override;
    tnl_matrix_3x3 to_matrix() const override;
    void set_from_matrix(const tnl_matrix_3x3& H) override;
    int kind() const override { return Kind; }

private:
    static constexpr int kCounts[] = {2, 3, 4, 6, 8};

    /// The parameters, but with the scale and the diagonal as they are, not less 1.
    std::vector<double> m_values = values_of(tnl_matrix_3x3::Identity());

    static std::vector<double> values_of(const tnl_matrix_3x3& H);
};

/// Parameters: tx, ty.
using tic_motion_model_t = tic_motion_model_of<tic_motion_translation>;
/// tx, ty, angle.
using tic_motion_model_Rt = tic_motion_model_of<tic_motion_rigid>;
/// tx, ty, angle, scale - 1.
using tic_motion_model_sRt = tic_motion_model_of<tic_motion_similarity>;
/// tx, ty, a00 - 1, a01, a10, a11 - 1.
using tic_motion_model_affine = tic_motion_model_of<tic_motion_affine>;
/// Those of the affine model, then h20, h21.
using tic_motion_model_projective = tic_motion_model_of<tic_motion_projective>;
