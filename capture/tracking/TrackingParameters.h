#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace Fenra {

class VPropertyManager;

/// The properties of the group "TrackingParameters", with their defaults.
struct VTrackingParameters {
    // How far from a prediction a detection may lie, in pixels.
    std::uint32_t TrackingDistance = 35;       ///< From the last place, or where motion leads.
    std::uint32_t TPSPredictionDistance = 15;  ///< From where the neighbours' motion leads.
    std::uint32_t SingleSensorTrackingDistance = 5;  ///< When one sensor alone sees the point.
    std::uint32_t HeadBarTrackingDistance = 15;

    std::uint32_t PatchMatchSize = 15;  ///< The margin compared around a blob, in pixels.
    double PatchMatchThreshold = 0.8;   ///< The least similarity, up to 1.
    bool RemoveOutliers2D = true;
    double OutlierRemovalThreshold2D = 5;  ///< In pixels.
    bool RemoveOutliers3D = true;
    double OutlierRemovalThreshold3D = 5;  ///< In millimetres.
    bool AllowSingleSensorTracking = true;
    double SingleSensorTrackingThreshold = 0.75;  ///< From the sensor's ray, in millimetres.
    double BlobSizeDifferenceThreshold = 0.75;    ///< 0 for equal sizes only, 1 for any.
    bool TryAndForceTrackingResult = false;       ///< Loosens matching and keeps all outliers.
};

/// With `i_ForROMInitialisation`, the group "InitializeFromROM" overrides the three properties that
/// it shares. A property that cannot be read is logged and leaves its field alone. Always true.
bool ReadTrackingParameters(const std::shared_ptr<VPropertyManager>& i_Properties,
                            VTrackingParameters& io_Parameters, bool i_ForROMInitialisation);

/// Whether the property is a length in whole pixels. Any other value in it is ignored.
bool IsReadAsWholeNumber(const std::string& property);

}  // namespace Fenra
