// Headers, and the file as a whole.

#include <sys/resource.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <filesystem>

#include "core/src/base/text/Format.h"
#include "tests/core/src/nitf/Support.h"
#include "tests/support/Files.h"
#include "tests/support/Mutator.h"

// Checks NITF files as a whole: how headers, subheaders and segment data are written, read back
// and edited, and how they withstand damage or a failing disk. Many tests start from
// completeFile(), whose bytes they compare, cut short, patch by search and replace, or hand to
// GDAL as a second opinion. The patches look for literal values set by describedHeader(),
// describedImage() and completeFile(), so a change there reaches tests further down. The flag
// declared here steers the replacement of fopen() and has to be true again when a test ends.
bool hasRoomForNewFiles = true;

/// In place of the system's, so that the disk can be full.
extern "C" FILE* fopen(const char* path, const char* mode) {
    // An 'x' in the mode asks for a file that does not exist yet, so existing files can still be
    // opened while the flag is false. The call goes on to fopen64() because fopen() would be this
    // function again.
    if (hasRoomForNewFiles || !std::strchr(mode, 'x')) return fopen64(path, mode);
    errno = ENOSPC;
    return nullptr;
}

namespace quarnel::nitf {
namespace {

using testing::HasSubstr;

const unsigned char kData[] = "DATA";

bool insertSamples(NITF& file, const ImageSubheader& subheader, const std::string& samples) {
    Buffer data;
    data.write(samples);
    return file.insert(data, subheader);
}

// Neighbouring fields form search strings of later tests: classification "R", system "NO" and the
// codewords make "RNOwords". EXPECT_TRUE reports a refused setter but still lets the header be
// returned.
FileHeader describedHeader() {
    FileHeader header;
    EXPECT_TRUE(header.setComplexityLevel(5));
    EXPECT_TRUE(header.setOriginatingStationID("STATION"));
    EXPECT_TRUE(header.setFileDateAndTime("20240229235958"));
    EXPECT_TRUE(header.setFileTitle("A title"));
    EXPECT_TRUE(header.setFileCopyNumber(2));
    EXPECT_TRUE(header.setFileNumberOfCopies(13));
    EXPECT_TRUE(header.setFileBackgroundColor(0, 128, 255));
    EXPECT_TRUE(header.setOriginatorsName("Kari"));
    EXPECT_TRUE(header.setOriginatorsPhoneNumber("555 0100"));
    EXPECT_TRUE(header.setSecurityClassification("R"));
    EXPECT_TRUE(header.setSecurityClassificationSystem("NO"));
    EXPECT_TRUE(header.setCodewords("words"));
    EXPECT_TRUE(header.setControlAndHandling("CH"));
    EXPECT_TRUE(header.setReleasingInstructions("release"));
    EXPECT_TRUE(header.setDeclassificationType("O"));
    EXPECT_TRUE(header.setDeclassificationDate("20300101"));
    EXPECT_TRUE(header.setDeclassificationExemption("X1"));
    EXPECT_TRUE(header.setDowngrade("C"));
    EXPECT_TRUE(header.setDowngradeDate("20290101"));
    EXPECT_TRUE(header.setClassificationText("text"));
    EXPECT_TRUE(header.setClassificationAuthorityType("D"));
    EXPECT_TRUE(header.setClassificationAuthority("authority"));
    EXPECT_TRUE(header.setClassificationReason("G"));
    EXPECT_TRUE(header.setSecuritySourceDate("20200101"));
    EXPECT_TRUE(header.setSecurityControlNumber("control"));
    return header;
}

ImageSubheader describedImage() {
    ImageSubheader image;
    EXPECT_TRUE(image.setImageID1("one"));
    EXPECT_TRUE(image.setImageID2("two"));
    EXPECT_TRUE(image.setImageDateAndTime("20240101120000"));
    EXPECT_TRUE(image.setTargetID("12345678901234567"));
    EXPECT_TRUE(image.setImageSource("source"));
    EXPECT_TRUE(image.setImageCategory("EO"));
    EXPECT_TRUE(image.setImageCoordinateSystem("G"));
    // Corners are cut to whole seconds, not rounded: 10.999999 degrees is 10:59:59.9964 and
    // appears as "105959N". Signs become letters, so -0.5 gives "003000S".
    EXPECT_TRUE(image.setImageGeographicLocation(
        ImageSubheader::convert(12.5, -77.25), ImageSubheader::convert(10.999999, 0),
        ImageSubheader::convert(-0.5, 0.25), ImageSubheader::convert(-1, -100)));
    EXPECT_TRUE(image.setNumberOfImageComments(1));
    EXPECT_TRUE(image.setImageComment(0, "a comment"));
    EXPECT_TRUE(image.setDisplayLevel(3));
    EXPECT_TRUE(image.setAttachmentLevel(2));
    EXPECT_TRUE(image.setImageLocation(-12, 345));
    EXPECT_TRUE(image.setImageMagnification("/2"));
    return image;
}

/// Every kind of segment, and an extension in every area.
NITF completeFile() {
    // The explicit length keeps the zero byte inside the data, which a conversion from a plain C
    // string would cut off.
    const TaggedRecordExtension extension = plainExtension("TAG", std::string("a\0b", 3));
    const std::vector<TaggedRecordExtension> overflow{plainExtension("SPILL", "xy"), extension};
    FileHeader header = describedHeader();
    ImageSubheader image = describedImage();
    GraphicSubheader graphic;
    TextSubheader text;
    DataExtensionSegmentSubheader data, overflowing;
    ReservedExtensionSegmentSubheader reserved;
    for (const auto status : {header.insert(&extension, FileHeader::USER_DEFINED_HEADER_DATA),
                              header.insert(&extension, FileHeader::EXTENDED_HEADER_DATA),
                              image.insert(&extension, ImageSubheader::USER_DEFINED_IMAGE_DATA),
                              image.insert(&extension, ImageSubheader::EXTENDED_SUBHEADER_DATA),
                              graphic.insert(&extension), text.insert(&extension)}) {
        EXPECT_EQ(status, Header::STATUS_OK);
    }
    EXPECT_TRUE(graphic.setGraphicLocation(-9999, 99999));
    EXPECT_TRUE(text.setTextID("NOTE"));
    EXPECT_TRUE(text.setTextDateAndTime("20240101120001"));
    EXPECT_TRUE(text.setTextTitle("Title"));
    // The two overflow marks refer to each other by position, counted from 1: the image names data
    // extension segment 2, and that segment names image 1. It must therefore be inserted after
    // "OURS".
    EXPECT_TRUE(image.setExtendedSubheaderOverflow(2));
    EXPECT_TRUE(overflowing.setUniqueDESTypeIdentifier("TRE_OVERFLOW"));
    EXPECT_TRUE(overflowing.setOverflowed("IXSHD", 1));
    EXPECT_TRUE(data.setUniqueDESTypeIdentifier("OURS"));
    EXPECT_TRUE(data.setDataFieldDefinitionVersion(7));
    EXPECT_TRUE(data.setUserDefinedSubheaderFields(kData, 2));
    EXPECT_TRUE(reserved.setUserDefinedSubheaderFields(kData, 3));

    NITF file(header);
    const auto picture = test::Picture::noise(Size(5, 3), Image::RGB24);
    // Insertion order differs from the order in the file, where images come before graphics, texts
    // and extensions. The result is 2 images, a graphic, a text, 2 data and 2 reserved extensions:
    // the 8 segments other tests count on.
    EXPECT_TRUE(file.insert(&overflow, reserved));
    EXPECT_TRUE(file.insert(kData, 4, data));
    EXPECT_TRUE(file.insert(&overflow, overflowing));
    EXPECT_TRUE(file.insert("Some text", text));
    EXPECT_TRUE(file.insert(kData, 4, graphic));
    EXPECT_TRUE(file.insert(picture, image));
    EXPECT_TRUE(file.insert(picture, ImageSubheader(), Image::QUALITY_HIGH));
    EXPECT_TRUE(file.insert(kData, 0, reserved));
    return file;
}

TEST(File, GdalFindsOurFields) {
    Fields seen = gdalFields(completeFile());
    const Fields expected{
        {"NITF_FHDR", "NITF02.10"},
        {"NITF_CLEVEL", "05"},
        {"NITF_STYPE", "BF01"},
        {"NITF_OSTAID", "STATION"},
        {"NITF_FDT", "20240229235958"},
        {"NITF_FTITLE", "A title"},
        {"NITF_FSCOP", "00002"},
        {"NITF_FSCPYS", "00013"},
        {"NITF_ENCRYP", "0"},
        {"NITF_FBKGC", "  0,128,255"},
        {"NITF_ONAME", "Kari"},
        {"NITF_OPHONE", "555 0100"},
        {"NITF_FSCLAS", "R"},
        {"NITF_FSCLSY", "NO"},
        {"NITF_FSCODE", "words"},
        {"NITF_FSCTLH", "CH"},
        {"NITF_FSREL", "release"},
        {"NITF_FSDCTP", "O"},
        {"NITF_FSDCDT", "20300101"},
        {"NITF_FSDCXM", "X1"},
        {"NITF_FSDG", "C"},
        {"NITF_FSDGDT", "20290101"},
        {"NITF_FSCLTX", "text"},
        {"NITF_FSCATP", "D"},
        {"NITF_FSCAUT", "authority"},
        {"NITF_FSCRSN", "G"},
        {"NITF_FSSRDT", "20200101"},
        {"NITF_FSCTLN", "control"},
        {"NITF_IID1", "one"},
        {"NITF_IID2", "two"},
        {"NITF_IDATIM", "20240101120000"},
        {"NITF_TGTID", "12345678901234567"},
        {"NITF_ISORCE", "source"},
        {"NITF_ICAT", "EO"},
        {"NITF_ICORDS", "G"},
        {"NITF_IGEOLO", "123000N0771500W105959N0000000E003000S0001500E010000S1000000W"},
        {"NITF_IMAGE_COMMENTS", "a comment" + std::string(71, ' ')},
        {"NITF_IDLVL", "3"},
        {"NITF_IALVL", "2"},
        {"NITF_ILOC_ROW", "-12"},
        {"NITF_ILOC_COLUMN", "345"},
        {"NITF_IMAG", "/2  "},
        {"DATA_0", "Some text"},
        {"OURS.DESVER", "07"},
        {"OURS.DESSHF", "DA"},
        {"OURS.DESDATA", "REFUQQ=="},
        {"TRE_OVERFLOW.DESOFLW", "IXSHD"},
        {"TRE_OVERFLOW.DESITEM", "001"}};
    // A field that GDAL does not report comes out of operator[] as an empty string and fails under
    // its name. Further fields that GDAL reports are not looked at.
    for (const auto& [name, value] : expected) EXPECT_EQ(seen[name], value) << name;
    EXPECT_THAT(seen["HEADER_0"], testing::StartsWith("TENOTE   00020240101120001Title "));
}

TEST(File, ReadingAndWritingGivesTheSameBytes) {
    const std::string bytes = bytesOf(completeFile());
    Buffer buffer;
    buffer.write(bytes + "next");
    // The target already holds segments, so a reader that added to them instead of replacing them
    // would fail the comparison below. The four characters after the file must stay in the buffer.
    NITF file = completeFile();
    ASSERT_TRUE(file.read(buffer));
    EXPECT_EQ(drain(buffer), "next");
    EXPECT_EQ(bytesOf(file), bytes);
    EXPECT_EQ(file.getFileHeader().getFileLength(), bytes.size());
    // The header length is at offset 354 in six digits, and the first image subheader, "IM" and
    // the ID "one", begins where the header ends.
    EXPECT_EQ(bytes.find("IMone"), std::stoul(bytes.substr(354, 6)));

    GraphicSubheader graphic;
    DataExtensionSegmentSubheader overflowing;
    ReservedExtensionSegmentSubheader reserved;
    // get() appends to the buffer, so drain() returns the data in the order of these calls, and
    // the second reserved segment adds nothing. The length 31 is 4 + (11 + 2) + (11 + 3), given
    // explicitly because of the zero byte.
    ASSERT_TRUE(file.get(graphic, buffer, 0));
    ASSERT_TRUE(file.get(overflowing, buffer, 1));
    ASSERT_TRUE(file.get(reserved, buffer, 1));
    EXPECT_EQ(drain(buffer), std::string("DATASPILL 00002xyTAG   00003a\0b", 31));
    EXPECT_EQ(graphic.getGraphicLocation(), "-999999999");
    EXPECT_EQ(overflowing.getOverflowedHeaderType(), "IXSHD ");
    EXPECT_EQ(reserved.getUserDefinedSubheaderFieldsLength(), 3U);
}

unsigned int countSegments(const NITF& file) {
    return file.getNumberOfImageSegments() + file.getNumberOfGraphicSegments() +
           file.getNumberOfTextSegments() + file.getNumberOfDataExtensionSegments() +
           file.getNumberOfReservedExtensionSegments();
}

TEST(File, ATruncatedFileKeepsItsWholeSegments) {
    const std::string bytes = bytesOf(completeFile());
    NITF file = completeFile();
    const std::size_t headerLength = file.getFileHeader().getNITFFileHeaderLength();
    const std::size_t afterImages = bytes.find("SY0");
    for (std::size_t length = 0; length < bytes.size(); ++length) {
        // Reading succeeds as soon as the header is complete, whatever is missing behind it. A
        // failed read must not leave the old contents: the file starts with two images, yet at
        // length 0 the next line expects not to find two.
        ASSERT_EQ(readBytes(file, bytes.substr(0, length)), length >= headerLength) << length;
        ASSERT_EQ(file.getNumberOfImageSegments() == 2, length >= afterImages) << length;
        ASSERT_LT(countSegments(file), 8U) << length;
    }
    EXPECT_EQ(countSegments(file), 7U);
    EXPECT_TRUE(readBytes(file, bytesOf(file)));
}

TEST(File, AStreamedHeaderIsCompletedFromTheLastSegment) {
    const test::Picture picture(Size(2, 2), Image::GREYSCALE, {1, 2, 3, 4});
    // Builds a file whose last segment holds a header between two markers, with the header's
    // length, 417, before and after. That is the header length of this very file: 388 when empty,
    // 16 for the image's entry and 13 for the extension's.
    const auto endingWith = [&](const std::string& header) {
        const std::string data = "0000417\x0A\x6E\x1D\x97" + header +
                                 "\x0E\xCA\x14\xBF"
                                 "0000417";
        DataExtensionSegmentSubheader subheader;
        subheader.setUniqueDESTypeIdentifier("STREAMING_FILE_HEADER");
        NITF file;
        EXPECT_TRUE(file.insert(picture, ImageSubheader()));
        EXPECT_TRUE(file.insert(reinterpret_cast<const unsigned char*>(data.data()), data.size(),
                                subheader));
        return bytesOf(file);
    };
    // The inner call embeds blanks and serves just to obtain a finished header, which the outer
    // call then embeds. Both files have the same layout and size, so the lengths in the embedded
    // header are right.
    std::string bytes = endingWith(endingWith(std::string(417, ' ')).substr(0, 417));
    // Nines take the place of lengths in the front header, so the real ones can come just from the
    // embedded copy. LI follows FL after 12 + 6 + 3 + 6 characters: 342 + 27 = 369.
    bytes.replace(342, 12, 12, '9').replace(369, 10, 10, '9');  // FL and LI
    const test::TemporaryDirectory folder;
    test::writeText(folder / "streamed.ntf", bytes);

    NITF file;
    ImageSubheader subheader;
    Image image;
    ASSERT_TRUE(file.read(folder / "streamed.ntf"));
    ASSERT_TRUE(file.get(subheader, image, 0));
    EXPECT_EQ(test::pixelsOf(image), gdalPixels(folder / "streamed.ntf"));
    EXPECT_EQ(file.getFileHeader().getFileLength(), bytes.size());
    // The length reported above is the real one, but an unedited file is written with the nines it
    // was read with.
    EXPECT_EQ(bytesOf(file), bytes);

    // Adding a segment, or removing the one with the embedded header, makes the old arrangement
    // useless. From then on the front header must state the true length.
    NITF longer = file;
    ASSERT_TRUE(longer.insert("more", TextSubheader()));
    ASSERT_TRUE(file.removeDataExtensionSegment(0));
    for (const NITF& edited : {longer, file}) {
        const std::string written = bytesOf(edited);
        EXPECT_EQ(std::stoull(written.substr(342, 12)), written.size());
    }
    // With the last byte missing or the leading length off by one, the embedded header does not
    // count. The nines in the front then claim more data than there is, so reading succeeds but
    // finds no segments. The newline searched for is the first marker byte, 0x0A.
    for (const std::string& damaged :
         {bytes.substr(0, bytes.size() - 1), replaced(bytes, "0000417\n", "0000416\n")}) {
        EXPECT_TRUE(readBytes(file, damaged));
        EXPECT_EQ(countSegments(file), 0U);
    }
}

TEST(File, OneBadFieldCostsItsSegmentOrInTheHeaderAll) {
    const std::string bytes = bytesOf(completeFile());
    // An expected 0 means that reading fails, 7 that one segment is lost and 8 that the change is
    // accepted. Replacements are as long as the original, so offsets stay right and the fault is
    // confined to its field. The extension area's length 17, for example, is 3 overflow digits
    // plus an extension of 11 + 3 characters, which 16 contradicts.
    const struct {
        const char *sound, *faulty;
        unsigned int segments;
    } faults[] = {{"RNOwords", "XNOwords", 0},
                  {"G20200101", "g20200101", 0},
                  {"IMone", "XMone", 7},
                  {"TENOTE", "DENOTE", 7},
                  {"STA0", "sta0", 7},
                  {"IXSHD 001", "IXSHX 001", 7},
                  {"00017000TAG", "00016000TAG", 0},
                  {"00017000TAG", " 0017000TAG", 0},
                  {"TAG   00003", "TAG   00000", 0},
                  {"TAG   00003", "TAG   00004", 0},
                  {"0002DA", "-002DA", 7},
                  {"0002DA", "0001DA", 7},
                  {"STA0", "UC20", 8}};
    NITF file;
    for (const auto& [sound, faulty, segments] : faults) {
        EXPECT_EQ(readBytes(file, replaced(bytes, sound, faulty)), segments > 0) << faulty;
        EXPECT_EQ(countSegments(file), segments) << faulty;
        EXPECT_TRUE(segments == 0 || readBytes(file, bytesOf(file))) << faulty;
    }
    // Offset 360 holds the image count in three characters; a lenient number conversion would take
    // the sign.
    EXPECT_FALSE(readBytes(file, std::string(bytes).replace(360, 3, "-02")));
}

TEST(File, ExtensionsWithoutDataCostNothing) {
    const TaggedRecordExtension extension = plainExtension("TAG", "12345678901");
    TextSubheader subheader;
    ASSERT_EQ(subheader.insert(&extension), Header::STATUS_OK);
    NITF file;
    ASSERT_TRUE(file.insert("text", subheader));
    // insert() refuses extensions without data, so they are patched in. Two blank tags with length
    // 00000 take 2 x 11 = 22 characters, as many as the 6 + 5 + 11 they replace, so the lengths
    // around them stay right.
    const std::string bytes =
        replaced(bytesOf(file), "TAG   0001112345678901", "      00000      00000");
    ASSERT_TRUE(readBytes(file, bytes));
    std::string text;
    ASSERT_TRUE(file.get(subheader, text, 0));
    EXPECT_EQ(text, "text");
    EXPECT_EQ(subheader.getExtendedSubheaderDataTRECount(), 2U);
    EXPECT_EQ(bytesOf(file), bytes);
}

TEST(File, BlankChoicesAndCountsAreReadAndKept) {
    const std::string bytes = bytesOf(completeFile());
    // Blanks must come back as blanks. Putting a default in their place would still give a
    // readable file, but not the same bytes.
    const std::pair<const char*, const char*> fields[] = {
        {"0000000000C0000000000", "0000000000 0000000000"},
        {"STA0", "   0"},
        {"0C3", " C3"},
        {"N   0", "N    "}};
    for (const auto& [filled, blank] : fields) {
        const std::string changed = replaced(bytes, filled, blank);
        NITF file;
        EXPECT_TRUE(readBytes(file, changed)) << filled;
        EXPECT_EQ(bytesOf(file), changed);
    }
}

TEST(File, WhatSurvivesDamageCanBeDecodedAndWritten) {
    const std::string bytes = bytesOf(completeFile());
    test::Mutator mutator(11);
    int accepted = 0;
    for (int round = 0; round < 2000; ++round) {
        const test::Bytes damaged = mutator.mutate(test::Bytes(bytes.begin(), bytes.end()));
        NITF file;
        if (!readBytes(file, {damaged.begin(), damaged.end()})) continue;
        ++accepted;
        ImageSubheader subheader;
        Image image;
        // The result is ignored, since the segment may be gone or its data damaged; decoding just
        // has to return.
        for (const unsigned int index : {0, 1}) file.get(subheader, image, index);
        const std::string written = bytesOf(file);
        ASSERT_LE(written.size(), damaged.size());
        // The 342 bytes before the file length are written as they were read, damage included.
        // What follows depends on the segments that survived.
        EXPECT_EQ(written.substr(0, 342), std::string(damaged.begin(), damaged.begin() + 342));
        EXPECT_TRUE(readBytes(file, written));
    }
    // Without this the test would also pass if the reader refused nearly everything.
    EXPECT_GT(accepted, 100);
}

TEST(File, NewHeadersHaveTheirDefaults) {
    const std::time_t before = std::time(nullptr);
    NITF file;
    std::tm made{};
    ASSERT_TRUE(strptime(file.getFileHeader().getDateAndTime().c_str(), "%Y%m%d%H%M%S", &made));
    // The default date is in UTC, hence timegm(). It is compared with a clock reading before and
    // one after, so a second that passes meanwhile does no harm.
    EXPECT_THAT(timegm(&made),
                testing::AllOf(testing::Ge(before), testing::Le(std::time(nullptr))));
    // An empty file is its header alone: 342 + 12 + 6 + 28 = 388, which appears both as the file
    // length and as the header length.
    EXPECT_EQ(bytesOf(file).substr(342), "000000000388000388" + std::string(28, '0'));

    ASSERT_TRUE(insertSamples(file, ImageSubheader(), ""));
    ASSERT_TRUE(file.insert("", TextSubheader()));
    ASSERT_TRUE(file.insert(kData, 0, GraphicSubheader()));
    ASSERT_TRUE(file.insert(kData, 0, DataExtensionSegmentSubheader()));
    ASSERT_TRUE(file.insert(kData, 0, ReservedExtensionSegmentSubheader()));
    EXPECT_EQ(file.getFileHeader().getImageSubheaderLength(0), 465U);
    EXPECT_EQ(file.getFileHeader().getTextSubheaderLength(0), 282U);
    const std::string security = 'U' + std::string(166, ' ');
    const std::string extension = std::string(25, ' ') + "01" + security + "0000";
    // Without data a subheader is followed directly by the next, so the expected text runs from
    // the graphic into "TE0", and below from the data extension into the reserved one.
    EXPECT_THAT(bytesOf(file),
                HasSubstr("SY0" + std::string(29, ' ') + security + "0C0000000000000001" +
                          std::string(23, '0') + 'C' + std::string(17, '0') + "TE0"));
    EXPECT_THAT(bytesOf(file), testing::EndsWith("DE" + extension + "RE" + extension));
}

// Several numbers are one character too long for their field, such as 100 for the two-digit
// complexity level or -10000 for the five characters of a location. The last lines find the
// defaults unchanged, and a refused overflow mark leaves the segment unmarked.
TEST(File, SettersRefuseAndKeepTheOldValue) {
    FileHeader header;
    ImageSubheader image;
    DataExtensionSegmentSubheader data;
    EXPECT_FALSE(header.setSecurityClassification(""));
    EXPECT_FALSE(header.setSecurityClassification("TS"));
    EXPECT_FALSE(header.setDowngrade("U"));
    EXPECT_FALSE(header.setDowngradeDate("2020010"));
    EXPECT_FALSE(header.setOriginatingStationID(""));
    EXPECT_FALSE(header.setFileTitle(std::string(81, 't')));
    EXPECT_FALSE(header.setComplexityLevel(100));
    EXPECT_FALSE(header.setUserDefinedOverflow(1000));
    EXPECT_FALSE(image.setImageRepresentation("MONO "));
    EXPECT_FALSE(image.setImageLocation(1, -10000));
    EXPECT_FALSE(image.setImageComment(9, ""));
    EXPECT_FALSE(image.setBandRepresentation(3, "M"));
    EXPECT_FALSE(image.setImageGeographicLocation(std::string(15, '1'), "", "", ""));
    EXPECT_FALSE(image.setNumberOfBands(0));
    EXPECT_FALSE(data.setOverflowed("TXSH", 1));
    EXPECT_FALSE(data.setOverflowed("TXSHD", 1000));
    EXPECT_FALSE(data.isOverflow());
    EXPECT_EQ(header.getComplexityLevel(), 3U);
    EXPECT_EQ(image.getImageLocation() + image.getImageGeographicLocation(), "0000000000");
}

TEST(File, ExtensionAreasKeepTheirLengthAndLimit) {
    TextSubheader text;
    EXPECT_TRUE(text.setExtendedSubheaderOverflow(5));
    // The overflow number takes three digits at the start of the area, so the length is 3 even
    // without an extension. An area with neither has length 0.
    EXPECT_EQ(text.getExtendedSubheaderDataLength(), 3U);
    EXPECT_TRUE(text.setExtendedSubheaderOverflow(0));
    EXPECT_EQ(text.getExtendedSubheaderDataLength(), 0U);

    const TaggedRecordExtension empty("EMPTY"), small = plainExtension("SMALL", "x");
    // The largest area is 3 + 11 + 9703 = 9717 characters. A replacement is measured without the
    // extension it replaces, so the small one fits although inserting it failed: 3 + 11 + 1 = 15.
    const TaggedRecordExtension largest = plainExtension("LARGE", std::string(9703, 'x'));
    EXPECT_EQ(text.insert(&empty), Header::STATUS_INVALID);
    EXPECT_EQ(text.insert(&largest), Header::STATUS_OK);
    EXPECT_EQ(text.insert(&small), Header::STATUS_FULL);
    EXPECT_FALSE(
        text.setExtendedSubheaderData(plainExtension("LARGER", std::string(9704, 'x')), 0));
    EXPECT_FALSE(text.setExtendedSubheaderData(empty, 0));
    EXPECT_TRUE(text.setExtendedSubheaderData(small, 0));
    EXPECT_EQ(text.getExtendedSubheaderDataLength(), 15U);
}

TEST(File, WhatDoesNotFitIsRefused) {
    NITF file;
    for (int i = 0; i < 999; ++i) {
        ASSERT_TRUE(file.insert(kData, 0, ReservedExtensionSegmentSubheader()));
    }
    ASSERT_TRUE(file.insert(std::string(99999, 't'), TextSubheader()));
    const std::string bytes = bytesOf(file);

    ImageSubheader cornerless, shortTable;
    ASSERT_TRUE(cornerless.setImageCoordinateSystem("G"));
    ASSERT_TRUE(shortTable.setBandNumberOfLUTS(0, 1));
    // The table is set while two entries are announced. Raising the number to three afterwards
    // leaves it one entry short.
    ASSERT_TRUE(shortTable.setBandNumberOfLUTEntries(0, 2));
    ASSERT_TRUE(shortTable.setBandDataOfTheLUT(0, {1, 2}));
    ASSERT_TRUE(shortTable.setBandNumberOfLUTEntries(0, 3));
    const std::vector<TaggedRecordExtension> halfValid{plainExtension("A", "a"),
                                                       TaggedRecordExtension("B")};
    Buffer samples;
    samples.write("kept");
    EXPECT_FALSE(file.insert(kData, 0, ReservedExtensionSegmentSubheader()));
    EXPECT_FALSE(file.insert(std::string(100000, 't'), TextSubheader()));
    EXPECT_FALSE(file.insert(samples, cornerless));
    EXPECT_FALSE(file.insert(samples, shortTable));
    EXPECT_FALSE(file.insert(&halfValid, DataExtensionSegmentSubheader()));
    EXPECT_FALSE(file.insert(nullptr, 0, GraphicSubheader()));
    // A refused insert() must not use up the caller's buffer.
    EXPECT_EQ(drain(samples), "kept");
    EXPECT_TRUE(bytesOf(file) == bytes);
}

TEST(File, RemovingKeepsTheTablesInStepAndLeavesCopiesAlone) {
    NITF file;
    for (const char* text : {"a", "bb", "ccc"}) ASSERT_TRUE(file.insert(text, TextSubheader()));
    const NITF copy = file;
    EXPECT_TRUE(file.removeTextSegment(1));
    EXPECT_FALSE(file.removeTextSegment(2));
    EXPECT_FALSE(file.removeImageSegment(0));
    TextSubheader subheader;
    std::string text;
    EXPECT_TRUE(readBytes(file, bytesOf(file)));
    EXPECT_TRUE(file.get(subheader, text, 1));
    EXPECT_EQ(text, "ccc");
    EXPECT_TRUE(copy.get(subheader, text, 1));
    EXPECT_EQ(text, "bb");
    // A new file made from a used header starts without its segment entries, or its length would
    // exceed that of the minimal header.
    EXPECT_EQ(bytesOf(NITF(copy.getFileHeader())).size(), FileHeader::MINIMAL_FILE_HEADER_LENGTH);
}

TEST(File, TextsBeyondAsciiAreMarkedAsUtf8) {
    TextSubheader latin, subheader;
    ASSERT_TRUE(latin.setTextFormat("UT1"));
    NITF file;
    ASSERT_TRUE(file.insert("Flug", TextSubheader()));
    // The format follows from the bytes: ASCII stays "STA" and valid UTF-8 becomes "U8S", while
    // other bytes keep the stated format or the default. The literals are split because the "be"
    // would otherwise be read as further hexadecimal digits of the escape.
    ASSERT_TRUE(
        file.insert("\xC3\x9C"
                    "berflug",
                    TextSubheader()));
    for (const TextSubheader& stated : {latin, TextSubheader()}) {
        ASSERT_TRUE(
            file.insert("\xDC"
                        "berflug",
                        stated));
    }
    std::string text;
    for (const char* format : {"STA", "U8S", "UT1", "STA"}) {
        EXPECT_TRUE(file.get(subheader, text, 0));
        EXPECT_EQ(subheader.getTextFormat(), format);
        file.removeTextSegment(0);
    }
}

TEST(ImageSubheader, CornersOfWholeSecondsKeepThem) {
    // As floating point such a sum can lie slightly below the whole second, and plain cutting
    // would then give 06 instead of 07. The conversion has to allow for that, but by less than the
    // 0.0036 seconds that 10.999999 lacks in describedImage(). For the longitude, 0.152 x 3600 =
    // 547.2 seconds, which is 09:07.
    for (int minute = 0; minute < 60; ++minute) {
        const std::string text = formatText("35%02d07N0350907W", minute);
        EXPECT_EQ(ImageSubheader::convert(35 + (60 * minute + 7) / 3600.0, -35.152), text);
    }
}

TEST(File, FailedStreamsAreReported) {
    NITF file = completeFile();
    // On Linux /dev/full can be opened but refuses the data, whereas the missing folder already
    // fails on opening.
    EXPECT_FALSE(file.write("/dev/full"));
    EXPECT_FALSE(file.write("/no/such/folder/file.ntf"));
    EXPECT_FALSE(file.read("/no/such/file.ntf"));
    EXPECT_EQ(file.getNumberOfImageSegments(), 2U);
}

TEST(File, AFullDiskLeavesTheFileThatIsEdited) {
    const test::TemporaryDirectory folder;
    const std::string path = folder / "file.ntf";
    const std::string link = folder / "link.ntf";
    // The relative target is looked up from the link's own folder, so the link leads to path.
    std::filesystem::create_symlink("file.ntf", link);
    NITF file = completeFile();
    ASSERT_TRUE(file.write(path));
    const test::Bytes old = test::readFile(path);
    ASSERT_TRUE(file.removeImageSegment(0));

    // Exceeding the size limit raises SIGXFSZ, which by default ends the process. When it is
    // ignored, the system call fails with an error instead.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{};
    getrlimit(RLIMIT_FSIZE, &usual);
    // The hard limit stays as it is, since an unprivileged process could not raise it again.
    const rlimit small{100, usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    // The result is kept until the usual limit is back, so that the limit does not affect the
    // output of a failing check.
    const bool written = file.write(link);
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_FALSE(written);
    EXPECT_EQ(test::readFile(path), old);

    // Now creating a new file fails from the start. The old contents survive if write() gives up
    // instead of overwriting them in place.
    hasRoomForNewFiles = false;
    EXPECT_FALSE(file.write(link));
    hasRoomForNewFiles = true;
    EXPECT_EQ(test::readFile(path), old);

    EXPECT_TRUE(file.write(link));
    // The shorter contents are read through path, which shows that the link was followed and not
    // replaced by a file of its own.
    EXPECT_LT(test::readFile(path).size(), old.size());
    // The two entries are the file and the link, so no temporary file is left behind.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 2);
}

TEST(File, BothFormsOfTheImageSubheaderAreReadAndKept) {
    // Masked with three tables of two entries: here even the two forms' lengths are equal.
    ImageSubheader subheader;
    ASSERT_TRUE(subheader.setImageCompression("NM"));
    ASSERT_TRUE(subheader.setCompressionRateCode("RATE"));
    ASSERT_TRUE(subheader.setNumberOfBands(1));
    ASSERT_TRUE(subheader.setBandNumberOfLUTS(0, 3));
    ASSERT_TRUE(subheader.setBandNumberOfLUTEntries(0, 2));
    ASSERT_TRUE(subheader.setBandDataOfTheLUT(0, {'r', 'R'}));
    NITF file;
    ASSERT_TRUE(insertSamples(file, subheader, "samples"));
    const std::string own = bytesOf(file);
    // Four characters go and four come: "RATE" is left out, and the table has 3 x 2 entries
    // instead of 2. The length fields need no change, so the reader has to tell the forms apart by
    // their content.
    const std::string standard =
        replaced(replaced(own, "NMRATE1", "NM1"), "300002rR", "300002rRgGbB");

    for (const auto& [bytes, tables] : {std::pair(own, "rR"), std::pair(standard, "rRgGbB")}) {
        Buffer samples;
        ASSERT_TRUE(readBytes(file, bytes));
        ASSERT_TRUE(file.get(subheader, samples, 0));
        EXPECT_THAT(subheader.getBandDataOfTheLUT(0),
                    testing::ElementsAreArray(std::string(tables)));
        EXPECT_EQ(bytesOf(file), bytes);
        // Taking the segment out and inserting it again must keep the form in which it was read.
        ASSERT_TRUE(file.removeImageSegment(0));
        ASSERT_TRUE(file.insert(samples, subheader));
        EXPECT_EQ(bytesOf(file), bytes);

        // Older versions of GDAL leave three blanks after the fields.
        const auto longer = [&](std::size_t at, int width) {
            return formatText("%0*d", width, std::stoi(bytes.substr(at, width)) + 3);
        };
        std::string padded = replaced(bytes, "samples", "   samples");
        // File length and subheader length grow by three, but not the image length, because the
        // blanks belong to the subheader. They are inserted behind the file header, so offsets 342
        // and 363 still hold.
        padded.replace(342, 12, longer(342, 12)).replace(363, 6, longer(363, 6));
        ASSERT_TRUE(readBytes(file, padded));
        EXPECT_EQ(bytesOf(file), padded);
        ASSERT_TRUE(file.get(subheader, samples, 0));
        EXPECT_EQ(drain(samples), "samples");
        EXPECT_THAT(subheader.getBandDataOfTheLUT(0),
                    testing::ElementsAreArray(std::string(tables)));
    }
}

}  // namespace
}  // namespace quarnel::nitf
