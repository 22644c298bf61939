/*
 * Passes media on unchanged and tells its byte rate, using the decoder only to find that rate.
 * Until it is found, or where detection is off, the default is given. Once found it holds for the
 * archive, and the decoder gets no more media.
 */
#include "quarnel/strell/tools/VideoDecoderMediaProcessor.h"

#include <utility>

#include "core/src/strell/protocol/Log.h"

namespace quarnel::strell::tools {

bool VideoDecoderMediaProcessor::initialize() {
    return (_decoder && _decoder->initialize()) ||
           ClassLog{"VideoDecoderMediaProcessor"}.fail("initialize",
                                                       "The video decoder failed to initialize.");
}

void VideoDecoderMediaProcessor::processMedia(const unsigned char* data, unsigned int length,
                                              unsigned long long /*offset*/,
                                              unsigned int& lengthRead, Buffer& output,
                                              unsigned int& mediaByteRate) {
    if (_detectByteRate && !_byteRate && _direction == MediaSource::FORWARD) measure(data, length);
    output.write(data, length);
    lengthRead = length;
    mediaByteRate = _byteRate.value_or(_defaultByteRate);
}

void VideoDecoderMediaProcessor::measure(const unsigned char* data, unsigned int length) {
    if (!_decoder || !_decoder->read(data, length)) return;
    // Pictures are decoded only until the rate is known. It is asked for even after a decode that
    // gave no picture, since what was read may already tell it.
    for (bool decoded = true; decoded && !_byteRate;) {
        decoded = _decoder->decode(_image);
        if (unsigned int rate = 0; _decoder->getByteRate(rate)) _byteRate = rate;
    }
}

void VideoDecoderMediaProcessor::acquiredArchive(ArchiveInformation&, ArchiveDeliveryProtocolEnum) {
    _direction = MediaSource::FORWARD;
    _byteRate.reset();
    if (_decoder) _decoder->reset();
}

void VideoDecoderMediaProcessor::mediaAcquisitionDirectionSet(
    MediaSource::DirectionEnum direction) {
    const bool turned = std::exchange(_direction, direction) != direction;
    // Media from before and after a turn does not join up, so a measurement under way begins
    // again. With the rate known, the decoder is idle and needs no reset.
    if (turned && !_byteRate && _decoder) _decoder->reset();
}

}  // namespace quarnel::strell::tools
