#pragma once

#include "core/src/vision/georegistration/adjuster/BundleAdjusterReport.h"
#include "core/src/vision/georegistration/adjuster/BundleProblem.h"

namespace Halvor {

enum class Outcome {
    Settled,     ///< No step lowers the cost any more.
    Unfinished,  ///< Better than before, but out of steps.
    Unusable,
};

/// Moves the unknowns to the least cost, which must be finite at the start, and notes the solver's
/// counts and times in `report`.
Outcome minimise(BundleProblem& bundle, quarnel::vision::BundleAdjusterReport& report);

}  // namespace Halvor
