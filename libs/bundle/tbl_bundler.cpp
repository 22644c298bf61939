/*
 * Presents a scene, its reprojection term and its priors as one cost function, which the
 * trust-region minimiser calls back during each iterate. The compute functions first write the
 * trial parameters into the scene and the priors, because the cost terms are evaluated from there
 * and not from x. iterate therefore writes the parameters back after the step and commits them. It
 * also records the costs and the ending, from which the status, progress line and report are made.
 */
#include "libs/bundle/tbl_bundler.h"

#include <iomanip>
#include <ostream>
#include <sstream>

#include "libs/numerics/timing/Timer.h"

namespace {

struct ending {
    tbl_bundler::state state;
    const char* word;
};

ending describe(tnl_newton_status status) {
    switch (status) {
        case tnl_unfinished: return {tbl_bundler::incomplete, ""};
        case tnl_converged_ftol: return {tbl_bundler::converged, " ftol "};
        case tnl_converged_gtol: return {tbl_bundler::converged, " gtol "};
        case tnl_converged_xtol: return {tbl_bundler::converged, " xtol "};
        case tnl_no_progress: return {tbl_bundler::dodgy, "no progress possible"};
        case tnl_max_iterations: return {tbl_bundler::dodgy, "max iterations"};
    }
    // Any status not listed above counts as a failure.
    return {tbl_bundler::failed, "failure"};
}

/// Prints as "before -> after (decrease)".
struct change {
    double before;
    double after;
    double scale = 1.0;
};

// {10, 8, 0.5} prints as "5 -> 4 (1)"; a cost that rose shows a negative decrease.
std::ostream& operator<<(std::ostream& stream, const change& c) {
    return stream << c.scale * c.before << " -> " << c.scale * c.after << " ("
                  << c.scale * (c.before - c.after) << ")";
}

/// Prints as "scaled value [value]".
struct scaled {
    double value;
    double scale;
};

std::ostream& operator<<(std::ostream& stream, const scaled& s) {
    return stream << s.scale * s.value << " [" << s.value << "]";
}

}  // namespace

tbl_bundler::tbl_bundler(tbl_scene* scene, const tbl_track_set* tracks,
                         tbl_reprojection* reprojection, std::optional<tnl_step_metric> metric)
    : _scene(scene), _reprojection(reprojection) {
    tnl_require(scene && tracks && reprojection);
    // step_metric is called even when `metric` is given, since value_or evaluates its argument, so
    // the null check must come first.
    _minimiser = tnl_trust_region_newton(metric.value_or(reprojection->step_metric()));
    // The length of `_x` is what n_unknowns reports, so it is set here and extended by add_prior.
    _x.setZero(scene->n_parameters());
}

void tbl_bundler::add_prior(tbl_prior* prior, double weight) {
    tnl_require(prior && _iterations == 0);
    // The offset is the length before this prior's own parameters are added. With 100 scene
    // parameters, a prior with 3 gets offset 100 and the next one 103.
    _priors.push_back({prior, weight, n_unknowns()});
    _x.setZero(n_unknowns() + prior->n_local_parameters());
}

bool tbl_bundler::iterate() {
    const Timer timer(true);
    // Read afresh each time, so changes made to the scene between calls are taken up.
    get_parameters(_x);
    _ending = tnl_unfinished;
    // Must come before the step, while the scene still holds its starting values.
    if (_iterations == 0) _initial = _current = measure();

    const bool done = _minimiser.step(*this, _x);
    // The minimiser's last evaluation may have left a trial step in the scene, so the parameters
    // in `_x` are put back before the commit.
    set_parameters(_x);
    _scene->commit();

    _previous_total = _current.total;
    // Only the total is renewed after an ordinary step; the prior share and the rms wait for the
    // measure call at the end.
    _current.total = _minimiser.f;
    if (done) {
        _ending = _minimiser.status;
        _current = measure();
    }
    _total_ms += timer.elapsed_ms();
    // Counted last: if the first step throws, priors can still be added and the next call measures
    // the start again.
    ++_iterations;
    return done;
}

tbl_bundler::state tbl_bundler::status() const {
    return describe(_ending).state;
}

void tbl_bundler::get_parameters(tnl_vector& x) const {
    _scene->get_parameters(x.head(_scene->n_parameters()));
    for (const prior_term& term : _priors) {
        term.prior->get_local_parameters(x.segment(term.offset, term.prior->n_local_parameters()));
    }
}

void tbl_bundler::set_parameters(const tnl_vector& x) {
    tnl_require(x.size() == n_unknowns());
    _scene->set_parameters(x.head(_scene->n_parameters()));
    for (const prior_term& term : _priors) {
        term.prior->set_local_parameters(x.segment(term.offset, term.prior->n_local_parameters()));
    }
}

// The result is a view into `gradient`, so writing to it fills the caller's vector, which must
// outlive it.
tnl_vector_view tbl_bundler::scene_part(tnl_vector& gradient) const {
    tnl_require(gradient.size() == n_unknowns());
    return gradient.head(_scene->n_parameters());
}

double tbl_bundler::prior_cost() const {
    double sum = 0;
    for (const prior_term& term : _priors) sum += term.weight * term.prior->cost();
    return sum;
}

tbl_bundler::costs tbl_bundler::measure() const {
    double reprojection = 0;
    _reprojection->robust_cost(reprojection);
    const double priors = prior_cost();
    // The rms comes from the reprojection cost alone, so priors don't distort it.
    return {reprojection + priors, priors, _reprojection->rms_of(reprojection)};
}

void tbl_bundler::compute_f(const tnl_vector& x, double& f) {
    set_parameters(x);
    _reprojection->robust_cost(f);
    f += prior_cost();
}

void tbl_bundler::compute_f_g(const tnl_vector& x, double& f, tnl_vector& g) {
    set_parameters(x);
    // The priors add to what the reprojection term leaves in f and g, so it has to run first.
    _reprojection->cost_and_gradient(f, scene_part(g));
    for (const prior_term& term : _priors) {
        double value = 0;
        tnl_vector gradient(_scene->n_parameters());
        term.prior->cost_and_gradient(value, gradient);
        f += term.weight * value;
        scene_part(g) += term.weight * gradient;
    }
}

void tbl_bundler::compute_f_g_H(const tnl_vector& x, double& f, tnl_vector& g,
                                tnl_hessian<double>& H) {
    set_parameters(x);
    tnl_implicit_matrix<double> gauss_newton;
    _reprojection->cost_gradient_and_hessian(f, scene_part(g), gauss_newton, _blocks);
    // This drops the priors of the previous evaluation, so it must precede the loop. The bound
    // solver holds the borrowed reprojection pointer.
    _hessian->set_reprojection_term(
        gauss_newton, _blocks, std::bind_front(&tbl_reprojection::solve_hessian, _reprojection));
    for (const prior_term& term : _priors) {
        double value = 0;
        tnl_vector gradient(_scene->n_parameters());
        tnl_implicit_matrix<double> jacobian;
        tbl_diagonal_blocks blocks;
        term.prior->cost_gradient_jacobian(value, gradient, jacobian, blocks);
        f += term.weight * value;
        scene_part(g) += term.weight * gradient;
        // A prior without a Jacobian still counts in the cost and gradient but adds nothing to the
        // Hessian.
        if (jacobian) _hessian->add_prior_term(term.weight, jacobian, blocks);
    }
    // The same Hessian object is refilled on each call, so one obtained earlier changes with the
    // next evaluation.
    H = _hessian;
}

std::string tbl_bundler::status_text() const {
    return describe(_ending).word;
}

std::string tbl_bundler::outcome() const {
    switch (status()) {
        case converged: return status_text();
        case dodgy: return "dodgy ";
        case incomplete: return "incomplete";
        default: return "failed";
    }
}

std::ostream& tbl_bundler::print_progress(std::ostream& stream) const {
    // The line is built in a stream of its own, so the number format, alignment and locale don't
    // leak into the caller's stream.
    std::ostringstream line;
    line.imbue(std::locale::classic());
    line << std::scientific << std::setprecision(3) << std::left
         << "tbl_bundler : f: " << change{_previous_total, _current.total}
         << "  it: " << std::setw(3) << _iterations << "   PCG_it: " << std::setw(3)
         << _minimiser.pcg_iterations << "   TR_it: " << std::setw(3) << _minimiser.tr_iterations
         << "  " << outcome() << " (" << std::right << std::setw(4) << static_cast<int>(_total_ms)
         << " msec)\n";
    return stream << line.str();
}

std::ostream& tbl_bundler::print_report(std::ostream& stream) const {
    const auto line = [&stream](const auto&... items) { (stream << ... << items) << std::endl; };
    line("tbl_bundler report :");
    line("        total cost = ", change{_initial.total, _current.total});
    // The reprojection share isn't stored but found by subtraction: a total of 12 with priors of 2
    // gives 10.
    line("     (reprojection = ", _initial.total - _initial.priors, " -> ",
         _current.total - _current.priors, ")");
    line("           (priors = ", _initial.priors, " -> ", _current.priors, ")");
    line("");
    line(" scaled robust rms = ", change{_initial.rms, _current.rms, _scale}, " [",
         change{_initial.rms, _current.rms}, " ]");
    line(" scaled inlier rms = ", scaled{_reprojection->inlier_rms(), _scale});
    line("  scaled max error = ", scaled{_reprojection->max_residual(), _scale});
    // The gradient takes the factor twice, unlike the residual figures: with a scale of 1000, 1e-6
    // prints as "1 [1e-06]".
    line(" scaled |gradient| = ", scaled{_minimiser.gradient_norm, _scale * _scale});
    line("   inlier fraction = ", _reprojection->inlier_fraction());
    line("");
    line("      Newton steps = ", _minimiser.newton_steps);
    line("    PCG iterations = ", _minimiser.pcg_iterations);
    line("     TR iterations = ", _minimiser.tr_iterations);
    line("           Success = ", status() == converged ? "converged via " : "", outcome());
    line("        Total time = ", static_cast<int>(_total_ms), " msec");
    return stream;
}

std::ostream& tbl_bundler::serialize(std::ostream& stream) const {
    return stream << "tbl_bundler : no serialization support compiled in." << std::endl;
}
