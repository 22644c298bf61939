#include <algorithm>
#include <map>
#include <vector>

#include "core/src/image/ImageSupplement.h"
#include "core/src/vision/tracking/points/TrackingEngine.h"

namespace quarnel::vision {
namespace {

class AcceleratedEngine : public TrackingEngine {
public:
    bool initialize(const Image& frame, unsigned int levels) override {
        return ImageSupplement::initializeTrackingPyramids(frame, levels, _frames);
    }

    Update update(const Image& frame, const Rectangle& /*region*/) override {
        return ImageSupplement::updateTrackingPyramids(frame, _frames) ? Update::Done
                                                                       : Update::Failed;
    }

    /// The kernel takes one window for all its features, so there is a batch for each window.
    void track(std::list<Feature>& features, std::list<double>* distances,
               const Point<double>& offset, const Limits& limits) override {
        std::map<unsigned int, std::vector<Slot>> batches;
        for (Feature& feature : features) {
            batches[std::max(feature.getWidth(), feature.getHeight())].push_back(
                {&feature, distances ? &distances->emplace_back(kNoDistance) : nullptr});
        }
        for (const auto& [window, batch] : batches) trackBatch(batch, offset, limits);
    }

private:
    /// Where the results for one feature go.
    struct Slot {
        Feature* feature;
        double* distance;
    };

    void trackBatch(const std::vector<Slot>& batch, const Point<double>& offset,
                    const Limits& limits) const {
        std::list<Feature> patches;
        for (const Slot& slot : batch) {
            patches.emplace_back(slot.feature->getU(), slot.feature->getV(),
                                 slot.feature->getSize());
        }
        std::list<double> distances;
        if (!ImageSupplement::trackFeatures(patches, limits.maximumIterations,
                                            limits.minimumDisplacement, limits.maximumResidue,
                                            _frames, &offset,
                                            batch.front().distance ? &distances : nullptr)) {
            for (const Slot& slot : batch) slot.feature->setTracked(false);
            return;
        }
        auto patch = patches.begin();
        auto distance = distances.begin();
        for (const Slot& slot : batch) {
            slot.feature->setPosition(patch->getPosition());
            slot.feature->setResidue(patch->getResidue());
            slot.feature->setTracked(patch->isTracked());
            ++patch;
            if (distance != distances.end()) *slot.distance = *distance++;
        }
    }

    TrackingContext _frames;
};

}  // namespace

std::unique_ptr<TrackingEngine> makeAcceleratedEngine() {
    return std::make_unique<AcceleratedEngine>();
}

}  // namespace quarnel::vision
