/*
 * Runs the KLV decoder, encoder and item classes over streams built from hexadecimal text. The
 * decoder tests feed a stream through decodeAll in blocks, from the front or from the back, and
 * compare the kinds of item that come out. They repeat this for many block sizes, since the place
 * where a stream is split should not change the result. The other tests fill items directly with
 * itemWith and check the bytes that are written, found or refused.
 */
#include <gmock/gmock.h>

#include "core/src/codecs/klv/Wire.h"
#include "quarnel/codecs/klv/Decoder.h"
#include "quarnel/codecs/klv/Encoder.h"
#include "tests/support/Mutator.h"

namespace quarnel::codecs::klv {
namespace {

using test::fromHex;
using test::toHex;
using testing::ElementsAre;
using Types = std::vector<Decoder::DataTypeEnum>;

/// A key with these bytes 5 and 6, in hexadecimal.
std::string key(const std::string& designators) {
    // The designators land at indices 4 and 5. Index 7 is the version, which the universal set
    // test changes to tell an exact match from a loose one.
    return "060e2b34" + designators + "01010e01030101000000";
}

template <class T>
T itemWith(const std::string& designators, std::string_view value = "") {
    T item;
    EXPECT_TRUE(item.set(toKey(fromHex(key(designators)).data()), fromHex(value)));
    return item;
}

enum class AtEnd { Stop, Flush };

Types decodeAll(const Bytes& stream, DirectionEnum direction, std::size_t chunk,
                AtEnd atEnd = AtEnd::Stop) {
    Decoder decoder;
    decoder.setDirection(direction);
    Types types;
    for (std::size_t done = 0; done < stream.size(); done += chunk) {
        const std::size_t size = std::min(chunk, stream.size() - done);
        // In reverse the blocks come from the end of the stream, but the bytes within a block keep
        // their order: 10 bytes in blocks of 4 arrive as 6-9, 2-5 and 0-1.
        const std::size_t at = direction == Decoder::FORWARD ? done : stream.size() - done - size;
        EXPECT_TRUE(decoder.read(&stream[at], static_cast<unsigned int>(size)));
        if (atEnd == AtEnd::Flush && done + size == stream.size()) decoder.flush();
        // The loop has to run until decode returns NONE, because read refuses more data while a
        // decoded item is still held.
        while (const auto type = decoder.decode()) {
            types.push_back(type);
            if (UniversalSet set; decoder.getUniversalSet(set)) set.findItem(set.getKey());
        }
    }
    return types;
}

const std::string kDataItem = key("0101") + "02aabb";
// The length 39 is 57 bytes, three data items of 16 + 1 + 2 = 19 each.
const std::string kUniversalSet = key("0201") + "39" + kDataItem + kDataItem + kDataItem;
// Two pieces here are debris that must yield no item: the 0206 key with the length byte ff, and
// the 020b key followed by 84, whose four length bytes would be the start of the next key. The
// global set has the length byte 80, yet counts as an item.
const std::string kMixed = key("020b") + "820003 0101aa" + key("0206") + "ff 060e" + key("0401") +
                           kDataItem + key("020b") + "84" + key("0222") + "80" + kUniversalSet +
                           key("0244") + "00" + key("0205") + "01aa" + key("0301") + "00";

TEST(Decoder, FindsTheSameItemsForAnyChunkingInEitherDirection) {
    const Bytes stream = fromHex(kMixed);
    const Types expected{Decoder::LOCAL_SET,         Decoder::LABEL,
                         Decoder::DATA_ITEM,         Decoder::GLOBAL_SET,
                         Decoder::UNIVERSAL_SET,     Decoder::VARIABLE_LENGTH_PACK,
                         Decoder::FIXED_LENGTH_PACK, Decoder::OTHER};
    for (std::size_t chunk = 1; chunk <= stream.size(); ++chunk) {
        EXPECT_EQ(decodeAll(stream, Decoder::FORWARD, chunk), expected) << chunk;
        // A block that begins exactly at a member cannot be told from a stream that begins there.
        if (toHex(ByteSpan(stream).last(chunk)).starts_with(kDataItem)) continue;
        EXPECT_EQ(decodeAll(stream, Decoder::REVERSE, chunk),
                  Types(expected.rbegin(), expected.rend()))
            << chunk;
    }
}

TEST(Decoder, InReverseTakesABlockOfWholeItemsAtItsWord) {
    // A block of 19 bytes holds exactly one data item, so each block starts at a key.
    EXPECT_THAT(decodeAll(fromHex(kDataItem + kDataItem), Decoder::REVERSE, 19),
                ElementsAre(Decoder::DATA_ITEM, Decoder::DATA_ITEM));
    // A set that was cut exactly between its members still comes whole.
    EXPECT_EQ(decodeAll(fromHex(kUniversalSet), Decoder::REVERSE, 19).back(),
              Decoder::UNIVERSAL_SET);
}

TEST(Decoder, InReverseLosesNoDataItemAtTheStartOfTheStream) {
    const Bytes split = fromHex(key("0101") + "0a 00112233445566778899");
    Decoder decoder;
    decoder.setDirection(Decoder::REVERSE);
    // These 7 bytes are the tail of the value and contain no key, so nothing can be reported until
    // the first 20 bytes arrive and complete the item.
    EXPECT_TRUE(decoder.read(&split[20], 7));
    EXPECT_EQ(decoder.decode(), Decoder::NONE);
    EXPECT_TRUE(decoder.read(&split[0], 20));
    EXPECT_EQ(decoder.decode(), Decoder::DATA_ITEM);

    const Bytes stream = fromHex("ff" + kDataItem + kDataItem + key("020b") + "03 0101aa");
    for (std::size_t chunk = 1; chunk <= stream.size(); ++chunk) {
        // The stray ff keeps the first data item from starting the stream, and decodeAll flushes
        // after the last block so that this item still comes out.
        EXPECT_THAT(decodeAll(stream, Decoder::REVERSE, chunk, AtEnd::Flush),
                    ElementsAre(Decoder::LOCAL_SET, Decoder::DATA_ITEM, Decoder::DATA_ITEM))
            << chunk;
    }
}

TEST(Decoder, InReverseACutOffItemDoesNotSwallowTheNext) {
    // The local set claims 16 bytes but has 2 before the next key. Taking it at its word would eat
    // 14 bytes of that key and lose the pack.
    const Bytes stream = fromHex(key("020b") + "10 0101" + key("0205") + "01aa");
    EXPECT_THAT(decodeAll(stream, Decoder::REVERSE, 1000), ElementsAre(Decoder::FIXED_LENGTH_PACK));
}

TEST(Decoder, ForwardsACutItemDoesNotSwallowTheNext) {
    const std::string set = key("020b") + "05 0103aabbcc";
    // The second set lacks its end, and the length of the fourth is damaged.
    const Bytes stream = fromHex(set + key("020b") + "05 0103" + set + key("020b") +
                                 "830fffff 0103aabbcc" + set + kDataItem);
    for (std::size_t chunk = 1; chunk <= stream.size(); ++chunk) {
        EXPECT_THAT(decodeAll(stream, Decoder::FORWARD, chunk),
                    ElementsAre(Decoder::LOCAL_SET, Decoder::LOCAL_SET, Decoder::LOCAL_SET,
                                Decoder::DATA_ITEM))
            << chunk;
    }
}

TEST(Decoder, ForwardsACutItemEndsWhereAnotherKindOfItemBegins) {
    const std::string cut = key("020b") + "05 0103", pack = key("0205") + "01aa";
    const Bytes stream = fromHex(cut + pack + cut + kUniversalSet + pack);
    // The second size is 19 bytes, so the first block ends exactly where the cut item breaks off
    // and the next key comes in a later block.
    for (const std::size_t chunk : {stream.size(), fromHex(cut).size()}) {
        EXPECT_THAT(decodeAll(stream, Decoder::FORWARD, chunk),
                    ElementsAre(Decoder::FIXED_LENGTH_PACK, Decoder::UNIVERSAL_SET,
                                Decoder::FIXED_LENGTH_PACK));
    }
}

TEST(Decoder, ForwardsAnItemMayNameASet) {
    const std::string name = key("0204");
    // The value holds a full 16-byte key, which alone must not count as a sign of a cut: the
    // declared 18 bytes end exactly where the next data item begins. Taken for an item, that key
    // would read the 06 after it as its length.
    const Bytes stream = fromHex(key("020b") + "12 0110" + name + kDataItem + kDataItem);
    for (std::size_t chunk = 1; chunk <= stream.size(); ++chunk) {
        EXPECT_THAT(decodeAll(stream, Decoder::FORWARD, chunk),
                    ElementsAre(Decoder::LOCAL_SET, Decoder::DATA_ITEM, Decoder::DATA_ITEM))
            << chunk;
    }
}

TEST(Decoder, InReverseReadsMoreThanItsBufferHolds) {
    const Bytes packet = fromHex(kUniversalSet);
    Bytes stream;
    for (int i = 0; i < 50'000; ++i) bytes::ByteWriter(stream).bytes(packet);
    // The 50,000 packets of 74 bytes make 3,700,000 bytes, more than the 2,097,152 that a single
    // read accepts, so space must be reused along the way.
    EXPECT_EQ(decodeAll(stream, Decoder::REVERSE, 1001), Types(50'000, Decoder::UNIVERSAL_SET));

    Decoder decoder;
    decoder.setDirection(Decoder::REVERSE);
    EXPECT_FALSE(decoder.read(stream.data(), 2'097'153));
    EXPECT_TRUE(decoder.read(stream.data(), 2'097'152));
}

TEST(Decoder, HoldsAnItemUntilItIsFetched) {
    const Bytes stream = fromHex(key("020b") + "8400000003 0101aa");
    const auto size = static_cast<unsigned int>(stream.size());
    Decoder decoder;
    EXPECT_FALSE(decoder.setMaximumLength(0x80000000));
    ASSERT_TRUE(decoder.setMaximumLength(0x7FFFFFFF));
    ASSERT_TRUE(decoder.read(stream.data(), size));
    ASSERT_EQ(decoder.decode(), Decoder::LOCAL_SET);
    DataItem item;
    LocalSet set;
    // The decoded set blocks read. Asking for the wrong kind fails without releasing it, and
    // fetching it as a local set frees the decoder. The fetched set keeps its bytes through the
    // next read.
    EXPECT_FALSE(decoder.read(stream.data(), size));
    EXPECT_FALSE(decoder.getDataItem(item));
    EXPECT_TRUE(decoder.getLocalSet(set));
    EXPECT_TRUE(decoder.read(stream.data(), size));
    EXPECT_EQ(toHex(set.getBytes()), "0101aa");
}

TEST(Decoder, ReadsLengthsOfAsManyBytesAsTheLongestNeeds) {
    // With the default maximum length, a length may take three bytes after 83 but not four after
    // 84, even for the value 3. The refused set is skipped and only the label is left.
    // HoldsAnItemUntilItIsFetched raises the maximum and so gets the longer form through.
    for (const auto& [length, items] : {std::pair{"03", 2U}, {"83000003", 2}, {"8400000003", 1}}) {
        const Bytes stream = fromHex(key("020b") + length + "0101aa" + key("0401"));
        for (const auto direction : {Decoder::FORWARD, Decoder::REVERSE}) {
            EXPECT_EQ(decodeAll(stream, direction, 1000).size(), items) << length;
        }
    }
}

TEST(Decoder, SurvivesDamage) {
    test::Mutator mutator(1);
    for (int round = 0; round < 2000; ++round) {
        const Bytes damaged = mutator.mutate(fromHex(kMixed));
        // The added 1 keeps the block size above 0, with which decodeAll would never advance.
        decodeAll(damaged, round % 2 ? Decoder::FORWARD : Decoder::REVERSE, 1 + mutator.below(99));
        const std::string value = toHex(ByteSpan(damaged).last(damaged.size() / 3));
        Buffer out;
        itemWith<GlobalSet>("0222", value).getItemByTag(fromHex("4100").data(), out);
        itemWith<LocalSet>("020b", value).getItemByTag(1, out);
        itemWith<VariableLengthPack>("0204", value).getItemByIndex(0, out);
    }
}

TEST(Encoder, WritesTheShortestLength) {
    // Each expectation ends with the first zero byte of the value, so a length with needless bytes
    // would not match. 127 fits in one byte, 128 needs 81 80 and 65536 needs 83 010000.
    const std::pair<std::size_t, std::string> cases[] = {
        {127, "7f00"}, {128, "818000"}, {65536, "8301000000"}};
    for (const auto& [length, expected] : cases) {
        Buffer out;
        Encoder().encode(itemWith<DataItem>("0101", std::string(2 * length, '0')), out);
        EXPECT_TRUE(toHex(storedBytes(out)).starts_with(key("0101") + expected)) << length;
    }
    Buffer out;
    Encoder().encode(itemWith<Label>("0401"), out);
    EXPECT_EQ(out.getLength(), 16u);
}

TEST(LocalSet, WritesAndReadsEachTagAndLengthCoding) {
    // Byte 6 of the key selects how tags and lengths are coded. Tag 129 tells the forms apart: as
    // a single byte it is 81, but in groups of seven bits it is 81 01, since 129 = 1 * 128 + 1.
    // The last three cases use a 2-byte tag, a 4-byte tag with a 2-byte length, and a 4-byte
    // length.
    const std::pair<std::string, std::string> cases[] = {{"0203", "8101aa"},
                                                         {"020b", "810101aa"},
                                                         {"0233", "008101aa"},
                                                         {"025b", "000000810001aa"},
                                                         {"0263", "8100000001aa"}};
    for (const auto& [designators, wire] : cases) {
        auto set = itemWith<LocalSet>(designators);
        EXPECT_EQ(set.add(129, fromHex("aa")), LocalSet::SUCCESS);
        EXPECT_EQ(toHex(set.getBytes()), wire);
        Buffer out;
        EXPECT_TRUE(itemWith<LocalSet>(designators, wire).getItemByTag(129, out));
        EXPECT_EQ(toHex(storedBytes(out)), "aa");
    }
}

TEST(LocalSet, RefusesWhatDoesNotFitAndKeepsMalformedValues) {
    // The third item claims 5 bytes but has 1, so only two items count, while all 9 bytes stay
    // stored. Tags and lengths take one byte here, which rules out tag 300 and a value of 256
    // bytes.
    auto set = itemWith<LocalSet>("0223", "0101aa 0201bb 0305cc");
    EXPECT_EQ(set.getNumberOfItems(), 2u);
    EXPECT_EQ(set.add(300, Bytes(1)), LocalSet::TAG_OUT_OF_RANGE);
    EXPECT_EQ(set.add(3, Bytes(256)), LocalSet::LENGTH_OUT_OF_RANGE);
    EXPECT_EQ(set.add(3, Bytes()), LocalSet::EMPTY_VALUE);
    // A universal set key is refused, and the contents must survive the refusal.
    EXPECT_FALSE(set.set(fromHex(key("0201")).data()));
    EXPECT_EQ(set.getLength(), 9u);
    EXPECT_EQ(LocalSet().add(3, Bytes(1)), LocalSet::INVALID_KEY);
}

TEST(UniversalSet, FindsAnItemByItsKeyOrInAnyVersionOfIt) {
    Key itemKey;
    std::ranges::copy(fromHex(key("0101")), itemKey.begin());
    auto set = itemWith<UniversalSet>("0201");
    ASSERT_EQ(set.add(itemKey.data(), fromHex("aa")), UniversalSet::SUCCESS);
    Buffer out;
    EXPECT_TRUE(set.getItemByKey(itemKey.data(), out));
    // Only the version differs now, which getItemByKey treats as another key and findItem ignores.
    // A change at index 8 defeats findItem too.
    itemKey[7] = 3;
    EXPECT_FALSE(set.getItemByKey(itemKey.data(), out));
    EXPECT_TRUE(set.findItem(itemKey));
    itemKey[8] ^= 1;
    EXPECT_FALSE(set.findItem(itemKey));
}

TEST(GlobalSet, PadsShortTags) {
    auto set = itemWith<GlobalSet>("0202");
    const Bytes tag = fromHex("4100");
    set.add(tag.data(), fromHex("aa"));
    EXPECT_EQ(toHex(set.getBytes()), "41000001aa");
    Buffer out;
    // The first stored tag shares only its first byte with the wanted one, so a comparison that
    // stopped there would return bb.
    EXPECT_TRUE(itemWith<GlobalSet>("0202", "41420001bb 41000001aa").getItemByTag(tag.data(), out));
    EXPECT_EQ(toHex(storedBytes(out)), "aa");
}

}  // namespace
}  // namespace quarnel::codecs::klv
