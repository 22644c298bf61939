#pragma once

#include <cstdint>

#include "quarnel/Export.h"
#include "quarnel/base/Size.h"

namespace quarnel::display {

/// Where a display back-end shows its picture: in an X11 window, or in memory alone. It names the
/// window and does not own it.
class QUARNEL_API WindowHandle {
public:
    /// No window.
    WindowHandle() = default;
    /// A window of the X server that the environment's `DISPLAY` names.
    explicit WindowHandle(std::uint32_t x11Window) : _x11Window(x11Window) {}
    /// A picture that no screen shows, which needs no X server.
    static WindowHandle offScreen(const Size& size) {
        WindowHandle handle;
        handle._offScreenSize = size;
        return handle;
    }

    bool operator==(const WindowHandle&) const = default;
    explicit operator bool() const { return _x11Window != 0 || isOffScreen(); }

    bool isOffScreen() const {
        return _offScreenSize.getWidth() > 0 && _offScreenSize.getHeight() > 0;
    }
    std::uint32_t getX11Window() const { return _x11Window; }
    Size getOffScreenSize() const { return _offScreenSize; }

private:
    std::uint32_t _x11Window = 0;
    Size _offScreenSize;
};

}  // namespace quarnel::display
