#pragma once

#include <linux/videodev2.h>

#include <cstddef>
#include <vector>

#include "plugins/directshow/Camera.h"

namespace quarnel {

/// The memory that a camera fills in turn, mapped into this process while the camera streams.
class FrameBuffers {
public:
    explicit FrameBuffers(const Camera& camera) : _camera(camera) {}
    FrameBuffers(const FrameBuffers&) = delete;
    FrameBuffers& operator=(const FrameBuffers&) = delete;
    ~FrameBuffers();

    /// Fails unless each buffer holds `length` bytes.
    bool startStreaming(std::size_t length);

    /// Takes the oldest filled buffer; `errno` is EAGAIN if there is none.
    bool take(v4l2_buffer& buffer);
    bool giveBack(v4l2_buffer& buffer);

    unsigned char* data(const v4l2_buffer& buffer) { return _memory.at(buffer.index).data; }
    bool contain(const unsigned char* address) const;

private:
    struct Memory {
        unsigned char* data;
        std::size_t length;
    };

    bool map(unsigned int index, std::size_t length);

    const Camera& _camera;
    std::vector<Memory> _memory;
};

}  // namespace quarnel
