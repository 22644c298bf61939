/*
 * Converts each frame to BGR32 and draws it through OpenGL, with the caption on top at the bottom
 * edge. draw() begins a picture, and show() or save() then takes it from there, so both need a
 * draw() before them.
 */
#include "Screen.h"

#include <quarnel/display/opengl/Label.h>

#include <algorithm>

#include "Require.h"

using namespace quarnel;
using display::opengl::Label;

namespace {

constexpr unsigned int kLinesPerScreen = 20;
constexpr unsigned int kSmallestLine = 12;

}  // namespace

Screen::Screen(const display::WindowHandle& window, const Size& size) : _display(&_context, size) {
    require(_context.initialize(window, nullptr) && _display.initialize(), "the display",
            "OpenGL cannot start");
    _display.setStretchingEnabled(false);
    _picture.setImage(&_pixels);
}

void Screen::draw(const Image& frame, const std::string& caption) {
    require(
        frame.convert(_pixels, Image::BGR32) && _display.startDrawing() && _display.draw(_picture),
        "the display", "a frame cannot be drawn");
    if (!caption.empty()) write(caption);
}

void Screen::write(const std::string& caption) {
    // A frame 720 high gets a caption of 36; below 240 the height stays at 12.
    const unsigned int height =
        std::max(_display.getSize().getHeight() / kLinesPerScreen, kSmallestLine);
    Label label(caption, Size(0, height), Label::LOCAL_BOTTOM_CENTER, 1, 1);
    label.setContext(&_context);
    label.setBackgroundColor(Color(0, 0, 0, 0));
    // The width follows from the text, so it is asked for once the label has its height, and one
    // more height is added as a margin.
    label.setSize(Size(label.getTextPixelWidth() + height, height));
    _display.draw(label);
}

void Screen::save(const std::string& path) {
    Image picture;
    // Reads the back buffer, so it has to come before show(), which ends the drawing.
    require(_display.captureBackBuffer(picture, Image::RGB24) && picture.writePNG(path), path,
            "cannot be written");
}
