#pragma once

#include <map>
#include <mutex>

#include "quarnel/Export.h"
#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/strell/server/MediaProcessorFactory.h"

namespace quarnel::strell::tools {

/// Makes a `VideoDecoderMediaProcessor` for each delivery, with a decoder that a subclass supplies.
class QUARNEL_API VideoDecoderMediaProcessorFactory : public MediaProcessorFactory {
public:
    explicit VideoDecoderMediaProcessorFactory(unsigned int defaultByteRate = 312500,
                                               bool detectByteRate = false)
        : _defaultByteRate(defaultByteRate), _detectByteRate(detectByteRate) {}
    /// A copy can take back the processors that are out, in place of the original.
    VideoDecoderMediaProcessorFactory(const VideoDecoderMediaProcessorFactory& other);
    VideoDecoderMediaProcessorFactory& operator=(const VideoDecoderMediaProcessorFactory& other);

    MediaProcessor* allocate() override;
    /// Ignores a processor of another factory.
    void deallocate(MediaProcessor* processor) override;

protected:
    virtual codecs::VideoDecoder* allocateVideoDecoder() = 0;
    virtual void deallocateVideoDecoder(codecs::VideoDecoder* decoder) = 0;

private:
    unsigned int _defaultByteRate = 0;
    bool _detectByteRate = false;
    mutable std::mutex _mutex;
    std::map<MediaProcessor*, codecs::VideoDecoder*> _decoders;
};

}  // namespace quarnel::strell::tools
