#include "quarnel/strell/tools/MPEG2PSMediaProcessor.h"

#include <utility>

#include "core/src/strell/tools/server/ByteRateEstimator.h"
#include "quarnel/base/Logger.h"

namespace quarnel::strell::tools {

MPEG2PSMediaProcessor::MPEG2PSMediaProcessor() : _rate(std::make_unique<ByteRateEstimator>()) {}

MPEG2PSMediaProcessor::~MPEG2PSMediaProcessor() = default;

bool MPEG2PSMediaProcessor::initialize() {
    if (_decoder.initialize()) return true;
    Logger::log("MPEG2PSMediaProcessor", "initialize",
                "The program stream decoder failed to initialize.");
    return false;
}

void MPEG2PSMediaProcessor::processMedia(const unsigned char* data, unsigned int length,
                                         unsigned long long /*offset*/, unsigned int& lengthRead,
                                         Buffer& output, unsigned int& mediaByteRate) {
    if (_direction == MediaSource::FORWARD) updateState(data, length);
    output.write(data, length);
    lengthRead = length;
    const bool forward = _direction == MediaSource::FORWARD;
    mediaByteRate = forward ? _rate->blockRate() : _rate->byteRate();
}

void MPEG2PSMediaProcessor::updateState(const unsigned char* data, unsigned int length) {
    if (_decoder.read(data, length)) {
        codecs::mpeg2::PESPacket* packet = nullptr;
        while (_decoder.decode(packet) == codecs::mpeg2::DecodeStatusEnum::DECODED) {
            _rate->addPacket(*packet, packet->isVideo());
        }
    }
    _rate->addBlock(length);
}

void MPEG2PSMediaProcessor::acquiredArchive(ArchiveInformation&, ArchiveDeliveryProtocolEnum) {
    _direction = MediaSource::FORWARD;
    _decoder.reset();
    *_rate = {};
}

void MPEG2PSMediaProcessor::mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction) {
    if (std::exchange(_direction, direction) != direction) _rate->restart();
}

void MPEG2PSMediaProcessor::playbackSpeedSet(PlaybackSpeedEnum speed) {
    _rate->setSpeed(speed);
}

void MPEG2PSMediaProcessor::mediaAcquisitionStarted() {
    _rate->restart();
}

}  // namespace quarnel::strell::tools
