/*
 * Passes program stream media on unchanged and tells the byte rate at which to deliver it. Each
 * block is first decoded into PES packets, whose times feed the estimator, by a decoder for the
 * current direction. A turn resets both decoders and the estimator's run, while a restart after a
 * pause only begins a new run.
 */
#include "quarnel/strell/tools/MPEG2PSMediaProcessor.h"

#include <utility>

#include "core/src/strell/protocol/Log.h"
#include "core/src/strell/tools/server/ByteRateEstimator.h"

namespace quarnel::strell::tools {

MPEG2PSMediaProcessor::MPEG2PSMediaProcessor() : _rate(std::make_unique<ByteRateEstimator>()) {}

MPEG2PSMediaProcessor::~MPEG2PSMediaProcessor() = default;

bool MPEG2PSMediaProcessor::initialize() {
    return (_decoder.initialize() && _reverseDecoder.initialize()) ||
           ClassLog{"MPEG2PSMediaProcessor"}.fail(
               "initialize", "The program stream decoder failed to initialize.");
}

void MPEG2PSMediaProcessor::processMedia(const unsigned char* data, unsigned int length,
                                         unsigned long long /*offset*/, unsigned int& lengthRead,
                                         Buffer& output, unsigned int& mediaByteRate) {
    // This comes first, since the rate reported below is that of this very block.
    updateState(data, length);
    output.write(data, length);
    lengthRead = length;
    mediaByteRate = _rate->blockRate();
}

void MPEG2PSMediaProcessor::updateState(const unsigned char* data, unsigned int length) {
    codecs::mpeg2::ProgramDemultiplexer& forward = _decoder;
    // Binding the forward decoder to the common type lets the conditional choose between two
    // decoders.
    auto& decoder = _direction == MediaSource::FORWARD ? forward : _reverseDecoder;
    if (decoder.read(data, length)) {
        codecs::mpeg2::PESPacket* packet = nullptr;
        while (decoder.decode(packet) == codecs::mpeg2::DecodeStatusEnum::DECODED) {
            _rate->addPacket(*packet);
        }
    }
    // The block is added after its packets, so that their times count as reached, and also when
    // the decoder refuses the data.
    _rate->addBlock(length);
}

void MPEG2PSMediaProcessor::acquiredArchive(ArchiveInformation&, ArchiveDeliveryProtocolEnum) {
    _direction = MediaSource::FORWARD;
    _decoder.reset();
    *_rate = {};
}

void MPEG2PSMediaProcessor::mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction) {
    // Setting the same direction again must not throw away a packet that is half read.
    if (std::exchange(_direction, direction) == direction) return;
    _rate->turn(direction);
    _decoder.reset();
    _reverseDecoder.reset();
}

void MPEG2PSMediaProcessor::playbackSpeedSet(PlaybackSpeedEnum speed) {
    _rate->setSpeed(speed);
}

void MPEG2PSMediaProcessor::mediaAcquisitionStarted() {
    _rate->restart();
}

}  // namespace quarnel::strell::tools
