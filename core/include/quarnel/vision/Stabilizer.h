#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision {

/// Removes camera shake from a video, one frame a call and without delay. For one thread at a time.
///
/// Motion is measured on a grey working copy that is 256 pixels wide. The camera's path is
/// smoothed, and each frame is drawn where the smoothed camera would have seen it. The first frame
/// after the history is cleared gets no correction; a new frame size or colour space clears it too.
class QUARNEL_API Stabilizer {
public:
    /// In working pixels and radians, about the working image's centre.
    struct Motion {
        double x = 0;
        double y = 0;
        double angle = 0;
    };

    enum MotionModeEnum : unsigned int { TRANSLATION = 0, RIGID = 1 };

    enum StabilizationModeEnum : unsigned int {
        SMOOTH = 0,  ///< The view follows a sustained move, and centres itself again.
        LOCK = 1,    ///< After 100 calm frames the view holds still, up to the maximum correction.
    };

    enum EdgeModeEnum : unsigned int {
        FILL = 0,  ///< Earlier frames fill the borders. A frame's outer 20 pixels are not drawn.
        CROP = 1,  ///< Borders are black, unless the crop margin hides them.
    };

    enum ResultEnum : unsigned int {
        SUCCESS = 0,
        NOT_INITIALIZED = 1,
        INVALID_IMAGE = 2,
        TRACKING_FAILED = 3,  ///< Also at a change of scene.
        RENDERING_FAILED = 4,
        INVALID_MASK = 5,
        CONVERSION_FAILED = 6,
        DEINTERLACE_FAILED = 7,
    };

    Stabilizer();
    ~Stabilizer();

    bool initialize();
    /// Once initialised this only stores the modes; `setMotionMode` changes what is measured.
    bool initialize(StabilizationModeEnum stabilizationMode, MotionModeEnum motionMode,
                    EdgeModeEnum edgeMode);
    bool isInitialized() const { return _initialized; }

    // ---- Frames ----
    // A failure clears the history and copies the input to the output, which may be the input
    // itself. A correction is in working pixels, about the working image's centre: in a frame that
    // is n times as wide, the shift is n times as long. The crop margin's zoom comes after it.

    ResultEnum stabilize(Image& output, const Image& input);
    /// Draws nothing. A failure leaves `correction` as it was.
    ResultEnum stabilize(Homography& correction, const Image& input);
    /// A failure gives the identity.
    ResultEnum stabilize(Image& output, Homography& correction, const Image& input);
    void clearHistory();

    // ---- Settings that clear the history ----

    void setMotionMode(MotionModeEnum mode);
    MotionModeEnum getMotionMode() const { return _motionMode; }
    void setEdgeMode(EdgeModeEnum mode);
    EdgeModeEnum getEdgeMode() const { return _edgeMode; }
    /// Where motion is measured. A width of 0, as at first, means the middle 70% of each frame.
    void setRegionOfInterest(const Rectangle& region);
    Rectangle getRegionOfInterest() const { return _region; }
    /// Switches itself on after a frame of a broadcast size: 640, 704, 720, 1440 or 1920 by 480,
    /// 486, 576 or 1080. It then waits for a frame that shows two fields, and does so again
    /// whenever the history is cleared.
    void setDeinterlace(bool enabled);
    bool getDeinterlace() const { return _deinterlace; }

    // ---- Other settings. A value outside its range is refused. ----

    void setStabilizationMode(StabilizationModeEnum mode) { _stabilizationMode = mode; }
    StabilizationModeEnum getStabilizationMode() const { return _stabilizationMode; }
    /// The share of each side that `CROP` zooms out of view: 0 to 0.25, at first 0.
    bool setCropMargin(double margin);
    double getCropMargin() const { return _cropMargin; }
    /// The share of the width beyond which smoothing gives way: 0.05 to 1, at first 0.2. A turn
    /// counts by how far it moves the picture's sides.
    bool setMaximumCorrection(double share);
    double getMaximumCorrection() const { return _maximumCorrection; }
    /// 0 to 1, at first 0.9.
    bool setStabilizationStrength(double strength);
    double getStabilizationStrength() const { return _strength; }
    void setDetectSceneChange(bool enabled) { _detectSceneChange = enabled; }
    bool getDetectSceneChange() const { return _detectSceneChange; }
    /// The least correlation between frames of one scene: 0 to 1, at first 0.8. In a fast pan they
    /// correlate less, and are of one scene where the ground is found again.
    bool setSceneChangeThreshold(double threshold);
    double getSceneChangeThreshold() const { return _sceneChangeThreshold; }
    /// Motion is measured where the mask is true. It has the frames' size, or 0 x 0 for none.
    bool setMask(const Mask& mask);
    /// False without a mask.
    bool getMask(Mask& mask) const;

private:
    struct State;

    ResultEnum process(Image* output, const Image& input);
    ResultEnum runSteps(Image* output, const Image& input);
    bool prepareFor(const Image& frame);
    ResultEnum applyPendingMask();
    bool track(const Image& working);
    bool render(Image& output, const Image& source);

    bool _initialized = false;
    MotionModeEnum _motionMode = RIGID;
    StabilizationModeEnum _stabilizationMode = SMOOTH;
    EdgeModeEnum _edgeMode = CROP;
    Rectangle _region;
    bool _regionFollowsFrame = true;
    double _maximumCorrection = 0.2;
    double _strength = 0.9;
    double _cropMargin = 0;
    bool _detectSceneChange = true;
    double _sceneChangeThreshold = 0.8;
    bool _deinterlace = false;
    Mask _mask;
    bool _maskPending = false;

    const std::unique_ptr<State> _state;
};

}  // namespace quarnel::vision
