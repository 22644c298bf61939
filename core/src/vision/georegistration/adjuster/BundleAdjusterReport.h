#pragma once

namespace quarnel::vision {

/// The outcome of a bundle adjustment. Residuals are in standard deviations. For each kind of term
/// there are the root of its mean robust cost, and the largest component of any residual; both are
/// 0 where there is no such term.
struct BundleAdjusterReport {
    int numThreadsUsed = 0;
    int numIterations = 0;
    double totalTimeMs = 0;
    double residualEvaluationTimeMs = 0;
    double jacobianEvaluationTimeMs = 0;
    double linearSolverTimeMs = 0;

    double rmsObservationsInitial = 0, rmsObservationsFinal = 0;
    double rmsFocalPriorsInitial = 0, rmsFocalPriorsFinal = 0;
    double rmsAnglePriorsInitial = 0, rmsAnglePriorsFinal = 0;
    double rmsHeightPriorsInitial = 0, rmsHeightPriorsFinal = 0;
    double rmsTiePointsInitial = 0, rmsTiePointsFinal = 0;

    double maxObservationsInitial = 0, maxObservationsFinal = 0;
    double maxFocalPriorsInitial = 0, maxFocalPriorsFinal = 0;
    double maxAnglePriorsInitial = 0, maxAnglePriorsFinal = 0;
    double maxHeightPriorsInitial = 0, maxHeightPriorsFinal = 0;
    double maxTiePointsInitial = 0, maxTiePointsFinal = 0;

    int numInlierPoints = 0;
    double inlierFraction = 0;
};

}  // namespace quarnel::vision
