/*
 * Plays the part of a V4L2 driver and its video devices in memory, so that code written for open,
 * ioctl, poll and mmap can run without a camera. open gives out a number that leads to a node, and
 * ioctl passes requests on to answer. Requested buffers get their memory in mmap, are queued, and
 * are filled by draw when takeFrame hands them out. Failures return -1 and set errno, as the
 * system calls do. One mutex guards the nodes, open files and mappings, since tests change cameras
 * while a stream runs.
 */
#include "tests/plugins/directshow/SimulatedCameras.h"

#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <thread>

namespace quarnel::test {

namespace {

int fail(int error) {
    errno = error;
    return -1;
}

bool isIn(std::uint32_t pixelFormat, std::initializer_list<std::uint32_t> formats) {
    return std::find(formats.begin(), formats.end(), pixelFormat) != formats.end();
}

bool isPlanar(std::uint32_t pixelFormat) {
    return isIn(pixelFormat, {V4L2_PIX_FMT_YUV420, V4L2_PIX_FMT_YVU420, V4L2_PIX_FMT_NV12});
}

// For planar formats this covers the luma plane; adjust adds the chroma as extra rows.
unsigned int bytesPerPixel(std::uint32_t pixelFormat) {
    if (isPlanar(pixelFormat)) return 1;
    if (isIn(pixelFormat, {V4L2_PIX_FMT_YUYV, V4L2_PIX_FMT_UYVY})) return 2;
    return pixelFormat == V4L2_PIX_FMT_BGR24 ? 3 : 4;
}

/// Does what a driver does with a wish: takes the nearest that the camera has.
void adjust(const SimulatedCamera& camera, v4l2_pix_format& format) {
    const auto& formats = camera.pixelFormats;
    if (std::find(formats.begin(), formats.end(), format.pixelformat) == formats.end()) {
        format.pixelformat = formats.at(0);
    }
    // With ranges, sizes holds the minimum and then the maximum, and width and height are clamped
    // separately.
    if (camera.hasRanges) {
        format.width = std::clamp(format.width, camera.sizes[0].first, camera.sizes[1].first);
        format.height = std::clamp(format.height, camera.sizes[0].second, camera.sizes[1].second);
    } else {
        const SimulatedCamera::Extent wish(format.width, format.height);
        const bool isThere = std::count(camera.sizes.begin(), camera.sizes.end(), wish) > 0;
        // A size that is not listed becomes the first one, so a caller has to compare the answer
        // with its wish.
        std::tie(format.width, format.height) = isThere ? wish : camera.sizes.at(0);
    }
    format.bytesperline = format.width * bytesPerPixel(format.pixelformat) + camera.padding;
    // Half as many rows again hold the chroma of planar formats: 18 by 6 with a padding of 8 gives
    // 26 bytes * 9 rows = 234 bytes.
    const unsigned int rows = isPlanar(format.pixelformat) ? format.height * 3 / 2 : format.height;
    format.sizeimage = format.bytesperline * rows;
}

void draw(unsigned char* frame, const v4l2_pix_format& format) {
    const unsigned int stride = format.bytesperline;
    // What isn't overwritten below, the row padding and the fourth byte of 32-bit pixels, stays
    // 0xCC, so that reading it as picture shows up.
    std::memset(frame, 0xCC, format.sizeimage);
    for (unsigned int y = 0; y < format.height; ++y) {
        for (unsigned int x = 0; x < format.width; ++x) {
            unsigned char* row = frame + y * stride;
            // Alternates between planes 1 and 2: pixels 0 and 1 share the chroma at x / 2 = 0, and
            // YUYV stores them as Y, Cb, Y, Cr.
            const unsigned int chroma = 1 + x % 2;
            switch (format.pixelformat) {
                case V4L2_PIX_FMT_YUYV:
                    row[2 * x] = sampleAt(0, x, y);
                    row[2 * x + 1] = sampleAt(chroma, x / 2, y);
                    break;
                case V4L2_PIX_FMT_UYVY:
                    row[2 * x] = sampleAt(chroma, x / 2, y);
                    row[2 * x + 1] = sampleAt(0, x, y);
                    break;
                case V4L2_PIX_FMT_YUV420:
                case V4L2_PIX_FMT_YVU420:
                case V4L2_PIX_FMT_NV12: row[x] = sampleAt(0, x, y); break;
                default:
                    for (unsigned int plane = 0; plane < 3; ++plane) {
                        row[x * bytesPerPixel(format.pixelformat) + plane] = sampleAt(plane, x, y);
                    }
            }
        }
    }
    if (!isPlanar(format.pixelformat)) return;

    unsigned char* chroma = frame + stride * format.height;
    // Size of one separate chroma plane. At 18 by 6 with a padding of 8 it is 13 * 3 = 39, so luma
    // and chroma take 156 + 39 + 39 = 234 bytes, as adjust reckons.
    const unsigned int block = stride / 2 * (format.height / 2);
    for (unsigned int y = 0; y < format.height / 2; ++y) {
        for (unsigned int x = 0; x < format.width / 2; ++x) {
            const unsigned char cb = sampleAt(1, x, y);
            const unsigned char cr = sampleAt(2, x, y);
            if (format.pixelformat == V4L2_PIX_FMT_NV12) {
                // Cb and Cr alternate here, so a chroma row takes the full stride and not half of
                // it.
                chroma[y * stride + 2 * x] = cb;
                chroma[y * stride + 2 * x + 1] = cr;
            } else {
                const bool isCbFirst = format.pixelformat == V4L2_PIX_FMT_YUV420;
                chroma[y * (stride / 2) + x] = isCbFirst ? cb : cr;
                chroma[block + y * (stride / 2) + x] = isCbFirst ? cr : cb;
            }
        }
    }
}

}  // namespace

SimulatedCameras::SimulatedCameras(std::initializer_list<SimulatedCamera> cameras) {
    for (const SimulatedCamera& camera : cameras) {
        _nodes.push_back({.camera = camera});
        adjust(camera, _nodes.back().camera.format);
    }
}

void SimulatedCameras::unplug(std::size_t index) {
    const std::lock_guard lock(_mutex);
    // Open files and mappings stay: ioctl now fails with ENODEV, while close and munmap still
    // work, so a test can check that they are released.
    _nodes.at(index).isPluggedIn = false;
}

void SimulatedCameras::plugIn(std::size_t index) {
    const std::lock_guard lock(_mutex);
    Node& node = _nodes.at(index);
    // Buffers, queue and streaming state start afresh, while the camera keeps its format and
    // interval.
    node = {.camera = node.camera};
}

bool SimulatedCameras::isAllReleased() {
    const std::lock_guard lock(_mutex);
    return _files.empty() && _mappings.empty();
}

int SimulatedCameras::open(const std::string& path) {
    const std::lock_guard lock(_mutex);
    for (std::size_t index = 0; index < _nodes.size(); ++index) {
        Node& node = _nodes[index];
        if (path != "/dev/video" + std::to_string(index) || !node.isPluggedIn) continue;
        if (node.camera.openError) return fail(node.camera.openError);
        // Numbers are not used twice, so a closed one fails with EBADF instead of reaching another
        // camera. The stored pointer needs the nodes to stay where they are.
        _files[_nextFile] = &node;
        return _nextFile++;
    }
    return fail(ENOENT);
}

int SimulatedCameras::close(int device) {
    const std::lock_guard lock(_mutex);
    return _files.erase(device) ? 0 : fail(EBADF);
}

int SimulatedCameras::ioctl(int device, unsigned long request, void* argument) {
    const std::lock_guard lock(_mutex);
    const auto file = _files.find(device);
    if (file == _files.end()) return fail(EBADF);
    if (!file->second->isPluggedIn) return fail(ENODEV);
    // The lock is held for the whole request; answer and the functions it calls rely on it and
    // take none themselves.
    return answer(*file->second, request, argument);
}

int SimulatedCameras::answer(Node& node, unsigned long request, void* argument) {
    SimulatedCamera& camera = node.camera;
    switch (request) {
        case VIDIOC_QUERYCAP: {
            auto& capability = *static_cast<v4l2_capability*>(argument);
            std::strncpy(reinterpret_cast<char*>(capability.card), camera.name.c_str(),
                         sizeof capability.card);
            // capabilities claims capture for each node; what this one can do stands in
            // device_caps, which V4L2_CAP_DEVICE_CAPS declares valid.
            capability.capabilities = V4L2_CAP_DEVICE_CAPS | V4L2_CAP_VIDEO_CAPTURE;
            capability.device_caps = camera.abilities;
            return 0;
        }
        case VIDIOC_ENUM_FMT: {
            auto& question = *static_cast<v4l2_fmtdesc*>(argument);
            if (question.index >= camera.pixelFormats.size()) return fail(EINVAL);
            question.pixelformat = camera.pixelFormats[question.index];
            return 0;
        }
        case VIDIOC_ENUM_FRAMESIZES:
            return enumerateSizes(camera, *static_cast<v4l2_frmsizeenum*>(argument));
        case VIDIOC_ENUM_FRAMEINTERVALS:
            return enumerateIntervals(camera, *static_cast<v4l2_frmivalenum*>(argument));
        case VIDIOC_G_FMT: static_cast<v4l2_format*>(argument)->fmt.pix = camera.format; return 0;
        // Changes the caller's structure but not the current format, unlike VIDIOC_S_FMT.
        case VIDIOC_TRY_FMT: adjust(camera, static_cast<v4l2_format*>(argument)->fmt.pix); return 0;
        case VIDIOC_S_FMT:
            // The buffers were sized for the current format, so it can't change until they are
            // given back with a count of 0.
            if (!node.buffers.empty()) return fail(EBUSY);
            adjust(camera, static_cast<v4l2_format*>(argument)->fmt.pix);
            camera.format = static_cast<v4l2_format*>(argument)->fmt.pix;
            // A new format resets the interval, so a caller has to set its own again afterwards.
            if (camera.listsThem) camera.interval = camera.intervals.at(0);
            return 0;
        case VIDIOC_G_PARM:
            static_cast<v4l2_streamparm*>(argument)->parm.capture.timeperframe = camera.interval;
            return 0;
        case VIDIOC_S_PARM:
            camera.interval = static_cast<v4l2_streamparm*>(argument)->parm.capture.timeperframe;
            return 0;
        case VIDIOC_REQBUFS: {
            auto& buffers = *static_cast<v4l2_requestbuffers*>(argument);
            if (buffers.count > 0 && !node.buffers.empty()) return fail(EBUSY);
            // Grants three at most, so the caller has to read the count back. The entries are null
            // until mmap gives them memory.
            buffers.count = std::min(buffers.count, 3u);
            node.buffers.assign(buffers.count, nullptr);
            node.queue.clear();
            return 0;
        }
        case VIDIOC_QUERYBUF: {
            auto& buffer = *static_cast<v4l2_buffer*>(argument);
            buffer.length = camera.format.sizeimage;
            // Not a distance in memory but a key that mmap divides by 4096 again: buffer 2 gets
            // 8192, which leads back to 2.
            buffer.m.offset = buffer.index * 4096;
            return 0;
        }
        case VIDIOC_QBUF:
            node.queue.push_back(static_cast<v4l2_buffer*>(argument)->index);
            return node.buffers.at(node.queue.back()) ? 0 : fail(EINVAL);
        case VIDIOC_DQBUF: return takeFrame(node, *static_cast<v4l2_buffer*>(argument));
        case VIDIOC_STREAMON: node.isStreaming = true; return 0;
        case VIDIOC_STREAMOFF: node.isStreaming = false; return 0;
        default: return fail(ENOTTY);
    }
}

int SimulatedCameras::enumerateSizes(const SimulatedCamera& camera, v4l2_frmsizeenum& question) {
    if (!camera.listsThem) return fail(ENOTTY);
    if (question.index >= (camera.hasRanges ? 1 : camera.sizes.size())) return fail(EINVAL);
    if (camera.hasRanges) {
        const auto& [minimum, maximum] = std::tie(camera.sizes[0], camera.sizes[1]);
        question.type = V4L2_FRMSIZE_TYPE_STEPWISE;
        question.stepwise = {minimum.first, maximum.first, 2, minimum.second, maximum.second, 2};
    } else {
        const auto& [width, height] = camera.sizes[question.index];
        question.type = V4L2_FRMSIZE_TYPE_DISCRETE;
        question.discrete = {width, height};
    }
    return 0;
}

int SimulatedCameras::enumerateIntervals(const SimulatedCamera& camera,
                                         v4l2_frmivalenum& question) {
    if (!camera.listsThem) return fail(ENOTTY);
    if (question.index >= (camera.hasRanges ? 1 : camera.intervals.size())) return fail(EINVAL);
    if (camera.hasRanges) {
        question.type = V4L2_FRMIVAL_TYPE_CONTINUOUS;
        // Minimum, maximum, step: intervals has to hold the shortest first and the longest second.
        // The size in the question is not looked at, so the same intervals hold for each size.
        question.stepwise = {camera.intervals[0], camera.intervals[1], {1, 1}};
    } else {
        question.type = V4L2_FRMIVAL_TYPE_DISCRETE;
        question.discrete = camera.intervals[question.index];
    }
    return 0;
}

int SimulatedCameras::takeFrame(Node& node, v4l2_buffer& buffer) {
    if (!node.isStreaming) return fail(EINVAL);
    if (node.queue.empty()) return fail(EAGAIN);
    buffer.index = node.queue.front();
    // The buffer now belongs to the caller and is not filled again until VIDIOC_QBUF brings it
    // back.
    node.queue.erase(node.queue.begin());
    draw(node.buffers[buffer.index], node.camera.format);
    buffer.bytesused = node.camera.format.sizeimage;
    buffer.flags = 0;
    if (node.camera.brokenFrames > 0) {
        // A short frame, then one that is marked, and so on.
        if (--node.camera.brokenFrames % 2) {
            buffer.bytesused /= 2;
        } else {
            buffer.flags = V4L2_BUF_FLAG_ERROR;
        }
    }
    return 0;
}

int SimulatedCameras::poll(pollfd& device, int /*milliseconds*/) {
    // Sleeps before taking the lock, so that other threads can get in between. The timeout is not
    // used: without an event this returns 0 after the one wait.
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const std::lock_guard lock(_mutex);
    const Node& node = *_files.at(device.fd);
    // The first match counts, so an unplugged camera or a stopped stream is reported even while
    // buffers are queued.
    device.revents = !node.isPluggedIn     ? POLLERR | POLLHUP
                     : !node.isStreaming   ? POLLERR
                     : !node.queue.empty() ? POLLIN
                                           : 0;
    return device.revents ? 1 : 0;
}

void* SimulatedCameras::mmap(int device, std::size_t length, off_t offset) {
    const std::lock_guard lock(_mutex);
    // Real pages from the system, so that touching a frame after munmap usually faults instead of
    // going unnoticed.
    void* memory =
        ::mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    _files.at(device)->buffers.at(offset / 4096) = static_cast<unsigned char*>(memory);
    _mappings[memory] = length;
    return memory;
}

int SimulatedCameras::munmap(void* memory, std::size_t length) {
    const std::lock_guard lock(_mutex);
    const auto mapping = _mappings.find(memory);
    // The length has to be the one that was mapped, and memory that is already unmapped is refused
    // as well.
    if (mapping == _mappings.end() || mapping->second != length) return fail(EINVAL);
    _mappings.erase(mapping);
    return ::munmap(memory, length);
}

}  // namespace quarnel::test
