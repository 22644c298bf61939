/*
 * Feeds the JPEG 2000 box classes hand-written hexadecimal contents and one file made by
 * opj_compress, then checks what their getters return. Most contents go through parse, which gives
 * a box its type and data directly, while the length and file tests use read, which must first
 * work out the header. Container boxes hand out their members through get, and those members are
 * checked in turn. Contents that break a rule must end in a box that isValid refuses.
 */
#include <gtest/gtest.h>

#include "quarnel/codecs/jpeg2000/FileTypeBox.h"
#include "quarnel/codecs/jpeg2000/JP2HeaderBox.h"
#include "quarnel/codecs/jpeg2000/PlaceholderBox.h"
#include "quarnel/codecs/jpeg2000/ROIDescriptionBox.h"
#include "quarnel/codecs/jpeg2000/ReaderRequirementsBox.h"
#include "quarnel/codecs/jpeg2000/UUIDBox.h"
#include "quarnel/codecs/jpeg2000/UUIDInfoBox.h"
#include "tests/core/src/codecs/jpeg2000/Inputs.h"
#include "tests/support/Mutator.h"

namespace quarnel::codecs::jpeg2000 {
namespace {

using std::tuple;
using test::fromHex;

const std::string kUUID = "000102030405060708090A0B0C0D0E0F";
// The image header gives height 2, width 3 and two components. Its depth byte FF says that the
// depth varies by component, so a test can add a bits-per-component box.
const std::string kImageAndColour =
    "00000016 69686472 00000002 00000003 0002 FF 07 00 00  0000000B 636F6C72 02 01 00";

/// Also tries the class on damaged data.
template <class Kind>
Kind parse(const char (&type)[5], const std::string& hex) {
    // One object takes all 200 damaged inputs and then the intact one, so set must replace
    // whatever an earlier round left behind or the caller's checks fail.
    Kind box;
    test::Mutator mutator(5);
    for (int round = 0; round < 200; ++round) {
        Input damaged(mutator.mutate(fromHex(hex)));
        box.set(Box::makeType(type), damaged);
    }
    Input data(hex);
    box.set(Box::makeType(type), data);
    return box;
}

TEST(Box, ReadsEachFormOfLengthWithinItsWindow) {
    // Each case gives the bytes, the window and the expected data length, or -1 for a refused
    // read. Length 0 runs to the end of the window: 10 - 8 header bytes = 2. Length 1 puts the
    // real length in the next 8 bytes: 17 - 16 = 1. The rest fail because 15 and 5 are shorter
    // than their headers, only 9 of 10 bytes exist, or 10 bytes overrun a window of 9.
    const tuple<const char*, unsigned int, int> cases[] = {
        {"00000000 66726565 010203", 10, 2},
        {"00000001 66726565 0000000000000011 01", 99, 1},
        {"00000001 66726565 000000000000000F", 99, -1},
        {"00000005 66726565", 99, -1},
        {"0000000A 66726565 01", 99, -1},
        {"0000000A 66726565 0102", 9, -1}};
    for (const auto& [hex, window, length] : cases) {
        Input input{std::string(hex)};
        Box box;
        EXPECT_EQ(box.read(input, window) ? static_cast<int>(box.getDataLength()) : -1, length)
            << hex;
    }
    EXPECT_EQ(Box::getType(0x61620063), "ab");
    EXPECT_EQ(Box::getName(0x6A502020), "JPEG 2000 Signature");
    EXPECT_EQ(Box::getName(1), "Uknown");
}

TEST(Box, ReadsAndWritesAFileOfOpenJPEG) {
    const test::TemporaryDirectory folder;
    const Bytes bytes = compressNoise(folder / "a.jp2", "-t 64,64 -r 9,3");
    Input file(bytes);
    Box signature, codeStream;
    FileTypeBox type;
    JP2HeaderBox header;
    Buffer written;
    // The boxes are read in file order, each from where the one before it stopped, and all are
    // written to one buffer, which must then equal the whole file.
    for (Box* box : std::initializer_list<Box*>{&signature, &type, &header, &codeStream}) {
        ASSERT_TRUE(box->read(file, file.getLength()));
        ASSERT_TRUE(box->write(written));
    }
    EXPECT_EQ(takeUnreadBytes(written), bytes);
    EXPECT_EQ(type.getBrand(), Box::makeType("jp2 "));
    ImageHeaderBox image;
    ColorSpecificationBox colour;
    ASSERT_TRUE(header.get(image));
    ASSERT_TRUE(header.get(colour, 0));
    ASSERT_TRUE(colour.getMethodData(written));
    EXPECT_EQ(tuple(image.getImageAreaWidth(), image.getImageAreaHeight(),
                    image.getNumberOfComponents(), image.getComponentsBitDepth()),
              tuple(100, 70, 3, 8));
    EXPECT_EQ(takeUnreadBytes(written), fromHex("00000010"));  // sRGB
    EXPECT_FALSE(colour.read(image));
    EXPECT_FALSE(colour.isValid());
    EXPECT_FALSE(header.get(colour, 1));
}

TEST(JP2HeaderBox, HandsOutItsMembers) {
    const auto header =
        parse<JP2HeaderBox>("jp2h", kImageAndColour +
                                        "0000000A 62706363 07 8B  00000014 70636C72 0002 02 08 87 "
                                        "010203 040506 FF  0000000C 636D6170 0001 01 02"
                                        "00000010 63646566 0001 0003 0004 0005  0000001A 72657320 "
                                        "00000012 72657363 012C 0001 00C8 0002 02 FF");
    BitsPerComponentBox bits;
    PaletteBox palette;
    ComponentMappingBox mapping;
    ChannelDefinitionBox channels;
    ResolutionBox resolution;
    CaptureResolutionBox capture;
    DefaultDisplayResolutionBox display;
    Buffer entries;
    ASSERT_TRUE(header.get(bits));
    ASSERT_TRUE(header.get(palette));
    ASSERT_TRUE(header.get(mapping));
    ASSERT_TRUE(header.get(channels));
    ASSERT_TRUE(header.get(resolution));
    ASSERT_TRUE(resolution.get(capture));
    ASSERT_TRUE(palette.getPalette(entries));
    // Depths are stored less one with the sign in the top bit, so 8B means 11 + 1 = 12 signed
    // bits. There is no component 2, which gives 0.
    EXPECT_EQ(tuple(bits.getBitDepth(1), bits.isSigned(1), bits.getBitDepth(2)),
              tuple(12, true, 0));
    // The depth bytes 08 and 87 mean 9 and 8 bits, so an entry takes 2 + 1 bytes and two entries
    // take 6. The FF after them is left out.
    EXPECT_EQ(takeUnreadBytes(entries), fromHex("010203 040506"));
    EXPECT_EQ(tuple(mapping.getCMP(0), mapping.getMTYP(0), mapping.getPCOL(0)), tuple(1, 1, 2));
    EXPECT_EQ(tuple(channels.getChannelIndex(0), channels.getChannelType(0),
                    channels.getChannelAssociation(0)),
              tuple(3, 4, 5));
    // A resolution is numerator / denominator * 10^exponent, with a signed exponent: 300 / 1 *
    // 10^2 = 30000, and 200 / 2 * 10^-1 = 10 because FF is -1.
    EXPECT_DOUBLE_EQ(capture.getVerticalResolution(), 30000);
    EXPECT_DOUBLE_EQ(capture.getHorizontalResolution(), 10);
    EXPECT_FALSE(resolution.get(display));
    EXPECT_FALSE(parse<JP2HeaderBox>("jp2h", kImageAndColour).get(palette));
    EXPECT_FALSE(parse<JP2HeaderBox>("jp2h", kImageAndColour + "00000008 786D6C20").isValid());
}

TEST(FileBoxes, GiveTheirFields) {
    unsigned char uuid[16];
    const auto needs =
        parse<ReaderRequirementsBox>("rreq", "02 8001 0002 0001 0005 4000 0001" + kUUID + "0003");
    ASSERT_TRUE(needs.getVendorFeature(uuid, 0));
    EXPECT_EQ(tuple(needs.getFullyUnderstandableAspectsMask(), needs.getStandardFlag(0),
                    needs.getStandardMask(0), needs.getVendorMask(0), uuid[15]),
              tuple(0x8001, 5, 0x4000, 3, 15));

    const auto regions =
        parse<ROIDescriptionBox>("roid", "01 01 00 09 00000001 00000002 00000003 00000004");
    EXPECT_EQ(
        tuple(regions.getROICodingPriority(0), regions.getROILocation(0), regions.getROISize(0)),
        tuple(9, Point(1u, 2u), Size(3, 4)));

    const auto info = parse<UUIDInfoBox>(
        "uinf", "0000001A 756C7374 0001" + kUUID + "0000000E 75726C20 01 000002 6100");
    UUIDListBox list;
    URLBox url;
    ASSERT_TRUE(info.get(list));
    ASSERT_TRUE(info.get(url));
    ASSERT_TRUE(list.getUUID(uuid, 0));
    ASSERT_FALSE(list.getUUID(uuid, 1));
    // The expected text has two characters because getURL keeps the zero byte that ends the URL.
    EXPECT_EQ(tuple(url.getVersion(), url.getFlags(), url.getURL()),
              tuple(1, 2, std::string("a", 2)));

    Buffer bytes;
    const auto placeholder =
        parse<PlaceholderBox>("phld",
                              "0000000E 0000000000000001 00000001 61736F63 0000000000000020 "
                              "0000000000000002 00000009 786D6C20 0000000000000003 00000004");
    EXPECT_EQ(tuple(placeholder.getEquivilantBinID(), placeholder.getCodeStreamID(),
                    placeholder.getNumberOfCodeStreams()),
              tuple(2, 3, 4));
    // The original header has a length field of 1, so its 8-byte extended length belongs to it and
    // 16 bytes come back. The UUID data AA then lands behind them in the same buffer.
    ASSERT_TRUE(placeholder.getOriginalBoxHeader(bytes));
    ASSERT_TRUE(parse<UUIDBox>("uuid", kUUID + "AA").getUUIDData(bytes));
    EXPECT_EQ(takeUnreadBytes(bytes), fromHex("00000001 61736F63 0000000000000020 AA"));
}

// The broken rules, in order: a width of 0, two bytes after a whole 4-byte mapping, a vertical
// denominator of 0, a compatibility list with only "jpx ", a mask length of 3, a byte after the
// only identifier, and flags announcing a code stream ID that the data lacks.
TEST(Boxes, ThatBreakTheirRulesAreInvalid) {
    EXPECT_FALSE(parse<ImageHeaderBox>("ihdr", "00000002 00000000 0001 07 07 00 00").isValid());
    EXPECT_FALSE(parse<ComponentMappingBox>("cmap", "0001 01 02 0001").isValid());
    EXPECT_FALSE(parse<DefaultDisplayResolutionBox>("resd", "0001 0000 0001 0001 00 00").isValid());
    EXPECT_FALSE(parse<FileTypeBox>("ftyp", "6A703220 00000000 6A707820").isValid());
    EXPECT_FALSE(parse<ReaderRequirementsBox>("rreq", "03 000000 000000 0000 0000").isValid());
    EXPECT_FALSE(parse<UUIDListBox>("ulst", "0001" + kUUID + "00").isValid());
    EXPECT_FALSE(
        parse<PlaceholderBox>("phld", "00000004 0000000000000001 00000008 6A703263").isValid());
}

}  // namespace
}  // namespace quarnel::codecs::jpeg2000
