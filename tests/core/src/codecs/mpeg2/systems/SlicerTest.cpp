/*
 * Checks that a transport stream cut into slices stays decodable and complete. The tests make
 * clips, feed their bytes to a Slicer and compare the output with the source by frame hashes,
 * elementary stream, packets or size. Two helpers drive the Slicer: passThrough hands over the
 * input in one go with slice length 0, while slice feeds it piecemeal and starts a new element
 * whenever SLICE_COMPLETE is reported. Both call initialize, then read, then write. The later
 * tests turn to little room, damaged input, a reset between tables, and tables given in advance.
 */
#include "quarnel/codecs/mpeg2/systems/Slicer.h"

#include <gmock/gmock.h>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamEncoder.h"
#include "tests/core/src/codecs/mpeg2/systems/Demultiplexing.h"
#include "tests/support/Mutator.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kPacket = TransportPacket::kSize;
constexpr unsigned short kVideoPID = 0x100;
constexpr unsigned short kMapPID = 0x1000;

/// The first slice of `stream`, which is handed over whole.
Bytes passThrough(Slicer& slicer, ByteSpan stream) {
    Filled input(stream);
    Buffer out;
    EXPECT_TRUE(slicer.initialize(0));
    EXPECT_TRUE(slicer.read(input));
    slicer.write(out);
    return storedBytes(out);
}

// Feeds the stream in steps of 1001 bytes, which is five packets and 61 bytes, so the steps end at
// shifting places within packets. The last element holds whatever follows the last completed
// slice; an empty stream gives one empty slice.
std::vector<Bytes> slice(const Bytes& stream, std::uint64_t sliceLength, unsigned int room) {
    Slicer slicer;
    slicer.initialize(sliceLength);
    std::vector<Bytes> slices(1);
    Bytes out(room);
    for (std::size_t at = 0; at < stream.size(); at += 1001) {
        slicer.read(&stream[at], std::min<std::size_t>(1001, stream.size() - at));
        unsigned int length;
        Slicer::StatusEnum status;
        // Drains the slicer before the next step. The length alone can't end the loop, because a
        // call that completes a slice with no bytes may have more output behind it.
        do {
            status = slicer.write(out.data(), room, length);
            slices.back().insert(slices.back().end(), out.begin(), out.begin() + length);
            if (status == Slicer::SLICE_COMPLETE) slices.emplace_back();
        } while (length > 0 || status == Slicer::SLICE_COMPLETE);
    }
    return slices;
}

TEST(Slicer, EachSliceDecodesAloneAndTheFramesAddUp) {
    // Forty audio streams make a map table of several packets.
    std::string manyStreams = "-map 0:v";
    for (int i = 0; i < 40; ++i) manyStreams += " -map 1:a";
    for (const test::ClipRecipe& recipe :
         {test::ClipRecipe{.bFrames = 2},
          {.video = "mpeg2video", .audio = "mp2", .options = manyStreams + " -b:a 32k"}}) {
        const test::Clip clip(recipe);
        const std::vector<Bytes> slices = slice(clip.bytes(), 1, 1000);
        EXPECT_GE(slices.size(), 3u);

        std::vector<std::string> frames;
        for (const Bytes& bytes : slices) {
            const test::Clip alone(bytes);
            // Each slice must repeat the tables for all its streams: one video, and in the second
            // recipe forty audio streams beside it.
            EXPECT_EQ(test::probe(alone.path(), "stream").size(), recipe.audio.empty() ? 1u : 41u);
            for (const std::string& hash : test::frameHashes(alone.path())) frames.push_back(hash);
        }
        EXPECT_EQ(frames, test::frameHashes(clip.path()));
    }
}

/// The video of a clip in PES packets of so many bytes, wherever its pictures begin.
Bytes packetize(const test::Clip& clip, std::size_t length) {
    const Bytes tables = clip.bytes();
    const Bytes video = test::extractStream(clip.path());
    TransportStreamEncoder multiplexer;
    // The clip's first three packets hold its tables and are kept as they are; the video is then
    // multiplexed anew behind them, on the PID which the map already names.
    Filled stream(ByteSpan(tables).first(3 * kPacket));
    std::uint64_t pts = 0;
    for (ByteSpan rest = video; !rest.empty(); rest = rest.subspan(std::min(length, rest.size()))) {
        Filled payload(rest.first(std::min(length, rest.size())));
        PESPacket packet(&payload, 0xE0, true, pts += 900, false, 0);
        multiplexer.encode(packet, kVideoPID, stream);
    }
    return storedBytes(stream);
}

TEST(Slicer, CutsPacketsAmidstWhichAnAccessPointLies) {
    for (const char* const video : {"mpeg2video", "libx264"}) {
        const test::Clip clip({.video = video, .frames = 100});
        const Bytes elementary = test::extractStream(clip.path());
        // Each occurrence of these four bytes in the elementary stream counts as one access point,
        // and with a slice length of 1 each must open a slice of its own.
        const Bytes header =
            test::fromHex(video == std::string("libx264") ? "00000167" : "000001B3");
        std::size_t accessPoints = 0;
        for (ByteSpan rest = elementary; !rest.empty(); rest = rest.subspan(1)) {
            accessPoints +=
                std::ranges::equal(rest.first(std::min(rest.size(), header.size())), header);
        }
        // A picture over several packets, headers that two share, and several pictures in one.
        for (const std::size_t length : {151, 152, 156, 158, 184, 1000, 1001, 4000, 9000}) {
            SCOPED_TRACE(video + (" " + std::to_string(length)));
            Bytes all;
            const std::vector<Bytes> slices = slice(packetize(clip, length), 1, 1000);
            EXPECT_EQ(slices.size(), accessPoints);
            for (const Bytes& bytes : slices) {
                const auto packets = demultiplex<TransportStreamDecoder>(bytes);
                const Bytes part = joinPayloads(packets.at(kVideoPID));
                // Fewer than ten bytes may precede the header. If it is missing, the search yields
                // the end of the part, so a part of ten bytes or more fails here as well.
                EXPECT_LT(std::ranges::search(part, header).begin() - part.begin(), 10);
                all.insert(all.end(), part.begin(), part.end());
            }
            // Joined together, the slices must give back the elementary stream, so no byte may be
            // lost or doubled where a PES packet was cut in two.
            EXPECT_TRUE(all == elementary);
        }
    }
}

TEST(Slicer, TakesTheTablesOfARecordingThatWasJoinedOn) {
    Bytes joined;
    std::vector<std::string> expected;
    for (const char* video : {"mpeg2video", "libx264"}) {
        // The second recording uses other PIDs, so a slice of it that carried the first
        // recording's map would not decode.
        const std::string pid = video == std::string("libx264") ? "0x200" : "0x100";
        const test::Clip clip({.video = video, .options = "-mpegts_start_pid " + pid});
        std::ranges::copy(clip.bytes(), std::back_inserter(joined));
        std::ranges::copy(test::frameHashes(clip.path()), std::back_inserter(expected));
    }
    std::vector<std::string> frames;
    for (const Bytes& bytes : slice(joined, 1, 1000)) {
        std::ranges::copy(test::frameHashes(test::Clip(bytes).path()), std::back_inserter(frames));
    }
    EXPECT_EQ(frames, expected);
}

TEST(Slicer, RefusesTooLittleRoomWithoutLoss) {
    const Bytes stream = test::Clip(test::ClipRecipe()).bytes();
    Slicer slicer;
    Buffer out;
    EXPECT_EQ(slicer.write(out), Slicer::NOT_INITIALIZED);
    ASSERT_TRUE(slicer.initialize(0));
    ASSERT_TRUE(slicer.read(stream.data(), stream.size()));
    unsigned char little[400];
    unsigned int length;
    // 400 bytes hold two packets and a bit, which is refused, while the 564 used below hold three.
    // The refusal must not consume anything: the next write still gives the whole stream.
    EXPECT_EQ(slicer.write(little, sizeof little, length), Slicer::INVALID_ARGUMENTS);
    EXPECT_EQ(slicer.write(out), Slicer::NEED_MORE_DATA);
    EXPECT_THAT(slice(stream, 0, 564), testing::ElementsAre(storedBytes(out)));
}

TEST(Slicer, GivesWholePacketsForDamagedInput) {
    const Bytes valid = test::Clip({.width = 64, .height = 48}).bytes();
    test::Mutator mutator(143);
    for (int round = 0; round < 200; ++round) {
        for (const Bytes& bytes : slice(mutator.mutate(valid), 2000, 1000)) {
            // Whatever the damage does to the packet borders, the slices consist of whole packets
            // of 188 bytes.
            EXPECT_EQ(bytes.size() % kPacket, 0u);
        }
    }
}

TEST(Slicer, FindsThePacketsAgainAfterLostBytes) {
    Bytes stream = test::Clip(test::ClipRecipe()).bytes();
    Slicer sound, damaged;
    const Bytes expected = passThrough(sound, stream);
    stream.erase(stream.begin() + 10 * kPacket + 50, stream.begin() + 10 * kPacket + 57);
    // The seven bytes are cut out of the eleventh packet, which shifts all that follow. The slicer
    // has to find the packet borders again at the cost of two packets, and no more.
    EXPECT_EQ(passThrough(damaged, stream).size(), expected.size() - 2 * kPacket);
}

TEST(Slicer, StartsAfterAResetBetweenTheTwoTables) {
    const Bytes stream = test::Clip(test::ClipRecipe()).bytes();
    Slicer fresh, interrupted;
    passThrough(interrupted, ByteSpan(stream).first(2 * kPacket));  // SDT and PAT
    interrupted.reset();
    // The association table read before the reset must not linger: the output has to match that of
    // a slicer which never saw those two packets.
    EXPECT_TRUE(passThrough(interrupted, stream) == passThrough(fresh, stream));
}

TEST(Slicer, UsesGivenTablesAndNumbersTheirPacketsOn) {
    ProgramAssociationTable association;
    association.setTransportStreamID(1);
    association.addSection(0, {{0, 0x10}, {1, kMapPID}});
    ProgramMapTable program;
    program.setProgramNumber(1);
    program.addElementaryStream(kVideoPID, 0x10, {});  // MPEG-4 part 2
    Slicer unsupported, slicer;
    Buffer out;
    ASSERT_TRUE(unsupported.initialize(0, association, program));
    // The stream type is judged from the given map, before any stream data has been read.
    EXPECT_EQ(unsupported.write(out), Slicer::UNSUPPORTED_VIDEO);

    // The stream lacks its first tables, and ends with a clock on the PID of the map.
    program.addElementaryStream(kVideoPID, 0x1B, {});
    ASSERT_TRUE(slicer.initialize(0, association, program));
    Bytes stream = test::Clip(test::ClipRecipe()).bytes();
    // The fourth byte, 0x20, announces an adaptation field and no payload. Its length 0xb7 is 183,
    // which with the length byte and the four header bytes fills all 188.
    Bytes clock = test::fromHex("47100020 b7 10 000000007e00");
    clock.resize(kPacket, 0xFF);
    stream.insert(stream.end(), clock.begin(), clock.end());
    const Bytes result = passThrough(slicer, ByteSpan(stream).subspan(3 * kPacket));
    // Three packets are withheld from the input and two come from the given tables, so the result
    // is one packet shorter than the stream. The tables must outlast the second initialize, the
    // one inside passThrough.
    EXPECT_EQ(result.size(), stream.size() - kPacket);

    std::map<unsigned short, int> counted;
    for (ByteSpan rest = result; !rest.empty(); rest = rest.subspan(kPacket)) {
        const TransportPacket packet(rest.first<kPacket>());
        if (packet.pid() != kAssociationPID && packet.pid() != kMapPID) continue;
        counted[packet.pid()] += packet.hasPayload();
        // The counter sits in the low four bits and rises with payloads alone: the first packet of
        // a PID has 0, the seventeenth 0 again. The clock packet adds nothing to the count, so it
        // must repeat the number of the map packet before it.
        EXPECT_EQ(rest[3] % 16, (counted[packet.pid()] - 1) % 16);
    }
    EXPECT_GT(counted[kMapPID], 2);
}

}  // namespace
}  // namespace quarnel::codecs::mpeg2
