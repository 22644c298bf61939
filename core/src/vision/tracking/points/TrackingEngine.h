#pragma once

#include <list>
#include <memory>

#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Feature.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// Holds two frames for a `FeatureTracker`, and searches between them.
class TrackingEngine {
public:
    struct Limits {
        unsigned int maximumIterations;
        double minimumDisplacement;
        double maximumResidue;
    };

    enum class Update { Done, Failed, NeedsInitializing };

    virtual ~TrackingEngine() = default;

    virtual bool initialize(const Image& frame, unsigned int levels) = 0;
    virtual Update update(const Image& frame, const Rectangle& region) = 0;
    /// Appends one distance for each feature, unless `distances` is null.
    virtual void track(std::list<Feature>& features, std::list<double>* distances,
                       const Point<double>& offset, const Limits& limits) = 0;
};

/// The distance of a feature that could not be followed there and back.
inline constexpr double kNoDistance = -1;

/// Hands whole pyramids to the image layer's tracking kernels. Features that come back just where
/// it left them stay with what they showed at first.
std::unique_ptr<TrackingEngine> makeAcceleratedEngine();

/// For an image layer without those kernels. It computes only the pixels that its windows need,
/// loses features within two pixels of the region's edge, never revives a lost one, and gives the
/// residue as a root mean square.
std::unique_ptr<TrackingEngine> makePortableEngine();

}  // namespace quarnel::vision
