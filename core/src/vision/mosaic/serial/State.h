#pragma once

#include "core/src/vision/mosaic/serial/Canvas.h"
#include "core/src/vision/mosaic/serial/FrameRegistrar.h"
#include "core/src/vision/mosaic/serial/GroundPlane.h"
#include "quarnel/vision/SerialMosaicker.h"

namespace quarnel::vision {

/// The reference is the first frame. The mosaic starts as the reference too, and recentring makes
/// it a later frame or the ground.
struct SerialMosaicker::State {
    Homography frameToMosaic() const { return referenceToMosaic * frameToReference; }

    void saveCanvasFourCorners() {
        ground.forgetCanvas();
        if (isOnGround) ground.saveCanvasFourCorners(canvas.bounds(), canvas.placement());
    }

    bool started = false;
    unsigned int renderCounter = 0;
    Homography frameToReference;  ///< Of the last accepted frame.
    Homography referenceToMosaic;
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
