#pragma once

#include <quarnel/display/opengl/Context.h>
#include <quarnel/display/opengl/Display.h>
#include <quarnel/display/opengl/Image.h>
#include <quarnel/image/Image.h>

#include <string>

/// Draws frames with a caption, in a window or off screen. Throws where OpenGL is missing.
class Screen {
public:
    Screen(const quarnel::display::WindowHandle& window, const quarnel::Size& size);

    void setSize(const quarnel::Size& size) { _display.setSize(size); }
    /// The width over the height of the picture.
    void setAspectRatio(double ratio) { _display.setAspectRatio(ratio); }

    void draw(const quarnel::Image& frame, const std::string& caption);
    /// Brings what was drawn into the window.
    void show() { _display.endDrawing(); }
    /// Saves what was drawn.
    void save(const std::string& path);

private:
    void write(const std::string& caption);

    quarnel::display::opengl::Context _context;
    quarnel::display::opengl::Display _display;
    quarnel::display::opengl::Image _picture;
    quarnel::Image _pixels;
};
