#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "capture/detection/BlobDetectorParameters.h"
#include "capture/project/Blob.h"
#include "libs/imagecore/tic_image.h"

class tor_blob_detector;

namespace Blob {
class VEllipseFitterLearnedSearch;
class VSKLearnDetector;
}  // namespace Blob

namespace Fenra {

// The codes that detection stores in a `VBlob_V3`.
enum EDetectionColor : std::uint8_t { EDetectionColorBlack = 1, EDetectionColorWhite = 2 };
enum EDetectionMethod : std::uint8_t { EDetectionMethodRandomForest = 1, EDetectionMethodTor = 2 };
enum ELocalizationStatus : std::uint8_t { ELocalizedByCentroid = 1, ELocalizedByRegionFit = 2 };

/// A ready-to-run marker detector for single grey images: the multi-stage detector, or the random
/// forest with an ellipse fitter. Only with the forest may threads call `Detect` side by side.
class VBlobDetectorHelper {
public:
    VBlobDetectorHelper();

    /// Sets itself up from the properties at once.
    explicit VBlobDetectorHelper(std::shared_ptr<VPropertyManager> properties);
    ~VBlobDetectorHelper();

    /// Fills `parameters` from the group "BlobParameters". A property that cannot be read is logged
    /// and leaves its field alone. False only without a manager.
    static bool RefreshFromProperties(std::shared_ptr<VPropertyManager> properties,
                                      VBlobDetectorParameters& parameters);

    /// `SetParameters` with the current values of the constructor's properties.
    bool RefreshFromProperties();

    /// Loads models only when the detector type or a file name has changed, and returns true only
    /// when it set a detector up. If that fails, the cause is logged, and the former detector goes
    /// on with the new settings.
    bool SetParameters(const VBlobDetectorParameters& parameters);

    bool IsSetUp() const { return m_SetUpType.has_value(); }

    /// Replaces `blobs` by the markers in the first plane. False only when no detector is set up.
    ///
    /// The forest gives the major axis as `width`, at 4.5 standard deviations, and its `angle`. The
    /// multi-stage detector gives the minor axis as `width`, at 4, and the `angle` of that.
    bool Detect(const ByteImage& image, std::vector<VBlob_V3>& blobs);

private:
    /// The black and white forests, then the black and white localizers.
    using TModelFiles = std::array<std::string, 4>;

    TModelFiles WantedModelFiles() const;
    bool NeedsSetUp() const;
    bool SetUp();
    bool SetUpRandomForest();
    /// Whether a forest is not a built-in one. The pictures are then left as they are.
    bool HasOwnForests() const;
    void ApplyRandomForestParameters();
    std::vector<VBlob_V3> DetectWithTor(const ByteImage& image);
    std::vector<VBlob_V3> DetectWithRandomForest(const ByteImage& image) const;

    std::shared_ptr<VPropertyManager> m_PropertyManager;
    VBlobDetectorParameters m_Params;
    std::optional<std::int32_t> m_SetUpType;
    TModelFiles m_LoadedFiles;
    std::unique_ptr<Blob::VSKLearnDetector> m_RandomForest;
    std::unique_ptr<Blob::VEllipseFitterLearnedSearch> m_Localizer;
    std::unique_ptr<tor_blob_detector> m_Tor;
};

}  // namespace Fenra
