#include "plugins/libav/decoding/ForwardPlayer.h"

#include <algorithm>
#include <utility>

namespace quarnel::plugins {
namespace {

/// Bounds the attempts to get frames out of a decoder that keeps failing.
constexpr int kMostAttempts = 256;
constexpr std::size_t kMostTimestamps = 1 << 16;

bool openWithinLimits(AVCodecContext& decoder) {
    decoder.flags |= AV_CODEC_FLAG_UNALIGNED;  // or cropping on the left would be rounded
    decoder.max_pixels = 2 * kLargestPictureSide * kLargestPictureSide;  // with room for padding
    return open(decoder);
}

}  // namespace

ForwardPlayer::ForwardPlayer(std::unique_ptr<StreamSyntax> syntax, const DecoderOptions& options)
    : _syntax(std::move(syntax)), _wantedOptions(options) {}

void ForwardPlayer::setTimestamp(std::uint64_t timestamp, std::uint64_t offset) {
    if (_timestamps.size() == kMostTimestamps) _timestamps.erase(_timestamps.begin());
    _timestamps[offset] = timestamp;
}

void ForwardPlayer::append(ByteSpan chunk) {
    if (_syntaxBeforeFlush) _syntax = std::move(_syntaxBeforeFlush);
    _splitter.append(chunk);
}

std::optional<DecodedPicture> ForwardPlayer::next() {
    _seenOffset = _splitter.endOffset();
    do {
        if (auto picture = _pictures ? _pictures->take() : std::nullopt) return picture;
    } while (advance());
    return std::nullopt;
}

/// Does the next piece of work; false when there is none.
bool ForwardPlayer::advance() {
    if (!_coded.empty()) {
        decode(std::move(_coded.front()));
        _coded.pop_front();
    } else if (const auto unit = _splitter.next(false)) {
        _syntax->push(*unit, _coded);
        passOver(*unit);
    } else if (!_flushing) {
        return false;
    } else if (const auto lastUnit = _splitter.next(true)) {
        _syntaxBeforeFlush = _syntax->copy();
        _syntax->push(*lastUnit, _coded);
    } else {
        _syntax->finish(_coded);
        if (_coded.empty()) {
            drain();
            _flushing = false;
        }
    }
    return true;
}

/// A picture from before the first headers is dropped, and its timestamp with it.
void ForwardPlayer::passOver(const Unit& unit) {
    if (_syntax->latestInfo()) return;
    const UnitRole role = _syntax->roleOf(unit.payload());
    const bool isPicture = role == UnitRole::DependentPicture || role == UnitRole::OpenKeyPicture ||
                           role == UnitRole::ClosedKeyPicture;
    if (isPicture) takeTimestamp(unit.offset);
}

void ForwardPlayer::decode(CodedPicture coded) {
    if (coded.offset <= _latestOffset) return complete(std::move(coded));
    _latestOffset = coded.offset;
    _latestLength = coded.bytes.size();
    if (!_pictures) {
        _options = _wantedOptions;
        _decoderReorders = _usesFrameThreads = _options.reorder;
        _pictures.emplace(
            PictureQueue::Rules{.displayOrder = _options.reorder,
                                .skipsPictures = _options.skipPictures > AVDISCARD_DEFAULT});
    }
    replaceSpoiltDecoder(coded);
    noticeNewSize(coded);
    noticeReordering(coded);
    _history.trimFor(coded);
    if (!prepareDecoder()) return;

    const bool lacksReferences = coded.dependence.lacksReferences ||
                                 coded.dependence.earliest < _firstOffset.value_or(coded.offset);
    const DecodedPicture picture{.info = coded.info,
                                 .timestamp = takeTimestamp(coded.beginning),
                                 .hasErrors = lacksReferences};
    send(coded, _pictures->expect(picture, coded.displayRank, coded.stretch));
    ++_picturesSinceDrain;
    _history.add(std::move(coded));
}

/// Takes a picture again that was given out at a flush.
void ForwardPlayer::complete(CodedPicture coded) {
    if (coded.offset < *_latestOffset) return;
    constexpr std::size_t kZeroByte = 1;  // which may come before the next start code
    const std::size_t length = coded.bytes.size();
    if (length <= std::exchange(_latestLength, length) + kZeroByte) return;
    _history.replace(std::move(coded));
    _decoder.reset();  // it has met the cut one
}

/// libavcodec keeps coefficients of a damaged slice, and adds them to the next picture that the
/// same thread decodes, even to one that leans on no other. Where that is damaged as well, the
/// pictures before it conceal what it lacks.
void ForwardPlayer::replaceSpoiltDecoder(const CodedPicture& coded) {
    const bool leansOnNone = coded.dependence.earliestForLater == coded.offset;
    if (leansOnNone && _isSpoilt && isWhole(coded)) {
        drain();
        _firstOffset.reset();
    }
}

bool ForwardPlayer::isWhole(const CodedPicture& coded) const {
    const CodecContext decoder = _syntax->makeDecoder(false);
    if (!decoder) return false;
    decoder->thread_count = 1;
    if (!openWithinLimits(*decoder)) return false;
    Bytes bytes = *coded.dependence.parameterSets;
    plugins::append(bytes, coded.bytes);
    const Packet packet = makePacket(bytes);
    avcodec_send_packet(decoder.get(), packet.get());
    avcodec_send_packet(decoder.get(), nullptr);
    const Frame frame = makeFrame();
    return avcodec_receive_frame(decoder.get(), frame.get()) == 0 && frame->decode_error_flags == 0;
}

/// The MPEG-4 decoder forgets the picture that it holds back when the next has another size.
void ForwardPlayer::noticeNewSize(const CodedPicture& coded) {
    const bool isNew = std::exchange(_size, coded.info->size) != coded.info->size;
    if (isNew) drain();
}

/// A decoder that holds nothing back drops a picture that is due before one that it has given.
void ForwardPlayer::noticeReordering(const CodedPicture& coded) {
    const bool goesBack = coded.displayRank < std::exchange(_lastRank, coded.displayRank);
    if (_decoderReorders || !goesBack) return;
    drain();
    _decoder.reset();
    _decoderReorders = true;
}

bool ForwardPlayer::prepareDecoder() {
    if (!_firstOffset && _isSpoilt) _decoder.reset();
    if (!_decoder) {
        _firstOffset.reset();
        _isSpoilt = false;
        if (!openDecoder()) return false;
    }
    if (_firstOffset) return true;
    for (const CodedPicture& reference : _history.pictures()) send(reference, AV_NOPTS_VALUE);
    return true;
}

bool ForwardPlayer::openDecoder() {
    _decoder = _syntax->makeDecoder(_decoderReorders);
    if (!_decoder) return false;
    _decoder->thread_count = _options.multipleThreads ? 0 : 1;
    _decoder->thread_type = _usesFrameThreads ? FF_THREAD_FRAME | FF_THREAD_SLICE : FF_THREAD_SLICE;
    _decoder->skip_frame = _options.skipPictures;
    _decoder->skip_loop_filter = _options.skipLoopFilter;
    if (!openWithinLimits(*_decoder)) _decoder.reset();
    return _decoder != nullptr;
}

std::optional<std::uint64_t> ForwardPlayer::takeTimestamp(std::uint64_t offset) {
    const auto later = _timestamps.upper_bound(offset);
    if (later == _timestamps.begin()) return std::nullopt;
    const std::uint64_t timestamp = std::prev(later)->second;
    _timestamps.erase(_timestamps.begin(), later);
    return timestamp;
}

void ForwardPlayer::send(const CodedPicture& coded, std::int64_t number) {
    _isSpoilt |= coded.dependence.lacksReferences;
    const bool isFirst = !_firstOffset;
    if (isFirst) _firstOffset = coded.offset;
    if (!isFirst) return sendPacket(coded.bytes, number);

    Bytes withSets = *coded.dependence.parameterSets;
    plugins::append(withSets, coded.bytes);
    // The concealed picture of a first attempt stands in for the references of the second.
    if (coded.dependence.hidesMissingReferences) sendPacket(withSets, AV_NOPTS_VALUE);
    sendPacket(withSets, number);
}

/// Errors are not looked at: damage shows as a concealed or a missing picture.
void ForwardPlayer::sendPacket(ByteSpan bytes, std::int64_t number) {
    const Packet packet = makePacket(bytes);
    packet->pts = number;
    avcodec_send_packet(_decoder.get(), packet.get());
    receiveFrames();
}

void ForwardPlayer::receiveFrames() {
    for (int attempt = 0; attempt < kMostAttempts; ++attempt) {
        Frame frame = makeFrame();
        const int status = avcodec_receive_frame(_decoder.get(), frame.get());
        if (status == AVERROR(EAGAIN) || status == AVERROR_EOF) return;
        if (status != 0) continue;
        _isSpoilt |= frame->decode_error_flags != 0;
        _pictures->accept(std::move(frame));
    }
}

void ForwardPlayer::drain() {
    if (!_decoder || !_pictures->isExpecting()) return;
    avcodec_send_packet(_decoder.get(), nullptr);
    receiveFrames();
    _pictures->giveUpAll();
    avcodec_flush_buffers(_decoder.get());
    _firstOffset.reset();

    // Frame threads always hold pictures back. For a caller who flushes after each picture they
    // gain nothing, and would have the references decoded again every time.
    const bool isFlushedEagerly = std::exchange(_picturesSinceDrain, 0) == 1;
    if (isFlushedEagerly && _usesFrameThreads && !_history.pictures().empty()) {
        _usesFrameThreads = false;
        _decoder.reset();
    }
}

}  // namespace quarnel::plugins
