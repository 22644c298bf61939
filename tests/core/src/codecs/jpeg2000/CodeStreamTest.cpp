/*
 * Checks how JPEG 2000 code streams are read, from the headers down to the bits of a packet. A
 * MainHeader is read first, a TilePartHeader is read against it, and a Precinct built from both
 * then reads packets, decodes them and writes samples. Real streams from opj_compress are compared
 * with the output of opj_dump, while short hexadecimal segments reach the rules and odd sizes that
 * an encoder seldom produces.
 */
#include <gmock/gmock.h>

#include <sstream>

#include "core/src/codecs/jpeg2000/Geometry.h"
#include "quarnel/codecs/jpeg2000/Precinct.h"
#include "tests/core/src/codecs/jpeg2000/Inputs.h"
#include "tests/support/Mutator.h"

namespace quarnel::codecs::jpeg2000 {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

/// Two components from (3, 0) to (10, 5), the second half as wide, with one decomposition.
const std::string kSIZ =
    "FF4F FF51 002C 0000 0000000A 00000005 00000003 00000000 0000000A 00000005 00000000 00000000 "
    "0002 070101 8B0201";
// Style 07 turns on explicit precinct sizes, SOP and EPH. Two layers and one decomposition follow,
// then code blocks of 64 by 64, the reversible transform, and precincts of 1 by 1 at resolution 0
// and 4 by 4 at resolution 1.
const std::string kCOD = "FF52 000E 07 02 0002 00 01 04 04 00 01 00 22";
// The byte 40 means two guard bits and no quantization. The exponents sit in the top five bits,
// giving 8, 9, 9 and 10 for LL, HL, LH and HH.
const std::string kQCD = "FF5C 0007 40 40 48 48 50";
const std::string kMain = kSIZ + kCOD + kQCD;
const std::string kSOT = "FF90 000A 0000 00000000 00 01",
                  kSecondSOT = "FF90 000A 0000 00000000 01 02";

bool read(MainHeader& main, const std::string& hex) {
    Input input(hex);
    return main.read(input);
}

bool read(TilePartHeader& tile, const MainHeader& main, const std::string& hex) {
    Input input(hex);
    return tile.read(input, main);
}

/// In the words of opj_dump, without the white space between them.
std::string describeComponent(const MainHeader& main, unsigned int c) {
    std::ostringstream text;
    text << "comp" << c << "{csty=" << (main.getCodingStyle(c) & 1 ? "0x1" : "0")
         << "numresolutions=" << main.getNumberOfResolutions(c) << "cblkw=2^"
         << main.getCodeBlockExponents(c).getX() << "cblkh=2^"
         << main.getCodeBlockExponents(c).getY() << "cblksty=" << std::showbase << std::hex
         << +main.getCodeBlockStyle(c) << std::dec << "qmfbid=" << main.getTransform(c)
         << "preccintsize(w,h)=";
    for (unsigned int r = 0; r < main.getNumberOfResolutions(c); ++r) {
        text << '(' << main.getPrecinctExponents(c, r).getX() << ','
             << main.getPrecinctExponents(c, r).getY() << ')';
    }
    text << "qntsty=" << +main.getQuantizationStyle(c)
         << "numgbits=" << +main.getQuantizationGuardBits(c) << "stepsizes(m,e)=";
    for (std::size_t i = 0; i < main.getQuantizationExponents(c).size(); ++i) {
        text << '(' << main.getQuantizationMantissas(c)[i] << ','
             << main.getQuantizationExponents(c)[i] << ')';
    }
    text << "roishift=" << +main.getRegionOfInterestParameter(c) << '}';
    return text.str();
}

std::vector<std::string> describe(const MainHeader& main) {
    const Area image = imageArea(main), tiles = tileCells(main, image);
    std::ostringstream size, tiling, coding;
    size << "x0=" << image.x0 << ",y0=" << image.y0 << "x1=" << image.x1 << ",y1=" << image.y1
         << "numcomps=" << main.getNumberOfComponents()
         << "component0{dx=" << main.getComponentSeparation(0).getX()
         << ",dy=" << main.getComponentSeparation(0).getY()
         << "prec=" << main.getComponentPrecision(0) + 1;
    tiling << "tx0=" << main.getTileOffset().getX() << ",ty0=" << main.getTileOffset().getY()
           << "tdx=" << main.getTileSize().getWidth() << ",tdy=" << main.getTileSize().getHeight()
           << "tw=" << tiles.width() << ",th=" << main.getNumberOfTiles() / tiles.width()
           << "default";
    coding << std::showbase << std::hex << "csty=" << +main.getCodingStyle(0)
           << "prg=" << main.getProgressionOrder() << std::dec
           << "numlayers=" << main.getNumberOfLayers()
           << "mct=" << +main.getMultipleComponentTransform();
    return {size.str(), tiling.str(), coding.str(), describeComponent(main, 0),
            describeComponent(main, 2)};
}

TEST(Headers, EqualWhatOpenJPEGDumps) {
    const test::TemporaryDirectory folder;
    for (const char* options :
         {"-t 40,33 -n 3 -TLM -p CPRL", "-d 21,9 -T 4,5 -t 50,50 -n 2 -I -M 13",
          "-r 9,4,2 -SOP -EPH -c [32,16] -n 3 -b 8,32 -mct 0"}) {
        Input input(compressNoise(folder / "a.j2k", options));
        std::string dump = test::run({"opj_dump", "-i", folder / "a.j2k"});
        std::erase_if(dump, [](char character) { return character <= ' '; });
        MainHeader main;
        TilePartHeader tile;
        ASSERT_TRUE(main.read(input));
        for (const std::string& part : describe(main)) EXPECT_THAT(dump, HasSubstr(part));
        // A tile-part header is read from its FF90 marker on, as kSOT shows, so the input has to
        // stand on that marker here.
        ASSERT_TRUE(input.seek(4, false));
        ASSERT_TRUE(tile.read(input, main));
        // The first tile is clipped to the image: in the second set of options it starts at (4,
        // 5), but the image only begins at (21, 9).
        EXPECT_EQ(tile.getUpperLeftCoordinate(), main.getOriginOffset());
    }
}

// How many step sizes are needed depends on the decompositions in the coding style, so the two can
// only be matched once both have been read.
TEST(Headers, TheQuantizationMayComeBeforeTheCodingStyle) {
    MainHeader usual, reversed;
    ASSERT_TRUE(read(usual, kMain));
    ASSERT_TRUE(read(reversed, kSIZ + kQCD + kCOD));
    EXPECT_EQ(describe(reversed), describe(usual));
}

TEST(Headers, BreakingARuleFailsThem) {
    MainHeader main;
    TilePartHeader tile;
    const std::string crg = "FF63 000A 0001 0002 0003 0004";
    // After the missing and repeated segments come a coding style for component 2 of 0 and 1, code
    // block exponents of 7 + 6 where the sum may be at most 12, a precinct width of 2^0 above
    // resolution 0, an unknown quantization style 3, a progression change whose resolutions start
    // and end at 1, and a segment longer than the data.
    for (const std::string& bad :
         {kSIZ + kCOD, kSIZ + kQCD, kMain + kCOD, kMain + kQCD, kMain + crg + crg,
          kMain + "FF53 0009 02 00 00 04 04 00 01", kMain + "FF53 0009 00 00 00 05 04 00 01",
          kMain + "FF53 000B 00 01 01 04 04 00 01 11 10", kMain + "FF5D 0005 00 43 40",
          kMain + "FF5F 0009 01 00 0001 01 02 00", kMain + "FF70 0009 00"}) {
        EXPECT_FALSE(read(main, bad)) << bad;
    }
    ASSERT_TRUE(read(main, kMain));
    // These lack the FF93 that ends the header, carry a coding style in tile-part 1, repeat the
    // quantization, hold a CRG segment, which belongs to the main header, give a length of 12 that
    // has no room for FF93 after the 12-byte SOT, or name tile 1 where only tile 0 exists.
    for (const std::string& bad :
         {kSOT, kSecondSOT + kCOD + "FF93", kSOT + kQCD + kQCD + "FF93", kSOT + crg + "FF93",
          std::string("FF90 000A 0000 0000000C 00 01 FF93"),
          std::string("FF90 000A 0001 00000000 00 01 FF93")}) {
        EXPECT_FALSE(read(tile, main, bad)) << bad;
    }
}

TEST(Headers, OverridesAndRegionsReachTheTilePastUnknownSegments) {
    MainHeader main;
    TilePartHeader tile;
    ASSERT_TRUE(read(main, kMain + "FF70 0004 FF52  FF30  FF53 0009 01 00 02 01 02 00 00  FF5D "
                                   "0007 00 20 08 10 18  FF5D 0006 01 41 5003  FF5E 0005 01 00 07"
                                   "FF5F 0009 00 01 0005 03 FF 04  FF55 0006 00 00 0102  FF55 0006 "
                                   "01 00 0304  FF64 0006 0001 4869"));
    Buffer stored;
    ASSERT_TRUE(main.getTLM(stored));
    ASSERT_TRUE(main.getComment(stored));
    EXPECT_EQ(takeUnreadBytes(stored), test::fromHex("0006 00 00 0102 0006 01 00 0304 4869"));
    unsigned int change[5];
    Header::ProgressionOrderEnum order;
    ASSERT_TRUE(main.getProgressionOrderChange(change[0], change[1], change[2], change[3],
                                               change[4], order, 0));
    // These are the first and end component, the first and end resolution, and the end layer. The
    // stored end component FF is cut to the two components that exist.
    EXPECT_THAT(change, ElementsAre(1, 2, 0, 3, 5));
    EXPECT_EQ(order, Header::CPRL);

    ASSERT_TRUE(read(tile, main, kSOT + "FF71 0003 00 FF93"));
    ASSERT_TRUE(tile.hasRGN(1));
    ASSERT_FALSE(tile.hasRGN(0));
    ASSERT_FALSE(tile.hasPOC());
    EXPECT_EQ(tile.getRegionOfInterestParameter(1), 7);
    EXPECT_EQ(tile.getCodingStyle(1), Header::STYLE_SOP | Header::STYLE_EPH);
    EXPECT_EQ(tile.getPrecinctSize(1, 2), Size(32768, 32768));
    EXPECT_THAT(tile.getQuantizationExponents(0), ElementsAre(1, 2, 3));
    // The single step 5003 holds exponent 10 and mantissa 3, and the other subbands derive theirs
    // from it: LL and the three of the lower decomposition keep 10, the three of the upper one get
    // 9.
    EXPECT_THAT(tile.getQuantizationExponents(1), ElementsAre(10, 10, 10, 10, 9, 9, 9));
    EXPECT_EQ(tile.getQuantizationMantissas(1), std::vector(7, 3u));
    EXPECT_FALSE(Precinct(main, tile, 0, 1, 0).isValid());  // HH has no step size

    Input later(kSecondSOT + "FF58 0004 00 01 FF93");
    // A coding style in the tile beats the main header's override for component 1, giving 2
    // resolutions instead of 3. Passing the first part's header when reading the second carries
    // that over.
    ASSERT_TRUE(read(tile, main, kSOT + kCOD + "FF93"));
    ASSERT_TRUE(tile.read(later, main, tile));
    ASSERT_TRUE(tile.hasPLT());
    EXPECT_EQ(tile.getNumberOfResolutions(1), 2u);
}

TEST(TileGeometry, FollowsOddOrigins) {
    MainHeader main;
    TilePartHeader tile;
    ASSERT_TRUE(read(main, kMain));
    ASSERT_TRUE(read(tile, main, kSOT + "FF93"));
    EXPECT_EQ(main.getResolutionSize(1, 0), Size(3, 3));
    EXPECT_EQ(areaOf(tile, 1), (Area{2, 0, 5, 5}));
    EXPECT_EQ(areaOf(tile, 0, 0, tile.LL), (Area{2, 0, 5, 3}));
    // HL takes the odd columns, so x runs from ceil((3 - 1) / 2) = 1 to ceil((10 - 1) / 2) = 5,
    // whereas LL starts at ceil(3 / 2) = 2.
    EXPECT_EQ(areaOf(tile, 0, 1, tile.HL), (Area{1, 0, 5, 3}));
    EXPECT_EQ(areaOf(tile, 0, 1, tile.LH), (Area{2, 0, 5, 2}));
    EXPECT_EQ(areaOf(tile, 0, 1, tile.LL), Area());
    EXPECT_EQ(areaOf(tile, 2, 0), Area());
    // Precincts are anchored at 0, not at the tile: x from 3 to 10 touches the 4-wide columns 0, 1
    // and 2, and y from 0 to 5 touches two rows.
    EXPECT_EQ(tile.getPrecinctsDimensions(0, 1), Size(3, 2));
}

TEST(PacketBits, SkipStuffingAndShareTheRootOfATree) {
    Input input("FF 7F D8 FF");
    BitBuffer bits;
    TagTree tree;
    unsigned int value = 0;
    ASSERT_TRUE(bits.open(&input));
    // The byte after an FF carries only 7 bits, so FF 7F yields 15 ones.
    ASSERT_TRUE(bits.read(value, 15));
    ASSERT_TRUE(tree.initialize({2, 1}));
    EXPECT_EQ(value, 0x7FFFu);
    // D8 starts with 1101. The first 1 settles the root at 0 and the second settles leaf 0. The
    // root is not read again for leaf 1, whose 0 only says that it is at least 1, and the last 1
    // then fixes it at 1.
    EXPECT_TRUE(tree.getValue(value, 0, 1, bits));
    EXPECT_EQ(value, 0);
    EXPECT_TRUE(tree.getValue(value, 1, 1, bits));
    EXPECT_EQ(value, TagTree::UNKNOWN);
    EXPECT_TRUE(tree.getValue(value, 1, 2, bits));
    EXPECT_EQ(value, 1);
    EXPECT_FALSE(tree.getValue(value, 2, 1, bits));
    EXPECT_TRUE(bits.read(value, 5));
    // The last bit read came from an FF, which needs a stuffed byte after it, and the input has
    // ended.
    EXPECT_FALSE(bits.close());
}

TEST(Precinct, RefusesImpossibleLengthsAndBitPlanes) {
    MainHeader main;
    TilePartHeader tile;
    ASSERT_TRUE(read(main, kMain));
    ASSERT_TRUE(read(tile, main, kSOT + "FF5E 0005 00 00 40 FF93"));
    Precinct precinct(main, tile, 0, 0, 0);
    // In EF the bits 1110 announce one included block with one pass, and the ones after them raise
    // the length field by 49 bits to 52, which is refused. In the sound input E1 announces one
    // byte, AA. Two packets fill both layers, so a third read fails and leaves its 3 bytes.
    Input endlessLblock("EF FF7F FF7F FF7F 00000000 00000000"),
        sound("FF91 0004 0000 E1 FF92 AA  00 FF92  00 FF92");
    EXPECT_FALSE(precinct.read(endlessLblock));
    precinct.reset();
    EXPECT_TRUE(precinct.read(sound));
    EXPECT_TRUE(precinct.read(sound));
    EXPECT_FALSE(precinct.read(sound));
    EXPECT_EQ(sound.getLength(), 3u);
    EXPECT_FALSE(precinct.decode());  // a shift of 64 planes
}

TEST(CodeStream, SurvivesDamage) {
    const test::TemporaryDirectory folder;
    const Bytes valid = compressNoise(folder / "a.j2k", "-n 1 -r 60,30 -M 9 -b 16,16 -C x");
    test::Mutator mutator(3);
    int written = 0;
    for (int round = 0; round < 1500; ++round) {
        Input input(mutator.mutate(valid));
        MainHeader main;
        TilePartHeader tile;
        if (!main.read(input) || !input.seek(4, false) || !tile.read(input, main)) continue;
        Precinct precinct(main, tile, 0, 0, 0);
        while (precinct.read(input)) {
        }
        std::vector<int> samples(100 * 70);
        written +=
            precinct.decode() && precinct.write(samples.data(), 100, {0, 0}, {100, 70}, {}, tile);
    }
    // Without this floor the test would pass even if each damaged stream were turned away at its
    // header and no packet were ever decoded.
    EXPECT_GT(written, 100);
}

}  // namespace
}  // namespace quarnel::codecs::jpeg2000
