#include "capture/vesk/streams/TransportStream.h"

#include <algorithm>

#include "libs/diagnostics/Log.h"

namespace VideoDecoding {
namespace {

using quarnel::bytes::BitReader;

// ISO/IEC 13818-1, 2.4.3.2.
constexpr std::uint8_t kSyncByte = 0x47;

/// What the recorder's encoder writes beside the video: tables, the clock and sound.
constexpr int kExpectedPids[] = {0, 31, 256, 4097, 4352};

int ReadFromStream(void* stream, TBytePointer* begin, TBytePointer* end) {
    return static_cast<IByteStream*>(stream)->GetNextChunk(*begin, *end);
}

std::int64_t ReleaseInStream(void* stream, TBytePointer pointer) {
    return static_cast<IByteStream*>(stream)->Release(pointer);
}

/// Reads from behind the sync byte up to the payload. False for a packet to be skipped.
bool ReadPacketHeader(BitReader& packet, int wantedPid) {
    const bool hasTransportError = packet.read(1);
    packet.skip(2);  // payload_unit_start_indicator, transport_priority
    const int pid = packet.read(13);
    packet.skip(2);  // transport_scrambling_control
    const bool hasAdaptationField = packet.read(1);
    packet.skip(5);  // the payload's flag, continuity_counter
    if (hasAdaptationField) packet.skip(8 * packet.read(8));

    if (hasTransportError) {
        VANTRACE_ERROR("VideoDecoding", "MPEG-2 TS error: transport error indicator bit was set.");
        return false;
    }
    if (!packet.ok()) {
        VANTRACE_ERROR("VideoDecoding", "MPEG-2 TS error: adaptation field exceeds its packet.");
        return false;
    }
    if (pid != wantedPid && std::ranges::count(kExpectedPids, pid) == 0) {
        VANTRACE_ERROR("VideoDecoding", "MPEG-2 TS warning: unknown packet id (%d) was skipped.",
                       pid);
    }
    return pid == wantedPid;
}

}  // namespace

VMpeg2TransportStream::VMpeg2TransportStream(IByteStream* source, int pid)
    : m_Source(source),
      m_Pid(pid),
      m_Buffer(ReadFromStream, ReleaseInStream, source, kPacketSize, "Mpeg2TransportStream") {}

int VMpeg2TransportStream::GetNextChunk(TBytePointer& begin, TBytePointer& end) {
    while (true) {
        m_Bits = {};
        std::int64_t shift = 0;
        const int result = m_Buffer.Request(m_Packet, kPacketSize, shift);
        m_Packet = Shifted(m_Packet, shift);
        if (result != 0) return result;

        m_Bits = BitReader(m_Packet, kPacketSize);
        if (m_Bits.read(8) != kSyncByte) {
            VANTRACE_ERROR("VideoDecoding", "MPEG-2 TS error: sync byte was not found.");
            return -1;
        }
        m_Packet += kPacketSize;
        if (ReadPacketHeader(m_Bits, m_Pid)) {
            begin = m_Bits.rest().data();
            end = m_Packet;
            return 0;
        }
    }
}

std::uint64_t VMpeg2TransportStream::GetPosition(TBytePointer pointer) {
    return m_Source->GetPosition(m_Buffer.ToRaw(pointer));
}

TBytePointer VMpeg2TransportStream::GetPointer(std::uint64_t position) {
    return m_Source->GetPointer(position);
}

std::uint64_t VMpeg2TransportStream::GetFirstPosition() {
    return m_Source->GetFirstPosition();
}

int VMpeg2TransportStream::ForEachPiece(const TVisitor& visitor, std::uint64_t begin,
                                        std::uint64_t end) {
    return m_Source->ForEachPiece(visitor, begin, end);
}

std::int64_t VMpeg2TransportStream::Release(TBytePointer pointer) {
    m_Bits = {};
    const std::int64_t shift = m_Buffer.ReleaseUpTo(pointer);
    m_Packet = Shifted(m_Packet, shift);
    return shift;
}

int VMpeg2TransportStream::ReadBits(int count, std::uint32_t& value) {
    value = m_Bits.read(std::clamp(count, 0, 32));
    return 0;
}

}  // namespace VideoDecoding

using VideoDecoding::kEndOfData;
using VideoDecoding::TBytePointer;

VVeskMpeg2TransportStreamClipped::VVeskMpeg2TransportStreamClipped(IByteStream* source, int pid,
                                                                   std::uint64_t clipBegin,
                                                                   std::uint64_t clipEnd)
    : VMpeg2TransportStream(source, pid),
      m_ClipBegin(clipBegin),
      m_ClipEnd(clipEnd),
      m_Finished(clipBegin > clipEnd) {}

int VVeskMpeg2TransportStreamClipped::GetNextChunk(TBytePointer& begin, TBytePointer& end) {
    while (!m_Finished) {
        if (const int result = VMpeg2TransportStream::GetNextChunk(begin, end)) return result;
        if (begin == end) {
            VANTRACE_INFO("VeskShared", "o_rpBegin == o_rpEnd o_rpBegin=%s",
                          static_cast<const void*>(begin));
            continue;
        }
        const std::uint64_t beginPosition = GetPosition(begin);
        const std::uint64_t endPosition = beginPosition + (end - begin);
        if (endPosition < m_ClipBegin) continue;

        m_Finished = endPosition > m_ClipEnd;
        if (beginPosition >= m_ClipEnd) break;
        if (beginPosition < m_ClipBegin) begin += m_ClipBegin - beginPosition;
        if (m_Finished) end -= endPosition - m_ClipEnd;
        return 0;
    }
    return kEndOfData;
}
