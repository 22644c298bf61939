#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "core/src/codecs/mpeg2/video/FramePresenter.h"
#include "core/src/codecs/mpeg2/video/ReverseGroups.h"
#include "core/src/codecs/mpeg2/video/stream/StreamParser.h"

// What stands between the parser and the caller in each direction. The members that allocate throw
// `std::bad_alloc`.
namespace quarnel::codecs::mpeg2 {

/// Counts the frames that are passed over.
struct FrameSkipping {
    unsigned toSkip = 0;
    unsigned counter = 0;  ///< Since the frame delivered last.
    unsigned reported = 0;

    /// Counts one frame, and tells whether to pass over it.
    bool skipsNext() {
        reported = counter;
        const bool skips = counter < toSkip;
        counter = skips ? counter + 1 : 0;
        return skips;
    }
};

/// Runs the parser from one thing worth handing to the caller to the next.
class ForwardPlayback {
public:
    enum class Event { NeedData, UserData, Frame };

    explicit ForwardPlayback(StreamParser& parser) : _parser(parser) {}

    /// From here on, B pictures are dropped until another has been shown: they lack a reference.
    void reset() { _hasShownFrame = _isPausing = false; }
    /// While pausing, all whole frames come before `Event::NeedData`, and none of them again later.
    void setPausing(bool pausing) { _isPausing = pausing; }
    /// After `Event::Frame`, the parser's frame store is showing it.
    Event advance();

private:
    StreamParser& _parser;
    bool _hasShownFrame = false;
    bool _isPausing = false;
};

/// Decodes each group of pictures forwards, and hands its frames out last first. A group that is
/// too large to hold is decoded again for each stretch that fits.
class ReversePlayback {
public:
    struct Headers {
        Sequence sequence;
        std::optional<GOP> gop;
        Picture picture;
    };

    ReversePlayback(StreamParser& parser, FramePresenter& presenter)
        : _parser(parser), _presenter(presenter) {}

    void reset();
    bool read(ByteSpan chunk) { return _groups.prepend(chunk); }
    void dropInput();

    /// With `scan`, only the first frame of each group. See `VideoDecoder::reverseDecode`.
    bool decode(Image* image, unsigned* index, bool scan, FrameSkipping& skipping);
    /// Of the frame delivered last; null when there is none.
    const Headers* headers() const { return _delivered ? &*_delivered : nullptr; }

private:
    struct KeptFrame {
        Headers headers;
        unsigned index;
        std::unique_ptr<Image> image;  ///< Null when none was asked for.
    };

    bool decodeGroup(bool withImages, bool scan);
    std::size_t makeRoom(std::size_t& heldBytes);
    bool keep(const Frame& frame, bool withImage);
    bool deliver(const KeptFrame& frame, Image* image, unsigned* index);

    StreamParser& _parser;
    FramePresenter& _presenter;
    ReverseGroups _groups;
    /// The unit of the earliest frame that has been decoded.
    std::optional<std::uint64_t> _earliestUnit;
    std::deque<KeptFrame> _frames;  ///< In display order.
    std::size_t _unplayed = 0;      ///< The frames of the group that come before those.
    std::vector<std::unique_ptr<Image>> _spareImages;
    std::optional<Headers> _delivered;
};

}  // namespace quarnel::codecs::mpeg2
