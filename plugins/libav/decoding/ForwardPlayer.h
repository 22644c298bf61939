#pragma once

#include <map>

#include "plugins/libav/decoding/UnitSplitter.h"

namespace quarnel::plugins {

struct DecoderOptions {
    bool multipleThreads = true;
    bool reorder = true;
    AVDiscard skipPictures = AVDISCARD_DEFAULT;
    AVDiscard skipLoopFilter = AVDISCARD_DEFAULT;
};

struct DecodedPicture {
    std::shared_ptr<const AVFrame> frame;
    std::shared_ptr<const PictureInfo> info;
    std::optional<std::uint64_t> timestamp;
    bool hasErrors = false;
};

/// Decodes one stream from its start: bytes in, pictures out.
class ForwardPlayer {
public:
    /// `options` is borrowed, and read when the first picture is decoded.
    ForwardPlayer(std::unique_ptr<StreamSyntax> syntax, const DecoderOptions& options);

    /// For the first picture that begins in the bytes that `next` has not looked at yet.
    void setTimestamp(std::uint64_t timestamp) { setTimestamp(timestamp, _seenOffset); }
    /// For the first picture that begins at or after the stream offset.
    void setTimestamp(std::uint64_t timestamp, std::uint64_t offset);
    void append(ByteSpan chunk);
    /// Lets `next` give out all that is held back. The stream may go on afterwards.
    void flush() { _flushing = true; }
    /// Empty when more input is needed.
    std::optional<DecodedPicture> next();

    const StreamSyntax& syntax() const { return *_syntax; }

private:
    /// A picture that the decoder was given and has not given back.
    struct Awaited {
        DecodedPicture picture;
        std::optional<std::int64_t> displayRank;
    };
    using AwaitedPictures = std::map<std::int64_t, Awaited>;  ///< By number in decoding order.

    bool advance();
    bool openDecoder();
    std::optional<std::uint64_t> takeTimestamp(std::uint64_t offset);
    void decode(const CodedPicture& coded);
    void send(const AVPacket* packet);
    void accept(std::shared_ptr<const AVFrame> frame);
    void releaseHeldPictures();
    AwaitedPictures::iterator giveUp(AwaitedPictures::iterator lost);

    std::unique_ptr<StreamSyntax> _syntax;
    const DecoderOptions& _options;
    CodecContext _decoder;
    bool _reorder = true;
    bool _flushing = false;

    UnitSplitter _splitter;
    std::uint64_t _seenOffset = 0;
    std::map<std::uint64_t, std::uint64_t> _timestamps;  ///< By stream offset.

    StreamSyntax::Pictures _coded;
    AwaitedPictures _awaited;
    std::int64_t _nextNumber = 0;
    std::deque<DecodedPicture> _ready;
    std::shared_ptr<const AVFrame> _lastFrame;
};

}  // namespace quarnel::plugins
