/*
 * Writes small NITF files with the library and runs read_nitf on them. One file mixes an image
 * that does not decode with one that does, to show that the listing covers both and that only the
 * good one is saved. The other test checks that unreadable input gives a single line of
 * explanation.
 */
#include <filesystem>

#include "tests/core/src/nitf/Support.h"

namespace quarnel::nitf {
namespace {

using testing::HasSubstr;

TEST(ReadNitf, ListsEverythingAndSavesWhatDecodes) {
    const test::TemporaryDirectory folder;
    const auto picture = test::Picture::noise(Size(9, 5), Image::RGB24);
    const TaggedRecordExtension extension = plainExtension("SAMPLE", "abc");
    ImageSubheader undecodable, plain;
    TextSubheader note;
    Buffer data;
    data.write("bytes");
    // The data is not a picture in this compression, so this image can be listed but not decoded.
    undecodable.setImageCompression("C4");
    plain.insert(&extension, ImageSubheader::EXTENDED_SUBHEADER_DATA);
    // The escape character could steer a terminal; the listing is expected to show a dot in its
    // place.
    note.setTextTitle("red\x1B[31m");
    NITF file;
    // The order of insertion gives the numbers in the listing: image 0 fails and image 1 is saved.
    ASSERT_TRUE(file.insert(data, undecodable));
    ASSERT_TRUE(file.insert(picture, plain));
    ASSERT_TRUE(file.insert("text", note));
    ASSERT_TRUE(file.write(folder / "in.ntf"));

    test::run({test::buildPath("bin/read_nitf"), folder / "in.ntf"});
    const auto [status, listing, complaint] =
        test::Process(
            {test::buildPath("bin/read_nitf"), folder / "in.ntf", "--png", folder / "out"})
            .wait();
    // One image that cannot be saved makes the whole run fail, though the rest is still written.
    EXPECT_EQ(status, 1);
    EXPECT_THAT(complaint, HasSubstr("1 of 2 images not saved"));
    for (const char* line : {"image 0 does not decode", "IXSHD: SAMPLE (3 bytes)",
                             "text 0 (4 bytes)", "TXTITL: red.[31m"}) {
        EXPECT_THAT(listing, HasSubstr(line));
    }
    EXPECT_FALSE(std::filesystem::exists(folder / "out/image_0.png"));
    Image saved;
    ASSERT_TRUE(saved.readPNG(folder / "out/image_1.png"));
    EXPECT_EQ(test::pixelsOf(saved), test::pixelsOf(picture));
}

TEST(ReadNitf, SaysInOneLineWhyItCannotRead) {
    const test::TemporaryDirectory folder;
    // 300 bytes keep the start by which the format is recognised but not the whole header.
    test::writeText(folder / "short", bytesOf(NITF()).substr(0, 300));
    test::writeText(folder / "other", "GIF89a");
    for (const auto& [name, complaint] : {std::pair("short", "is cut short or damaged"),
                                          {"other", "is not a NITF 2.1 or NSIF 1.0 file"},
                                          {"missing", "there is no such file"}}) {
        const auto result = test::Process({test::buildPath("bin/read_nitf"), folder / name}).wait();
        EXPECT_EQ(result.status, 1);
        // Joining both streams and asking for equality proves that nothing else was printed on
        // either.
        EXPECT_EQ(result.output + result.errors,
                  "read_nitf: " + folder / name + ": " + complaint + '\n');
    }
}

}  // namespace
}  // namespace quarnel::nitf
