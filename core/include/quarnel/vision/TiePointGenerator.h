#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/gis/CameraErrors.h"
#include "quarnel/image/Homography.h"
#include "quarnel/vision/ImageSynthesizer.h"

namespace quarnel::vision {

class TiePointEngine;

/// Ties a video frame to the ground: renders from a map what its camera should see, registers the
/// frame with that reference by phase correlation, and then locates any of its pixels.
///
/// Set the camera errors before registering. Pixels are counted from the top-left corner of the
/// upright frame. Equal input gives equal results. For one thread at a time.
class QUARNEL_API TiePointGenerator {
public:
    enum ResultEnum : int {
        SUCCESS = 0,
        /// Not initialised, an incomplete pose, no field of view, or no standard deviation above 0.
        NOT_READY = 1,
        FOOTPRINT_ERROR = 2,  ///< The reference view does not lie on the ground.
        MAP_ERROR = 3,
        NO_MATCH = 4,
        FAILURE = 5,  ///< An empty frame, no elevation model, or no memory.
    };

    /// The neighbouring views, half a view away, to try when the first does not match. These are
    /// bits, and may be combined.
    enum ScanEnum : int {
        SCAN_NONE = 0,
        SCAN_HORIZONTAL = 1,
        SCAN_VERTICAL = 2,
        SCAN_DIAGONAL = 4
    };

    TiePointGenerator();
    ~TiePointGenerator();

    /// Borrows both. The client must be initialised, and the geodesy have a geoid. Rendering keeps
    /// to the pair of the first successful call.
    bool initialize(gis::MapClient* mapClient, gis::Geodesy* geodesy);
    bool isInitialized() const { return _initialized; }

    ResultEnum registerImage(const Image& frame, const gis::CameraMetadata& metadata);

    /// After `SUCCESS` and `NO_MATCH`, `overlay` is a chequerboard of registered frame and
    /// reference.
    ResultEnum registerImage(Image& overlay, const Image& frame,
                             const gis::CameraMetadata& metadata);

    // ---- Results of the last registration ----

    /// The ground that a pixel shows, with its altitude above the geoid; false unless the frame
    /// matched. The integer form stands for the centre of a pixel.
    bool getTiePoint(gis::GeoCoordinate& ground, const Point<double>& pixel) const;
    bool getTiePoint(gis::GeoCoordinate& ground, const Point<int>& pixel) const;

    /// From frame to reference pixels: the best found, also after `NO_MATCH`.
    bool getTransformHomography(Homography& transform) const;

    /// The second-highest correlation peak over the highest; lower is better.
    double getCorrelationPeakRatio() const { return _peakRatio; }

    /// -1 before `initialize`.
    double getCorrelationPeak() const;

    const Image& getReferenceImage() const { return _reference; }

    /// In degrees, of the view that was rendered last.
    double getReferenceImageHorizontalFoV() const { return _referenceFoV; }

    // ---- Settings ----

    /// The biases are added to the metadata's angles, and the deviations bound the search.
    void setCameraErrors(const gis::CameraErrors& errors) { _errors = errors; }
    const gis::CameraErrors& getCameraErrors() const { return _errors; }

    /// How many times wider than the frame's the reference view may be made to allow for the
    /// errors.
    void setMaximumScaleFactor(double factor) { _maximumScaleFactor = factor; }
    double getMaximumScaleFactor() const { return _maximumScaleFactor; }

    /// Of the reference. Powers of two are the fastest.
    void setRenderSize(const Size& size) { _renderSize = size; }
    Size getRenderSize() const { return _renderSize; }

    /// A frame matches when its peak ratio is below this.
    void setRatioThreshold(double threshold) { _ratioThreshold = threshold; }
    double getRatioThreshold() const { return _ratioThreshold; }

    void setScan(ScanEnum scan) { _scan = scan; }
    ScanEnum getScan() const { return _scan; }

    /// The random poses tried in the first iteration of a search.
    void setSampleCount(int count) { _sampleCount = count; }
    int getSampleCount() const { return _sampleCount; }

    /// The share of them, from 0.1 to 1, that each further iteration tries.
    void setSamplingReductionFactor(double factor);
    double getSamplingReductionFactor() const { return _samplingReduction; }

    /// A count outside 1 to 10 acts as 4.
    void setIterationCount(int count) { _iterationCount = count; }
    int getIterationCount() const { return _iterationCount; }

    /// How often the images are halved for the fine and for the coarse search. A negative fine
    /// level becomes 1, and the coarse level is at least the fine one.
    void setPowerOfTwoDecimationLevels(int fine, int coarse);
    void getPowerOfTwoDecimationLevels(int& fine, int& coarse) const;

    /// A coarse result with a higher peak ratio is discarded. Below 0.45 it acts as 0.65.
    void setPyramidLevelRatioThreshold(double threshold) { _pyramidThreshold = threshold; }
    double getPyramidLevelRatioThreshold() const { return _pyramidThreshold; }

    /// Only a result with a lower peak ratio is worked on further. Below 0.45 it acts as 0.6.
    void setIntermediateRatioThreshold(double threshold) { _intermediateThreshold = threshold; }
    double getIntermediateRatioThreshold() const { return _intermediateThreshold; }

    /// Also tries a frame that matches poorly turned by 180 degrees.
    void tryFlippingTacticalImage(bool enabled) { _tryFlip = enabled; }
    bool isTryingFlipTacticalImage() const { return _tryFlip; }

    /// Polishes the search's result by least squares.
    void runGradientDescent(bool enabled) { _gradientDescent = enabled; }
    bool getRunGradientDescent() const { return _gradientDescent; }

private:
    static constexpr double DEFAULT_MAXIMUM_SCALE_FACTOR = 1.5;
    static constexpr double DEFAULT_RATIO_THRESHOLD = 0.45;
    static constexpr double DEFAULT_PYRAMID_LEVEL_RATIO_THRESHOLD = 0.65;
    static constexpr double DEFAULT_PHASE2_RATIO_THRESHOLD = 0.6;
    static constexpr double DEFAULT_SAMPLING_REDUCTION = 0.33;
    static constexpr double DEFAULT_HORIZON_PROXIMITY_TOLERANCE = 10.0;
    static constexpr int DEFAULT_FINE_DECIMATION_LEVEL = 1;
    static constexpr int DEFAULT_COARSE_DECIMATION_LEVEL = 3;
    static constexpr int DEFAULT_ITERATIONS = 1;
    static constexpr int DEFAULT_RENDER_SIZE = 512;
    static constexpr int DEFAULT_SAMPLE_COUNT = 120;

    ResultEnum registerImage(Image* overlay, const Image& frame,
                             const gis::CameraMetadata& metadata);
    void configureEngine();
    bool computeSettings(gis::CameraMetadata& search, const gis::CameraMetadata& metadata);
    ResultEnum findMatch(gis::CameraMetadata& search);
    void scanNeighbours(gis::CameraMetadata search);

    std::unique_ptr<TiePointEngine> _engine;
    ImageSynthesizer _synthesizer;
    bool _initialized = false;
    bool _matched = false;
    Image _reference;
    double _referenceFoV = 0;
    double _peakRatio = 0;

    gis::CameraErrors _errors;
    double _maximumScaleFactor = DEFAULT_MAXIMUM_SCALE_FACTOR;
    Size _renderSize{DEFAULT_RENDER_SIZE, DEFAULT_RENDER_SIZE};
    double _ratioThreshold = DEFAULT_RATIO_THRESHOLD;
    ScanEnum _scan = SCAN_NONE;
    int _sampleCount = DEFAULT_SAMPLE_COUNT;
    double _samplingReduction = DEFAULT_SAMPLING_REDUCTION;
    int _iterationCount = DEFAULT_ITERATIONS;
    int _fineLevel = DEFAULT_FINE_DECIMATION_LEVEL;
    int _coarseLevel = DEFAULT_COARSE_DECIMATION_LEVEL;
    double _pyramidThreshold = DEFAULT_PYRAMID_LEVEL_RATIO_THRESHOLD;
    double _intermediateThreshold = DEFAULT_PHASE2_RATIO_THRESHOLD;
    bool _tryFlip = false;
    bool _gradientDescent = true;
};

}  // namespace quarnel::vision
