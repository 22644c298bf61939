#include "quarnel/vision/Rigid2DObjectTracker.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/vision/objects/Plane.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// The side of the search for an object whose speed is unknown, in object sizes.
constexpr double kBlindSearch = 16;
/// Of the object's shorter side. A larger window would see the ground beside it, which drags the
/// track a little each frame.
constexpr double kRefinedShare = 0.7;
/// A refinement has strayed where the object correlates by more than this less than at its peak. On
/// footage, 0.02 drops so many good ones that objects are held in 87% of the frames instead of 93%.
constexpr double kCorrelationLoss = 0.06;
/// In grey levels: counts for a peak whose refinement has strayed.
constexpr double kStrayResidue = 50;
/// In pixels. An object may seem to step aside by half of its shorter side, and small ones by this
/// much, since their places err by whole pixels too.
constexpr double kLeastSidestep = 8;

/// Of grey images.
bool areSame(const Image& a, const Image& b) {
    if (a.getSize() != b.getSize()) return false;
    for (unsigned int y = 0; y < a.getHeight(); ++y) {
        if (std::memcmp(planes::row(a, y), planes::row(b, y), a.getWidth()) != 0) return false;
    }
    return true;
}

Rectangle around(const Vector& centre, double width, double height) {
    return {truncateTo<int>(centre.getX() - width / 2), truncateTo<int>(centre.getY() - height / 2),
            Size(truncateTo<unsigned int>(width), truncateTo<unsigned int>(height))};
}

/// How well what `image` shows in `region` agrees with what `frame` shows `shift` away from there.
double correlationOf(const Image& image, const Rectangle& region, const Image& frame,
                     const Vector& shift) {
    const cv::Rect rect = planes::toRect(region);
    const Vector middle = centreOf(region) + shift;
    cv::Mat patch;
    cv::Mat correlation;
    // `getRectSubPix` counts from the middle of the first pixel, and regions from its corner.
    cv::getRectSubPix(planes::view(frame), rect.size(),
                      cv::Point2d(middle.getX() - 0.5, middle.getY() - 0.5), patch);
    cv::matchTemplate(patch, planes::view(image)(rect), correlation, cv::TM_CCOEFF_NORMED);
    return correlation.at<float>(0, 0);
}

}  // namespace

bool Rigid2DObjectTracker::initialize(const Image& firstFrame) {
    _initialized =
        _correlator.initialize(ImageCorrelator::CORRELATION_COEFFICIENT, ImageCorrelator::SAME) &&
        !planes::isEmpty(firstFrame) && firstFrame.convert(_previousFrame, Image::GREYSCALE);
    if (_initialized) _settings = {};
    return _initialized;
}

void Rigid2DObjectTracker::setConfidenceThreshold(double threshold) {
    _settings.confidenceThreshold = std::clamp(threshold, 0.0, 1.0);
}

bool Rigid2DObjectTracker::track(Rigid2DObject& object, const Image& frame, double deltaT) {
    if (!_initialized || !object.isInitialized()) return false;
    return deltaT == 0 || checks::guarded([&] { return track(std::list{&object}, frame, deltaT); });
}

bool Rigid2DObjectTracker::track(const std::list<Rigid2DObject*>& objects, const Image& frame,
                                 double deltaT) {
    return checks::guarded(
        [&] { return track(objects, frame, std::list(objects.size(), deltaT)); });
}

bool Rigid2DObjectTracker::track(const std::list<Rigid2DObject*>& objects, const Image& frame,
                                 const std::list<double>& deltaTs) {
    if (!_initialized || objects.size() != deltaTs.size() || planes::isEmpty(frame) ||
        !frame.convert(_frame, Image::GREYSCALE)) {
        return false;
    }
    const bool tracked = checks::guarded([&] {
        auto deltaT = deltaTs.begin();
        for (Rigid2DObject* object : objects) {
            if (object && !trackInGrey(*object, _frame, *deltaT)) return false;
            ++deltaT;
        }
        return true;
    });
    return _frame.copy(_previousFrame) && tracked;
}

bool Rigid2DObjectTracker::trackInGrey(Rigid2DObject& object, const Image& frame, double deltaT) {
    if (!object.isInitialized() || !std::isfinite(deltaT)) return false;
    if (deltaT == 0) return true;
    object.predict(deltaT);
    if (!object._template.captured) {
        object._template.captured = _previousFrame.copy(object._templateImage) &&
                                    object.initializeFeatureTracker(object._templateImage);
        if (!object._template.captured) return false;
    }
    // Video that repeats a frame does not tell that the object has stopped.
    if (areSame(frame, object._templateImage)) return true;

    const Search search = planSearch(object, deltaT);
    object._searchRegion = search.region.intersection(planes::bounds(frame));
    if (object._searchRegion.getWidth() < object._template.region.getWidth() ||
        object._searchRegion.getHeight() < object._template.region.getHeight()) {
        object._trackConfidence = 0;
        object.movePosition(object._expectedPosition, /*measured=*/false);
        return true;
    }

    const std::optional<Candidate> peak = choosePeak(object, frame, search);
    if (!peak) return false;
    Candidate refined = *peak;
    if (!refine(object, frame, refined)) return false;
    object._scores = refined.scores;
    object._trackConfidence = std::clamp(refined.total, 0.0, 1.0);
    if (peak->total > 0 && object._trackConfidence >= _settings.confidenceThreshold) {
        return accept(object, frame, refined.position);
    }
    object.movePosition(object._expectedPosition, /*measured=*/false);
    object._bestPosition = peak->position;
    return object._featureTracker.update(object._templateImage);
}

auto Rigid2DObjectTracker::planSearch(const Rigid2DObject& object, double deltaT) -> Search {
    const double width = object._template.region.getWidth();
    const double height = object._template.region.getHeight();
    if (object._course.moveCount == object._course.searchingCount) {
        const double side = kBlindSearch * std::max(width, height);
        return {around(object._expectedPosition, side, side), 0};
    }
    const Vector& velocity = object._motionVector;
    const double doubt = 1 + 0.5 * object._course.searchingCount;
    // The slower an object is, the less the way between two places tells of its heading.
    const double sidestep = std::max(kLeastSidestep, std::min(width, height) / 2);
    return {
        around(object._expectedPosition, (std::abs(velocity.getX()) * deltaT + 1.5 * width) * doubt,
               (std::abs(velocity.getY()) * deltaT + 1.5 * height) * doubt),
        sidestep / velocity.getLength() * doubt};
}

bool Rigid2DObjectTracker::refine(Rigid2DObject& object, const Image& frame, Candidate& candidate) {
    const Vector& anchor = object._template.anchor;
    const Size& size = object._region.getSize();
    const auto window =
        truncateTo<unsigned int>(std::min(size.getWidth(), size.getHeight()) * kRefinedShare);
    Feature feature(anchor.getX(), anchor.getY(), Size(window, window));
    if (!object._featureTracker.update(frame)) return false;
    object._featureTracker.track(feature, candidate.position - anchor);

    const auto correlationAt = [&](const Vector& position) {
        return correlationOf(object._templateImage, object._template.region, frame,
                             position - anchor);
    };
    const bool isHeld = correlationAt(feature.getPosition()) >=
                        correlationAt(candidate.position) - kCorrelationLoss;
    if (isHeld) candidate.position = feature.getPosition();
    const double residue = isHeld ? feature.getResidue() : kStrayResidue;
    candidate.scores.tracking = std::max(1 - residue / 255 * 0.5, 0.0);
    candidate.total *= candidate.scores.tracking;
    return true;
}

bool Rigid2DObjectTracker::accept(Rigid2DObject& object, const Image& frame,
                                  const Vector& position) {
    object.movePosition(position, /*measured=*/true);
    if (!planes::contains(frame, object._region)) {
        return object._featureTracker.update(object._templateImage);
    }
    object.anchorTemplate();
    return frame.copy(object._templateImage);
}

}  // namespace quarnel::vision
