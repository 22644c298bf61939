#include "core/src/codecs/mpeg2/video/stream/FrameStore.h"

#include <utility>

namespace quarnel::codecs::mpeg2 {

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
    clearCurrent();
}

bool FrameStore::startFrame(const Sequence& sequence, const Picture& picture) {
    clearCurrent();
    const Raster raster = Raster::ofFrames(sequence);
    if (raster != _raster && !allocate(raster)) return false;

    if (_targetIsReference) _target = std::exchange(_older, std::exchange(_newest, _target));
    _targetIsReference = picture.getCodingType() != Picture::CODING_B;
    _target->picture = picture;
    _target->timestamp.reset();
    _target->userData.clear();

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
    if (std::exchange(_holdsReference, false)) _showing = _targetIsReference ? _target : _newest;
}

bool FrameStore::allocate(const Raster& raster) {
    reset();
    for (Frame& frame : _frames) {
        ZeroedMemory& memory = _memory[frame.index];
        memory = ZeroedMemory(raster.lumaSize() + 2 * raster.chromaSize());
        if (!memory.data()) return false;
        std::uint8_t* chroma = memory.data() + raster.lumaSize();
        frame.planes = {memory.data(), chroma, chroma + raster.chromaSize()};
    }
    _raster = raster;
    return true;
}

}  // namespace quarnel::codecs::mpeg2
