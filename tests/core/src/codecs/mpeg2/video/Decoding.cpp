/*
 * Makes MPEG video streams with external encoders and runs them through the decoder, so that tests
 * can compare frames. ffmpeg draws a scene and either encodes it or pipes it into mpeg2enc; the
 * stream comes back as bytes that a test may cut or patch. Decoding passes those bytes on in
 * chunks, drains the decoder after each, and copies the planes of every picture, since one image
 * serves for all of them. The decoder's direction must be set before feeding starts.
 */
#include "tests/core/src/codecs/mpeg2/video/Decoding.h"

#include <gtest/gtest.h>

#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace quarnel::test {
namespace {

std::string runOnScene(int width, int height, const std::string& options) {
    return run(
        words("ffmpeg -v error -f lavfi -i testsrc2=r=25:s=352x288,scroll=h=0.011:v=0.017,"
              "noise=alls=5:allf=t,scale=" +
              std::to_string(width) + ":" + std::to_string(height) + " -threads 1 -frames:v 20 " +
              options + " -"));
}

}  // namespace

Bytes encodeScene(const std::string& options, int width, int height) {
    // ffmpeg lets the later of two equal options win, so `options` come last. The explicit length
    // is needed because the literal starts with a NUL and would otherwise give an empty string.
    const std::string stream =
        runOnScene(width, height, "-c:v mpeg2video -g 6 -b:v 600k -f rawvideo " + options) +
        std::string("\0\0\1\xB7", 4);
    return {stream.begin(), stream.end()};
}

Bytes encodeWithMjpegTools(const std::string& options) {
    const TemporaryDirectory folder;
    run(words("mpeg2enc -v 0 -M 0 -f 3 -b 2000 -a 2 -g 6 -G 6 -o " + folder / "stream" + " " +
              options),
        runOnScene(176, 128, "-vf interlace -pix_fmt yuv420p -r 25 -f yuv4mpegpipe"));
    return readFile(folder / "stream");
}

Bytes samplesOf(const Image& image) {
    Bytes samples;
    for (unsigned plane = 0; plane < image.getNumberOfPlanes(); ++plane) {
        // Chroma is halved in width except in 4:4:4, and in height only in 4:2:0: 176 x 144 gives
        // 25344 + 2 * 6336 = 38016 bytes.
        const bool narrow = plane != 0 && image.getColorSpace() != Image::YUV444;
        const bool low = plane != 0 && image.getColorSpace() == Image::YUV420;
        for (unsigned y = 0; y < image.getHeight() >> low; ++y) {
            const auto* row = image.getBaseAddress(plane) + y * image.getStride(plane);
            samples.insert(samples.end(), row,
                           row + (image.getWidth() >> narrow) * image.getBytesPerPixel());
        }
    }
    return samples;
}

void feed(VideoDecoder& decoder, std::span<const std::uint8_t> stream, std::size_t longestChunk,
          const std::function<void()>& drain) {
    ASSERT_TRUE(decoder.initialize());
    const bool reverse = decoder.getDirection() == codecs::DirectionEnum::REVERSE;
    Mutator random(longestChunk);
    while (!stream.empty()) {
        // In reverse the chunks come from the tail, but the bytes inside each keep their order.
        const std::size_t size = std::min(stream.size(), 1 + random.below(longestChunk));
        ASSERT_TRUE(decoder.read((reverse ? stream.last(size) : stream).data(), size));
        stream = reverse ? stream.first(stream.size() - size) : stream.subspan(size);
        drain();
    }
}

Frames decodeAll(VideoDecoder& decoder, std::span<const std::uint8_t> stream,
                 std::size_t longestChunk, Image::ColorSpaceEnum colorSpace) {
    Frames frames;
    Image image(colorSpace, Image::TOP_LEFT);
    feed(decoder, stream, longestChunk, [&] {
        while (decoder.decode(image)) frames.push_back(samplesOf(image));
    });
    return frames;
}

Frames decodeAll(std::span<const std::uint8_t> stream) {
    VideoDecoder decoder;
    return decodeAll(decoder, stream);
}

std::vector<std::size_t> findCodes(const Bytes& stream, std::uint8_t code) {
    std::vector<std::size_t> positions;
    // Adding to i, rather than subtracting from the size, keeps streams under four bytes from
    // wrapping around.
    for (std::size_t i = 0; i + 3 < stream.size(); ++i) {
        if (!stream[i] && !stream[i + 1] && stream[i + 2] == 1 && stream[i + 3] == code) {
            positions.push_back(i);
        }
    }
    return positions;
}

}  // namespace quarnel::test
