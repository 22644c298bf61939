/*
 * Sends RTP packets over loopback and checks what the receiver delivers and what the H.264, MPEG-2
 * and MPEG-4 depacketizers make of it. The receiver tests cover reordering, duplicates, gaps,
 * restarts and port sharing. The depacketizer tests go from whole clips streamed by FFmpeg,
 * compared by frame hashes, down to single hand-written payloads. In the clip tests, packets pass
 * through the receiver first, which restores their order, because the processors are then expected
 * to rebuild the pictures exactly.
 */
#include <gmock/gmock.h>

#include "quarnel/protocols/rtp/H264VideoProcessor.h"
#include "quarnel/protocols/rtp/MPEG2VideoProcessor.h"
#include "quarnel/protocols/rtp/MPEG4VideoProcessor.h"
#include "quarnel/protocols/rtp/Sender.h"
#include "quarnel/protocols/sdp/SessionDescription.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"
#include "tests/support/rtp/Loopback.h"

namespace quarnel::protocols::rtp {
namespace {

using namespace test;
using Numbers = std::vector<std::uint16_t>;

/// What a receiver delivers of packets that are sent in the given order.
MediaPackets relay(const MediaPackets& sent, unsigned int reorderDelay = 20) {
    Receiver receiver;
    receiver.setMaximumReorderDelay(reorderDelay);
    openOnLoopback(receiver);
    Sender sender;
    EXPECT_TRUE(sender.open(kLoopback, receiver.getRTPPort(), 0, 0, 0, 0));
    MediaPackets delivered;
    Buffer payload;
    for (const MediaPacket& packet : sent) {
        EXPECT_TRUE(sender.send(packet.over(payload)));
        // Receiving after each send keeps the arrivals in the order given. Packets that the
        // receiver still holds back at the end are missing from the result, which the ordering
        // cases rely on.
        receiveOnce(receiver, delivered);
    }
    return delivered;
}

TEST(Receiver, OrdersSequenceNumbersModulo65536) {
    // The reorder delay is 2 here. In the first case the repeats of 12 and 11 are dropped, and 9
    // comes too late because 10 is already out. After 65532, the packets 2, 3 and 4 are held back
    // for the gap before them; the arrival of 5 ends the wait and releases them together.
    const std::pair<Numbers, Numbers> cases[] = {
        {{10, 12, 12, 11, 11, 9, 13}, {10, 11, 12, 13}},
        {{65534, 0, 1, 65535, 65535, 2}, {65534, 65535, 0, 1, 2}},
        {{65532, 2, 3, 4}, {65532}},
        {{65532, 2, 3, 4, 5}, {65532, 2, 3, 4, 5}},
        // A sender that starts afresh is followed; strays between good packets are not.
        {{9000, 1, 2, 3, 4}, {9000, 1, 2, 3, 4}},
        {{9000, 1, 9001, 2, 9002, 3, 4, 9003}, {9000, 9001, 9002, 9003}},
    };
    for (const auto& [arrivals, expected] : cases) {
        MediaPackets sent;
        for (const std::uint16_t number : arrivals) sent.push_back({.number = number});
        Numbers delivered;
        for (const MediaPacket& packet : relay(sent, 2)) delivered.push_back(packet.number);
        EXPECT_EQ(delivered, expected);
    }
}

TEST(Receiver, GivesOutWhatItHoldsAfterASilence) {
    Receiver receiver;
    openOnLoopback(receiver);
    Sender sender;
    ASSERT_TRUE(sender.open(kLoopback, receiver.getRTPPort(), 0, 0, 0, 0));
    Buffer payload;
    // 11 never comes, so 12 and 13 are held back. No further packet follows to push them out; they
    // have to come from continued polling alone.
    for (const std::uint16_t number : {10, 12, 13}) {
        EXPECT_TRUE(sender.send(MediaPacket{.number = number}.over(payload)));
    }
    const auto received =
        receiveUntil(receiver, [](const MediaPackets& packets) { return packets.size() == 3; });
    EXPECT_EQ(received.back().number, 13);
}

TEST(Receiver, SharesItsPortOnlyWithSendersAndOthersOfItsGroup) {
    Receiver receiver, other;
    openOnLoopback(receiver);
    other.initialize();
    const unsigned short port = receiver.getRTPPort();
    Sender sender;
    // The sender's local port is the receiver's own, which must be possible, while a second
    // receiver is refused on that port, with or without the unicast address. Both may open it once
    // they join the same multicast group.
    EXPECT_TRUE(sender.open(kLoopback, freePort(SOCK_DGRAM), 0, port, 0, 0));
    EXPECT_FALSE(other.open(port, 0));
    EXPECT_FALSE(other.open(kLoopback, port, 0));
    for (Receiver* member : {&receiver, &other}) {
        member->setNetworkInterface(kLoopback);
        EXPECT_TRUE(member->open("239.255.0.1", port, 0));
    }
}

// Streams a clip with FFmpeg, shuffles and doubles its packets, and expects the processor to
// rebuild the same frames. The stream is copied rather than encoded again, so the frame hashes can
// be compared directly. FFmpeg prints the session description that the processor is initialized
// from.
template <class Processor>
void expectToRebuild(ClipRecipe recipe) {
    const Clip clip(recipe);
    Receiver receiver;
    openOnLoopback(receiver);
    sdp::SessionDescription session;
    session.read(run(words(
        "ffmpeg -nostdin -v error -i " + clip.path() +
        " -c copy -seq 65520 -f rtp rtp://127.0.0.1:" + std::to_string(receiver.getRTPPort()) +
        "?pkt_size=1000&rtcpport=" + std::to_string(receiver.getRTCPPort()))));
    // The marker bit ends a picture, so one marker per frame means that the clip is complete.
    const MediaPackets packets = receiveUntil(receiver, [&](const MediaPackets& received) {
        return std::ranges::count(received, true, &MediaPacket::marker) == recipe.frames;
    });
    // Numbering starts at 65520, so a last number below the first proves that the sequence wrapped
    // and that the wrap is really tested.
    ASSERT_LT(packets.back().number, packets.front().number);

    // The first packet stays in front, since the receiver starts counting from what arrives first.
    // Each following group of three is reversed with repeats: 1, 2, 3 arrive as 3, 3, 2, 1, 2,
    // well within the reorder delay of 20.
    MediaPackets disordered = {packets[0]};
    for (std::size_t i = 1; i < packets.size(); i += 3) {
        for (const std::size_t j : {i + 2, i + 2, i + 1, i, i + 1}) {
            if (j < packets.size()) disordered.push_back(packets[j]);
        }
    }
    std::vector<sdp::MediaDescription> media;
    Processor processor;
    ASSERT_TRUE(session.getMediaDescriptions(media));
    ASSERT_TRUE(processor.initialize(media[0]));
    const Clip rebuilt(depacketize(processor, relay(disordered)));
    EXPECT_EQ(frameHashes(rebuilt.path()), frameHashes(clip.path()));

    // Nothing is expected of the output here; the processor just has to get through damaged
    // payloads, carrying its state from round to round.
    Mutator mutator(4);
    for (int round = 0; round < 20; ++round) {
        MediaPackets damaged = packets;
        for (MediaPacket& packet : damaged) packet.payload = mutator.mutate(packet.payload);
        depacketize(processor, damaged);
    }
}

TEST(Depacketizers, RebuildH264FromFFmpeg) {
    expectToRebuild<H264VideoProcessor>({.format = "mp4", .bFrames = 2});
}

TEST(Depacketizers, RebuildMPEG2FromFFmpeg) {
    expectToRebuild<MPEG2VideoProcessor>({.video = "mpeg2video", .bFrames = 2});
}

TEST(Depacketizers, RebuildMPEG4FromFFmpeg) {
    expectToRebuild<MPEG4VideoProcessor>({.format = "mp4", .video = "mpeg4"});
}

TEST(H264VideoProcessor, TakesApartEveryPacketType) {
    // The payloads of an access unit, of which "-" is lost, and the bytes that come of them.
    const std::pair<std::string, std::string> cases[] = {
        {"18000267aa000206bb", "00000001 67aa 00000001 06bb"},
        {"190007000241aa", "00000001 41aa"},
        {"1a0007000201000941aa", "00000001 41aa"},
        {"1b000700020100000941aa", "00000001 41aa"},
        {"7d85000788 7c05aa 7c45bb", "00000001 68ee 00000001 6588aabb"},
        {"6540", "00000001 6540"},
        // The stream has changed since it was described.
        {"67bb 68cc 6588", "00000001 67bb 00000001 68cc 00000001 6588"},
        {"7c8588 - 7c45bb", ""},
        {"18000367aa", ""},
        {"1eaa", ""},
    };
    for (const auto& [payloads, expected] : cases) {
        MediaPackets packets;
        // Three payloads are numbered 65534, 65535 and 0, so fragments are joined across the wrap.
        // A lost one still uses up its number, which is how the processor can notice the gap.
        std::uint16_t number = 65534;
        for (const std::string& payload : words(payloads)) {
            if (payload != "-") packets.push_back({fromHex(payload), number});
            ++number;
        }
        packets.back().marker = true;
        Buffer parameterSets;
        parameterSets.write(fromHex("00000001 68ee").data(), 6);
        H264VideoProcessor processor;
        processor.initialize(90000, parameterSets);
        EXPECT_EQ(depacketize(processor, packets), fromHex(expected)) << payloads;
    }
}

TEST(Depacketizers, TakeNamesInAnyCase) {
    sdp::MediaDescription description;
    description.setDescription("video", "0", "RTP/AVP", {"96"});
    description.addAttribute("rtpmap:96 h264/45000");
    // aO4= is Base64 for the bytes 68ee, which have to appear before the slice below.
    description.addAttribute("fmtp:96 Sprop-Parameter-Sets=aO4=");
    H264VideoProcessor processor;
    ASSERT_TRUE(processor.initialize(description));
    EXPECT_EQ(processor.getClockRate(), 45'000u);
    EXPECT_EQ(depacketize(processor, {{fromHex("6580"), 0, 0, true}}),
              fromHex("00000001 68ee 00000001 6580"));
}

TEST(Depacketizers, KeepAPictureThatLostItsMarkerFromTheNext) {
    H264VideoProcessor h264;
    MPEG4VideoProcessor mpeg4;
    h264.initialize(90000, Buffer());
    mpeg4.initialize(90000, Buffer());
    const std::pair<VideoProcessor*, const char*> cases[] = {{&h264, "41"}, {&mpeg4, "000001b6"}};
    for (const auto& [processor, start] : cases) {
        Buffer payload, picture;
        std::uint32_t timestamp = 0;
        // Packet 2, which would have carried the marker, is missing. The new timestamp has to end
        // the first picture, and both must come out separately, each with its own time.
        processor->process(MediaPacket{fromHex(start), 1, 3000}.over(payload));
        processor->process(MediaPacket{fromHex(start), 3, 6000, true}.over(payload));
        for (const std::uint32_t expected : {3000, 6000}) {
            EXPECT_TRUE(processor->write(picture, timestamp));
            EXPECT_EQ(timestamp, expected);
        }
    }
}

TEST(Depacketizers, DropAPictureThatNeverEnds) {
    H264VideoProcessor h264;
    MPEG2VideoProcessor mpeg2;
    MPEG4VideoProcessor mpeg4;
    h264.initialize(90000, Buffer());
    mpeg2.initialize(90000);
    mpeg4.initialize(90000, Buffer());
    const std::pair<VideoProcessor*, const char*> cases[] = {
        {&h264, "41"}, {&mpeg2, "00000000 00000100"}, {&mpeg4, "000001b6"}};
    for (const auto& [processor, start] : cases) {
        MediaPacket packet{fromHex(start)};
        // Two such packets stay within the limit, but three exceed it by about 300 bytes, so the
        // third call has to fail.
        packet.payload.resize(VideoProcessor::MAXIMUM_BUFFERED_LENGTH / 3 + 100);
        Buffer payload(1 << 20);
        EXPECT_TRUE(processor->process(packet.over(payload)));
        EXPECT_TRUE(processor->process(packet.over(payload)));
        EXPECT_FALSE(processor->process(packet.over(payload)));
        // A short picture afterwards must come out without any of the dropped data; with its start
        // code it is at most 5 bytes long.
        EXPECT_LT(depacketize(*processor, {{fromHex(start), 0, 0, true}}).size(), 10u);
    }
}

}  // namespace
}  // namespace quarnel::protocols::rtp
