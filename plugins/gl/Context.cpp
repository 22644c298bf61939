#include "plugins/gl/Context.h"

#include <EGL/egl.h>

#include <utility>
#include <vector>

#include "plugins/gl/GL.h"

namespace quarnel::plugins::gl {
namespace {

struct Current {
    EGLContext context = EGL_NO_CONTEXT;
    std::weak_ptr<Objects> objects;
};

thread_local Current current;

/// EGL would keep the context of a thread that has ended from all others.
struct ThreadEnd {
    ~ThreadEnd() {
        if (current.context == EGL_NO_CONTEXT || current.context != eglGetCurrentContext()) return;
        eglMakeCurrent(eglGetCurrentDisplay(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    }
};

/// The kind of context that EGL makes is a setting of the thread, which is the host's.
class OpenGLSelection {
public:
    OpenGLSelection() : _previous(eglQueryAPI()) { eglBindAPI(EGL_OPENGL_API); }
    ~OpenGLSelection() { eglBindAPI(_previous); }

private:
    EGLenum _previous;
};

EGLint getAttribute(EGLDisplay display, EGLConfig config, EGLint attribute) {
    EGLint value = 0;
    eglGetConfigAttrib(display, config, attribute, &value);
    return value;
}

/// Without buffers beyond that for the colours. `depth` is 24 for eight bits of each colour, and 32
/// with alpha. A window of another depth needs its own visual. For the usual ones it comes first,
/// but need not be listed: Mesa has only the first visual of each kind, and in software none with
/// alpha, but draws to windows with the others as well. Null when there is none.
EGLConfig chooseConfig(EGLDisplay display, EGLint surfaceType, unsigned int depth, EGLint visual) {
    const bool hasAlpha = depth == 32;
    const bool isUsual = depth == 24 || hasAlpha;
    const EGLint wanted[] = {EGL_SURFACE_TYPE, surfaceType, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT,
                             EGL_NONE};
    EGLint count = 0;
    eglChooseConfig(display, wanted, nullptr, 0, &count);
    std::vector<EGLConfig> configs(static_cast<std::size_t>(count));
    eglChooseConfig(display, wanted, configs.data(), count, &count);

    EGLConfig best = nullptr;
    int bestRank = 0;
    for (const EGLConfig config : configs) {
        const auto has = [&](EGLint attribute, EGLint value) {
            return getAttribute(display, config, attribute) == value;
        };
        if (!has(EGL_DEPTH_SIZE, 0) || !has(EGL_SAMPLES, 0)) continue;
        if (isUsual && !has(EGL_GREEN_SIZE, 8)) continue;
        const bool isListed = has(EGL_NATIVE_VISUAL_ID, visual);
        const bool isAlike = has(EGL_ALPHA_SIZE, hasAlpha ? 8 : 0);
        const int rank = isListed + 2 * isAlike;
        if ((isListed || (isAlike && isUsual)) && rank > bestRank) {
            best = config;
            bestRank = rank;
        }
    }
    return best;
}

}  // namespace

std::shared_ptr<Objects> Objects::getCurrent() {
    if (current.context == EGL_NO_CONTEXT || current.context != eglGetCurrentContext()) {
        return nullptr;
    }
    return current.objects.lock();
}

std::unique_ptr<Context> Context::create(const display::WindowHandle& window,
                                         const std::string& server, const Context* shared) {
    std::unique_ptr<Context> context(new Context);
    context->_window = window;
    if (shared) {
        context->_connection = shared->_connection;
        context->_objects = shared->_objects;
    } else {
        context->_connection =
            window.isOffScreen() ? Connection::openOffScreen() : Connection::open(server);
        context->_objects = std::make_shared<Objects>();
    }
    if (!context->_connection) return nullptr;
    const Connection& connection = *context->_connection;
    const EGLDisplay display = connection.getDisplay();

    const OpenGLSelection selection;
    EGLConfig config = nullptr;
    if (window.isOffScreen()) {
        config = chooseConfig(display, EGL_PBUFFER_BIT, /*depth=*/24, /*visual=*/0);
        if (!config) return nullptr;
        const Size size = window.getOffScreenSize();
        const EGLint attributes[] = {EGL_WIDTH, static_cast<EGLint>(size.getWidth()),  //
                                     EGL_HEIGHT, static_cast<EGLint>(size.getHeight()), EGL_NONE};
        context->_surface = eglCreatePbufferSurface(display, config, attributes);
    } else {
        std::uint32_t x11Window = window.getX11Window();
        const std::uint32_t visual = connection.getVisual(x11Window);
        if (visual == 0 || connection.getServerName() != server) return nullptr;
        config = chooseConfig(display, EGL_WINDOW_BIT, connection.getDepth(x11Window),
                              static_cast<EGLint>(visual));
        if (!config) return nullptr;
        context->_surface = eglCreatePlatformWindowSurface(display, config, &x11Window, nullptr);
    }
    if (context->_surface == EGL_NO_SURFACE) return nullptr;
    context->_context =
        eglCreateContext(display, config, shared ? shared->_context : EGL_NO_CONTEXT, nullptr);
    if (context->_context == EGL_NO_CONTEXT || !context->hasRoom()) return nullptr;
    return context;
}

Context::~Context() {
    if (!_connection) return;
    const EGLDisplay display = _connection->getDisplay();
    if (isCurrent()) {
        eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        current = {};
    }
    if (_context) eglDestroyContext(display, _context);
    if (_surface) eglDestroySurface(display, _surface);
}

// EGL promises a picture of any size, and OpenGL then draws a part of it.
bool Context::hasRoom() {
    if (!_window.isOffScreen()) return true;
    const CurrentContext use(*this);
    GLint largest[2] = {};
    if (use) glGetIntegerv(GL_MAX_VIEWPORT_DIMS, largest);
    const Size size = _window.getOffScreenSize();
    return std::cmp_less_equal(size.getWidth(), largest[0]) &&
           std::cmp_less_equal(size.getHeight(), largest[1]);
}

bool Context::isCurrent() const {
    return _context && eglGetCurrentContext() == _context;
}

bool Context::makeCurrent() {
    if (_isLost || !eglMakeCurrent(_connection->getDisplay(), _surface, _surface, _context)) {
        return false;
    }
    current = {_context, _objects};
    thread_local const ThreadEnd end;  // It goes before `current`.
    _objects->collect();
    return true;
}

bool Context::swapBuffers() {
    if (_window.isOffScreen()) return true;
    if (!isCurrent()) {
        const CurrentContext use(*this);  // EGL shows what the current context has drawn.
        return use && swapBuffers();
    }
    // EGL waits for ever for a server that has gone. It does not notice a window's end either, and
    // the answer to the second question comes after the server has shown the frame.
    Size size;
    _isLost =
        !getSize(size) || !eglSwapBuffers(_connection->getDisplay(), _surface) || !getSize(size);
    _connection->discardEvents();
    return !_isLost;
}

bool Context::getSize(Size& size) const {
    if (!_window.isOffScreen()) return _connection->getWindowSize(_window.getX11Window(), size);
    size = _window.getOffScreenSize();
    return true;
}

CurrentContext::CurrentContext(Context& context)
    : _previousDisplay(eglGetCurrentDisplay()),
      _previousContext(eglGetCurrentContext()),
      _previousDraw(eglGetCurrentSurface(EGL_DRAW)),
      _previousRead(eglGetCurrentSurface(EGL_READ)),
      _previousObjects(current.objects),
      _succeeded(context.makeCurrent()),
      _display(eglGetCurrentDisplay()) {}

CurrentContext::~CurrentContext() {
    if (!_succeeded) return;
    if (_previousContext == EGL_NO_CONTEXT) {
        eglMakeCurrent(_display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    } else {
        eglMakeCurrent(_previousDisplay, _previousDraw, _previousRead, _previousContext);
    }
    current = {_previousContext, _previousObjects};
}

}  // namespace quarnel::plugins::gl
