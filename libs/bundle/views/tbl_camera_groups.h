#pragma once

#include <vector>

#include "libs/bundle/tbl_lens_model.h"
#include "libs/bundle/tbl_parameter_group.h"
#include "libs/bundle/tbl_types.h"

// The parameter groups of the cameras that took a set of pictures. Bad indices and lengths throw
// tnl_exception, as does a calibration that is not upper triangular with a last entry of 1.

/// Cameras [H | 0]. Their nine parameters start at unit length; the scale stays free.
class tbl_group_H : public tbl_uniform_group<tbl_P, 9> {
public:
    explicit tbl_group_H(const std::vector<tnl_matrix_3x3>& homographies);

    void get_values(std::span<tbl_P> out) const override;
    void get_jacobians(std::span<tnl_matrix> out) const override;
};

/// Rotations, each moved by an increment. The Jacobian is taken at a zero increment, so it is exact
/// after `commit`.
class tbl_group_R : public tbl_uniform_group<tbl_R, 3> {
public:
    explicit tbl_group_R(const std::vector<tbl_R>& rotations);

    void get_values(std::span<tbl_R> out) const override;
    void get_jacobians(std::span<tnl_matrix> out) const override;
    void commit() override;

private:
    std::vector<tbl_R> _bases;
};

/// Camera centres, whose parameters are their images under `tbl_normalising_transform`.
class tbl_group_t : public tbl_uniform_group<tbl_t, 3> {
public:
    explicit tbl_group_t(const std::vector<tbl_t>& centres);

    void get_values(std::span<tbl_t> out) const override;
    void get_jacobians(std::span<tnl_matrix> out) const override;

private:
    double _scale;
    tnl_vector_3 _offset;
};

/// One calibration for `count` cameras, with fx free and fy / fx kept.
class tbl_group_K_const_f : public tbl_shared_group<tbl_K> {
public:
    tbl_group_K_const_f(const tnl_matrix_3x3& K, int count);

    void get_values(std::span<tbl_K> out) const override;
    void get_shared_jacobians(std::span<tnl_matrix> out) const override;
    void get_shared_parameters(tnl_vector_view x) const override;
    void set_shared_parameters(tnl_const_vector_view x) override;

private:
    tbl_K _K;
    double _aspect;
};

/// Calibrations that stay as they are.
class tbl_group_K_fixed : public tbl_parameter_group<tbl_K> {
public:
    tbl_group_K_fixed(const tnl_matrix_3x3& K, int count);
    explicit tbl_group_K_fixed(const std::vector<tnl_matrix_3x3>& calibrations);

    int size() const override { return static_cast<int>(_calibrations.size()); }
    void get_values(std::span<tbl_K> out) const override;

private:
    std::vector<tbl_K> _calibrations;
};

/// One borrowed lens for `count` cameras. The adjustment changes the lens itself.
class tbl_group_lens_const : public tbl_shared_group<tbl_lens_model*> {
public:
    tbl_group_lens_const(tbl_lens_model* lens, int count);

    void get_values(std::span<tbl_lens_model*> out) const override;
    void get_shared_parameters(tnl_vector_view x) const override;
    void set_shared_parameters(tnl_const_vector_view x) override;

private:
    tbl_lens_model* _lens;
};
