#pragma once

#include <map>

#include "plugins/libav/decoding/PictureQueue.h"
#include "plugins/libav/decoding/ReferenceHistory.h"
#include "plugins/libav/decoding/UnitSplitter.h"

namespace quarnel::plugins {

struct DecoderOptions {
    bool multipleThreads = true;
    bool reorder = true;
    AVDiscard skipPictures = AVDISCARD_DEFAULT;
    AVDiscard skipLoopFilter = AVDISCARD_DEFAULT;
};

/// Decodes one stream from its start: bytes in, pictures out.
///
/// libavcodec gives up the pictures that it holds only by being drained, which costs it its
/// references. A stream that goes on after a flush has those decoded again, unseen, and with them
/// the rest of a picture that the flush has cut.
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
    bool advance();
    void decode(CodedPicture coded);
    void complete(CodedPicture coded);
    void replaceSpoiltDecoder(const CodedPicture& coded);
    bool isWhole(const CodedPicture& coded) const;
    void noticeNewSize(const CodedPicture& coded);
    void noticeReordering(const CodedPicture& coded);
    bool openDecoder();
    bool prepareDecoder();
    void passOver(const Unit& unit);
    std::optional<std::uint64_t> takeTimestamp(std::uint64_t offset);
    void send(const CodedPicture& coded, std::int64_t number);
    void sendPacket(ByteSpan bytes, std::int64_t number);
    void receiveFrames();
    void drain();

    std::unique_ptr<StreamSyntax> _syntax;
    const DecoderOptions& _wantedOptions;
    DecoderOptions _options;  ///< As they were at the first picture.
    bool _flushing = false;
    /// From before the last unit, which a flush may have cut.
    std::unique_ptr<StreamSyntax> _syntaxBeforeFlush;
    std::optional<std::uint64_t> _latestOffset;  ///< Of the latest picture.
    std::size_t _latestLength = 0;

    CodecContext _decoder;
    bool _decoderReorders = true;
    bool _usesFrameThreads = true;
    bool _isSpoilt = false;  ///< It may have met damage.
    /// Of the first picture that the decoder has had since it was opened or drained.
    std::optional<std::uint64_t> _firstOffset;
    unsigned int _picturesSinceDrain = 0;
    std::optional<std::int64_t> _lastRank;
    Size _size;  ///< Of the last picture.

    UnitSplitter _splitter;
    std::uint64_t _seenOffset = 0;
    std::map<std::uint64_t, std::uint64_t> _timestamps;  ///< By stream offset.

    StreamSyntax::Pictures _coded;
    ReferenceHistory _history;
    std::optional<PictureQueue> _pictures;  ///< From the first picture on.
};

}  // namespace quarnel::plugins
