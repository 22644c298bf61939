#include "plugins/directshow/FrameStream.h"

#include <poll.h>

#include <cerrno>
#include <memory>
#include <utility>

#include "quarnel/image/Image.h"
#include "quarnel/image/ImageListener.h"

namespace quarnel {

namespace {

constexpr int kMillisecondsBetweenLooks = 50;  // at whether to stop, while no frame comes

}  // namespace

bool FrameStream::start(const FrameFormat& format) {
    auto buffers = std::make_unique<FrameBuffers>(_camera);
    if (!buffers->startStreaming(format.length())) return false;
    _running = true;
    _thread = std::thread([this, format, buffers = std::move(buffers)]() mutable {
        _threadId = std::this_thread::get_id();
        run(*buffers, format);
        buffers.reset();
        _running = false;
        _threadId = std::thread::id();  // which the next thread of the process may get
    });
    return true;
}

void FrameStream::stop() {
    _running = false;
    if (!isOnThread() && _thread.joinable()) _thread.join();
}

void FrameStream::run(FrameBuffers& buffers, const FrameFormat& format) {
    while (_running && waitForFrame()) {
        v4l2_buffer buffer;
        if (!buffers.take(buffer)) {
            if (errno == EAGAIN) continue;
            break;
        }
        // A transfer that went wrong leaves an incomplete frame.
        const bool isWhole =
            !(buffer.flags & V4L2_BUF_FLAG_ERROR) && buffer.bytesused >= format.length();
        if (isWhole && _running) deliver(buffers.data(buffer), format);
        if (!buffers.giveBack(buffer)) break;
    }

    // The listener's image must not go on pointing into the buffers.
    Image* image = _listener.getImage();
    if (image && buffers.contain(image->getBaseAddress())) image->releaseReference();
}

bool FrameStream::waitForFrame() const {
    pollfd device{_camera.device(), POLLIN, 0};
    const int ready = _camera.calls().poll(device, kMillisecondsBetweenLooks);
    return ready < 0 ? errno == EINTR : !(device.revents & (POLLERR | POLLHUP | POLLNVAL));
}

void FrameStream::deliver(unsigned char* data, const FrameFormat& format) {
    Image* image = _listener.getImage();
    if (image && showFrame(*image, data, format)) _listener.imageUpdated();
}

}  // namespace quarnel
