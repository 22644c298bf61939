// The only file that includes Ceres, which is slow to compile.
//
// Ceres writes some complaints to the error stream whatever its options say, and only process-wide
// flags would stop it. So it is given no cause: no residual that is not finite, no block that it
// does not hold, no more threads than processors, no system too weakly damped to factorise, and no
// camera without a focal length.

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

/// Moves a point across the ray from the nearest camera that sees it, and along it by the angle
/// under which the point sees a baseline. Pixels change in proportion to both, so that a point at
/// infinity, next to a camera or behind one, where a mismatch belongs, is only a few steps off.
/// Cameras that all stand in one place don't tell its distance, which only a height prior changes.
class SeenPoint : public ceres::Manifold {
public:
    /// `cameras` are the centres of one or more that see it.
    SeenPoint(const double* point, std::vector<Eigen::Vector3d> cameras, bool hasHeight)
        : _cameras(std::move(cameras)) {
        for (const auto& camera : _cameras) {
            _baseline = std::max(_baseline, (camera - _cameras.front()).norm());
        }
        // Rounding sets cameras in one place apart by a tiny share of their way to the origin, amid
        // the points. As a baseline, that would turn the errors of pixels into distances.
        constexpr double kRounding = 1e-7;
        if (_baseline > kRounding * _cameras.front().norm()) return;
        _baseline = rayTo(point).norm();
        _tangentSize = hasHeight ? 3 : 2;
    }

    int AmbientSize() const override { return 3; }
    int TangentSize() const override { return _tangentSize; }

    bool Plus(const double* point, const double* delta, double* moved) const override {
        const Eigen::Vector3d ray = rayTo(point), camera = Eigen::Vector3d(point) - ray;
        const double distance = ray.norm(), turn = _tangentSize == 3 ? std::tan(delta[2]) : 0;
        const double reach = (distance + _baseline * turn) / (1 - distance / _baseline * turn);
        Eigen::Vector3d::Map(moved) =
            camera + reach * (axesAlong(ray) * Eigen::Vector3d(delta[0], delta[1], 1));
        return true;
    }
    bool PlusJacobian(const double* point, double* jacobian) const override {
        const Eigen::Vector3d ray = rayTo(point);
        RowMajor::Map(jacobian, 3, _tangentSize) =
            (axesAlong(ray) * rates(ray.norm()).asDiagonal()).leftCols(_tangentSize);
        return true;
    }
    bool Minus(const double* moved, const double* point, double* delta) const override {
        const Eigen::Vector3d ray = rayTo(point), camera = Eigen::Vector3d(point) - ray;
        const Eigen::Vector3d to = axesAlong(ray).transpose() * (Eigen::Vector3d(moved) - camera);
        const double distance = ray.norm(), reach = to.z();
        delta[0] = to.x() / reach;
        delta[1] = to.y() / reach;
        if (_tangentSize < 3) return true;
        delta[2] = std::atan((reach - distance) / (_baseline + reach * distance / _baseline));
        return true;
    }
    bool MinusJacobian(const double* point, double* jacobian) const override {
        const Eigen::Vector3d ray = rayTo(point);
        RowMajor::Map(jacobian, _tangentSize, 3) =
            (rates(ray.norm()).cwiseInverse().asDiagonal() * axesAlong(ray).transpose())
                .topRows(_tangentSize);
        return true;
    }

private:
    using RowMajor = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

    /// From the nearest camera.
    Eigen::Vector3d rayTo(const double* point) const {
        const Eigen::Vector3d place(point);
        return place - *std::ranges::min_element(_cameras, {}, [&](const auto& camera) {
                   return (place - camera).squaredNorm();
               });
    }
    /// The third is along the ray.
    static Eigen::Matrix3d axesAlong(const Eigen::Vector3d& ray) {
        const Eigen::Vector3d along = ray.normalized(), across = along.unitOrthogonal();
        return (Eigen::Matrix3d() << across, along.cross(across), along).finished();
    }
    Eigen::Vector3d rates(double distance) const {
        return {distance, distance, _baseline + distance * distance / _baseline};
    }

    std::vector<Eigen::Vector3d> _cameras;
    double _baseline = 0;
    int _tangentSize = 3;
};

/// Gives up once a focal length is a hundred times as short or as long as at the start. Mismatches
/// may be met best by a camera that has next to none, or that sees next to nothing, and there the
/// equations lose their solution.
class FocalLengths : public ceres::IterationCallback {
public:
    explicit FocalLengths(const BundleProblem& bundle) : _cameras(bundle.cameras) {}

    ceres::CallbackReturnType operator()(const ceres::IterationSummary&) override {
        const double most = std::log(100);
        const auto hasRunOff = [&](const auto& camera) { return std::abs(camera.zoom[0]) > most; };
        return std::ranges::any_of(_cameras, hasRunOff) ? ceres::SOLVER_ABORT
                                                        : ceres::SOLVER_CONTINUE;
    }

private:
    const std::vector<BundleProblem::Camera>& _cameras;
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
    explicit Minimiser(BundleProblem& bundle) : _problem(problemOptions()), _focalLengths(bundle) {
        bundle.forEachTerm([this](TermKind, int, bool robust, const auto& functor,
                                  auto&... blocks) { addTerm(robust, functor, blocks...); });
        for (auto& point : bundle.points) {
            _hasFreePoints |= declare(point.position, kEliminated, point.isFixed) && !point.isFixed;
        }
        setManifoldsOfPoints(bundle);
        for (auto& point : bundle.tiePoints) declare(point.position, kEliminated, true);
        for (auto& camera : bundle.cameras) {
            declare(camera.zoom, kKept, camera.isFixed);
            declare(camera.rotation, kKept, camera.isFixed);
        }
        declare(bundle.angleBias, kKept, !bundle.estimateAngleBias);
    }

    ceres::Solver::Summary run(int maxIterations) {
        ceres::Solver::Options options;
        options.max_num_iterations = maxIterations;
        // Where one strategy gets stuck, the other may not.
        if (_runs++ % 2 == 1) options.trust_region_strategy_type = ceres::DOGLEG;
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
        options.callbacks = {&progress, &_focalLengths};
        options.update_state_every_iteration = true;  // So that they are those of the step.

        ceres::Solver::Summary summary;
        ceres::Solve(options, &_problem, &summary);
        return summary;
    }

private:
    enum SchurGroup { kEliminated, kKept };

    void setManifoldsOfPoints(BundleProblem& bundle) {
        std::vector<std::vector<Eigen::Vector3d>> views(bundle.points.size());
        for (const auto& seen : bundle.observations) {
            views[seen.ptIdx].emplace_back(bundle.cameras[seen.camIdx].centre.data());
        }
        std::vector<bool> hasHeight(bundle.points.size());
        for (const auto& prior : bundle.heightPriors) hasHeight[prior.index] = true;
        for (std::size_t n = 0; n < views.size(); ++n) {
            if (views[n].empty()) continue;
            double* const point = bundle.points[n].position.data();
            _seenPoints.emplace_back(point, std::move(views[n]), hasHeight[n]);
            _problem.SetManifold(point, &_seenPoints.back());
        }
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
    FocalLengths _focalLengths;
    bool _hasFreePoints = false;
    int _runs = 0;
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

        // After a long way, steps may gain little anywhere. A fresh start tells.
        const bool wasHard = std::ssize(run.iterations) > kPatience;
        const double gain = run.initial_cost - run.final_cost;
        if (!wasHard || gain <= kWorthwhile * run.final_cost) return Outcome::Settled;
    }
}

}  // namespace Halvor
