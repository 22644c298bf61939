/*
 * Checks the storage of features with their descriptors and extra data, and the lists derived from
 * matches between such sets. Descriptors are reserved per feature and then written through the
 * returned pointer. Misuse yields a null pointer or a default value and is recorded as the text of
 * the failed condition, which the tests compare in order.
 */
#include "libs/matching/features/FeatureSet.h"

#include <gmock/gmock.h>

#include "libs/matching/features/MatchSet.h"
#include "tests/libs/checks/RecordedFailures.h"

namespace Tessel {
namespace {

using quarnel::test::RecordedFailures;
using testing::ElementsAre;
using testing::IsEmpty;

FeatureSetPtr setOf(int count) {
    auto features = std::make_shared<FeatureSet>();
    features->resize(count);
    return features;
}

TEST(FeatureSet, DescriptorsStayWithTheirFeatures) {
    FeatureSetPtr original = setOf(4);
    original->setDescriptorLength(65);
    for (const int idx : {3, 0, 2}) {  // out of order, and no two fit into one chunk
        const std::uint8_t* first = original->setNumDescriptorsForFeature(idx, 600);
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(first) % 16, 0u);
        // Descriptors are padded to multiples of 16 bytes, so 65 bytes take up 80. Index 64 below
        // is the last byte in use.
        EXPECT_EQ(original->descriptor(idx, 599), first + 599 * 80);
        original->descriptor(idx, 599)[64] = 10 + idx;
        original->setFeatureData(idx, {unsigned(idx)});
    }
    const auto copy = original->clone();
    // The copy must own its descriptors, as the original's memory is gone from here on.
    original.reset();
    for (const int idx : {0, 2, 3}) EXPECT_EQ(copy->descriptor(idx, 599)[64], 10 + idx);

    // Shrinking drops feature 3 with its descriptors and data, so the one added next at the same
    // index must start bare.
    copy->resize(3);
    copy->addFeature({});
    copy->resize(50);
    std::vector<int> described;
    copy->featuresWithDescriptorsAtLevel(0, described);
    EXPECT_THAT(described, ElementsAre(0, 2));
    EXPECT_THAT(copy->featureData(2), ElementsAre(2));
    EXPECT_FALSE(copy->hasFeatureData(3));
    EXPECT_NE(copy->setNumDescriptorsForFeature(49, 1), nullptr);
}

TEST(FeatureSet, MisuseIsReportedAndTouchesNothing) {
    RecordedFailures failures;
    FeatureSet features;
    EXPECT_FALSE(features.hasDescriptors(0));
    EXPECT_FALSE(features.hasFeatureData(0));
    EXPECT_THAT(failures.expressions, IsEmpty());

    features.resize(2);
    features.setDescriptorLength(16);
    features.setNumDescriptorsForFeature(0, 1);
    // Both a negative index and one past the end, as on the next line, fail the same condition.
    features.setFeature(-1, {});
    EXPECT_EQ(features.feature(2), FeaturePoint{});
    EXPECT_EQ(features.setNumDescriptorsForFeature(0, 2), nullptr);
    EXPECT_EQ(features.descriptor(0, 1), nullptr);
    // 4097 descriptors of 16 bytes are 65552 bytes, just above 65536, and the request is refused.
    EXPECT_EQ(features.setNumDescriptorsForFeature(1, 4097), nullptr);
    // Changing the length discards the existing descriptors, so feature 0 has none afterwards.
    features.setDescriptorLength(64);
    EXPECT_EQ(features.descriptor(0, 0), nullptr);
    EXPECT_THAT(failures.expressions,
                ElementsAre("idx < size()", "idx < size()", "m_descriptorPtrs[idx] == 0",
                            "descriptorIdx < m_numDescriptors[idx]", testing::_,
                            "m_descriptorPtrs[idx] != 0"));
}

TEST(FeatureSet, ScalesBetweenPyramids) {
    RecordedFailures failures;
    FeatureSet features;
    const FeaturePoint point = FeaturePoint::onLevel(2, 1.5f, 3, 7);
    features.addFeature(point);
    features.scaleUp(1);
    // Level 2 has scale 4, and moving up one level doubles it to 8. The position on the level
    // stays (1.5, 3), so the point moves from (6, 12) to (12, 24).
    EXPECT_EQ(features.feature(0), (FeaturePoint{12, 24, 8, 7, 3, 1.5f, 3}));
    EXPECT_EQ(std::pair(features.minLevel(), features.maxLevel()), std::pair(1, 3));
    features.scaleDown(1);
    EXPECT_EQ(features.feature(0), point);
    features.scaleDown(1);
    EXPECT_THAT(failures.expressions, ElementsAre("m_minLevel >= 0"));
}

TEST(MatchSet, ListsMatchedAndUnmatchedFeatures) {
    std::vector<int> a, b, c;
    std::vector<bool> maskA, maskB, maskC;
    const MatchSet2View two(setOf(3), setOf(4), {{0, 3}, {2, 1}});
    two.getUnmatched(a, b);
    two.getMatchedMasks(maskA, maskB);
    EXPECT_THAT(a, ElementsAre(1));
    EXPECT_THAT(b, ElementsAre(0, 2));
    EXPECT_THAT(maskB, ElementsAre(false, true, false, true));

    const MatchSet3View three(setOf(1), setOf(2), setOf(3), {{0, 1, 2}});
    // The vectors still hold the results of the two-view set, which must be replaced and not
    // appended to.
    three.getUnmatched(a, b, c);
    three.getMatchedMasks(maskA, maskB, maskC);
    EXPECT_THAT(b, ElementsAre(0));
    EXPECT_THAT(c, ElementsAre(0, 1));
    EXPECT_THAT(maskC, ElementsAre(false, false, true));
}

}  // namespace
}  // namespace Tessel
