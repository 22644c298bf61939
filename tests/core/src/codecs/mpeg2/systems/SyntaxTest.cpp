/*
 * Checks the reading and writing of single syntax elements against bytes spelled out in hex: PES
 * packet headers, adaptation fields, the association and map tables, descriptors and metadata
 * cells. Most tests set fields and compare the written bytes, or read bytes and query the fields.
 * Each also feeds input that is cut short, inconsistent or too long, and checks both the refusal
 * and the state left behind. Two small helpers serve them: written turns an item into hex, and
 * readSealed adds a checksum to a section before a table reads it.
 */
#include <gmock/gmock.h>

#include "core/src/codecs/mpeg2/systems/Checksum.h"
#include "quarnel/codecs/mpeg2/systems/MetadataAccessUnitCell.h"
#include "quarnel/codecs/mpeg2/systems/MetadataDescriptor.h"
#include "quarnel/codecs/mpeg2/systems/MetadataSTDDescriptor.h"
#include "quarnel/codecs/mpeg2/systems/RegistrationDescriptor.h"
#include "tests/core/src/codecs/mpeg2/systems/Demultiplexing.h"
#include "tests/support/Mutator.h"

namespace quarnel::codecs::mpeg2 {
namespace {

using enum ReadStatusEnum;
using test::fromHex;
using test::toHex;

template <class Item>
std::string written(const Item& item) {
    Buffer out;
    EXPECT_TRUE(item.write(out));
    return takeHex(out);
}

// Takes the section by value, so the checksum is appended to a copy and the caller can use its
// bytes again. With a matching checksum, even a damaged section gets as far as the parsing of its
// fields.
template <class Table>
ReadStatusEnum readSealed(Table& table, Bytes section) {
    appendChecksum(section);
    ByteSpan input = section;
    return table.read(input);
}

TEST(PESPacket, ReadsEachKindOfHeaderByteByByte) {
    const struct {
        const char* hex;
        ReadStatusEnum status;
        // A value of -1 stands for a timestamp that the packet must not report.
        int pts = -1;
        int dts = -1;
    } cases[] = {
        {"000001be 0001 aa", COMPLETE},
        {"000001c0 000e 80c00a 3100010005 1100010003 aa", COMPLETE, 2, 1},
        {"000001c0 0009 80c005 3100010005 aa", COMPLETE, 2},
        {"000001c0 0009 804005 1100010005 aa", COMPLETE},
        {"000001c0 000b ffffff 4000 2100010007 aa", COMPLETE, 3},
        {"000001e0 000b 3100010005 1100010003 aa", COMPLETE, 2, 1},
        {"000001c0 0002 0f aa", COMPLETE},
        {"000001c0 0005 800000 aa", NEED_MORE_DATA},
        {"000002c0 0004 800000 aa", MALFORMED},
        {"000001c0 0000 800000 aa", MALFORMED},
        {"000001e0 0004 808005 2100010005 aa", MALFORMED},
    };
    // In the second case the length 0x0e counts 3 bytes of flags and header length, 10 of
    // timestamps and 1 of payload. The time 3100010005 has marker bits between its parts: the last
    // 16 bits, 0005, are the value 2 followed by a marker of 1. The case with flag byte 0x40
    // claims a DTS without a PTS, and neither is reported.
    for (const auto& [hex, expected, pts, dts] : cases) {
        SCOPED_TRACE(hex);
        Buffer payload;
        PESPacket packet(&payload);
        ReadStatusEnum status = NEED_MORE_DATA;
        for (const std::uint8_t& byte : fromHex(hex)) {
            // Each span holds one byte, so the packet must keep its state between calls. Once the
            // status is other than NEED_MORE_DATA, the remaining bytes are withheld.
            if (ByteSpan input(&byte, 1); status == NEED_MORE_DATA) status = packet.read(input);
        }
        EXPECT_EQ(status, expected);
        EXPECT_EQ(packet.hasPresentationTimestamp() ? int(packet.getPresentationTimestamp()) : -1,
                  pts);
        EXPECT_EQ(packet.hasDecodingTimestamp() ? int(packet.getDecodingTimestamp()) : -1, dts);
        // Payload arrives even while the packet is incomplete: the case of length 5 still lacks a
        // byte, but has already passed on its aa.
        EXPECT_EQ(takeHex(payload), expected == MALFORMED ? "" : "aa");
    }
}

TEST(PESPacket, BuildsHeadersWhoseLengthNeverWraps) {
    // The length field counts 13 bytes of header, 3 fixed and 10 for two timestamps, so this
    // payload brings it to exactly 65535, the ffff in the expected bytes.
    Filled payload(Bytes(65535 - 13));
    PESPacket packet(&payload, 0xBD, true, 0x1'FFFF'FFFF, true, 1);
    EXPECT_TRUE(packet.setDataAlignmentIndicator(true));
    EXPECT_TRUE(packet.setPESScramblingControl(2));
    EXPECT_EQ(toHex(packet.getHeaderBytes()), "000001bdffffa4c00a3fffffffff1100010003");

    Filled header(packet.getHeaderBytes());
    PESPacket copy(nullptr);
    EXPECT_FALSE(copy.setCopyright(true));
    ASSERT_TRUE(copy.setHeader(&header));
    EXPECT_EQ(copy.getPresentationTimestamp(), 0x1'FFFF'FFFFu);
    // The flags announce a PTS, which takes 5 bytes, but the header length grants 2. The refusal
    // also leaves the packet invalid, although it held a good header before.
    Filled tooShortForItsTime("000001bd 0009 808002 0000");
    EXPECT_FALSE(copy.setHeader(&tooShortForItsTime));
    EXPECT_FALSE(copy.isValid());

    appendBytes(payload, Bytes(2));
    // Two more bytes make the length 65537, which 16 bits can't hold. Private data is then
    // invalid, whereas video may leave its length open.
    EXPECT_FALSE(PESPacket(&payload, 0xBD, true, 0, true, 0).isValid());
    const PESPacket video(&payload, 0xE0, true, 0, true, 0);
    EXPECT_TRUE(video.isValid());
    EXPECT_TRUE(video.isUnbounded());
}

TEST(AdaptationField, WritesAndReadsEveryItem) {
    AdaptationField field;
    Filled data("aabbcc dd ee");
    field.setDiscontinuityIndicator(true);
    EXPECT_TRUE(field.setProgramClockReference(1, 1));
    EXPECT_TRUE(field.setProgramClockReference(0x1'FFFF'FFFF, 299));
    EXPECT_TRUE(field.setOriginalProgramClockReference(2, 3));
    EXPECT_TRUE(field.setSpliceCountdown(0xFE));
    EXPECT_TRUE(field.setTransportPrivateData(data, 3));
    // Setting an item again replaces it, and each call takes its bytes off the front of data:
    // first aabbcc, then dd, which leaves ee for the extension.
    EXPECT_TRUE(field.setTransportPrivateData(data, 1));
    EXPECT_TRUE(field.setAdaptationFieldExtension(data, 1));
    EXPECT_TRUE(field.setPaddingLength(2));
    EXPECT_FALSE(field.setPaddingLength(164));
    // A length this large would wrap around if it were simply added to the others. Both refusals
    // keep the padding of 2 that was set before.
    EXPECT_FALSE(field.setPaddingLength(0xFFFFFFFF));
    Bytes wire;
    field.write(wire);
    // The length 0x14 is 20: one byte of flags, two clocks of 6 bytes, the countdown, two items of
    // 2 bytes each, and 2 of padding.
    EXPECT_EQ(wire, fromHex("14 9f ffffffffff2b 000000017e03 fe 01dd 01ee ffff"));

    AdaptationField read;
    ASSERT_EQ(read.read(wire), COMPLETE);
    // A clock needs 6 bytes where the field has room for 2. In the next line the field states 3
    // bytes but 2 are there, so more data could still complete it. Neither attempt may change what
    // was read before.
    EXPECT_EQ(read.read(fromHex("03 10 0000")), MALFORMED);
    EXPECT_EQ(read.read(fromHex("03 00 00")), NEED_MORE_DATA);
    Bytes again;
    read.write(again);
    EXPECT_EQ(again, wire);
}

TEST(Tables, AnAssociationTableIsReadSectionBySection) {
    const Bytes first = fromHex("00 b00d 0007 c3 00 01 0000e010");
    const Bytes second = fromHex("00 b00d 0007 c3 01 01 0002e100");
    ProgramAssociationTable table;
    // A table starts with section 0, so section 1 is refused until that has been read.
    EXPECT_EQ(readSealed(table, second), MALFORMED);
    EXPECT_EQ(readSealed(table, first), COMPLETE);
    EXPECT_FALSE(table.isComplete());
    EXPECT_EQ(readSealed(table, second), COMPLETE);
    EXPECT_TRUE(table.isComplete());
    EXPECT_TRUE(table.isNetwork(0x10));
    EXPECT_TRUE(table.isPSI(0x100));
    // Same version but another transport stream ID, so this section can't belong to the table.
    EXPECT_EQ(readSealed(table, fromHex("00 b00d 0008 c3 00 01 0000e010")), MALFORMED);

    Bytes wire;
    ASSERT_TRUE(table.write(wire, 1));
    EXPECT_EQ(toHex(ByteSpan(wire).first(12)), toHex(second));
    wire.back() ^= 1;
    ByteSpan input = wire;
    EXPECT_EQ(table.read(input), MALFORMED);

    // The byte c5 carries version 2 where c3 carried 1. A new version starts the table over: its
    // single section completes it, and PID 0x100 of the old one is forgotten.
    EXPECT_EQ(readSealed(table, fromHex("00 b00d 0007 c5 00 00 0001e200")), COMPLETE);
    EXPECT_TRUE(table.isComplete());
    EXPECT_FALSE(table.isPSI(0x100));
}

TEST(Tables, AMapTableRefusesLoopsThatDoNotFit) {
    const Bytes sound = fromHex("02 b014 0001 c1 00 00 e100 f000 1b e100 f002 0a00");
    ProgramMapTable table;
    ASSERT_EQ(readSealed(table, sound), COMPLETE);
    // The section length is right, but the stream entry ends after 3 of its 5 bytes. The table
    // read before must survive the refusal.
    EXPECT_EQ(readSealed(table, fromHex("02 b010 0001 c1 00 00 e100 f000 1b e100")), MALFORMED);
    EXPECT_TRUE(table.isElementaryStream(0x100));
    test::Mutator mutator(6);
    for (int round = 0; round < 1000; ++round) readSealed(table, mutator.mutate(sound));

    // The fixed fields take 9 bytes and the checksum 4, so the section length would be at least
    // 1024, above the 1021 that a map section may state.
    Filled tooLong(Bytes(1011));
    table.setProgramInformation(tooLong, 1011);
    Bytes wire;
    EXPECT_FALSE(table.write(wire));
}

TEST(Descriptors, OnlySetValidates) {
    RegistrationDescriptor registration;
    Filled data("0102 aabb");
    EXPECT_TRUE(registration.setAdditionalIdentificationInfo(data, 2));
    EXPECT_TRUE(registration.setFormatIdentifier(0x4B4C5641));
    // Two bytes are too few for the format identifier, and four are more than data holds. A
    // refused set changes neither the descriptor nor the buffer.
    EXPECT_FALSE(registration.set(5, data, 2));
    EXPECT_FALSE(registration.set(5, data, 4));
    EXPECT_FALSE(registration.set(MetadataDescriptor()));
    EXPECT_EQ(written(registration), "05064b4c56410102");
    EXPECT_EQ(data.getLength(), 2u);

    Filled loop("0500 0a05 010203");
    std::uint32_t identifier = 0;
    // Unlike set, read accepts a registration descriptor without its identifier, and the getter
    // reports the lack. The second descriptor states 5 bytes but has 3, so it is refused and the
    // first one stays.
    EXPECT_TRUE(registration.read(loop));
    EXPECT_FALSE(registration.getFormatIdentifier(identifier));
    EXPECT_FALSE(registration.read(loop));
    EXPECT_EQ(written(registration), "0500");

    MetadataSTDDescriptor model;
    EXPECT_TRUE(model.setMetadataOutputLeakRate(0x123456));
    // The fields have 22 bits under two reserved ones, so 0x1400001 is cut to 1 and written as
    // c00001.
    EXPECT_TRUE(model.setMetadataBufferSize(0x1400001));
    EXPECT_EQ(written(model), "2709c00000c00001d23456");
    EXPECT_TRUE(model.getMetadataOutputLeakRate(identifier));
    EXPECT_EQ(identifier, 0x123456u);
}

TEST(Descriptors, MetadataFieldsComeAndGoWithTheirFlags) {
    MetadataDescriptor metadata;
    Filled data("aabbcc dd ee");
    EXPECT_EQ(written(metadata), "2605000000000f");
    EXPECT_FALSE(metadata.setDecoderConfig(data, 3));
    // 0xFF announces a separate identifier, so it is set through setMetadataFormatIdentifier
    // instead.
    EXPECT_FALSE(metadata.setMetadataFormat(0xFF));
    // Three bits are kept, so 9 becomes 1, the value that makes room for a decoder configuration.
    EXPECT_TRUE(metadata.setDecoderConfigFlags(9));
    EXPECT_TRUE(metadata.setDecoderConfig(data, 3));
    EXPECT_TRUE(metadata.setDSMCCFlag(true));
    EXPECT_TRUE(metadata.setServiceIdentificationRecord(data, 1));
    EXPECT_TRUE(metadata.setMetadataApplicationFormatIdentifier(1));
    EXPECT_TRUE(metadata.setPrivateData(data, 1));
    EXPECT_TRUE(metadata.setMetadataFormatIdentifier(0x4B4C5641));
    EXPECT_TRUE(metadata.setMetadataServiceID(9));
    const std::string full = written(metadata);
    EXPECT_EQ(fromHex(full), fromHex("2614 ffff00000001 ff4b4c5641 09 3f 01dd 03aabbcc ee"));

    EXPECT_TRUE(metadata.setDecoderConfigFlags(4));
    EXPECT_TRUE(metadata.setDSMCCFlag(false));
    EXPECT_TRUE(metadata.setMetadataApplicationFormat(0x0102));
    EXPECT_TRUE(metadata.setMetadataFormat(3));
    Filled large(Bytes(250));
    EXPECT_FALSE(metadata.getDecoderConfig(data));
    // The other fields take 6 bytes here, and 256 would not fit the length byte. The old private
    // data, ee, remains.
    EXPECT_FALSE(metadata.setPrivateData(large, 250));
    // Flags of 4 call for another record in place of the configuration; it is empty, hence the 00
    // before ee.
    EXPECT_EQ(written(metadata), "2607010203098f00ee");

    test::Mutator mutator(7);
    for (int round = 0; round < 1000; ++round) {
        Filled damaged(mutator.mutate(fromHex(full)));
        if (!metadata.read(damaged) || metadata.getTag() != MetadataDescriptor::TAG) continue;
        // Private data comes last, so it can be reached just when all fields before it fit.
        // Validation by set must come to the same verdict.
        EXPECT_EQ(MetadataDescriptor().set(metadata), metadata.getPrivateData(data));
    }
}

TEST(MetadataAccessUnitCell, TakesOneCellAtATime) {
    Filled cells("0102df0002aabb 0103c0000a 0000");
    MetadataAccessUnitCell cell;
    ASSERT_TRUE(cell.read(cells));
    EXPECT_TRUE(cell.getRandomAccessIndicator());
    EXPECT_FALSE(cell.getDecoderConfigFlag());
    cell.setCellFragmentIndication(5);
    // Two bits are kept of the 5, which gives 1 and turns df into 5f.
    EXPECT_EQ(written(cell), "01025f0002aabb");
    // The second cell states 10 bytes where 2 are left. Its 5 header bytes are consumed all the
    // same, and the cell is cleared.
    EXPECT_FALSE(cell.read(cells));
    EXPECT_EQ(written(cell), "0000000000");
    EXPECT_EQ(cells.getLength(), 2u);
}

}  // namespace
}  // namespace quarnel::codecs::mpeg2
