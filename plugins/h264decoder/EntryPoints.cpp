/*
 * Works out, picture by picture, from which offset decoding must begin for it to come out right.
 * An IDR picture settles at once. A recovery point waits in `_recovery` until its refresh is over,
 * and settles when a picture that is shown after that one arrives.
 */
#include "plugins/h264decoder/EntryPoints.h"

#include <utility>

namespace quarnel::plugins {

std::optional<std::uint64_t> EntryPoints::next(const Picture& picture,
                                               const avc::SlicedPicture& slice,
                                               const avc::OrderRules& rules) {
    if (slice.isIDR) {
        _recovery.reset();
        return _settled = picture.offset;
    }

    // Pictures that are shown before the recovery ends come before those that are shown after it.
    const bool isBehind =
        _recovery && _recovery->rightFromRank && picture.displayRank > *_recovery->rightFromRank;
    const bool isPoint = picture.recoveryFrames.has_value();
    const bool isFollowed =
        isPoint && _recovery && _recovery->refresh.isOverAt(slice, isPoint, rules);
    if (isBehind || isFollowed) _settled = std::exchange(_recovery, std::nullopt)->offset;

    // While a recovery is running, only a point that needs no frames displaces it.
    if (isPoint && (!_recovery || picture.recoveryFrames == 0u)) {
        _recovery = {picture.offset, avc::GradualRefresh(*picture.recoveryFrames)};
    }
    if (!_recovery || _recovery->rightFromRank) return _settled;
    if (!_recovery->refresh.isOverAt(slice, false, rules)) return _settled;
    _recovery->rightFromRank = picture.displayRank;
    return _recovery->offset;
}

}  // namespace quarnel::plugins
