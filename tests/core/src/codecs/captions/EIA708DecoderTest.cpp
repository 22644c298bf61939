/*
 * Feeds closed-caption user data to a decoder and checks which byte pairs come out for each field.
 * A field is enabled first, bytes are read, and then pairsOf drains one field and returns its
 * pairs as hex text. Both tests start from the same constant, cut in two at every position in one
 * and randomly damaged in the other.
 */
#include "quarnel/codecs/captions/EIA708Decoder.h"

#include <gtest/gtest.h>

#include "core/src/codecs/stream/BufferBytes.h"
#include "tests/support/Mutator.h"

namespace quarnel::codecs {
namespace {

using enum EIA708Decoder::ClosedCaptionDataTypeEnum;

// A block that is not to be processed; then both fields, service data and an invalid pair.
const Bytes kUserData = test::fromHex(
    "47 47413934 03 81 ff fc1111 ff  47413934 03 c4 ff fc942c fd8080 fe2222 f83333 ff");

std::string pairsOf(EIA708Decoder& decoder, EIA708Decoder::ClosedCaptionDataTypeEnum field) {
    Buffer out;
    decoder.decode(field, out);
    return test::toHex(takeUnreadBytes(out));
}

TEST(EIA708Decoder, CollectsTheEnabledFieldsWhereverTheDataIsCut) {
    for (unsigned int cut = 0; cut < kUserData.size(); ++cut) {
        EIA708Decoder decoder;
        decoder.setEnabled(FIELD_1, true);
        decoder.setEnabled(FIELD_2, cut % 2 == 0);
        Buffer data;
        appendBytes(data, kUserData);
        ASSERT_TRUE(decoder.read(data, cut));
        ASSERT_TRUE(decoder.read(data, 1000));
        // For an odd cut field 2 was off during the reads; enabling it now must not bring back
        // pairs that passed meanwhile.
        decoder.setEnabled(FIELD_2, true);
        EXPECT_EQ(pairsOf(decoder, FIELD_1), "942c");
        EXPECT_EQ(pairsOf(decoder, FIELD_1), "");
        EXPECT_EQ(pairsOf(decoder, FIELD_2), cut % 2 == 0 ? "8080" : "");
    }
}

TEST(EIA708Decoder, SurvivesDamage) {
    EIA708Decoder decoder;
    decoder.setEnabled(FIELD_1, true);
    test::Mutator mutator(3);
    for (int round = 0; round < 1000; ++round) {
        const Bytes damaged = mutator.mutate(kUserData);
        decoder.read(damaged.data(), damaged.size());
        // A pair is two bytes, so four hex digits.
        EXPECT_EQ(pairsOf(decoder, FIELD_1).size() % 4, 0u);
    }
}

}  // namespace
}  // namespace quarnel::codecs
