#include "quarnel/vision/MotionSegmenter.h"

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/scene/BackgroundModel.h"
#include "core/src/vision/objects/scene/ShiftMeter.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {

using objects::BackgroundModel;

struct MotionSegmenter::State {
    Size size;
    bool movingCamera;
    double threshold;
    BackgroundModel model;
    objects::ShiftMeter shiftMeter{};

    Point<int> middle() const {
        return movingCamera ? Point<int>(size.getWidth(), size.getHeight()) : Point<int>();
    }

    /// Lays a new frame on the canvas, which is moved under it if need be, and returns its place.
    Point<int> lay(Image& grey) {
        if (!movingCamera) return middle();
        const Point<int> place = model.latestPlace() - shiftMeter.advance(grey);
        // The frame may yet settle a little farther out.
        Rectangle allowed(0, 0, Size(2 * size.getWidth() + 1, 2 * size.getHeight() + 1));
        allowed.shrink(BackgroundModel::kReach);
        if (allowed.contains(place)) return model.settle(grey, place);
        model.shift(middle() - place);
        return model.settle(grey, middle());
    }

    bool update(Mask* mask, const Image& frame) {
        auto grey = std::make_unique<Image>();
        if (frame.getSize() != size || !frame.toGreyscale(*grey)) return false;
        if (mask && !mask->setSize(size)) return false;
        Point<int> place = lay(*grey);
        if (movingCamera && model.isStrange(*grey, place)) {
            model.clear();
            place = middle();
        }
        if (mask) model.getMotionMask(*mask, *grey, place, threshold);
        model.add(std::move(grey), place);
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
