#pragma once

#include <linux/videodev2.h>

#include <cstdint>
#include <initializer_list>
#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "plugins/directshow/V4L2Calls.h"

namespace quarnel::test {

/// One sample of the picture that every simulated camera sends. Planes are Y, Cb, Cr or B, G, R.
inline unsigned char sampleAt(unsigned int plane, unsigned int x, unsigned int y) {
    return static_cast<unsigned char>(x * 7 + y * 13 + plane * 85);
}

/// What a simulated camera can do, and where it stands. Change it only while no stream runs.
struct SimulatedCamera {
    using Extent = std::pair<unsigned int, unsigned int>;

    std::string name = "Camera";
    std::vector<std::uint32_t> pixelFormats = {V4L2_PIX_FMT_YUYV};
    std::vector<Extent> sizes = {{16, 8}};
    std::vector<v4l2_fract> intervals = {{1, 30}};
    /// Anything from the first to the second of the sizes and of the intervals.
    bool hasRanges = false;
    bool listsThem = true;     ///< Older drivers do not.
    unsigned int padding = 0;  ///< Bytes at the end of each row.
    std::uint32_t abilities = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
    int openError = 0;
    unsigned int brokenFrames = 0;  ///< So many come before the first whole one.

    v4l2_pix_format format = {};
    v4l2_fract interval = {1, 30};
};

/// Answers as the kernel does for the cameras at /dev/video0, 1 and so on. Frames come as fast as
/// they are taken. Buffers are mapped for real, so that a late access crashes.
class SimulatedCameras : public V4L2Calls {
public:
    SimulatedCameras(std::initializer_list<SimulatedCamera> cameras);

    SimulatedCamera& operator[](std::size_t index) { return _nodes.at(index).camera; }
    void unplug(std::size_t index);
    void plugIn(std::size_t index);
    /// Whether every file is closed and all memory unmapped.
    bool isAllReleased();

    int open(const std::string& path) override;
    int close(int device) override;
    int ioctl(int device, unsigned long request, void* argument) override;
    int poll(pollfd& device, int milliseconds) override;
    void* mmap(int device, std::size_t length, off_t offset) override;
    int munmap(void* memory, std::size_t length) override;

private:
    struct Node {
        SimulatedCamera camera;
        bool isPluggedIn = true;
        bool isStreaming = false;
        std::vector<unsigned char*> buffers;  ///< Null until mapped.
        std::vector<unsigned int> queue;
    };

    int answer(Node& node, unsigned long request, void* argument);
    int enumerateSizes(const SimulatedCamera& camera, v4l2_frmsizeenum& question);
    int enumerateIntervals(const SimulatedCamera& camera, v4l2_frmivalenum& question);
    int takeFrame(Node& node, v4l2_buffer& buffer);

    std::mutex _mutex;
    std::vector<Node> _nodes;
    std::map<int, Node*> _files;
    std::map<void*, std::size_t> _mappings;
    int _nextFile = 1000;
};

}  // namespace quarnel::test
