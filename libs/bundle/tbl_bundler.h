#pragma once

#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "libs/bundle/tbl_bundle_hessian.h"
#include "libs/bundle/tbl_prior.h"
#include "libs/bundle/tbl_reprojection.h"
#include "libs/numerics/tnl_trust_region_newton.h"

/// Moves a scene so as to minimise its robust reprojection cost plus any weighted priors.
///
/// Call `iterate` until it returns true, then read the results from the scene's arrays. Everything
/// passed in is borrowed and must outlive the bundler. A breakdown throws tnl_exception, after
/// which the scene may hold a trial step.
class tbl_bundler : public tnl_cost_function<double> {
public:
    enum state : int {
        incomplete = 0,
        converged = 1,
        dodgy = 2,  ///< Out of iterations, or no step lowers the cost.
        failed = 3,
    };

    /// `metric` chooses the minimiser; without one, the reprojection term does.
    tbl_bundler(tbl_scene* scene, const tbl_track_set* tracks, tbl_reprojection* reprojection,
                std::optional<tnl_step_metric> metric = {});

    /// Throws tnl_exception after the first `iterate`.
    void add_prior(tbl_prior* prior, double weight);
    /// Its settings and counters.
    tnl_trust_region_newton& minimiser() { return _minimiser; }

    /// One step, written back to the scene. True when finished.
    bool iterate();
    state status() const;
    /// Why the adjustment finished; empty while it goes on.
    std::string status_text() const;
    double cost() const { return _current.total; }
    /// As it was at the start, until the adjustment finishes.
    double robust_rms() const { return _current.rms; }

    /// A factor, such as pixels for each unit of residual, for the report's "scaled" figures.
    void set_scale(double scale) { _scale = scale; }
    std::ostream& print_progress(std::ostream& stream) const;
    std::ostream& print_report(std::ostream& stream) const;
    /// Only says that there is no serial form.
    std::ostream& serialize(std::ostream& stream) const;

    /// The scene's parameters, then the local ones of each prior.
    int n_unknowns() const override { return static_cast<int>(_x.size()); }
    void compute_f(const tnl_vector& x, double& f) override;
    void compute_f_g(const tnl_vector& x, double& f, tnl_vector& g) override;
    void compute_f_g_H(const tnl_vector& x, double& f, tnl_vector& g,
                       tnl_hessian<double>& H) override;

private:
    struct prior_term {
        tbl_prior* prior;
        double weight;
        int offset;
    };
    struct costs {
        double total = 0;
        double priors = 0;
        double rms = 0;
    };

    void get_parameters(tnl_vector& x) const;
    void set_parameters(const tnl_vector& x);
    tnl_vector_view scene_part(tnl_vector& gradient) const;
    double prior_cost() const;
    costs measure() const;
    std::string outcome() const;

    tbl_scene* _scene;
    tbl_reprojection* _reprojection;
    std::vector<prior_term> _priors;
    tnl_trust_region_newton _minimiser;
    std::shared_ptr<tbl_bundle_hessian> _hessian = std::make_shared<tbl_bundle_hessian>();
    tbl_diagonal_blocks _blocks;
    tnl_vector _x;

    tnl_newton_status _ending = tnl_unfinished;
    int _iterations = 0;
    float _total_ms = 0;
    costs _initial;
    costs _current;
    double _previous_total = 0;
    double _scale = 1.0;
};
