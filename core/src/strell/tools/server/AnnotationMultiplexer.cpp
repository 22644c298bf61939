/*
 * Copies the whole packets of a transport stream block, swaps the program map for one that also
 * lists the annotation streams, and adds the annotations that are due behind the packets. Each
 * packet passes through the table decoder first, and a finished map renews the announcement that
 * replaces map packets from then on. Parts of packets are left to the caller, who must offer them
 * again with the next block. What is due follows from the progress kept between calls; a new
 * archive or a turn clears it, so that the state goes out again.
 */
#include "core/src/strell/tools/server/AnnotationMultiplexer.h"

#include <algorithm>
#include <iterator>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "quarnel/codecs/mpeg2/systems/MetadataDescriptor.h"
#include "quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h"
#include "quarnel/codecs/mpeg2/systems/RegistrationDescriptor.h"

namespace quarnel::strell::tools {

using namespace codecs::mpeg2;
using codecs::appendBytes;
using codecs::ByteSpan;

namespace {

constexpr std::size_t kPacketSize = TransportPacket::kSize;
constexpr std::uint8_t kSyncByte = TransportPacket::kSyncByte;
constexpr unsigned char kPrivateStream1 = 0xBD;
constexpr unsigned char kPrivateDataStreamType = 6;
// The length field of a PES packet has 16 bits, so payload and header together must stay below
// 65536 bytes.
constexpr unsigned int kLongestPayload = 60000;

/// Annotation media is no KLV, but players know its streams by these descriptors.
std::list<Descriptor> annotationDescriptors() {
    constexpr std::uint32_t kKLVA = 0x4B4C5641;
    RegistrationDescriptor registration;
    registration.setFormatIdentifier(kKLVA);
    MetadataDescriptor metadata;
    metadata.setMetadataApplicationFormat(0x0102);
    metadata.setMetadataFormatIdentifier(kKLVA);
    metadata.setMetadataServiceID(0);
    metadata.setDecoderConfigFlags(0);
    metadata.setDSMCCFlag(false);
    return {registration, metadata};
}

}  // namespace

std::optional<std::size_t> synchronize(ByteSpan block, std::size_t from) {
    const std::size_t at = findPackets(block, from);
    // Two whole packets and at least one more byte must follow. With packets of 188 bytes, a
    // position of 10 counts only in a block of 387 bytes or more.
    return at + 2 * kPacketSize < block.size() ? std::optional(at) : std::nullopt;
}

std::optional<std::string> AnnotationMultiplexer::initialize() {
    if (!_encoder.initialize()) return "The transport stream encoder failed to initialize.";
    _tables.initialize();
    _tables.setProgramNumber(0);  // which has no streams, so that only tables are read
    for (std::size_t index = 0; index < _deliverers.size(); ++index) {
        if (_deliverers[index] && !_deliverers[index]->initialize()) {
            return "The annotation deliverer (index = " + std::to_string(index) +
                   ") failed to initialize.";
        }
    }
    return std::nullopt;
}

void AnnotationMultiplexer::setArchive(const ArchiveInformation& archive) {
    for (AnnotationDeliverer* deliverer : _deliverers) {
        if (deliverer) deliverer->setArchive(archive);
    }
    _tables.reset();
    _announcement.reset();
    _progress.reset();
}

// Unlike a new archive, a turn keeps the tables and the announcement, as the stream and its map
// stay the same.
void AnnotationMultiplexer::turn() {
    for (AnnotationDeliverer* deliverer : _deliverers) {
        if (deliverer) deliverer->reset();
    }
    _progress.reset();
}

void AnnotationMultiplexer::updatePMT() {
    if (_pids.empty()) return;
    ProgramAssociationTable associations;
    ProgramAssociationTable::ProgramMap programs;
    if (!_tables.get(associations) || !associations.getProgramMap(programs, 0)) return;

    for (const auto& [program, mapPID] : programs) {
        ProgramMapTable table;
        if (!_tables.get(table, program) || !table.isValid()) continue;
        // Receivers take up a changed map only under another version number.
        table.setVersionNumber(table.getVersionNumber() + 1);
        for (const unsigned short pid : _pids) {
            if (!table.addElementaryStream(pid, kPrivateDataStreamType, annotationDescriptors())) {
                // Leaves here before the announcement is set, so an earlier one stays in force and
                // no half-extended map is sent.
                return;
            }
        }
        _announcement = {mapPID, std::move(table)};
        return;
    }
}

// With packets of 188 bytes, a forward block of 1000 bytes that starts in sync has 940 copied and
// returns 940; the last 60 are left. In reverse, where packets begin at 60, the first 60 bytes are
// held back, the rest is copied and 940 is returned as well.
std::size_t AnnotationMultiplexer::multiplex(ByteSpan block, const Position& position,
                                             Buffer& out) {
    const bool reverse = position.direction == MediaSource::REVERSE;
    std::size_t at = 0;
    std::size_t heldBack = 0;
    _insertedLength = 0;
    while (block.size() - at >= kPacketSize) {
        if (block[at] == kSyncByte) {
            at += copyPackets(block.subspan(at), out);
            // Less than a packet is left here, so annotations go in at most once per block, and
            // behind whole packets.
            if (block.size() - at < kPacketSize) insertAnnotations(at, position, out);
            continue;
        }

        // There packets begin or, unless `found`, may yet turn out to.
        const std::size_t next = findPackets(block, at);
        const bool found = synchronize(block, next).has_value();
        if (found && reverse && at == 0) {
            heldBack = next;
        } else {
            appendBytes(out, block.subspan(at, next - at));
        }
        at = next;
        if (!found) break;
    }

    if (!reverse) return at;
    appendBytes(out, block.subspan(at));
    return block.size() - heldBack;
}

/// Copies whole packets for as long as they are in sync, and returns their length.
std::size_t AnnotationMultiplexer::copyPackets(ByteSpan bytes, Buffer& out) {
    std::size_t copied = 0;
    std::size_t at = 0;
    for (; at + kPacketSize <= bytes.size() && bytes[at] == kSyncByte; at += kPacketSize) {
        const TransportPacket packet(bytes.subspan(at).first<kPacketSize>());
        // This must run for every packet, even one that is copied unchanged, because it feeds the
        // table decoder. It also comes before the test of the announcement, which it may just have
        // set.
        const bool endsMap = completesMap(bytes.subspan(at, kPacketSize));
        if (!_announcement || packet.pid() != _announcement->pid) continue;

        // Packets are appended in runs, and those on the PID of the map are cut out. If the third
        // of five is one, bytes 0 to 376 go out, then the new map if the old one ends there, then
        // bytes 564 to 940.
        appendBytes(out, bytes.subspan(copied, at - copied));
        copied = at + kPacketSize;
        if (endsMap) _encoder.encode(_announcement->table, packet.pid(), out);
    }
    appendBytes(out, bytes.subspan(copied, at - copied));
    return at;
}

/// Whether a program map ends in this packet. The one to be sent in its place is then renewed.
bool AnnotationMultiplexer::completesMap(ByteSpan packet) {
    bool hasMap = false;
    DecodedTypeEnum type{};
    unsigned short pid = 0;
    _tables.read(packet.data(), static_cast<unsigned int>(packet.size()));
    while (_tables.decode(type, pid) == DecodeStatusEnum::DECODED) {
        hasMap |= type == DecodedTypeEnum::PROGRAM_MAP_TABLE;
    }
    if (hasMap) updatePMT();
    return hasMap;
}

// At a byteRate of 500000 and after a state of 800000 bytes, the next state waits until 800000
// bytes of media have passed.
void AnnotationMultiplexer::insertAnnotations(std::size_t blockLength, const Position& position,
                                              Buffer& out) {
    // The state of all annotations goes out first, and then after about each second of media. Very
    // many come less often, so that they never take more than half of the stream.
    const bool withStatus =
        !_progress ||
        (position.byteRate != 0 &&
         _progress->bytesSinceStatus >= std::max(position.byteRate, _progress->statusLength));
    // The first range asked for is thus empty, and the state alone covers what came before.
    if (!_progress) _progress = {.lastOffset = position.offset};
    if (withStatus) _progress->bytesSinceStatus = 0;
    _progress->bytesSinceStatus += blockLength;

    const unsigned int lengthBefore = out.getLength();
    for (std::size_t index = 0; index < std::min(_deliverers.size(), _pids.size()); ++index) {
        if (!_deliverers[index]) continue;
        fetch(*_deliverers[index], position, withStatus);
        encodeAnnotation(_pids[index], position, out);
    }
    _insertedLength = out.getLength() - lengthBefore;
    if (withStatus) _progress->statusLength = _insertedLength;
    _progress->lastOffset = position.offset;
}

void AnnotationMultiplexer::fetch(AnnotationDeliverer& deliverer, const Position& position,
                                  bool withStatus) {
    _media.clear();
    _blockLengths.clear();
    const auto append = [&](auto&&... question) {
        deliverer.getMedia(question...);
        std::ranges::copy(deliverer.getBlockLengths(), std::back_inserter(_blockLengths));
    };
    if (deliverer.getMode() == AnnotationDeliverer::OFFSET_MODE) {
        return append(position.offset, position.direction, _media, withStatus);
    }
    // A range is asked for with its lower offset first. Going from 1000 to 1940 or back from 1940
    // to 1000 both ask for 1000 and 1940; only the flag tells the direction.
    if (position.direction == MediaSource::FORWARD) {
        append(_progress->lastOffset, position.offset, false, _media);
    } else {
        append(position.offset, _progress->lastOffset, true, _media);
    }
    if (withStatus) append(position.offset, true, _media);
}

// An annotation of 130000 bytes becomes packets of 60000, 60000 and 10000. Only the first is
// marked as aligned, and it is timed only in forward direction. A failed read or encode gives up
// the remaining annotations of this deliverer.
void AnnotationMultiplexer::encodeAnnotation(unsigned short pid, const Position& position,
                                             Buffer& out) {
    for (const unsigned int length : _blockLengths) {
        for (unsigned int sent = 0; sent < length; sent += kLongestPayload) {
            _payload.clear();
            if (_media.read(_payload, std::min(length - sent, kLongestPayload)) <= 0) return;
            const bool timed = sent == 0 && position.direction == MediaSource::FORWARD;
            PESPacket packet(&_payload, kPrivateStream1, timed, position.pts, false, 0);
            packet.setDataAlignmentIndicator(sent == 0);
            if (!_encoder.encode(packet, pid, out)) return;
        }
    }
}

}  // namespace quarnel::strell::tools
