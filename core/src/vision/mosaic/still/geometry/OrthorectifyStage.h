#pragma once

#include "core/src/vision/mosaic/still/job/MosaicJob.h"

namespace quarnel::vision::sim {

/// The body of the stage `ORTHORECTIFY_MOSAICS`. It gives each cluster calibrated cameras above the
/// plane z = 0; one for which there are none is logged and stays as it was.
Result orthorectifyMosaics(MosaicJob& job);

}  // namespace quarnel::vision::sim
