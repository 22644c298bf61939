/*
 * Runs one camera for an `ImageListener`, with frames delivered from a thread of the stream.
 * `setDevice` names the camera, and `open` finds it and builds a `Capture`, which holds the
 * device, its settings and its stream; the getters and setters for size and period work on that.
 * `start` sets the camera anew before streaming, `stop` ends the thread, and `close` drops the
 * `Capture`. The listener may call `stop` from the stream's own thread, which cannot wait for
 * itself, so later calls from elsewhere finish the stopping.
 */
#include "quarnel/camera/DirectShowImageSource.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "plugins/directshow/Camera.h"
#include "plugins/directshow/Frame.h"
#include "plugins/directshow/FrameStream.h"
#include "quarnel/image/ImageListener.h"

namespace quarnel {

namespace {

// Intervals count 100 ns, so 333333 of them are 33.3333 ms.
constexpr double kIntervalsPerMillisecond = 10'000;

double toMilliseconds(std::int64_t interval) {
    return interval / kIntervalsPerMillisecond;
}

}  // namespace

// In order of preference: `chooseFormat` takes the first of these that the camera offers in a
// usable size.
const std::uint32_t DirectShowImageSource::PIXEL_FORMATS[] = {
    V4L2_PIX_FMT_YUV420, V4L2_PIX_FMT_YVU420, V4L2_PIX_FMT_NV12,
    V4L2_PIX_FMT_UYVY,   V4L2_PIX_FMT_YUYV,   V4L2_PIX_FMT_BGR24,
    V4L2_PIX_FMT_XBGR32, V4L2_PIX_FMT_ABGR32, V4L2_PIX_FMT_BGR32,
};

/// An open camera, and how it is set.
struct DirectShowImageSource::Capture {
    // The camera is declared before the stream and so is built first, as the stream refers to it.
    Capture(V4L2Calls& calls, int device, ImageListener& listener)
        : camera(calls, device), stream(camera, listener) {}

    /// A listener that has stopped the stream may still use it. Waits until it returns.
    void finishStopping() {
        // Does nothing while the stream runs. Otherwise `stop` joins a thread that is still on its
        // way out, which also means that its buffers are released; on that thread itself it
        // returns without waiting.
        if (!stream.isRunning()) stream.stop();
    }

    bool chooseFormat();
    bool setFormat(std::uint32_t pixelFormat, const Size& size);
    /// Keeps the interval as near as this size allows.
    bool setSize(const Size& size);
    bool setInterval(std::int64_t wanted);

    Camera camera;
    FrameFormat format;
    std::list<Size> sizes;  ///< Of this pixel format.
    FrameIntervals intervals;
    std::int64_t interval = 0;
    FrameStream stream;  ///< Last, so that it stops before the rest goes.
};

// On success, `sizes` holds the usable sizes of the chosen pixel format and the camera is set to
// the first that it accepted. Sizes that an `Image` cannot have are removed before any is tried,
// so that they are not offered later either.
bool DirectShowImageSource::Capture::chooseFormat() {
    const std::vector<std::uint32_t> offered = camera.pixelFormats();
    for (const std::uint32_t pixelFormat : PIXEL_FORMATS) {
        if (std::find(offered.begin(), offered.end(), pixelFormat) == offered.end()) continue;
        sizes = camera.sizes(pixelFormat);
        sizes.remove_if([&](const Size& size) { return !fitsImage(pixelFormat, size); });
        for (const Size& size : sizes) {
            if (setFormat(pixelFormat, size)) return true;
        }
    }
    return false;
}

// The intervals are read after the format is set, because they depend on it and the driver may
// change the current one with it. If the camera refuses, the fields keep their old values.
bool DirectShowImageSource::Capture::setFormat(std::uint32_t pixelFormat, const Size& size) {
    const std::optional<FrameFormat> taken = camera.setFormat(pixelFormat, size);
    if (!taken) return false;
    format = *taken;
    intervals = camera.intervals(format);
    interval = camera.interval();
    return true;
}

// The old interval is saved first, since `setFormat` overwrites it. From 1/30 s, a size that
// offers 1/15 s to 1/5 s clamps 333333 to 666666 and so gets 1/15 s. Failing to set the interval
// does not fail the call, as the size is already in place.
bool DirectShowImageSource::Capture::setSize(const Size& size) {
    const std::int64_t previous = interval;
    if (!setFormat(format.pixelFormat, size)) return false;
    if (previous > 0 && !intervals.isEmpty()) {
        setInterval(std::clamp(previous, intervals.minimum(), intervals.maximum()));
    }
    return true;
}

bool DirectShowImageSource::Capture::setInterval(std::int64_t wanted) {
    if (!camera.setInterval(intervals.nearest(wanted))) return false;
    // Asked again because the driver may have settled on another interval than the one requested.
    interval = camera.interval();
    return true;
}

DirectShowImageSource::DirectShowImageSource() : DirectShowImageSource(kernelCalls()) {}

DirectShowImageSource::DirectShowImageSource(const std::string& deviceName,
                                             unsigned int deviceIndex)
    : DirectShowImageSource() {
    setDevice(deviceName, deviceIndex);
}

DirectShowImageSource::DirectShowImageSource(V4L2Calls& calls) : _calls(calls) {}

DirectShowImageSource::~DirectShowImageSource() = default;

bool DirectShowImageSource::getDevices(std::vector<std::string>& names) {
    return getDevices(names, kernelCalls());
}

// True if at least one device is found. Those that could not be opened appear as "Unknown", so
// that they are still seen.
bool DirectShowImageSource::getDevices(std::vector<std::string>& names, V4L2Calls& calls) {
    names.clear();
    for (const CameraEntry& camera : findCameras(calls)) {
        names.push_back(camera.name.value_or("Unknown"));
    }
    return !names.empty();
}

// Refused while a camera is open, so that the name and index keep describing it.
bool DirectShowImageSource::setDevice(const std::string& name, unsigned int index) {
    if (_capture) return false;
    _deviceName = name;
    _deviceIndex = index;
    return true;
}

std::string DirectShowImageSource::getDeviceName() const {
    return _deviceName;
}

unsigned int DirectShowImageSource::getDeviceIndex() const {
    return _deviceIndex;
}

// The listener is kept by reference in the stream, so it must outlive the `Capture`. `_capture` is
// assigned last; after a failure the local one goes, closes the device, and the source stays
// closed.
bool DirectShowImageSource::open(ImageListener* listener) {
    if (_capture || !listener || !listener->getImage() || _deviceName.empty()) return false;

    std::vector<CameraEntry> cameras = findCameras(_calls);
    // The index counts only cameras of this name: index 1 is the second of two alike. An entry
    // without a name is unequal to any string, so it drops out here, even if the wanted name is
    // "Unknown".
    std::erase_if(cameras, [&](const CameraEntry& camera) { return camera.name != _deviceName; });
    if (_deviceIndex >= cameras.size()) return false;

    const int device = _calls.open(cameras[_deviceIndex].path);
    if (device < 0) return false;
    auto capture = std::make_unique<Capture>(_calls, device, *listener);
    if (!capture->chooseFormat()) return false;
    _capture = std::move(capture);
    return true;
}

// False if the listener calls it on the stream's thread: the stop is then requested, but the
// `Capture` stays until another call to `close`.
bool DirectShowImageSource::close() {
    stop();
    // The listener must return before its stream can go.
    if (_capture && _capture->stream.isOnThread()) return false;
    _capture.reset();
    return true;
}

bool DirectShowImageSource::start() {
    // True if it already runs, false if nothing is open.
    if (!_capture || isRunning()) return isRunning();
    // The old thread must be joined first, as assigning to a `std::thread` that is still joinable
    // ends the program. If the caller is that thread, the start is refused below.
    _capture->finishStopping();
    // Other programs may have set the camera since.
    return !_capture->stream.isOnThread() && _capture->setSize(_capture->format.size) &&
           _capture->stream.start(_capture->format);
}

// On return the thread has ended, unless the listener made the call on it. Succeeds with nothing
// open, too.
bool DirectShowImageSource::stop() {
    if (_capture) _capture->stream.stop();
    return true;
}

bool DirectShowImageSource::isOpen() {
    return _capture != nullptr;
}

bool DirectShowImageSource::isRunning() {
    return _capture && _capture->stream.isRunning();
}

bool DirectShowImageSource::getSize(Size& size) const {
    if (!_capture) return false;
    size = _capture->format.size;
    return true;
}

bool DirectShowImageSource::getSupportedSizes(std::list<Size>& sizes) const {
    if (!_capture) return false;
    sizes = _capture->sizes;
    return true;
}

// An interval of 0 means that the camera does not tell, so `milliseconds` is left alone.
bool DirectShowImageSource::getFramePeriod(double& milliseconds) const {
    if (!_capture || _capture->interval == 0) return false;
    milliseconds = toMilliseconds(_capture->interval);
    return true;
}

bool DirectShowImageSource::getMinimumFramePeriod(double& milliseconds) const {
    if (!_capture || _capture->intervals.isEmpty()) return false;
    milliseconds = toMilliseconds(_capture->intervals.minimum());
    return true;
}

bool DirectShowImageSource::getMaximumFramePeriod(double& milliseconds) const {
    if (!_capture || _capture->intervals.isEmpty()) return false;
    milliseconds = toMilliseconds(_capture->intervals.maximum());
    return true;
}

bool DirectShowImageSource::setSize(const Size& size) {
    if (!_capture) return false;
    // Returns before the camera is touched, so asking for the present size does not disturb a
    // running stream.
    if (size == _capture->format.size) return true;

    // A driver may refuse a new format while buffers of the last stream exist, and the thread
    // releases them as it ends.
    _capture->finishStopping();
    const std::list<Size>& sizes = _capture->sizes;
    return std::find(sizes.begin(), sizes.end(), size) != sizes.end() && _capture->setSize(size);
}

// For 1000.0 / 15 the interval is 666666.67, above the cut limit of 666666 but below 666667, so it
// passes and is rounded to 666667, for which `nearest` finds 1/15 s. NaN fails both comparisons
// and never reaches `llround`.
bool DirectShowImageSource::setFramePeriod(double milliseconds) {
    if (!_capture || _capture->intervals.isEmpty()) return false;
    _capture->finishStopping();
    const double interval = milliseconds * kIntervalsPerMillisecond;
    const FrameIntervals& offered = _capture->intervals;
    // The limits are cut to whole numbers, and 1000.0 / 15 must not lie outside them.
    return interval > offered.minimum() - 1 && interval < offered.maximum() + 1 &&
           _capture->setInterval(std::llround(interval));
}

}  // namespace quarnel
