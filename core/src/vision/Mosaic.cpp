/*
 * Stores a mosaic's bounding box beside a flag for whether one is set, and copies box, flag,
 * timestamps and image into another mosaic.
 */
#include "quarnel/vision/Mosaic.h"

namespace quarnel::vision {

void Mosaic::setBoundingBox(const gis::CameraMetadata& box) {
    _boundingBox = box;
    _hasBoundingBox = true;
}

void Mosaic::clearBoundingBox() {
    _boundingBox = gis::CameraMetadata();
    _hasBoundingBox = false;
}

bool Mosaic::copy(Mosaic& destination) const {
    destination._boundingBox = _boundingBox;
    destination._hasBoundingBox = _hasBoundingBox;
    destination._startTimestamp = _startTimestamp;
    destination._endTimestamp = _endTimestamp;
    // Only this step reports failure; by then the destination's metadata has been replaced.
    return _image.copy(destination._image);
}

}  // namespace quarnel::vision
