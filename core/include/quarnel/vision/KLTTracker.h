#pragma once

#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"
#include "quarnel/image/Matrix.h"
#include "quarnel/vision/ImagePyramid.h"

namespace quarnel::vision {

/// Aligns a region of a template image with a target image by inverse-compositional Lucas-Kanade
/// steps, from coarse to fine when given pyramids. For one thread at a time.
///
/// Images are `GREYSCALE`, at least 6 x 6 on every level used, and are copied. Transforms map
/// template to target positions at level 0. Changes of light are borne, also those of a cloud's
/// shade on part of the picture. What leaves the target's region takes no part; at least half must
/// stay. Setters that return `bool` need `initialize` first.
class QUARNEL_API KLTTracker {
public:
    enum MotionModelEnum : unsigned int { TRANSLATION = 0, RIGID = 1, SIMILARITY = 2, AFFINE = 3 };

    enum ResultEnum : unsigned int {
        SUCCESS = 0,
        /// The result is near, but more iterations could move a corner by a pixel or more.
        MAXIMUM_ITERATIONS = 1,
        NOT_INITIALIZED = 2,
        /// A region was refused, or the target's is smaller than the template's.
        INVALID_ROI = 3,
        INVALID_IMAGE = 4,
        /// A pyramid was refused, the two differ in levels or scale, or a chosen level is missing.
        INVALID_PYRAMID = 5,
        /// The estimate is singular or misses the target's region.
        INVALID_INITIAL_ESTIMATE = 6,
        INVALID_MASK = 7,
        ALLOCATION_FAILURE = 8,
        /// The target does not show the template near the estimate, or the template's texture does
        /// not determine the motion, or a region leaves its image.
        PROCESSING_FAILURE = 9,
    };

    /// Resets the settings, but keeps the images, the regions and the mask.
    bool initialize(MotionModelEnum model = SIMILARITY, unsigned int maximumIterations = 10);

    // ---- Inputs. A setter that fails leaves its input empty. ----

    bool setTemplateImage(const Image& image);
    bool setTargetImage(const Image& image);
    /// Takes the levels chosen by `setPyramidLevels`.
    bool setTemplatePyramid(const ImagePyramid& pyramid);
    bool setTargetPyramid(const ImagePyramid& pyramid);
    /// At least 6 x 6, or 0 x 0 for the whole image.
    bool setTemplateROI(const Rectangle& region);
    bool setTargetROI(const Rectangle& region);
    /// As large as the template image or as its region; 0 x 0 for none.
    bool setTemplateMask(const Mask& mask);

    /// False where the input is empty, or a level that is asked for was not kept.
    bool getTemplateImage(Image& image) const;
    bool getTargetImage(Image& image) const;
    bool getTemplatePyramid(ImagePyramid& pyramid) const;
    bool getTargetPyramid(ImagePyramid& pyramid) const;
    bool getTemplateROI(Rectangle& region) const;
    bool getTargetROI(Rectangle& region) const;
    bool getTemplateMask(Mask& mask) const;

    // ---- Settings ----

    /// The finest and the coarsest level to work on; -1 for no limit, with minimum <= maximum.
    /// Stored levels outside the range are dropped.
    bool setPyramidLevels(int minimum, int maximum);
    void getPyramidLevels(int& minimum, int& maximum) const;
    /// From 0 to 1: how firmly the result is held to the initial estimate. Above 0, a result is not
    /// checked against the pictures.
    bool setInitialEstimateWeight(double weight);
    double getInitialEstimateWeight() const { return _initialEstimateWeight; }
    /// On each level.
    void setMaximumIterations(unsigned int iterations) { _maximumIterations = iterations; }
    unsigned int getMaximumIterations() const { return _maximumIterations; }
    void setMotionModel(MotionModelEnum model) { _motionModel = model; }
    MotionModelEnum getMotionModel() const { return _motionModel; }
    /// Limits each pixel's error to this many grey levels, up to 255; 0 for twice their mean.
    void setOutlierThreshold(int greyLevels);
    int getOutlierThreshold() const { return _outlierThreshold; }

    // ---- Tracking ----

    /// `result` may be `initialEstimate`; only `SUCCESS` and `MAXIMUM_ITERATIONS` write it.
    ResultEnum track(Homography& result, const Homography& initialEstimate);
    /// These set the four inputs first.
    ResultEnum track(Homography& result, const Homography& initialEstimate,
                     const Image& templateImage, const Rectangle& templateROI,
                     const Image& targetImage, const Rectangle& targetROI);
    ResultEnum track(Homography& result, const Homography& initialEstimate,
                     const ImagePyramid& templatePyramid, const Rectangle& templateROI,
                     const ImagePyramid& targetPyramid, const Rectangle& targetROI);
    static bool isValidInitialEstimate(const Rectangle& templateROI, const Rectangle& targetROI,
                                       const Homography& estimate);

    /// In the template's grey levels, before the last step, apart from changes of light.
    double getRMSError() const { return _rmsError; }
    /// Target minus template in the same light before the last step, in grey levels / 255, masked
    /// and limited.
    bool getResidual(Matrix<float>& residual) const;
    /// By level; 0 for those that the last `track` did not run.
    std::vector<unsigned int> getIterationsPerLevel() const { return _iterationsPerLevel; }

private:
    /// The template or the target.
    struct Side {
        std::vector<Matrix<float>> levels;  ///< Grey / 255; empty matrices where not kept.
        Size size;                          ///< Of level 0, kept or not.
        double scaleFactor = 0;
        Image::OriginEnum origin = Image::TOP_LEFT;
        Rectangle region;

        bool setImage(const Image& image);
        bool setPyramid(const ImagePyramid& pyramid, int minimumLevel, int maximumLevel);
        bool setLevel(unsigned int level, const Image& image);
        bool setRegion(const Rectangle& newRegion);
        bool getImage(Image& image, unsigned int level) const;
        bool getPyramid(ImagePyramid& pyramid) const;
        bool getRegion(Rectangle& out) const;
        Rectangle regionOrWhole() const;
    };

    bool hasMask() const;
    ResultEnum validate(const Homography& initialEstimate) const;
    /// Aligns on all levels, with light that is even over patches of so many pixels a side.
    ResultEnum descend(Homography& estimate, int patch);
    /// Calls `work` with the level's `LevelAlignment` and `estimate` in its coordinates.
    template <typename Work>
    ResultEnum onLevel(Homography& estimate, unsigned int level, int patch, const Work& work);
    bool prepareMaskLevel(unsigned int level);
    unsigned int finestLevel() const;
    unsigned int coarsestLevel() const;

    bool _initialized = false;
    int _minimumLevel = -1;
    int _maximumLevel = -1;
    double _initialEstimateWeight = 0;
    int _outlierThreshold = 0;
    unsigned int _maximumIterations = 0;
    MotionModelEnum _motionModel = SIMILARITY;

    Side _template;
    Side _target;
    Image _mask;
    std::vector<Matrix<float>> _maskLevels;  ///< Each made when first needed.

    double _rmsError = 0;
    Matrix<float> _residual;
    std::vector<float> _scratch;  ///< Kept between levels and calls for its memory only.
    std::vector<unsigned int> _iterationsPerLevel;
};

}  // namespace quarnel::vision
