#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <vector>

#include "quarnel/base/Audio.h"
#include "quarnel/codecs/mpeg2/audio/AudioDecoder.h"
#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"
#include "quarnel/image/Image.h"
#include "quarnel/strell/tools/VideoDecoderClientMediaHandler.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::test {

/// 28 pictures, of which three are key pictures.
inline ClipRecipe mpeg2Recipe(const std::string& format = "mpegts") {
    return {.format = format,
            .video = "mpeg2video",
            .audio = "mp2",
            .frames = 28,
            .bFrames = 2,
            .options = "-b:a 64k"};
}

/// Six pictures of MPEG-2 video. No code ends their sequence.
inline Bytes elementaryStream() {
    return Clip({.format = "mpeg2video", .video = "mpeg2video", .frames = 6, .bFrames = 2}).bytes();
}

/// Appends the planes of a 4:2:0 image, tightly packed.
inline void appendPixels(Bytes& out, const Image& image) {
    for (unsigned int plane = 0; plane < 3; ++plane) {
        const int shift = plane > 0;
        for (unsigned int row = 0; row < image.getHeight() >> shift; ++row) {
            const unsigned char* first = image.getBaseAddress(plane) + row * image.getStride(plane);
            out.insert(out.end(), first, first + (image.getWidth() >> shift));
        }
    }
}

/// Two sound decoders differ by the rounding of their inverse DCTs.
inline void expectSamePictures(const Bytes& ours, const Bytes& reference) {
    ASSERT_EQ(ours.size(), reference.size());
    int worst = 0;
    for (std::size_t at = 0; at < ours.size(); ++at) {
        worst = std::max(worst, std::abs(ours[at] - reference[at]));
    }
    EXPECT_LE(worst, 3);
}

struct Decoders {
    codecs::mpeg2::VideoDecoder videoDecoder;
    codecs::mpeg2::AudioDecoder audioDecoder;
    Image image{Image::YUV420, Image::TOP_LEFT};
    Audio audio;
};

/// An MPEG-2 client handler that keeps all that it shows, without pacing.
template <class Handler>
class Viewer : public Decoders, public Handler {
public:
    Viewer() : Handler(&videoDecoder, &audioDecoder, &image, &audio) {
        this->setTimingEnabled(false);
    }
    ~Viewer() override { this->exitThread(); }

    Bytes pixels;
    std::vector<std::uint64_t> times;
    std::atomic<int> pictures = 0;
    std::atomic<int> sounds = 0;
    std::atomic<bool> drained = false;

protected:
    void onNewImage() override {
        appendPixels(pixels, image);
        this->getImagePresentationTimestamp(times.emplace_back());
        ++pictures;
        Handler::onNewImage();
    }
    void onNewAudio() override { ++sounds; }
    void endOfBufferedMedia() override {
        Handler::endOfBufferedMedia();
        drained = true;
    }
};

/// Keeps the pictures of an elementary stream.
struct ElementaryViewer : Decoders, strell::tools::VideoDecoderClientMediaHandler {
    ElementaryViewer() : VideoDecoderClientMediaHandler(&videoDecoder, &image, 0, 0) {}
    void onNewImage() override { appendPixels(pixels, image); }

    Bytes pixels;
};

}  // namespace quarnel::test
