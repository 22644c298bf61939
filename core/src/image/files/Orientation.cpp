/*
 * Finds the orientation number in TIFF data and turns a stored picture upright by it. The byte
 * order mark decides which reader walks the first directory, and a number outside 1 to 8 counts as
 * upright. Turning transposes the pixels for 5 to 8, then mirrors them in place.
 */
#include "core/src/image/files/Orientation.h"

#include "core/src/image/PlaneViews.h"
#include "libs/bytes/ByteReader.h"
#include "libs/checks/Guarded.h"

namespace quarnel::imagefiles {
namespace {

/// That of the first directory (TIFF 6.0, section 2), or 0.
template <class Reader>
Orientation findOrientation(Reader in) {
    constexpr unsigned int kVersion = 42;
    constexpr unsigned int kOrientation = 274;
    constexpr std::size_t kTypeAndCountLength = 6;
    constexpr std::size_t kValueLength = 4;
    in.skip(2);
    if (in.u16() != kVersion) in.fail();
    in.seek(in.u32());
    for (unsigned int left = in.u16(); left > 0 && in.ok(); --left) {
        const unsigned int tag = in.u16();
        in.skip(kTypeAndCountLength);
        // A short value lies in the first two bytes of its field in either byte order.
        if (tag == kOrientation) return in.u16();
        in.skip(kValueLength);
    }
    return 0;
}

}  // namespace

Orientation orientationOf(codecs::ByteSpan tiff) {
    const Orientation found = bytes::ByteReader(tiff).text(3) == "II*"
                                  ? findOrientation(bytes::LittleEndianReader(tiff))
                                  : findOrientation(bytes::ByteReader(tiff));
    return found >= 1 && found <= 8 ? found : kUpright;
}

bool turnUpright(Image& upright, const Image& stored, Orientation orientation) {
    const bool liesOnItsSide = orientation > 4;
    // The size has to match before OpenCV writes, or it would allocate other memory and leave the
    // picture unfilled.
    const Size size =
        liesOnItsSide ? Size(stored.getHeight(), stored.getWidth()) : stored.getSize();
    if (!upright.setParameters(size, stored.getColorSpace(), Image::TOP_LEFT)) return false;
    return checks::guarded([&] {
        cv::Mat pixels = planes::view(upright);
        if (liesOnItsSide) {
            cv::transpose(planes::view(stored), pixels);
        } else {
            planes::view(stored).copyTo(pixels);
        }
        // What is left is to mirror, in a sequence that is the same for both halves of the numbers.
        constexpr int kLeftToRight = 1, kBothWays = -1, kTopToBottom = 0;
        // Numbers 1 and 5 need no mirroring. Number 6 gives 1: transposed, then mirrored left to
        // right, which is a quarter turn clockwise.
        switch ((orientation - 1) % 4) {
            case 1: cv::flip(pixels, pixels, kLeftToRight); break;
            case 2: cv::flip(pixels, pixels, kBothWays); break;
            case 3: cv::flip(pixels, pixels, kTopToBottom); break;
        }
    });
}

}  // namespace quarnel::imagefiles
