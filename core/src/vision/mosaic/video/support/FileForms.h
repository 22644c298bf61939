#pragma once

#include "core/src/vision/mosaic/video/interfaces/Algorithms.h"

// The forms in which results are stored. Numbers are little-endian. A reader that fails leaves its
// output alone.
namespace Tarrow {

/// x, y, width and height as doubles. Values that no frame could have are refused.
EResult serialize(const AreaRect& area, IBinaryOutputStream& stream);
EResult deserialize(AreaRect& area, IBinaryInputStream& stream);

/// Binary PGM, or PPM with the channels in their order in memory. Colour reads as `EFormatBGR`.
EResult serialize(const IImageWrapper& image, IBinaryOutputStream& stream);
EResult deserialize(Owned<IImageWrapper>& image, IBinaryInputStream& stream);

/// For each pair, two 64-bit timestamps and nine doubles, row by row. There is no header, and an
/// incomplete last record is ignored.
EResult serialize(const ITrackingData& data, IBinaryOutputStream& stream);
EResult deserialize(Owned<ITrackingData>& data, IBinaryInputStream& stream);

}  // namespace Tarrow
