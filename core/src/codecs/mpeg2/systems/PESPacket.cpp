/*
 * Builds PES packets from a payload and timestamps, and reads them piecemeal from successive
 * inputs. A read collects the header in _header, asking after each step how long it must be, then
 * parses the times and appends the payload to the caller's buffer. _headerComplete separates the
 * two phases and _valid marks a finished packet, which has to be reset before the next read.
 * Headers in MPEG-2 and MPEG-1 form are both read, but only the MPEG-2 form is written or accepted
 * by setHeader.
 */
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"

#include <algorithm>

#include "core/src/codecs/mpeg2/systems/StreamIDs.h"
#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kFlagsIndex = 6;
constexpr std::size_t kTimeFlagsIndex = 7;
constexpr std::size_t kDataLengthIndex = 8;
constexpr std::size_t kFixedHeaderLength = 9;
constexpr std::size_t kTimeLength = 5;
constexpr std::uint8_t kMPEG2Marker = 0x80;

/// PTS_DTS_flags, whose values are also the four bits before the first timestamp.
enum TimeFlags : unsigned { NoTimes = 0, DTSOnly = 1, PTSOnly = 2, BothTimes = 3 };

// DTSOnly counts as no times, since a DTS is only stored after a PTS.
std::size_t lengthOfTimes(unsigned flags) {
    return flags == BothTimes ? 2 * kTimeLength : flags == PTSOnly ? kTimeLength : 0;
}

bool hasOptionalHeader(std::uint8_t streamID) {
    constexpr std::uint8_t kPlain[] = {
        kProgramStreamMap,      kPadding, kPrivateStream2, kEntitlementControl,
        kEntitlementManagement, kDSMCC,   kH222TypeE,      kProgramStreamDirectory};
    return std::ranges::count(kPlain, streamID) == 0;
}

// Looks at byte 6, so the header must hold at least seven bytes.
bool isMPEG2(ByteSpan header) {
    return (header[kFlagsIndex] & 0xC0) == kMPEG2Marker;
}

/// Where an MPEG-1 header has its times: after any stuffing and STD buffer size. May lie beyond
/// the bytes held.
std::size_t findMPEG1Times(ByteSpan header) {
    // Skips at most 17 stuffing bytes, at 6 to 22, which keeps a run of 0xFF from growing the
    // header without end.
    constexpr std::size_t kEndOfStuffing = 23;
    std::size_t index = kFlagsIndex;
    while (index < std::min(header.size(), kEndOfStuffing) && header[index] == 0xFF) ++index;
    // The bits 01 open the two-byte STD buffer size.
    return index < header.size() && (header[index] & 0xC0) == 0x40 ? index + 2 : index;
}

/// The header's length as far as its first bytes tell it. It is whole when this is its size.
std::size_t knownHeaderLength(ByteSpan header) {
    if (header.size() < kUnitPrefixLength || !hasOptionalHeader(header[3])) {
        return kUnitPrefixLength;
    }
    // One more byte tells the MPEG-2 form from the MPEG-1 form.
    if (header.size() == kFlagsIndex) return kFlagsIndex + 1;
    if (isMPEG2(header)) {
        // Until byte 8 is there, nine bytes are asked for; a value of 5 in it then makes the
        // header 14 bytes long.
        return kFixedHeaderLength +
               (header.size() > kDataLengthIndex ? header[kDataLengthIndex] : 0);
    }
    const std::size_t times = findMPEG1Times(header);
    const std::size_t length = times < header.size() ? lengthOfTimes(header[times] >> 4) : 0;
    // Without times one byte still takes their place. With one stuffing byte and then 0x21, the
    // times start at 7 and the header is 7 + 5 = 12 bytes long.
    return times + std::max<std::size_t>(length, 1);
}

// The 33 bits are stored as 3, 15 and 15, each group followed by a marker bit.
std::uint64_t readTime(bytes::ByteReader& in) {
    const std::uint64_t stored = in.unsignedOf(kTimeLength);
    return (stored >> 33 & 7) << 30 | (stored >> 17 & 0x7FFF) << 15 | (stored >> 1 & 0x7FFF);
}

void writeTime(bytes::ByteWriter& out, unsigned prefix, std::uint64_t time) {
    // Each group moves up one place to make room for its marker, and the bit that lands on the
    // marker is overwritten. With prefix 2, a time of 90000 gives 0x21, 0x0005 and 0xBF21.
    out.u8(prefix << 4 | (time >> 29 & 0x0E) | 1).u16(time >> 14 | 1).u16(time << 1 | 1);
}

}  // namespace

PESPacket::PESPacket(Buffer* payload) : _payload(payload) {
    reset();
}

PESPacket::PESPacket(Buffer* payload, unsigned char streamID, bool hasPTS, std::uint64_t pts,
                     bool hasDTS, std::uint64_t dts)
    : _payload(payload), _streamID(streamID), _times{hasPTS, hasDTS, pts, dts} {
    if (!payload) return;
    payload->reset();
    // Smaller values are not PES stream IDs, and the packet stays invalid.
    if (streamID < kProgramStreamMap) return;

    Bytes header;
    bytes::ByteWriter out(header);
    // The length is a placeholder until the header's size is known.
    out.u24(kStartCodePrefix).u8(streamID).u16(0);
    if (hasOptionalHeader(streamID)) {
        const unsigned flags = !hasPTS ? NoTimes : hasDTS ? BothTimes : PTSOnly;
        out.u8(kMPEG2Marker).u8(flags << 6).u8(lengthOfTimes(flags));
        if (hasPTS) writeTime(out, flags, pts);
        if (flags == BothTimes) writeTime(out, DTSOnly, dts);
    }
    // The length counts what follows the six prefix bytes. With a 14-byte header, 65527 bytes of
    // payload are the most that fit in 65535. Longer video packets get length 0, and other streams
    // are refused.
    const std::size_t length = header.size() - kUnitPrefixLength + payload->getLength();
    if (length > kMaxUnitLength && !isVideo()) return;
    _packetLength = length > kMaxUnitLength ? 0 : length;
    out.patch(4, _packetLength);

    std::ranges::copy(header, _header.begin());
    _headerLength = header.size();
    _valid = _headerComplete = true;
}

void PESPacket::reset() {
    clearHeader();
    if (_payload) _payload->clear();
}

// Leaves the payload alone, unlike reset().
void PESPacket::clearHeader() {
    _valid = _headerComplete = false;
    _streamID = 0;
    _packetLength = _headerLength = 0;
    _payloadLeft = 0;
    _times = {};
}

bool PESPacket::getHeader(Buffer& out) const {
    return _valid && appendBytes(out, getHeaderBytes());
}

std::uint8_t PESPacket::getFlags(Flags mask) const {
    return _valid && _headerLength > kFlagsIndex ? _header[kFlagsIndex] & mask : 0;
}

bool PESPacket::setFlags(Flags mask, int value) {
    if (!_valid || _headerLength <= kFlagsIndex) return false;
    // The value is not shifted, so it has to lie at the mask's bits already.
    _header[kFlagsIndex] = (_header[kFlagsIndex] & ~mask) | value;
    return true;
}

ReadStatusEnum PESPacket::read(ByteSpan& input, bool hasVideoLengths) {
    if (_valid || !_payload) return ReadStatusEnum::MALFORMED;
    if (!_headerComplete) {
        const ReadStatusEnum status = readHeader(input, hasVideoLengths);
        // Clearing lets the next call start on a new header, whereas NEED_MORE_DATA keeps the
        // bytes gathered so far.
        if (status == ReadStatusEnum::MALFORMED) clearHeader();
        if (status != ReadStatusEnum::COMPLETE) return status;
    }
    // An unbounded packet takes all the input of this call and is complete at once.
    if (isUnbounded()) _payloadLeft = input.size();
    const std::size_t count = std::min(_payloadLeft, input.size());
    if (!appendBytes(*_payload, input.first(count))) return ReadStatusEnum::MALFORMED;
    input = input.subspan(count);
    _payloadLeft -= count;
    _valid = _payloadLeft == 0;
    return _valid ? ReadStatusEnum::COMPLETE : ReadStatusEnum::NEED_MORE_DATA;
}

ReadStatusEnum PESPacket::readHeader(ByteSpan& input, bool hasVideoLengths) {
    // The wanted length grows as bytes arrive: for an MPEG-2 header 6, 7, 9 and then 9 plus its
    // data length. Stopping at each step keeps payload bytes out of the header.
    for (std::size_t wanted; (wanted = knownHeaderLength(getHeaderBytes())) > _headerLength;) {
        const bool hasPrefix = _headerLength >= kUnitPrefixLength;
        // A header must fit in the packet's length. This also keeps the subtraction for
        // _payloadLeft from wrapping.
        if (hasPrefix && !isUnbounded() && wanted > kUnitPrefixLength + _packetLength) {
            return ReadStatusEnum::MALFORMED;
        }
        if (input.empty()) return ReadStatusEnum::NEED_MORE_DATA;

        const std::size_t count = std::min(wanted - _headerLength, input.size());
        std::ranges::copy(input.first(count), _header.begin() + _headerLength);
        input = input.subspan(count);
        _headerLength += count;

        // The first step asks for exactly six bytes, so this runs once per packet.
        if (_headerLength == kUnitPrefixLength) {
            bytes::ByteReader prefix(getHeaderBytes());
            if (prefix.u24() != kStartCodePrefix) return ReadStatusEnum::MALFORMED;
            _streamID = prefix.u8();
            // Zeroing the stored bytes first makes the length read next zero too, and the kept
            // header agrees with it.
            if (isVideo() && !hasVideoLengths) _header[4] = _header[5] = 0;
            _packetLength = prefix.u16();
            if (_packetLength == 0 && !isVideo()) return ReadStatusEnum::MALFORMED;
        }
    }
    readTimes();
    _payloadLeft = isUnbounded() ? 0 : kUnitPrefixLength + _packetLength - _headerLength;
    _headerComplete = true;
    return ReadStatusEnum::COMPLETE;
}

void PESPacket::readTimes() {
    _times = {};
    const ByteSpan header = getHeaderBytes();
    if (header.size() == kUnitPrefixLength) return;

    const std::size_t start = isMPEG2(header) ? kFixedHeaderLength : findMPEG1Times(header);
    // Both forms use 2 for a PTS alone and 3 for both times, here in the top two bits or the top
    // four.
    const unsigned flags = isMPEG2(header) ? header[kTimeFlagsIndex] >> 6 : header[start] >> 4;
    bytes::ByteReader in(header.subspan(start));
    if (flags != PTSOnly && flags != BothTimes) return;
    _times.pts = readTime(in);
    // A header may announce times that its data is too short to hold; they then count as absent.
    _times.hasPTS = in.ok();
    if (flags != BothTimes) return;
    _times.dts = readTime(in);
    _times.hasDTS = in.ok();
}

// The target is left not valid and without times, and its payload is not touched.
void PESPacket::copyHeaderOnly(PESPacket& target) const {
    std::copy_n(_header.begin(), _headerLength, target._header.begin());
    target._valid = false;
    target._headerComplete = _headerComplete;
    target._streamID = _streamID;
    target._packetLength = _packetLength;
    target._headerLength = _headerLength;
    target._times = {};
}

bool PESPacket::setHeader(Buffer* header) {
    clearHeader();
    if (!header || header->getLength() > _header.size()) return false;
    Bytes given = takeUnreadBytes(*header);
    header->reset();
    if (given.size() < kUnitPrefixLength || given[3] < kProgramStreamMap) return false;
    // Bytes beyond the header's own length are accepted here and dropped below.
    if (given.size() < knownHeaderLength(given)) return false;
    if (hasOptionalHeader(given[3])) {
        if (!isMPEG2(given)) return false;
        const unsigned flags = given[kTimeFlagsIndex] >> 6;
        // The announced times must fit in the header data: 5 bytes for a PTS, 10 for both. A DTS
        // alone is held to the 10 as well.
        if (given[kDataLengthIndex] < lengthOfTimes(flags == DTSOnly ? BothTimes : flags)) {
            return false;
        }
    }

    _headerLength = knownHeaderLength(given);
    std::copy_n(given.begin(), _headerLength, _header.begin());
    _streamID = given[3];
    _packetLength = given[4] << 8 | given[5];
    if (_packetLength == 0 && !isVideo()) {
        clearHeader();
        return false;
    }
    readTimes();
    return _valid = _headerComplete = true;
}

}  // namespace quarnel::codecs::mpeg2
