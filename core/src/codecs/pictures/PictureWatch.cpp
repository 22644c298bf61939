#include "core/src/codecs/pictures/PictureWatch.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "core/src/codecs/pictures/Decoders.h"
#include "core/src/codecs/stream/MediaTimes.h"

namespace quarnel::codecs {
namespace {

/// Of temporal_reference in MPEG-2, which begins again behind 1023.
int stepBetween(int place, int later) {
    constexpr int kPlaces = 1024;
    return (later - place + kPlaces) % kPlaces;
}

}  // namespace

bool PictureWatch::follow(const mpeg2::PESPacket& packet, std::uint64_t offset,
                          std::optional<std::uint64_t> time, bool isAfterLoss) {
    if (!time && packet.hasPresentationTimestamp()) time = packet.getPresentationTimestamp();
    _followsGap = false;
    _hasLost |= isAfterLoss;
    if (isAfterLoss && _last) noteDamage(_last->time);
    if (isAfterLoss) {
        _headers.skip();
        addWaiting({});
    }
    for (const PictureHeader& header : _headers.read(*packet.getPayload())) {
        if (time && !header.beganEarlier) wait(packet, offset, *std::exchange(time, std::nullopt));
        _waiting ? addWaiting(header) : addUntimed(header);
    }
    if (time) wait(packet, offset, *time);
    return _followsGap;
}

/// A packet's time is that of the first picture that begins in it, whose header may yet come.
void PictureWatch::wait(const mpeg2::PESPacket& packet, std::uint64_t offset, std::uint64_t time) {
    addWaiting({});
    const std::uint64_t decoded = packet.hasDecodingTimestamp() ? packet.getDecodingTimestamp()
                                                                : packet.getPresentationTimestamp();
    _waiting = {{}, time, decoded, offset};
}

void PictureWatch::addWaiting(const PictureHeader& header) {
    if (!_waiting) return;
    _waiting->header = header;
    if (header.isSecondField && _last) _waiting->time = _last->time;
    add(*std::exchange(_waiting, std::nullopt));
}

/// After a gap in time, the numbers of the pictures tell whether it is a pause. The counters of
/// packets may go on by chance.
bool PictureWatch::isOutOfPlace(const Picture& picture) const {
    const PictureHeader& header = picture.header;
    if (header.followsLoneField) return true;
    if (!header.place || !_referencePlace || header.beginsGroup) return false;
    if (_codec != VideoCodec::MPEG2) {
        return ((*header.place - *_referencePlace) & _headers.largestFrameNum()) > 1;
    }
    if (header.isReference && !_hasBidirectional) {
        // Where some are missing, the numbers go on as far as the time. They always do so by more
        // than one where B pictures have been taken out of the stream.
        const int places = stepBetween(*_referencePlace, *header.place);
        const std::int64_t time = distanceBetween(_last->decoded, picture.decoded);
        return places > _referenceStep && _pictures.admits(time / places);
    }
    // Where a group was cut from those before it, what leans on them may have been left out.
    const bool isCut = header.isReference && _shownPlace < 0 && *_referencePlace > 0;
    if (!_shownPlace || isCut) return false;
    const int shown = header.isReference ? *_referencePlace : *header.place;
    return stepBetween(*_shownPlace, shown) != 1;
}

/// A reference lets the one before it be shown.
void PictureWatch::notePlace(const PictureHeader& header) {
    if (!header.isReference) {
        _hasBidirectional = true;
        _shownPlace = header.place;
    } else if (header.beginsGroup) {
        _shownPlace = -1;
        _referencePlace = header.place;
    } else if (header.place != _referencePlace) {  // or it is a second field
        if (header.place && _referencePlace) {
            _referenceStep = stepBetween(*_referencePlace, *header.place);
        }
        _shownPlace = std::exchange(_referencePlace, header.place);
    }
}

/// Of a picture without a time, only the place among the others counts.
void PictureWatch::addUntimed(const PictureHeader& header) {
    _hasBegun |= header.beginsGroup;
    notePlace(header);
}

void PictureWatch::add(const Picture& picture) {
    const bool isReference = picture.header.isReference;
    const std::int64_t step = _last ? distanceBetween(_last->decoded, picture.decoded) : 0;
    const std::int64_t sinceReference =
        distanceBetween(_lastReference.value_or(picture.time), picture.time);
    const bool isComplete = step >= 0 && _pictures.admits(step);
    if (!isComplete && isOutOfPlace(picture)) {
        _hasLost = true;
        noteDamage(_last->time);
    }
    if (_last && picture.header.followsLoneField) noteDamage(_last->time);
    if (_hasLost && _last) {
        const bool hasReferences =
            isReference ? _references.admits(sinceReference) : sinceReference <= 0;
        // An MPEG-2 decoder would lean on the wrong pictures; others would show them out of order.
        const bool isLost = _codec == VideoCodec::MPEG2 ? !hasReferences : isShownLast(picture);
        _followsGap = !isComplete && isLost;
        if (!isComplete || _last->header.isReference) awaitWhole(picture.offset);
    } else if (_last) {
        _pictures.add(step);
        if (isReference) _references.add(sinceReference);
    }
    // The first pictures of a gradual refresh are incomplete.
    const bool isRefresh = _codec != VideoCodec::MPEG2 && !picture.header.beginsGroup;
    if (!std::exchange(_hasBegun, true) && isRefresh) awaitWhole(picture.offset);

    if (picture.time < _whole.time) noteDamage(picture.time);
    if (isReference) _lastReference = picture.time;
    notePlace(picture.header);
    _last = picture;
    if (!picture.header.isSecondField) _recent.push_back(picture);
    if (_recent.size() > kReorderedPackets) _recent.pop_front();
    _hasLost = false;
}

bool PictureWatch::isShownLast(const Picture& picture) const {
    return std::ranges::all_of(_recent, [&](const Picture& earlier) {
        return distanceBetween(earlier.time, picture.time) > 0;
    });
}

/// All pictures are damaged up to the next recovery from the offset on.
void PictureWatch::awaitWhole(std::uint64_t offset) {
    if (!_findWhole || (_whole.time > 0 && offset <= _whole.offset)) return;
    _whole = nextWhole(offset);
}

auto PictureWatch::nextWhole(std::uint64_t offset) const -> Recovery {
    constexpr std::uint64_t kNever = std::numeric_limits<std::uint64_t>::max();
    return _findWhole(offset).value_or(Recovery{kNever, kNever, kNever});
}

void PictureWatch::noteDamage(std::uint64_t time) {
    if (_findWhole) _damaged.insert(time);  // or nobody will ask
}

/// What only the decoder has noticed harms those that lean on the picture, too. It shows up late,
/// when damage behind it may be known already.
void PictureWatch::noteError(std::uint64_t time) {
    auto picture = std::ranges::find(_recent, time, &Picture::time);
    if (!_findWhole || picture == _recent.end() || !picture->header.isReference) return;
    const bool endsThere = _whole.offset <= picture->offset && picture->offset < _whole.end;
    if (endsThere) return;
    const Recovery whole = nextWhole(picture->offset + 1);
    if (whole.offset > _whole.offset) _whole = whole;
    while (++picture != _recent.end()) {
        if (picture->time < whole.time) noteDamage(picture->time);
    }
}

void PictureWatch::cross(VideoDecoder& decoder) {
    if (_codec != VideoCodec::MPEG2) return;
    restartVideo(decoder);
    _lastReference.reset();
    _referencePlace.reset();
    _shownPlace.reset();
    add(*std::exchange(_last, std::nullopt));  // as the first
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
