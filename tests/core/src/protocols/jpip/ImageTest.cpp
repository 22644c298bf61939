/*
 * Checks that images fetched over JPIP and decoded by the client match what OpenJPEG decodes from
 * the same files. The usual path is that publish() encodes a picture with the given options, a
 * client connects to the resulting name, fetch() brings a view window into the client's cache, and
 * getImage() decodes from that cache. reference() supplies the expected picture, and expectImage()
 * joins fetching and comparing. The cache outlives a single request, so steps within one test
 * build on data fetched earlier. Header items beginning with X- make the server cut, damage or
 * refuse its answers.
 */
#include <cstring>

#include "tests/core/src/protocols/jpip/Browsing.h"

namespace quarnel::test {
namespace {

using Images = Browsing;

const std::string kSmallPrecincts = "-n 4 -c [64,64],[32,32] -b 16,16 ";
const std::string kTilesAndOffsets = "-t 100,81 -d 37,11 -T 5,2 ";

int toleranceFor(const std::string& options) {
    // The -I option selects the irreversible wavelet, whose floating-point results two decoders
    // may round differently, so samples may be off by 2. Without it the pictures must be
    // identical.
    return options.find("-I") == std::string::npos ? 0 : 2;
}

void insertIntoMainHeader(const std::string& file, std::string_view hex) {
    Bytes bytes = readFile(file);
    const Bytes segment = fromHex(hex);
    // FF90 000A is the marker and length that open the first tile-part header, so the segment
    // becomes the last one of the main header. If the pattern were missing, search would return
    // the end and the segment would be appended to the file.
    bytes.insert(std::ranges::search(bytes, fromHex("FF90 000A")).begin(), segment.begin(),
                 segment.end());
    writeFile(file, bytes);
}

TEST_F(Images, EqualOpenJPEGsAtEveryResolutionAndLayer) {
    for (const std::string& options :
         {kSmallPrecincts + "-p RPCL", kSmallPrecincts + "-I -p PCRL",
          kSmallPrecincts + kTilesAndOffsets + "-p CPRL", kTilesAndOffsets + "-I -n 4 -SOP -EPH",
          std::string("-mct 0 -b 256,4 -p RLCP")}) {
        SCOPED_TRACE(options);
        const std::string name = publish(options + " -r 40,10,1");
        Client client;
        ASSERT_TRUE(connect(client, name));
        for (const int reduction : {3, 1, 0}) {
            expectImage(client, reference(name, "-r " + std::to_string(reduction)),
                        toleranceFor(options));
        }
        // The rates 40,10,1 make three layers, so 9 asks for more than there are and both decoders
        // have to make do with those.
        for (const int layers : {1, 2, 9}) {
            expectImage(client, reference(name, "-l " + std::to_string(layers)),
                        toleranceFor(options), layers);
        }
    }
}

TEST_F(Images, EqualOpenJPEGsInEveryCodeBlockMode) {
    // The values of -M add up flags: the powers of two try each one alone, 5 is 1 + 4, 11 is 1 + 2
    // + 8, and 63 sets all six. The tile sizes aim at the edges of the 301 by 217 image: tiles of
    // 150 by 108 leave a last column and row one sample wide. With an offset of 1 the second tile
    // of 151 starts at an odd coordinate, and with an offset of 2 a single sample is left over
    // again.
    for (const char* options :
         {"-M 1", "-M 2", "-M 4", "-M 8", "-M 16", "-M 32", "-M 5", "-M 63", "-M 11 -I", "-SOP",
          "-EPH", "-n 1", "-ROI c=1,U=9", "-t 150,108 -n 3", "-t 150,108 -n 3 -I",
          "-t 151,109 -d 1,1 -n 2 -I", "-t 151,109 -d 2,2 -n 2"}) {
        SCOPED_TRACE(options);
        const std::string name = publish(options + std::string(" -r 30,6,1"));
        Client client;
        ASSERT_TRUE(connect(client, name));
        expectImage(client, reference(name), toleranceFor(options));
    }
}

TEST_F(Images, WindowsEqualTheirPartUpToTheEdges) {
    for (const std::string& options : {std::string(), "-I " + kTilesAndOffsets, kTilesAndOffsets}) {
        const std::string name = publish(options + " -n 3 -c [32,32]");
        for (const int reduction : {0, 1}) {
            SCOPED_TRACE(options + std::to_string(reduction));
            const Picture whole = reference(name, "-r " + std::to_string(reduction));
            Client client;
            Image image;
            ASSERT_TRUE(connect(client, name));
            ASSERT_EQ(fetch(client, whole.size, {91, 70}, {53, 31}), Client::STATUS_COMPLETE);
            ASSERT_TRUE(client.getImage(image, 0));
            ASSERT_EQ(image.getSize(), Size(91, 70));
            EXPECT_LE(Picture(image).differenceFrom(whole, {53, 31}), toleranceFor(options));
            // Asks for one pixel in the top right corner, which lies outside the window fetched
            // above, since that ends at 53 + 91 = 144. The call must still succeed at the size
            // asked for.
            ASSERT_TRUE(
                client.getImage(image, 0, whole.size, {1, 1}, {whole.size.getWidth() - 1, 0}));
            EXPECT_EQ(image.getSize(), Size(1, 1));
        }
    }
}

TEST_F(Images, FollowTheFrameThatTheServerGrants) {
    const std::string name = publish("");
    Client client;
    Image image;
    ASSERT_TRUE(connect(client, name));
    // The server grants the nearest size it has, 151 by 109, and the region is scaled with it: 80
    // × 151 / 160 = 75.5 gives 75 for both width and offset, and 100 × 109 / 100 gives the height
    // of 109.
    ASSERT_EQ(fetch(client, {160, 100}, {80, 100}, {80, 0}), Client::STATUS_COMPLETE);
    EXPECT_EQ(client.getFullSize(), Size(151, 109));
    EXPECT_EQ(client.getRegionSize(), Size(75, 109));
    EXPECT_EQ(client.getRegionOffset(), Point(75u, 0u));
    ASSERT_TRUE(client.getImage(image, 0));
    EXPECT_EQ(image.getSize(), Size(75, 109));
    // One side within the frame is enough, and below the lowest level there is no other.
    ASSERT_TRUE(client.getImage(image, 0, {76, 10}, {76, 10}, {}));
    EXPECT_EQ(image.getSize(), Size(76, 55));
    ASSERT_TRUE(client.getImage(image, 0, {1, 1}, {1, 1}, {}));
    EXPECT_EQ(image.getSize(), Size(10, 7));
    EXPECT_FALSE(client.getImage(image, 0, {0, 5}, {1, 1}, {}));
}

TEST_F(Images, HaveTheSizeOfTheirWindowBeforeTheServerAnswers) {
    const std::string name = publish("");
    Client client;
    Image image;
    ASSERT_TRUE(connect(client, name));
    ASSERT_EQ(fetch(client, kWhole, kWhole), Client::STATUS_COMPLETE);
    // The failed request leaves no granted frame, so the size must come from the request and the
    // samples from the whole image cached before. 301 / 8 and 217 / 8 round up to 38 and 28.
    client.setHTTPHeaderItems({"X-Fault: error"});
    ASSERT_EQ(fetch(client, {38, 28}, {38, 28}), Client::STATUS_FAILED);
    ASSERT_TRUE(client.getImage(image, 0));
    EXPECT_EQ(image.getSize(), Size(38, 28));
}

TEST_F(Images, SubsampledComponentsComeAtTheirOwnSizeOrNotAtAll) {
    writeFile(path("planes.raw"), randomBytes(3 * 64 * 48, 1));
    const std::string alike = publish("-s 2,2 -n 3");
    const std::string unlike =
        publish("-F 64,48,3,8,u@1x1:2x2:2x2 -mct 0 -n 3", ".j2k", "planes.raw");
    Client client;
    Image image;
    ASSERT_TRUE(connect(client, alike));
    // With a step of 2, 301 samples span (301 - 1) × 2 + 1 = 601 grid points and 217 span 433, so
    // this is the full size on the reference grid.
    ASSERT_EQ(fetch(client, {601, 433}, {601, 433}), Client::STATUS_COMPLETE);
    ASSERT_TRUE(client.getImage(image, 0));
    EXPECT_EQ(Picture(image).pixels, reference(alike).pixels);

    ASSERT_TRUE(client.disconnect());
    ASSERT_TRUE(connect(client, unlike));
    ASSERT_EQ(fetch(client, {64, 48}, {64, 48}), Client::STATUS_COMPLETE);
    EXPECT_FALSE(client.getImage(image, 0));
}

TEST_F(Images, DeepSignedSamplesReachTheApplicationsConverter) {
    struct Keeper : protocols::jpip::ComponentConverter {
        bool convert(Image& image, const Size& size, const std::list<int*>& planes,
                     const std::list<bool>& isSigned,
                     const std::list<unsigned int>& depths) override {
            // Keeps the full 16 bits of each sample, which the converted image no longer shows.
            // The count has to match the 40 by 30 picture published below.
            samples.assign(planes.front(), planes.front() + 40 * 30);
            return ComponentConverter::convert(image, size, planes, isSigned, depths);
        }
        std::vector<short> samples;
    } keeper;
    const Bytes raw = randomBytes(2 * 40 * 30, 2);
    writeFile(path("deep.rawl"), raw);
    Client client;
    Image image;
    ASSERT_TRUE(connect(client, publish("-F 40,30,1,16,s -n 3", ".j2k", "deep.rawl")));
    ASSERT_EQ(fetch(client, {40, 30}, {40, 30}), Client::STATUS_COMPLETE);
    ASSERT_TRUE(client.getImage(image, 0, keeper));
    EXPECT_EQ(std::memcmp(keeper.samples.data(), raw.data(), raw.size()), 0);
    // Byte 3 × 7 + 2 is the last colour of pixel 7, and raw byte 2 × 7 + 1 is the high half of its
    // little-endian sample. Flipping the top bit shifts the signed range to 0 to 255: 0x80 becomes
    // 0 and 0x7F becomes 255.
    EXPECT_EQ(Picture(image).pixels[3 * 7 + 2], raw[2 * 7 + 1] ^ 0x80);
}

TEST_F(Images, WhatWouldComeOutWrongIsRefused) {
    // Packed headers; a component without a half size; one without its step sizes.
    for (const char* segment :
         {"FF60 0007 00 00000000", "FF53 0009 01 00 00 04 04 00 01", "FF5D 0005 02 40 40"}) {
        const std::string name = publish("-n 3");
        // The file is changed before the client connects, so that the altered header is the one
        // served. No picture data is requested, so the refusal has to rest on the header.
        insertIntoMainHeader(path(name), segment);
        Client client;
        Image image;
        ASSERT_TRUE(connect(client, name));
        ASSERT_TRUE(client.requestMainHeader());
        EXPECT_FALSE(client.getImage(image, 0, {151, 109}, {151, 109}, {})) << segment;
    }
}

TEST_F(Images, TooManyBitPlanesAreRefusedRatherThanLeftBlank) {
    Client client;
    Image image;
    ASSERT_TRUE(connect(client, publish("-ROI c=0,U=28")));
    ASSERT_EQ(fetch(client, kWhole, kWhole), Client::STATUS_COMPLETE);
    // The second call must refuse as well: a failed decode may leave nothing behind that a later
    // call would take for a finished image.
    for (int call = 0; call < 2; ++call) EXPECT_FALSE(client.getImage(image, 0));
}

TEST_F(Images, RebuiltFilesDecodeLikeTheOriginal) {
    for (const char* options :
         {"-p LRCP -SOP -EPH", "-p RLCP -I", "-p RPCL -TLM", "-p PCRL", "-p CPRL -SOP"}) {
        SCOPED_TRACE(options);
        const std::string name =
            publish(kSmallPrecincts + kTilesAndOffsets + "-r 20,5,1 " + options, ".jp2");
        Client client;
        Buffer metadata, file;
        ASSERT_TRUE(connect(client, name));
        EXPECT_FALSE(client.getMetadata(metadata));
        ASSERT_TRUE(client.requestAllMetadata());
        ASSERT_EQ(await(client), Client::STATUS_COMPLETE);
        ASSERT_TRUE(client.getMetadata(metadata));
        const std::string original = readText(path(name));
        // The four bytes before "jp2c" are that box's length field, so the expected range ends
        // exactly where the codestream box begins.
        EXPECT_EQ(codecs::takeUnreadBytes(metadata),
                  Bytes(original.begin(), original.begin() + original.find("jp2c") - 4));

        ASSERT_EQ(fetch(client, kWhole, kWhole), Client::STATUS_COMPLETE);
        ASSERT_TRUE(client.getJPEG2000(file));
        writeFile(path("rebuilt.jp2"), codecs::takeUnreadBytes(file));
        EXPECT_EQ(reference("rebuilt.jp2").pixels, reference(name).pixels);
    }
}

TEST_F(Images, APartialCacheGivesAValidFileAndLaterTheWholeImage) {
    for (const char* options : {"-SOP -EPH -t 200,200", "-M 5"}) {
        SCOPED_TRACE(options);
        const std::string name = publish(options + std::string(" -n 3 -r 20,5,1"));
        Client client;
        Image image;
        ASSERT_TRUE(connect(client, name));
        // A budget makes the server stop early, yet the request still ends as complete. The cache
        // grows from round to round, and the file rebuilt from each state must decode at full size
        // while its pixels still differ from the finished picture.
        for (const char* budget : {"400", "9000", "30000", "50000"}) {
            client.setHTTPHeaderItems({std::string("X-Budget: ") + budget});
            ASSERT_EQ(fetch(client, kWhole, kWhole), Client::STATUS_COMPLETE);
            Buffer file;
            ASSERT_TRUE(client.getJPEG2000(file));
            ASSERT_TRUE(client.getImage(image, 1));
            writeFile(path("rebuilt.j2k"), codecs::takeUnreadBytes(file));
            const Picture rebuilt = reference("rebuilt.j2k");
            ASSERT_EQ(rebuilt.size, kWhole);
            EXPECT_NE(rebuilt.pixels, reference(name).pixels);
            ASSERT_TRUE(client.getImage(image, 0));  // so that cut precincts are kept
        }
        client.setHTTPHeaderItems({});
        expectImage(client, reference(name));
    }
}

TEST_F(Images, DamagedBinsDoNoHarm) {
    makePicture("small.ppm", "70 50");
    const std::string names[] = {
        publish("-n 3 -t 40,40 -r 9,1 -M 5 -SOP -EPH", ".jp2", "small.ppm"),
        publish("-n 3 -I -c [16,16] -d 3,3 -ROI c=0,U=4", ".j2k", "small.ppm")};
    int decoded = 0;
    for (int seed = 0; seed < 200; ++seed) {
        Client client;
        // Set before connecting, so that the main header can be damaged too. The result of the
        // fetch is ignored because either outcome is acceptable.
        client.setHTTPHeaderItems({"X-Damage: " + std::to_string(seed)});
        ASSERT_TRUE(connect(client, names[seed % 2]));
        fetch(client, {70, 50}, {70, 50});
        codecs::jpeg2000::MainHeader main;
        // A sound header of a huge image is only slow.
        if (client.getMainHeader(main) &&
            std::max({main.getReferenceGridSize().getWidth(),
                      main.getReferenceGridSize().getHeight(), main.getNumberOfLayers()}) > 1000) {
            continue;
        }
        Image image;
        Buffer file;
        decoded += client.getImage(image, 0);
        client.getJPEG2000(file);
    }
    // More than half of the 200 seeds must still give an image. Without this the test would also
    // pass if the client rejected everything.
    EXPECT_GT(decoded, 100);
}

}  // namespace
}  // namespace quarnel::test
