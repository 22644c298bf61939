/*
 * Hands out three frame buffers as pictures arrive in stream order, and picks the one to show next
 * in display order. `startFrame` rotates three pointers instead of copying samples: a finished
 * reference becomes the newest, and the oldest buffer is reused. A reference is held until the
 * next one starts or `endSequence` is called, while B pictures and low-delay references are shown
 * at once.
 */
#include "core/src/codecs/mpeg2/video/stream/FrameStore.h"

#include <utility>

namespace quarnel::codecs::mpeg2 {
namespace {

/// MPEG-1 knows only BT.601, and neither standard the full range.
yuv::Coding codingOf(const Sequence& sequence) {
    if (!sequence.isMPEG2()) return {};
    return yuv::Coding::of(sequence.getMatrixCoefficients(), false, sequence.getPictureWidth(),
                           sequence.getPictureHeight());
}

}  // namespace

FrameStore::FrameStore() {
    for (unsigned index = 0; index < kFrameCount; ++index) _frames[index].index = index;
    reset();
}

void FrameStore::reset() {
    _raster = {};
    _target = &_frames[0];
    _newest = &_frames[1];
    _older = &_frames[2];
    _targetIsReference = true;
    _holdsReference = false;
    _due.reset();
    clearCurrent();
}

bool FrameStore::startFrame(const Sequence& sequence, const Picture& picture) {
    clearCurrent();
    const Raster raster = Raster::ofFrames(sequence);
    if (raster != _raster && !allocate(raster)) return false;

    // With frames 0, 1 and 2 as target, newest and older, this makes them 2, 0 and 1. After a B
    // picture nothing moves, and its buffer is overwritten.
    if (_targetIsReference) _target = std::exchange(_older, std::exchange(_newest, _target));
    _targetIsReference = picture.getCodingType() != Picture::CODING_B;
    _target->coding = codingOf(sequence);
    _target->picture = picture;
    _target->timestamp.reset();
    _target->userData.clear();
    _target->wasShown = false;
    // It is shown before the one behind it, on which it leans.
    _target->hasErrors = !_targetIsReference && _newest->hasErrors;

    _decoding = _target;
    if (!_targetIsReference || sequence.getLowDelayFlag()) {
        _showing = _target;
        if (_targetIsReference) _holdsReference = false;
    } else if (std::exchange(_holdsReference, true)) {
        _showing = _newest;
    }
    return true;
}

void FrameStore::endSequence() {
    clearCurrent();
    if (std::exchange(_holdsReference, false)) _showing = last();
}

bool FrameStore::showEarly(const Frame* unfinished) {
    for (Frame* frame : {_showing, _holdsReference ? last() : nullptr}) {
        if (!frame || frame == unfinished || frame->wasShown) continue;
        // The frame set aside may be null, and `showDue` must restore that too, so `_due` is an
        // optional of a pointer.
        _due = std::exchange(_showing, frame);
        return true;
    }
    return false;
}

bool FrameStore::allocate(const Raster& raster) {
    // The raster stays empty until all buffers exist, so after a failure the next `startFrame`
    // tries again.
    reset();
    for (Frame& frame : _frames) {
        ZeroedMemory& memory = _memory[frame.index];
        memory = ZeroedMemory(raster.size());
        if (!memory.data()) return false;
        frame.planes = raster.planesAt(memory.data());
    }
    _raster = raster;
    return true;
}

}  // namespace quarnel::codecs::mpeg2
