// Writes a short synthetic flight as a transport stream: MPEG-2 video with B pictures, and a UAS
// Datalink set for each frame that says exactly which ground the frame shows.

#include <quarnel/thirdparty/mainconcept/mpeg2/VideoEncoder.h>

#include <iostream>
#include <stdexcept>
#include <string>

#include "Multiplexer.h"
#include "OutputFile.h"
#include "Scene.h"

using namespace quarnel;
using thirdparty::mainconcept::mpeg2::VideoEncoder;

namespace {

constexpr unsigned int kWidth = 640;
constexpr unsigned int kHeight = 360;
constexpr unsigned int kFrameRate = 30;
// 90 frames, which play for three seconds.
constexpr unsigned int kFrames = 3 * kFrameRate;
constexpr unsigned int kGroupLength = 15;
constexpr unsigned int kAnchorSpacing = 3;
constexpr unsigned int kBitRate = 3'000'000;

constexpr std::uint64_t kTicksPerFrame = 90000 / kFrameRate;
// The first picture is due at one second, so the decoding time that precedes it, 90000 - 3000 =
// 87000, stays above zero.
constexpr std::uint64_t kFirstPTS = 90000;

void require(bool condition, const std::string& complaint) {
    if (!condition) throw std::runtime_error(complaint);
}

void makeFlight(const std::string& path) {
    OutputFile file(path);
    Multiplexer multiplexer(file, Multiplexer::Contents::VideoAndMetadata);

    VideoEncoder encoder;
    require(encoder.initialize(VideoEncoder::PROFILE_MAIN, VideoEncoder::LEVEL_MAIN, kFrameRate,
                               VideoEncoder::FORMAT_NTSC, Size(kWidth, kHeight), kGroupLength,
                               kAnchorSpacing, kBitRate),
            "the video encoder cannot start");

    // With B pictures, decoding runs one frame ahead of display.
    std::uint64_t dts = kFirstPTS - kTicksPerFrame;
    // Takes out whatever the encoder has ready, which may be no picture or several. Pictures come
    // in coding order, so `dts` rises steadily while `pts` jumps: if frame 3 is coded ahead of
    // frames 1 and 2, the pairs of `pts` and `dts` run 90000/87000, 99000/90000, 93000/93000,
    // 96000/96000.
    const auto writeCodedPictures = [&] {
        std::uint64_t pts = 0;
        bool hasPTS = false;
        for (Buffer picture; encoder.write(picture, pts, hasPTS); picture.clear()) {
            multiplexer.writePicture(picture, pts, dts);
            dts += kTicksPerFrame;
        }
    };

    misb::UASDatalinkMetadata datalink;
    codecs::klv::LocalSet set;
    gis::FourCorners footprint;
    footprint.initialize(nullptr);
    Image image;
    require(image.setSize(Size(kWidth, kHeight)), "out of memory");

    for (unsigned int frame = 0; frame < kFrames; ++frame) {
        const std::uint64_t pts = kFirstPTS + frame * kTicksPerFrame;
        // Both divisions need the cast: frame 45 is at 1.5 seconds, where integers would give 1.
        describeFlight(datalink, double(frame) / kFrameRate, double(kWidth) / kHeight);
        // This fills `footprint`, which `paintGround` reads below, so the picture shows the same
        // ground that the set describes.
        require(datalink.calculateFourCorners(footprint, true) && datalink.encode(set),
                "the metadata cannot be encoded");
        // The set carries the `pts` of its frame, which is what ties the two together in the
        // stream.
        multiplexer.writeMetadata(set, pts);

        paintGround(image, footprint);
        require(encoder.encode(image, pts), "a frame cannot be encoded");
        writeCodedPictures();
    }
    // The encoder may still hold pictures that waited for a later anchor, so it is drained once
    // more after the last frame.
    require(encoder.finish(), "the last frames cannot be encoded");
    writeCodedPictures();
    file.finish();
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2 || argv[1][0] == '-') {
        std::cerr << "usage: make_flight OUT\n";
        return 2;
    }
    try {
        makeFlight(argv[1]);
    } catch (const std::exception& error) {
        std::cerr << "make_flight: " << error.what() << '\n';
        return 1;
    }
}
