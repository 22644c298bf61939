#include "core/src/vision/georegistration/keyframes/Correction.h"

namespace quarnel::vision {

void Correction::learn(const DecomposedP& received, const DecomposedP& registered) {
    focalScale_ = registered.K(0, 0) / received.K(0, 0);
    rotationOffset_ = registered.R * received.R.transpose();
}

tmv_camera Correction::predict(DecomposedP received) const {
    received.K.diagonal().head<2>() *= focalScale_;
    return CameraUtils::ComposeP(received.K, rotationOffset_ * received.R, received.C);
}

}  // namespace quarnel::vision
