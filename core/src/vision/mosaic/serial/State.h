#pragma once

#include "core/src/vision/mosaic/serial/Canvas.h"
#include "core/src/vision/mosaic/serial/FrameRegistrar.h"
#include "core/src/vision/mosaic/serial/GroundPlane.h"
#include "quarnel/vision/SerialMosaicker.h"

namespace quarnel::vision {

/// The reference and the mosaic start as the first frame. Recentring makes the reference the latest
/// frame, and the mosaic that frame or the ground.
struct SerialMosaicker::State {
    Homography frameToMosaic() const { return referenceToMosaic * frameToReference; }

    /// A lens that distorts shrinks the frames in an old reference to a point, or leads them past
    /// infinity. False, with nothing changed, where that has happened.
    bool moveReferenceToFrame() {
        Homography toFrame;
        if (!frameToReference.invert(toFrame)) return false;
        referenceToMosaic = frameToMosaic();
        firstToReference = toFrame * firstToReference;
        ground.moveFrames(toFrame);
        frameToReference.setToIdentity();
        return true;
    }

    void saveCanvasFourCorners() {
        ground.forgetCanvas();
        if (isOnGround) ground.saveCanvasFourCorners(canvas.bounds(), canvas.placement());
    }

    bool started = false;
    unsigned int renderCounter = 0;
    Homography frameToReference;  ///< Of the last accepted frame.
    Homography referenceToMosaic;
    Homography firstToReference;
    bool isOnGround = false;  ///< Whether the mosaic is the plane of the ground.

    serial::FrameRegistrar registrar;
    serial::GroundPlane ground;
    serial::Canvas canvas;

    // The stages of a frame's conversion, kept for their memory.
    Image converted;
    Image upright;
    Image grey;
};

}  // namespace quarnel::vision
