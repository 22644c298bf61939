#pragma once

#include "core/src/vision/georegistration/tiepoints/PhaseCorrelator.h"
#include "core/src/vision/georegistration/tiepoints/RegistrationState.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// Registers a frame with a reference whose camera differs by an uncertain rotation and scale: a
/// random search scored by phase correlation, from coarse to fine. Throws when memory runs out.
class TiePointEngine {
public:
    using RegistrationState = tiepoints::RegistrationState;

    // The settings are those of `TiePointGenerator`, and come before the images.
    void setSampleCount(int count) { _sampleCount = count; }
    void setSamplingReductionFactor(double factor) { _samplingReduction = factor; }
    void setDecimationLevels(int fine, int coarse);
    void setIterationCount(int count);
    void setPyramidLevelRatioThreshold(double threshold);
    void setPhase2RatioThreshold(double threshold);
    void setTryFlip(bool enabled) { _tryFlip = enabled; }
    void setRunGradientDescent(bool enabled) { _gradientDescent = enabled; }

    /// Standard deviations. These and all further angles are in degrees.
    void setCameraErrors(double scale, double azimuth, double elevation, double roll);
    void setInitialRoll(double roll);

    /// For a reference that is rendered upside down from now on.
    void turnInitialRoll();

    /// Both images are `GREYSCALE`, and are copied.
    void setVideoFrame(const Image& frame, double horizontalFoV, double verticalFoV);
    void setReferenceImage(const Image& reference, double horizontalFoV, double verticalFoV);

    void run();

    double getPeak() const { return _state.peak; }
    double getPeakRatio() const { return _state.peakRatio; }

    /// From the frame's pixels to the reference's, both at full size.
    tnl_matrix_3x3 getHomography() const { return _state.transform(); }

    void saveState() { _savedState = _state; }
    void restoreState() { _state = _savedState; }

private:
    /// One of the two images, at the fine level.
    struct View {
        void set(const Image& image, int level, double horizontal, double vertical);

        /// Decimates by `levels` more, and gives the intrinsic matrix there.
        tnl_matrix_3x3 prepare(int levels);

        tic_float_image plain;
        tic_grey_image windowed;
        tic_grey_image current;  ///< `windowed` at the level being registered.
        double horizontalFoV = 0;
        double verticalFoV = 0;
    };

    void resetState();
    bool isPoor() const { return _state.peakRatio > _phase2Threshold; }
    bool isPromising() const { return _state.peakRatio < _phase2Threshold; }
    bool registerCoarsely();
    void prepareLevel(int level);
    void registerLevel();
    void tryFlip();
    void randomSearch();
    void trySample(const tiepoints::Pose& pose);
    void refine();

    int _sampleCount = 0;
    double _samplingReduction = 1;
    int _fineLevel = 0;
    int _coarseLevel = 0;
    int _iterationCount = 1;
    double _pyramidThreshold = 1;
    double _phase2Threshold = 1;
    bool _tryFlip = false;
    bool _gradientDescent = false;
    tiepoints::Pose _errors{.scale = 0};
    tiepoints::ScaleBounds _scaleBounds;
    double _initialRoll = 0;

    View _frame;
    View _reference;
    tiepoints::PhaseCorrelator _correlator;
    tiepoints::CameraPair _cameras;
    bool _atFineLevel = false;
    int _iterations = 1;          ///< Of the searches of this run.
    tiepoints::Pose _deviations;  ///< What the searches so far have left of the errors.
    RegistrationState _state;
    RegistrationState _savedState;
};

}  // namespace quarnel::vision
