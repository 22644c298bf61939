#include "plugins/h264decoder/EntryPoints.h"

#include <algorithm>
#include <utility>

namespace quarnel::plugins {

std::optional<std::uint64_t> EntryPoints::next(const Picture& picture, const Slice& slice,
                                               const codecs::h264::SequenceParameterSet& sps) {
    if (slice.isIDR) {
        _recovery.reset();
        return _settled = picture.offset;
    }

    // Pictures that are shown before the recovery ends come before those that are shown after it.
    if (_recovery && _recovery->rightFromRank && picture.displayRank > *_recovery->rightFromRank) {
        _settled = std::exchange(_recovery, std::nullopt)->offset;
    }
    if (picture.recoveryFrames && (!_recovery || picture.recoveryFrames == 0u)) {
        _recovery = {picture.offset, slice.getFrameNum(), *picture.recoveryFrames};
    }
    if (!_recovery || _recovery->rightFromRank) return _settled;

    const std::uint32_t largestFrameNum = (16u << sps.getLog2MaxFrameNumMinus4()) - 1;
    const std::uint32_t passed = (slice.getFrameNum() - _recovery->frameNum) & largestFrameNum;
    const bool counts = slice.isReference || _recovery->frames == 0;
    if (!counts || passed < std::min(_recovery->frames, largestFrameNum)) return _settled;
    _recovery->rightFromRank = picture.displayRank;
    return _recovery->offset;
}

}  // namespace quarnel::plugins
