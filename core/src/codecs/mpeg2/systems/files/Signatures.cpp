/*
 * Guesses from its first bytes whether a stream is a transport or a program stream. Transport
 * packets show by a run of five at an even spacing, a program stream by one header whose marker
 * bits and length fit. The order matters: plain packets are tried first, then padded ones, which
 * are refused, and only then program stream headers. For a file, the search for headers goes on
 * piece by piece up to `kSignatureReach`.
 */
#include "core/src/codecs/mpeg2/systems/files/Signatures.h"

#include <algorithm>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "core/src/codecs/stream/StartCodes.h"
#include "quarnel/base/Logger.h"

namespace quarnel::codecs {
namespace {

using namespace mpeg2;

constexpr std::size_t kSyncRun = 5;
// The checks below read up to w[13], so a header needs this many bytes from its start code on.
constexpr std::size_t kHeaderWindow = 14;

/// Whether packets begin every `spacing` bytes. Fewer than `kSyncRun` spacings have none.
bool hasPackets(ByteSpan bytes, std::size_t spacing) {
    const std::size_t length = kSyncRun * spacing;
    return bytes.size() >= length &&
           findPackets(bytes.first(length), 0, kSyncRun, spacing) < spacing;
}

bool isPESHeader(ByteSpan w, unsigned int length) {
    if ((w[6] & 0xC0) != 0x80) return false;
    const unsigned int timestamps = w[7] >> 6;
    if (timestamps == 0b00) return length >= 3;
    const bool hasMarkers = (w[9] & 0xF1) == (timestamps << 4 | 1) && w[11] & 1 && w[13] & 1;
    // The length counts the 3 bytes of flags and header length, then 5 for each timestamp: 3 + 5 =
    // 8 for one, 13 for two. The value 0b01 does not occur in a valid header.
    return timestamps != 0b01 && hasMarkers && length >= (timestamps == 0b10 ? 8 : 13);
}

/// Whether the marker bits and the length after a start code fit (ISO/IEC 13818-1 clause 2.5).
bool isProgramStreamHeader(ByteSpan w) {
    constexpr std::uint8_t kWithoutSignature[] = {0xBD, 0xBE, 0xBF, 0xF0, 0xF1, 0xF2, 0xF8};
    const unsigned int length = w[4] << 8 | w[5];
    switch (w[3]) {
        case 0xBA:  // pack header, with a multiplex rate
            return (w[4] & 0xC4) == 0x44 && w[6] & 4 && w[8] & 4 && w[9] & 1 && (w[12] & 3) == 3 &&
                   (w[10] | w[11] | w[12] >> 2) != 0;
        case 0xBB:  // system header
            return w[6] & 0x80 && w[8] & 1 && w[10] & 0x20 && length >= 6;
        case 0xBC:  // map
            return w[7] & 1 && length >= 10 && length <= 1018;
        case 0xFF:  // directory
            return w[7] & 1 && w[9] & 1 && length >= 14;
        default:
            // Codes below 0xBA end here too and never match; an elementary video stream has those
            // itself.
            return w[3] > 0xBC && std::ranges::count(kWithoutSignature, w[3]) == 0 &&
                   isPESHeader(w, length);
    }
}

bool isProgramStream(ByteSpan bytes) {
    for (auto at = findStartCode(bytes); at && *at + kHeaderWindow <= bytes.size();
         at = findStartCode(bytes, *at + 1)) {
        if (isProgramStreamHeader(bytes.subspan(*at, kHeaderWindow))) return true;
    }
    return false;
}

}  // namespace

std::size_t findPaddedLength(ByteSpan start) {
    constexpr std::size_t kWithArrivalTime = 192, kWithParity = 204;
    for (const std::size_t length : {kWithArrivalTime, kWithParity}) {
        if (hasPackets(start, length)) return length;
    }
    return 0;
}

std::string describePaddedPackets(std::size_t length) {
    return "The transport packets have " + std::to_string(length) + " bytes; only those of " +
           std::to_string(TransportPacket::kSize) + " bytes can be read.";
}

std::optional<mpeg2::SystemUtilities::SystemTypeEnum> findSignature(ByteSpan start) {
    // That is 5 * 188 = 940 bytes, the least that can show a run of packets.
    if (start.size() < kSyncRun * TransportPacket::kSize) return std::nullopt;
    if (hasPackets(start, TransportPacket::kSize)) return mpeg2::SystemUtilities::TRANSPORT_STREAM;
    // Their PES headers would pass for those of a program stream.
    if (findPaddedLength(start) != 0) return std::nullopt;
    if (isProgramStream(start.first(std::min(start.size(), kSignatureReach)))) {
        return mpeg2::SystemUtilities::PROGRAM_STREAM;
    }
    return std::nullopt;
}

std::optional<mpeg2::SystemUtilities::SystemTypeEnum> findSignature(ByteSource& file) {
    constexpr std::size_t kPiece = 65536;
    Bytes piece = file.read(0, kPiece);
    auto found = findSignature(piece);
    if (const std::size_t length = found ? 0 : findPaddedLength(piece)) {
        Logger::log("SystemUtilities", "initialize", describePaddedPackets(length));
        return std::nullopt;
    }
    // The second piece begins at 65536 - 13 = 65523, so that a header with only 13 bytes in the
    // first is read whole. A short piece was the last of the file.
    for (std::size_t end = kPiece; !found && piece.size() == kPiece && end < kSignatureReach;) {
        // A header may lie across the end of the piece before.
        const std::size_t begin = end - (kHeaderWindow - 1);
        piece = file.read(begin, kPiece);
        if (isProgramStream(piece)) found = mpeg2::SystemUtilities::PROGRAM_STREAM;
        end = begin + kPiece;
    }
    return found;
}

}  // namespace quarnel::codecs
