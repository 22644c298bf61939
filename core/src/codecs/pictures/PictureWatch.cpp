#include "core/src/codecs/pictures/PictureWatch.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "core/src/codecs/mpeg2/systems/files/Timeline.h"

namespace quarnel::codecs {
namespace {

/// Reordering does not move a picture further than this from its neighbours in the file.
constexpr std::uint64_t kReorderingReach = 90000;

/// Pictures of H.264 wait for at most 16 others.
constexpr std::size_t kMostRecent = 32;

}  // namespace

void PictureWatch::follow(const mpeg2::PESPacket& packet, std::uint64_t offset,
                          std::optional<std::uint64_t> time, bool isAfterLoss) {
    _lacksReference = _followsGap = false;
    _hasLost |= isAfterLoss;
    if (isAfterLoss && _last && !_last->isWhole) noteDamage(_last->time);
    if (isAfterLoss) {
        _headers.skip();
        addWaiting({});
    }
    for (const PictureHeader& header : _headers.read(*packet.getPayload())) {
        if (time && !header.beganEarlier) wait(packet, offset, *std::exchange(time, std::nullopt));
        _waiting ? addWaiting(header) : addUntimed(header);
    }
    if (time) wait(packet, offset, *time);
}

/// A packet's time is that of the first picture that begins in it, whose header may yet come.
void PictureWatch::wait(const mpeg2::PESPacket& packet, std::uint64_t offset, std::uint64_t time) {
    addWaiting({});
    const std::uint64_t decoded = packet.hasDecodingTimestamp() ? packet.getDecodingTimestamp()
                                                                : packet.getPresentationTimestamp();
    _waiting = {{}, time, decoded, offset, !packet.isUnbounded()};
}

void PictureWatch::addWaiting(const PictureHeader& header) {
    if (!_waiting) return;
    _waiting->header = header;
    add(*std::exchange(_waiting, std::nullopt));
}

/// After a gap in time, the numbers of the pictures tell whether it is a pause. The counters of
/// packets may go on by chance.
bool PictureWatch::isOutOfPlace(const Picture& picture) const {
    const PictureHeader& header = picture.header;
    if (!header.place || !_referencePlace || header.beginsGroup) return false;
    if (_codec != VideoCodec::MPEG2) {
        return ((*header.place - *_referencePlace) & _headers.largestFrameNum()) > 1;
    }
    constexpr int kPlaces = 1024, kFurthest = 8;
    if (!header.isReference && !_hasUntimedReference && picture.time > _latest) return true;
    const int ahead = *header.place - *_referencePlace;
    const int distance = ((header.isReference ? ahead : -ahead) + kPlaces) % kPlaces;
    return distance == 0 || distance > kFurthest;
}

/// Of a picture without a time, only the place among the others counts.
void PictureWatch::addUntimed(const PictureHeader& header) {
    _hasBegun |= header.beginsGroup;
    if (!header.isReference) return;
    _referencePlace = header.place;
    _hasUntimedReference = true;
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
        _hasUntimedReference = false;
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
    _whole = _findWhole(offset).value_or(Recovery{kNever, kNever, kNever});
}

void PictureWatch::noteDamage(std::uint64_t time) {
    if (_findWhole) _damaged.insert(time);  // or nobody will ask
}

/// What only the decoder has noticed harms those that lean on the picture, too.
void PictureWatch::noteError(std::uint64_t time) {
    auto picture = std::ranges::find(_recent, time, &Picture::time);
    if (picture == _recent.end() || !picture->header.isReference) return;
    if (picture->offset < _whole.end) return;  // it is known, and ends there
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
    _waiting.reset();
    _headers.skip();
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
