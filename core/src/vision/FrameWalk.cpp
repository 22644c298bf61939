#include "core/src/vision/FrameWalk.h"

#include "core/src/codecs/stream/StartCodes.h"
#include "quarnel/codecs/h264/NALU.h"

namespace quarnel::vision {
namespace {

using enum codecs::DirectionEnum;

/// Parameter sets are read whole.
constexpr std::size_t kLookahead = 4096;

}  // namespace

FrameWalk::FrameWalk(const VideoTimes& times, std::shared_ptr<codecs::ByteSource> video,
                     unsigned short pid, std::uint64_t from)
    : _times(times),
      _scanner(std::move(video),
               codecs::Container{codecs::mpeg2::SystemUtilities::TRANSPORT_STREAM, pid},
               {.from = from, .lookahead = kLookahead}) {}

auto FrameWalk::next() -> std::optional<Frame> {
    while (const auto unit = _scanner.next()) {
        if (!beginsFrame(unit->bytes)) continue;
        const std::uint64_t offset = unit->offset;
        if (offset >= _times.fileSize()) break;
        if (!_nextTime || _nextTime->offset < offset) {
            _nextTime = _times.find(offset, FORWARD);
            // A lone transport packet is not recognised forwards.
            if (!_nextTime) _nextTime = _times.find(codecs::kEndOfFile, REVERSE);
        }
        // Of several frames in a packet, the time is that of the first.
        const bool hasTime = _nextTime && _nextTime->offset == offset && _lastOffset != offset;
        _lastOffset = offset;
        return Frame{offset, hasTime ? std::optional(_nextTime->decoded) : std::nullopt};
    }
    return std::nullopt;
}

bool FrameWalk::beginsFrame(codecs::ByteSpan unit) {
    if (_times.codec() == codecs::VideoCodec::MPEG2) {
        constexpr int kPicture = 0x00, kGroup = 0xB8;
        if (unit[0] == kGroup) _firstField.reset();
        return unit[0] == kPicture && unit.size() > 2 && beginsFrame(unit[1] << 2 | unit[2] >> 6);
    }
    const codecs::ByteSpan bytes = codecs::withoutTrailingZeros(unit);
    codecs::h264::NALU nalu;
    nalu.set(bytes.data(), static_cast<unsigned int>(bytes.size()), false);
    const auto slice = _slices.read(nalu);
    if (!slice || slice->getFirstMBInSlice() != 0) return false;
    if (slice->getFieldPicFlag()) return beginsFrame(static_cast<int>(slice->getFrameNum()));
    _firstField.reset();
    return true;
}

/// The second field of a frame has the number of the first.
bool FrameWalk::beginsFrame(int picture) {
    const bool isSecondField = _firstField == picture;
    _firstField = isSecondField ? std::nullopt : std::optional(picture);
    return !isSecondField;
}

}  // namespace quarnel::vision
