/*
 * Reads and writes a microsecond timestamp in video user data: 16 bytes of identification, a
 * status byte and 8 time bytes broken up by separators. Both update() and encode() work on a plain
 * buffer, and their SEI message overloads only unwrap or wrap the payload. The time itself is kept
 * as seconds and nanoseconds through the inherited setters.
 */
#include "quarnel/misb/UserDataTimestamp.h"

#include "core/src/codecs/stream/StartCodes.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::misb {
namespace {

constexpr unsigned int kIdentificationLength = 16;
constexpr unsigned int kTimeLength = 12;
constexpr std::uint32_t kUserDataUnregistered = 5;
constexpr std::uint8_t kSeparator = 0xFF;  // after each 16 bits, so that no start code can form
constexpr unsigned long long kMicrosecondsInSecond = 1'000'000;

/// Moves to the unit of user data that begins with `identification`, if there is one. A video
/// decoder joins a picture's units, such as captions, with the start code prefix between them.
void seekUnit(Buffer& data, const std::string& identification) {
    std::string block;
    data.peek(block, data.getLength());
    const codecs::ByteSpan bytes(reinterpret_cast<const std::uint8_t*>(block.data()), block.size());
    std::size_t start = 0;
    // Tests the current unit first, then the one after each start code. Without a match the read
    // position stays where it was, and the comparison in update() fails.
    while (block.compare(start, identification.size(), identification) != 0) {
        const auto prefix = codecs::findStartCode(bytes, start);
        if (!prefix) return;
        start = *prefix + codecs::kStartCodeLength;
    }
    data.seek(static_cast<unsigned int>(start), true);
}

}  // namespace

UserDataTimestamp::UserDataTimestamp(unsigned long long microseconds, unsigned char status,
                                     const std::string& identification)
    : _identification(identification), _status(status) {
    setMicroseconds(microseconds);
}

bool UserDataTimestamp::update(Buffer& data) {
    if (data.getLength() < kIdentificationLength + kTimeLength) return false;
    seekUnit(data, _identification);
    std::string identification;
    data.read(identification, kIdentificationLength);
    // A shorter identification is filled with zero bytes on the wire, so the comparison ends at
    // the first one.
    if (identification.substr(0, identification.find('\0')) != _identification) return false;

    std::uint8_t time[kTimeLength] = {};
    // Checked again, as the search may have moved closer to the end.
    if (data.read(time, kTimeLength) != kTimeLength) return false;
    bytes::ByteReader reader(time);
    const std::uint8_t status = reader.u8();
    std::uint64_t microseconds = reader.u16();
    // After the status and the first 16 bits, 9 bytes remain: three rounds of a separator and 16
    // bits, highest first.
    while (!reader.atEnd()) {
        if (reader.u8() != kSeparator) return false;
        microseconds = microseconds << 16 | reader.u16();
    }
    // Stored only now, so a wrong separator leaves status and time unchanged.
    _status = status;
    setMicroseconds(microseconds);
    return true;
}

bool UserDataTimestamp::update(const codecs::h264::SEIMessage& message) {
    Buffer payload;
    return message.getType() == kUserDataUnregistered && message.getPayload(payload) &&
           update(payload);
}

bool UserDataTimestamp::encode(Buffer& data) const {
    codecs::Bytes wire(_identification.begin(), _identification.end());
    // Pads with zero bytes or cuts to 16.
    wire.resize(kIdentificationLength);
    const std::uint64_t microseconds = getMicroseconds();
    bytes::ByteWriter writer(wire);
    writer.u8(_status).unsignedOf(2, microseconds >> 48);
    for (const int shift : {32, 16, 0}) writer.u8(kSeparator).unsignedOf(2, microseconds >> shift);
    return codecs::appendBytes(data, wire);
}

bool UserDataTimestamp::encode(codecs::h264::SEIMessage& message) const {
    Buffer payload;
    return encode(payload) && message.set(kUserDataUnregistered, payload);
}

unsigned long long UserDataTimestamp::getMicroseconds() const {
    return getPOSIXTime() * kMicrosecondsInSecond + getNanosecond() / 1000;
}

void UserDataTimestamp::setMicroseconds(unsigned long long microseconds) {
    setPOSIXTime(static_cast<long long>(microseconds / kMicrosecondsInSecond));
    // 1500250 microseconds become 1 second and 500250000 nanoseconds.
    setNanosecond(static_cast<unsigned int>(microseconds % kMicrosecondsInSecond * 1000));
}

void UserDataTimestamp::setIdentificationString(const std::string& identification) {
    _identification = identification;
    // Pads with spaces, unlike the constructor, which keeps the string as given.
    _identification.resize(kIdentificationLength, ' ');
}

}  // namespace quarnel::misb
