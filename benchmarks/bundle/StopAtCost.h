/*
 * Ends a Ceres solve at the first iteration whose cost is down to a given sum of squares.
 */
#pragma once

#include <ceres/ceres.h>

namespace quarnel::bench {

struct StopAtCost : ceres::IterationCallback {
    explicit StopAtCost(double cost) : target(cost) {}

    ceres::CallbackReturnType operator()(const ceres::IterationSummary& iteration) override {
        // Ceres counts half the sum of squares, so a cost of 3 meets a target of 6.
        return 2 * iteration.cost <= target ? ceres::SOLVER_TERMINATE_SUCCESSFULLY
                                            : ceres::SOLVER_CONTINUE;
    }

    double target;
};

/// Runs Ceres until the sum of squares is down to `target`, and returns that sum.
inline double solveToCost(ceres::Problem& problem, ceres::LinearSolverType solver, double target) {
    StopAtCost stop(target);
    ceres::Solver::Options options;
    options.linear_solver_type = solver;
    options.logging_type = ceres::SILENT;
    // With these at zero, Ceres does not stop above the target just because a step changed little.
    options.function_tolerance = options.parameter_tolerance = 0;
    options.callbacks = {&stop};
    ceres::Solver::Summary summary;
    ceres::Solve(options, &problem, &summary);
    return 2 * summary.final_cost;
}

}  // namespace quarnel::bench
