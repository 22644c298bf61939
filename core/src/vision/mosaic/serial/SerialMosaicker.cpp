/*
 * Builds a mosaic from frames that come one at a time. Each goes through `addFrame`: it is
 * converted and turned upright, registered with the last accepted frame, chained onto the map to
 * the mosaic, and perhaps drawn. When the feature method's view runs off the canvas, grows too
 * distorted or is due for a new fit to the ground, `recenter` changes the mosaic's plane or moves
 * the canvas between accepting and drawing. All steps share `_state`, whose maps, registrar and
 * ground must move on together, which is why only `accept` advances them.
 */
#include "quarnel/vision/SerialMosaicker.h"

#include <utility>

#include "core/src/vision/mosaic/serial/Distortion.h"
#include "core/src/vision/mosaic/serial/State.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {
namespace {

using ResultEnum = SerialMosaicker::ResultEnum;

Rectangle boundsOf(const Image& frame) {
    return {0, 0, frame.getSize()};
}

bool copyIfSet(gis::CameraMetadata& out, const gis::CameraMetadata& corners) {
    // The upper left stands for all four, which are set together. `out` keeps its value if there
    // are none.
    if (corners.isImageUpperLeftSet()) out = corners;
    return corners.isImageUpperLeftSet();
}

}  // namespace

/// The frame being added.
struct SerialMosaicker::Frame {
    const Image* image;  ///< The caller's, until `prepare` has converted it.
    Rectangle region;
    const Mask* mask;                     ///< Null for none.
    const gis::CameraMetadata* metadata;  ///< Null unless it is complete and in use.
};

ResultEnum SerialMosaicker::addImage(Homography& toPrevious, const Image& frame) {
    // The shorter overloads fill in the defaults and end in the last one: the whole frame as
    // region, an empty mask or empty metadata for none.
    return addImage(toPrevious, frame, boundsOf(frame));
}

ResultEnum SerialMosaicker::addImage(Homography& toPrevious, const Image& frame,
                                     const Rectangle& roi) {
    return addImage(toPrevious, frame, roi, Mask());
}

ResultEnum SerialMosaicker::addImage(Homography& toPrevious, const Image& frame,
                                     const Rectangle& roi, const Mask& mask) {
    return addImage(toPrevious, frame, gis::CameraMetadata(), roi, mask);
}

ResultEnum SerialMosaicker::addImage(Homography& toPrevious, const Image& frame,
                                     const gis::CameraMetadata& metadata) {
    return addImage(toPrevious, frame, metadata, boundsOf(frame));
}

ResultEnum SerialMosaicker::addImage(Homography& toPrevious, const Image& frame,
                                     const gis::CameraMetadata& metadata, const Rectangle& roi) {
    return addImage(toPrevious, frame, metadata, roi, Mask());
}

ResultEnum SerialMosaicker::addImage(Homography& toPrevious, const Image& frame,
                                     const gis::CameraMetadata& metadata, const Rectangle& roi,
                                     const Mask& mask) {
    if (!_initialized) return NOT_INITIALIZED;
    const bool masked = mask.getSize() != Size();
    if (masked && mask.getSize() != frame.getSize()) return MASK_SIZE_MISMATCH;
    // Metadata that lacks any of the four corners counts as none, so the later steps need only
    // test the pointer.
    const bool located = _useMetadata && metadata.areFourCornersSet(/*includeCenter*/ false);
    Frame added{&frame, roi, masked ? &mask : nullptr, located ? &metadata : nullptr};
    return checks::guarded([&] { return addFrame(toPrevious, added); }, PROCESSING_FAILURE);
}

ResultEnum SerialMosaicker::addFrame(Homography& toPrevious, Frame& frame) {
    serial::FrameRegistrar& registrar = _state->registrar;
    if (!prepare(frame)) return PROCESSING_FAILURE;
    if (_featureMethod && !registrar.detectFeatures(frame.mask, _featureCount, _featureThreshold)) {
        return TOO_FEW_FEATURES;
    }

    bool mustDraw = false;
    if (_state->started) {
        // A failure up to here leaves the mosaic's maps as they were, and the next frame is again
        // registered with the last one accepted.
        if (const ResultEnum result = registerImage(toPrevious, frame); result != SUCCESS) {
            return result;
        }
        // Must come before `accept`, which makes this frame the previous one, so that the regions
        // would no longer differ.
        mustDraw = frame.region != registrar.previousRegion();
        accept(toPrevious, frame);
    } else {
        accept(Homography(), frame);
    }
    // By now the frame is accepted, and stays so even if this fails.
    if (needsRecentering(frame) && !recenter(frame, mustDraw)) return getErrorCode();

    if (!_rendering) return SUCCESS;
    // With a period of 3, the counter draws at 0, 3, 6 and so on. A frame that must be drawn does
    // not advance it.
    if (!mustDraw && _state->renderCounter++ % _renderPeriod != 0) return SUCCESS;
    return renderImage(frame) ? SUCCESS : getErrorCode();
}

/// Brings the frame upright and into the canvas's colours, and hands it to the registrar.
bool SerialMosaicker::prepare(Frame& frame) {
    State& state = *_state;
    if (!frame.image->getBaseAddress()) return false;
    if (_rendering) {
        const Image::ColorSpaceEnum given = frame.image->getColorSpace();
        // The colours are settled before the first frame is accepted, and later frames are
        // converted to them.
        if (!state.started) {
            state.canvas.setColorSpace(given <= Image::RGBA32 ? Image::RGBA32 : Image::BGRA32);
        }
        if (const auto wanted = state.canvas.image().getColorSpace(); given != wanted) {
            if (!frame.image->convert(state.converted, wanted)) return false;
            frame.image = &state.converted;
        }
    }
    if ((_rendering || _useMetadata) && frame.image->getOrigin() != Image::TOP_LEFT) {
        if (!frame.image->moveOrigin(state.upright, Image::TOP_LEFT)) return false;
        frame.image = &state.upright;
    }
    // Made from the converted, upright image, so that the maps found in it also hold for the
    // pixels that are drawn.
    return frame.image->toGreyscale(state.grey) &&
           state.registrar.setCurrent(state.grey, frame.region);
}

ResultEnum SerialMosaicker::registerImage(Homography& toPrevious, const Frame& frame) {
    serial::FrameRegistrar& registrar = _state->registrar;
    const bool found = _featureMethod ? registrar.matchFeatures(toPrevious, frame.mask)
                                      : registrar.alignDirectly(toPrevious, frame.mask);
    // A failed search may leave anything in the map. One that was found but is unreliable stays
    // for the caller to see, along with the error.
    if (!found) toPrevious.setToIdentity();
    const bool reliable =
        found && !serial::isTooDistorted(toPrevious, frame.region, _distortionTolerance) &&
        (_featureMethod ? registrar.isWellMatched() : registrar.isWellCorrelated());
    return reliable ? SUCCESS : getErrorCode();
}

void SerialMosaicker::accept(const Homography& toPrevious, const Frame& frame) {
    State& state = *_state;
    if (!state.started && _rendering) {
        state.canvas.centerOn(boundsOf(*frame.image).getCenter());
        state.canvas.clearBuffers(_backgroundColor);
    }
    state.started = true;
    // This frame reaches the mosaic through the previous one. Normalizing each time keeps the
    // scale of the matrix from drifting along the chain.
    state.frameToMosaic.compose(toPrevious);
    state.frameToMosaic.normalize(Homography::NORM_DETERMINANT);
    state.registrar.advance();
    // Before `add`, whose corners are already in this frame and must not be moved with the older
    // ones.
    state.ground.advance(toPrevious);
    if (frame.metadata) state.ground.add(frame.image->getSize(), *frame.metadata);
}

bool SerialMosaicker::needsRecentering(const Frame& frame) const {
    if (!_featureMethod) return false;
    const Homography& toMosaic = _state->frameToMosaic;
    if (_rendering && _state->canvas.isOutOfMosaicBounds(frame.region, toMosaic)) return true;
    if (!_useMetadata) return serial::isTooDistorted(toMosaic, frame.region, _recenteringTolerance);
    // With a period of 10, this is so at the 10th and 20th frame with metadata. Frames without it
    // leave the count at 10, and would set off a fit each time if they were not excluded. A period
    // of 0 turns this off.
    return frame.metadata && _metadataRemapPeriod != 0 &&
           _state->ground.frameCount() % _metadataRemapPeriod == 0;
}

/// Makes the ground or else this frame the mosaic's plane, and moves the canvas's pixels to match.
bool SerialMosaicker::recenter(const Frame& frame, bool& canvasMoved) {
    State& state = *_state;
    serial::Canvas& canvas = state.canvas;
    // Asked before `remap`, which may move the origin.
    const bool keepsOrigin = state.isOnGround && !state.ground.hasLeftOrigin();
    std::optional<Homography> toMosaic;
    if (frame.metadata) toMosaic = state.ground.remap(keepsOrigin);
    if (toMosaic) {
        state.isOnGround = true;
    } else if (!_useMetadata || canvas.isOutOfMosaicBounds(frame.region, state.frameToMosaic)) {
        // Metadata may come seldom, end, or never have come.
        state.isOnGround = state.isOnGround && _useMetadata;
        // On the ground the plane stays and the canvas alone moves. Otherwise the identity makes
        // this frame the plane.
        toMosaic = state.isOnGround ? state.frameToMosaic : Homography();
    }
    Homography oldToFrame;
    if (!toMosaic || !state.frameToMosaic.invert(oldToFrame)) {
        canvasMoved = true;
        return true;
    }

    // From the old plane into the frame, and from there to the new plane.
    Homography oldToNew = *toMosaic * oldToFrame;
    const Homography before = std::exchange(state.frameToMosaic, *toMosaic);
    state.firstToMosaic = oldToNew * state.firstToMosaic;
    Homography fromOldCanvas;
    // Without a canvas, the updated maps are all there is to do.
    if (!_rendering || !canvas.placement().invert(fromOldCanvas)) return true;

    if (keepsOrigin && state.isOnGround) {
        // What is drawn on the ground goes along with a new fit, but is neither turned nor
        // stretched, and stays once the canvas's middle is out of view.
        oldToNew.setToIdentity();
        // There is a frame to average, because `hasLeftOrigin` is true without corners and
        // `keepsOrigin` would then be false. If the new fit takes this point from (100, 40) to
        // (103, 38), the drawing shifts by (3, -2).
        const Point<double> middle = state.ground.middleOfFrames();
        const Point<double> shift = *toMosaic * middle - before * middle;
        const Point<double> oldCenter = oldToFrame * (fromOldCanvas * canvas.bounds().getCenter());
        if (boundsOf(*frame.image).contains(oldCenter)) {
            oldToNew.setTranslation(shift.getX(), shift.getY());
        }
    }
    // Changes the placement, so the inverse of the old one had to be taken before.
    canvas.centerOn(state.frameToMosaic * boundsOf(*frame.image).getCenter());
    state.saveCanvasFourCorners();
    // Read from right to left: old canvas, old plane, new plane, new canvas.
    Homography warp = canvas.placement() * oldToNew * fromOldCanvas;
    warp.normalize(Homography::NORM_DETERMINANT);
    if (serial::twists(warp, canvas.bounds())) {
        canvas.clearBuffers(_backgroundColor);
        return true;
    }
    // Has `addFrame` draw this frame at once, whatever the rendering period.
    canvasMoved = true;
    return canvas.warp(warp, _backgroundColor);
}

bool SerialMosaicker::renderImage(const Frame& frame) {
    serial::Canvas& canvas = _state->canvas;
    const serial::Stroke stroke{*frame.image, frame.region, frame.mask, _state->frameToMosaic};
    if (_featureMethod) return canvas.paint(stroke);
    // The direct method is never recentered, so its canvas must keep up here. The corners are
    // saved afterwards, when its place is known.
    if (!canvas.follow(stroke, _backgroundColor)) return false;
    _state->saveCanvasFourCorners();
    return canvas.blend(stroke);
}

ResultEnum SerialMosaicker::getErrorCode() const {
    if (!_featureMethod) {
        return _motionModel == AFFINE ? DIRECT_REGISTRATION_FAILURE_AFFINE
                                      : DIRECT_REGISTRATION_FAILURE;
    }
    // Finding enough to go on with may still be less than was asked for: with 420 found of 500, a
    // failed match is put down to the features.
    if (_state->registrar.detectedCount() < _featureCount) return TOO_FEW_FEATURES;
    return _featureCount < DEFAULT_FEATURE_COUNT ? REGISTRATION_FAILURE_LOW_FEATURE_COUNT
                                                 : REGISTRATION_FAILURE;
}

ResultEnum SerialMosaicker::getMosaic(Image& mosaic) {
    if (!_initialized) return NOT_INITIALIZED;
    if (!_rendering) return NOT_AVAILABLE;
    return _state->canvas.image().copy(mosaic) ? SUCCESS : ALLOCATION_FAILURE;
}

bool SerialMosaicker::getMosaicHomography(Homography& homography) const {
    // Recentering changes this map, so one fetched earlier may no longer fit the mosaic.
    if (_initialized) homography = _state->firstToMosaic;
    return _initialized;
}

bool SerialMosaicker::getBoundingBox(gis::CameraMetadata& box) const {
    return copyIfSet(box, _state->ground.boundingBox());
}

bool SerialMosaicker::getCanvasFourCorners(gis::CameraMetadata& corners) const {
    return copyIfSet(corners, _state->ground.canvasCorners());
}

void SerialMosaicker::getFeatures(std::list<Feature>& previous, std::list<Feature>& current) const {
    previous = _state->registrar.previousInliers();
    current = _state->registrar.currentInliers();
}

}  // namespace quarnel::vision
