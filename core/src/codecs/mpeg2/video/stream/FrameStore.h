#pragma once

#include <array>
#include <optional>
#include <utility>

#include "core/src/codecs/mpeg2/video/slices/Raster.h"
#include "core/src/codecs/mpeg2/video/stream/ZeroedMemory.h"
#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/yuv/StudioConverter.h"
#include "quarnel/codecs/mpeg2/video/Picture.h"

namespace quarnel::codecs::mpeg2 {

/// One frame buffer, with all that travels with its picture from stream order to display order.
struct Frame {
    unsigned index = 0;
    Planes planes{};
    yuv::Coding coding;
    Picture picture;  ///< Of the frame, or of its first field.
    std::optional<std::uint64_t> timestamp;
    Bytes userData;
    bool wasShown = false;
    bool hasErrors = false;
};

/// Three frames that take turns as the one being decoded and the two references.
class FrameStore {
public:
    static constexpr unsigned kFrameCount = 3;

    FrameStore();
    FrameStore(const FrameStore&) = delete;
    FrameStore& operator=(const FrameStore&) = delete;

    /// Starts afresh. The samples stay readable until the next `startFrame`.
    void reset();
    /// Drops the reference picture that waits to be shown.
    void forgetHeldFrame() { _holdsReference = false; }

    /// Chooses the frame to decode and the one to show after it. False when memory is short.
    bool startFrame(const Sequence& sequence, const Picture& picture);
    /// Has the last reference picture shown.
    void endSequence();
    /// Shows the first frame that is held back, other than `unfinished`, until `showDue`. False
    /// when there is none.
    bool showEarly(const Frame* unfinished);
    void showDue() {
        if (_due) _showing = *std::exchange(_due, std::nullopt);
    }
    /// No frame is being decoded or due.
    void clearCurrent() { _decoding = _showing = nullptr; }

    /// Null where there is none.
    Frame* decoding() const { return _decoding; }
    Frame* showing() const { return _showing; }

    const Frame& target() const { return *_target; }
    const Frame& forwardReference(Picture::CodingTypeEnum type) const {
        return type == Picture::CODING_B ? *_older : *_newest;
    }
    const Frame& backwardReference() const { return *_newest; }
    const Raster& raster() const { return _raster; }

private:
    bool allocate(const Raster& raster);
    /// The last reference picture, which is shown after all others.
    Frame* last() const { return _targetIsReference ? _target : _newest; }

    std::array<Frame, kFrameCount> _frames;
    std::array<ZeroedMemory, kFrameCount> _memory;
    Raster _raster;  ///< Empty while the frames are yet to be allocated.

    Frame* _target;
    Frame* _newest;
    Frame* _older;
    bool _targetIsReference;
    bool _holdsReference;
    Frame* _decoding;
    Frame* _showing;
    std::optional<Frame*> _due;  ///< To be shown later, while another is shown early.
};

}  // namespace quarnel::codecs::mpeg2
