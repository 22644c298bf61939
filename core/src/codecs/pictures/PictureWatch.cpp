#include "core/src/codecs/pictures/PictureWatch.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "core/src/codecs/mpeg2/systems/files/Timeline.h"
#include "core/src/codecs/stream/StartCodes.h"
#include "quarnel/codecs/h264/NALU.h"

namespace quarnel::codecs {
namespace {

/// Reordering does not move a picture further than this from its neighbours in the file.
constexpr std::uint64_t kReorderingReach = 90000;

/// Pictures of H.264 wait for at most 16 others.
constexpr std::size_t kMostRecent = 32;

}  // namespace

auto PictureWatch::readHeader(const Buffer& payload) -> Header {
    constexpr std::size_t kLongestHeaders = 4096;
    std::string text;
    payload.peek(text, std::min<std::size_t>(payload.getLength(), kLongestHeaders));
    const ByteSpan bytes(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
    if (_codec != VideoCodec::MPEG2) return readH264Header(bytes);

    bool beginsGroup = false;
    for (auto start = findStartCode(bytes); start && *start + 5 < bytes.size();
         start = findStartCode(bytes, *start + 1)) {
        constexpr int kGroup = 0xB8, kBidirectional = 3;
        const ByteSpan unit = bytes.subspan(*start + kStartCodeLength);
        beginsGroup |= unit[0] == kGroup;
        if (unit[0] != 0) continue;
        const int place = unit[1] << 2 | unit[2] >> 6;
        return {(unit[2] >> 3 & 7) != kBidirectional, place, beginsGroup};
    }
    return {};
}

auto PictureWatch::readH264Header(ByteSpan bytes) -> Header {
    for (auto start = findStartCode(bytes); start;) {
        const auto next = findStartCode(bytes, *start + 1);
        const std::size_t begin = *start + kStartCodeLength;
        const ByteSpan unit = bytes.subspan(begin, next.value_or(bytes.size()) - begin);
        start = next;
        h264::NALU nalu;
        if (!nalu.set(unit.data(), static_cast<unsigned int>(unit.size()), false)) continue;
        const auto slice = _slices.read(nalu);
        if (nalu.getType() < h264::NALU::NON_IDR_SLICE || nalu.getType() > h264::NALU::IDR_SLICE) {
            continue;
        }
        const bool tellsPlace = slice && !_slices.allowsGaps();
        return {nalu.getReferenceIDC() != 0,
                tellsPlace ? std::optional<int>(slice->getFrameNum()) : std::nullopt,
                nalu.getType() == h264::NALU::IDR_SLICE};
    }
    return {};
}

void PictureWatch::follow(const mpeg2::PESPacket& packet, std::uint64_t offset,
                          std::optional<std::uint64_t> time, bool isAfterLoss) {
    _lacksReference = _followsGap = false;
    _hasLost |= isAfterLoss;
    if (isAfterLoss && _last && !_last->isWhole) noteDamage(_last->time);
    const bool beginsPacket = std::exchange(_lastOffset, offset) != offset;
    if (!time) {
        if (beginsPacket) addUntimed(readHeader(*packet.getPayload()));
        return;
    }
    add({readHeader(*packet.getPayload()), *time,
         packet.hasDecodingTimestamp() ? packet.getDecodingTimestamp()
                                       : packet.getPresentationTimestamp(),
         offset, !packet.isUnbounded()});
}

/// After a gap in time, the numbers of the pictures tell whether it is a pause. The counters of
/// packets may go on by chance.
bool PictureWatch::isOutOfPlace(const Picture& picture) const {
    const auto& [isReference, place, beginsGroup] = picture.header;
    if (!place || !_referencePlace || beginsGroup) return false;
    if (_codec != VideoCodec::MPEG2) {
        return ((*place - *_referencePlace) & _slices.largestFrameNum()) > 1;
    }
    constexpr int kPlaces = 1024, kFurthest = 8;
    if (!isReference && picture.time > _latest) return true;
    const int ahead = isReference ? *place - *_referencePlace : *_referencePlace - *place;
    const int distance = (ahead + kPlaces) % kPlaces;
    return distance == 0 || distance > kFurthest;
}

/// Of a picture without a time, only the place among the others counts.
void PictureWatch::addUntimed(const Header& header) {
    _hasBegun |= header.beginsGroup;
    if (header.isReference && header.place) _referencePlace = header.place;
}

void PictureWatch::add(const Picture& picture) {
    const bool isReference = picture.header.isReference;
    const std::int64_t step = _last ? distanceBetween(_last->decoded, picture.decoded) : 0;
    const auto sinceReference =
        static_cast<std::int64_t>(picture.time - _lastReference.value_or(picture.time));
    const bool isComplete = step >= 0 && _pictures.admits(step);
    if (!isComplete && isOutOfPlace(picture)) {
        _hasLost = true;
        noteDamage(_last->time);
    }
    if (_hasLost && _last) {
        const bool hasReferences =
            isReference ? _references.admits(sinceReference) : sinceReference <= 0;
        _lacksReference = !isComplete && !hasReferences;
        _followsGap = !isComplete && picture.time > _latest;
        const bool harmsOthers = !isComplete || (_last->header.isReference && !_last->isWhole);
        if (harmsOthers) awaitWhole(picture.offset);
    } else if (_last) {
        _pictures.add(step);
        if (isReference) _references.add(sinceReference);
    }
    // The first pictures of a gradual refresh are incomplete.
    const bool isRefresh = _codec != VideoCodec::MPEG2 && !picture.header.beginsGroup;
    if (!std::exchange(_hasBegun, true) && isRefresh) awaitWhole(picture.offset);

    if (picture.time < _whole.time) noteDamage(picture.time);
    if (isReference) {
        _lastReference = picture.time;
        _referencePlace = picture.header.place;
    }
    _latest = _last ? std::max(_latest, picture.time) : picture.time;
    _last = picture;
    _recent.push_back(picture);
    if (_recent.size() > kMostRecent) _recent.pop_front();
    _hasLost = false;
}

/// All pictures are damaged up to the next recovery from the offset on.
void PictureWatch::awaitWhole(std::uint64_t offset) {
    constexpr std::uint64_t kNever = std::numeric_limits<std::uint64_t>::max();
    if (!_findWhole || (_whole.time > 0 && offset <= _whole.offset)) return;
    _whole = _findWhole(offset).value_or(Recovery{kNever, kNever});
}

void PictureWatch::noteDamage(std::uint64_t time) {
    if (_findWhole) _damaged.insert(time);  // or nobody will ask
}

/// What only the decoder has noticed harms those that lean on the picture, too.
void PictureWatch::noteError(std::uint64_t time) {
    auto picture = std::ranges::find(_recent, time, &Picture::time);
    if (picture == _recent.end() || !picture->header.isReference) return;
    awaitWhole(picture->offset + 1);
    while (++picture != _recent.end()) {
        if (picture->time < _whole.time) noteDamage(picture->time);
    }
}

void PictureWatch::beginAnew() {
    _last.reset();
    _lastReference.reset();
    _referencePlace.reset();
    _hasLost = _lacksReference = false;
}

bool PictureWatch::isDamaged(std::uint64_t time, bool hasErrors) {
    if (hasErrors && !_damaged.contains(time)) noteError(time);
    const bool isDamaged = hasErrors || _damaged.contains(time) || time < _forgotten;
    // Of those that are never shown, few come much later.
    const auto later = _damaged.lower_bound(time - std::min(time, kReorderingReach));
    if (later != _damaged.begin()) _forgotten = *std::prev(later) + 1;
    _damaged.erase(_damaged.begin(), later);
    return isDamaged;
}

}  // namespace quarnel::codecs
