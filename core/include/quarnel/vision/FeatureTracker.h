#pragma once

#include <bit>
#include <cstdint>
#include <list>
#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Feature.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

class TrackingEngine;

/// Follows features from one frame to the next by a pyramidal Lucas-Kanade search over each
/// feature's own patch. For one thread at a time.
class QUARNEL_API FeatureTracker {
public:
    /// Marks the cells that the portable engine has not computed yet.
    static constexpr double UNCALCULATED = std::bit_cast<double>(std::uint64_t{0x0101010101010101});

    FeatureTracker();
    ~FeatureTracker();

    /// Stores the first frame. A level's search ends after `maximumIterations`, or with a step
    /// below `minimumDisplacement` pixels. A feature is lost when its residue reaches
    /// `maximumResidue` grey levels. `levels` counts the frame itself.
    bool initialize(const Image& frame, unsigned int maximumIterations, double minimumDisplacement,
                    double maximumResidue, unsigned int levels);
    bool isInitialized() const { return _initialized; }
    /// Makes the tracker uninitialised; the settings stay.
    void reset() { _initialized = false; }

    unsigned int getMaximumIterations() const { return _maximumIterations; }
    void setMaximumIterations(unsigned int iterations) { _maximumIterations = iterations; }
    double getMinimumDisplacement() const { return _minimumDisplacement; }
    void setMinimumDisplacement(double pixels) { _minimumDisplacement = pixels; }
    double getMaximumResidue() const { return _maximumResidue; }
    void setMaximumResidue(double greyLevels) { _maximumResidue = greyLevels; }

    /// Makes the current frame the previous one, and stores `frame`. `region` promises that no
    /// feature is needed outside it.
    bool update(const Image& frame);
    bool update(const Image& frame, const Rectangle& region);

    // These move features from the previous frame to the current one, and set their residues and
    // tracked flags. They are false only when uninitialised: before the first `update`, or between
    // frames of different sizes, every feature is lost.
    //
    // The search starts at `offset` from each feature, and begins anew where its neighbours went if
    // it fails. A distance says how far from its start a feature ends when tracked back again; it
    // is -1 if either search failed, or found what does not look like the feature. A feature that
    // ends more than a pixel away is lost.
    //
    // Features that come back just where they were left stay with what they showed at first, so
    // that the small errors of many frames do not add up.

    bool track(std::list<Feature>& features, const Point<double>& offset = {});
    bool track(std::list<Feature>& features, std::list<double>& distances,
               const Point<double>& offset = {});
    bool track(Feature& feature, const Point<double>& offset = {});
    bool track(Feature& feature, double& distance, const Point<double>& offset = {});

private:
    bool trackList(std::list<Feature>& features, std::list<double>* distances,
                   const Point<double>& offset);
    bool trackOne(Feature& feature, std::list<double>* distances, const Point<double>& offset);

    bool _initialized = false;
    unsigned int _maximumIterations = 0;
    double _minimumDisplacement = 0;
    double _maximumResidue = 0;
    std::unique_ptr<TrackingEngine> _engine;
};

}  // namespace quarnel::vision
