#pragma once

#include "core/src/vision/mosaic/serial/Canvas.h"
#include "core/src/vision/mosaic/serial/FrameRegistrar.h"
#include "core/src/vision/mosaic/serial/GroundPlane.h"
#include "quarnel/vision/SerialMosaicker.h"

namespace quarnel::vision {

/// The mosaic starts as the first frame. Recentring makes it a later frame or the ground.
struct SerialMosaicker::State {
    void saveCanvasFourCorners() {
        ground.forgetCanvas();
        if (isOnGround) ground.saveCanvasFourCorners(canvas.bounds(), canvas.placement());
    }

    bool started = false;
    unsigned int renderCounter = 0;
    Homography frameToMosaic;  ///< Of the last accepted frame.
    Homography firstToMosaic;  ///< Of the first, by way of all between.
    bool isOnGround = false;   ///< Whether the mosaic is the plane of the ground.

    serial::FrameRegistrar registrar;
    serial::GroundPlane ground;
    serial::Canvas canvas;

    // The stages of a frame's conversion, kept for their memory.
    Image converted;
    Image upright;
    Image grey;
};

}  // namespace quarnel::vision
