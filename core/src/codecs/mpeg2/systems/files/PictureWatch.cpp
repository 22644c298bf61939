/*
 * Judges, packet by packet, which pictures of a video may be damaged after data was lost. `follow`
 * reads the first picture header in a packet, and `add` compares its decoding time and number with
 * those of the picture before. While nothing is lost, the steps between pictures are learned;
 * after a loss they decide whether a picture or its reference is lacking. The times of harmed
 * pictures gather in `_damaged`, which `isDamaged` answers from and prunes as it goes.
 */
#include "core/src/codecs/mpeg2/systems/files/PictureWatch.h"

#include <limits>

#include "core/src/codecs/mpeg2/systems/files/Timeline.h"
#include "core/src/codecs/stream/StartCodes.h"

namespace quarnel::codecs {
namespace {

/// Reordering does not move a picture further than this from its neighbours in the file.
constexpr std::uint64_t kReorderingReach = 90000;

/// The first picture that begins in a payload.
struct Header {
    bool isReference = true;
    std::optional<int> place = {};  ///< In its group, in MPEG-2.
    bool beginsGroup = false;
};

Header readHeader(const Buffer& payload, VideoCodec codec) {
    constexpr std::size_t kLongestHeaders = 4096;
    std::string text;
    payload.peek(text, std::min<std::size_t>(payload.getLength(), kLongestHeaders));
    const ByteSpan bytes(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
    bool beginsGroup = false;
    // The three bytes after the start code are read below, hence the 5: a code at 10 takes up 10
    // to 12, and its unit 13 to 15.
    for (auto start = findStartCode(bytes); start && *start + 5 < bytes.size();
         start = findStartCode(bytes, *start + 1)) {
        const ByteSpan unit = bytes.subspan(*start + kStartCodeLength);
        if (codec == VideoCodec::MPEG2) {
            constexpr int kGroup = 0xB8, kBidirectional = 3;
            beginsGroup |= unit[0] == kGroup;
            if (unit[0] != 0) continue;
            // With unit[1] = 0x01 and unit[2] = 0x50 the place is 4 | 1 = 5 and the type is 2, so
            // this is a reference.
            const int place = unit[1] << 2 | unit[2] >> 6;
            return {(unit[2] >> 3 & 7) != kBidirectional, place, beginsGroup};
        }
        const int type = unit[0] & 0x1F;
        if (type >= 1 && type <= 5) return {(unit[0] & 0x60) != 0};
    }
    return {};
}

}  // namespace

void PictureWatch::follow(const mpeg2::PESPacket& packet, std::uint64_t offset,
                          std::optional<std::uint64_t> time, bool isAfterLoss) {
    _lacksReference = _followsGap = false;
    // A loss stays pending through packets without a time, until `add` has judged the next
    // picture.
    _hasLost |= isAfterLoss;
    if (isAfterLoss && _last && !_last->isWhole) noteDamage(_last->time);
    if (!time) return;
    const Header header = readHeader(*packet.getPayload(), _codec);
    add({*time,
         packet.hasDecodingTimestamp() ? packet.getDecodingTimestamp()
                                       : packet.getPresentationTimestamp(),
         header.isReference, !packet.isUnbounded(), header.place, header.beginsGroup},
        offset);
}

/// After a gap in time, the numbers of MPEG-2 pictures tell whether it is a pause. The counters of
/// packets may go on by chance.
bool PictureWatch::isOutOfPlace(const Picture& picture) const {
    constexpr int kPlaces = 1024, kFurthest = 8;
    if (!picture.place || !_referencePlace || picture.beginsGroup) return false;
    if (!picture.isReference && picture.time > _latest) return true;
    const int ahead =
        picture.isReference ? *picture.place - *_referencePlace : *_referencePlace - *picture.place;
    // Places wrap at 1024: a reference at 1 after one at 1022 gives (-1021 + 1024) % 1024 = 3,
    // which fits.
    const int distance = (ahead + kPlaces) % kPlaces;
    return distance == 0 || distance > kFurthest;
}

void PictureWatch::add(const Picture& picture, std::uint64_t offset) {
    const std::int64_t step = _last ? distanceBetween(_last->decoded, picture.decoded) : 0;
    const auto sinceReference =
        static_cast<std::int64_t>(picture.time - _lastReference.value_or(picture.time));
    const bool isComplete = step >= 0 && _pictures.admits(step);
    if (!isComplete && isOutOfPlace(picture)) {
        _hasLost = true;
        // `_last` is set here, as a picture can be out of place only beside a `_referencePlace`,
        // which `add` sets along with it and `beginAnew` clears along with it.
        noteDamage(_last->time);
    }
    if (_hasLost && _last) {
        const bool hasReferences =
            picture.isReference ? _references.admits(sinceReference) : sinceReference <= 0;
        _lacksReference = !isComplete && !hasReferences;
        _followsGap = !isComplete && picture.time > _latest;
        const bool harmsOthers = !isComplete || (_last->isReference && !_last->isWhole);
        if (_findWhole && harmsOthers && offset > _whole.offset) {
            constexpr std::uint64_t kNever = std::numeric_limits<std::uint64_t>::max();
            // When no recovery is found, every later time counts as damaged, and no offset is
            // great enough to search again.
            _whole = _findWhole(offset).value_or(Recovery{kNever, kNever});
        }
    } else if (_last) {
        _pictures.add(step);
        if (picture.isReference) _references.add(sinceReference);
    }
    if (picture.time < _whole.time) noteDamage(picture.time);
    if (picture.isReference) {
        _lastReference = picture.time;
        _referencePlace = picture.place;
    }
    _latest = _last ? std::max(_latest, picture.time) : picture.time;
    _last = picture;
    _hasLost = false;
}

void PictureWatch::noteDamage(std::uint64_t time) {
    if (_findWhole) _damaged.insert(time);  // or nobody will ask
}

void PictureWatch::beginAnew() {
    _last.reset();
    _lastReference.reset();
    _referencePlace.reset();
    _hasLost = _lacksReference = false;
}

bool PictureWatch::isDamaged(std::uint64_t time) {
    // The answer is taken before the pruning. Asking for 200000 drops the entries before 110000;
    // below 90000 the limit stops at 0 instead of wrapping.
    const bool isDamaged = _damaged.contains(time);
    // Of those that are never shown, none comes much later.
    _damaged.erase(_damaged.begin(), _damaged.lower_bound(time - std::min(time, kReorderingReach)));
    return isDamaged;
}

}  // namespace quarnel::codecs
