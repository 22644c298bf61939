/*
 * Builds RTCP and RTP packets, writes them to bytes and reads them back, checking the bytes
 * against tshark, against literal hex and against a receiver on the loopback interface. A fixed
 * set of five RTCP packets serves as the sample for the tshark, loopback and damage tests, so its
 * values and its order are repeated in their expectations. The later tests probe the limits of the
 * packet format, then feed randomly damaged packets to the parsers, which must either refuse them
 * and stay as they were or end in a state that can be written again.
 */
#include <gmock/gmock.h>

#include "quarnel/protocols/rtp/APPPacket.h"
#include "quarnel/protocols/rtp/BYEPacket.h"
#include "quarnel/protocols/rtp/RRPacket.h"
#include "quarnel/protocols/rtp/SDESPacket.h"
#include "quarnel/protocols/rtp/SRPacket.h"
#include "quarnel/protocols/rtp/Sender.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/rtp/Loopback.h"

namespace quarnel::protocols::rtp {
namespace {

using namespace test;

Bytes wireForm(const auto& packet) {
    Buffer buffer;
    EXPECT_TRUE(packet.write(buffer));
    return takeAll(buffer);
}

bool parse(auto& packet, const Bytes& bytes) {
    return packet.read(bytes.data(), bytes.size());
}

/// One packet of each type, with every field set.
struct Compound {
    Compound() {
        Buffer word;
        word.write("data");
        sr.setSSRC(0x11);
        // The upper half counts seconds since 1900, and 2208988800 of them lead to 1970; the lower
        // half is a binary fraction, so 0x80000000 is half a second. The loopback test reads this
        // back as 1970-01-01 00:00:00.5.
        sr.setNTPTimestamp(2208988800ull << 32 | 0x80000000);
        sr.setRTPTimestamp(90000);
        sr.setSendersPacketCount(7);
        sr.setSendersOctetCount(8000);
        rr.setSSRC(0x22);
        rr.addReport(0x33, 64, 1234, 70000, 5, 6, 9);
        sdes.addSource(0x44, {{SDESPacket::ITEM_TYPE_CNAME, "a@b.c"}, {6, "tool"}});
        app.setSubType(21);
        app.setSSRCCSRC(0x55);
        app.setName("QRNL");
        app.setData(word);
        bye.setSSRCCSRCs({0x66, 0x77});
        bye.setReasonForLeaving("ab");
    }

    // The order matters: the tshark expectations list their values in it, and the loopback test
    // pairs it with consecutive packet type constants. The pointers lead into this object, so it
    // must outlive them.
    std::vector<RTCPPacket*> parts() { return {&sr, &rr, &sdes, &app, &bye}; }

    void write(Buffer& out) {
        for (const RTCPPacket* part : parts()) part->write(out);
    }

    SRPacket sr;
    RRPacket rr;
    SDESPacket sdes;
    APPPacket app;
    BYEPacket bye;
};

TEST(RTCP, TsharkReadsTheFiveTypesAsSet) {
    Buffer datagram;
    Compound().write(datagram);
    // text2pcap takes a hex dump whose lines begin with an offset, so the whole datagram becomes
    // one line at offset 0.
    std::string dump = "0";
    for (const std::uint8_t& byte : takeAll(datagram)) dump += ' ' + toHex({&byte, 1});
    const TemporaryDirectory folder;
    run({"text2pcap", "-q", "-u", "5005,5005", "-", folder / "rtcp.pcap"}, dump + '\n');

    // tshark joins repeated fields with commas, in packet order. A length counts 32-bit words less
    // one: the RR has 8 bytes of header and SSRC plus a 24-byte report, which is 8 words, hence 7.
    // The reason for leaving "ab" shows up under sdes.text as well.
    const std::pair<std::string, std::string> expected[] = {
        {"pt", "200,201,202,204,203"},
        {"length", "6,7,5,3,3"},
        {"senderssrc", "0x00000011,0x00000022"},
        {"timestamp.ntp.msw", "2208988800"},
        {"timestamp.ntp.lsw", "2147483648"},
        {"timestamp.rtp", "90000"},
        {"sender.packetcount", "7"},
        {"sender.octetcount", "8000"},
        {"ssrc.identifier", "0x00000033,0x00000044,0x00000055,0x00000066,0x00000077"},
        {"ssrc.fraction", "64"},
        {"ssrc.cum_nr", "1234"},
        {"ssrc.ext_high", "70000"},
        {"ssrc.jitter", "5"},
        {"ssrc.lsr", "6"},
        {"ssrc.dlsr", "9"},
        {"sdes.text", "a@b.c,tool,ab"},
        {"app.subtype", "21"},
        {"app.name", "QRNL"},
        {"app.data_str", "data"},
        {"length_check", "1"},
    };
    Arguments command = words("tshark -d udp.port==5005,rtcp -T fields -r " + folder / "rtcp.pcap");
    std::string line;
    for (const auto& [field, value] : expected) {
        command.insert(command.end(), {"-e", "rtcp." + field});
        line += value + '\t';
    }
    // tshark separates fields with tabs and ends the line with a newline, so the tab after the
    // last value has to become one.
    line.back() = '\n';
    EXPECT_EQ(run(command), line);
}

TEST(RTCP, ACompoundPacketArrivesInPartsAndIsAnswered) {
    Receiver receiver, peer;
    openOnLoopback(receiver);
    openOnLoopback(peer);
    Sender sender;
    ASSERT_TRUE(sender.open(kLoopback, receiver.getRTPPort(), receiver.getRTCPPort(), 0, 0, 0));
    Buffer datagram(16);
    // Its length field of 0 makes it 4 bytes long, which lets the receiver step over it: the first
    // decode() below already yields the SR.
    datagram.write(fromHex("80cd0000").data(), 4);  // Of an unknown type.
    Compound sent;
    sent.write(datagram);
    ASSERT_TRUE(sender.send(datagram));
    ASSERT_TRUE(receiver.read());

    SRPacket sr;
    RRPacket rr;
    SDESPacket sdes;
    APPPacket app;
    BYEPacket bye;
    RTCPPacket* received[] = {&sr, &rr, &sdes, &app, &bye};
    for (int i = 0; i < 5; ++i) {
        // A decoded packet stays pending until it is fetched with the matching type. Until then,
        // get() with another type fails without consuming it, and read() refuses to take in a new
        // datagram.
        EXPECT_EQ(receiver.decode(), Receiver::PACKET_TYPE_SR + i);
        EXPECT_FALSE(receiver.get(*received[(i + 1) % 5]));
        EXPECT_FALSE(receiver.read());
        ASSERT_TRUE(receiver.get(*received[i]));
        EXPECT_EQ(wireForm(*received[i]), wireForm(*sent.parts()[i]));
    }
    EXPECT_EQ(receiver.decode(), Receiver::PACKET_TYPE_NONE);
    EXPECT_EQ(sr.getNTPTimestamp(), Timestamp(1970, 1, 1, 0, 0, 0, 500'000'000));

    // Opening the receiver gives it no RTCP destination, so sending a report fails until one is
    // set.
    EXPECT_FALSE(receiver.send(rr));
    receiver.setRTCPDestination(kLoopback, peer.getRTCPPort());
    ASSERT_TRUE(receiver.send(rr));
    ASSERT_TRUE(peer.read());
    EXPECT_EQ(peer.decode(), Receiver::PACKET_TYPE_RR);
}

TEST(RTCP, RefusesWhatTheFormatCannotHold) {
    RRPacket rr;
    EXPECT_FALSE(rr.setPadding(3));
    EXPECT_TRUE(rr.setPadding(4));
    // The first byte a0 is version 2 with the padding bit set. The length of 2 means 12 bytes:
    // header, SSRC and 4 bytes of padding, the last of which holds the padding's size.
    EXPECT_EQ(toHex(wireForm(rr)), "a0c900020000000000000004");

    const auto add = [&](std::uint32_t ssrc) { return rr.addReport(ssrc, 0, 0, 0, 0, 0, 0); };
    // The report count has 5 bits, so 31 reports fit. After these 30, SSRC 30 is the 31st and SSRC
    // 31 is one too many.
    for (int ssrc = 0; ssrc < 30; ++ssrc) add(ssrc);
    EXPECT_EQ(add(0), RRPacket::ADD_STATUS_DUPLICATE);
    EXPECT_EQ(add(30), RRPacket::ADD_STATUS_OK);
    EXPECT_EQ(add(31), RRPacket::ADD_STATUS_TOO_MANY_REPORTS);

    RRPacket full;
    Buffer extension;
    // Header and SSRC take 2 words, so 65534 more make 65536, and the length field reads 65535,
    // the most its 16 bits can hold. Not even one word of padding fits after that.
    extension.write(std::string(4 * 65534, 'x'));
    EXPECT_TRUE(full.setProfileSpecificExtension(extension));
    EXPECT_EQ(full.getLength(), 65535);
    EXPECT_FALSE(full.setPadding(4));
    EXPECT_EQ(full.addReport(1, 0, 0, 0, 0, 0, 0), RRPacket::ADD_STATUS_TOO_LONG);

    SDESPacket sdes;
    // Item type 0 marks the end of a source's list, and an item's length has to fit in one byte,
    // so 256 characters are one too many.
    EXPECT_EQ(sdes.addSource(1, {{0, "x"}}), SDESPacket::ADD_STATUS_INVALID_ITEM_TYPE);
    EXPECT_EQ(sdes.addSource(1, {{1, std::string(256, 'x')}}),
              SDESPacket::ADD_STATUS_ITEM_TOO_LONG);
    EXPECT_EQ(sdes.addSource(1, {}), SDESPacket::ADD_STATUS_OK);
    // The count in 81 is 1, so the two refused sources left nothing behind. A source without items
    // still gets a terminator, padded to a full word.
    EXPECT_EQ(toHex(wireForm(sdes)), "81ca00020000000100000000");
}

TEST(RTCP, TheLengthIsThePacketsOwnUntilItChanges) {
    BYEPacket bye;
    // This packet is a word longer than its content needs. getLength() reports the length as read
    // until a setter changes the content; then "end" with its length byte fills one word, which
    // gives 3 words in total and a length of 2.
    ASSERT_TRUE(parse(bye, fromHex("81cb0003 00000001 00000000 00000000")));
    EXPECT_EQ(bye.getLength(), 3);
    ASSERT_TRUE(bye.setReasonForLeaving("end"));
    EXPECT_EQ(bye.getLength(), 2);
}

TEST(RTCP, ADamagedPacketIsRefusedWithoutChangeOrWritesSoundly) {
    Mutator mutator(2);
    Compound compound;
    for (RTCPPacket* packet : compound.parts()) {
        packet->setPadding(4);
        const Bytes valid = wireForm(*packet);
        for (int round = 0; round < 1000; ++round) {
            // Restores the valid state before each round, since an accepted mutation may have
            // changed the packet and the refusal check compares with the valid bytes.
            ASSERT_TRUE(parse(*packet, valid));
            if (parse(*packet, mutator.mutate(valid))) {
                EXPECT_TRUE(parse(*packet, wireForm(*packet)));
            } else {
                EXPECT_EQ(wireForm(*packet), valid);
            }
        }
    }
}

TEST(RTPPacket, ReadsEveryFieldAndRefusesWhatOverruns) {
    // b1 stands for version 2, padding, extension and one CSRC; e0 is the marker plus payload type
    // 96. The extension holds one word, the payload is aabb, and the closing 03 counts the three
    // padding bytes, itself included.
    const Bytes valid =
        fromHex("b1e0 1234 00000005 00000006 00000007 bede0001 01020304 aabb ffff03");
    Buffer payload;
    RTPPacket packet(&payload);
    ASSERT_TRUE(parse(packet, valid));
    EXPECT_TRUE(packet.getMarker());
    EXPECT_EQ(packet.getPayloadType(), 96);
    EXPECT_EQ(packet.getSequenceNumber(), 0x1234);
    EXPECT_EQ(packet.getCSRC(0), 7u);
    EXPECT_EQ(packet.getHeaderExtensionValue(), 0xBEDE);
    EXPECT_EQ(payload.getLength(), 2u);

    // In order: a header one byte short, version 1, a missing CSRC, a padding count of 0, a count
    // of 2 where 1 byte follows the header, padding without any byte after the header, and an
    // extension whose header is there but whose data is cut off.
    for (const char* refused :
         {"8060 0000 00000000 000000", "4060 0000 00000000 00000000", "8160 0000 00000000 00000000",
          "a060 0000 00000000 00000000 00", "a060 0000 00000000 00000000 02",
          "a060 0000 00000000 00000001", "9060 0000 00000000 00000000 00000001"}) {
        EXPECT_FALSE(parse(packet, fromHex(refused))) << refused;
        EXPECT_EQ(wireForm(packet), valid);
    }

    Mutator mutator(3);
    for (int round = 0; round < 1000; ++round) {
        const Bytes damaged = mutator.mutate(valid);
        if (!parse(packet, damaged)) continue;
        // Whatever is accepted must account for each byte of the input, padding included, so
        // writing it gives the same size.
        EXPECT_EQ(wireForm(packet).size(), damaged.size());
    }
}

}  // namespace
}  // namespace quarnel::protocols::rtp
