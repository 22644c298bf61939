#pragma once

#include "core/src/vision/mosaic/still/job/MosaicJob.h"

namespace quarnel::vision::sim {

/// The body of the stage `GEOREGISTER_MOSAICS`. It moves each orthorectified cluster into the local
/// frame of its GPS positions; one without two different positions is logged and stays as it was.
Result georegisterMosaics(MosaicJob& job);

}  // namespace quarnel::vision::sim
