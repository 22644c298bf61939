/*
 * Marks what moves in a video by comparing each grey frame with a model of the frames before it.
 * With a moving camera, registration against the latest frame tells where the new one lies on a
 * larger canvas; with a fixed one, all lie at the same place. An update first finds the place,
 * then fills the mask if one is wanted, and adds the frame last. The state exists only after a
 * successful start, and updates fail without it.
 */
#include "quarnel/vision/MotionSegmenter.h"

#include <cmath>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/Plane.h"
#include "core/src/vision/objects/scene/BackgroundModel.h"
#include "libs/checks/Guarded.h"
#include "quarnel/vision/ImageRegistrar.h"

namespace quarnel::vision {

using objects::BackgroundModel;

struct MotionSegmenter::State {
    Size size;
    bool movingCamera;
    double threshold;
    BackgroundModel model;
    std::unique_ptr<ImageRegistrar> registrar = std::make_unique<ImageRegistrar>();

    Point<int> middle() const {
        return movingCamera ? Point<int>(size.getWidth(), size.getHeight()) : Point<int>();
    }

    /// Where a new frame lies on the canvas, which is moved under it if need be.
    Point<int> locate(const Image& grey) {
        if (!movingCamera) return middle();
        const Point<int> place = model.latestPlace() + stepOver(grey);
        const Rectangle allowed(0, 0, Size(2 * size.getWidth(), 2 * size.getHeight()));
        if (allowed.contains(place)) return place;
        // For frames of 640 by 480, the canvas is 1920 by 1440 and the middle is (640, 480). A
        // place of (1300, 480) would reach beyond the right side, so all contents move by -660 and
        // the frame lies in the middle again.
        model.shift(middle() - place);
        return middle();
    }

    /// How far the camera has moved over the scene since the latest frame. Nothing where it cannot
    /// be told, as before a plain wall.
    Point<int> stepOver(const Image& grey) {
        Homography toLatest;
        if (!registrar->registerImage(toLatest, grey, ImageRegistrar::SIMILARITY)) {
            registrar->setReference(grey);  // which it does itself on success
            return {};
        }
        // The centre is followed, not the corner, since a turn or zoom about it moves the corner
        // although the camera still looks at the same spot.
        const Point<double> centre = objects::centreOf(planes::bounds(grey));
        const Point<double> step = toLatest * centre - centre;
        return {static_cast<int>(std::lround(step.getX())),
                static_cast<int>(std::lround(step.getY()))};
    }

    bool update(Mask* mask, const Image& frame) {
        auto grey = std::make_unique<Image>();
        if (frame.getSize() != size || !frame.toGreyscale(*grey)) return false;
        // Checked before the frame is located, as that already changes the registrar and perhaps
        // the model.
        if (mask && !mask->setSize(size)) return false;
        const Point<int> place = locate(*grey);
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
    // Written so that a threshold that is not a number is refused too.
    if (historyLength < 2 || !(threshold >= 0) || planes::isEmpty(first)) return false;
    return checks::guarded([&] {
        auto grey = std::make_unique<Image>();
        if (!first.toGreyscale(*grey)) return false;

        using enum BackgroundModel::Variance;
        const unsigned int span = movingCamera ? 3 : 1;
        const Size canvas(span * first.getWidth(), span * first.getHeight());
        State state{first.getSize(), movingCamera, threshold,
                    BackgroundModel(canvas, historyLength, movingCamera ? OfPopulation : OfSample)};
        if (movingCamera) {
            state.registrar->initialize();
            // Must come before the grey frame is handed to the model, which takes ownership of it.
            state.registrar->setReference(*grey);
        }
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

// Without a mask, the frame is still located and learned, so that the next one is registered
// against it.
bool MotionSegmenter::update(const Image& frame) {
    return _state && checks::guarded([&] { return _state->update(nullptr, frame); });
}

}  // namespace quarnel::vision
