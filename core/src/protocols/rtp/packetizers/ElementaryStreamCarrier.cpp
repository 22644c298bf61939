/*
 * Splits a transport stream into its MPEG-2 and H.264 videos and packs each as an RTP stream of
 * its own. The factory at the end reads the file's tables and gives each video that it can handle
 * a packetizer, set up with data from the file itself. From then on packetize works on demand:
 * while no packetizer has a packet ready, it moves data one step on, from the input to the
 * demultiplexer or from there to the right packetizer. At the end of the input, _phase sees to it
 * that both stages are emptied in turn.
 */
#include <utility>

#include "core/src/codecs/mpeg2/systems/files/PacketReader.h"
#include "core/src/codecs/mpeg2/systems/transport/PacketSupply.h"
#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "core/src/codecs/mpeg2/systems/transport/TransportState.h"
#include "core/src/protocols/rtp/packetizers/MediaFile.h"
#include "core/src/protocols/rtp/packetizers/TransportCarrier.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"
#include "quarnel/protocols/rtp/H264VideoPacketizer.h"
#include "quarnel/protocols/rtp/MPEG2VideoPacketizer.h"

namespace quarnel::protocols::rtp {
namespace {

using namespace codecs::mpeg2;
using codecs::ListedVideo;
using enum MediaPacketizer::ProcessStatusEnum;

/// A transport stream decoder with the packets that it needs.
class Demultiplexer {
public:
    Demultiplexer() {
        _decoder.initialize();
        ignoreVideoLengths(_decoder);
    }

    bool read(ByteSpan bytes) {
        return _decoder.read(bytes.data(), static_cast<unsigned int>(bytes.size()));
    }

    /// Lends the next packet until the next call; null when it needs more input.
    PESPacket* next(unsigned short& pid) {
        std::uint64_t offset;
        return _supply.decode(_decoder, pid, offset);
    }

    const TransportStreamDecoder& tables() const { return _decoder; }

    void reset() {
        _supply.withdraw(_decoder);
        _decoder.reset();
    }

private:
    // Declared before the decoder and so destroyed after it, which keeps the packets alive as long
    // as the decoder that works with them.
    PacketSupply _supply;
    TransportStreamDecoder _decoder;
};

/// Sends each video of a transport stream through a packetizer of its own.
class ElementaryStreamCarrier final : public TransportCarrier {
public:
    void addProgram(const ProgramMapTable& map, const File& file, std::mt19937& random) {
        for (const auto& [pid, type] : codecs::listVideos(map)) {
            const bool isKnown = std::ranges::find(_first, pid, &ListedVideo::pid) != _first.end();
            _first.push_back({pid, type});
            auto packetizer = isKnown ? nullptr : createPacketizer(type, random);
            // A video of another type, one without an access point or one that its packetizer
            // refuses gets no stream, but it stays listed in _first.
            if (!packetizer || !showStart(*packetizer, file, {pid, type}, random)) continue;
            const std::string name = addStreamName();
            _packetizers[name] = std::move(packetizer);
            addVideo(pid, type, name);
        }
    }

    void describe(sdp::SessionDescription& session, const File&) const override {
        for (const auto& [name, packetizer] : _packetizers) {
            sdp::MediaDescription media;
            if (packetizer->generateMediaDescription(media)) addStream(session, media, name);
        }
    }

    // at() throws for a name that addProgram did not give out, so the name must be checked before,
    // as MPEG2TSPacketizer does.
    std::uint16_t getSequenceNumber(const std::string& stream) const override {
        std::uint16_t number = 0;
        _packetizers.at(stream)->getSequenceNumber(number, stream);
        return number;
    }

    Status packetize(RTPPacket& packet, std::string& stream, bool isFlushed) override {
        // A call without the flag after one with it means that the stream goes on, so the
        // packetizers must take data again.
        if (!isFlushed && _phase != Phase::Reading) resume();
        Status status;
        // Finished packets go out before more is read, and the demultiplexer is emptied before it
        // is fed again. At the end the loop passes through advanceToEnd twice, and what each pass
        // sets free is fetched by the next rounds. MORE_DATA_NEEDED after that means that nothing
        // is left.
        while ((status = takePacket(packet, stream)) == MORE_DATA_NEEDED) {
            unsigned short pid;
            if (const PESPacket* found = _demultiplexer.next(pid)) {
                if (!forward(*found, pid)) return PROCESSING_FAILED;
            } else if (input.size() != 0) {
                if (!_demultiplexer.read(input.bytes())) return PROCESSING_FAILED;
                input.clear();
            } else if (isFlushed && _phase != Phase::Ended) {
                advanceToEnd();
            } else {
                break;
            }
        }
        return status;
    }

    void reset() override {
        _demultiplexer.reset();
        for (const auto& [name, packetizer] : _packetizers) packetizer->reset();
        resume();
    }

private:
    enum class Phase { Reading, Draining, Ended };

    static std::unique_ptr<MediaPacketizer> createPacketizer(unsigned char streamType,
                                                             std::mt19937& random) {
        if (streamType == kMPEG2Video) return std::make_unique<MPEG2VideoPacketizer>(random());
        if (streamType == kH264Video) return std::make_unique<H264VideoPacketizer>(random());
        return nullptr;
    }

    /// Initialises a packetizer with the video from its first access point on.
    static bool showStart(MediaPacketizer& packetizer, const File& file, const Video& video,
                          std::mt19937& random) {
        const auto source = codecs::ByteSource::open(file.getFilename(), file.isSlicedFile());
        const auto begin = findAccessPoint(source, video, 0, codecs::DirectionEnum::FORWARD);
        if (!begin) return false;
        codecs::PacketReader packets(source, {File::TRANSPORT_STREAM, video.pid}, *begin,
                                     codecs::DirectionEnum::FORWARD);
        // One PES packet may be too short to show the format, so payloads are joined until
        // kFormatLength bytes are there. If the packets run out earlier, the shorter start is
        // tried all the same.
        Buffer start(kFormatLength);
        while (start.getLength() < kFormatLength) {
            const PESPacket* packet = packets.next();
            if (!packet) break;
            packet->getPayload()->peek(start, kFormatLength - start.getLength());
        }
        return packetizer.initialize(start, static_cast<std::uint16_t>(random()));
    }

    // The first packetizer by name that has something to report wins, and the others wait for a
    // later call. A failure ends the search just as a packet does.
    Status takePacket(RTPPacket& packet, std::string& stream) {
        for (const auto& [name, packetizer] : _packetizers) {
            const Status status = packetizer->packetize(packet, stream);
            if (status == MORE_DATA_NEEDED) continue;
            stream = name;
            return status;
        }
        return MORE_DATA_NEEDED;
    }

    /// The video that a packet belongs to, which may have begun on another PID.
    const Video* findVideo(const PESPacket& packet, unsigned short pid) const {
        // Once the tables are known, a video matches if its successor among the current videos has
        // this PID and the same type. Until then, its old PID must do, or the fact that the file
        // lists a single video.
        const auto now = codecs::listVideos(_demultiplexer.tables());
        const auto carries = [&](const Video& video) {
            if (now) return findSuccessor(video.pid, _first, *now) == ListedVideo{pid, video.type};
            // After a jump, pictures may come before the tables.
            return packet.isVideo() && (video.pid == pid || _first.size() == 1);
        };
        const auto video = std::ranges::find_if(_videos, carries);
        return video != _videos.end() ? &*video : nullptr;
    }

    // Packets of an unknown video or of a stream that is not enabled are dropped, which counts as
    // success, since false would make packetize fail.
    bool forward(const PESPacket& packet, unsigned short pid) {
        const Video* video = findVideo(packet, pid);
        if (!video || !streams.at(video->stream)) return true;
        MediaPacketizer& packetizer = *_packetizers.at(video->stream);
        if (packet.hasPresentationTimestamp()) {
            // Both clocks run at 90 kHz, so the 33-bit time needs no scaling. The cast keeps its
            // low 32 bits: 2^32 + 90000 becomes 90000.
            packetizer.setTimestamp(static_cast<std::uint32_t>(packet.getPresentationTimestamp()));
        }
        return packetizer.read(*packet.getPayload(), packet.getPayload()->getLength());
    }

    /// First the demultiplexer must give up its last packet, which it does on seeing the next one
    /// start. Only then may the packetizers learn that nothing follows.
    void advanceToEnd() {
        if (std::exchange(_phase, Phase::Draining) == Phase::Reading) {
            // The PID 0x1FFF marks null packets, which belong to no stream, so this one adds
            // nothing to a video.
            Bytes nullPacket = {TransportPacket::kSyncByte, 0x1F, 0xFF, 0x10};
            nullPacket.resize(kPacketLength, 0xFF);
            _demultiplexer.read(nullPacket);
            return;
        }
        for (const auto& [name, packetizer] : _packetizers) packetizer->flush();
        _phase = Phase::Ended;
    }

    void resume() {
        for (const auto& [name, packetizer] : _packetizers) packetizer->resume();
        _phase = Phase::Reading;
    }

    Demultiplexer _demultiplexer;
    codecs::VideoList _first;  ///< Those with which the file begins.
    std::map<std::string, std::unique_ptr<MediaPacketizer>> _packetizers;
    Phase _phase = Phase::Reading;
};

}  // namespace

std::unique_ptr<TransportCarrier> TransportCarrier::ofElementaryStreams(const File& file,
                                                                        std::mt19937& random) {
    ProgramAssociationTable association;
    if (!file.getPAT(association)) return nullptr;
    std::list<unsigned char> sections;
    association.getSectionNumbers(sections);
    // Settles the order in which programs are added, and with it the order in which their videos
    // draw from random.
    sections.sort();

    auto carrier = std::make_unique<ElementaryStreamCarrier>();
    for (const unsigned char section : sections) {
        ProgramAssociationTable::ProgramMap programs;
        association.getProgramMap(programs, section);
        for (const auto& [number, pid] : programs) {
            ProgramMapTable map;
            // Programs without a valid map are passed over. The carrier may end up without streams
            // and is returned all the same.
            if (file.getPMT(map, number) && map.isValid()) carrier->addProgram(map, file, random);
        }
    }
    return carrier;
}

}  // namespace quarnel::protocols::rtp
