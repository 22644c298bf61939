#pragma once

#include <linux/videodev2.h>

#include <cstddef>
#include <cstdint>
#include <list>
#include <optional>
#include <string>
#include <vector>

#include "plugins/directshow/Frame.h"
#include "plugins/directshow/V4L2Calls.h"
#include "quarnel/base/Size.h"

namespace quarnel {

/// The times between frames that a camera offers, in seconds.
struct FrameIntervals {
    std::vector<v4l2_fract> values;
    bool isRange = false;  ///< Everything between the two values, too.

    bool isEmpty() const { return values.empty(); }
    std::int64_t minimum() const;
    std::int64_t maximum() const;
    v4l2_fract nearest(std::int64_t interval) const;
};

/// An open V4L2 device. Unless they say otherwise, intervals are in units of 100 ns.
class Camera {
public:
    /// Takes over the file descriptor.
    Camera(V4L2Calls& calls, int device) : _calls(calls), _device(device) {}
    Camera(const Camera&) = delete;
    Camera& operator=(const Camera&) = delete;
    ~Camera() { _calls.close(_device); }

    V4L2Calls& calls() const { return _calls; }
    int device() const { return _device; }
    /// One `ioctl`, again if a signal interrupts it.
    template <typename T>
    bool request(unsigned long request, T& argument) const {
        return call(request, &argument);
    }

    std::vector<std::uint32_t> pixelFormats() const;
    std::list<Size> sizes(std::uint32_t pixelFormat) const;
    FrameIntervals intervals(const FrameFormat& format) const;

    /// Nothing, and no change, unless the camera takes exactly this.
    std::optional<FrameFormat> setFormat(std::uint32_t pixelFormat, const Size& size) const;
    /// 0 if the camera does not tell.
    std::int64_t interval() const;
    bool setInterval(const v4l2_fract& seconds) const;

private:
    bool call(unsigned long request, void* argument) const;
    /// All answers to a question that the device numbers from 0.
    template <typename T>
    std::vector<T> list(unsigned long request, const T& question) const;

    V4L2Calls& _calls;
    int _device;
};

struct CameraEntry {
    std::string path;
    std::optional<std::string> name;  ///< Nothing if it cannot be read.
};

/// The devices that can stream video into memory, by number.
std::vector<CameraEntry> findCameras(V4L2Calls& calls);

}  // namespace quarnel
