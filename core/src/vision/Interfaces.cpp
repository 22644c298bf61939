// The destructors that give the abstract classes a home in this library.

#include "quarnel/vision/BatchVideoMosaickerListener.h"
#include "quarnel/vision/VideoSource.h"

namespace quarnel::vision {

VideoSource::~VideoSource() = default;

BatchVideoMosaickerListener::~BatchVideoMosaickerListener() = default;

}  // namespace quarnel::vision
