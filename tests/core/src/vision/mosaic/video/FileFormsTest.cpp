/*
 * Checks that images, areas and tracking data come back from their stored bytes, and that
 * incomplete or damaged bytes are refused. A stream in memory takes the place of files: one helper
 * serializes a value into it and returns the bytes, the other deserializes an image from given
 * bytes. The tests compare such bytes with literals, cut or alter them, and read them again.
 */
#include "core/src/vision/mosaic/video/support/FileForms.h"

#include "core/src/vision/mosaic/video/support/ServerSideImage.h"
#include "tests/core/src/vision/mosaic/video/Fixtures.h"
#include "tests/support/Mutator.h"

namespace Tarrow {
namespace {

using namespace std::string_literals;

struct Memory : IBinaryInputStream, IBinaryOutputStream {
    explicit Memory(std::string text = {}) : bytes(std::move(text)) {}

    unsigned int read(unsigned int count, void* destination) override {
        const std::size_t taken = bytes.copy(static_cast<char*>(destination), count, position);
        position += taken;
        // Near the end this returns fewer bytes than asked for, and then 0, which is how a
        // truncated file looks to a reader.
        return taken;
    }
    bool write(unsigned int count, const void* source) override {
        bytes.append(static_cast<const char*>(source), count);
        return bytes.size() <= room;
    }

    std::string bytes;
    std::size_t position = 0;
    std::size_t room = SIZE_MAX;
};

template <class Value>
std::string stored(const Value& value) {
    Memory memory;
    EXPECT_EQ(serialize(value, memory), ESuccess);
    Memory tooSmall;
    // One byte less than the value needs, so that at least the last write fails and serialize must
    // pass the failure on. A value that stores no bytes would wrap this round to SIZE_MAX, and the
    // failure would not come.
    tooSmall.room = memory.bytes.size() - 1;
    EXPECT_EQ(serialize(value, tooSmall), EFailure);
    return memory.bytes;
}

Owned<IImageWrapper> imageFrom(const std::string& bytes) {
    Memory memory(bytes);
    Owned<IImageWrapper> image;
    const EResult result = deserialize(image, memory);
    EXPECT_EQ(result, image ? ESuccess : EFailure);
    return image;
}

TEST(FileForms, ImagesArePortableMaps) {
    std::uint8_t pixels[] = "abc.def.";
    EXPECT_EQ(stored(ServerSideImage(tic_grey_image(3, 2, pixels, 4))), "P5\n3 2\n255\nabcdef");
    const std::string colour =
        stored(ServerSideImage(tic_colour_image(1, 2, pixels, 4), IImageWrapper::EFormatRGB));
    EXPECT_EQ(colour, "P6\n1 2\n255\nabcdef");
    EXPECT_EQ(imageFrom(colour)->getFormat(), IImageWrapper::EFormatBGR);

    // One space after the maximum of 1 ends the header, so both line feeds are pixels: with a to d
    // they make up the 3 by 2. The maximum is written back as 255, but the bytes are not rescaled.
    EXPECT_EQ(stored(*imageFrom("P5 3 # a 7 comment\n\t2\r1 \n\nabcd")), "P5\n3 2\n255\n\n\nabcd");
    EXPECT_EQ(imageFrom(stored(ServerSideImage()))->getWidth(), 0);
}

TEST(FileForms, RefusesImagesThatAreNotAllThere) {
    // 4294967299 is 2^32 + 3 and would pass for a width of 3 if it were cut to 32 bits.
    for (const char* text :
         {"", "P3\n1 1\n255\n1 1 1", "P5\n3 2\n255", "P5\n3 2\n255\nabcde", "P5\n-3 2\n255\nabcdef",
          "P5\n3x 2\n255\nabcdef", "P6\n65000 65000\n255\nabc", "P5\n4294967299 2\n255\nabcdef"}) {
        EXPECT_FALSE(imageFrom(text)) << text;
    }
    const std::string valid = "P6\n4 4\n255\n" + std::string(48, 'x');
    Mutator mutator(3);
    for (int round = 0; round < 2000; ++round) {
        const Bytes damaged = mutator.mutate(Bytes(valid.begin(), valid.end()));
        if (const auto image = imageFrom({damaged.begin(), damaged.end()})) {
            EXPECT_LE(std::size_t(image->getWidth()) * image->getHeight(), damaged.size());
        }
    }
}

TEST(FileForms, AnAreaIsFourPlausibleDoubles) {
    const AreaRect area{1, 2, 30, 40};
    const std::string bytes = stored(area);
    EXPECT_EQ(bytes.substr(0, 16), "\0\0\0\0\0\0\xF0\x3F\0\0\0\0\0\0\0\x40"s);

    AreaRect loaded;
    Memory valid(bytes);
    EXPECT_EQ(deserialize(loaded, valid), ESuccess);
    for (const std::string& bad :
         {bytes.substr(1), stored(AreaRect{0, 0, 1e12, 5}), stored(AreaRect{NAN, 0, 5, 5})}) {
        Memory memory(bad);
        EXPECT_EQ(deserialize(loaded, memory), EFailure);
    }
    EXPECT_EQ(loaded, area);
}

TEST(FileForms, IgnoresAnIncompleteLastPair) {
    VTrackingData pairs;
    for (int i = 0; i < 3; ++i) pairs.add(i, i + 1, translation(i, 7));
    const std::string bytes = stored(pairs);
    ASSERT_EQ(bytes.size(), 3 * 88U);

    // 200 bytes hold two pairs of 88 and 24 bytes of the third.
    Memory memory(bytes.substr(0, 200));
    Owned<ITrackingData> loaded;
    ASSERT_EQ(deserialize(loaded, memory), ESuccess);
    EXPECT_EQ(stored(*loaded), bytes.substr(0, 2 * 88));
}

}  // namespace
}  // namespace Tarrow
