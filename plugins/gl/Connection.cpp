/*
 * Holds an XCB connection with the EGL display made from it, or an EGL display alone when there is
 * no server. Both factories fill a new object step by step, so an early null return leaves the
 * cleaning up to the destructor. The window queries send a request, wait for its reply, and report
 * failure when there is no server or no reply.
 */
#include "plugins/gl/Connection.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <xcb/xcb.h>

#include <cstdlib>

namespace quarnel::plugins::gl {
namespace {

/// XCB hands out replies that the caller frees.
template <class T>
using Reply = std::unique_ptr<T, decltype([](T* reply) { std::free(reply); })>;

Reply<xcb_get_geometry_reply_t> getGeometry(xcb_connection_t* server, std::uint32_t window) {
    return Reply<xcb_get_geometry_reply_t>(
        xcb_get_geometry_reply(server, xcb_get_geometry(server, window), nullptr));
}

}  // namespace

std::shared_ptr<const Connection> Connection::open(const std::string& server) {
    const std::shared_ptr<Connection> connection(new Connection);
    connection->_serverName = server;
    // XCB gives back an object even when it cannot connect. The error therefore has to be asked
    // for, and the destructor still has to disconnect.
    connection->_server = xcb_connect(server.empty() ? nullptr : server.c_str(), nullptr);
    if (xcb_connection_has_error(connection->_server)) return nullptr;
    connection->_display =
        eglGetPlatformDisplay(EGL_PLATFORM_XCB_EXT, connection->_server, nullptr);
    if (!eglInitialize(connection->_display, nullptr, nullptr)) return nullptr;
    return connection;
}

std::shared_ptr<const Connection> Connection::openOffScreen() {
    const std::shared_ptr<Connection> connection(new Connection);
    connection->_display =
        eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
    if (!eglInitialize(connection->_display, nullptr, nullptr)) return nullptr;
    return connection;
}

Connection::~Connection() {
    // Without a server, the whole process has one EGL display, which others may be using.
    if (!_server) return;
    // EGL uses the server connection, so it has to finish before that closes. `_display` is still
    // null when `open` gave up on the server.
    if (_display) eglTerminate(_display);
    xcb_disconnect(_server);
}

bool Connection::getWindowSize(std::uint32_t window, Size& size) const {
    if (!_server) return false;
    const auto geometry = getGeometry(_server, window);
    // Without a reply `size` keeps its old value.
    if (geometry) size.set(geometry->width, geometry->height);
    return geometry != nullptr;
}

std::uint32_t Connection::getVisual(std::uint32_t window) const {
    if (!_server) return 0;
    const Reply<xcb_get_window_attributes_reply_t> attributes(xcb_get_window_attributes_reply(
        _server, xcb_get_window_attributes(_server, window), nullptr));
    return attributes ? attributes->visual : 0;
}

unsigned int Connection::getDepth(std::uint32_t window) const {
    const auto geometry = _server ? getGeometry(_server, window) : nullptr;
    return geometry ? geometry->depth : 0;
}

void Connection::discardEvents() const {
    // Polling does not wait, and the caller has to free each event.
    if (!_server) return;
    while (xcb_generic_event_t* event = xcb_poll_for_event(_server)) std::free(event);
}

}  // namespace quarnel::plugins::gl
