#pragma once

#include <list>
#include <memory>
#include <optional>

#include "quarnel/Export.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/ImageCorrelator.h"
#include "quarnel/vision/Rigid2DObject.h"

namespace quarnel::vision {

namespace objects {
class BurnedInText;
class CameraPath;
struct CameraChange;
}  // namespace objects

/// Follows `Rigid2DObject`s by correlating their last look around a predicted position, and places
/// them by their first one where the ground has changed. For one thread at a time.
class QUARNEL_API Rigid2DObjectTracker {
public:
    /// Restores the default settings.
    bool initialize(const Image& firstFrame);
    bool isInitialized() const { return _initialized; }
    void reset() { _initialized = false; }

    /// From 0 to 1, at first 0.56. Below it an object coasts on its prediction. The longer it is
    /// lost, the more it takes to find it again, up to the middle between the threshold and 1.
    void setConfidenceThreshold(double threshold);
    double getConfidenceThreshold() const { return _settings.confidenceThreshold; }

    // How much a candidate loses by each shortcoming; 1 at first.

    void setPositionWeight(double weight) { _settings.positionWeight = weight; }
    double getPositionWeight() const { return _settings.positionWeight; }
    void setHeadingWeight(double weight) { _settings.headingWeight = weight; }
    double getHeadingWeight() const { return _settings.headingWeight; }
    void setCorrelationWeight(double weight) { _settings.correlationWeight = weight; }
    double getCorrelationWeight() const { return _settings.correlationWeight; }

    // One call for each frame, with all the objects: those of other calls are not told apart where
    // they cross. `deltaT` is the time since the object was tracked last, in any unit; 0 leaves an
    // object alone. A lost object is no failure, but a frame of another size than the first is. In
    // a list, null entries are skipped, and the objects after a failure are not tracked.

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
        double headingTolerance;  ///< 0 where the heading is unknown.
    };

    struct Candidate {
        Point<double> position;
        Rigid2DObject::Scores scores;
        double total = 0;
    };

    /// Makes a picture the latest frame, if it is not that already.
    bool turnTo(const Image& picture, const std::list<Rigid2DObject*>& objects);
    /// How the camera has moved the picture since the object was tracked last.
    objects::CameraChange cameraFor(const Rigid2DObject& object) const;
    /// In the latest frame. `objects` are all.
    bool trackOne(Rigid2DObject& object, double deltaT, const std::list<Rigid2DObject*>& objects);
    /// Tells the object where the others are.
    void separate(Rigid2DObject& object, double deltaT,
                  const std::list<Rigid2DObject*>& objects) const;
    double likelyStep(const Rigid2DObject& object, double deltaT) const;
    static Search planSearch(const Rigid2DObject& object, double deltaT);
    Rectangle visiblePart(const Rectangle& region, const Rigid2DObject& object) const;
    static double reachFor(const Rigid2DObject& object);
    static double farthestFor(const Rigid2DObject& object);
    void place(Rigid2DObject& object, const Candidate& peak, const Search& search) const;
    static bool isOnItsWay(const Rigid2DObject& object, const Point<double>& from,
                           const Point<double>& to, double time);
    static void addSighting(Rigid2DObject& object, const Point<double>& position);
    static bool isCertain(const Rigid2DObject& object);
    static bool hasRival(const Rigid2DObject& object, const Point<double>& position);
    void accept(Rigid2DObject& object, const Point<double>& position, double seen) const;

    std::optional<Candidate> choosePeak(Rigid2DObject& object, const Image& frame,
                                        const Search& search);
    Candidate assess(const Rigid2DObject& object, const Point<double>& position, double correlation,
                     const Search& search) const;
    double forwardBackwardError(const Rigid2DObject& object, const Image& frame,
                                const Point<double>& position);

    bool _initialized = false;
    Settings _settings;
    std::shared_ptr<Image> _previousFrame;    ///< Like `_frame`.
    std::shared_ptr<Image> _frame;            ///< The latest, without burned-in text.
    std::shared_ptr<const Image> _greyFrame;  ///< The same, with it.
    bool _isReversed = false;                 ///< These are negatives of what the caller gave.
    std::shared_ptr<const objects::CameraPath> _camera;
    std::shared_ptr<const objects::BurnedInText> _text;
    ImageCorrelator _correlator;
};

}  // namespace quarnel::vision
