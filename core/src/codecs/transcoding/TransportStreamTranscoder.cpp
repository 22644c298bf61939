/*
 * Rewrites a transport stream with its video transcoded: the demultiplexer yields PES packets,
 * those of video go through the VideoTranscoder and come back as pictures, and the others go
 * straight to the multiplexer. Before a video packet is read, the PictureWatch may have the
 * decoder emptied and prepared for a gap. A RateMeter counts payload and output on the way to
 * estimate a byte rate. All this lives in a State that `initialize` creates; before that,
 * `transcode` and `finish` give NOT_INITIALIZED.
 */
#include "quarnel/codecs/mpeg2/systems/TransportStreamTranscoder.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>

#include "core/src/codecs/mpeg2/systems/transport/PacketSupply.h"
#include "core/src/codecs/mpeg2/systems/transport/TransportState.h"
#include "core/src/codecs/pictures/Decoders.h"
#include "core/src/codecs/pictures/PictureWatch.h"
#include "core/src/codecs/stream/CodecGuard.h"
#include "core/src/codecs/stream/MediaTimes.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamEncoder.h"

namespace quarnel::codecs::mpeg2 {
namespace {

using Status = TransportStreamTranscoder::TranscodeStatusEnum;

/// Keeps every PES packet's length within 16 bits.
constexpr unsigned int kLongestPayload = 60000;

/// Estimates the byte rate of the output from the payload between its latest pictures.
class RateMeter {
public:
    // The bytes of a picture are stored when the next one begins, as its payload is complete by
    // then. A PTS that is already among the samples keeps its first count.
    void beginPicture(std::uint64_t pts) {
        if (_currentPTS == pts) return;
        if (_currentPTS) _samples.emplace(*_currentPTS, _currentBytes);
        // Where the clock wraps or starts anew, the samples before tell nothing of those after.
        if (_currentPTS) {
            const std::uint64_t step = std::max(pts, *_currentPTS) - std::min(pts, *_currentPTS);
            _shortestStep = std::min(_shortestStep, step);
            // Two seconds are 180000 ticks. At 3600 a picture, 16 steps are only 57600, so the two
            // seconds hold; at 90000 a picture the limit is 1440000. The first step is its own
            // shortest, so it clears nothing.
            if (step > std::max(kLongestStep, kMostReordered * _shortestStep)) _samples.clear();
        }
        _currentPTS = pts;
        _currentBytes = 0;
    }

    void addPayload(unsigned int bytes) {
        _currentBytes += bytes;
        _payloadTotal += bytes;
    }

    void addOutput(unsigned int bytes) {
        _outputTotal += bytes;
        // The first estimate needs 5 samples, later ones 17. When samples are cleared, the old
        // rate stays in place until enough have gathered again.
        if (bytes > 0 && _samples.size() >= (_rate ? kSamplesToUpdate : kSamplesToStart)) update();
    }

    std::optional<unsigned int> rate() const { return _rate; }

private:
    static constexpr std::size_t kSamplesToStart = 5;
    static constexpr std::size_t kSamplesToUpdate = 17;
    static constexpr std::size_t kSamplesKept = 32;
    /// From a picture to the next, unless the video is slow.
    static constexpr std::uint64_t kLongestStep = 2 * kTicksPerSecond;

    void update() {
        double sum = 0;
        // The map is in order of PTS, so reordered pictures still give positive steps, and as its
        // keys differ no step is 0. 20000 bytes with 3600 ticks to the next picture make 500000
        // bytes a second. The last sample has no successor yet, so its bytes are left out.
        for (auto earlier = _samples.begin(), later = std::next(earlier); later != _samples.end();
             earlier = later++) {
            sum += later->second * kTicksPerSecond / (later->first - earlier->first);
        }
        // With 900 bytes of payload in 1000 of output the overhead is 0.1, which raises a mean of
        // 500000 to 550000. The mean is over the steps, one fewer than the samples, and the upper
        // limit keeps the result within 32 bits.
        const double overhead = 1 - static_cast<double>(_payloadTotal) / _outputTotal;
        _rate = static_cast<unsigned int>(
            std::clamp((1 + overhead) * sum / (_samples.size() - 1) + 0.5, 0.0, 4e9));
        while (_samples.size() > kSamplesKept) _samples.erase(_samples.begin());
    }

    std::map<std::uint64_t, std::uint64_t> _samples;  ///< Payload bytes by PTS.
    std::optional<std::uint64_t> _currentPTS;
    std::uint64_t _shortestStep = kClockRange;
    std::uint64_t _currentBytes = 0;
    std::uint64_t _payloadTotal = 0;
    std::uint64_t _outputTotal = 0;
    std::optional<unsigned int> _rate;
};

}  // namespace

class TransportStreamTranscoder::State {
public:
    explicit State(VideoTranscoder& video) : _video(video) {
        _demultiplexer.initialize();
        ignoreVideoLengths(_demultiplexer);
        _multiplexer.initialize();
    }

    Status transcode(Buffer& out, auto&& data, unsigned int length) {
        if (!_demultiplexer.read(data, length)) return DECODER_ERROR;
        // The caller's buffer may still hold earlier output, which must not count again.
        const unsigned int before = out.getLength();
        unsigned short pid;
        std::uint64_t offset;
        while (PESPacket* packet = _pool.decode(_demultiplexer, pid, offset)) {
            const Status status = packet->isVideo() ? transcodeVideo(out, *packet, pid, offset)
                                                    : pack(out, *packet, pid);
            if (status != SUCCESS) return status;
        }
        _meter.addOutput(out.getLength() - before);
        return SUCCESS;
    }

    Status finish(Buffer& out) {
        return _video.flush() == VideoTranscoder::SUCCESS ? writePictures(out)
                                                          : VIDEO_TRANSCODER_ERROR;
    }

    std::optional<unsigned int> rate() const { return _meter.rate(); }

private:
    Status transcodeVideo(Buffer& out, const PESPacket& packet, unsigned short pid,
                          std::uint64_t offset) {
        Buffer& payload = *packet.getPayload();
        if (payload.getLength() == 0) return SUCCESS;
        if (!_codec.admits(payload, packet.hasPresentationTimestamp())) {
            return VIDEO_TRANSCODER_ERROR;
        }
        // Kept for the pictures, which can come out after a later packet or in `finish`, where no
        // packet is at hand. Set before `noticeLoss`, as that writes pictures too.
        _videoPID = pid;
        _videoStreamID = packet.getStreamID();
        if (const Status status = noticeLoss(out, packet, offset)) return status;
        const auto status =
            _video.read(payload, payload.getLength(), packet.getPresentationTimestamp(),
                        packet.hasPresentationTimestamp());
        return status == VideoTranscoder::SUCCESS ? writePictures(out) : VIDEO_TRANSCODER_ERROR;
    }

    Status noticeLoss(Buffer& out, const PESPacket& packet, std::uint64_t offset) {
        codecs::VideoDecoder* const decoder = _video.getVideoDecoder();
        if (!decoder) return SUCCESS;
        if (!_pictures) _pictures.emplace(codecOf(*decoder));
        const std::uint64_t losses = countLosses(_demultiplexer);
        // A loss counts for one packet alone. Any from before there was a decoder are still in the
        // difference, so the first packet followed then comes after a loss.
        const bool isAfterLoss = losses != std::exchange(_losses, losses);
        if (!_pictures->follow(packet, offset, {}, isAfterLoss)) return SUCCESS;
        // The pictures from before the gap have to be written before `cross` prepares the decoder.
        if (!endVideo(*decoder)) return VIDEO_TRANSCODER_ERROR;
        const Status status = writePictures(out);
        _pictures->cross(*decoder);
        return status;
    }

    Status writePictures(Buffer& out) {
        for (;; _picture.clear()) {
            std::uint64_t pts = 0;
            bool hasPTS = false;
            const auto status = _video.write(_picture, pts, hasPTS);
            if (status == VideoTranscoder::NEED_MORE_DATA) return SUCCESS;
            if (status != VideoTranscoder::SUCCESS) return VIDEO_TRANSCODER_ERROR;

            if (hasPTS) _meter.beginPicture(pts);
            // A picture of 150000 bytes becomes packets of 60000, 60000 and 30000, of which only
            // the first carries the PTS.
            for (; _picture.getLength() > 0; hasPTS = false) {
                _piece.clear();
                _picture.read(_piece, kLongestPayload);
                PESPacket packet(&_piece, _videoStreamID, hasPTS, pts, false, 0);
                if (pack(out, packet, _videoPID) != SUCCESS) return ENCODER_ERROR;
            }
        }
    }

    Status pack(Buffer& out, PESPacket& packet, unsigned short pid) {
        // Packets of the other streams pass here too, so the rate covers them along with the
        // video.
        _meter.addPayload(packet.getPayload()->getLength());
        return _multiplexer.encode(packet, pid, out) ? SUCCESS : ENCODER_ERROR;
    }

    VideoTranscoder& _video;
    PacketSupply _pool;
    TransportStreamDecoder _demultiplexer;
    TransportStreamEncoder _multiplexer;
    CodecGuard _codec;
    std::optional<PictureWatch> _pictures;  ///< Once there is a decoder.
    std::uint64_t _losses = 0;
    RateMeter _meter;
    unsigned short _videoPID = 0;
    unsigned char _videoStreamID = 0;
    Buffer _picture{16384};
    Buffer _piece{16384};
};

TransportStreamTranscoder::TransportStreamTranscoder(VideoTranscoder* videoTranscoder)
    : _videoTranscoder(videoTranscoder) {}

TransportStreamTranscoder::~TransportStreamTranscoder() = default;

bool TransportStreamTranscoder::initialize() {
    if (!_videoTranscoder) return false;
    _videoTranscoder->reset();
    // A new State forgets the codec, the losses and the rate of the stream before.
    _state = std::make_unique<State>(*_videoTranscoder);
    return true;
}

Status TransportStreamTranscoder::transcode(Buffer& out, const unsigned char* data,
                                            unsigned int length) {
    return _state ? _state->transcode(out, data, length) : NOT_INITIALIZED;
}

Status TransportStreamTranscoder::transcode(Buffer& out, Buffer& data, unsigned int length) {
    return _state ? _state->transcode(out, data, length) : NOT_INITIALIZED;
}

Status TransportStreamTranscoder::finish(Buffer& out) {
    return _state ? _state->finish(out) : NOT_INITIALIZED;
}

void TransportStreamTranscoder::reset() {
    if (isInitialized()) initialize();
}

bool TransportStreamTranscoder::getByteRate(unsigned int& bytesPerSecond) const {
    // False, with the argument untouched, until the meter has its first estimate.
    if (!_state || !_state->rate()) return false;
    bytesPerSecond = *_state->rate();
    return true;
}

}  // namespace quarnel::codecs::mpeg2
