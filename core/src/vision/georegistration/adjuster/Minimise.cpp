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

#include <Eigen/Geometry>
#include <algorithm>
#include <deque>
#include <thread>

namespace Halvor {
namespace {

/// Enough for points that mismatches draw to infinity; other problems take some ten.
constexpr int kMaxIterations = 500;
/// A step that lowers the cost by a smaller share is the last one, and so are `kPatience` steps
/// that together change it by less than `kWorthwhile`. At that pace, all the steps that are left
/// would not lower it by a thousandth. Among mismatches, one poor step says little.
constexpr double kSettled = 1e-9;
constexpr int kPatience = 50;
constexpr double kWorthwhile = 1e-4;
constexpr unsigned int kThreads = 2;
constexpr double kWideTrustRegion = 1e4;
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

/// Moves a point across the ray from a camera, and along it by the angle under which the point sees
/// a baseline. Pixels change in proportion to both, so that a point at infinity or behind the
/// camera, where a mismatch belongs, is only a few steps off.
class SeenPoint : public ceres::Manifold {
public:
    SeenPoint(const Eigen::Vector3d& camera, double baseline)
        : _camera(camera), _baseline(baseline) {}

    int AmbientSize() const override { return 3; }
    int TangentSize() const override { return 3; }

    bool Plus(const double* point, const double* delta, double* moved) const override {
        const Eigen::Vector3d ray = rayTo(point);
        const double distance = ray.norm(), turn = std::tan(delta[2]);
        const double reach = (distance + _baseline * turn) / (1 - distance / _baseline * turn);
        Eigen::Vector3d::Map(moved) =
            _camera + reach * (axesAlong(ray) * Eigen::Vector3d(delta[0], delta[1], 1));
        return true;
    }
    bool PlusJacobian(const double* point, double* jacobian) const override {
        const Eigen::Vector3d ray = rayTo(point);
        RowMajor::Map(jacobian) = axesAlong(ray) * rates(ray.norm()).asDiagonal();
        return true;
    }
    bool Minus(const double* moved, const double* point, double* delta) const override {
        const Eigen::Vector3d ray = rayTo(point), to = axesAlong(ray).transpose() * rayTo(moved);
        const double distance = ray.norm(), reach = to.z();
        Eigen::Vector3d::Map(delta) << to.x() / reach, to.y() / reach,
            std::atan((reach - distance) / (_baseline + reach * distance / _baseline));
        return true;
    }
    bool MinusJacobian(const double* point, double* jacobian) const override {
        const Eigen::Vector3d ray = rayTo(point);
        RowMajor::Map(jacobian) =
            rates(ray.norm()).cwiseInverse().asDiagonal() * axesAlong(ray).transpose();
        return true;
    }

private:
    using RowMajor = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;

    Eigen::Vector3d rayTo(const double* point) const { return Eigen::Vector3d(point) - _camera; }
    /// The third is along the ray.
    static Eigen::Matrix3d axesAlong(const Eigen::Vector3d& ray) {
        return Eigen::Quaterniond::FromTwoVectors(Eigen::Vector3d::UnitZ(), ray).toRotationMatrix();
    }
    Eigen::Vector3d rates(double distance) const {
        return {distance, distance, _baseline + distance * distance / _baseline};
    }

    Eigen::Vector3d _camera;
    double _baseline;
};

/// Ends a minimisation whose steps still gain something, but together next to nothing.
class Progress : public ceres::IterationCallback {
public:
    ceres::CallbackReturnType operator()(const ceres::IterationSummary& iteration) override {
        const bool moved = _costs.empty() || iteration.step_is_successful;
        _costs.push_back(moved ? iteration.cost : _costs.back());
        if (_costs.size() <= kPatience) return ceres::SOLVER_CONTINUE;
        const auto [least, greatest] =
            std::minmax_element(_costs.end() - 1 - kPatience, _costs.end());
        return *greatest - *least < kWorthwhile * *least ? ceres::SOLVER_TERMINATE_SUCCESSFULLY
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
        setManifoldsOfPoints(bundle);
        for (auto& point : bundle.tiePoints) declare(point.position, kEliminated, true);
        for (auto& camera : bundle.cameras) {
            declare(camera.focalScale, kKept, camera.isFixed);
            declare(camera.rotation, kKept, camera.isFixed);
        }
        declare(bundle.angleBias, kKept, !bundle.estimateAngleBias);
    }

    ceres::Solver::Summary run(int maxIterations) {
        ceres::Solver::Options options;
        options.max_num_iterations = maxIterations;
        options.initial_trust_region_radius = kWideTrustRegion;
        // The way to the least cost is often a bent valley, and they cut its corners.
        options.use_nonmonotonic_steps = true;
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

    void setManifoldsOfPoints(BundleProblem& bundle) {
        struct View {
            const double* firstCamera = nullptr;
            double baseline = 0;
        };
        std::vector<View> views(bundle.points.size());
        for (const auto& seen : bundle.observations) {
            const double* const camera = bundle.cameras[seen.camIdx].centre.data();
            View& view = views[seen.ptIdx];
            if (!view.firstCamera) view.firstCamera = camera;
            view.baseline = std::max(view.baseline, distance(view.firstCamera, camera));
        }
        for (std::size_t n = 0; n < views.size(); ++n) {
            const auto [camera, baseline] = views[n];
            if (!camera) continue;
            double* const point = bundle.points[n].position.data();
            _seenPoints.emplace_back(Eigen::Vector3d(camera),
                                     baseline > 0 ? baseline : distance(camera, point));
            _problem.SetManifold(point, &_seenPoints.back());
        }
    }
    static double distance(const double* a, const double* b) {
        return (Eigen::Vector3d(a) - Eigen::Vector3d(b)).norm();
    }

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
    Minimiser minimiser(bundle);
    while (true) {
        const int stepsLeft = std::max(0, kMaxIterations - report.numIterations);
        const ceres::Solver::Summary run = minimiser.run(stepsLeft);
        report.numThreadsUsed = run.num_threads_used;
        report.numIterations += static_cast<int>(run.iterations.size());
        report.residualEvaluationTimeMs += 1000 * run.residual_evaluation_time_in_seconds;
        report.jacobianEvaluationTimeMs += 1000 * run.jacobian_evaluation_time_in_seconds;
        report.linearSolverTimeMs += 1000 * run.linear_solver_time_in_seconds;
        if (!run.IsSolutionUsable()) return Outcome::Unusable;
        if (run.termination_type == ceres::NO_CONVERGENCE) return Outcome::Unfinished;

        // Steps that a narrow trust region holds back gain little anywhere.
        const bool wasHeldBack =
            !run.iterations.empty() && run.iterations.back().trust_region_radius < kWideTrustRegion;
        const double gain = run.initial_cost - run.final_cost;
        if (!wasHeldBack || gain <= kWorthwhile * run.final_cost) return Outcome::Settled;
    }
}

}  // namespace Halvor
