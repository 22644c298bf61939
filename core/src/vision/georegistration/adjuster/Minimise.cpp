// The only file that includes Ceres, which is slow to compile.
//
// Ceres writes some complaints to the error stream whatever its options say, and only process-wide
// flags would stop it. So it is given no cause: no residual that is not finite, no block that it
// does not hold, no more threads than processors, and no system too weakly damped to factorise.

#include "core/src/vision/georegistration/adjuster/Minimise.h"

#include <ceres/autodiff_cost_function.h>
#include <ceres/loss_function.h>
#include <ceres/manifold.h>
#include <ceres/problem.h>
#include <ceres/solver.h>

#include <algorithm>
#include <deque>
#include <thread>

namespace Halvor {
namespace {

/// Enough for points that mismatches draw to infinity; other problems take some ten.
constexpr int kMaxIterations = 500;
/// A step that lowers the cost by a smaller share is the last one, and so are `kPatience` steps
/// that together lower it by less than `kWorthwhile`. Among mismatches, one poor step says little.
constexpr double kSettled = 1e-9;
constexpr int kPatience = 50;
constexpr double kWorthwhile = 1e-5;
constexpr unsigned int kThreads = 2;
constexpr double kLargestTrustRegion = 1e10;

bool isFinite(double value) {
    return std::isfinite(value);
}

template <int N>
bool isFinite(const ceres::Jet<double, N>& value) {
    return std::isfinite(value.a + value.v.sum());
}

/// Rejects the step that leads to a residual that is not finite.
template <class Functor>
struct Finite {
    Functor functor;

    template <class... T>
    bool operator()(T*... blocksAndResidual) const {
        const auto* residual = std::get<sizeof...(T) - 1>(std::tuple(blocksAndResidual...));
        return functor(blocksAndResidual...) && std::all_of(residual, residual + Functor::kSize,
                                                            [](auto& r) { return isFinite(r); });
    }
};

/// Moves a point by parts of its distance from a camera, and in proportion to its closeness rather
/// than its distance. So a point that is far away, or at infinity, is only a few steps off.
class SeenPoint : public ceres::Manifold {
public:
    explicit SeenPoint(const Vector3& camera) : _camera(camera.data()) {}

    int AmbientSize() const override { return 3; }
    int TangentSize() const override { return 3; }

    bool Plus(const double* point, const double* delta, double* moved) const override {
        const Eigen::Vector3d ray = rayTo(point), step(delta);
        const double closeness = 1 - ray.normalized().dot(step);
        Eigen::Vector3d::Map(moved) = _camera + ray + ray.norm() / closeness * step;
        return closeness != 0;
    }
    bool PlusJacobian(const double* point, double* jacobian) const override {
        Eigen::Matrix3d::Map(jacobian) = rayTo(point).norm() * Eigen::Matrix3d::Identity();
        return true;
    }
    bool Minus(const double* moved, const double* point, double* delta) const override {
        const Eigen::Vector3d ray = rayTo(point), way = (rayTo(moved) - ray) / ray.norm();
        Eigen::Vector3d::Map(delta) = way / (1 + ray.normalized().dot(way));
        return true;
    }
    bool MinusJacobian(const double* point, double* jacobian) const override {
        Eigen::Matrix3d::Map(jacobian) = Eigen::Matrix3d::Identity() / rayTo(point).norm();
        return true;
    }

private:
    Eigen::Vector3d rayTo(const double* point) const { return Eigen::Vector3d(point) - _camera; }

    Eigen::Vector3d _camera;
};

/// Ends a minimisation whose steps still gain something, but together next to nothing.
class Progress : public ceres::IterationCallback {
public:
    ceres::CallbackReturnType operator()(const ceres::IterationSummary& iteration) override {
        // That of a rejected step is higher.
        const double cost =
            _costs.empty() ? iteration.cost : std::min(_costs.back(), iteration.cost);
        _costs.push_back(cost);
        if (_costs.size() <= kPatience) return ceres::SOLVER_CONTINUE;
        const double before = _costs[_costs.size() - 1 - kPatience];
        return before - cost < kWorthwhile * cost ? ceres::SOLVER_TERMINATE_SUCCESSFULLY
                                                  : ceres::SOLVER_CONTINUE;
    }

private:
    std::vector<double> _costs;
};

class Minimiser {
public:
    explicit Minimiser(BundleProblem& bundle) : _problem(problemOptions()) {
        bundle.forEachTerm([this](TermKind, int, bool robust, const auto& functor,
                                  auto&... blocks) { addTerm(robust, functor, blocks...); });
        for (auto& point : bundle.points) {
            _hasFreePoints |= declare(point.position, kEliminated, point.isFixed) && !point.isFixed;
        }
        for (const auto& seen : bundle.observations) {
            double* const point = bundle.points[seen.ptIdx].position.data();
            if (_problem.HasManifold(point)) continue;
            _problem.SetManifold(point,
                                 &_seenPoints.emplace_back(bundle.cameras[seen.camIdx].centre));
        }
        for (auto& point : bundle.tiePoints) declare(point.position, kEliminated, true);
        for (auto& camera : bundle.cameras) {
            declare(camera.focalScale, kKept, camera.isFixed);
            declare(camera.rotation, kKept, camera.isFixed);
        }
        declare(bundle.angleBias, kKept, !bundle.estimateAngleBias);
    }

    ceres::Solver::Summary run() {
        ceres::Solver::Options options;
        options.max_num_iterations = kMaxIterations;
        options.function_tolerance = kSettled;
        options.max_trust_region_radius = kLargestTrustRegion;
        options.num_threads = std::clamp(std::thread::hardware_concurrency(), 1u, kThreads);
        options.logging_type = ceres::SILENT;
        options.linear_solver_type = _hasFreePoints ? ceres::DENSE_SCHUR : ceres::DENSE_QR;
        if (_hasFreePoints) options.linear_solver_ordering = _ordering;

        Progress progress;
        options.callbacks = {&progress};

        ceres::Solver::Summary summary;
        ceres::Solve(options, &_problem, &summary);
        return summary;
    }

private:
    enum SchurGroup { kEliminated, kKept };

    static ceres::Problem::Options problemOptions() {
        ceres::Problem::Options options;
        options.loss_function_ownership = ceres::DO_NOT_TAKE_OWNERSHIP;
        options.manifold_ownership = ceres::DO_NOT_TAKE_OWNERSHIP;
        return options;
    }

    template <class Functor, std::size_t... Sizes>
    void addTerm(bool robust, const Functor& functor, std::array<double, Sizes>&... blocks) {
        using Cost = ceres::AutoDiffCostFunction<Finite<Functor>, Functor::kSize, int{Sizes}...>;
        _problem.AddResidualBlock(new Cost(new Finite<Functor>{functor}), robust ? &_loss : nullptr,
                                  blocks.data()...);
    }

    /// False for a block that no term depends on.
    template <std::size_t Size>
    bool declare(std::array<double, Size>& block, SchurGroup group, bool isFixed) {
        if (!_problem.HasParameterBlock(block.data())) return false;
        if (Size == std::tuple_size_v<Quaternion>) _problem.SetManifold(block.data(), &_rotations);
        if (isFixed) _problem.SetParameterBlockConstant(block.data());
        _ordering->AddElementToGroup(block.data(), group);
        return true;
    }

    ceres::HuberLoss _loss{kHuberThreshold};
    ceres::QuaternionManifold _rotations;
    std::deque<SeenPoint> _seenPoints;
    ceres::Problem _problem;
    std::shared_ptr<ceres::ParameterBlockOrdering> _ordering =
        std::make_shared<ceres::ParameterBlockOrdering>();
    bool _hasFreePoints = false;
};

}  // namespace

Outcome minimise(BundleProblem& bundle, quarnel::vision::BundleAdjusterReport& report) {
    const ceres::Solver::Summary summary = Minimiser(bundle).run();
    report.numThreadsUsed = summary.num_threads_used;
    report.numIterations = static_cast<int>(summary.iterations.size());
    report.residualEvaluationTimeMs = 1000 * summary.residual_evaluation_time_in_seconds;
    report.jacobianEvaluationTimeMs = 1000 * summary.jacobian_evaluation_time_in_seconds;
    report.linearSolverTimeMs = 1000 * summary.linear_solver_time_in_seconds;
    if (!summary.IsSolutionUsable()) return Outcome::Unusable;
    return summary.termination_type == ceres::NO_CONVERGENCE ? Outcome::Unfinished
                                                             : Outcome::Settled;
}

}  // namespace Halvor
