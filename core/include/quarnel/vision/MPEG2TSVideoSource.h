#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/vision/VideoSource.h"

namespace quarnel::codecs {
class VideoDecoder;
}

namespace quarnel::vision {

/// The frames of an MPEG-2 transport stream file: those of the last video stream of the first
/// program that has one. Where a recording of another codec was joined on, they end in an
/// `UNSUPPORTED_STREAM`. For one thread at a time.
///
/// Timestamps are the stream's own, at 90 kHz, but go on counting where its 33-bit clock wraps or,
/// as in joined recordings, goes back or more than an hour ahead. Frames without one are spread
/// between their neighbours that have one, evenly unless the stream tells more, and before the
/// first of those as behind it. For them the decoder's `getImageTimestamp` is false.
///
/// Seconds count from the first frame that can be decoded, and the duration is when the last one is
/// shown.
///
/// The colour space of `image` chooses the output as the decoder describes, and the image owns its
/// pixels afterwards. One that wraps memory is filled there and goes on wrapping it: if the frame
/// has another format or size, that is an `INVALID_ARGUMENT`, and the frame waits for the next
/// call.
class QUARNEL_API MPEG2TSVideoSource : public VideoSource {
public:
    /// The values are stream types of ISO/IEC 13818-1.
    enum VideoTypeEnum : unsigned int { MPEG2 = 2, H264 = 27 };

    /// `sliced` says that the name is that of a `SlicedFile`. Nothing is opened yet.
    MPEG2TSVideoSource(const std::string& fileName, bool sliced);
    MPEG2TSVideoSource(const MPEG2TSVideoSource&) = delete;
    MPEG2TSVideoSource& operator=(const MPEG2TSVideoSource&) = delete;
    ~MPEG2TSVideoSource() override;

    /// Call before `initialize`. The decoder is borrowed, replaces an earlier one for its type, and
    /// must not be used elsewhere meanwhile.
    void addDecoder(codecs::VideoDecoder& decoder, VideoTypeEnum type);

    /// A file that is no MPEG stream with timed video gives `ERROR_OCCURRED`.
    StatusEnum initialize() override;
    /// The decoders stay, and so do the access points that seeks have found.
    void reset() override;
    bool isInitialized() const override;

    /// Byte offsets. Frames come from the first access point at or after `start`, up to the last
    /// picture that begins before `end`.
    StatusEnum setBounds(std::uint64_t start, std::uint64_t end) override;
    /// Exactly the frames from `start` to `end`, both included.
    StatusEnum setBounds(double start, double end) override;

    double getDurationSeconds() const override;
    unsigned int getTimestampTicksPerSecond() const override;
    /// 0 before `initialize`, and for H.264 that states no fixed frame rate.
    unsigned int getTimestampTicksPerFrame() const override;

    /// A negative `skip` passes over all frames.
    StatusEnum getNextImage(Image& image, std::uint64_t& timestamp, int skip) override;
    /// Decodes on to a target up to five seconds ahead or in the current group; otherwise seeks.
    StatusEnum getImageAtTimestamp(Image& image, std::uint64_t& timestamp,
                                   std::uint64_t target) override;
    StatusEnum getImageAtTime(Image& image, std::uint64_t& timestamp, double seconds) override;

    /// Whether packets are missing from the frame that was given last, or from one that it may lean
    /// on, as where reading begins amidst an H.264 refresh. Such a frame is a `SUCCESS`, since most
    /// of it may be right. The packets' counters miss a loss of a multiple of 16; what the decoder
    /// notices makes up for it.
    bool frameHasErrors() const;

private:
    struct State;
    std::unique_ptr<State> _state;
};

}  // namespace quarnel::vision
