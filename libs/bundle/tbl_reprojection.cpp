/*
 * Turns the residuals and Jacobian that a derived class fills in into a Huber cost, its gradient
 * and curvature, least-squares systems and error statistics. Evaluation refreshes the residuals,
 * sets the inlier flags and sums the cost; the curvature, the linear solve and the track queries
 * then read that shared state, so they describe the parameters evaluated last. The Jacobian is
 * computed separately and must follow an evaluation at the same parameters. The gradient checks
 * move the scene for trial costs, then evaluate it again at its old parameters so that residuals
 * and flags match it once more.
 */
#include "libs/bundle/tbl_reprojection.h"

#include <algorithm>
#include <cmath>
#include <compare>
#include <numeric>
#include <ostream>
#include <random>
#include <ranges>

#include "libs/numerics/tnl_implicit_operators.h"

namespace {

/// The part of its curvature that an outlier keeps along its residual, where its cost is straight.
/// With none, a point whose observations are all outliers asks for an endless step, which leaves no
/// room within the trust region for anything else to move.
constexpr double kOutlierStiffness = 0.01;

// A track's observations lie side by side in the track set, so a start of 5 and a length of 3 give
// the indices 5, 6 and 7.
auto indices_of(const tbl_track_set& tracks, int track) {
    const int start = tracks.track_start(track);
    return std::views::iota(start, start + tracks.track_length(track));
}

/// A fixed pseudo-random unit vector that is zero outside a range, scaled to the parameters `x`.
tnl_vector probe_direction(const tnl_vector& x, int first, int count) {
    // The constant seed gives the same direction on each run, so a failing gradient check can be
    // repeated.
    std::mt19937 generator(0);
    std::uniform_real_distribution<double> uniform(-1.0, 1.0);
    tnl_vector direction = tnl_vector::Zero(x.size());
    for (int k = first; k < first + count; ++k) {
        // The offset of 1 lets a parameter that is zero move as well. Before normalising, one at
        // 1000 moves by up to 1001 and one at zero by up to 1.
        direction[k] = (std::abs(x[k]) + 1) * uniform(generator);
    }
    return direction.normalized();
}

tnl_vector parameters_of(const tbl_scene& scene) {
    tnl_vector x(scene.n_parameters());
    scene.get_parameters(x);
    return x;
}

}  // namespace

tbl_reprojection::tbl_reprojection(tbl_scene* scene, const tbl_track_set* tracks)
    : _scene(scene), _tracks(tracks) {
    tnl_require(scene && tracks && tracks->n_tracks() == scene->n_points());
    const int count = tracks->n_observations();
    // The size of `_residuals` is what `n_observations` reports, so the arrays must be sized
    // before `observations` and `update_weights` are called below.
    _camera_points.assign(count, tnl_vector_3::Zero());
    _residuals.assign(count, tnl_vector_2::Zero());
    _inliers.assign(count, false);
    for (const tbl_observation& observation : observations()) {
        // Thresholds are copied here once, whereas `update_weights` can fetch the weights again. A
        // single nonzero threshold makes the whole problem robust.
        _thresholds.push_back(observation.threshold);
        _robust = _robust || observation.threshold != 0;
    }
    update_weights();
}

std::span<const tbl_observation> tbl_reprojection::observations() const {
    tnl_require(_tracks->n_observations() == n_observations());
    return _tracks->observations();
}

void tbl_reprojection::update_weights() {
    _weights.resize(n_observations());
    std::ranges::transform(observations(), _weights.begin(), &tbl_observation::weight);
}

double tbl_reprojection::evaluate() {
    compute_residuals();
    double cost = 0;
    // The flags start out false, so without thresholds they must be set here for the inlier
    // statistics to count the observations.
    if (!_robust) std::fill(_inliers.begin(), _inliers.end(), true);
    for (int i = 0; i < n_observations(); ++i) {
        const double squared = _residuals[i].squaredNorm();
        const double c = _thresholds[i];
        const bool inlier = c == 0 || squared < c * c;
        if (_robust) _inliers[i] = inlier;
        // The two branches meet at the threshold. With w = 1 and c = 2, a residual of length 2
        // costs 4 either way, while one of length 5 costs 2 * (10 - 2) = 16 instead of 25.
        cost += _weights[i] * (inlier ? squared : c * (2 * std::sqrt(squared) - c));
    }
    // Exactly half is not enough: 2 outliers among 4 observations leave this false, 3 among 5 set
    // it.
    _mostly_outliers = 2 * std::ranges::count(_inliers, false) > n_observations();
    return cost;
}

void tbl_reprojection::robust_cost(double& cost) {
    cost = evaluate();
}

double tbl_reprojection::influence(int i) const {
    // An outlier's gradient keeps the constant length 2 w c: with w = 1, c = 2 and length 5 the
    // factor is 0.8, and 0.8 * 5 = 4. The division is by a nonzero length, since an outlier has a
    // nonzero threshold and is at least that long.
    return 2 * _weights[i] * (_inliers[i] ? 1.0 : _thresholds[i] / _residuals[i].norm());
}

tnl_matrix_2x2 tbl_reprojection::curvature(int i) const {
    tnl_matrix_2x2 shape = tnl_matrix_2x2::Identity();
    // Far from the minimum the straight costs will soon bend, and steps that trust them overshoot.
    if (!_inliers[i] && !_mostly_outliers) {
        const tnl_vector_2& r = _residuals[i];
        // Removes 99% of the curvature along the residual and leaves that across it. For r = (5,
        // 0), w = 1 and c = 2 the result is 0.8 * diag(0.01, 1) = diag(0.008, 0.8).
        shape -= (1 - kOutlierStiffness) * r * r.transpose() / r.squaredNorm();
    }
    return shape * influence(i);
}

bool tbl_reprojection::solve_hessian(const tbl_diagonal_blocks& blocks, tnl_const_vector_view x,
                                     tnl_vector_view y) {
    tnl_require(_jacobian != nullptr);
    // The solver is built once and later solves hand it no Jacobian, so a derived class must
    // refill the same matrix object and not put another in its place.
    if (!_solver) _solver = std::make_unique<tbl_schur_solver>(*_jacobian);
    std::vector<tnl_matrix_2x2> weights(n_observations());
    // These weights come from the last evaluation but the Jacobian from the last
    // `compute_jacobian`, so a trial cost at other parameters in between would mix two states.
    for (int i = 0; i < n_observations(); ++i) weights[i] = curvature(i);
    return _solver->solve(weights, blocks, x, y);
}

void tbl_reprojection::cost_and_gradient(double& cost, tnl_vector_view gradient) {
    // The evaluation comes first because `compute_jacobian` relies on current residuals, and
    // `influence` on current flags.
    cost = evaluate();
    compute_jacobian();
    tnl_vector scaled(2 * n_observations());
    for (int i = 0; i < n_observations(); ++i) {
        // By the chain rule the gradient is the transposed Jacobian times the derivative of the
        // cost by each residual.
        scaled.segment<2>(2 * i) = influence(i) * _residuals[i];
    }
    tnl_require(_jacobian != nullptr);
    _jacobian->transpose_mult(scaled, gradient);
}

void tbl_reprojection::cost_gradient_and_hessian(double& cost, tnl_vector_view gradient,
                                                 tnl_implicit_matrix<double>& hessian,
                                                 tbl_diagonal_blocks& blocks) {
    cost_and_gradient(cost, gradient);

    // One symmetric 2x2 weight for each observation, as the bands of a tridiagonal matrix.
    tnl_vector diagonal(2 * n_observations());
    // Entry 2i couples the two rows of observation i; the odd entries would couple neighbouring
    // observations and stay zero. Three observations give 5 entries, of which 0, 2 and 4 are
    // filled. The maximum keeps the size from being -1 when there are no observations.
    tnl_vector beside = tnl_vector::Zero(std::max(2 * n_observations() - 1, 0));
    for (int i = 0; i < n_observations(); ++i) {
        const tnl_matrix_2x2 weight = curvature(i);
        diagonal.segment<2>(2 * i) = weight.diagonal();
        beside[2 * i] = weight(0, 1);
    }

    using normal_operator = tnl_implicit_matrix_AtA_impl<double>;
    if (_robust) {
        // The blocks must be computed before the bands are moved into the operator.
        _jacobian->jtwj_diagonal_blocks_2x2(diagonal, beside, blocks);
        hessian =
            std::make_shared<normal_operator>(_jacobian, std::move(diagonal), std::move(beside));
    } else {
        // Without thresholds each curvature is a multiple of the identity, so the band beside the
        // diagonal is zero and can be left out.
        _jacobian->jtwj_diagonal_blocks(diagonal, blocks);
        hessian = std::make_shared<normal_operator>(_jacobian, std::move(diagonal));
    }
}

tnl_vector tbl_reprojection::row_weights() const {
    // Both rows of an observation share its weight: rows 4 and 5 take weight 2.
    return tnl_vector::NullaryExpr(2 * n_observations(),
                                   [this](Eigen::Index row) { return _weights[row / 2]; });
}

void tbl_reprojection::weighted_residuals(tnl_vector& residuals) {
    evaluate();
    residuals.resize(2 * n_observations());
    for (int i = 0; i < n_observations(); ++i) {
        // The root makes the plain sum of squares equal the weighted one: w = 4 and r = (3, 4)
        // give (6, 8), and 100 = 4 * 25.
        residuals.segment<2>(2 * i) = std::sqrt(_weights[i]) * _residuals[i];
    }
}

void tbl_reprojection::weighted_jacobian(tnl_vector& residuals,
                                         tnl_implicit_matrix<double>& jacobian) {
    // This also evaluates the scene, which `compute_jacobian` needs beforehand.
    weighted_residuals(residuals);
    compute_jacobian();
    const tnl_implicit_matrix<double> scaling =
        std::make_shared<tnl_implicit_matrix_diag_impl<double>>(row_weights().cwiseSqrt());
    jacobian = scaling * tnl_implicit_matrix<double>(_jacobian);
}

void tbl_reprojection::weighted_normal_blocks(tnl_vector& residuals,
                                              tnl_implicit_matrix<double>& jacobian,
                                              tbl_diagonal_blocks& blocks) {
    weighted_jacobian(residuals, jacobian);
    // Takes the full weights, not their roots, because the root enters twice when the scaled
    // Jacobian is multiplied by its own transpose. The factor 2 of the robust Hessian is absent
    // here.
    _jacobian->jtwj_diagonal_blocks(row_weights(), blocks);
}

double tbl_reprojection::rms_of(double cost) const {
    return std::sqrt(cost / std::accumulate(_weights.begin(), _weights.end(), 0.0));
}

double tbl_reprojection::inlier_rms() {
    evaluate();
    double sum = 0;
    for (int i = 0; i < n_observations(); ++i) {
        if (_inliers[i]) sum += _weights[i] * _residuals[i].squaredNorm();
    }
    // Divides by the number of inliers, where `rms_of` divides by the total weight.
    return std::sqrt(sum / static_cast<double>(std::ranges::count(_inliers, true)));
}

double tbl_reprojection::inlier_fraction() {
    evaluate();
    return static_cast<double>(std::ranges::count(_inliers, true)) / n_observations();
}

double tbl_reprojection::weighted_length(int i) const {
    return std::sqrt(_weights[i]) * _residuals[i].norm();
}

double tbl_reprojection::max_residual() {
    evaluate();
    if (_residuals.empty()) return 0.0;
    // The search compares unweighted lengths, and the weight is applied only to the winner.
    // Lengths 3 with weight 1 and 2 with weight 4 return 3, although `largest_residuals` would put
    // 4 first.
    const auto longest = std::ranges::max_element(
        _residuals, {}, [](const tnl_vector_2& residual) { return residual.squaredNorm(); });
    return weighted_length(static_cast<int>(longest - _residuals.begin()));
}

void tbl_reprojection::largest_residuals(std::vector<double>& lengths, int count) {
    evaluate();
    lengths.clear();
    for (int i = 0; i < n_observations(); ++i) lengths.push_back(weighted_length(i));
    // The total order copes with residuals that are not numbers.
    std::ranges::sort(lengths, [](double a, double b) { return std::strong_order(a, b) > 0; });
    // The clamp means that resizing only ever shortens the list: asking for 10 of 4 returns 4, and
    // a negative count returns none.
    lengths.resize(std::clamp(count, 0, n_observations()));
}

double tbl_reprojection::cost_at(const tnl_vector& x) {
    // The scene stays at `x` afterwards, so a caller that only probes must restore it.
    _scene->set_parameters(x);
    return evaluate();
}

double tbl_reprojection::check_gradient(int first, int count, const tnl_vector& x,
                                        const tnl_vector& gradient) {
    // Subtracting `first` avoids the integer overflow that `first + count` could run into.
    tnl_require(first >= 0 && count >= 0 && count <= x.size() - first);
    tnl_require(gradient.size() == x.size());
    constexpr double kStep = 1e-9;
    const tnl_vector before = parameters_of(*_scene);
    const tnl_vector direction = probe_direction(x, first, count);
    const double ahead = cost_at(x + kStep * direction);
    const double behind = cost_at(x - kStep * direction);
    // Returns to the parameters found in the scene, which need not be `x`.
    cost_at(before);
    // A slope of 1.98 from the gradient against 2 from the differences gives 0.01.
    return std::abs(1 - direction.dot(gradient) / ((ahead - behind) / (2 * kStep)));
}

bool tbl_reprojection::gradient_agrees(const std::vector<int>& block_sizes) {
    constexpr double kStep = 1e-6;
    const tnl_vector x = parameters_of(*_scene);
    double here = 0;
    tnl_vector gradient(x.size());
    cost_and_gradient(here, gradient);

    bool agrees = true;
    int first = 0;
    for (const int count : block_sizes) {
        // The runs follow one another from parameter 0, and only one moves at a time, so an error
        // in one block cannot be hidden by another.
        const tnl_vector step = kStep * probe_direction(x, first, count);
        const double ahead = cost_at(x + step);
        const double behind = cost_at(x - step);
        // Half the difference cancels the even terms of the expansion and leaves the slope times
        // the step; `ahead + behind - 2 * here` below cancels the odd ones and leaves the
        // curvature.
        const double rise = (ahead - behind) / 2;
        // Near a minimum the rise itself is no yardstick; the curvature and the rounding are.
        const double allowed =
            1e-4 * std::abs(rise) + 1e-2 * std::abs(ahead + behind - 2 * here) + 1e-12 * here;
        // A comparison with a value that is not a number is false, so such a cost or gradient
        // fails the check.
        agrees = agrees && std::abs(step.dot(gradient) - rise) <= allowed;
        first += count;
    }
    cost_at(x);
    return agrees;
}

void tbl_reprojection::track_residuals(std::vector<tnl_vector_2>& residuals, int track) const {
    residuals.clear();
    for (const int i : indices_of(*_tracks, track)) residuals.push_back(_residuals[i]);
}

void tbl_reprojection::track_inliers(std::vector<bool>& inliers, int track) const {
    inliers.clear();
    for (const int i : indices_of(*_tracks, track)) inliers.push_back(_inliers[i]);
}

double tbl_reprojection::track_inlier_rms(int track) const {
    double sum = 0;
    double count = 0;
    for (const int i : indices_of(*_tracks, track)) {
        if (!_inliers[i]) continue;
        sum += _residuals[i].squaredNorm();
        ++count;
    }
    return std::sqrt(sum / count);
}

void tbl_reprojection::track_worst_inlier_residual(tnl_vector_2& residual, int track) const {
    const auto indices = indices_of(*_tracks, track);
    const auto badness = [this](int i) { return _inliers[i] ? _residuals[i].squaredNorm() : 0.0; };
    residual.setZero();
    // Outliers score 0 and the first maximum wins: an outlier of length 3 followed by inliers of
    // lengths 1 and 2 scores 0, 1, 4 and yields the third. The maximum of an empty range is
    // undefined, hence the test.
    if (!indices.empty()) residual = _residuals[std::ranges::max(indices, {}, badness)];
}

std::vector<int> tbl_reprojection::observations_by_camera(int track) const {
    std::vector<int> last(_scene->n_cameras(), -1);
    for (const int i : indices_of(*_tracks, track)) {
        const int camera = observations()[i].camera;
        tnl_require_index(camera, std::ssize(last));
        // A later observation by the same camera replaces an earlier one, so indices 7 and 9 leave
        // 9.
        last[camera] = i;
    }
    return last;
}

void tbl_reprojection::write_residual_table(std::ostream& stream) const {
    for (int camera = 0; camera < _scene->n_cameras(); ++camera) {
        for (const char* name : {"Rx_", "Ry_", "Obsx_", "Obsy_"}) stream << name << camera << ',';
    }
    stream << std::endl;
    for (int track = 0; track < _tracks->n_tracks(); ++track) {
        for (const int i : observations_by_camera(track)) {
            // The index is tested first because -1 must not reach `_residuals`. The four commas
            // fill the camera's four columns and keep later cameras aligned with the heading.
            if (i < 0 || _residuals[i].x() == 0) {
                stream << ",,,,";
                continue;
            }
            for (const double value : _residuals[i]) stream << value << ',';
            for (const double value : observations()[i].position) stream << value << ',';
        }
        stream << std::endl;
    }
}
