#pragma once

#include <memory>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Size.h"
#include "quarnel/display/WindowHandle.h"

namespace quarnel::display::opengl {

/// A window of an X server other than the one that the environment's `DISPLAY` names.
struct DeviceContext {
    std::string server;  ///< Such as "host:0".
    WindowHandle window;
};

/// An OpenGL context with its fixed pipeline, on a window or off screen, and the fonts that labels
/// are written in.
///
/// A context is current on at most one thread. Everything drawn with it is used on that thread, and
/// may be destroyed on any.
class QUARNEL_API Context {
public:
    Context();
    Context(const Context&) = delete;
    Context& operator=(const Context&) = delete;
    ~Context();

    /// Each form closes the context first, and leaves it closed when it fails. With `shared`, which
    /// may be null, both contexts use the same textures, fonts and display lists; a window can
    /// share only with a window on its own X server.
    bool initialize(const DeviceContext& deviceContext, Context* shared);
    bool initialize(const WindowHandle& window, Context* shared);
    /// Off screen, which needs no X server.
    bool initialize(const Size& size, Context* shared);

    /// False while closed, and once the window is gone.
    bool makeCurrent();
    /// Shows what was drawn since the last time.
    void swapBuffers();
    /// Also forgets the fonts.
    void close();

    /// The first of 255 display lists that draw the characters 0 to 254 of Latin-1, bold and
    /// `height` pixels high, at the raster position. A font is built when it is first asked for.
    /// -1 when it cannot be had.
    int getFontIndex(const std::string& fontType, int height);
    /// In pixels, for text as in a `Label`; -1 for an index that `getFontIndex` did not give.
    int getTextPixelWidth(const std::string& text, int fontIndex);

private:
    friend class Display;
    friend class Label;
    struct State;
    bool open(const WindowHandle& window, const std::string& server, Context* shared);
    /// One for each character of a text.
    std::vector<unsigned int> getLists(const std::string& text, int fontIndex);

    std::unique_ptr<State> _state;  ///< Null while closed.
    unsigned int _openings = 0;
};

}  // namespace quarnel::display::opengl
