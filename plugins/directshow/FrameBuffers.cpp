/*
 * Lets the driver allocate frame buffers, maps them and passes them back and forth. After
 * `startStreaming`, each buffer got from `take` goes back through `giveBack`, or the camera runs
 * out of memory to fill. The destructor undoes a start that failed halfway, too.
 */
#include "plugins/directshow/FrameBuffers.h"

#include <sys/mman.h>

#include <algorithm>

namespace quarnel {

namespace {

constexpr unsigned int kBuffers = 4;  // one for the listener while the camera fills the next

v4l2_buffer describe(unsigned int index) {
    return {.index = index, .type = V4L2_BUF_TYPE_VIDEO_CAPTURE, .memory = V4L2_MEMORY_MMAP};
}

v4l2_requestbuffers ask(unsigned int count) {
    return {.count = count, .type = V4L2_BUF_TYPE_VIDEO_CAPTURE, .memory = V4L2_MEMORY_MMAP};
}

}  // namespace

// The order matters: streaming stops before the memory is unmapped, and mappings go before the
// request for 0 buffers, as a driver may refuse to free mapped ones.
FrameBuffers::~FrameBuffers() {
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    _camera.request(VIDIOC_STREAMOFF, type);
    for (const Memory& memory : _memory) _camera.calls().munmap(memory.data, memory.length);
    v4l2_requestbuffers none = ask(0);
    _camera.request(VIDIOC_REQBUFS, none);
}

bool FrameBuffers::startStreaming(std::size_t length) {
    v4l2_requestbuffers buffers = ask(kBuffers);
    if (!_camera.request(VIDIOC_REQBUFS, buffers) || buffers.count == 0) return false;
    // The driver may grant another count than asked for, so its answer is used.
    for (unsigned int index = 0; index < buffers.count; ++index) {
        v4l2_buffer buffer = describe(index);
        if (!map(index, length) || !giveBack(buffer)) return false;
    }
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    return _camera.request(VIDIOC_STREAMON, type);
}

bool FrameBuffers::map(unsigned int index, std::size_t length) {
    v4l2_buffer buffer = describe(index);
    // A shorter buffer could not hold a frame, and reading one would run past the mapping.
    if (!_camera.request(VIDIOC_QUERYBUF, buffer) || buffer.length < length) return false;
    void* data = _camera.calls().mmap(_camera.device(), buffer.length, buffer.m.offset);
    if (data == MAP_FAILED) return false;
    // Added in index order, so that `data` can look a buffer up by its index.
    _memory.push_back({static_cast<unsigned char*>(data), buffer.length});
    return true;
}

bool FrameBuffers::take(v4l2_buffer& buffer) {
    // The 0 is a placeholder; the driver writes the index of the filled buffer.
    buffer = describe(0);
    return _camera.request(VIDIOC_DQBUF, buffer);
}

bool FrameBuffers::giveBack(v4l2_buffer& buffer) {
    return _camera.request(VIDIOC_QBUF, buffer);
}

// Lets the stream see whether the listener's image still points into memory about to be unmapped.
bool FrameBuffers::contain(const unsigned char* address) const {
    return std::any_of(_memory.begin(), _memory.end(), [=](const Memory& memory) {
        return address >= memory.data && address < memory.data + memory.length;
    });
}

}  // namespace quarnel
