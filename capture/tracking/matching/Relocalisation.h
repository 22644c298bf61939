#pragma once

#include "capture/project/Blob.h"
#include "libs/imagecore/tic_image.h"

namespace Fenra {

/// Fits an ellipse where patch matching has put a blob. The blob takes the ellipse and its colour,
/// and counts as located by detection, only if the two agree within two pixels and in size.
bool RelocaliseBlob(const ByteImage& i_Image, float i_MaxSizeDifference, VBlob_V3& io_Blob);

}  // namespace Fenra
