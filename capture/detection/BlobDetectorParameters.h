#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "capture/detection/tor/tor_blob_detector_params.h"

namespace Fenra {

class VPropertyManager;

enum EBlobDetectorType : std::int32_t {
    EBlobDetectorTor = 0,
    EBlobDetectorRandomForest = 1,
};

/// The settings of marker detection. All but the first and the last field are for the random-forest
/// detector. Radii and margins are in pixels.
struct VBlobDetectorParameters {
    std::int32_t DetectorType = EBlobDetectorRandomForest;
    bool FindBlackBlobs = true;
    bool FindWhiteBlobs = true;

    /// Paths on disk, or of embedded files if they begin with a colon. All four must be readable.
    std::string RF_BlackBlobs_Filename;
    std::string RF_WhiteBlobs_Filename;
    std::string Localizer_BlackBlobs_Filename;
    std::string Localizer_WhiteBlobs_Filename;

    /// The learned search centres each candidate before its ellipse is fitted.
    bool UseNewBlobLocalizer = true;

    /// The probability that a window must exceed.
    double BlackThreshold = 0.5;
    double WhiteThreshold = 0.5;

    double WhiteMinRadius = 4.0;
    double WhiteMaxRadius = 50.0;
    double BlackMinRadius = 4.0;
    double BlackMaxRadius = 50.0;

    std::int32_t ImageSampleStep = 1;  ///< Between windows; at least 1.
    bool Parallelize = true;           ///< One image may use several threads. Changes no result.
    std::int32_t FitterMargin = 20;

    /// When two candidate boxes, and two fitted ellipses, are one blob: their distance and the
    /// difference of their sizes, as shares of the larger size.
    double NmsDistanceRatio = 0.35;
    double NmsSizeRatio = 0.5;
    double DuplicateDistanceRatio = 0.2;
    double DuplicateSizeRatio = 0.5;

    double ScaleFactor = 1.5;  ///< Between successive window sizes; above 1.

    tor_blob_detector_params TorParameters;
};

/// Fills the twelve fields that have a property in the group "BlobParameters". A property that is
/// missing or does not convert is logged, and its field stays as it was.
void ReadBlobParameters(std::shared_ptr<VPropertyManager> properties,
                        tor_blob_detector_params& parameters);

/// Another name for `ReadBlobParameters`.
inline constexpr auto& ReadTorParametersFromProperties = ReadBlobParameters;

/// Points the four file-name properties at the models that are built in. A new project needs this,
/// or models of its own, before the random-forest detector can run.
void UseEmbeddedBlobModels(VPropertyManager& properties);

}  // namespace Fenra
