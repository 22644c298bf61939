#pragma once

#include <xcb/xcb.h>

#include "quarnel/display/WindowHandle.h"
#include "quarnel/image/Image.h"
#include "tests/support/Process.h"

namespace quarnel::test {

/// An X server of the test's own, without a monitor. `DISPLAY` names it while this lives.
class Screen {
public:
    Screen();
    ~Screen();

    /// The name of the server, such as ":7".
    const std::string& getName() const { return _name; }

    /// A window at the top left of the screen. With a depth of 32 it has alpha.
    display::WindowHandle open(const Size& size, unsigned int depth = 24);
    void resize(const display::WindowHandle& window, const Size& size);
    void close(const display::WindowHandle& window);
    /// Ends the server. Nothing else can be asked of it then.
    void end();
    /// What the window shows, as `BGRA32`. The alpha counts only in a window that has it.
    void photograph(const display::WindowHandle& window, Image& image);

private:
    void finish();

    Process _server;
    std::string _name;
    xcb_connection_t* _connection;
};

}  // namespace quarnel::test
