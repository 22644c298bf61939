#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel {

/// Decoded sound: interleaved samples and their format.
class QUARNEL_API Audio {
public:
    enum EncodingEnum { ENCODING_PCM = 0 };

    Audio(EncodingEnum encoding = ENCODING_PCM, unsigned int numberOfChannels = 2,
          unsigned int sampleRate = 44100, unsigned int bitResolution = 16,
          bool littleEndian = true);

    EncodingEnum getEncoding() const { return _format.encoding; }
    void setEncoding(EncodingEnum encoding) { _format.encoding = encoding; }
    unsigned int getNumberOfChannels() const { return _format.numberOfChannels; }
    void setNumberOfChannels(unsigned int channels) { _format.numberOfChannels = channels; }
    /// Samples a second in each channel.
    unsigned int getSampleRate() const { return _format.sampleRate; }
    void setSampleRate(unsigned int sampleRate) { _format.sampleRate = sampleRate; }
    /// Bits a sample.
    unsigned int getBitResolution() const { return _format.bitResolution; }
    void setBitResolution(unsigned int bits) { _format.bitResolution = bits; }
    bool isLittleEndian() const { return _format.littleEndian; }
    void setLittleEndian(bool littleEndian) { _format.littleEndian = littleEndian; }

    /// The length of the samples in bytes.
    unsigned int getLength() const;

    /// Appends sample bytes.
    bool write(const unsigned char* data, unsigned int length);
    /// Appends, and consumes, the unread bytes of `source`.
    bool write(Buffer& source);
    /// Appends the samples to `destination`; they also stay here.
    bool read(Buffer& destination) const;
    /// Drops the samples and keeps the format.
    void clear();
    /// Replaces the format and the samples of `destination`.
    bool copy(Audio& destination) const;

private:
    struct Format {
        EncodingEnum encoding;
        unsigned int numberOfChannels;
        unsigned int sampleRate;
        unsigned int bitResolution;
        bool littleEndian;
    };

    Buffer _samples;
    Format _format;
};

}  // namespace quarnel
