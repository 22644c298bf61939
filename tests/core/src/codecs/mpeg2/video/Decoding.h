#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"
#include "quarnel/image/Image.h"
#include "tests/support/Files.h"

namespace quarnel::test {

using codecs::mpeg2::VideoDecoder;
/// The planes of each frame, without gaps.
using Frames = std::vector<Bytes>;

/// ffmpeg's encoding of a moving, noisy scene, with a sequence end code. `options` override 20
/// frames of 176 x 144 in groups of 6.
Bytes encodeScene(const std::string& options, int width = 176, int height = 144);
/// The same scene, interlaced, from mpeg2enc.
Bytes encodeWithMjpegTools(const std::string& options);

Bytes samplesOf(const Image& image);

/// Initialises the decoder and reads `stream` in its direction, in seeded chunks of up to
/// `longestChunk` bytes. Calls `drain` after each.
void feed(VideoDecoder& decoder, std::span<const std::uint8_t> stream, std::size_t longestChunk,
          const std::function<void()>& drain);
Frames decodeAll(VideoDecoder& decoder, std::span<const std::uint8_t> stream,
                 std::size_t longestChunk = 997, Image::ColorSpaceEnum colorSpace = Image::YUV420);
Frames decodeAll(std::span<const std::uint8_t> stream);

/// The positions of 00 00 01 `code`.
std::vector<std::size_t> findCodes(const Bytes& stream, std::uint8_t code);

}  // namespace quarnel::test
