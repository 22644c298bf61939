/*
 * Tracks features with the pyramids and kernel of `ImageSupplement`, then lets `FirstViews`
 * correct the positions found. `initialize` must come first, and each `update` moves both the
 * pyramids and the first views on by one frame. `track` sorts the features into batches by window,
 * runs the kernel on copies and writes the results back through pointers, so the caller's lists
 * keep their order.
 */
#include <algorithm>
#include <map>
#include <vector>

#include "core/src/image/ImageSupplement.h"
#include "core/src/image/kernels/Geometry.h"
#include "core/src/vision/tracking/points/TrackingEngine.h"
#include "libs/imagecore/registration/FirstViews.h"

namespace quarnel::vision {
namespace {

class AcceleratedEngine : public TrackingEngine {
public:
    bool initialize(const Image& frame, unsigned int levels) override {
        _firstViews.clear();
        return ImageSupplement::initializeTrackingPyramids(frame, levels, _frames);
    }

    Update update(const Image& frame, const Rectangle& /*region*/) override {
        // Leaves before `advance`, so the first views do not move on when the pyramids could not.
        if (!ImageSupplement::updateTrackingPyramids(frame, _frames)) return Update::Failed;
        _firstViews.advance();
        return Update::Done;
    }

    /// The kernel takes one window for all its features, so there is a batch for each window.
    void track(std::list<Feature>& features, std::list<double>* distances,
               const Point<double>& offset, const Limits& limits) override {
        std::map<unsigned int, std::vector<Slot>> batches;
        for (Feature& feature : features) {
            // The larger side sets the window, so features of 7 x 9 and 9 x 5 share batch 9.
            // Distances are added in the order of the features, whatever their batch, and a list's
            // elements do not move as it grows, so the pointers hold.
            batches[std::max(feature.getWidth(), feature.getHeight())].push_back(
                {&feature, distances ? &distances->emplace_back(kNoDistance) : nullptr});
        }
        for (const auto& [window, batch] : batches) trackBatch(window, batch, offset, limits);
    }

private:
    /// Where the results for one feature go.
    struct Slot {
        Feature* feature;
        double* distance;
    };

    void trackBatch(unsigned int window, const std::vector<Slot>& batch,
                    const Point<double>& offset, const Limits& limits) {
        std::list<Feature> patches;
        for (const Slot& slot : batch) {
            // Copies, because `correct` still needs the places where the features started.
            patches.emplace_back(slot.feature->getU(), slot.feature->getV(),
                                 slot.feature->getSize());
        }
        std::list<double> distances;
        if (!ImageSupplement::trackFeatures(patches, limits.maximumIterations,
                                            limits.minimumDisplacement, limits.maximumResidue,
                                            _frames, &offset,
                                            batch.front().distance ? &distances : nullptr)) {
            // The features keep their old positions, and their distances stay at `kNoDistance`.
            for (const Slot& slot : batch) slot.feature->setTracked(false);
            return;
        }
        // Must run before the loop below, which overwrites the starting points in the batch.
        correct(window, batch, patches);
        auto patch = patches.begin();
        auto distance = distances.begin();
        for (const Slot& slot : batch) {
            slot.feature->setPosition(patch->getPosition());
            slot.feature->setResidue(patch->getResidue());
            slot.feature->setTracked(patch->isTracked());
            ++patch;
            // Without a request for distances this list is empty, so the null `slot.distance` is
            // not touched.
            if (distance != distances.end()) *slot.distance = *distance++;
        }
    }

    /// `ends` has been tracked from where the batch still is.
    void correct(unsigned int window, const std::vector<Slot>& batch, std::list<Feature>& ends) {
        // `from`, `found` and `to` run in parallel: the same index means the same feature in all
        // three.
        std::vector<tnl_vector_2> from, to;
        std::vector<bool> found;
        for (const Slot& slot : batch) {
            from.emplace_back(slot.feature->getU(), slot.feature->getV());
        }
        for (const Feature& end : ends) {
            to.emplace_back(end.getU(), end.getV());
            found.push_back(end.isTracked());
        }
        // Works on the first level of the previous and current pyramids, whose coordinates are
        // those of the features.
        _firstViews.correct(geometry::pixelsOf(*_frames.previous->levels.front()),
                            geometry::pixelsOf(*_frames.current->levels.front()),
                            static_cast<int>(window), from, found, to);
        auto place = to.begin();
        for (Feature& end : ends) {
            // Only the position changes here; residue and tracked flag remain the kernel's.
            end.setPosition({place->x(), place->y()});
            ++place;
        }
    }

    TrackingContext _frames;
    imagecore::FirstViews _firstViews;
};

}  // namespace

std::unique_ptr<TrackingEngine> makeAcceleratedEngine() {
    return std::make_unique<AcceleratedEngine>();
}

}  // namespace quarnel::vision
