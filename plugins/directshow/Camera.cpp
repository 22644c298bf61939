/*
 * Asks V4L2 devices what they offer and sets their format and frame interval. The questions go
 * through `request` to `call`, and those with numbered answers through `list`, which collects them
 * until the driver refuses an index. Times come from the driver as fractions of a second and are
 * compared as whole units of 100 ns, where 0 stands for unknown. `intervals` needs a format, so
 * `setFormat` comes first. `findCameras` opens each possible device node for a moment to see
 * whether it can capture.
 */
#include "plugins/directshow/Camera.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

namespace quarnel {

namespace {

constexpr int kMaximumDevices = 256;  // in the kernel, too
// Ends `list` even if a driver never refuses an index.
constexpr unsigned int kMaximumAnswers = 1024;
constexpr std::int64_t kIntervalsPerSecond = 10'000'000;

/// What is offered of a camera that leaves the size to us.
constexpr unsigned int kCommonSizes[][2] = {
    {640, 480},  {320, 240},   {800, 600},   {1024, 768},  {1280, 720},
    {1280, 960}, {1600, 1200}, {1920, 1080}, {2560, 1440}, {3840, 2160},
};

// The result is cut to a whole number: 1/30 s gives 10,000,000 / 30 = 333333. A denominator of 0
// gives 0 instead of a division by zero.
std::int64_t toInterval(const v4l2_fract& seconds) {
    return seconds.denominator == 0 ? 0
                                    : kIntervalsPerSecond * seconds.numerator / seconds.denominator;
}

bool isShorter(const v4l2_fract& a, const v4l2_fract& b) {
    return toInterval(a) < toInterval(b);
}

// The range is tested before the subtraction, which would wrap round for a value below the
// minimum. A step of 0 counts as 1. With a minimum of 176 and a step of 16, 600 fails, as 424
// leaves a remainder of 8.
bool isOnGrid(unsigned int value, unsigned int minimum, unsigned int maximum, unsigned int step) {
    return value >= minimum && value <= maximum && (value - minimum) % std::max(step, 1u) == 0;
}

bool holds(const v4l2_frmsize_stepwise& range, unsigned int width, unsigned int height) {
    return isOnGrid(width, range.min_width, range.max_width, range.step_width) &&
           isOnGrid(height, range.min_height, range.max_height, range.step_height);
}

// `capabilities` covers the whole physical device, which may have several nodes; `device_caps`,
// where the driver fills it in, covers just the opened one. Without this choice, a node for
// metadata could pass as a camera.
bool canCapture(const v4l2_capability& capability) {
    const std::uint32_t abilities = capability.capabilities & V4L2_CAP_DEVICE_CAPS
                                        ? capability.device_caps
                                        : capability.capabilities;
    return (abilities & V4L2_CAP_VIDEO_CAPTURE) && (abilities & V4L2_CAP_STREAMING);
}

}  // namespace

// Needs at least one value, as does `maximum`; callers ask `isEmpty` first.
std::int64_t FrameIntervals::minimum() const {
    return toInterval(*std::min_element(values.begin(), values.end(), isShorter));
}

std::int64_t FrameIntervals::maximum() const {
    return toInterval(*std::max_element(values.begin(), values.end(), isShorter));
}

// In a range, the wish itself becomes the fraction and is not held to the limits, which is left to
// the caller. Among single values the one with the smallest distance wins, and the first of two
// equals. For a wish of 400000, 1/30 s is 66667 away and 1/15 s 266666, so 1/30 s is taken. Single
// values must not be empty.
v4l2_fract FrameIntervals::nearest(std::int64_t interval) const {
    if (isRange) {
        std::int64_t unitsPerSecond = kIntervalsPerSecond;
        // Both parts of the fraction have 32 bits, so large intervals lose digits: 5,000,000,000
        // units become 500,000,000 / 1,000,000, which is still 500 s.
        for (; interval > UINT32_MAX; interval /= 10) unitsPerSecond /= 10;
        return {static_cast<std::uint32_t>(interval), static_cast<std::uint32_t>(unitsPerSecond)};
    }
    const auto distance = [&](const v4l2_fract& value) {
        return std::abs(toInterval(value) - interval);
    };
    return *std::min_element(values.begin(), values.end(), [&](const auto& a, const auto& b) {
        return distance(a) < distance(b);
    });
}

// After a failure, `errno` is that of the last `ioctl`, which callers such as the stream's loop
// read.
bool Camera::call(unsigned long request, void* argument) const {
    int result = 0;
    do {
        result = _calls.ioctl(_device, request, argument);
    } while (result < 0 && errno == EINTR);
    return result >= 0;
}

template <typename T>
std::vector<T> Camera::list(unsigned long request, const T& question) const {
    std::vector<T> answers;
    for (unsigned int index = 0; index < kMaximumAnswers; ++index) {
        // Each round starts from a fresh copy of the question, because the driver writes its
        // answer over it.
        T answer = question;
        answer.index = index;
        // The parameter `request` hides the method of that name, hence `this->`.
        if (!this->request(request, answer)) break;
        answers.push_back(answer);
    }
    return answers;
}

std::vector<std::uint32_t> Camera::pixelFormats() const {
    std::vector<std::uint32_t> formats;
    const v4l2_fmtdesc question{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    for (const v4l2_fmtdesc& answer : list(VIDIOC_ENUM_FMT, question)) {
        formats.push_back(answer.pixelformat);
    }
    return formats;
}

// Keeps the driver's order and drops duplicates; the order matters, as `chooseFormat` takes the
// first size that works. A range from 160x120 to 1280x720 in steps of 8 gives 640x480, 320x240,
// 800x600 and 1280x720, and its maximum is then already there.
std::list<Size> Camera::sizes(std::uint32_t pixelFormat) const {
    std::list<Size> sizes;
    const auto add = [&](unsigned int width, unsigned int height) {
        const Size size(width, height);
        if (std::find(sizes.begin(), sizes.end(), size) == sizes.end()) sizes.push_back(size);
    };

    const v4l2_frmsizeenum question{.pixel_format = pixelFormat};
    for (const v4l2_frmsizeenum& answer : list(VIDIOC_ENUM_FRAMESIZES, question)) {
        if (answer.type == V4L2_FRMSIZE_TYPE_DISCRETE) {
            add(answer.discrete.width, answer.discrete.height);
            continue;
        }
        for (const auto& [width, height] : kCommonSizes) {
            if (holds(answer.stepwise, width, height)) add(width, height);
        }
        add(answer.stepwise.max_width, answer.stepwise.max_height);
    }

    // Some drivers list no sizes; then there is the one that is set.
    v4l2_format current{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    if (sizes.empty() && request(VIDIOC_G_FMT, current)) {
        add(current.fmt.pix.width, current.fmt.pix.height);
    }
    return sizes;
}

// Intervals that come to 0 are left out, since 0 means unknown. If none remain, the interval now
// set stands in as the single choice; if that is unknown too, the result is empty, which callers
// must check.
FrameIntervals Camera::intervals(const FrameFormat& format) const {
    FrameIntervals intervals;
    const auto add = [&](const v4l2_fract& seconds) {
        if (toInterval(seconds) > 0) intervals.values.push_back(seconds);
    };

    const v4l2_frmivalenum question{.pixel_format = format.pixelFormat,
                                    .width = format.size.getWidth(),
                                    .height = format.size.getHeight()};
    for (const v4l2_frmivalenum& answer : list(VIDIOC_ENUM_FRAMEINTERVALS, question)) {
        if (answer.type == V4L2_FRMIVAL_TYPE_DISCRETE) {
            add(answer.discrete);
        } else {
            intervals.isRange = true;
            add(answer.stepwise.min);
            add(answer.stepwise.max);
        }
    }
    if (intervals.isEmpty()) add({static_cast<std::uint32_t>(interval()), kIntervalsPerSecond});
    return intervals;
}

std::optional<FrameFormat> Camera::setFormat(std::uint32_t pixelFormat, const Size& size) const {
    // A driver answers a wish that it cannot fulfil with something near it.
    v4l2_format format{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    v4l2_pix_format& pixels = format.fmt.pix;
    // Reads `pixels` afresh at each call, because both requests below overwrite it with the
    // driver's answer.
    const auto isAsWished = [&] {
        return pixels.pixelformat == pixelFormat && Size(pixels.width, pixels.height) == size;
    };
    pixels.pixelformat = pixelFormat;
    pixels.width = size.getWidth();
    pixels.height = size.getHeight();
    // `VIDIOC_TRY_FMT` changes nothing in the device, so a mismatch shows before the format is
    // set. If that request itself fails, `VIDIOC_S_FMT` decides alone.
    if (request(VIDIOC_TRY_FMT, format) && !isAsWished()) return std::nullopt;
    if (!request(VIDIOC_S_FMT, format) || !isAsWished()) return std::nullopt;
    // The stride is the driver's, as rows may be padded beyond the width.
    return FrameFormat{pixelFormat, size, pixels.bytesperline};
}

std::int64_t Camera::interval() const {
    v4l2_streamparm parameters{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    return request(VIDIOC_G_PARM, parameters) ? toInterval(parameters.parm.capture.timeperframe)
                                              : 0;
}

// Success does not mean that the driver took exactly this value; `interval` tells what it uses.
bool Camera::setInterval(const v4l2_fract& seconds) const {
    v4l2_streamparm parameters{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    parameters.parm.capture.timeperframe = seconds;
    return request(VIDIOC_S_PARM, parameters);
}

std::vector<CameraEntry> findCameras(V4L2Calls& calls) {
    std::vector<CameraEntry> cameras;
    // Numbers may have gaps, so a missing node does not end the search.
    for (int number = 0; number < kMaximumDevices; ++number) {
        const std::string path = "/dev/video" + std::to_string(number);
        const int device = calls.open(path);
        if (device < 0) {
            // These errors show that the node exists but cannot be opened now. It is listed
            // without a name; other failures are skipped.
            if (errno == EACCES || errno == EPERM || errno == EBUSY) cameras.push_back({path, {}});
            continue;
        }
        // Owns the descriptor from here, so each way out of this round closes it.
        const Camera camera(calls, device);
        v4l2_capability capability{};
        if (!camera.request(VIDIOC_QUERYCAP, capability) || !canCapture(capability)) continue;

        const char* name = reinterpret_cast<const char*>(capability.card);
        // The length is bounded because a name that fills the whole field may lack its final zero.
        cameras.push_back({path, std::string(name, strnlen(name, sizeof capability.card))});
    }
    return cameras;
}

}  // namespace quarnel
