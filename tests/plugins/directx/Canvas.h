/*
 * Sets up an off-screen display for tests, and throws if it does not initialise or cannot be read
 * back.
 */
#pragma once

#include <stdexcept>

#include "quarnel/display/directx/Display.h"
#include "tests/support/screen/Pictures.h"

namespace quarnel::display::directx {

using Picture = quarnel::Image;

/// A display in memory.
struct Canvas {
    explicit Canvas(const Size& size) : display(WindowHandle::offScreen(size)) {
        if (!display.initialize()) throw std::runtime_error("no OpenGL");
    }

    // The reference is to the one buffer `captured`, so the next call overwrites it.
    const Picture& capture() {
        if (!display.captureBackBuffer(captured, Picture::RGB24)) throw std::bad_alloc();
        return captured;
    }

    Display display;
    Picture captured;
};

}  // namespace quarnel::display::directx
