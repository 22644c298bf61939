/*
 * Converts a project's frame indexes to capture numbers and file positions, and inverts pictures
 * in place.
 */
#include "capture/data/images/CaptureFrames.h"

#include <iterator>

namespace Fenra {

int CaptureFrameNumber(int frame, int startFrame) {
    return static_cast<int>(std::int64_t{frame} + startFrame);
}

int FileFrameIndex(int frame, int startFrame, const std::set<int>& drops) {
    const int number = CaptureFrameNumber(frame, startFrame);
    if (drops.contains(number)) return -1;
    // With startFrame 10, frame 5 is number 15; if 12 was dropped, one number below it is missing,
    // so the result is 14.
    return static_cast<int>(number - std::distance(drops.begin(), drops.lower_bound(number)));
}

void InvertImage(ByteImage& image) {
    if (image.empty()) return;
    for (int j = 0; j < image.height(); ++j) {
        for (int i = 0; i < image.width(); ++i) {
            image(i, j) = static_cast<std::uint8_t>(~image(i, j));
        }
    }
}

}  // namespace Fenra
