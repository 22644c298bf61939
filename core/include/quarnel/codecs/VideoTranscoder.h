#pragma once

#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/codecs/VideoEncoder.h"
#include "quarnel/image/Image.h"

namespace quarnel::codecs {

/// Joins a decoder and an encoder, both borrowed and initialised, into a converter of elementary
/// streams. Either `transcode` chunks and `finish`; or, to carry timestamps along, `read` a chunk
/// and `write` until more data is needed, and at the end `flush` and `write` the rest.
class QUARNEL_API VideoTranscoder {
public:
    enum TranscodeStatusEnum {
        SUCCESS = 0,
        NO_DECODER = 1,
        NO_ENCODER = 2,
        DECODER_ERROR = 3,
        ENCODER_ERROR = 4,
        NEED_MORE_DATA = 5,  ///< From `write` only.
    };

    /// Frames are brought to `size` by taking the nearest pixel; 0 x 0 leaves them as they are,
    /// and what the encoder makes of one whose size has changed in midstream is its own affair.
    VideoTranscoder(VideoDecoder* decoder, VideoEncoder* encoder, const Size& size = Size(0, 0))
        : _decoder(decoder), _encoder(encoder), _size(size) {}

    VideoDecoder* getVideoDecoder() const { return _decoder; }
    VideoEncoder* getVideoEncoder() const { return _encoder; }

    /// Each appends what the encoder has ready, which may be nothing.
    TranscodeStatusEnum transcode(Buffer& out, const unsigned char* data, unsigned int length);
    TranscodeStatusEnum transcode(Buffer& out, Buffer& data, unsigned int length);
    /// Appends the frames that the codecs still hold. Only `reset` may follow.
    TranscodeStatusEnum finish(Buffer& out);

    TranscodeStatusEnum read(const unsigned char* data, unsigned int length,
                             std::uint64_t timestamp, bool hasTimestamp);
    TranscodeStatusEnum read(Buffer& data, unsigned int length, std::uint64_t timestamp,
                             bool hasTimestamp);
    /// Marks the end of the input.
    TranscodeStatusEnum flush();
    /// Appends one encoded picture.
    TranscodeStatusEnum write(Buffer& out, std::uint64_t& timestamp, bool& hasTimestamp);

    /// Restarts both codecs. The decoder keeps its frames to skip.
    void reset();

private:
    enum class Stage { Running, InputEnded, DecoderFlushed, EncoderFinished };

    TranscodeStatusEnum checkCodecs() const;
    TranscodeStatusEnum stamp(std::uint64_t timestamp, bool hasTimestamp);
    TranscodeStatusEnum transcode(Buffer& out);
    TranscodeStatusEnum feedEncoder(bool withTimestamp);
    TranscodeStatusEnum passOnEnd();
    bool resizeImage();

    VideoDecoder* _decoder;
    VideoEncoder* _encoder;
    Size _size;
    Image _decoded;
    Image _resized;
    Stage _stage = Stage::Running;
};

}  // namespace quarnel::codecs
