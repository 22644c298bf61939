#pragma once

#include <optional>

#include "quarnel/Export.h"
#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/image/Image.h"
#include "quarnel/strell/server/MediaProcessor.h"

namespace quarnel::strell::tools {

/// Delivers an archived elementary video stream unchanged, at a given pace or at its own.
class QUARNEL_API VideoDecoderMediaProcessor : public MediaProcessor {
public:
    /// With `detectByteRate`, the borrowed decoder is run until it tells the stream's rate. Until
    /// then `defaultByteRate` holds, in bytes per second.
    VideoDecoderMediaProcessor(codecs::VideoDecoder* decoder, unsigned int defaultByteRate,
                               bool detectByteRate)
        : _decoder(decoder), _defaultByteRate(defaultByteRate), _detectByteRate(detectByteRate) {}

    bool initialize() override;
    void processMedia(const unsigned char* data, unsigned int length, unsigned long long offset,
                      unsigned int& lengthRead, Buffer& output,
                      unsigned int& mediaByteRate) override;
    unsigned int getMediaDeliveryThreadStackSize() override { return 65536; }
    void acquiredArchive(ArchiveInformation& archive,
                         ArchiveDeliveryProtocolEnum protocol) override;
    void mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction) override;

private:
    void measure(const unsigned char* data, unsigned int length);

    codecs::VideoDecoder* _decoder;
    unsigned int _defaultByteRate;
    bool _detectByteRate;
    MediaSource::DirectionEnum _direction = MediaSource::FORWARD;
    std::optional<unsigned int> _byteRate;
    Image _image;
};

}  // namespace quarnel::strell::tools
