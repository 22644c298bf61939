#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "quarnel/base/Size.h"

struct xcb_connection_t;

namespace quarnel::plugins::gl {

/// EGL on an X server, or without one. The contexts that share objects also share this.
///
/// XCB reports a lost server or window to its caller, where Xlib would end the host's process.
class Connection {
public:
    /// To the X server of that name, or to the one that `DISPLAY` names if it is empty. Null when
    /// there is none, or no EGL on it.
    static std::shared_ptr<const Connection> open(const std::string& server);
    /// Without an X server. Null when EGL cannot do that.
    static std::shared_ptr<const Connection> openOffScreen();

    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;
    ~Connection();

    void* getDisplay() const { return _display; }
    const std::string& getServerName() const { return _serverName; }

    /// False when there is no such window.
    bool getWindowSize(std::uint32_t window, Size& size) const;
    /// The identifier of the pixel format that a window was made with; 0 without a window.
    std::uint32_t getVisual(std::uint32_t window) const;
    /// The bits of a window's pixels that count: 24 for eight of each colour, and 32 with alpha.
    unsigned int getDepth(std::uint32_t window) const;
    /// Drops what the server has reported; unread events would pile up.
    void discardEvents() const;

private:
    Connection() = default;

    std::string _serverName;
    xcb_connection_t* _server = nullptr;
    void* _display = nullptr;  ///< An `EGLDisplay`.
};

}  // namespace quarnel::plugins::gl
