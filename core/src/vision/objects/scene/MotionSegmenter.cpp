#include "quarnel/vision/MotionSegmenter.h"

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/scene/BackgroundModel.h"
#include "core/src/vision/objects/scene/CameraStep.h"
#include "core/src/vision/objects/scene/ShiftMeter.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {

using objects::BackgroundModel;
using objects::Placement;

struct MotionSegmenter::State {
    Size size;
    bool movingCamera;
    double threshold;
    BackgroundModel model;
    objects::ShiftMeter shiftMeter{};

    Placement middle() const {
        if (!movingCamera) return {};
        return {cv::Point(static_cast<int>(size.getWidth()), static_cast<int>(size.getHeight()))};
    }

    /// Finds a new frame's place on the canvas, which is moved under it if need be.
    Placement place(const Image& grey) {
        if (!movingCamera) return middle();
        const cv::Size frame(static_cast<int>(size.getWidth()), static_cast<int>(size.getHeight()));
        const Point<int> shift = shiftMeter.advance(grey);
        const cv::Matx33d toLatest =
            objects::toBefore(model.latestFrame(), grey, {shift.getX(), shift.getY()});
        const auto near = Placement::of(model.latestPlacement().toCanvas() * toLatest, frame);
        return model.settle(grey, model.makeRoom(near, frame));
    }

    bool update(Mask* mask, const Image& frame) {
        auto grey = std::make_unique<Image>();
        if (frame.getSize() != size || !frame.toGreyscale(*grey)) return false;
        if (mask && !mask->setSize(size)) return false;
        Placement placement = place(*grey);
        if (movingCamera && model.isStrange(*grey, placement)) {
            model.clear();
            placement = middle();
        }
        if (mask) model.getMotionMask(*mask, *grey, placement, threshold);
        model.add(std::move(grey), placement);
        return true;
    }
};

MotionSegmenter::MotionSegmenter() = default;
MotionSegmenter::~MotionSegmenter() = default;

bool MotionSegmenter::initialize(const Image& first, bool movingCamera, unsigned int historyLength,
                                 double threshold) {
    reset();
    if (historyLength < 2 || !(threshold >= 0) || planes::isEmpty(first)) return false;
    return checks::guarded([&] {
        auto grey = std::make_unique<Image>();
        if (!first.toGreyscale(*grey)) return false;

        using enum BackgroundModel::Variance;
        const unsigned int span = movingCamera ? 3 : 1;
        const Size canvas(span * first.getWidth(), span * first.getHeight());
        State state{first.getSize(), movingCamera, threshold,
                    BackgroundModel(canvas, historyLength, movingCamera ? OfPopulation : OfSample)};
        if (movingCamera) state.shiftMeter.advance(*grey);
        state.model.add(std::move(grey), state.middle());
        _state = std::make_unique<State>(std::move(state));
        return true;
    });
}

void MotionSegmenter::reset() {
    _state.reset();
}

bool MotionSegmenter::update(Mask& mask, const Image& frame) {
    return _state && checks::guarded([&] { return _state->update(&mask, frame); });
}

bool MotionSegmenter::update(const Image& frame) {
    return _state && checks::guarded([&] { return _state->update(nullptr, frame); });
}

}  // namespace quarnel::vision
