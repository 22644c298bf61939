#include "capture/tracking/TrackingParameters.h"

#include "capture/project/PropertyManager.h"

namespace Fenra {

bool ReadTrackingParameters(const std::shared_ptr<VPropertyManager>& i_Properties,
                            VTrackingParameters& io_Parameters, bool i_ForROMInitialisation) {
    const std::string common = "TrackingParameters.";
    const std::string overridable = i_ForROMInitialisation ? "InitializeFromROM." : common;
    const auto read = [&](const std::string& name, auto VTrackingParameters::*field) {
        i_Properties->GetValue(name, io_Parameters.*field);
    };

    using P = VTrackingParameters;
    read(overridable + "TrackingDistance", &P::TrackingDistance);
    read(overridable + "HeadBarTrackingDistance", &P::HeadBarTrackingDistance);
    read(overridable + "OutlierRemovalThreshold3D", &P::OutlierRemovalThreshold3D);
    read(common + "PatchMatchSize", &P::PatchMatchSize);
    read(common + "TPSPredictionDistance", &P::TPSPredictionDistance);
    read(common + "SingleSensorTrackingDistance", &P::SingleSensorTrackingDistance);
    read(common + "PatchMatchThreshold", &P::PatchMatchThreshold);
    read(common + "RemoveOutliers2D", &P::RemoveOutliers2D);
    read(common + "OutlierRemovalThreshold2D", &P::OutlierRemovalThreshold2D);
    read(common + "RemoveOutliers3D", &P::RemoveOutliers3D);
    read(common + "AllowSingleSensorTracking", &P::AllowSingleSensorTracking);
    read(common + "SingleSensorTrackingThreshold", &P::SingleSensorTrackingThreshold);
    read(common + "BlobSizeDifferenceThreshold", &P::BlobSizeDifferenceThreshold);
    read(common + "TryAndForceTrackingResult", &P::TryAndForceTrackingResult);
    return true;
}

}  // namespace Fenra
