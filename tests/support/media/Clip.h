#pragma once

#include <span>
#include <string>

#include "tests/support/Files.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel::test {

/// What ffmpeg is to make of its moving test pattern and a tone.
struct ClipRecipe {
    std::string format = "mpegts";  ///< ffmpeg's name for it: "vob", "h264", "mpeg2video", "mp2"...
    std::string video = "libx264";  ///< The encoder; empty for no video.
    std::string audio = {};         ///< The encoder; empty for no audio.
    int width = 176;
    int height = 144;
    int frames = 30;
    int frameRate = 25;
    int keyInterval = 10;
    int bFrames = 0;
    std::string options = {};  ///< More output options, which override the above.
};

/// A media file that goes when this object does:
///
///     const Clip clip({.format = "vob", .video = "mpeg2video", .audio = "mp2", .bFrames = 2});
class Clip {
public:
    /// Has ffmpeg encode it, the same way on every run.
    explicit Clip(const ClipRecipe& recipe);
    /// Stores a stream of ours, so that ffmpeg can judge it.
    explicit Clip(std::span<const std::uint8_t> bytes);

    std::string path() const { return _folder / "clip"; }
    Bytes bytes() const { return readFile(path()); }

private:
    TemporaryDirectory _folder;
};

/// Leaves the times of decoding out of a transport stream's first video, as some multiplexers do.
Bytes withoutDecodingTimes(Bytes stream);
/// Puts the picture whose packet begins at the offset 50 minutes off, or only its decoding.
Bytes withDamagedTime(Bytes stream, std::size_t offset, bool ofDecoding = false);
/// States the length of each picture of that video modulo 65536, as some encoders do.
Bytes withWrappedLengths(Bytes stream);

}  // namespace quarnel::test
