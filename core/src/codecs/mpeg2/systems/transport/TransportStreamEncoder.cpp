/*
 * Packs PES packets, adaptation fields and tables into 188-byte transport packets and appends them
 * to a buffer. The overloads for PES packets and tables first lay out a whole unit as bytes, and
 * `encodeUnit` then cuts it into payloads of at most 184 bytes. Short payloads are filled up with
 * an adaptation field, except for tables, which arrive already padded. The continuity counters are
 * kept per PID across calls, so packets must reach the output in the order in which they were
 * encoded.
 */
#include "quarnel/codecs/mpeg2/systems/TransportStreamEncoder.h"

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kCapacity = TransportPacket::kCapacity;
constexpr std::uint8_t kStuffing = 0xFF;

void writeHeader(Bytes& out, std::uint16_t pid, bool startsUnit, std::uint8_t flagsAndCounter) {
    // The flag belongs to the second header byte, which is the upper half of the word that also
    // holds the PID.
    const int unitStart = startsUnit ? TransportPacket::kUnitStartFlag << 8 : 0;
    bytes::ByteWriter(out)
        .u8(TransportPacket::kSyncByte)
        .u16(unitStart | (pid & kPIDMask))
        .u8(flagsAndCounter);
}

/// An adaptation field of `size` bytes in all that says nothing.
void writeStuffingField(Bytes& out, std::size_t size) {
    bytes::ByteWriter writer(out);
    writer.u8(size - 1);
    // A size of 1 is the length byte alone, with value 0; a size of 10 is the length 9, the empty
    // flags and 8 stuffing bytes. The size must be at least 1.
    if (size > 1) writer.u8(0).fill(size - 2, kStuffing);
}

Bytes wireForm(const PESPacket& packet) {
    Bytes data = toBytes(packet.getHeaderBytes());
    if (Buffer* payload = packet.getPayload()) {
        bytes::ByteWriter(data).bytes(takeUnreadBytes(*payload));
        // The payload counts as consumed from here on, even if writing to the output fails later.
        payload->reset();
    }
    return data;
}

}  // namespace

bool TransportStreamEncoder::encode(PESPacket& packet, unsigned short pid, Buffer& out) {
    return packet.isValid() && encodeUnit(out, wireForm(packet), pid, nullptr);
}

bool TransportStreamEncoder::encode(PESPacket& packet, AdaptationField& field, unsigned short pid,
                                    Buffer& out) {
    // A field of the greatest length would leave the first packet no room for payload.
    if (!packet.isValid() || field.getLength() == AdaptationField::MAX_LENGTH) return false;
    field.setPaddingLength(0);  // An empty field gains its flags.
    const Bytes data = wireForm(packet);
    const std::size_t room = AdaptationField::MAX_LENGTH - field.getLength();
    // Data that ends in the first packet needs padding here, since `encodeUnit` adds none beside a
    // given field. With a field length of 7 and 100 bytes of data, the room is 176 and the padding
    // 76. The caller's field keeps this padding.
    if (data.size() < room) field.setPaddingLength(room - data.size());
    return encodeUnit(out, data, pid, &field);
}

bool TransportStreamEncoder::encode(AdaptationField& field, unsigned short pid, Buffer& out) {
    // The field must fill the packet by itself. An empty one has length 0 but gains a flags byte
    // with its padding, hence the minimum of 1.
    field.setPaddingLength(AdaptationField::MAX_LENGTH - std::max<int>(field.getLength(), 1));
    Bytes packet;
    writeHeader(packet, pid, false, TransportPacket::kAdaptationFlag | takeCounter(pid, false));
    field.write(packet);
    return appendBytes(out, packet);
}

bool TransportStreamEncoder::encode(const ProgramAssociationTable& table, Buffer& out) {
    std::list<unsigned char> numbers;
    table.getSectionNumbers(numbers);
    Bytes sections;
    for (const unsigned char number : numbers) {
        if (!table.write(sections, number)) return false;
    }
    return table.isValid() && encodePSI(out, sections, kAssociationPID);
}

bool TransportStreamEncoder::encode(const ProgramAssociationTable& table,
                                    unsigned char sectionNumber, Buffer& out) {
    Bytes section;
    return table.write(section, sectionNumber) && encodePSI(out, section, kAssociationPID);
}

bool TransportStreamEncoder::encode(const ProgramMapTable& table, unsigned short pid, Buffer& out) {
    Bytes section;
    return table.write(section) && encodePSI(out, section, pid);
}

bool TransportStreamEncoder::insertNullPackets(Buffer& out, unsigned int count) {
    Bytes packet;
    // The counter bits stay zero, and `_counters` is not touched.
    writeHeader(packet, kNullPID, false, TransportPacket::kPayloadFlag);
    packet.resize(TransportPacket::kSize, kStuffing);
    for (; count > 0; --count) {
        if (!appendBytes(out, packet)) return false;
    }
    return true;
}

// Tables are stuffed in the payload, not with an adaptation field.
bool TransportStreamEncoder::encodePSI(Buffer& out, ByteSpan sections, unsigned short pid) {
    if (!_initialized) return false;
    Bytes payload{0};  // pointer_field
    bytes::ByteWriter(payload).bytes(sections);
    // Rounds up to whole payloads: 184 bytes stay 184, and 185 become 368. So `encodeUnit` finds
    // no short payload to fill.
    payload.resize((payload.size() + kCapacity - 1) / kCapacity * kCapacity, kStuffing);
    return encodeUnit(out, payload, pid, nullptr);
}

bool TransportStreamEncoder::encodeUnit(Buffer& out, ByteSpan data, unsigned short pid,
                                        AdaptationField* firstField) {
    Bytes packet;
    for (bool isFirst = true; !data.empty(); isFirst = false) {
        const AdaptationField* field = isFirst ? firstField : nullptr;
        // The field's length does not include its own length byte, which takes the extra 1.
        const std::size_t room = field ? kCapacity - 1 - field->getLength() : kCapacity;
        const std::size_t count = std::min(room, data.size());
        // This also holds whenever a field is given, as its length byte alone brings the room
        // below the capacity. Without one, 300 bytes make payloads of 184 and 116, the second
        // behind a stuffing field of 68 bytes.
        const std::uint8_t adaptation = count < kCapacity ? TransportPacket::kAdaptationFlag : 0;

        packet.clear();
        writeHeader(packet, pid, isFirst,
                    adaptation | TransportPacket::kPayloadFlag | takeCounter(pid, true));
        if (field) {
            field->write(packet);
        } else if (adaptation) {
            writeStuffingField(packet, kCapacity - count);
        }
        // On failure, the packets appended before remain in `out`, and the counters stay advanced.
        if (!appendBytes(out, packet) || !appendBytes(out, data.first(count))) return false;
        data = data.subspan(count);
    }
    return true;
}

// ISO/IEC 13818-1 clause 2.4.3.3: a packet without payload repeats the counter.
std::uint8_t TransportStreamEncoder::takeCounter(unsigned short pid, bool hasPayload) {
    const auto [counter, isNew] = _counters.try_emplace(pid & kPIDMask, 0);
    // The first packet of a PID keeps the 0 just inserted; later ones with payload count up, and
    // 15 is followed by 0.
    if (hasPayload && !isNew) counter->second = (counter->second + 1) % 16;
    return counter->second;
}

}  // namespace quarnel::codecs::mpeg2
