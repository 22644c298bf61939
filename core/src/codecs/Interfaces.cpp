// Defining the destructors here gives each interface one type identity across all plug-ins.

#include "quarnel/codecs/AudioDecoder.h"
#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/codecs/VideoEncoder.h"
#include "quarnel/codecs/VideoEncoderListener.h"

namespace quarnel::codecs {

AudioDecoder::~AudioDecoder() = default;
VideoDecoder::~VideoDecoder() = default;
VideoEncoder::~VideoEncoder() = default;
VideoEncoderListener::~VideoEncoderListener() = default;

bool VideoDecoder::frameHasErrors() const {
    return false;
}

}  // namespace quarnel::codecs
