/*
 * Checks the path from PES packets and tables to transport packets and back. Streams come from
 * ffmpeg clips, from the Multiplex helper around TransportStreamEncoder, or from bytes put
 * together by hand; tests then damage, double, shorten or join them. Most are demultiplexed by
 * both the forward and the reverse decoder, which must agree on payloads, timestamps and offsets.
 * Further tests cover the limits on packets held in assembly, and the two parts StreamClock and
 * Continuity, which are fed single packets.
 */
#include <gmock/gmock.h>

#include <numeric>

#include "core/src/codecs/mpeg2/systems/transport/Continuity.h"
#include "core/src/codecs/mpeg2/systems/transport/PacketSupply.h"
#include "core/src/codecs/mpeg2/systems/transport/StreamClock.h"
#include "libs/bytes/ByteWriter.h"
#include "quarnel/codecs/mpeg2/systems/RegistrationDescriptor.h"
#include "quarnel/codecs/mpeg2/systems/TransportReverseStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamEncoder.h"
#include "tests/core/src/codecs/mpeg2/systems/Demultiplexing.h"
#include "tests/support/Mutator.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::codecs::mpeg2 {
namespace {

using testing::ElementsAre;
using testing::Key;

constexpr int kVideoPID = 0x100;
constexpr int kOtherPID = 0x101;
constexpr int kMapPID = 0x1000;
constexpr std::size_t kPacket = 188;

/// Writes streams for the tests to read.
struct Multiplex {
    Multiplex() { encoder.initialize(); }

    // Maps program 0 to PID 0x10, where the network information belongs, and program 1 to kMapPID.
    // The map passed in should therefore be that of program 1.
    void addTables(const ProgramMapTable& map) {
        ProgramAssociationTable programs;
        programs.setTransportStreamID(7);
        programs.addSection(0, {{0, 0x10}, {1, kMapPID}});
        EXPECT_TRUE(encoder.encode(programs, out));
        EXPECT_TRUE(encoder.encode(map, kMapPID, out));
    }

    // The PES header takes 14 bytes, 9 fixed and 5 for the timestamp, which the sizes in the tests
    // below take into account.
    void add(int pid, std::uint8_t streamID, ByteSpan bytes, std::uint64_t pts,
             AdaptationField* field = nullptr) {
        Filled payload(bytes);
        PESPacket packet(&payload, streamID, true, pts, false, 0);
        EXPECT_TRUE(field ? encoder.encode(packet, *field, pid, out)
                          : encoder.encode(packet, pid, out));
    }

    Bytes bytes() const { return storedBytes(out); }

    TransportStreamEncoder encoder;
    Buffer out;
};

ProgramMapTable videoAndMetadata() {
    // Stream type 0x06 says no more than that the data is private. The registration descriptor
    // identifies its format, by which ffmpeg reports the stream as klv.
    RegistrationDescriptor klv;
    klv.setFormatIdentifier(0x4B4C5641);
    ProgramMapTable map;
    map.setProgramNumber(1);
    map.setPCRPID(kVideoPID);
    map.addElementaryStream(kVideoPID, 0x1B, {});
    map.addElementaryStream(kOtherPID, 0x06, {klv});
    return map;
}

TEST(TransportStream, GivesWhatFfmpegGivesInBothDirections) {
    // A constant rate brings null packets, and clock packets in the middle of pictures.
    for (const char* options : {"", "-muxrate 2M -pcr_period 3", "-omit_video_pes_length 0"}) {
        SCOPED_TRACE(options);
        const test::Clip clip({.audio = "mp2", .bFrames = 2, .options = options});
        const Deliveries ours = demultiplex<TransportStreamDecoder>(clip.bytes());
        EXPECT_EQ(joinPayloads(ours.at(kVideoPID)), test::extractStream(clip.path(), "v:0"));
        EXPECT_EQ(joinPayloads(ours.at(kOtherPID)), test::extractStream(clip.path(), "a:0"));
        // The reverse decoder's deliveries are compared as a whole, offsets and timestamps
        // included.
        EXPECT_TRUE(demultiplex<TransportReverseStreamDecoder>(clip.bytes()) == ours);

        const auto pictures = test::probePackets(clip.path());
        std::size_t count = 0;
        for (const Delivery& fragment : ours.at(kVideoPID)) {
            // A fragment with a timestamp begins a picture, and one without continues the picture
            // before. The index therefore moves on within this branch, and the position below is
            // looked up at count - 1.
            if (fragment.pts) {
                EXPECT_EQ(fragment.pts, pictures.at(count).pts);
                // A stream leaves out the DTS where it equals the PTS, so the PTS stands in for
                // it.
                EXPECT_EQ(fragment.dts.value_or(*fragment.pts), pictures.at(count++).dts);
            }
            EXPECT_EQ(pictures.at(count - 1).position, fragment.offset);
        }
        EXPECT_EQ(count, 30u);
    }
}

TEST(TransportStream, FfmpegReadsOurMultiplexOfVideoAndKLV) {
    // Lossless noise makes pictures too long for the length field.
    const test::Clip source({.width = 352,
                             .height = 288,
                             .frames = 6,
                             .options = "-vf noise=alls=40:allf=t -qp 0 -preset ultrafast"});
    const Bytes video = test::extractStream(source.path());
    ByteSpan rest = video;
    Multiplex multiplex;
    Bytes allKLV;
    for (const auto& picture : test::probePackets(source.path())) {
        ASSERT_GT(picture.size, 65536u);
        // The 16 bytes of the key are followed by a length in long form: 81 says that one byte of
        // length follows, and c8 is 200, the number of random bytes added below.
        Bytes klv = test::fromHex("060e2b34020b01010e01030101000000 81 c8");
        for (const std::uint8_t byte : test::randomBytes(200, picture.size)) klv.push_back(byte);
        allKLV.insert(allKLV.end(), klv.begin(), klv.end());

        AdaptationField clock;
        // The clock runs 9000 ticks of 90 kHz, a tenth of a second, ahead of the picture's
        // presentation.
        clock.setProgramClockReference(*picture.pts - 9000, 0);
        multiplex.addTables(videoAndMetadata());
        multiplex.add(kVideoPID, 0xE0, rest.first(picture.size), *picture.pts, &clock);
        multiplex.add(kOtherPID, 0xBD, klv, *picture.pts);
        multiplex.encoder.insertNullPackets(multiplex.out, 2);
        rest = rest.subspan(picture.size);
    }
    const test::Clip ours(multiplex.bytes());
    const auto streams = test::probe(ours.path(), "stream");
    ASSERT_EQ(streams.size(), 2u);
    EXPECT_EQ(streams[0].at("codec_name"), "h264");
    EXPECT_EQ(streams[1].at("codec_name"), "klv");
    EXPECT_EQ(test::extractStream(ours.path(), "d:0"), allKLV);
    EXPECT_THAT(test::frameHashes(ours.path()),
                testing::AllOf(testing::SizeIs(6), test::frameHashes(source.path())));
}

TEST(TransportStream, StuffsAndCountsPackets) {
    Multiplex multiplex;
    for (const std::size_t size : {184, 183, 185}) {
        // With the 14 bytes of header taken off, the PES packets have exactly these sizes, around
        // the 184 bytes that one transport packet can carry.
        multiplex.add(kOtherPID, 0xBD, Bytes(size - 14), 0);
    }
    AdaptationField empty;
    multiplex.encoder.encode(empty, kOtherPID, multiplex.out);
    const Bytes stream = multiplex.bytes();
    std::vector<std::string> starts;
    for (std::size_t at = 0; at < stream.size(); at += kPacket) {
        starts.push_back(test::toHex(ByteSpan(stream).subspan(at, 7)));
    }
    // 184 bytes need no stuffing. 183 leave one byte, filled by an adaptation field of length 00.
    // 185 spill one byte into a second packet, whose field of 0xb6 = 182 bytes pads the rest. The
    // field on its own takes 0xb7 = 183 bytes and, having no payload, repeats counter 3.
    EXPECT_THAT(starts, ElementsAre("47410110000001", "47410131000000", "47410112000001",
                                    "47010133b600ff", "47010123b700ff"));
}

TEST(TransportStream, ReportsTablesAndFieldsBeforePayloads) {
    ProgramMapTable map = videoAndMetadata();
    Filled longLoop(Bytes(400, 3));
    map.setProgramInformation(longLoop, 400);
    AdaptationField field;
    field.setRandomAccessIndicator(true);
    Multiplex multiplex;
    // Five sync bytes that begin no packet: the decoder has to find the real start behind them.
    appendBytes(multiplex.out, Bytes(5, 0x47));
    multiplex.addTables(map);
    multiplex.add(kOtherPID, 0xBD, Bytes(10), 0, &field);

    TransportStreamDecoder decoder;
    DecodedTypeEnum type{};
    unsigned short pid = 0;
    decoder.setBaseOffset(1000);
    decoder.read(multiplex.out, multiplex.out.getLength());
    Buffer payload;
    PESPacket packet(&payload);
    decoder.add(&packet);
    std::vector<std::tuple<int, int, int>> items;
    for (std::uint64_t offset = 0; decoder.decode(type, pid, offset) == 0;) {
        // The base offset of 1000 and the five stray bytes are taken off, so that the first packet
        // counts as 0.
        items.emplace_back(type, pid, offset - 1005);
    }
    using testing::FieldsAre;
    // The association fills one packet and the long map three, so the PES packet begins in the
    // fifth. A table is reported at the packet where it starts, and the adaptation field comes
    // ahead of the payload it shares a packet with.
    EXPECT_THAT(items, ElementsAre(FieldsAre(0, 0, 0), FieldsAre(1, kMapPID, kPacket),
                                   FieldsAre(2, kOtherPID, 4 * kPacket),
                                   FieldsAre(3, kOtherPID, 4 * kPacket)));

    unsigned short programNumber = 0;
    std::list<Descriptor> descriptors;
    ASSERT_TRUE(decoder.getProgramNumber(programNumber, kMapPID));
    ASSERT_TRUE(decoder.get(map, programNumber));
    ASSERT_TRUE(map.getElementaryStreamInformation(descriptors, kOtherPID));
    EXPECT_TRUE(RegistrationDescriptor().set(descriptors.front()));
    field.reset();
    EXPECT_TRUE(decoder.get(field, kOtherPID));
    EXPECT_TRUE(field.getRandomAccessIndicator());

    // A reset drops the tables, the fields and the hold on the finished packet, which can then be
    // taken out of the decoder.
    decoder.reset();
    PESPacket* held = nullptr;
    EXPECT_FALSE(decoder.get(map, 1));
    EXPECT_FALSE(decoder.get(field, kOtherPID));
    EXPECT_FALSE(decoder.get(held, kOtherPID));
    EXPECT_TRUE(decoder.remove(&packet));
}

TEST(TransportStream, ReadsATableThatEndsInThePacketWhereTheNextBegins) {
    ProgramMapTable map = videoAndMetadata();
    Filled loop(Bytes(400, 3));
    map.setProgramInformation(loop, 400);
    Multiplex multiplex;
    multiplex.addTables(videoAndMetadata());
    const Bytes associations = toBytes(ByteSpan(multiplex.bytes()).first(kPacket));

    Bytes section;
    map.write(section);
    // The section has 432 bytes. The first packet takes 183 after its pointer byte and the second
    // 184, which leaves 65 for the third.
    const std::uint8_t restLength = section.size() - 183 - 184;
    Bytes stream = associations;
    bytes::ByteWriter out(stream);
    out.u32(0x47500010).u8(0).bytes(ByteSpan(section).first(183));
    out.u32(0x47100011).bytes(ByteSpan(section).subspan(183, 184));
    // The pointer byte gives the length of the old section's rest, and the new section starts
    // right after it: 65 and 118 bytes fill the packet.
    out.u32(0x47500012).u8(restLength).bytes(ByteSpan(section).last(restLength));
    // The association stands at both ends, so each decoder meets it before the map, whichever way
    // it reads.
    out.bytes(ByteSpan(section).first(183 - restLength)).bytes(associations);

    TransportStreamDecoder forwards;
    TransportReverseStreamDecoder backwards;
    for (TransportDemultiplexer* decoder :
         std::initializer_list<TransportDemultiplexer*>{&forwards, &backwards}) {
        demultiplex(*decoder, stream);
        ProgramMapTable found;
        Buffer information;
        ASSERT_TRUE(decoder->get(found, 1));
        found.getProgramInformation(information);
        EXPECT_EQ(information.getLength(), 400u);
    }
}

TEST(TransportStream, FiltersByProgramAndByPID) {
    const test::Clip clip(
        {.audio = "mp2", .options = "-program program_num=1:st=0 -program program_num=2:st=1"});
    TransportStreamDecoder byProgram;
    byProgram.setProgramNumber(2);
    EXPECT_THAT(demultiplex(byProgram, clip.bytes()), ElementsAre(Key(kOtherPID)));
    TransportStreamDecoder byPID;
    byPID.setSinglePID(kVideoPID);
    EXPECT_THAT(demultiplex(byPID, clip.bytes()), ElementsAre(Key(kVideoPID)));

    TransportReverseStreamDecoder reverse;
    reverse.setProgramNumber(1);
    EXPECT_THAT(demultiplex(reverse, clip.bytes()), ElementsAre(Key(kVideoPID)));
    // The filters are changed after a reset, so the same decoder can read the clip again from its
    // end.
    reverse.reset();
    reverse.clearProgramNumber();
    reverse.ignorePIDs({kVideoPID});
    EXPECT_THAT(demultiplex(reverse, clip.bytes()), ElementsAre(Key(kOtherPID)));
}

TEST(TransportStream, FollowsAProgramIntoAJoinedRecording) {
    Bytes joined = test::Clip({.bFrames = 2}).bytes();
    // The second recording moves program 1 to another map PID and its video to another PID. The
    // decoder has to take up the new association table to find either.
    const test::Clip next({.options = "-mpegts_transport_stream_id 9 -mpegts_pmt_start_pid 0x1100 "
                                      "-mpegts_start_pid 0x200"});
    bytes::ByteWriter(joined).bytes(next.bytes());
    TransportStreamDecoder decoder;
    decoder.setProgramNumber(1);
    EXPECT_EQ(joinPayloads(demultiplex(decoder, joined)[0x200]),
              test::extractStream(next.path(), "v:0"));
}

TEST(TransportStream, KeepsLongVideoWhoseHeaderSpansTwoPackets) {
    const Bytes picture = test::randomBytes(70'000, 1);
    AdaptationField field;
    // The field takes 177 bytes with its length and flags, leaving 7 of the packet's 184 for a PES
    // header of 14.
    field.setPaddingLength(175);
    Multiplex multiplex;
    multiplex.add(kVideoPID, 0xE0, picture, 0x1'2345'6789, &field);
    const Bytes unbounded = multiplex.bytes();
    // The picture exceeds what the length field can state. It is tried with the length left open
    // and with the length modulo 65536, and both must give the same picture.
    for (const Bytes& stream : {unbounded, test::withWrappedLengths(unbounded)}) {
        const Deliveries ours = demultiplex<TransportStreamDecoder>(stream);
        EXPECT_EQ(joinPayloads(ours.at(kVideoPID)), picture);
        EXPECT_EQ(ours.at(kVideoPID).front().pts, 0x1'2345'6789);
        EXPECT_TRUE(demultiplex<TransportReverseStreamDecoder>(stream) == ours);
    }
}

/// Two pictures of `size` bytes. The stream states their lengths modulo 65536.
Bytes twoPictures(std::size_t size) {
    Multiplex multiplex;
    // The timestamp also picks the random content, so tests can build the same picture again from
    // its number.
    for (const int pts : {0, 1}) multiplex.add(kVideoPID, 0xE0, test::randomBytes(size, pts), pts);
    return test::withWrappedLengths(multiplex.bytes());
}

// The header adds 8 bytes after the length field: 65,828 + 8 - 65,536 = 300, and 65,530 + 8 -
// 65,536 = 2. Such a length can't tell the end of a picture, so the data after it must be
// delivered as well.
TEST(TransportStream, GivesVideoWholeAndWhatFollowsALengthThatHasWrapped) {
    // The last two state 300 bytes, and 2, which end within the header.
    for (const std::size_t size : {5'000, 65'828, 65'530}) {
        SCOPED_TRACE(size);
        const Bytes stream = twoPictures(size);
        const Deliveries ours = demultiplex<TransportStreamDecoder>(stream);
        EXPECT_TRUE(demultiplex<TransportReverseStreamDecoder>(stream) == ours);
        Bytes both = test::randomBytes(size, 0);
        bytes::ByteWriter(both).bytes(test::randomBytes(size, 1));
        EXPECT_EQ(joinPayloads(ours.at(kVideoPID)), both);
        // Where the length holds true, each picture comes as one delivery. Where it has wrapped,
        // the count differs, though the joined payload is the same.
        EXPECT_EQ(ours.at(kVideoPID).size() == 2, size == 5'000);
    }
}

TEST(TransportStream, VideoWithoutItsStartDoesNotFollowThePictureBefore) {
    for (const std::size_t size : {5'000, 65'828}) {
        Bytes stream = twoPictures(size);
        // Both pictures take equally many packets, so the middle of the stream is the sync byte of
        // the second picture's first packet. Without that packet its remaining data has no header,
        // and must be dropped instead of extending the first picture.
        stream[stream.size() / 2] = 0;
        for (const auto& ours : {demultiplex<TransportStreamDecoder>(stream),
                                 demultiplex<TransportReverseStreamDecoder>(stream)}) {
            EXPECT_EQ(joinPayloads(ours.at(kVideoPID)), test::randomBytes(size, 0));
        }
    }
}

TEST(TransportStream, LosesOnlyTheDamagedPacket) {
    Multiplex multiplex;
    for (int pts = 0; pts < 3; ++pts) multiplex.add(kOtherPID, 0xBD, Bytes(700), pts);
    Bytes stream = multiplex.bytes();
    // 700 bytes and 14 of header take four packets, so this wipes the sync byte of the second
    // packet of the middle PES packet. The PES packets on either side, at packets 0 and 8, must
    // come through.
    stream[5 * kPacket] = 0;
    for (const auto& ours : {demultiplex<TransportStreamDecoder>(stream),
                             demultiplex<TransportReverseStreamDecoder>(stream)}) {
        EXPECT_THAT(ours.at(kOtherPID), ElementsAre(Delivery{0, 0, {}, Bytes(700)},
                                                    Delivery{8 * kPacket, 2, {}, Bytes(700)}));
    }
}

TEST(TransportStream, AnOutageDoesNotJoinTheRestsOfTwoPackets) {
    Multiplex multiplex;
    for (int pts = 0; pts < 3; ++pts) multiplex.add(kOtherPID, 0xBD, Bytes(700, pts), pts);
    Bytes stream = multiplex.bytes();
    // Cuts out the last two packets of the first PES packet and the first two of the second. The
    // four that remain would add up to the stated length, so the gap in the counters has to tell
    // that they don't belong together.
    stream.erase(stream.begin() + 2 * kPacket, stream.begin() + 6 * kPacket);
    for (const auto& ours : {demultiplex<TransportStreamDecoder>(stream),
                             demultiplex<TransportReverseStreamDecoder>(stream)}) {
        // Four packets are gone, so the third PES packet starts at packet 4 instead of 8.
        EXPECT_THAT(ours.at(kOtherPID), ElementsAre(Delivery{4 * kPacket, 2, {}, Bytes(700, 2)}));
    }
}

TEST(TransportStream, APacketSentTwiceCountsOnce) {
    Multiplex multiplex;
    Bytes payload(700);
    // The bytes differ along the payload, so data taken twice or out of place would show.
    std::iota(payload.begin(), payload.end(), 0);
    multiplex.add(kOtherPID, 0xE0, payload, 0);
    const Bytes once = multiplex.bytes();
    Bytes twice;
    for (std::size_t at = 0; at < once.size(); at += kPacket) {
        for (int i = 0; i < 2; ++i) {
            twice.insert(twice.end(), once.begin() + at, once.begin() + at + kPacket);
        }
    }
    // A copy carries the same counter as its original. Counted as new, it would double the payload
    // or look like a loss.
    for (const auto& ours : {demultiplex<TransportStreamDecoder>(twice),
                             demultiplex<TransportReverseStreamDecoder>(twice)}) {
        ASSERT_EQ(ours.at(kOtherPID).size(), 1u);
        EXPECT_EQ(ours.at(kOtherPID)[0].payload, payload);
    }
}

/// On each of `count` PIDs, a packet that begins and never ends.
Bytes unfinishedPackets(int count) {
    Multiplex multiplex;
    Bytes stream;
    for (int pid = 16; pid < 16 + count; ++pid) {
        multiplex.add(pid, 0xBD, Bytes(200), 0);
        // Takes both packets out of the buffer but keeps the first, so the PES packet of 214 bytes
        // stops after 184.
        const Bytes both = takeUnreadBytes(multiplex.out);
        stream.insert(stream.end(), both.begin(), both.begin() + kPacket);
    }
    return stream;
}

TEST(TransportStream, UnfinishedPacketsCannotFillThePool) {
    const Bytes stream = unfinishedPackets(513);
    TransportStreamDecoder decoder;
    decoder.initialize();
    decoder.read(stream.data(), stream.size());
    std::list<Buffer> payloads;
    // Lists keep their elements in place as they grow. The decoder holds pointers to the packets,
    // and these hold pointers to the payloads, which a vector would move.
    std::list<PESPacket> pool;
    PESPacket* packet = nullptr;
    for (unsigned short pid = 0; decoder.decode(packet, pid) == DecodeStatusEnum::NEED_PACKET;) {
        decoder.add(&pool.emplace_back(&payloads.emplace_back()));
    }
    // The first packet is still held for an unfinished payload and can't be taken back, while the
    // last one is free.
    EXPECT_FALSE(decoder.remove(&pool.front()));
    EXPECT_TRUE(decoder.remove(&pool.back()));
}

TEST(TransportStream, ASupplyGivesUpUnfinishedPacketsAtItsLimit) {
    // 600 PIDs each open a packet and never finish it, and five rounds repeat this. The complete
    // packet comes last, so it is reached only if the supply gives up some of the others.
    const Bytes hostile = unfinishedPackets(600);
    Multiplex multiplex;
    for (int round = 0; round < 5; ++round) appendBytes(multiplex.out, hostile);
    multiplex.add(kOtherPID, 0xBD, Bytes(700), 5);

    PacketSupply supply;
    TransportStreamDecoder decoder;
    decoder.initialize();
    decoder.read(multiplex.out, multiplex.out.getLength());
    unsigned short pid = 0;
    std::uint64_t offset = 0;
    const PESPacket* packet = supply.decode(decoder, pid, offset);
    ASSERT_TRUE(packet);
    EXPECT_EQ(packet->getPayload()->getLength(), 700);
    // The supply stays at 512 packets although 600 PIDs ask for one.
    EXPECT_EQ(supply.size(), 512u);
}

// Scanning the waiting packets anew for each chunk would take minutes.
TEST(TransportStream, TheBackwardQueueIsBounded) {
    Multiplex multiplex;
    // The payload and its header fill 120,101 transport packets, a little more than the 120,000
    // deliveries expected from the reverse decoder.
    multiplex.add(kVideoPID, 0xE0, Bytes(184 * 120'100), 0);
    EXPECT_EQ(demultiplex<TransportReverseStreamDecoder>(multiplex.bytes()).at(kVideoPID).size(),
              120'000u);
}

TEST(TransportStream, SurvivesDamage) {
    const Bytes stream = test::Clip({.audio = "mp2", .frames = 3}).bytes();
    test::Mutator mutator(4);
    // Each damaged stream is read in two ways by each decoder. The deliveries must be the same
    // both times, whatever the damage makes of them.
    for (int round = 0; round < 300; ++round) {
        const Bytes damaged = mutator.mutate(stream);
        EXPECT_TRUE(demultiplex<TransportStreamDecoder>(damaged, 400) ==
                    demultiplex<TransportStreamDecoder>(damaged));
        EXPECT_TRUE(demultiplex<TransportReverseStreamDecoder>(damaged, 400) ==
                    demultiplex<TransportReverseStreamDecoder>(damaged));
    }
}

/// What the clock tells of a packet with a reference every 0.1 s, from the first to the last.
std::vector<std::optional<StreamClock::Time>> count(StreamClock& clock, int pid,
                                                    std::uint32_t first, std::uint32_t last) {
    StreamChoice video;
    std::vector<std::optional<StreamClock::Time>> times;
    for (std::uint32_t ticks = first; ticks <= last; ticks += 9000) {
        // A packet without payload: 0x20 announces an adaptation field, 183 its length, and 0x10
        // the clock reference within it.
        std::array<std::uint8_t, kPacket> packet{0x47, 0, 0, 0x20, 183, 0x10};
        bytes::store<std::uint16_t, std::endian::big>(&packet[1], pid);
        // The reference has 33 bits, of which these four bytes hold the upper 32. The lowest bit
        // stays 0, so the ticks must be even; 900,000 is stored as 450,000.
        bytes::store<std::uint32_t, std::endian::big>(&packet[6], ticks / 2);
        times.push_back(clock.follow(TransportPacket(packet), video));
    }
    return times;
}

std::optional<StreamClock::Time> show(StreamClock& clock, std::uint64_t pts) {
    Multiplex multiplex;
    multiplex.add(kVideoPID, 0xE0, Bytes(1), pts);
    StreamChoice video;
    // Each call uses a new multiplexer, so the counter starts at 0 every time. The temporary bytes
    // live until follow has returned.
    return clock.follow(TransportPacket(ByteSpan(multiplex.bytes()).first<kPacket>()), video);
}

TEST(StreamClock, LeavesAClockThatStandsStillForOneThatGoesOn) {
    StreamClock clock(kVideoPID);
    // The clock is bound to kVideoPID, so a reference on another PID gives no time at first.
    EXPECT_FALSE(count(clock, kOtherPID, 0, 0).back());
    EXPECT_EQ(count(clock, kVideoPID, 900'000, 990'000).back()->ticks, 990'000u);
    EXPECT_FALSE(show(clock, 90'000));

    // The references on kVideoPID have stopped at 990,000. Those on the other PID run from 9000,
    // and entry 20 is 9000 + 20 * 9000 = 189,000, which is 180,000 ticks or two seconds after the
    // first. There the clock changes over and reports 9000 as its start; entry 19, a tenth of a
    // second earlier, gives no time yet.
    const auto times = count(clock, kOtherPID, 9000, 198'000);
    EXPECT_FALSE(times[19]);
    ASSERT_TRUE(times[20]);
    EXPECT_EQ(times[20]->start, 9000u);
    EXPECT_EQ(times[21]->ticks, 198'000u);
    // The start is reported once, at the change of clocks.
    EXPECT_FALSE(times[21]->start);

    EXPECT_FALSE(show(clock, 900'000));
    // This picture lies 180,000 ticks, again two seconds, after the one before, with no reference
    // in between, so the packet itself gives a time.
    ASSERT_TRUE(show(clock, 1'080'000));
    // The other PID repeats its last reference of 198,000, which shows no progress and gives no
    // time. The next one, 207,000, has moved on and does.
    EXPECT_FALSE(count(clock, kOtherPID, 198'000, 198'000).back());
    EXPECT_TRUE(count(clock, kOtherPID, 207'000, 207'000).back());
}

TEST(TransportStream, ACounterThatStandsTellsOfALossIfItCounted) {
    using enum Continuity::Step;
    Continuity counting, never, units;
    // Builds a packet with the given counter and tells packets of the same counter apart by their
    // last byte.
    const auto follow = [](Continuity& continuity, std::uint8_t counter, std::uint8_t content) {
        std::array<std::uint8_t, TransportPacket::kSize> packet{TransportPacket::kSyncByte};
        packet[3] = TransportPacket::kPayloadFlag | counter;
        packet.back() = content;
        return continuity.follow(TransportPacket(packet));
    };
    EXPECT_EQ(follow(counting, 4, 1), Next);
    EXPECT_EQ(follow(counting, 5, 2), Next);
    EXPECT_EQ(follow(counting, 5, 2), Repeated);
    // The counter stands but the content is new. As this counter has been seen to rise, the packet
    // can't be the next one or a copy.
    EXPECT_EQ(follow(counting, 5, 3), AfterLoss);  // of 15 packets
    // A counter that has stayed at 0 from the start says nothing of losses, so each packet counts
    // as the next.
    for (const std::uint8_t content : {1, 2, 3}) EXPECT_EQ(follow(never, 0, content), Next);
    for (const std::uint8_t content : {0, 1, 2, 3, 4, 5, 6, 7, 8}) {
        // The counter rises with every third packet: 0, 0, 0, 1, 1, 1, 2, 2, 2. It stood still for
        // new content before it first rose, so standing still later is no sign of a loss either.
        EXPECT_EQ(follow(units, content / 3, content), Next);
    }
}

}  // namespace
}  // namespace quarnel::codecs::mpeg2
