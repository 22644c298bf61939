/*
 * Runs a private Xvfb server and talks to it over one XCB connection to open, resize, close and
 * photograph windows. XCB only queues requests, so the methods that change windows end with a
 * round trip, after which other clients of the server see the change. `DISPLAY` is set for the
 * whole process while the object lives, so two of them at a time would disturb each other.
 */
#include "tests/support/screen/Screen.h"

#include <cstdlib>
#include <stdexcept>

namespace quarnel::test {
namespace {

// XCB allocates replies with malloc and leaves them to the caller to free. The deleter is a type
// without state, so a Reply needs nothing but the pointer.
template <class T>
using Reply = std::unique_ptr<T, decltype([](T* reply) { std::free(reply); })>;

/// Mesa leaves memory behind for each window, and its driver is gone before a sanitizer looks, so
/// that no suppression can name it.
bool showedWindows = false;

}  // namespace

// LeakSanitizer looks this function up by name and skips its check if the result is not zero. It
// therefore needs C linkage and default visibility.
extern "C" [[gnu::visibility("default")]] int __lsan_is_turned_off() {
    return showedWindows;
}

// The order of the members matters: the server starts first, then reading its line waits until it
// has picked a free display and printed the number, and only then can the connection be made. A
// line of "7" gives the name ":7".
Screen::Screen()
    : _server({"Xvfb", "-displayfd", "1", "-screen", "0", "1280x1024x24", "-nolisten", "tcp"}),
      _name(":" + _server.readLine()),
      _connection(xcb_connect(_name.c_str(), nullptr)) {
    // xcb_connect returns an object even on failure, so the error has to be asked for.
    if (xcb_connection_has_error(_connection)) throw std::runtime_error("no X server " + _name);
    setenv("DISPLAY", _name.c_str(), 1);
    setenv("ASAN_OPTIONS", "detect_leaks=0", 1);  // for the programs that a test runs
    showedWindows = true;
}

Screen::~Screen() {
    unsetenv("DISPLAY");
    // The connection closes here, before the members are destroyed and the server with them.
    xcb_disconnect(_connection);
}

// Asks for something cheap that has a reply. Waiting for it sends the queued requests, and its
// arrival shows that the server has dealt with them. It throws once the server has ended.
void Screen::finish() {
    // The server answers in order.
    const Reply<xcb_get_input_focus_reply_t> reply(
        xcb_get_input_focus_reply(_connection, xcb_get_input_focus(_connection), nullptr));
    if (!reply) throw std::runtime_error("the X server is gone");
}

display::WindowHandle Screen::open(const Size& size, unsigned int depth) {
    const xcb_screen_t& screen = *xcb_setup_roots_iterator(xcb_get_setup(_connection)).data;
    auto depths = xcb_screen_allowed_depths_iterator(&screen);
    while (depths.rem > 0 && depths.data->depth != depth) xcb_depth_next(&depths);
    if (depths.rem == 0) throw std::runtime_error("the X server has no windows of that depth");
    const xcb_visualid_t visual = xcb_depth_visuals(depths.data)->visual_id;

    // A window whose depth differs from its parent's cannot inherit colormap or border; without
    // its own, the server would refuse it.
    const xcb_colormap_t colors = xcb_generate_id(_connection);
    xcb_create_colormap(_connection, XCB_COLORMAP_ALLOC_NONE, colors, screen.root, visual);
    const std::uint32_t window = xcb_generate_id(_connection);
    // XCB reads the values in the order of their mask bits, not of the names in the call: border
    // pixel, then colormap.
    const std::uint32_t values[] = {0, colors};
    xcb_create_window(
        _connection, static_cast<std::uint8_t>(depth), window, screen.root, 0, 0,
        static_cast<std::uint16_t>(size.getWidth()), static_cast<std::uint16_t>(size.getHeight()),
        0, XCB_WINDOW_CLASS_INPUT_OUTPUT, visual, XCB_CW_BORDER_PIXEL | XCB_CW_COLORMAP, values);
    xcb_map_window(_connection, window);
    finish();
    return display::WindowHandle(window);
}

void Screen::resize(const display::WindowHandle& window, const Size& size) {
    const std::uint32_t sides[] = {size.getWidth(), size.getHeight()};
    xcb_configure_window(_connection, window.getX11Window(),
                         XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, sides);
    finish();
}

void Screen::close(const display::WindowHandle& window) {
    xcb_destroy_window(_connection, window.getX11Window());
    finish();
}

void Screen::end() {
    // The connection stays allocated for the destructor to close, though it is of no more use.
    _server.signal(SIGKILL);
    _server.wait();
}

void Screen::photograph(const display::WindowHandle& window, Image& image) {
    const std::uint32_t id = window.getX11Window();
    // The size comes from the server, so that a picture taken after a resize covers the whole
    // window.
    const Reply<xcb_get_geometry_reply_t> place(
        xcb_get_geometry_reply(_connection, xcb_get_geometry(_connection, id), nullptr));
    if (!place) throw std::runtime_error("there is no such window");
    const Reply<xcb_get_image_reply_t> pixels(
        xcb_get_image_reply(_connection,
                            xcb_get_image(_connection, XCB_IMAGE_FORMAT_Z_PIXMAP, id, 0, 0,
                                          place->width, place->height, ~0U),
                            nullptr));
    Image view;
    if (!pixels ||
        !view.assignReference(xcb_get_image_data(pixels.get()), Size(place->width, place->height),
                              Image::BGRA32, Image::TOP_LEFT) ||
        !view.copy(image)) {
        throw std::runtime_error("no picture of the window");
    }
}

}  // namespace quarnel::test
