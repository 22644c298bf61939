/*
 * Sends transport stream packets through file and memory streams and checks that the wanted
 * payload comes out byte for byte. VPackets builds the packets and notes by itself which positions
 * hold that payload, which gives the tests a reference independent of the parser. Streams writes
 * the bytes to a file, opens it and drains a stream chunk by chunk. Open replaces the descriptor
 * in m_File, so a stream should be read to its end before Open is called again.
 */
#include <gmock/gmock.h>

#include "capture/utils/File64.h"
#include "capture/vesk/streams/ByteStream.h"
#include "capture/vesk/streams/TransportStream.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/log/LogCapture.h"

namespace {

using namespace quarnel::test;
using namespace VideoDecoding;

// 291 in decimal. It sits in the low 13 bits of the second and third header bytes, so the bytes 01
// 23 carry it.
constexpr int kPid = 0x123;
constexpr std::size_t kPacket = 188;

/// Random packets: every third of the clock's PID, and every other with an adaptation field.
struct VPackets {
    Bytes m_Bytes = randomBytes(30 * kPacket, 1);
    // Ascending offsets from the start of m_Bytes, not from the start of a packet.
    std::vector<std::size_t> m_PayloadPositions;

    VPackets() {
        for (std::size_t i = 0; i < m_Bytes.size() / kPacket; ++i) {
            // Packets 2, 5, 8 and so on get the other PID, which leaves 20 of the 30 wanted.
            const bool isWanted = i % 3 != 2;
            const bool isAdapted = i % 2 == 1;
            std::uint8_t* packet = &m_Bytes[i * kPacket];
            std::ranges::copy(fromHex(isWanted ? "47 0123" : "47 1001"), packet);
            // 0x10 announces payload only, 0x30 an adaptation field followed by payload.
            packet[3] = isAdapted ? 0x30 : 0x10;
            // The length byte does not count itself, so payload begins at 5 plus this value.
            // Packet 3 gets 183, which puts the start at 188 and leaves no payload at all. The
            // largest other value is 29 * 6 = 174, with nine bytes left.
            if (isAdapted) packet[4] = i == 3 ? 183 : i * 6;
            for (std::size_t at = isAdapted ? 5 + packet[4] : 4; isWanted && at < kPacket; ++at) {
                m_PayloadPositions.push_back(i * kPacket + at);
            }
        }
    }

    // Takes a half-open range of file positions. A range that is empty, reversed or past the end
    // of the file is allowed.
    Bytes PayloadWithin(std::size_t begin, std::size_t end) const {
        Bytes payload;
        for (const std::size_t position : m_PayloadPositions) {
            if (position >= begin && position < end) payload.push_back(m_Bytes[position]);
        }
        return payload;
    }
};

class Streams : public testing::Test {
protected:
    int Open(const Bytes& bytes) {
        writeFile(m_Folder / "data", bytes);
        m_File = VFileDescriptor(FileOpen64((m_Folder / "data").c_str(), O_RDONLY));
        return m_File.Get();
    }

    /// Releases after every `releaseEvery` chunks.
    static Bytes ReadAll(IByteStream& stream, int releaseEvery = 1, int expectedEnd = kEndOfData) {
        Bytes all;
        TBytePointer begin = nullptr, end = nullptr;
        int result = 0;
        for (int count = 1; (result = stream.GetNextChunk(begin, end)) == 0; ++count) {
            all.insert(all.end(), begin, end);
            // Odd counts release the chunk just read, even counts only what lies before it, so a
            // stream has to cope with both. The bytes are copied first because a release may make
            // the pointers stale.
            if (count % releaseEvery == 0) stream.Release(count % 2 ? end : begin);
        }
        EXPECT_EQ(result, expectedEnd);
        // The end must be lasting: asking again gives the same result.
        EXPECT_EQ(stream.GetNextChunk(begin, end), expectedEnd);
        return all;
    }

    TemporaryDirectory m_Folder;
    VFileDescriptor m_File;
    VPackets m_Packets;
};

TEST_F(Streams, AFileArrivesWholeAndStopsAtItsLimit) {
    const Bytes bytes = randomBytes(250, 2);
    VByteStream whole(Open(bytes), 100);
    EXPECT_EQ(ReadAll(whole), bytes);
    // Blocks start at 0, 100 and 200. The earlier ones have been released, so position 199 has no
    // pointer any more.
    EXPECT_EQ(whole.GetFirstPosition(), 200u);
    EXPECT_EQ(whole.GetPointer(199), nullptr);

    VByteStream limited(Open(bytes), 100, 230);
    // There are only three chunks, so a release after every 99 means none at all, and the pieces
    // stay available for the visits below.
    EXPECT_EQ(ReadAll(limited, 99).size(), 230u);
    std::vector<std::size_t> sizes;
    const auto visitor = [&](TBytePointer piece, std::size_t size) {
        EXPECT_EQ(*piece, bytes[limited.GetPosition(piece)]);
        sizes.push_back(size);
        return 0;
    };
    // The range crosses the block borders at 100 and 200: 90 to 100, 100 to 200 and 200 to 210.
    EXPECT_EQ(limited.ForEachPiece(visitor, 90, 210), 0);
    EXPECT_THAT(sizes, testing::ElementsAre(10, 100, 10));
    // One byte past the limit of 230, though the file itself has 250.
    EXPECT_EQ(limited.ForEachPiece(visitor, 90, 231), -1);
}

TEST_F(Streams, ClipsAreExactWhateverTheChunkSize) {
    Mutator random(3);
    // Sizes 1 and 7 split packet headers, 187 and 189 drift against the packets, 1880 holds ten
    // whole packets and 9999 exceeds the file of 5640 bytes.
    for (const std::size_t chunkSize : {1, 7, 100, 187, 188, 189, 400, 1880, 9999}) {
        for (int round = 0; round < 40; ++round) {
            // The first round takes the whole file. In later rounds begin may lie past end, which
            // must give an empty clip and a normal end.
            const std::size_t begin = round == 0 ? 0 : random.below(3000);
            const std::size_t end = round == 0 ? 9999 : random.below(6000);
            VByteStream file(Open(m_Packets.m_Bytes), chunkSize);
            VVeskMpeg2TransportStreamClipped video(&file, kPid, begin, end);
            ASSERT_EQ(ReadAll(video, 1 + round % 4), m_Packets.PayloadWithin(begin, end))
                << "chunks of " << chunkSize << ", clip " << begin << " to " << end;
        }
    }
}

TEST_F(Streams, AlignedChunksAreNeverCopied) {
    // Ten packets a chunk make three chunks of the 30 packets. No packet crosses a border, so the
    // counters of the joining buffer stay at zero.
    VByteStream file(Open(m_Packets.m_Bytes), 10 * kPacket);
    VMpeg2TransportStream video(&file, kPid);
    ReadAll(video);
    EXPECT_EQ(video.GetStatistics(),
              "Mpeg2TransportStream buffer_num_usages=0 buffer_max_size=0 "
              "buffer_num_concatenates=0 aligned_requests=3");
}

TEST_F(Streams, DamagedPacketsAreSkippedAndALostSyncEndsTheStream) {
    Bytes bytes;
    // In turn: the error bit (0x80) set; an adaptation field of 184 bytes, which would put the
    // payload at 189, outside the packet; PID 0x124, or 292; a good packet; and a wrong sync byte,
    // which ends the stream with -1.
    for (const char* start : {"47 8123 10", "47 0123 30 b8", "47 0124 10", "47 0123 10", "46"}) {
        Bytes packet = fromHex(start);
        packet.resize(kPacket, 0xAB);
        bytes.insert(bytes.end(), packet.begin(), packet.end());
    }
    const LogCapture log;
    VByteStreamMemory memory(bytes.data(), bytes.data() + bytes.size());
    VMpeg2TransportStream video(&memory, kPid);
    // Only the fourth packet delivers anything, its 188 bytes less a header of 4.
    EXPECT_EQ(ReadAll(video, 1, -1), Bytes(184, 0xAB));
    // A superset is enough, so further entries, such as one for the overlong adaptation field, do
    // no harm.
    EXPECT_THAT(log.texts(),
                testing::IsSupersetOf({"MPEG-2 TS error: transport error indicator bit was set.",
                                       "MPEG-2 TS warning: unknown packet id (292) was skipped.",
                                       "MPEG-2 TS error: sync byte was not found."}));
}

TEST_F(Streams, DamagedInputYieldsOnlyItsOwnBytes) {
    Mutator mutator(4);
    const LogCapture quiet;
    for (int round = 0; round < 500; ++round) {
        const Bytes bytes = mutator.mutate(m_Packets.m_Bytes);
        // The added 1 keeps the chunk size above zero.
        VByteStream file(Open(bytes), 1 + mutator.below(600));
        VVeskMpeg2TransportStreamClipped video(&file, kPid, mutator.below(500), 5000);
        // Ends on any result but 0, since damaged input may finish normally or with an error.
        for (TBytePointer begin, end; video.GetNextChunk(begin, end) == 0; video.Release(end)) {
            // Checked first, so that the comparison below stays inside bytes.
            ASSERT_LE(video.GetPosition(end), bytes.size());
            ASSERT_TRUE(std::equal(begin, end, bytes.begin() + video.GetPosition(begin)));
        }
    }
}

}  // namespace
