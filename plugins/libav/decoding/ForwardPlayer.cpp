#include "plugins/libav/decoding/ForwardPlayer.h"

namespace quarnel::plugins {
namespace {

/// More than a decoder can hold back in its picture buffer and its threads together.
constexpr std::size_t kMostPicturesHeld = 64;
constexpr std::size_t kMostTimestamps = 1 << 16;

}  // namespace

ForwardPlayer::ForwardPlayer(std::unique_ptr<StreamSyntax> syntax, const DecoderOptions& options)
    : _syntax(std::move(syntax)), _options(options) {}

void ForwardPlayer::setTimestamp(std::uint64_t timestamp, std::uint64_t offset) {
    if (_timestamps.size() == kMostTimestamps) _timestamps.erase(_timestamps.begin());
    _timestamps[offset] = timestamp;
}

void ForwardPlayer::append(ByteSpan chunk) {
    _splitter.append(chunk);
}

std::optional<DecodedPicture> ForwardPlayer::next() {
    _seenOffset = _splitter.endOffset();
    while (_ready.empty()) {
        if (!advance()) return std::nullopt;
    }
    DecodedPicture picture = std::move(_ready.front());
    _ready.pop_front();
    return picture;
}

/// Does the next piece of work; false when there is none.
bool ForwardPlayer::advance() {
    if (!_coded.empty()) {
        decode(_coded.front());
        _coded.pop_front();
    } else if (const auto unit = _splitter.next(_flushing)) {
        _syntax->push(*unit, _coded);
    } else if (_flushing) {
        _syntax->finish(_coded);
        if (_coded.empty()) {
            releaseHeldPictures();
            _flushing = false;
        }
    } else {
        return false;
    }
    return true;
}

bool ForwardPlayer::openDecoder() {
    _reorder = _options.reorder;
    _decoder = _syntax->makeDecoder(_reorder);
    if (!_decoder) return false;
    _decoder->thread_count = _options.multipleThreads ? 0 : 1;
    _decoder->thread_type = _reorder ? FF_THREAD_FRAME | FF_THREAD_SLICE : FF_THREAD_SLICE;
    _decoder->skip_frame = _options.skipPictures;
    _decoder->skip_loop_filter = _options.skipLoopFilter;
    _decoder->flags |= AV_CODEC_FLAG_UNALIGNED;  // or cropping on the left would be rounded
    _decoder->max_pixels = 2 * kLargestPictureSide * kLargestPictureSide;  // with room for padding
    if (!open(*_decoder)) _decoder.reset();
    return _decoder != nullptr;
}

std::optional<std::uint64_t> ForwardPlayer::takeTimestamp(std::uint64_t offset) {
    const auto later = _timestamps.upper_bound(offset);
    if (later == _timestamps.begin()) return std::nullopt;
    const std::uint64_t timestamp = std::prev(later)->second;
    _timestamps.erase(_timestamps.begin(), later);
    return timestamp;
}

void ForwardPlayer::decode(const CodedPicture& coded) {
    if (!_decoder && !openDecoder()) return;
    if (_awaited.size() == kMostPicturesHeld) giveUp(_awaited.begin());
    // A decoder that was made to release its pictures would take the new order counts for late.
    if (coded.startsAfresh && _awaited.empty()) avcodec_flush_buffers(_decoder.get());

    const Packet packet = makePacket(coded.bytes);
    packet->pts = _nextNumber++;
    _awaited[packet->pts] = {{.info = coded.info, .timestamp = takeTimestamp(coded.offset)},
                             coded.displayRank};
    send(packet.get());
    if (!_reorder && !_syntax->releasePacket().empty()) releaseHeldPictures();
}

/// Errors are not looked at: damage shows as a concealed or a missing picture.
void ForwardPlayer::send(const AVPacket* packet) {
    avcodec_send_packet(_decoder.get(), packet);
    for (std::size_t attempt = 0; attempt < kMostPicturesHeld; ++attempt) {
        Frame frame = makeFrame();
        const int status = avcodec_receive_frame(_decoder.get(), frame.get());
        if (status == AVERROR(EAGAIN) || status == AVERROR_EOF) return;
        if (status == 0) accept(std::move(frame));
    }
}

void ForwardPlayer::accept(std::shared_ptr<const AVFrame> frame) {
    const auto arrived = _awaited.find(frame->pts);
    if (arrived == _awaited.end()) return;
    if (!_lastFrame) _lastFrame = frame;

    // What is decoded earlier and shown earlier, but has not come out, never will.
    for (auto earlier = _awaited.begin(); earlier != arrived;) {
        const bool lost = earlier->second.displayRank < arrived->second.displayRank;
        earlier = lost ? giveUp(earlier) : std::next(earlier);
    }

    DecodedPicture& picture = arrived->second.picture;
    picture.hasErrors = frame->decode_error_flags != 0 || (frame->flags & AV_FRAME_FLAG_CORRUPT);
    picture.frame = _lastFrame = std::move(frame);
    _ready.push_back(std::move(picture));
    _awaited.erase(arrived);
}

void ForwardPlayer::releaseHeldPictures() {
    if (!_decoder) return;
    if (const ByteSpan release = _syntax->releasePacket(); release.empty()) {
        send(nullptr);
        avcodec_flush_buffers(_decoder.get());
    } else {
        const Packet packet = makePacket(release);
        for (std::size_t sent = 0; sent < kMostPicturesHeld && !_awaited.empty(); ++sent) {
            send(packet.get());
        }
    }
    while (!_awaited.empty()) giveUp(_awaited.begin());
}

/// Repeats the last picture in place of a lost one, so that callers can count on their numbering.
ForwardPlayer::AwaitedPictures::iterator ForwardPlayer::giveUp(AwaitedPictures::iterator lost) {
    auto& [picture, displayRank] = lost->second;
    const bool skippedOnPurpose = _decoder->skip_frame > AVDISCARD_DEFAULT;
    if (displayRank && _lastFrame && !skippedOnPurpose) {
        picture.frame = _lastFrame;
        picture.hasErrors = true;
        _ready.push_back(std::move(picture));
    }
    return _awaited.erase(lost);
}

}  // namespace quarnel::plugins
