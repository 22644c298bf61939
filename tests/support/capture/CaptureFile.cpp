/*
 * Makes capture files through a Python script and gives tests a second opinion on their pictures.
 * ffmpeg decodes the bare video that lies beside a capture file, and its output is cut into
 * images. A test can then hold its own decoded pictures against these with `largestDifference`.
 */
#include "tests/support/capture/CaptureFile.h"

#include <algorithm>
#include <cstdlib>

#include "tests/support/Files.h"
#include "tests/support/Process.h"

namespace quarnel::test {

void makeCaptureFiles(const std::vector<CaptureRecipe>& recipes) {
    // NumPy's idle BLAS threads would cost more than making a small file does.
    Arguments arguments{"env", "OPENBLAS_NUM_THREADS=1", python(),
                        sourcePath("tests/support/capture/capture_file.py")};
    // One run makes all the files, so Python starts only once. The path `a.cap` with the fields
    // `"channel": 1` gives `{"video_path": "a.cap.h264", "channel": 1}`; without fields the comma
    // must go too, as JSON allows none at the end.
    for (const auto& [path, fields] : recipes) {
        const std::string video = R"("video_path": ")" + videoOf(path) + '"';
        arguments.push_back(path);
        arguments.push_back('{' + video + (fields.empty() ? "" : ", ") + fields + '}');
    }
    run(arguments);
}

std::vector<ByteImage> referencePictures(const std::string& capturePath, int width, int height) {
    // Passthrough keeps ffmpeg from repeating or dropping pictures to hold a steady rate, which
    // would shift all later ones against their records.
    const std::string pixels = run({"ffmpeg", "-v", "error", "-i", videoOf(capturePath), "-vsync",
                                    "passthrough", "-f", "rawvideo", "-pix_fmt", "gray", "-"});
    std::vector<ByteImage> pictures;
    // Raw grey video has one byte a pixel and no padding, so 640 by 360 takes 230,400 bytes and a
    // packed image is filled in one copy. An incomplete picture at the end is left out.
    const std::size_t size = static_cast<std::size_t>(width) * height;
    for (std::size_t begin = 0; begin + size <= pixels.size(); begin += size) {
        const auto* source = reinterpret_cast<const std::uint8_t*>(pixels.data()) + begin;
        std::copy_n(source, size, pictures.emplace_back(ByteImage::packed(width, height)).row(0));
    }
    return pictures;
}

int largestDifference(const ByteImage& a, const ByteImage& b) {
    // Two 8-bit pixels differ by 255 at most, so 256 stands apart from any real difference.
    if (a.width() != b.width() || a.height() != b.height()) return 256;
    int largest = 0;
    for (int y = 0; y < a.height(); ++y) {
        for (int x = 0; x < a.width(); ++x) {
            largest = std::max(largest, std::abs(a(x, y) - b(x, y)));
        }
    }
    return largest;
}

}  // namespace quarnel::test
