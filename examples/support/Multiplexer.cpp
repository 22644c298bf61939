/*
 * Wraps coded pictures and KLV sets in PES packets, encodes those as transport packets and writes
 * them to a stream. The constructor encodes the tables into the shared buffer `_packets` but sends
 * nothing, so they go out ahead of whatever is written first. Each write adds its packets to that
 * buffer, and `send()` then empties it into the stream.
 */
#include "Multiplexer.h"

#include <quarnel/codecs/klv/Encoder.h>
#include <quarnel/codecs/mpeg2/systems/AdaptationField.h>
#include <quarnel/codecs/mpeg2/systems/MetadataAccessUnitCell.h>
#include <quarnel/codecs/mpeg2/systems/MetadataDescriptor.h>
#include <quarnel/codecs/mpeg2/systems/PESPacket.h>

#include <string>

using namespace quarnel;
using namespace quarnel::codecs::mpeg2;

namespace {

constexpr unsigned short kProgramNumber = 1;
constexpr unsigned short kMapPID = 0x1000;

struct Stream {
    unsigned short pid;
    unsigned char type;
    unsigned char id;
};
constexpr Stream kVideo{0x100, 0x02, 0xE0};
constexpr Stream kMetadata{0x101, 0x15, 0xFC};

/// A receiver that joins late waits for the tables no longer than this.
constexpr unsigned int kPicturesBetweenTables = 3;
/// How long a picture lies in the receiver's buffer before it is decoded.
constexpr std::uint64_t kBufferingTicks = 45000;

MetadataDescriptor klvDescriptor() {
    constexpr std::uint16_t kGeneralApplication = 0x0100;
    constexpr std::uint8_t kFormatByIdentifier = 0xFF;
    MetadataDescriptor descriptor;
    descriptor.setMetadataApplicationFormat(kGeneralApplication);
    descriptor.setMetadataFormat(kFormatByIdentifier);
    descriptor.setMetadataFormatIdentifier(0x4B4C5641);  // "KLVA"
    return descriptor;
}

}  // namespace

Multiplexer::Multiplexer(std::ostream& out, Contents contents) : _out(out) {
    _association.setTransportStreamID(1);
    _association.addSection(0, {{kProgramNumber, kMapPID}});

    _program.setProgramNumber(kProgramNumber);
    // The clock travels with the video, as only `writePicture()` encodes one.
    _program.setPCRPID(kVideo.pid);
    _program.addElementaryStream(kVideo.pid, kVideo.type, {});
    // `writeMetadata()` does not look at this choice: without the entry here, its packets would
    // bear a PID that the table does not list.
    if (contents == Contents::VideoAndMetadata) {
        _program.addElementaryStream(kMetadata.pid, kMetadata.type, {klvDescriptor()});
    }

    _encoder.initialize();
    encodeTables();
}

void Multiplexer::writePicture(Buffer& picture, std::uint64_t pts, std::uint64_t dts) {
    AdaptationField clock;
    // At 90 kHz the clock runs half a second behind the decoding time: a `dts` of 90000 gives
    // 45000. The difference is unsigned, so `dts` must be at least 45000.
    clock.setProgramClockReference(dts - kBufferingTicks, 0);
    PESPacket packet(&picture, kVideo.id, true, pts, dts != pts, dts);
    _encoder.encode(packet, clock, kVideo.pid, _packets);
    // The tables follow pictures 3, 6, 9 and so on, in the same write. Metadata does not count.
    if (++_pictureCount % kPicturesBetweenTables == 0) encodeTables();
    send();
}

void Multiplexer::writeMetadata(const codecs::klv::LocalSet& set, std::uint64_t pts) {
    constexpr std::uint8_t kWholeAccessUnit = 3;
    Buffer klv;
    codecs::klv::Encoder().encode(set, klv);

    MetadataAccessUnitCell cell;
    // Counts from 0 and wraps from 255 to 0 with its 8-bit type.
    cell.setSequenceNumber(_cellCount++);
    cell.setCellFragmentIndication(kWholeAccessUnit);
    cell.setRandomAccessIndicator(true);
    cell.setData(klv, klv.getLength());

    Buffer payload;
    cell.write(payload);
    PESPacket packet(&payload, kMetadata.id, true, pts, false, 0);
    _encoder.encode(packet, kMetadata.pid, _packets);
    send();
}

void Multiplexer::encodeTables() {
    _encoder.encode(_association, _packets);
    _encoder.encode(_program, kMapPID, _packets);
}

void Multiplexer::send() {
    std::string bytes;
    _packets.read(bytes, _packets.getLength());
    _packets.clear();
    _out << bytes;
}
