#pragma once

#include <memory>
#include <vector>

#include "libs/bundle/tbl_block_matrix.h"
#include "libs/bundle/tbl_scene.h"

/// States residuals r on the elements of a scene, which add |r|^2 / 2 to the cost.
///
/// The kinds of element are 1 intrinsics, 2 rotations, 3 translations, 4 points and 5 lenses.
/// A prior that uses lenses or has local parameters has a cost but cannot be differentiated.
class tbl_prior_impl {
public:
    /// The scene is borrowed.
    explicit tbl_prior_impl(const tbl_scene_euclidean* scene) : _scene(scene) {}
    virtual ~tbl_prior_impl() = default;

    const tbl_scene_euclidean& scene() const { return *_scene; }

    virtual int n_residuals() const = 0;
    virtual void compute_residuals(tnl_vector_view residuals) = 0;

    virtual int n_local_parameters() const { return 0; }
    virtual void get_local_parameters(tnl_vector_view /*x*/) const {}
    virtual void set_local_parameters(tnl_const_vector_view /*x*/) {}

    /// The elements on which a residual depends. Asked once.
    virtual std::vector<int> elements_of_kind_1(int /*residual*/) const { return {}; }
    virtual std::vector<int> elements_of_kind_2(int /*residual*/) const { return {}; }
    virtual std::vector<int> elements_of_kind_3(int /*residual*/) const { return {}; }
    virtual std::vector<int> elements_of_kind_4(int /*residual*/) const { return {}; }
    virtual std::vector<int> elements_of_kind_5(int /*residual*/) const { return {}; }

    /// The derivative of a residual by the value of each of those elements, one a row.
    /// `rows` arrives zeroed, with 5, 4, 3 or 4 columns.
    virtual void jacobian_of_kind_1(int /*residual*/, Eigen::Ref<tnl_matrix> /*rows*/) {}
    virtual void jacobian_of_kind_2(int /*residual*/, Eigen::Ref<tnl_matrix> /*rows*/) {}
    virtual void jacobian_of_kind_3(int /*residual*/, Eigen::Ref<tnl_matrix> /*rows*/) {}
    virtual void jacobian_of_kind_4(int /*residual*/, Eigen::Ref<tnl_matrix> /*rows*/) {}

private:
    const tbl_scene_euclidean* _scene;
};

/// Turns a prior's derivatives by elements into a Jacobian by the scene's parameters.
class tbl_prior {
public:
    /// `impl` is borrowed.
    explicit tbl_prior(tbl_prior_impl* impl);

    int n_local_parameters() const { return _impl->n_local_parameters(); }
    void get_local_parameters(tnl_vector_view x) const { _impl->get_local_parameters(x); }
    void set_local_parameters(tnl_const_vector_view x) { _impl->set_local_parameters(x); }

    double cost();
    /// `gradient` has the scene's length. Throws tnl_exception for a prior that cannot be
    /// differentiated or names an element that the scene lacks.
    void cost_and_gradient(double& value, tnl_vector_view gradient);
    /// `blocks` are those of J^T J, empty where the prior has no say. `jacobian` is null when the
    /// prior depends on no parameter at all.
    void cost_gradient_jacobian(double& value, tnl_vector_view gradient,
                                tnl_implicit_matrix<double>& jacobian, tbl_diagonal_blocks& blocks);

private:
    /// The elements of one kind on which one residual depends.
    struct dependency {
        int kind;  ///< From 0.
        int residual;
        std::vector<int> elements;
    };

    void assemble_jacobian();

    tbl_prior_impl* _impl;
    std::vector<dependency> _dependencies;
    bool _uses_lenses = false;
    bool _uses_parameters = false;
    tnl_vector _residuals;
    std::shared_ptr<tbl_block_matrix> _jacobian;
};
