#pragma once

#include <memory>
#include <string>

#include "plugins/gl/Connection.h"
#include "plugins/gl/Objects.h"
#include "quarnel/display/WindowHandle.h"

namespace quarnel::plugins::gl {

/// An OpenGL context with its fixed pipeline, and the window or the memory that it draws in.
class Context {
public:
    /// Null when there is no such window or no OpenGL for it. `server` is the name of the window's
    /// X server, or empty for the one that `DISPLAY` names. The textures and display lists of
    /// `shared`, which may be null, are this context's too; a window can share only with a context
    /// on its own X server.
    static std::unique_ptr<Context> create(const display::WindowHandle& window,
                                           const std::string& server, const Context* shared);

    Context(const Context&) = delete;
    Context& operator=(const Context&) = delete;
    ~Context();

    /// False after `swapBuffers` has found the window gone.
    bool makeCurrent();
    /// False when the window is gone.
    bool swapBuffers();
    /// The present size of the window. False when it is gone.
    bool getSize(Size& size) const;
    bool isOffScreen() const { return _window.isOffScreen(); }

private:
    Context() = default;
    bool hasRoom();
    bool isCurrent() const;

    std::shared_ptr<const Connection> _connection;
    std::shared_ptr<Objects> _objects;
    display::WindowHandle _window;
    void* _context = nullptr;  ///< An `EGLContext`.
    void* _surface = nullptr;  ///< An `EGLSurface`.
    bool _isLost = false;
};

/// Makes a context current for a scope, and then the one that the thread had before, whoever's.
class CurrentContext {
public:
    explicit CurrentContext(Context& context);
    CurrentContext(const CurrentContext&) = delete;
    CurrentContext& operator=(const CurrentContext&) = delete;
    ~CurrentContext();

    explicit operator bool() const { return _succeeded; }

private:
    void* _previousDisplay;
    void* _previousContext;
    void* _previousDraw;
    void* _previousRead;
    std::weak_ptr<Objects> _previousObjects;
    bool _succeeded;
    void* _display;
};

}  // namespace quarnel::plugins::gl
