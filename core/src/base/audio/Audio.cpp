/*
 * Holds raw sample bytes together with the format that describes them. Samples go into one buffer,
 * from memory or from another buffer, and read() copies them out again without converting them or
 * checking them against the format.
 */
#include "quarnel/base/Audio.h"

namespace quarnel {

Audio::Audio(EncodingEnum encoding, unsigned int numberOfChannels, unsigned int sampleRate,
             unsigned int bitResolution, bool littleEndian)
    : _format{encoding, numberOfChannels, sampleRate, bitResolution, littleEndian} {}

unsigned int Audio::getLength() const {
    return _samples.getLength();
}

bool Audio::write(const unsigned char* data, unsigned int length) {
    return length == 0 || _samples.write(data, length) == static_cast<long long>(length);
}

bool Audio::write(Buffer& source) {
    const unsigned int length = source.getLength();
    return length == 0 || _samples.write(source, length) == static_cast<long long>(length);
}

bool Audio::read(Buffer& destination) const {
    return _samples.copy(destination);
}

void Audio::clear() {
    _samples.clear();
}

bool Audio::copy(Audio& destination) const {
    // Without this check, copying onto itself would clear the samples before they are read.
    if (&destination == this) return true;
    destination._format = _format;
    destination.clear();
    return read(destination._samples);
}

}  // namespace quarnel
