/*
 * Encodes frames and passes the coded pictures to a multiplexer with new timestamps. The encoder
 * may give pictures out later and in another order than it took them, so display times wait in a
 * queue and are used up in turn as decoding times. The encoder is set up from the source's current
 * frame, so the source must have one by then. Finishing has to follow the last frame, or pictures
 * still held in the encoder would be lost.
 */
#include "VideoWriter.h"

#include <algorithm>
#include <cmath>

#include "Require.h"
#include "Ticks.h"

using namespace quarnel;
using thirdparty::mainconcept::mpeg2::VideoEncoder;

namespace {

constexpr unsigned int kGroupLength = 15;
constexpr unsigned int kAnchorSpacing = 3;
constexpr double kBitsPerPixel = 0.3;
/// What the main profile allows at the high level.
constexpr double kHighestBitRate = 80e6;

/// Within what MPEG-2 can state. The timestamps keep the true pace.
double frameRateOf(const codecs::VideoDecoder& source) {
    double milliseconds = 0;
    // The negated test also turns away NaN. A period of 40 ms gives 25 frames a second; one of 100
    // ms would give 10 and is raised to about 23.98.
    if (!source.getFramePeriod(milliseconds) || !(milliseconds > 0)) return 30;
    return std::clamp(1000 / milliseconds, 24000.0 / 1001, 60.0);
}

/// ISO/IEC 13818-2 table 6-3.
unsigned int aspectRatioCodeOf(const codecs::VideoDecoder& source) {
    double ratio = 0;
    // If no ratio is filled in, it stays 0, matches neither case and gives code 1, for square
    // samples.
    source.getAspectRatio(ratio);
    if (std::abs(ratio - 4.0 / 3) < 0.05) return 2;
    return std::abs(ratio - 16.0 / 9) < 0.05 ? 3 : 1;
}

}  // namespace

VideoWriter::VideoWriter(std::ostream& out, const FrameReader& source)
    : _multiplexer(out, Multiplexer::Contents::Video), _decodingTimes{kTicksPerSecond} {
    const Size size = source.image().getSize();
    const double frameRate = frameRateOf(source.decoder());
    // The first picture is decoded at one second, and shown a period later.
    _shift = kTicksPerSecond + std::llround(kTicksPerSecond / frameRate) - source.time();
    // 1920 x 1080 at 30 frames a second gives about 18.7 Mbit/s. 320 x 240 would give 0.7 and is
    // raised to 2.
    const double bitRate = std::clamp(
        kBitsPerPixel * size.getWidth() * size.getHeight() * frameRate, 2e6, kHighestBitRate);
    _encoder.setAspectRatioCode(aspectRatioCodeOf(source.decoder()));
    require(_encoder.initialize(VideoEncoder::PROFILE_MAIN, VideoEncoder::LEVEL_HIGH, frameRate,
                                VideoEncoder::FORMAT_NTSC, size, kGroupLength, kAnchorSpacing,
                                static_cast<unsigned int>(bitRate)),
            "the video encoder", "cannot start");
}

void VideoWriter::add(const Image& frame, std::int64_t time) {
    // At 25 frames a second, a source starting at tick 900000 has a shift of 90000 + 3600 - 900000
    // = -806400, so its first frame is shown at 93600.
    const std::uint64_t pts = time + _shift;
    _decodingTimes.push_back(pts);

    const Size size = _encoder.getImageSize();
    // The encoder keeps the size of the first frame, so a later one of another size is stretched
    // to it, each side by its own factor.
    const bool fits = frame.getSize() == size;
    require((fits || frame.scale(_scaled, 1.0 * size.getWidth() / frame.getWidth(),
                                 1.0 * size.getHeight() / frame.getHeight())) &&
                _encoder.encode(fits ? frame : _scaled, pts),
            "a frame", "cannot be encoded");
    writeCodedPictures();
}

void VideoWriter::finish() {
    // Makes the encoder let go of pictures it held back, which the next line then writes.
    require(_encoder.finish(), "the last frames", "cannot be encoded");
    writeCodedPictures();
}

void VideoWriter::writeCodedPictures() {
    std::uint64_t pts = 0;
    bool hasPTS = false;
    for (Buffer picture; _encoder.write(picture, pts, hasPTS); picture.clear()) {
        // The queue began with one extra time, so it runs one ahead of the pictures. With display
        // times 93600, 97200, 100800 and 104400 and coding order 1, 4, 2, 3, the decoding times
        // are 90000, 93600, 97200 and 100800, none later than its picture's display.
        _multiplexer.writePicture(picture, pts, _decodingTimes.front());
        _decodingTimes.pop_front();
    }
}
