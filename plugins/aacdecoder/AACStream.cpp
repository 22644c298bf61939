/*
 * Feeds AAC to libavcodec and converts the frames that come out. Input is either raw blocks,
 * passed on as one packet per chunk, or a stream that ADTSFramer cuts into frames. next() drains
 * the decoder before it sends another packet, and remembers the core sample rate of the packet
 * sent last for the conversion. If the decoder cannot be set up it is null, and then append() does
 * nothing and next() returns false.
 */
#include "plugins/aacdecoder/AACStream.h"

#include <algorithm>
#include <utility>

#include "libs/bytes/BitWriter.h"

namespace quarnel::plugins {
namespace {

/// So many fill `AACDecoder::FRAME_BUFFER_LENGTH` with the longest frame, of 2048 samples.
constexpr int kMostChannels = 16;

/// Gives the decoder the AudioSpecificConfig() of ISO/IEC 14496-3 clause 1.6.2.1.
bool describe(AVCodecContext& decoder, const AACStream::RawFormat& format) {
    const auto rate = std::ranges::find(kAACSampleRates, format.sampleRate);
    // Eight channels have the configuration number 7, so a count of 7 has none and is refused.
    if (rate == std::end(kAACSampleRates) || format.channels == 7 || format.channels > 8) {
        return false;
    }
    if (format.channels == 0) {  // libavcodec then takes the layout from the blocks
        decoder.sample_rate = static_cast<int>(format.sampleRate);
        return true;
    }

    Bytes config;
    // These are 13 bits, padded to two bytes. Without the main profile, rate index 4 and two
    // channels give 12 10.
    bytes::BitWriter(config)
        .write(5, format.mainProfile ? 1 : 2)
        .write(4, rate - kAACSampleRates)
        .write(4, std::min(format.channels, 7u))
        .alignToByte();
    // The context takes ownership and frees this with libavcodec's own allocator. The zeroed
    // padding is there because its parsers may read past the end.
    decoder.extradata =
        static_cast<std::uint8_t*>(av_mallocz(config.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!decoder.extradata) return false;
    decoder.extradata_size = static_cast<int>(config.size());
    std::ranges::copy(config, decoder.extradata);
    return true;
}

}  // namespace

AACStream::AACStream(const Options& options)
    : _options(options), _decoder(makeContext(avcodec_find_decoder(AV_CODEC_ID_AAC))) {
    // The description has to be in place before the decoder is opened, which is when it is read.
    const bool usable =
        _decoder && (!options.raw || describe(*_decoder, *options.raw)) && open(*_decoder);
    if (!usable) _decoder.reset();
}

void AACStream::append(ByteSpan chunk) {
    if (!_decoder) return;
    if (_options.raw) {
        // Replaces blocks that have not been sent yet, whereas the framer collects its chunks.
        _rawBlocks.assign(chunk.begin(), chunk.end());
    } else {
        _framer.append(chunk);
    }
}

bool AACStream::next(Audio& audio) {
    if (!_decoder) return false;
    const Frame frame = makeFrame();
    do {  // an error drops the rest of its packet
        while (avcodec_receive_frame(_decoder.get(), frame.get()) == 0) {
            // A frame that yields no audio is passed over, and the next one is tried.
            if (deliver(*frame, audio)) return true;
        }
    } while (sendNextPacket());
    return false;
}

bool AACStream::sendNextPacket() {
    // Taken out so that the blocks are sent only once. After that the framer is asked, which has
    // been given nothing in raw mode, and the loop in next() ends.
    const Bytes blocks = std::exchange(_rawBlocks, {});
    const std::optional<AACFrame> coded =
        blocks.empty() ? _framer.next() : AACFrame{blocks, _options.raw->sampleRate};
    if (!coded) return false;
    _coreSampleRate = coded->coreSampleRate;
    avcodec_send_packet(_decoder.get(), makePacket(coded->bytes).get());
    return true;
}

// libavcodec always applies spectral band replication; going back to the core's rate removes it.
bool AACStream::deliver(const AVFrame& frame, Audio& audio) {
    const int limit = _options.mostChannels > 0 ? _options.mostChannels : kMostChannels;
    const int sampleRate =
        _options.highEfficiency ? frame.sample_rate : static_cast<int>(_coreSampleRate);
    // The limit only lowers the number of channels; a frame with fewer keeps its own.
    return _converter.convert(frame, std::min(frame.ch_layout.nb_channels, limit), sampleRate,
                              audio);
}

}  // namespace quarnel::plugins
