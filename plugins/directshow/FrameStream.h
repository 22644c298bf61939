#pragma once

#include <atomic>
#include <thread>

#include "plugins/directshow/Camera.h"
#include "plugins/directshow/Frame.h"
#include "plugins/directshow/FrameBuffers.h"

namespace quarnel {

class ImageListener;

/// The thread that hands a camera's frames to a listener.
class FrameStream {
public:
    FrameStream(const Camera& camera, ImageListener& listener)
        : _camera(camera), _listener(listener) {}
    ~FrameStream() { stop(); }

    /// Only after `stop`.
    bool start(const FrameFormat& format);
    /// The listener too may call this: then its present call is the last.
    void stop();
    bool isRunning() const { return _running; }

    /// Whether the listener is asking.
    bool isOnThread() const { return _threadId == std::this_thread::get_id(); }

private:
    void run(FrameBuffers& buffers, const FrameFormat& format);
    /// False once the camera is gone.
    bool waitForFrame() const;
    void deliver(unsigned char* data, const FrameFormat& format);

    const Camera& _camera;
    ImageListener& _listener;
    std::atomic<bool> _running = false;
    std::thread _thread;
    std::atomic<std::thread::id> _threadId;
};

}  // namespace quarnel
