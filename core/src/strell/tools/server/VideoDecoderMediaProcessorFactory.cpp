/*
 * Makes processors that each borrow a decoder, and remembers in a table which decoder belongs to
 * which. The table is shared between threads under `_mutex`, while the decoder hooks are called
 * without that lock.
 */
#include "quarnel/strell/tools/VideoDecoderMediaProcessorFactory.h"

#include <new>

#include "quarnel/strell/tools/VideoDecoderMediaProcessor.h"

namespace quarnel::strell::tools {

VideoDecoderMediaProcessorFactory::VideoDecoderMediaProcessorFactory(
    const VideoDecoderMediaProcessorFactory& other) {
    *this = other;
}

VideoDecoderMediaProcessorFactory& VideoDecoderMediaProcessorFactory::operator=(
    const VideoDecoderMediaProcessorFactory& other) {
    // Locking the same mutex twice below would be undefined.
    if (this == &other) return *this;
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
        deallocateVideoDecoder(decoder);
    }
    return processor;
}

void VideoDecoderMediaProcessorFactory::deallocate(MediaProcessor* processor) {
    std::unique_lock lock(_mutex);
    // Taking the entry out under the lock lets one caller alone have it. A null or unknown
    // processor has no entry and is ignored.
    const auto entry = _decoders.extract(processor);
    lock.unlock();
    if (!entry) return;
    // The processor goes first, since it refers to the decoder.
    delete processor;
    if (entry.mapped()) deallocateVideoDecoder(entry.mapped());
}

}  // namespace quarnel::strell::tools
