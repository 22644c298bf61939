/*
 * Sends a transport stream over RTP, either whole or split into its videos, as
 * _elementaryStreamMode decides. The choice falls in initialize, which creates the
 * TransportCarrier that does the work; the other methods check their arguments and pass the call
 * on. Data given to read waits in the carrier's input until packetize is called, and at least one
 * stream must be enabled before that yields packets.
 */
#include "quarnel/protocols/rtp/MPEG2TSPacketizer.h"

#include "core/src/protocols/rtp/packetizers/MediaFile.h"
#include "core/src/protocols/rtp/packetizers/TransportCarrier.h"

namespace quarnel::protocols::rtp {

MPEG2TSPacketizer::MPEG2TSPacketizer(std::uint32_t seed) : _seed(seed), _ssrc(seed) {}
MPEG2TSPacketizer::~MPEG2TSPacketizer() = default;

bool MPEG2TSPacketizer::initialize(const std::string& filename, bool sliced,
                                   std::uint16_t sequenceNumber) {
    // A further call changes nothing and ignores its arguments.
    if (isInitialized()) return true;
    // The same seed gives the same numbers again. The SSRC is drawn first, so moving that draw
    // would alter those that the carrier draws after it.
    std::mt19937 random(_seed);
    _ssrc = static_cast<std::uint32_t>(random());
    _flushed = false;
    if (!initializeAnyStream(_file, filename, sliced, nullptr) ||
        _file.getSystemType() != codecs::mpeg2::SystemUtilities::TRANSPORT_STREAM) {
        return false;
    }
    // The given sequence number serves the whole stream, while split videos draw their own from
    // random.
    _carrier = _elementaryStreamMode ? TransportCarrier::ofElementaryStreams(_file, random)
                                     : TransportCarrier::ofWholeStream(_file, sequenceNumber);
    return isInitialized();
}

bool MPEG2TSPacketizer::generateSessionDescription(sdp::SessionDescription& description) {
    if (!isInitialized()) return false;
    description = describeSession();
    addRange(description, getDuration(), isGrowing(_file.getFilename(), _file.isSlicedFile()));
    _carrier->describe(description, _file);
    return true;
}

bool MPEG2TSPacketizer::generateMediaDescription(sdp::MediaDescription& description) {
    description = describeVideo(PAYLOAD_TYPE_MP2T);
    return true;
}

double MPEG2TSPacketizer::getDuration() {
    double seconds = 0;
    return _file.getDuration(seconds) ? seconds : 0;
}

bool MPEG2TSPacketizer::getStartTimeOffset(std::uint64_t& offset, double seconds) {
    if (!findTime(offset, seconds)) return false;
    // The beginning of the file is taken as it is. For a later time, the carrier has the last word
    // on where to start.
    if (seconds != 0) offset = _carrier->findStart(_file, offset);
    return true;
}

bool MPEG2TSPacketizer::findTime(std::uint64_t& offset, double seconds) const {
    if (!isInitialized()) return false;
    offset = 0;
    return seconds == 0 || _file.getSecondsOffset(offset, seconds);
}

bool MPEG2TSPacketizer::getRTPTime(std::uint32_t& time, const std::string&, double seconds) {
    std::uint64_t start;
    if (!findTime(start, seconds)) return false;
    const auto found = _carrier->findTime(_file, start);
    if (found) time = *found;
    return found.has_value();
}

bool MPEG2TSPacketizer::getSequenceNumber(std::uint16_t& number, const std::string& stream) {
    if (!isInitialized() || !_carrier->streams.contains(stream)) return false;
    number = _carrier->getSequenceNumber(stream);
    return true;
}

bool MPEG2TSPacketizer::getStreams(std::list<std::string>& names) {
    if (!isInitialized()) return false;
    // Names are added to what the list already holds.
    for (const auto& [name, enabled] : _carrier->streams) names.push_back(name);
    return true;
}

bool MPEG2TSPacketizer::enableStream(const std::string& name) {
    // Checked first, because operator[] below would add an unknown name as a new stream.
    if (!isInitialized() || !_carrier->streams.contains(name)) return false;
    return _carrier->streams[name] = true;
}

bool MPEG2TSPacketizer::read(Buffer& data, unsigned int length) {
    const auto append = [this](ByteSpan piece) { return _carrier->input.append(piece); };
    return isInitialized() && takePieces(data, length, append);
}

bool MPEG2TSPacketizer::read(const unsigned char* data, unsigned int length) {
    return isInitialized() && data && _carrier->input.append({data, length});
}

MediaPacketizer::ProcessStatusEnum MPEG2TSPacketizer::packetize(RTPPacket& packet,
                                                                std::string& stream) {
    if (!isInitialized()) return NOT_INITIALIZED;
    const auto isEnabled = [](const auto& entry) { return entry.second; };
    // This also catches a carrier without streams, since none_of is true for an empty range.
    if (std::ranges::none_of(_carrier->streams, isEnabled)) return STREAM_NOT_ENABLED;
    if (!packet.getPayload()) return PROCESSING_FAILED;

    const ProcessStatusEnum status = _carrier->packetize(packet, stream, _flushed);
    // Replaces the SSRC given by a packetizer of the carrier, so that the streams share the one
    // drawn in initialize.
    if (status == PACKET_READY) packet.setSSRC(_ssrc);
    return status;
}

void MPEG2TSPacketizer::reset() {
    if (!isInitialized()) return;
    // Input that still waits belongs to the old position and must not be mixed with what is read
    // next.
    _carrier->input.clear();
    _carrier->reset();
}

}  // namespace quarnel::protocols::rtp
