#pragma once

#include <list>
#include <optional>

#include "quarnel/Export.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/ImageCorrelator.h"
#include "quarnel/vision/Rigid2DObject.h"

namespace quarnel::vision {

/// Follows `Rigid2DObject`s by correlating their last look around a predicted position. For one
/// thread at a time.
class QUARNEL_API Rigid2DObjectTracker {
public:
    /// Restores the default settings.
    bool initialize(const Image& firstFrame);
    bool isInitialized() const { return _initialized; }
    void reset() { _initialized = false; }

    /// From 0 to 1, at first 0.56. Below it an object coasts on its prediction.
    void setConfidenceThreshold(double threshold);
    double getConfidenceThreshold() const { return _settings.confidenceThreshold; }

    // How much a candidate loses by each shortcoming; 1 at first.

    void setPositionWeight(double weight) { _settings.positionWeight = weight; }
    double getPositionWeight() const { return _settings.positionWeight; }
    void setHeadingWeight(double weight) { _settings.headingWeight = weight; }
    double getHeadingWeight() const { return _settings.headingWeight; }
    void setCorrelationWeight(double weight) { _settings.correlationWeight = weight; }
    double getCorrelationWeight() const { return _settings.correlationWeight; }

    // One call for each frame, with all the objects. `deltaT` is the time since the last frame,
    // best counted in frames; 0 leaves an object alone. A lost object is no failure. In a list,
    // null entries are skipped, and the objects after a failure are not tracked.

    bool track(Rigid2DObject& object, const Image& frame, double deltaT);
    bool track(const std::list<Rigid2DObject*>& objects, const Image& frame, double deltaT);
    bool track(const std::list<Rigid2DObject*>& objects, const Image& frame,
               const std::list<double>& deltaTs);

private:
    static constexpr double CONFIDENCE_THRESHOLD = 0.56;
    static constexpr unsigned int MAXIMUM_CANDIDATES = 5;
    /// Of the best correlation, which the other candidates must reach.
    static constexpr double MINIMUM_CORRELATION_RATIO = 0.7;
    /// The least distance between candidates, as a share of the object's shorter side.
    static constexpr double PEAK_OVERLAP_ALLOWANCE = 0.6;

    struct Settings {
        double confidenceThreshold = CONFIDENCE_THRESHOLD;
        double positionWeight = 1;
        double headingWeight = 1;
        double correlationWeight = 1;
    };

    struct Search {
        Rectangle region;         ///< Not clipped.
        double headingTolerance;  ///< In radians; 0 where the heading is unknown.
    };

    struct Candidate {
        Point<double> position;
        Rigid2DObject::Scores scores;
        double total = 0;
    };

    bool trackInGrey(Rigid2DObject& object, const Image& frame, double deltaT);
    static Search planSearch(const Rigid2DObject& object, double deltaT);
    static bool refine(Rigid2DObject& object, const Image& frame, Candidate& candidate);
    static bool accept(Rigid2DObject& object, const Image& frame, const Point<double>& position);

    std::optional<Candidate> choosePeak(Rigid2DObject& object, const Image& frame,
                                        const Search& search);
    Candidate assess(const Rigid2DObject& object, const Point<double>& position, double correlation,
                     const Search& search) const;
    double forwardBackwardError(const Rigid2DObject& object, const Image& frame,
                                const Point<double>& position);

    bool _initialized = false;
    Settings _settings;
    Image _previousFrame;  ///< Grey, like `_frame`.
    Image _frame;
    ImageCorrelator _correlator;
};

}  // namespace quarnel::vision
