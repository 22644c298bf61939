#pragma once

#include "capture/vesk/streams/ContiguousBuffer.h"
#include "capture/vesk/streams/IByteStream.h"
#include "libs/bytes/BitReader.h"

namespace VideoDecoding {

/// Delivers, a packet a chunk, the payloads of one PID of an MPEG-2 transport stream. Positions are
/// those of the borrowed source. A chunk is valid until the next call.
///
/// Damaged packets are logged and skipped; a lost sync byte ends the stream with -1.
class VMpeg2TransportStream : public IByteStream {
public:
    static constexpr int kPacketSize = 188;

    VMpeg2TransportStream(IByteStream* source, int pid);

    using IByteStream::ForEachPiece;

    int GetNextChunk(TBytePointer& begin, TBytePointer& end) override;
    std::uint64_t GetPosition(TBytePointer pointer) override;
    TBytePointer GetPointer(std::uint64_t position) override;
    std::uint64_t GetFirstPosition() override;
    int ForEachPiece(const TVisitor& visitor, std::uint64_t begin, std::uint64_t end) override;
    std::int64_t Release(TBytePointer pointer) override;

    /// Reads up to 32 bits, highest first, of the payload just delivered; zeros past its end or
    /// after a release. Always 0.
    int ReadBits(int count, std::uint32_t& value);

    /// How often packets had to be copied.
    std::string GetStatistics() const { return m_Buffer.GetStatistics(); }

private:
    IByteStream* m_Source;
    int m_Pid;
    VContiguousBuffer m_Buffer;
    TBytePointer m_Packet = nullptr;  ///< The next to be read.
    quarnel::bytes::BitReader m_Bits;
};

}  // namespace VideoDecoding

/// A transport stream that delivers only what lies at the positions [clipBegin, clipEnd).
class VVeskMpeg2TransportStreamClipped : public VideoDecoding::VMpeg2TransportStream {
public:
    VVeskMpeg2TransportStreamClipped(IByteStream* source, int pid, std::uint64_t clipBegin,
                                     std::uint64_t clipEnd);

    int GetNextChunk(VideoDecoding::TBytePointer& begin, VideoDecoding::TBytePointer& end) override;

private:
    std::uint64_t m_ClipBegin;
    std::uint64_t m_ClipEnd;
    bool m_Finished;
};
