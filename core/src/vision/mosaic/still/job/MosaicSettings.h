/*
 * Holds the choices that the stages read through `MosaicJob`, as plain values whose defaults make
 * a usable starting point. A copy is independent of its source except for the pixels of the mask.
 */
#pragma once

#include <string>
#include <vector>

#include "libs/imagecore/tic_image.h"
#include "quarnel/vision/StillImageMosaicker.h"

namespace quarnel::vision::sim {

using Facade = StillImageMosaicker;

// The numbers that stand for the three severities, and by default they rise from error to info.
struct LogLevels {
    unsigned int error = 0;
    unsigned int warning = 1;
    unsigned int info = 2;

    // Compares member by member, so two sets are equal only when all three numbers agree.
    bool operator==(const LogLevels&) const = default;
};

/// The settings of `StillImageMosaicker`, which says what they mean.
struct MosaicSettings {
    std::vector<std::string> imageList;
    // Becomes part of cache keys through `MosaicJob::versioned`, so another text here makes
    // earlier features, thumbnails and histograms miss.
    std::string version;
    std::string mosaicFolder;
    std::string cacheFolder;
    std::string xmlFolder;
    int numberOfThreads = 2;
    /// Its pixels never change, so copies may share them.
    tic_grey_image imageMask;

    Facade::PairMatchingEnum pairMatchingType = Facade::GPS_GUIDED;
    unsigned int sequentialGapTolerance = Facade::SEQUENTIAL_GAP_TOLERANCE;
    double minimumMatchesFraction = Facade::MINIMUM_MATCHES_FRACTION;

    double fixedFieldOfView = 0;
    bool optimizeFocalLength = false;
    double fixedRadialCoefficient = 0;
    bool optimizeRadialCoefficient = true;

    bool balanceGains = false;
    double gainsPriorLambda = 1;
    bool georegister = false;
    bool adjustWithGPSPrior = true;

    Facade::RenderTypeEnum renderType = Facade::NO_RENDERING;
    double scaleFactor = Facade::MOSAIC_SCALE_FACTOR;
    bool autoLevelAdjustment = false;
    bool writeOrthoImages = false;

    LogLevels logLevels;
};

}  // namespace quarnel::vision::sim
