/*
 * Holds one frame's bytes and the sound made from them. setFrame has to come first, then decode,
 * which leaves it to decodeSubbands to parse the bytes and call synthesize for each slot, and then
 * copyOutput.
 */
#include "core/src/codecs/mpeg2/audio/AudioFrameDecoder.h"

#include <algorithm>

namespace quarnel::codecs::mpeg2 {

bool AudioFrameDecoder::setFrame(Buffer& source, unsigned int size) {
    if (source.getLength() < size) return false;
    _input.resize(size);
    return size == 0 || source.read(_input.data(), size) >= 0;
}

bool AudioFrameDecoder::setFrame(const std::uint8_t* data, int size) {
    if (!data || size < 0) return false;
    _input.assign(data, data + size);
    return true;
}

bool AudioFrameDecoder::decode(const AudioFrameHeader& header) {
    // Cleared first, so that a refused header leaves no samples to report.
    _outputCount = 0;
    if (!header.isValid()) return false;
    // synthesize spaces its output by this, so it is set before decodeSubbands runs.
    _channels = header.getChannels();
    const std::size_t length = header.getSideInformationLength() + header.getMainDataLength();
    return _input.size() >= length && decodeSubbands(header, std::span(_input).first(length));
}

bool AudioFrameDecoder::copyOutput(std::int16_t* destination, int count) const {
    if (!destination || count < 0 || count > int{kMaxOutputCount}) return false;
    std::copy_n(_output, count, destination);
    return true;
}

void AudioFrameDecoder::synthesize(unsigned int channel, unsigned int slot,
                                   const SubbandSamples& samples) {
    // The channels interleave: in stereo, slot 2 of channel 1 starts at 2 * 32 * 2 + 1 = 129 and
    // fills every second place.
    std::int16_t* output = &_output[slot * kSubbands * _channels + channel];
    _filters[channel].synthesize(samples, output, _channels);
    _outputCount += kSubbands;
}

}  // namespace quarnel::codecs::mpeg2
