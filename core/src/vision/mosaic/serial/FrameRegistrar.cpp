#include "core/src/vision/mosaic/serial/FrameRegistrar.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "libs/multiview/estimation/tmv_chi2_quantile.h"
#include "libs/multiview/estimation/tmv_msac.h"
#include "libs/multiview/guided/tmv_guided_matches.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"

namespace quarnel::vision::serial {
namespace {

constexpr unsigned int kCornerWindow = 5;
constexpr double kCornerDistance = 5;
constexpr std::size_t kLeastFeatures = 5;
constexpr std::size_t kLeastInliers = 10;

/// A wider frame is placed on a copy of this width, so that the limits below and those of
/// `CameraMotion` are shares of it.
constexpr double kMostPictureWidth = 480;

// Of where the picture's corners lie, in its pixels.
/// By the features alone. With more they may agree by chance, far from the truth.
constexpr double kMostRoughness = 3;
/// By all pixels, over that by the features. With more, most pixels that change show traffic.
constexpr double kMostUncertaintyRatio = 3;
/// By all pixels, or with the camera's motion. Sharp frames have 0.1.
constexpr double kMostUncertainty = 1.7;
/// With what the frames differ in besides. Those that a coder has mixed from their neighbours have
/// 2 and more; so has the first that is coded anew after many that were not.
constexpr double kMostDoubt = 1.2;
/// Other ground has up to 0.42 of its contrast in common, and the same 0.47 at least.
constexpr double kLeastLikeness = 0.45;
/// Noise and resampling alone leave so much between pictures straight from a camera.
constexpr double kUncodedResidue = 0.3;
/// A coder's errors reach farther than the parts whose disagreement gives the uncertainty, and dull
/// ground hides some of them.
constexpr double kHiddenShare = 2;
/// Of a whole picture by a coder. With more, things would be seen twice in the mosaic.
constexpr double kMostShift = 2;

constexpr float kLeastSimilarity = -0.25F;
constexpr float kLeastCorrelation = 0.1F;
constexpr int kFinestTrackedLevel = 2;

// As shares of the frame's width, and of the region's.
constexpr double kSearchRadius = 0.2;
constexpr double kTemplateMargin = 0.15;

class FeatureDescriptorSimilarity : public tim_similarity_server {
public:
    FeatureDescriptorSimilarity(const std::vector<Feature>& first,
                                const std::vector<Feature>& second)
        : _first(first), _second(second) {}

    float similarity(int i, int j) const override {
        const std::vector<double>& a = _first[i].getDescriptor();
        const std::vector<double>& b = _second[j].getDescriptor();
        return static_cast<float>(
            -std::inner_product(a.begin(), a.end(), b.begin(), 0.0, std::plus(),
                                [](double x, double y) { return (x - y) * (x - y); }));
    }

private:
    const std::vector<Feature>& _first;
    const std::vector<Feature>& _second;
};

std::vector<tmv_point_2f> positionsOf(const std::vector<Feature>& features) {
    std::vector<tmv_point_2f> positions;
    for (const Feature& feature : features) {
        positions.push_back(tnl_vector_2(feature.getU(), feature.getV()).cast<float>());
    }
    return positions;
}

std::vector<tnl_vector_3> pointsOf(const std::list<Feature>& features) {
    std::vector<tnl_vector_3> points;
    for (const Feature& feature : features) points.emplace_back(feature.getU(), feature.getV(), 1);
    return points;
}

Homography toHomography(const tnl_matrix_3x3& matrix) {
    Homography map;
    map.setRealValues(matrix.data(), 3, 3, Homography::ROW_MAJOR);
    return map;
}

Feature outlineOf(const Feature& feature) {
    return {feature.getU(), feature.getV(), feature.getSize()};
}

/// What neither this frame nor the previous one hides, where `shift` leads from the one to the
/// other.
bool findSeenTwice(Mask& seen, const Mask& mask, const Homography& shift) {
    if (!mask.copy(seen)) return false;
    const cv::Matx23d moved(1, 0, shift(0, 2), 0, 1, shift(1, 2));
    cv::Mat before;
    const cv::Mat here = planes::view(mask.getImage());
    cv::warpAffine(here, before, moved, here.size(), cv::INTER_NEAREST | cv::WARP_INVERSE_MAP,
                   cv::BORDER_CONSTANT, 255);
    cv::Mat both = planes::view(seen.getImage());
    cv::min(here, before, both);
    constexpr unsigned int kReach = 1 << kFinestTrackedLevel;  // of its pixels
    return seen.erode(Size(2 * kReach + 1, 2 * kReach + 1));
}

void keepMarked(std::list<Feature>& features, const std::vector<bool>& marks) {
    std::size_t index = 0;
    for (auto feature = features.begin(); feature != features.end(); ++index) {
        const bool kept = index < marks.size() && marks[index];
        feature = kept ? std::next(feature) : features.erase(feature);
    }
}

}  // namespace

void FrameRegistrar::View::makePicture(const Image& frame) {
    const double leastScale = 1.0 / frame.getHeight();  // leaves one row
    scale = std::clamp(kMostPictureWidth / frame.getWidth(), leastScale, 1.0);
    ImagePyramid::rescale(pictureRegion, region, 1, 0, scale);
    // What lies outside, such as a black border, may be mixed into its edge.
    if (region != planes::bounds(frame)) pictureRegion.shrink(1);
    cv::resize(planes::view(frame), picture, {}, scale, scale, cv::INTER_AREA);
}

/// Pixel centres lie at whole coordinates.
tnl_matrix_3x3 FrameRegistrar::View::toPicture() const {
    const double shift = (scale - 1) / 2;
    return tnl_matrix_3x3{{scale, 0, shift}, {0, scale, shift}, {0, 0, 1}};
}

bool FrameRegistrar::initializeDirectMethod(SerialMosaicker::MotionModelEnum model) {
    constexpr KLTTracker::MotionModelEnum kModels[] = {KLTTracker::TRANSLATION, KLTTracker::RIGID,
                                                       KLTTracker::AFFINE};
    if (static_cast<std::size_t>(model) >= std::size(kModels)) return false;
    if (!_correlator.initialize(ImageCorrelator::CORRELATION_COEFFICIENT, ImageCorrelator::SAME)) {
        return false;
    }
    _correlator.setCalculateSubpixel(true);
    return _tracker.initialize(kModels[model], SerialMosaicker::KLT_ITERATIONS) &&
           _tracker.setPyramidLevels(kFinestTrackedLevel, SerialMosaicker::PYRAMID_LEVELS - 1);
}

void FrameRegistrar::reset() {
    _previous = {};
    _clear = {};
    _rejected = {};
    _rejectedMotion = {};
    _current = {};
    _gap = 0;
    _detectedCount = 0;
    _previousInliers.clear();
    _currentInliers.clear();
}

bool FrameRegistrar::setCurrent(const Image& grey, const Rectangle& region) {
    if (_gap > 0) std::swap(_rejected, _current);
    ++_gap;
    _current.width = grey.getWidth();
    _current.region = region;
    _current.features.clear();
    return _current.pyramid.buildGaussianPyramid(grey, SerialMosaicker::PYRAMID_LEVELS);
}

void FrameRegistrar::advance() {
    std::swap(_previous, _current);
    if (_current.isClear) std::swap(_clear, _current);
    _clear.toPrevious = _previous.motion.map().inverse() * _clear.toPrevious;
    _gap = 0;
}

bool FrameRegistrar::detectFeatures(const Mask* mask, unsigned int count, double threshold) {
    const CornerDetector::Request request{.window = Size(kCornerWindow, kCornerWindow),
                                          .count = count,
                                          .minimumDistance = kCornerDistance,
                                          .threshold = threshold,
                                          .adaptive = true,
                                          .fillsCount = true};
    const Image* frame = nullptr;
    std::list<Feature> corners;
    if (!_current.pyramid.getImage(frame, 0) ||
        !_detector.detect(corners, _current.pyramid, _current.region, mask, request,
                          /*haarDescriptor*/ true) ||
        corners.size() < kLeastFeatures) {
        return false;
    }
    _current.features.assign(std::move_iterator(corners.begin()),
                             std::move_iterator(corners.end()));
    _detectedCount = corners.size();
    _current.makePicture(*frame);
    return true;
}

bool FrameRegistrar::matchFeatures(Homography& map, const Mask* mask) {
    cv::Mat usable;
    if (mask) {
        cv::resize(planes::view(mask->getImage()), usable, _current.picture.size(), 0, 0,
                   cv::INTER_AREA);
    }
    const bool isFirstStep = _clear.width == 0;
    if (isFirstStep && _gap > 1) learnFromRejected(usable);
    std::optional<Fit> fit = match(_previous, usable);
    const bool found = fit.has_value();
    if (found) map = inFrames(fit->map);
    const bool isSure =
        found && _currentInliers.size() >= kLeastInliers && fit->doubt() <= kMostDoubt;
    if (!isSure) fit = follow(usable);
    _wellMatched = fit && place(*fit);
    if (_wellMatched) map = inFrames(_current.motion.map());
    return found || _wellMatched;
}

Homography FrameRegistrar::inFrames(const tnl_matrix_3x3& map) const {
    return toHomography(_previous.toPicture().inverse() * map * _current.toPicture());
}

/// The first frame may be coded unlike all others, so that none matches it well. Then the others
/// show how the camera moves.
void FrameRegistrar::learnFromRejected(const cv::Mat& usable) {
    _rejected.toPrevious = _rejectedMotion.unshift();
    const std::optional<Fit> fit = match(_rejected, usable);
    if (!fit || fit->doubt() > kMostDoubt) {
        _rejectedMotion = {};
        return;
    }
    _rejectedMotion.takeIn(sightOf(*fit, 1), _current.pictureRegion);
    _previous.motion = _rejectedMotion.fromHere();
}

/// Looks where the camera's motion leads. The previous frame may be a poor one that none resembles.
std::optional<FrameRegistrar::Fit> FrameRegistrar::follow(const cv::Mat& usable) const {
    if (!_previous.motion.isKnown()) return {};
    const tnl_matrix_3x3 expected = _previous.motion.expectedMap(_gap);
    std::optional<Fit> best;
    for (const View* earlier : {&_previous, &_clear}) {
        const std::optional<Fit> fit = refine(expected, *earlier, usable);
        if (!fit || fit->likeness < kLeastLikeness || fit->uncertainty > kMostUncertainty) continue;
        if (!best || fit->doubt() < best->doubt()) best = fit;
    }
    return best;
}

/// Whether the current frame's place is certain, and its picture shows the ground there.
bool FrameRegistrar::place(const Fit& fit) {
    CameraMotion& motion = _current.motion;
    motion = _previous.motion;
    motion.takeIn(sightOf(fit, _gap), _current.pictureRegion);
    _current.toPrevious = motion.unshift();
    _current.isClear = fit.doubt() <= kMostDoubt;
    return motion.uncertainty() <= kMostUncertainty && motion.shift() <= kMostShift;
}

CameraMotion::Sight FrameRegistrar::sightOf(const Fit& fit, int frames) {
    const double coded = std::max(0.0, fit.residue - kUncodedResidue);
    return {fit.map, frames, fit.uncertainty, kHiddenShare * std::hypot(fit.uncertainty, coded)};
}

double FrameRegistrar::Fit::doubt() const {
    return std::hypot(uncertainty, residue);
}

/// Corners alone are too few, and too often moved by compression, to place a whole frame.
std::optional<FrameRegistrar::Fit> FrameRegistrar::match(const View& earlier,
                                                         const cv::Mat& usable) {
    tnl_matrix_3x3 map;
    const double uncertainty = matchCorners(map, earlier);
    if (uncertainty > kMostRoughness) return {};
    map = earlier.toPrevious * map;
    std::optional<Fit> fit = refine(map, earlier, usable);
    if (fit && fit->uncertainty > kMostUncertaintyRatio * uncertainty) {
        fit->map = map;
        fit->uncertainty = uncertainty;
    }
    return fit;
}

/// Gives the uncertainty of `map`, which is infinite if they determine none.
double FrameRegistrar::matchCorners(tnl_matrix_3x3& map, const View& earlier) {
    const FeatureDescriptorSimilarity similarity(_current.features, earlier.features);
    const auto radius = static_cast<float>(std::round(kSearchRadius * _current.width));
    _currentInliers.clear();
    _previousInliers.clear();
    for (const tmv_match& match :
         tmv_guided_matches(similarity, kLeastSimilarity, positionsOf(_current.features),
                            positionsOf(earlier.features), radius)) {
        _currentInliers.push_back(outlineOf(_current.features[match.first]));
        _previousInliers.push_back(outlineOf(earlier.features[match.second]));
    }

    tmv_msac_H estimator;
    estimator.set_correspondences(pointsOf(_currentInliers), pointsOf(_previousInliers));
    estimator.set_refine(true);
    estimator.set_bail_out(false);
    estimator.set_threshold(tmv_chi2_quantile(2, 0.99));
    estimator.run();
    keepMarked(_currentInliers, estimator.inliers());
    keepMarked(_previousInliers, estimator.inliers());

    const std::vector<tnl_vector_3> from = pointsOf(_currentInliers);
    const std::vector<tnl_vector_3> to = pointsOf(_previousInliers);
    tnl_matrix_3x3 fit;
    if (!tmv_H_from_matches(from, to, fit)) return std::numeric_limits<double>::infinity();
    std::vector<tnl_vector_2> corners;
    for (const Point<double>& corner : Homography() * _current.region) {
        corners.emplace_back(corner.getX(), corner.getY());
    }
    map = earlier.toPicture() * fit * _current.toPicture().inverse();
    return earlier.scale * tmv_H_uncertainty(from, to, fit, corners);
}

std::optional<FrameRegistrar::Fit> FrameRegistrar::refine(const tnl_matrix_3x3& start,
                                                          const View& earlier,
                                                          const cv::Mat& usable) const {
    if (_current.picture.size() != earlier.picture.size()) return {};
    const auto [H, uncertainty, residue, likeness] = mosaic::alignPictures(
        _current.picture, earlier.picture, earlier.toPrevious.inverse() * start,
        planes::toRect(_current.pictureRegion), usable, _buffers);
    return Fit{earlier.toPrevious * H, uncertainty, residue, likeness};
}

bool FrameRegistrar::alignDirectly(Homography& map, const Mask* mask) {
    Rectangle inner = _current.region;
    if (!inner.shrink(static_cast<unsigned int>(kTemplateMargin * inner.getWidth()))) return false;

    Homography shift;
    Mask seen;
    return findShift(shift, inner) && (!mask || findSeenTwice(seen, *mask, shift)) &&
           _tracker.setTemplateMask(seen) &&
           _tracker.track(map, shift, _current.pyramid, inner, _previous.pyramid,
                          _previous.region) == KLTTracker::SUCCESS;
}

/// Only the coarsest level scores the placements that overhang the previous frame. On the finer
/// ones they would be nearly all the work, and cannot win.
bool FrameRegistrar::findShift(Homography& shift, const Rectangle& pattern) {
    constexpr unsigned int kLevel = SerialMosaicker::PYRAMID_LEVELS - 1;
    constexpr unsigned int kCoarsePixel = 1 << kLevel;
    const Image *current = nullptr, *previous = nullptr;
    if (!_current.pyramid.getImage(current, kLevel) ||
        !_previous.pyramid.getImage(previous, kLevel)) {
        return false;
    }
    Rectangle coarsePattern, coarseRegion;
    _current.pyramid.rescale(coarsePattern, pattern, kLevel, 0);
    _previous.pyramid.rescale(coarseRegion, _previous.region, kLevel, 0);
    _correlator.setDomain(ImageCorrelator::SAME);
    if (_correlator.correlate(shift, _correlation, *current, coarsePattern, *previous,
                              coarseRegion) != ImageCorrelator::SUCCESS) {
        return false;
    }

    // The part of the pattern that stays inside with room to move, and a window around it.
    const Point<int> rough(std::lround(shift(0, 2) * kCoarsePixel),
                           std::lround(shift(1, 2) * kCoarsePixel));
    Rectangle room = _previous.region;
    room.shrink(kCoarsePixel);
    Rectangle window = room.intersection({pattern.getPoint() + rough, pattern.getSize()});
    const Rectangle visible(window.getPoint() - rough, window.getSize());
    window.grow(kCoarsePixel);
    _correlator.setDomain(ImageCorrelator::VALID);
    return _correlator.correlate(shift, _correlation, _current.pyramid, visible, _previous.pyramid,
                                 window) == ImageCorrelator::SUCCESS;
}

bool FrameRegistrar::isWellCorrelated() const {
    return _correlation >= kLeastCorrelation;
}

}  // namespace quarnel::vision::serial
