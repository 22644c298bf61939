/*
 * Checks the state and arguments of a tracking session and hands the work to an engine chosen in
 * `initialize`. Until that has succeeded, `update` and `track` return false. All forms of `track`
 * end in `trackList`, with a null list when no distances are wanted. Calls to the engine go
 * through `checks::guarded`.
 */
#include "quarnel/vision/FeatureTracker.h"

#include "core/src/image/ImageSupplement.h"
#include "core/src/image/Planes.h"
#include "core/src/vision/tracking/points/TrackingEngine.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {

FeatureTracker::FeatureTracker() = default;
FeatureTracker::~FeatureTracker() = default;

bool FeatureTracker::initialize(const Image& frame, unsigned int maximumIterations,
                                double minimumDisplacement, double maximumResidue,
                                unsigned int levels) {
    // Zero and counts too large for an int are both stored as 0.
    _maximumIterations = static_cast<int>(maximumIterations) > 0 ? maximumIterations : 0;
    _minimumDisplacement = minimumDisplacement;
    _maximumResidue = maximumResidue;
    // A failed start also clears an earlier success, so the tracker cannot go on with a
    // half-prepared engine.
    _initialized = checks::guarded([&] {
        _engine = ImageSupplement::isOptimized() ? makeAcceleratedEngine() : makePortableEngine();
        return _engine->initialize(frame, levels);
    });
    return _initialized;
}

bool FeatureTracker::update(const Image& frame) {
    return update(frame, planes::bounds(frame));
}

bool FeatureTracker::update(const Image& frame, const Rectangle& region) {
    using Update = TrackingEngine::Update;
    if (!_initialized) return false;
    const Update outcome =
        checks::guarded([&] { return _engine->update(frame, region); }, Update::Failed);
    // Only this outcome ends the session. After `Failed` the tracker stays initialized, and the
    // caller may offer another frame.
    if (outcome == Update::NeedsInitializing) reset();
    return outcome == Update::Done;
}

bool FeatureTracker::track(std::list<Feature>& features, const Point<double>& offset) {
    return trackList(features, nullptr, offset);
}

bool FeatureTracker::track(std::list<Feature>& features, std::list<double>& distances,
                           const Point<double>& offset) {
    return trackList(features, &distances, offset);
}

bool FeatureTracker::track(Feature& feature, const Point<double>& offset) {
    return trackOne(feature, nullptr, offset);
}

bool FeatureTracker::track(Feature& feature, double& distance, const Point<double>& offset) {
    std::list<double> distances;
    if (!trackOne(feature, &distances, offset)) return false;
    // Relies on the engine adding one distance for each feature. The caller's value changes only
    // on success.
    distance = distances.front();
    return true;
}

bool FeatureTracker::trackOne(Feature& feature, std::list<double>* distances,
                              const Point<double>& offset) {
    return checks::guarded([&] {
        // The engine takes lists, so the feature travels as a copy and is written back only if the
        // call succeeds.
        std::list<Feature> features{feature};
        if (!trackList(features, distances, offset)) return false;
        feature = features.front();
        return true;
    });
}

bool FeatureTracker::trackList(std::list<Feature>& features, std::list<double>* distances,
                               const Point<double>& offset) {
    // An empty list counts as success once initialized, without calling the engine.
    if (!_initialized || features.empty()) return _initialized;
    // Engines may append, so old entries would shift the distances against their features.
    if (distances) distances->clear();
    return checks::guarded([&] {
        _engine->track(features, distances, offset,
                       {_maximumIterations, _minimumDisplacement, _maximumResidue});
        // True means that the engine ran; whether a feature was found is told by its own tracked
        // flag.
        return true;
    });
}

}  // namespace quarnel::vision
