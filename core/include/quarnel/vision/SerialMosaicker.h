#pragma once

#include <list>
#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/Color.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/gis/CameraMetadata.h"
#include "quarnel/image/Feature.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision {

/// Builds a mosaic as a video plays: registers each frame with the last one that it accepted, and
/// paints it into a canvas of fixed size that follows the frames. For one thread at a time.
///
/// The feature method matches corners and fits a homography; the newest frame is painted on top.
/// The direct method aligns grey levels; each pixel comes from the frame whose centre was nearest.
///
/// Positions, regions and masks are those of the upright frame. A setter that returns `bool` needs
/// `initialize` first, and changes nothing when it fails.
class QUARNEL_API SerialMosaicker {
public:
    enum ResultEnum : int {
        SUCCESS = 0,  ///< Also for a frame that was accepted but not drawn.
        NOT_INITIALIZED = 3,
        NOT_AVAILABLE = 4,
        MASK_SIZE_MISMATCH = 5,
        INVALID_PARAMETER = 6,
        ALLOCATION_FAILURE = 7,
        // The next five mean a rejected frame, or one that was accepted but could not be drawn.
        TOO_FEW_FEATURES = 8,                        ///< It has fewer than were asked for.
        REGISTRATION_FAILURE_LOW_FEATURE_COUNT = 9,  ///< Fewer than the default were asked for.
        REGISTRATION_FAILURE = 10,
        DIRECT_REGISTRATION_FAILURE_AFFINE = 11,
        DIRECT_REGISTRATION_FAILURE = 12,
        PROCESSING_FAILURE = 13,  ///< An empty frame, or an unknown motion model.
    };

    /// Of the direct method.
    enum MotionModelEnum : int { TRANSLATION = 0, RIGID = 1, AFFINE = 2 };

    static constexpr unsigned int PYRAMID_LEVELS = 4;
    static constexpr unsigned int KLT_ITERATIONS = 10;
    static constexpr unsigned int DEFAULT_METADATA_REMAP_PERIOD = 5;
    static constexpr unsigned int DEFAULT_FEATURE_COUNT = 300;
    static constexpr double DEFAULT_FEATURE_THRESHOLD = 0.25;
    static constexpr double DEFAULT_RECENTERING_TOLERANCE = 0.5;
    static constexpr double DEFAULT_DISTORTION_TOLERANCE = 0.2;
    static const Color DEFAULT_BACKGROUND_COLOR;

    SerialMosaicker();
    SerialMosaicker(const SerialMosaicker&) = delete;
    SerialMosaicker& operator=(const SerialMosaicker&) = delete;
    ~SerialMosaicker();

    /// Starts afresh with the feature method. With a canvas of 0 x 0, frames are only registered.
    ///
    /// `scale` is canvas pixels per frame pixel, or per metre once metadata has laid the mosaic on
    /// the ground, north up. For the tolerances see their setters.
    ResultEnum initialize(const Size& canvasSize, bool useMetadata, double recenteringTolerance,
                          double scale, double distortionTolerance);

    /// Starts afresh with the direct method.
    ResultEnum initialize(const Size& canvasSize, MotionModelEnum model, double scale,
                          double distortionTolerance);

    bool isInitialized() const { return _initialized; }

    /// Goes on with the same mosaic.
    bool switchToDirectMethod(MotionModelEnum model);

    /// Forgets the frames. The settings and the geographic results stay.
    void reset();

    // `toPrevious` becomes the map from this frame to the last accepted one, or the identity if
    // none was found; a first frame leaves it alone. Only `roi` is registered and drawn, and of
    // that only what a mask, as large as the frame or 0 x 0, marks true. Metadata counts only with
    // all four image corners.
    ResultEnum addImage(Homography& toPrevious, const Image& frame);
    ResultEnum addImage(Homography& toPrevious, const Image& frame, const Rectangle& roi);
    ResultEnum addImage(Homography& toPrevious, const Image& frame, const Rectangle& roi,
                        const Mask& mask);
    ResultEnum addImage(Homography& toPrevious, const Image& frame,
                        const gis::CameraMetadata& metadata);
    ResultEnum addImage(Homography& toPrevious, const Image& frame,
                        const gis::CameraMetadata& metadata, const Rectangle& roi);
    ResultEnum addImage(Homography& toPrevious, const Image& frame,
                        const gis::CameraMetadata& metadata, const Rectangle& roi,
                        const Mask& mask);

    // ---- Results ----

    /// A copy of the canvas: `RGBA32` if the first frame was in an RGB order, otherwise `BGRA32`.
    ResultEnum getMosaic(Image& mosaic);

    /// From the first frame's pixels to the mosaic, before that is scaled and placed on the canvas.
    bool getMosaicHomography(Homography& homography) const;

    /// As the four image corners: the box around all frames with metadata, and the canvas. False
    /// before there is a box, and while nothing tells where the canvas lies on the ground.
    bool getBoundingBox(gis::CameraMetadata& box) const;
    bool getCanvasFourCorners(gis::CameraMetadata& corners) const;

    /// The pairs that the last registration by features kept.
    void getFeatures(std::list<Feature>& previous, std::list<Feature>& current) const;

    // ---- Settings ----

    /// Draws every `period`-th frame, and any that moves the canvas or has a new region. 0 ends all
    /// drawing until the next `initialize`.
    bool setRenderPeriod(unsigned int period);
    unsigned int getRenderPeriod() const { return _renderPeriod; }

    /// Only while drawing.
    bool setBackgroundColor(const Color& color);
    Color getBackgroundColor() const { return _backgroundColor; }

    /// Can be switched on for the feature method only.
    bool useMetadata(bool enabled);
    bool isUsingMetadata() const { return _useMetadata; }

    /// Lays the mosaic on the ground anew after so many frames with metadata; with 0, only when a
    /// frame leaves the canvas. A change forgets the metadata so far.
    bool setMetadataRemapPeriod(unsigned int period);
    unsigned int getMetadataRemapPeriod() const { return _metadataRemapPeriod; }

    /// From 0 (no limit) to 1: the share by which a frame's sides, diagonals or area may differ
    /// from their images in the previous frame before it is rejected.
    bool setDistortionTolerance(double tolerance);
    double getDistortionTolerance() const { return _distortionTolerance; }

    /// The same for its image in the mosaic, before that takes on the frame's perspective. For the
    /// feature method without metadata.
    bool setRecenteringTolerance(double tolerance);
    double getRecenteringTolerance() const { return _recenteringTolerance; }

    /// For the feature method: how many corners are sought in each frame.
    bool setFeatureCount(unsigned int count);
    unsigned int getFeatureCount() const { return _featureCount; }
    /// How strong they should be, as in `FeatureDetector::detectCorners`. Where a frame has too few
    /// such corners, as over lawn or at dusk, its strongest serve.
    bool setFeatureThreshold(double threshold);
    double getFeatureThreshold() const { return _featureThreshold; }

    /// For the direct method.
    bool setMotionModel(MotionModelEnum model);
    MotionModelEnum getMotionModel() const { return _motionModel; }

private:
    struct Frame;
    struct State;

    ResultEnum start(const Size& canvasSize, double scale, double distortionTolerance);
    ResultEnum addFrame(Homography& toPrevious, Frame& frame);
    bool prepare(Frame& frame);
    ResultEnum registerImage(Homography& toPrevious, const Frame& frame);
    void accept(const Homography& toPrevious, const Frame& frame);
    bool needsRecentering(const Frame& frame) const;
    bool recenter(const Frame& frame, bool& canvasMoved);
    bool renderImage(const Frame& frame);
    ResultEnum getErrorCode() const;

    bool _initialized = false;
    bool _featureMethod = true;
    bool _useMetadata = true;
    bool _rendering = false;
    unsigned int _metadataRemapPeriod = DEFAULT_METADATA_REMAP_PERIOD;
    unsigned int _renderPeriod = 1;
    unsigned int _featureCount = DEFAULT_FEATURE_COUNT;
    double _featureThreshold = DEFAULT_FEATURE_THRESHOLD;
    double _recenteringTolerance = DEFAULT_RECENTERING_TOLERANCE;
    double _distortionTolerance = DEFAULT_DISTORTION_TOLERANCE;
    MotionModelEnum _motionModel = AFFINE;
    Color _backgroundColor;
    std::unique_ptr<State> _state;
};

}  // namespace quarnel::vision
