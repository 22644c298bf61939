/*
 * Turns video input into numbered, timestamped RTP packets, while a derived class recognises the
 * format, names its access points and builds each payload. After initialize(), and enableStream()
 * for a file, input goes in through read() and packetize() is called until it wants more data.
 * Timestamps given by the caller are queued with their input position and matched to pictures as
 * those begin and finish; _shift then moves the stream's own clock onto them.
 */
#include "quarnel/protocols/rtp/VideoPacketizer.h"

#include <utility>

#include "core/src/protocols/rtp/packetizers/Output.h"
#include "core/src/protocols/rtp/packetizers/UnitQueue.h"

namespace quarnel::protocols::rtp {

VideoPacketizer::VideoPacketizer(std::uint32_t ssrc, std::uint8_t payloadType,
                                 std::unique_ptr<UnitQueue> units)
    : _ssrc(ssrc), _payloadType(payloadType), _units(std::move(units)) {}

VideoPacketizer::~VideoPacketizer() = default;

bool VideoPacketizer::initialize(Buffer& start, std::uint16_t sequenceNumber) {
    if (!isInitialized() && examine(start)) {
        _source = Source::Buffer;
        _sequenceNumber = sequenceNumber;
        _enabled = true;
        _flushed = false;
    }
    return isInitialized();
}

bool VideoPacketizer::initialize(const std::string& filename, bool sliced,
                                 std::uint16_t sequenceNumber) {
    if (!isInitialized() && examine(filename, sliced)) {
        _source = Source::File;
        _sequenceNumber = sequenceNumber;
        _flushed = false;
    }
    return isInitialized();
}

bool VideoPacketizer::getSequenceNumber(std::uint16_t& number, const std::string&) {
    // This is the number that the next packet will carry.
    if (isInitialized()) number = _sequenceNumber;
    return isInitialized();
}

bool VideoPacketizer::getStreams(std::list<std::string>& names) {
    if (isInitialized()) names.push_back(STREAM_NAME);
    return isInitialized();
}

bool VideoPacketizer::enableStream(const std::string& name) {
    if (!isInitialized() || name != STREAM_NAME) return false;
    return _enabled = true;
}

bool VideoPacketizer::read(Buffer& data, unsigned int length) {
    return isInitialized() &&
           takePieces(data, length, [this](ByteSpan piece) { return _units->append(piece); });
}

bool VideoPacketizer::read(const unsigned char* data, unsigned int length) {
    return isInitialized() && data && _units->append({data, length});
}

void VideoPacketizer::setTimestamp(std::uint32_t timestamp) {
    if (hasFile()) return;
    // Timestamps given before an access point is found belong to input that may be dropped, so
    // only the newest is kept.
    if (_awaitsAccessPoint) _givenTimestamps.clear();
    _givenTimestamps.push_back({timestamp, _units->inputEnd()});
}

bool VideoPacketizer::hasUnitToSend() {
    UnitQueue& units = *_units;
    if (_flushed) units.finish();
    while (_awaitsAccessPoint && !units.empty()) {
        // A later piece of a split unit can't be an access point, whatever its bytes look like.
        _awaitsAccessPoint = !units.startsUnit(0) || !isAccessPoint(units[0]);
        _pictureBegin = units.position();
        if (_awaitsAccessPoint) units.pop();
    }
    // Only the unit that follows tells whether one ends its picture.
    return units.size() >= (_flushed ? 1 : 2);
}

/// Passes on to the next timestamp, unless that was given for a later picture. Then this one, which
/// may be the second field of a frame, goes on from the last.
void VideoPacketizer::beginPicture(std::uint64_t position) {
    const bool hasOwn = _givenTimestamps.size() > 1 && _givenTimestamps[1].position <= position;
    if (hasOwn) _givenTimestamps.pop_front();
    _pictureBegin = position;
    // A packet of headers alone may precede the picture's timestamp, so the next packet looks for
    // it again.
    _isBetweenPictures = !hasOwn && !_payload.holdsSlice;
}

// Copes with callers that give a timestamp after its picture's data. If one picture fills bytes 0
// to 5000 and its timestamp came at 5000, that lies past the picture's begin and is used up here.
// Had it come at 0, it would stay until beginPicture() finds a successor.
void VideoPacketizer::finishPicture() {
    const bool cameAfterPicture =
        !_givenTimestamps.empty() && _givenTimestamps[0].position > _pictureBegin;
    if (cameAfterPicture) _givenTimestamps.pop_front();
    _pictureBegin = _units->position();
    _isBetweenPictures = !cameAfterPicture;
}

MediaPacketizer::ProcessStatusEnum VideoPacketizer::packetize(RTPPacket& packet,
                                                              std::string& stream) {
    if (!isInitialized()) return NOT_INITIALIZED;
    if (!_enabled) return STREAM_NOT_ENABLED;
    if (!packet.getPayload()) return PROCESSING_FAILED;

    _payload.bytes.clear();
    _payload.holdsSlice = _payload.endsPicture = false;
    if (!hasUnitToSend()) return MORE_DATA_NEEDED;
    // Taken first, because makePayload() pops the blocks it uses.
    const std::uint64_t position = _units->position();
    if (!makePayload(_payload, *_units)) return MORE_DATA_NEEDED;

    if (_isBetweenPictures) beginPicture(position);
    if (!_givenTimestamps.empty() && !std::exchange(_givenTimestamps.front().isUsed, true)) {
        // Set once per given timestamp, so pictures without their own keep the stream's spacing:
        // 10000 given at stream time 3600 makes the shift 6400, and a picture at 7200 is sent as
        // 13600. Unsigned wrapping makes a negative shift work too.
        _shift = _givenTimestamps.front().value - _timestamp;
    }
    if (_payload.endsPicture) finishPicture();
    stream = STREAM_NAME;
    return fillRTPPacketFields(
        packet, {_payloadType, _payload.endsPicture, _sequenceNumber++, _timestamp + _shift, _ssrc},
        _payload.bytes);
}

// The sequence number runs on, so a receiver sees no break in numbering after a jump.
void VideoPacketizer::reset() {
    _units->clear();
    _awaitsAccessPoint = true;
    _isBetweenPictures = false;
    _timestamp = 0;
    _shift = 0;
}

}  // namespace quarnel::protocols::rtp
