#pragma once

#include <memory>

#include "quarnel/codecs/VideoTranscoder.h"

namespace quarnel::codecs::mpeg2 {

/// Encodes the video of a transport stream anew, and passes its other PES packets on. Every stream
/// keeps its PID. The output holds nothing else: tables and clock references are the caller's.
/// The input must have only one video stream, and keep to its codec.
class QUARNEL_API TransportStreamTranscoder {
public:
    enum TranscodeStatusEnum {
        SUCCESS = 0,
        NOT_INITIALIZED = 1,
        DECODER_ERROR = 2,
        VIDEO_TRANSCODER_ERROR = 3,
        ENCODER_ERROR = 4,
    };

    /// The video transcoder is borrowed.
    explicit TransportStreamTranscoder(VideoTranscoder* videoTranscoder);
    virtual ~TransportStreamTranscoder();

    VideoTranscoder* getVideoTranscoder() const { return _videoTranscoder; }

    bool initialize();
    bool isInitialized() const { return _state != nullptr; }

    /// Each takes a chunk, cut anywhere, and appends to `out`.
    TranscodeStatusEnum transcode(Buffer& out, const unsigned char* data, unsigned int length);
    TranscodeStatusEnum transcode(Buffer& out, Buffer& data, unsigned int length);
    /// Appends the frames that the codecs still hold. Only `reset` may follow.
    TranscodeStatusEnum finish(Buffer& out);

    /// Starts a new stream, in the video transcoder too.
    void reset();

    /// An estimate for the output. False until five pictures have passed.
    bool getByteRate(unsigned int& bytesPerSecond) const;

private:
    class State;

    VideoTranscoder* _videoTranscoder;
    std::unique_ptr<State> _state;
};

}  // namespace quarnel::codecs::mpeg2
