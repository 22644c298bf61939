/*
 * Opens an X11 window through XCB and keeps track of its size and of the wish to close it. The
 * constructor connects, creates the window and sets its properties before it maps it. From then on
 * update() has to be called regularly: it empties the event queue without waiting, stores the
 * latest size and returns false at the end.
 */
#include "Window.h"

#include <xcb/xcb.h>

#include <cstdlib>
#include <memory>
#include <stdexcept>

namespace {

/// What the server allocates for an answer or an event.
template <typename T>
using Answer = std::unique_ptr<T, decltype([](void* memory) { std::free(memory); })>;

}  // namespace

Window::Window(const std::string& title, const quarnel::Size& size)
    : _server(xcb_connect(nullptr, nullptr)), _size(size) {
    if (xcb_connection_has_error(_server)) {
        // A failed connection has to be released as well, and the destructor does not run when the
        // constructor throws.
        xcb_disconnect(_server);
        throw std::runtime_error("there is no X server to open a window on; --png needs none");
    }
    const xcb_screen_t& screen = *xcb_setup_roots_iterator(xcb_get_setup(_server)).data;
    // Asks for changes of the window's size. Client messages, such as the one for closing, arrive
    // without being asked for.
    const std::uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    _window = xcb_generate_id(_server);
    xcb_create_window(_server, XCB_COPY_FROM_PARENT, _window, screen.root, 0, 0, size.getWidth(),
                      size.getHeight(), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, screen.root_visual,
                      XCB_CW_EVENT_MASK, &events);
    set(XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, title.data(), title.size());

    // Without this a window manager would cut the connection to close the window.
    _closeMessage = atom("WM_DELETE_WINDOW");
    set(atom("WM_PROTOCOLS"), XCB_ATOM_ATOM, 32, &_closeMessage, 1);
    xcb_map_window(_server, _window);
    // XCB collects requests in a buffer; without the flush the window might not appear yet.
    xcb_flush(_server);
}

Window::~Window() {
    // The server destroys the window along with the connection.
    xcb_disconnect(_server);
}

bool Window::update() {
    while (const Answer<xcb_generic_event_t> event{xcb_poll_for_event(_server)}) {
        switch (event->response_type & 0x7F) {  // the top bit tells who sent it
            case XCB_CONFIGURE_NOTIFY: {
                const auto& change = reinterpret_cast<xcb_configure_notify_event_t&>(*event);
                _size = quarnel::Size(change.width, change.height);
                break;
            }
            case XCB_CLIENT_MESSAGE: {
                const auto& message = reinterpret_cast<xcb_client_message_event_t&>(*event);
                if (message.data.data32[0] == _closeMessage) return false;
                break;
            }
            default: break;
        }
    }
    // The loop also ends when the connection is lost, which counts as closed.
    return !xcb_connection_has_error(_server);
}

// Waits for the server's answer. The name is created if the server does not know it yet, and a
// failed request gives XCB_ATOM_NONE.
std::uint32_t Window::atom(const std::string& name) {
    const auto question = xcb_intern_atom(_server, false, name.size(), name.data());
    const Answer<xcb_intern_atom_reply_t> answer(xcb_intern_atom_reply(_server, question, nullptr));
    return answer ? answer->atom : std::uint32_t{XCB_ATOM_NONE};
}

// `count` is in units of `bits`, not in bytes: one atom is 32 bits and a count of 1.
void Window::set(std::uint32_t property, std::uint32_t type, int bits, const void* value,
                 std::size_t count) {
    xcb_change_property(_server, XCB_PROP_MODE_REPLACE, _window, property, type, bits, count,
                        value);
}
