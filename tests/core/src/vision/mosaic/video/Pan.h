/*
 * Serves crops of one photograph as a video whose motion is known exactly, so that tests can
 * compare tracked and rendered results with it. A path maps a frame number to the corner of the
 * crop, and each way of asking for an image works out a frame number and ends in read(). That
 * method cuts the crop, lets retouch and restamp alter the result, and moves the position from
 * which getNextImage() goes on. Tests change the public fields between calls to shorten, replace
 * or break the video.
 */
#pragma once

#include <cmath>
#include <functional>
#include <numbers>
#include <optional>

#include "quarnel/image/Image.h"
#include "quarnel/vision/VideoSource.h"
#include "tests/support/photos/Photographs.h"

namespace quarnel::test {

/// A video that is cut, frame by frame, out of a photograph of 800 x 640 pixels.
class Pan : public vision::VideoSource {
public:
    static constexpr int kWidth = 320, kHeight = 240;
    static constexpr unsigned int kTicksPerSecond = 1000, kTicksPerFrame = 100;

    /// The upper left corner of a frame in the photograph.
    using Path = std::function<std::pair<int, int>(int frame)>;

    // Multiplies before it divides, so that small steps still descend: step 1 reaches row 201 at
    // frame 4.
    static Path straight(int step) {
        return [=](int frame) { return std::pair(step * frame, 200 + step * frame / 4); };
    }
    // Stays inside the photograph: the corner keeps to 10..470 by 10..390, and a frame of 320 x
    // 240 then ends at 790 x 630 at most.
    static Path loop(int period) {
        return [=](int frame) {
            const double angle = 2 * std::numbers::pi * frame / period;
            return std::pair<int, int>(240 + 230 * std::cos(angle), 200 + 190 * std::sin(angle));
        };
    }

    Pan(int frames, Path path) : frames(frames), path(std::move(path)) {}

    static std::uint64_t timestampOf(int frame) { return 5000 + frame * kTicksPerFrame; }
    // Rounds up to the frame at or after the time: 5100 gives 1, 5101 gives 2.
    static int frameAt(std::uint64_t timestamp) {
        return (timestamp - timestampOf(0) + kTicksPerFrame - 1) / kTicksPerFrame;
    }
    tnl_matrix_3x3 intoPhotograph(std::uint64_t timestamp) const {
        const auto [x, y] = path(frameAt(timestamp));
        return translation(x, y);
    }

    StatusEnum initialize() override { return opening; }
    void reset() override {}
    bool isInitialized() const override { return opening == SUCCESS; }
    StatusEnum setBounds(std::uint64_t, std::uint64_t) override { return INVALID_ARGUMENT; }
    StatusEnum setBounds(double, double) override { return INVALID_ARGUMENT; }
    double getDurationSeconds() const override { return duration.value_or((frames - 1) / 10.0); }
    unsigned int getTimestampTicksPerSecond() const override { return kTicksPerSecond; }
    unsigned int getTimestampTicksPerFrame() const override { return kTicksPerFrame; }

    StatusEnum getNextImage(Image& image, std::uint64_t& timestamp, int skip) override {
        return read(_next + skip, image, timestamp);
    }
    StatusEnum getImageAtTimestamp(Image& image, std::uint64_t& timestamp,
                                   std::uint64_t target) override {
        return read(frameAt(target), image, timestamp);
    }
    StatusEnum getImageAtTime(Image& image, std::uint64_t& timestamp, double seconds) override {
        // The small allowance keeps a product that lands a hair above a whole number from moving
        // on to the next frame; 0.41 s still gives frame 5.
        return read(std::ceil(10 * seconds - 1e-6), image, timestamp);
    }

    const tic_colour_image photograph = colourPhotograph("graf1.png");
    int frames;
    Path path;
    StatusEnum opening = SUCCESS;
    std::optional<double> duration;  ///< In place of the true one.
    /// Changes a frame, which comes as `RGB24`.
    std::function<void(int frame, Image& image)> retouch;
    /// Changes the timestamp that a frame comes with.
    std::function<void(int frame, std::uint64_t& timestamp)> restamp;
    int reads = 0;

private:
    StatusEnum read(int frame, Image& image, std::uint64_t& timestamp) {
        // Beyond either end, the image, the timestamp, _next and reads all stay as they were.
        if (frame < 0 || frame >= frames) return END_OF_STREAM;
        const auto [left, top] = path(frame);
        image.setParameters(Size(kWidth, kHeight), Image::RGB24, Image::TOP_LEFT);
        for (int y = 0; y < kHeight; ++y) {
            std::copy_n(&photograph(left, top + y), 3 * kWidth,
                        image.getBaseAddress() + y * image.getStride());
        }
        if (retouch) retouch(frame, image);
        timestamp = timestampOf(frame);
        if (restamp) restamp(frame, timestamp);
        _next = frame + 1;
        ++reads;
        return SUCCESS;
    }

    int _next = 0;
};

}  // namespace quarnel::test
