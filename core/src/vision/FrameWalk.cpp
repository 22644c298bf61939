#include "core/src/vision/FrameWalk.h"

#include <algorithm>
#include <utility>

#include "core/src/codecs/stream/StartCodes.h"
#include "core/src/vision/SupplementalMessage.h"
#include "libs/bytes/BitReader.h"
#include "quarnel/codecs/h264/NALU.h"

namespace quarnel::vision {
namespace {

/// SEI messages (H.264 clauses D.1.2 and D.1.3).
constexpr std::size_t kBufferingPeriod = 0;
constexpr std::size_t kPictureTiming = 1;

/// Whether such an H.264 unit comes before the slices of its picture (clause 7.4.1.2.3). Others, as
/// those that only fill a constant rate, end the picture before.
bool leadsPicture(int type) {
    using codecs::h264::NALU;
    constexpr int kPrefix = 14, kLastReserved = 18;
    return (type >= NALU::SEI && type <= NALU::ACCESS_UNIT_DELIMITER) ||
           (type >= kPrefix && type <= kLastReserved);
}

}  // namespace

FrameWalk::FrameWalk(const VideoTimes& times, ByteRange range)
    : _times(times),
      _end(range.end),
      _scanner(times.startCodes(range.start)),
      _numbersPerFrame(times.codec() == codecs::VideoCodec::MPEG2 ? 1 : 2) {}

auto FrameWalk::next() -> std::optional<Frame> {
    while (_waiting.size() <= codecs::kMostReordered) {
        const auto unit = _scanner.next();
        if (!unit || unit->offset >= std::min(_end, _times.fileSize())) break;
        _times.codec() == codecs::VideoCodec::MPEG2 ? readMPEG2(*unit) : readH264(*unit);
    }
    if (_waiting.empty()) return std::nullopt;
    const Decoded first = _waiting.front();
    Frame frame = first.frame;
    frame.isSettled = _waiting.size() > codecs::kMostReordered;
    _waiting.pop_front();
    if (!_waiting.empty()) frame.fields = fieldsBetween(first, _waiting.front());
    return frame;
}

/// Until the second is shown, also where pictures between them are missing.
std::int64_t FrameWalk::fieldsBetween(const Decoded& first, const Decoded& second) {
    if (first.shown && second.shown > first.shown) return *second.shown - *first.shown;
    constexpr std::int64_t kRestart = 1 << 16;  // Numbers that start again lie further apart.
    const std::int64_t distance = second.number - first.number;
    if (distance <= 0 || distance >= kRestart) return first.frame.fields;
    _numbersPerFrame = std::min(_numbersPerFrame, distance);
    return std::max(first.frame.fields, 2 * distance / _numbersPerFrame);
}

/// Of several frames in a packet, its time is that of the first.
std::optional<std::uint64_t> FrameWalk::takeTime(const codecs::StartCode& beginning) {
    const std::uint64_t offset = beginning.offset;
    const bool isFirst = std::exchange(_lastOffset, offset) != offset;
    if (!isFirst || !beginning.shown) return std::nullopt;
    return _times.timeAt(*beginning.shown, offset);
}

void FrameWalk::add(Decoded picture) {
    if (!_firstPlace) _firstPlace = picture.place;
    picture.frame.isLeading = picture.place < *_firstPlace;
    const auto later = std::ranges::upper_bound(_waiting, picture.place, {}, &Decoded::place);
    _waiting.insert(later, picture);
}

/// The second field of a frame has the number of the first.
bool FrameWalk::isSecondField(int picture) {
    const bool isSecond = _firstField == picture;
    _firstField = isSecond ? std::nullopt : std::optional(picture);
    return isSecond;
}

void FrameWalk::readMPEG2(const codecs::StartCode& unit) {
    constexpr int kPicture = 0x00, kSequence = 0xB3, kExtension = 0xB5, kGroup = 0xB8,
                  kBidirectional = 3;
    const codecs::ByteSpan bytes = unit.bytes;
    _hasBegun |= bytes[0] == kSequence;
    if (bytes[0] == kGroup) {
        _firstField.reset();
        _groupStart = _lastNumber + 1;
    }
    if (bytes[0] == kExtension) readMPEG2Extension(bytes);
    if (bytes[0] != kPicture || bytes.size() < 3) return;
    const int placeInGroup = bytes[1] << 2 | bytes[2] >> 6;
    if (isSecondField(placeInGroup)) return;
    const auto time = takeTime(unit);
    if (!_hasBegun) return;
    // Pictures that lean on later ones are shown before the last of those.
    const bool isReference = (bytes[2] >> 3 & 7) != kBidirectional;
    _references += isReference;
    _lastPlace = 2 * _references - !isReference;
    const std::int64_t number = _groupStart + placeInGroup;
    if (isReference) _lastNumber = number;
    add({.frame = {time}, .place = _lastPlace, .number = number});
}

/// ISO/IEC 13818-2 clauses 6.2.2.3 and 6.2.3.1.
void FrameWalk::readMPEG2Extension(codecs::ByteSpan unit) {
    constexpr int kSequence = 1, kPictureCoding = 8, kWholeFrame = 3;
    const int type = unit.size() > 5 ? unit[1] >> 4 : 0;
    if (type == kSequence) _isProgressive = unit[2] & 8;
    if (type != kPictureCoding || !(unit[4] & 2) || (unit[3] & 3) != kWholeFrame) return;
    const int fields = !_isProgressive ? 3 : unit[4] & 0x80 ? 6 : 4;
    // It follows the header of the picture that was added last.
    const auto later = std::ranges::upper_bound(_waiting, _lastPlace, {}, &Decoded::place);
    if (later != _waiting.begin()) std::prev(later)->frame.fields = fields;
}

void FrameWalk::readH264(const codecs::StartCode& unit) {
    using codecs::h264::NALU;
    const codecs::ByteSpan bytes = codecs::withoutTrailingZeros(unit.bytes);
    NALU nalu;
    if (!nalu.set(bytes.data(), static_cast<unsigned int>(bytes.size()), false)) return;
    // Its time is that of the packet in which the first unit of the picture begins.
    const auto slice = _slices.read(nalu);
    if (leadsPicture(nalu.getType()) && !_beginning) _beginning = unit;
    if (nalu.getType() == NALU::SEI) {
        if (!_timing) _timing = findMessage(nalu, kPictureTiming);
        _beginsPeriod |= findMessage(nalu, kBufferingPeriod).has_value();
    }
    const bool isUnknown = !slice && nalu.getType() <= NALU::IDR_SLICE;
    if (isUnknown) takeTime(std::exchange(_beginning, std::nullopt).value_or(unit));
    if (!slice || slice->getRedundantPicCnt() > 0) return;
    const codecs::StartCode beginning = std::exchange(_beginning, std::nullopt).value_or(unit);
    const Timing timing = readTiming(std::exchange(_timing, std::nullopt));

    const bool isIDR = nalu.getType() == NALU::IDR_SLICE;
    const avc::SlicedPicture picture(*slice, nalu.getReferenceIDC() != 0, isIDR);
    // The first slice may be lost. Some encoders give all their pictures the same numbers.
    const bool goesOn = std::exchange(_lastPicture, picture) == picture;
    if (goesOn && slice->getFirstMBInSlice() != 0) return;

    const avc::OrderRules rules(_slices.sequence());
    const std::int32_t order = _order.next(picture, rules);
    if (!slice->getFieldPicFlag()) _firstField.reset();
    if (slice->getFieldPicFlag() && isSecondField(static_cast<int>(slice->getFrameNum()))) return;
    _references += picture.restartsOrder();
    const std::int64_t place = (_references << 32) + order;
    const bool isCounted = rules.type == 0;  // Or it follows from the numbers of references.
    add({{takeTime(beginning), timing.fields}, place, timing.shown, isCounted ? place : 0});
}

/// From pic_struct (H.264 table D-1) in the picture's timing message. Where the rate may vary, the
/// delays there tell more (clauses C.1.2 and C.2.2), also in units of fields.
auto FrameWalk::readTiming(const std::optional<codecs::Bytes>& message) -> Timing {
    constexpr int kFields[] = {2, 2, 2, 2, 2, 3, 3, 4, 6};
    Timing timing;
    if (!message) return timing;
    const codecs::h264::VUIParameters vui = _slices.sequence().getVUIParameters();
    bytes::BitReader bits(*message);
    const bool hasNALParameters = vui.getNALHRDParametersPresentFlag();
    if (hasNALParameters || vui.getVCLHRDParametersPresentFlag()) {
        const codecs::h264::HRDParameters delays =
            hasNALParameters ? vui.getNALHRDParameters() : vui.getVCLHRDParameters();
        const std::int64_t removed =
            _period + bits.read(delays.getCPBRemovalDelayLengthMinus1() + 1u);
        const std::int64_t shown = removed + bits.read(delays.getDPBOutputDelayLengthMinus1() + 1u);
        if (std::exchange(_beginsPeriod, false)) _period = removed;
        if (bits.ok() && !vui.getFixedFrameRateFlag()) timing.shown = shown;
    }
    const std::size_t structure = vui.getPicStructPresentFlag() ? bits.read(4) : 0;
    if (bits.ok() && structure < std::size(kFields)) timing.fields = kFields[structure];
    return timing;
}

}  // namespace quarnel::vision
