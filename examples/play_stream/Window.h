#pragma once

#include <quarnel/base/Size.h>
#include <quarnel/display/WindowHandle.h>

#include <cstdint>
#include <string>

struct xcb_connection_t;

/// A window on the X server that `DISPLAY` names. Throws where there is none.
class Window {
public:
    Window(const std::string& title, const quarnel::Size& size);
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;
    ~Window();

    quarnel::display::WindowHandle handle() const {
        return quarnel::display::WindowHandle(_window);
    }
    quarnel::Size size() const { return _size; }
    /// Takes in what the user has done; false once the window is closed.
    bool update();

private:
    std::uint32_t atom(const std::string& name);
    void set(std::uint32_t property, std::uint32_t type, int bits, const void* value,
             std::size_t count);

    xcb_connection_t* _server;
    std::uint32_t _window = 0;
    std::uint32_t _closeMessage = 0;
    quarnel::Size _size;
};
