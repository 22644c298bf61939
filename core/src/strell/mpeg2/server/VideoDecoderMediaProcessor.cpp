/*
 * Passes elementary video through unchanged while a decoder works out its byte rate on the side.
 * Until the rate is known, forward media is also fed to the decoder; afterwards the decoder is
 * left alone until a new archive is acquired. The factory pairs each processor with its decoder in
 * a map guarded by a mutex, so that both can be freed together.
 */
#include "quarnel/strell/tools/VideoDecoderMediaProcessor.h"

#include <new>
#include <utility>

#include "quarnel/base/Logger.h"
#include "quarnel/strell/tools/VideoDecoderMediaProcessorFactory.h"

namespace quarnel::strell::tools {

// A processor can exist without a decoder, and this is where that shows as a failure.
bool VideoDecoderMediaProcessor::initialize() {
    if (_decoder && _decoder->initialize()) return true;
    Logger::log("VideoDecoderMediaProcessor", "initialize",
                "The video decoder failed to initialize.");
    return false;
}

void VideoDecoderMediaProcessor::processMedia(const unsigned char* data, unsigned int length,
                                              unsigned long long /*offset*/,
                                              unsigned int& lengthRead, Buffer& output,
                                              unsigned int& mediaByteRate) {
    // Measuring comes before the rate is reported below, so a rate found in this piece counts at
    // once. Reverse media is left out because the decoder needs the stream in order.
    if (_detectByteRate && !_byteRate && _direction == MediaSource::FORWARD) measure(data, length);
    output.write(data, length);
    lengthRead = length;
    // The default serves until a rate is found, and throughout when detection is off.
    mediaByteRate = _byteRate.value_or(_defaultByteRate);
}

void VideoDecoderMediaProcessor::measure(const unsigned char* data, unsigned int length) {
    if (!_decoder || !_decoder->read(data, length)) return;
    // The rate is asked for after every decoding attempt, including the last one that yields no
    // picture, since headers alone may have supplied it.
    for (bool decoded = true; decoded && !_byteRate;) {
        decoded = _decoder->decode(_image);
        if (unsigned int rate = 0; _decoder->getByteRate(rate)) _byteRate = rate;
    }
}

// A new archive may have another rate, so both the result and the decoder's state are dropped.
void VideoDecoderMediaProcessor::acquiredArchive(ArchiveInformation&, ArchiveDeliveryProtocolEnum) {
    _direction = MediaSource::FORWARD;
    _byteRate.reset();
    if (_decoder) _decoder->reset();
}

void VideoDecoderMediaProcessor::mediaAcquisitionDirectionSet(
    MediaSource::DirectionEnum direction) {
    const bool turned = std::exchange(_direction, direction) != direction;
    // Data from before and after a turn does not join up, so the decoder starts afresh. With the
    // rate known it is no longer fed and needs no reset.
    if (turned && !_byteRate && _decoder) _decoder->reset();
}

// A mutex cannot be copied, so the members are constructed by default and then assigned under the
// locks.
VideoDecoderMediaProcessorFactory::VideoDecoderMediaProcessorFactory(
    const VideoDecoderMediaProcessorFactory& other) {
    *this = other;
}

VideoDecoderMediaProcessorFactory& VideoDecoderMediaProcessorFactory::operator=(
    const VideoDecoderMediaProcessorFactory& other) {
    if (this == &other) return *this;
    // Takes both mutexes without deadlock, even if two factories are assigned to each other at the
    // same time.
    const std::scoped_lock lock(_mutex, other._mutex);
    _defaultByteRate = other._defaultByteRate;
    _detectByteRate = other._detectByteRate;
    _decoders = other._decoders;
    return *this;
}

MediaProcessor* VideoDecoderMediaProcessorFactory::allocate() {
    codecs::VideoDecoder* decoder = allocateVideoDecoder();
    MediaProcessor* processor =
        new (std::nothrow) VideoDecoderMediaProcessor(decoder, _defaultByteRate, _detectByteRate);
    if (processor) {
        const std::lock_guard lock(_mutex);
        _decoders[processor] = decoder;
    } else if (decoder) {
        // No processor was made, so nothing would ever hand this decoder back to deallocate().
        deallocateVideoDecoder(decoder);
    }
    return processor;
}

void VideoDecoderMediaProcessorFactory::deallocate(MediaProcessor* processor) {
    std::unique_lock lock(_mutex);
    // Taking the entry out under the lock leaves one caller in charge of it. A null, unknown or
    // already freed processor has no entry and is ignored.
    const auto entry = _decoders.extract(processor);
    lock.unlock();
    if (!entry) return;
    // The processor goes first, because it holds a pointer to the decoder.
    delete processor;
    if (entry.mapped()) deallocateVideoDecoder(entry.mapped());
}

}  // namespace quarnel::strell::tools
