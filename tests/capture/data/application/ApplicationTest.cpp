/*
 * Checks application data without a capture file: the registered properties, the selection state,
 * the names and the random draws. The property tests take m_PropertyManager out of a temporary
 * VAppData and go on using it once that object is gone. The AppData test lets three notifiers
 * append a letter each to one string, so that the order of events is compared as text at the end.
 * The name tests also look at what the output argument holds after a refusal, and the random test
 * runs two equal engines side by side.
 */
#include <gmock/gmock.h>

#include "capture/data/application/AppData.h"
#include "capture/data/application/Names.h"
#include "capture/data/application/Random.h"

namespace Fenra {
namespace {

using testing::ElementsAre;

TEST(ApplicationProperties, AreAllRegisteredWithTheirTypesAndCategories) {
    const auto manager = VAppData().m_PropertyManager;
    VPropertyManager::TValueList values;
    manager->GetProperties(values);
    ASSERT_EQ(values.size(), 185u);
    EXPECT_EQ(values.front().first, "SimpleTracker.Disparity");
    EXPECT_EQ(values.back().first, "Internal.Cores");

    // Each property falls into one bin of either array, so both rows add up to 185. A type or
    // category beyond the bins makes at() throw.
    std::array<int, 4> ofType{};
    std::array<int, 3> inCategory{};
    int hidden = 0;
    for (const auto& [name, value] : values) {
        VProperty property;
        ASSERT_TRUE(manager->GetProperty(name, property));
        ++ofType.at(property.Type);
        ++inCategory.at(property.Category);
        hidden += !property.Flag;
    }
    EXPECT_THAT(ofType, ElementsAre(44, 48, 40, 53));
    EXPECT_THAT(inCategory, ElementsAre(42, 75, 68));
    EXPECT_EQ(hidden, 70);
}

TEST(ApplicationProperties, HaveLabelsAndLimits) {
    const auto manager = VAppData().m_PropertyManager;
    const auto find = [&](const char* name) {
        VProperty property;
        EXPECT_TRUE(manager->GetProperty(name, property)) << name;
        return property;
    };
    EXPECT_EQ(find("Display.PointLabels.Pre-Selected").Label, "Point Labels : Pre-Selected");
    EXPECT_EQ(find("Display.Projections.Connected").Label, "Connected");
    EXPECT_EQ(find("FrameCountBurnIn.Channel0OffsetX").Label, "Channel0 Offset X");

    const VProperty threshold = find("BlobParameters.BlackThreshold");
    EXPECT_EQ(threshold.Value, "0.40000000000000002");
    EXPECT_EQ(threshold.Min, TPropertyLimit(0.05));
    EXPECT_EQ(threshold.Max, TPropertyLimit(1));
    EXPECT_FALSE(find("GridCalibrator.GridRows").Max);

    std::string label;
    EXPECT_FALSE(manager->GetGroupLabel("TargetTracking", label));
    EXPECT_TRUE(manager->GetGroupLabel("Guess3DParameters", label));
    EXPECT_EQ(label, "Initialize 3D Parameters");
}

TEST(AppData, ARangeMovesTheCurrentFrameAndNotifiesInOrder) {
    VAppData app;
    std::string events;
    app.GetCurrentFrameChangedNotifier().Add([&] { events += 'c'; });
    app.GetFrameRangeChangedNotifier().Add([&] { events += 'r'; });
    app.GetIdSetChangedNotifier().Add([&] { events += 'i'; });

    std::uint64_t first = 0, last = 0;
    EXPECT_FALSE(app.GetFrameRange(first, last));
    // The flag silences the range event alone: the move to frame 10 still appends a 'c'.
    app.SetFrameRange(10, 20, false);
    EXPECT_EQ(app.GetCurrentFrameIndex(), 10u);
    // Frame 10 lies within 5 to 20, so nothing moves and no letter is added.
    app.SetFrameRange(5, 20, false);
    // Frame 10 is now past the end and is pulled back to 4. The 'c' comes before the 'r' that the
    // flag asks for.
    app.SetFrameRange(1, 4, true);
    EXPECT_EQ(app.GetCurrentFrameIndex(), 4u);
    EXPECT_TRUE(app.GetFrameRange(first, last));
    EXPECT_EQ(last, 4u);

    std::vector ids{3, 1, 3};
    app.SetIdSet(ids);
    app.GetIdSet(ids);
    EXPECT_THAT(ids, ElementsAre(1, 3));
    EXPECT_EQ(events, "ccri");
}

TEST(Names, OnlyAWholeChannelSuffixIsRead) {
    int number = -1;
    for (const char* name : {"", "channel.12", "cam.channel.", "cam.channel.12b", "cam.channel.-1",
                             "cam.channel.99999999999"}) {
        EXPECT_FALSE(ParseChannelNumber(name, number)) << name;
    }
    EXPECT_EQ(number, -1);
    // The last ".channel." counts, and its digits are decimal in spite of the leading zero.
    EXPECT_TRUE(ParseChannelNumber("a.channel.3.channel.012", number));
    EXPECT_EQ(number, 12);
}

// The first copy has no number and the tenth has 9. The eleventh call fails and name still holds
// the tenth.
TEST(Names, ThereAreTenNamesForCopies) {
    std::vector<std::string> taken;
    std::string name;
    while (MakeCopyName(taken, "Shot", name)) taken.push_back(name);
    ASSERT_EQ(taken.size(), 10u);
    EXPECT_EQ(taken.front(), "Shot - Copy");
    EXPECT_EQ(name, "Shot - Copy (9)");
}

TEST(Random, ListsEqualSingleDraws) {
    std::mt19937 listed, single;
    // A range of one value must take nothing from the engine, since single makes no matching draw
    // and both engines are equal at the end.
    EXPECT_EQ(RandomInt(listed, 5, 5), 5);
    std::vector<int> ints;
    std::vector<float> floats;
    for (const int value : RandomInts(listed, ints, -2, 2, 7)) {
        EXPECT_EQ(value, RandomInt(single, -2, 2));
    }
    // Normal values are often made in pairs. If the list used a spare value that single draws
    // throw away, the two engines would part here.
    for (const float value : RandomNormalFloats(listed, floats, 10, 2, 7)) {
        EXPECT_EQ(value, RandomNormalFloat(single, 10, 2));
    }
    for (const float value : RandomUnitFloats(listed, floats, 3)) {
        EXPECT_EQ(value, RandomUnitFloat(single));
    }
    EXPECT_EQ(floats.size(), 3u);
    EXPECT_EQ(listed, single);
}

}  // namespace
}  // namespace Fenra
