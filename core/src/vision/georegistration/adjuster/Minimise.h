#pragma once

#include "core/src/vision/georegistration/adjuster/BundleAdjusterReport.h"
#include "core/src/vision/georegistration/adjuster/BundleProblem.h"

namespace Halvor {

/// Moves the unknowns to the least cost, which must be finite at the start, and notes the solver's
/// counts and times in `report`. False when what it leaves is of no use.
bool minimise(BundleProblem& bundle, quarnel::vision::BundleAdjusterReport& report);

}  // namespace Halvor
