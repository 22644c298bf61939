/*
 * Feeds hand-written JPIP messages to the cache and checks what can be read, saved and rebuilt
 * from it. Messages pass from a buffer through Message::read() into Cache::update(), which
 * collects byte ranges into bins. From these bins metadata boxes, a whole file or a decoded window
 * are then made. Damaged, contradictory and oversized input has to be refused at one of these
 * stages.
 */
#include "quarnel/protocols/jpip/Cache.h"

#include <gtest/gtest.h>

#include "core/src/codecs/stream/BufferBytes.h"
#include "core/src/protocols/jpip/imagery/FileBuilder.h"
#include "core/src/protocols/jpip/imagery/Metadata.h"
#include "core/src/protocols/jpip/imagery/WindowDecoder.h"
#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "tests/support/Mutator.h"

namespace quarnel::protocols::jpip {
namespace {

using test::fromHex;
using test::toHex;

/// False when a message does not read or is refused.
bool feed(Cache& cache, const Bytes& stream) {
    Buffer buffer;
    codecs::appendBytes(buffer, stream);
    // One message object reads the whole stream, because a header may leave out class and code
    // stream and inherit them from the message before. Each call starts afresh.
    for (Message message; buffer.getLength() > 0;) {
        if (!message.read(buffer) || !cache.update(message)) return false;
    }
    return true;
}

/// A whole, short bin with a small identifier.
void put(Cache& cache, unsigned char classID, unsigned char id, std::string_view hex) {
    Bytes message = fromHex(hex);
    // 0x50 marks a header that names its class and contains the last byte of the bin. Offset and
    // length take one byte each, so the identifier must stay below 16 and the contents below 128
    // bytes.
    message.insert(message.begin(), {static_cast<unsigned char>(0x50 | id), classID, 0,
                                     static_cast<unsigned char>(message.size())});
    ASSERT_TRUE(feed(cache, message));
}

std::string hexOf(Buffer& buffer) {
    return toHex(codecs::takeUnreadBytes(buffer));
}

Bytes save(const Cache& cache) {
    Buffer buffer;
    BufferSerializer serializer(&buffer);
    EXPECT_TRUE(cache.serialize(serializer));
    return codecs::takeUnreadBytes(buffer);
}

bool load(Cache& cache, const Bytes& saved) {
    Buffer buffer;
    codecs::appendBytes(buffer, saved);
    BufferDeserializer deserializer(&buffer);
    return cache.deserialize(deserializer);
}

TEST(Message, InheritsClassAndCodeStreamAndRefusesNonsense) {
    Buffer buffer;
    Message message;
    // Numbers carry 7 bits per byte, with the high bit set when more follow: 8100 is 1 * 128 + 0 =
    // 128. The first byte of an identifier gives only 4 bits, so BF01 is 15 * 128 + 1 = 1921. That
    // second message names neither class nor code stream and takes 1 and 5 from the first.
    codecs::appendBytes(buffer, fromHex("63 01 05 8100 01 07 AA   BF01 00 00 02   00 04 00"));
    ASSERT_TRUE(message.read(buffer));
    EXPECT_EQ(std::tuple(message.getBinID(), message.getMessageOffset(), message.getAuxiliary(),
                         message.containsLastByte()),
              std::tuple(3, 128, 7, false));
    ASSERT_TRUE(message.read(buffer));
    EXPECT_EQ(std::tuple(message.getBinID(), message.getClassID(), message.getCodeStreamIndex(),
                         message.containsLastByte()),
              std::tuple(1921, 1, 5, true));
    ASSERT_TRUE(message.read(buffer));
    ASSERT_TRUE(message.isEndOfRequest());

    for (const char* bad : {"", "10 00 00", "40 03 00 00", "20 00 02 AA", "20 9080808000 00",
                            "A0 FFFFFFFFFFFFFFFFFF7F 00 00", "00 01 8FFFFFFF7F"}) {
        buffer.clear();
        codecs::appendBytes(buffer, fromHex(bad));
        EXPECT_FALSE(message.read(buffer)) << bad;
        // The reason still comes from the last good message, so a failed read must not overwrite
        // it.
        EXPECT_EQ(message.getReasonCode(), 4u);
    }
}

TEST(Cache, JoinsRangesInAnyOrder) {
    Cache cache;
    Buffer data;
    // Bytes 6 to 7 and 3 to 4 arrive first. The bin is then known, but nothing can be returned as
    // long as byte 0 is missing.
    ASSERT_TRUE(feed(cache, fromHex("37 06 02 0607  27 03 02 0304")));
    EXPECT_TRUE(cache.hasPrecinctDataBin(7, 0));
    EXPECT_FALSE(cache.getPrecinctDataBin(data, 7, 0));
    // Bytes 0 to 3 overlap the range from 3 to 4, so the data now runs up to the gap at 5. Of tile
    // header 2 only byte 1 is there, and it does not count as present.
    ASSERT_TRUE(feed(cache, fromHex("27 00 04 00010203 27 01 01 01 52 02 01 01 BB")));
    ASSERT_TRUE(cache.getPrecinctDataBin(data, 7, 0));
    EXPECT_EQ(hexOf(data), "0001020304");
    EXPECT_FALSE(cache.hasTileHeaderDataBin(2, 0));
    EXPECT_EQ(cache.getModel(0), "");

    // Byte 5 closes the gap. The model lists complete bins only, and the metadata bin M0 shows up
    // for every code stream asked for here.
    ASSERT_TRUE(
        feed(cache, fromHex("27 05 01 05 42 02 00 01 AA 50 08 00 00 51 04 00 00 50 06 00 00")));
    ASSERT_TRUE(cache.getPrecinctDataBin(data, 7, 0));
    EXPECT_EQ(hexOf(data), "0001020304050607");
    EXPECT_EQ(cache.getModel(0), "Hm,H2,P7,T1,M0");
    EXPECT_EQ(cache.getModel(1), "M0");
    // Bin 7 is known to end after 8 bytes, so a byte at offset 8 contradicts it. The second
    // message starts at 2^32 - 1, and its one byte would push the end past 32 bits.
    for (const char* refused : {"27 08 01 08", "21 8FFFFFFF7F 01 00", "51 06 00 00", "00 01 00"}) {
        EXPECT_FALSE(feed(cache, fromHex(refused))) << refused;
    }
    const Cache copy = cache;
    cache.clear(0);
    EXPECT_EQ(cache.getModel(0), "M0");
    EXPECT_EQ(copy.getModel(0), "Hm,H2,P7,T1,M0");
}

TEST(Cache, HasItsSerialFormAndSavesNoHugeGap) {
    Cache cache, loaded;
    cache.initialize("h", "t");
    ASSERT_TRUE(feed(cache, fromHex("27 00 01 AA  27 02 01 BB")));
    // Bin 7 has bytes 0 and 2. The missing byte is written as 00, and the ranges (0, 1) and (2, 1)
    // behind the data tell that it is a gap.
    const Bytes saved = fromHex(
        "00000001 68 00000001 74 00000001 00000000  000000 0000000000000000 03 00000000 00000000"
        "00000000  00000001 010000 0000000000000007 00 00000003 AA00BB"
        "00000002 00000000 00000001 00000002 00000001  00000000  00000000");
    EXPECT_EQ(save(cache), saved);
    // This byte lies at offset 15 * 2^28. The cache takes it, but saving leaves it out rather than
    // fill a gap of almost 4 GB.
    ASSERT_TRUE(feed(cache, fromHex("37 8F80808000 01 CC")));
    EXPECT_EQ(save(cache), saved);
    ASSERT_TRUE(load(loaded, saved));
    // Filling byte 1 and ending the bin at 3 completes it, which shows that the loaded cache still
    // knew its gap.
    ASSERT_TRUE(feed(loaded, fromHex("27 01 01 00 37 03 00")));
    EXPECT_EQ(loaded.getModel(0), "P7");

    test::Mutator mutator(1);
    for (int round = 0; round < 2000; ++round) {
        // Damage may be refused, but whatever does load must save to a form that loads again.
        if (load(loaded, mutator.mutate(saved))) {
            EXPECT_TRUE(load(cache, save(loaded)));
        }
        feed(cache, mutator.mutate(fromHex("37 06 02 0607 63 01 05 8100 01 07 AA 42 02 00 01 AA")));
    }
}

TEST(Metadata, ResolvesNestedPlaceholdersButNoCircle) {
    const std::string original = "0000001C 70686C64 00000001 00000000000000";
    Cache cache;
    // Bin 0 points to bins 1, 3 and 9. Bin 1 leads on to bin 2, bin 3 points back to itself, and
    // bin 9 was never put, so only the first can be resolved. Its lengths add up: 8 + 1 = 9
    // inside, 8 + 9 = 0x11 outside.
    put(cache, 8, 0,
        original + "01 00000011 61736F63" + original + "03 00000024 61736F63" + original +
            "09 00000009 786D6C20  00000008 6A703263  00000008 66726565");
    put(cache, 8, 1, original + "02 00000009 786D6C20");
    put(cache, 8, 2, "41");
    put(cache, 8, 3, original + "03 00000024 61736F63");
    Buffer boxes;
    ASSERT_TRUE(rebuildMetadata(boxes, cache));
    EXPECT_EQ(hexOf(boxes),
              toHex(fromHex("00000011 61736F63 00000009 786D6C20 41 00000008 66726565")));
}

/// One grey component in one tile, without decomposition.
std::string mainHeader(const std::string& side, const std::string& cod) {
    // The same side serves as image and tile size, so one tile covers everything.
    return "FF4F FF51 0029 0000" + side + side + "00000000 00000000" + side + side +
           "00000000 00000000 0001 070101" + cod + "FF5C 0004 40 40";
}

TEST(RebuiltFile, IsCutAtTheLastWholePacketAndPadded) {
    Cache cache;
    put(cache, 6, 0, mainHeader("00000004", "FF52 000C 00 00 0003 00 00 04 04 00 01"));
    put(cache, 2, 0, "000A 0000 00000099 00 01  FF58 0004 00 02  FF93");  // Nothing of it stays.
    put(cache, 0, 0, "E1 AA  C4 BB");  // The second packet announces two bytes.
    Buffer file;
    ASSERT_TRUE(rebuildFile(file, cache, 0));
    // Three layers need three packets: E1 AA is whole, the incomplete second is dropped, and two
    // empty packets 00 take the open places.
    EXPECT_EQ(hexOf(file),
              toHex(fromHex(mainHeader("00000004", "FF52 000C 00 02 0003 00 00 04 04 00 01") +
                            "FF90 000A 0000 00000000 00 01 FF93  E1 AA 00 00  FFD9")));
}

TEST(RebuiltFile, IsNotSwallowedByABoxThatRanToTheEnd) {
    Cache cache;
    put(cache, 6, 0, mainHeader("00000004", "FF52 000C 00 02 0001 00 00 04 04 00 01"));
    put(cache, 8, 1, "41");
    // A box length of 0 means "up to the end of the file". It has to become the real length, 8 + 1
    // = 9, or the box would take in the code stream behind it. The second case reaches the same
    // box through a placeholder.
    for (const char* last : {"00000000 786D6C20 41",
                             "0000001C 70686C64 00000001 0000000000000001 00000000 786D6C20"}) {
        Cache withBox = cache;
        put(withBox, 8, 0, last);
        Buffer file;
        ASSERT_TRUE(rebuildFile(file, withBox, 0));
        EXPECT_TRUE(
            hexOf(file).starts_with(toHex(fromHex("00000009 786D6C20 41 00000000 6A703263"))))
            << last;
    }
}

TEST(TileHeaderBins, KeepTheirSegmentsBehindTheFieldsOfSOTOrAreRefused) {
    const std::string fields = "000A 0000 00000099 00 01", qcd = "FF5C 0004 40 48";
    const std::pair<std::string, bool> cases[] = {{qcd, true},
                                                  {fields + qcd, true},
                                                  {fields + qcd + "FF93", true},
                                                  {"000A 0000 0000", false},
                                                  {"FF90" + fields + qcd, false}};
    for (const auto& [bin, usable] : cases) {
        SCOPED_TRACE(bin);
        Cache cache;
        put(cache, 6, 0, mainHeader("00000004", "FF52 000C 00 02 0001 00 00 04 04 00 01"));
        put(cache, 2, 0, bin);
        const CachedCodeStream source(cache, 0);
        MainHeader main;
        TilePartHeader tile;
        Buffer file;
        ASSERT_TRUE(readMainHeader(main, source.mainHeader()));
        ASSERT_EQ(readTileHeader(tile, source.tileHeader(0), main, 0), usable);
        ASSERT_EQ(rebuildFile(file, cache, 0), usable);
        if (!usable) continue;
        // The exponent sits above the lowest 3 bits: 0x48 / 8 = 9. The main header's 0x40 would
        // give 8, so the tile's own value was used.
        EXPECT_EQ(tile.getQuantizationExponents(0), std::vector{9u});
        EXPECT_TRUE(hexOf(file).ends_with(toHex(fromHex(qcd + "FF93 00 FFD9"))));
    }
}

TEST(HugeImages, AreRefusedBeforeMemoryIsTaken) {
    Cache cache;
    // A side of 2^31 - 1 and 65535 layers fit into the header fields, but memory for them must not
    // be requested on the header's word.
    put(cache, 6, 0, mainHeader("7FFFFFFF", "FF52 000C 00 02 FFFF 00 00 00 00 00 01"));
    put(cache, 0, 0, "FF 7F");
    Buffer file;
    Image image;
    ComponentConverter converter;
    WindowDecoder decoder(CachedCodeStream(cache, 0));
    EXPECT_FALSE(rebuildFile(file, cache, 0));
    EXPECT_FALSE(decoder.decode(image, 0, {64, 64}, {{64, 64}, {64, 64}, {}}, converter));
}

TEST(ComponentConverter, MakesBytesOfSamplesOfAnyDepth) {
    // Signed samples are shifted by half the range and then scaled to 255: -1 at 4 bits becomes 7
    // of 15, and 7 * 255 / 15 = 119.
    const std::tuple<int, bool, unsigned int, int> cases[] = {
        {4095, false, 12, 255}, {4096, false, 12, 0}, {-128, true, 8, 0},
        {127, true, 8, 255},    {1, false, 1, 255},   {-1, true, 4, 119}};
    ComponentConverter converter;
    Image image;
    for (auto [sample, isSigned, depth, expected] : cases) {
        ASSERT_TRUE(converter.convert(image, {1, 1}, {&sample}, {isSigned}, {depth}));
        EXPECT_EQ(Bytes(image.getBaseAddress(), image.getBaseAddress() + 3), Bytes(3, expected));
        // Two components with a single depth are refused.
        EXPECT_FALSE(
            converter.convert(image, {1, 1}, {&sample, &sample}, {isSigned, isSigned}, {depth}));
    }
}

}  // namespace
}  // namespace quarnel::protocols::jpip
