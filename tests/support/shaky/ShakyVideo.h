#pragma once

#include <algorithm>
#include <string>

#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/photos/Photographs.h"

namespace quarnel::test {

/// A camera that pans over a photograph, and shakes by up to 8 pixels and 0.3 degrees.
class ShakyVideo {
public:
    static constexpr unsigned int kWidth = 1280;
    static constexpr unsigned int kHeight = 720;
    static constexpr std::size_t kFrameBytes = kWidth * kHeight * 3 / 2;

    /// `pan` is in pixels a frame; there is room for 500.
    ShakyVideo(std::string_view photograph, int frames, double pan) {
        runPython(kScript, {"make", photographPath(photograph), std::to_string(frames),
                            std::to_string(pan), _folder / "raw"});
    }

    /// As YUV 4:2:0.
    Bytes frames() const { return readFile(_folder / "raw"); }

    /// Has ffmpeg code it as MPEG-2 in a transport stream.
    std::string encode() const {
        Arguments command = words(
            "ffmpeg -nostdin -v error -y -f rawvideo -s 1280x720 -r 30 -i IN -c:v mpeg2video -g 15 "
            "-bf 2 -b:v 10M -threads 1");
        *std::ranges::find(command, "IN") = _folder / "raw";
        command.push_back(_folder / "shaky.ts");
        run(command);
        return command.back();
    }

    /// How much the motion of such frames changes from one to the next, in pixels, according to
    /// OpenCV's phase correlation.
    static double jitterOf(const Bytes& frames) {
        const TemporaryDirectory folder;
        writeFile(folder / "raw", frames);
        return std::stod(runPython(kScript, {"jitter", folder / "raw"}));
    }

private:
    static constexpr const char* kScript = "tests/support/shaky/shaky_video.py";
    TemporaryDirectory _folder;
};

}  // namespace quarnel::test
