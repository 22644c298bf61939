#include "core/src/image/files/Orientation.h"

#include "core/src/image/PlaneViews.h"
#include "libs/bytes/ByteReader.h"
#include "libs/checks/Guarded.h"

namespace quarnel::imagefiles {
namespace {

constexpr std::string_view kLittleEndianFile = "II*";

/// A reader of either byte order at the orientation of the first directory (TIFF 6.0, section 2),
/// or at the end.
template <class Reader>
Reader findOrientation(Reader in) {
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
        if (tag == kOrientation) return in;
        in.skip(kValueLength);
    }
    in.fail();
    return in;
}

template <class Use>
auto withOrientation(codecs::ByteSpan tiff, Use use) {
    return bytes::ByteReader(tiff).text(kLittleEndianFile.size()) == kLittleEndianFile
               ? use(findOrientation(bytes::LittleEndianReader(tiff)))
               : use(findOrientation(bytes::ByteReader(tiff)));
}

}  // namespace

Orientation orientationOf(codecs::ByteSpan tiff) {
    const Orientation found = withOrientation(tiff, [](auto field) { return field.u16(); });
    return found >= 1 && found <= 8 ? found : kUpright;
}

codecs::Bytes markUpright(codecs::ByteSpan tiff) {
    codecs::Bytes copy(tiff.begin(), tiff.end());
    withOrientation(tiff, [&]<std::endian Order>(bytes::BasicByteReader<Order> field) {
        bytes::store<std::uint16_t, Order>(copy.data() + field.position(), kUpright);
    });
    return copy;
}

bool turnUpright(Image& upright, const Image& stored, Orientation orientation) {
    const bool liesOnItsSide = orientation > 4;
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
        switch ((orientation - 1) % 4) {
            case 1: cv::flip(pixels, pixels, kLeftToRight); break;
            case 2: cv::flip(pixels, pixels, kBothWays); break;
            case 3: cv::flip(pixels, pixels, kTopToBottom); break;
        }
    });
}

}  // namespace quarnel::imagefiles
