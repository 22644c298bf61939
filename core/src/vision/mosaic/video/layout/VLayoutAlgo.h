#pragma once

#include "core/src/vision/mosaic/video/layout/GraphUtils.h"
#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"
#include "core/src/vision/mosaic/video/layout/VLayout.h"
#include "core/src/vision/mosaic/video/support/VAlgorithm.h"

namespace Tarrow {

/// Key frames with their homographies into some plane, in step.
struct PlacedFrames {
    std::vector<Ticks> timestamps;
    Homographies homographies;

    void add(Ticks timestamp, const Homography& H) {
        timestamps.push_back(timestamp);
        homographies.push_back(H);
    }
};

/// The inputs and the output of a layout algorithm, and its walk over the segments of the movie.
template <class Interface>
class VLayoutAlgo : public VAlgorithm<Interface> {
public:
    void setTrackingData(const ITrackingData* data) final { _trackingData.assign(data); }
    void setActiveArea(const AreaRect& area) final { _activeArea = area; }
    const ILayoutSet* getLayoutSet() const final { return &_layoutSet; }

protected:
    using VAlgorithm<Interface>::VAlgorithm;

    /// The line to log for the first input that is missing; null when all are there.
    virtual const char* findMissingInput() const {
        if (_trackingData.getCount() == 0) return "ERROR: No tracking data";
        return _activeArea.isSet() ? nullptr : "ERROR: No active area specified";
    }

    /// Adds the layouts of one connected group of key frames, which is number `index` of `count`.
    virtual EResult layOut(const MatchGraph& segment, int index, int count) = 0;

    const AreaRect& activeArea() const { return _activeArea; }
    FrameRect frameRect() const { return toFrameRect(_activeArea); }

    VLayout makeLayout(const PlacedFrames& frames) const {
        const Box box = MosaicBoundingBox(frameRect(), frames.homographies);
        VLayout layout;
        layout.SetActiveArea(_activeArea);
        layout.SetMosaicSize(tic_truncate(box.width()), tic_truncate(box.height()));
        for (std::size_t i = 0; i < frames.timestamps.size(); ++i) {
            layout.AddFrame(frames.timestamps[i], frames.homographies[i]);
        }
        return layout;
    }

    bool crossesHorizon(const PlacedFrames& frames) const {
        return std::ranges::any_of(frames.homographies, [rect = frameRect()](const Homography& H) {
            return CrossesHorizon(H, rect);
        });
    }

    VLayoutSet _layoutSet;

private:
    EResult execute() final {
        if (const char* complaint = findMissingInput()) return this->fail(complaint);
        this->progress(0);
        if (this->takeAbort()) return EAborted;

        const std::vector<MatchGraph> segments = SplitIntoSegments(_trackingData);
        const int count = static_cast<int>(segments.size());
        for (int i = 0; i < count; ++i) {
            if (const EResult result = layOut(segments[i], i, count)) return result;
        }
        this->progress(1);
        this->log() << count << " connected groups yielded " << _layoutSet.getCount()
                    << " renderable layouts\n";
        return ESuccess;
    }

    VTrackingData _trackingData;
    AreaRect _activeArea;
};

}  // namespace Tarrow
