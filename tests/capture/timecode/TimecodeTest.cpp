/*
 * Checks the conversion between times, timecode labels and their text, and the choice of a
 * standard from frame rates or timing codes. A small generator steps labels through a whole day,
 * and each label is compared with the one computed from the running time. Times are counted in
 * units of which 1'080'000'000 make a second, so a frame at 30 per second lasts 36'000'000.
 */
#include <gtest/gtest.h>

#include "capture/timecode/FrameCounts.h"
#include "capture/timecode/TimecodeText.h"
#include "capture/timecode/TimingCodes.h"

namespace {

/// Steps to the next label as a timecode generator does.
void Advance(VTimecodeValue& label, int rate) {
    if (++label.m_Frames < rate) return;
    label.m_Frames = 0;
    if (++label.m_Seconds < 60) return;
    label.m_Seconds = 0;
    if (++label.m_Minutes == 60) {
        label.m_Minutes = 0;
        ++label.m_Hours;
    }
    // Drop-frame counting leaves out labels 0 and 1 at the start of a minute, except in every
    // tenth: 00:00:59;29 is followed by 00:01:00;02.
    if (label.m_Standard == ETimecodeStandard29_97Drop && label.m_Minutes % 10) label.m_Frames = 2;
}

TEST(TimecodeValue, FollowsAGeneratorThroughADayAtEveryRate) {
    const std::pair<int, std::int64_t> rates[] = {{24, 45'000'000}, {24, 45'045'000},
                                                  {25, 43'200'000}, {30, 36'000'000},
                                                  {30, 36'036'000}, {30, 36'036'000}};
    for (int standard = 0; standard < 6; ++standard) {
        const auto [rate, period] = rates[standard];
        // The offset of 7 units into the frame must survive every conversion, which shows that no
        // rounding creeps in.
        VTimecodeValue label{.m_Standard = standard, .m_SubframeTime = 7};
        std::int64_t time = 7;
        for (; label.m_Hours < 24; Advance(label, rate), time += period) {
            VTimecodeValue computed{standard};
            computed.SetFromTime(time);
            if (computed != label || label.ToTime() != time || !label.IsValid()) {
                FAIL() << TimecodeToString(label, true, true);
            }
        }
        // The loop ends at hour 24, so the time passed is one full day of labels: 2'589'408 frames
        // with drop-frame counting, and 2'592'000 without it at 30 labels per second.
        EXPECT_EQ(label.DayLength(), time - 7);
    }
}

TEST(TimecodeValue, HandlesEarlierDaysAndInvalidLabels) {
    VTimecodeValue value{ETimecodeStandard30};
    ASSERT_TRUE(value.SetFromTime(-1));
    // One unit before midnight is the last frame of day -1, with 36'000'000 - 1 units of that
    // frame gone.
    EXPECT_EQ(value, (VTimecodeValue{ETimecodeStandard30, 23, 59, 59, 29, 0, -1, 35'999'999}));
    EXPECT_EQ(value.ToTime(), -1);
    EXPECT_FALSE((VTimecodeValue{ETimecodeStandard29_97Drop, 0, 1, 0, 1}.IsValid()));
    EXPECT_FALSE((VTimecodeValue{ETimecodeStandard25, 0, 0, 0, 25}.IsValid()));
    EXPECT_FALSE(VTimecodeValue().IsValid());
    EXPECT_FALSE(VTimecodeValue().SetFromTime(5));
}

TEST(TimecodeText, PrintsAndParses) {
    VTimecodeValue value;
    ASSERT_TRUE(TimecodeFromString("1:2:3:4+50 (29.97Hz NTSC Drop)", value));
    // "+50" is a percentage of a frame: half of 36'036'000.
    EXPECT_EQ(value.m_SubframeTime, 18'018'000u);
    EXPECT_EQ(TimecodeToString(value, true, true), "01:02:03;04+50 (29.97Hz NTSC Drop)");
    EXPECT_EQ(TimecodeToStringUnderscored(value, true), "01_02_03_04_50");
    value.m_SubframeTime /= 4;
    EXPECT_EQ(TimecodeToString(value, false, true), "01:02:03;04+12.5");

    // The parser accepts either separator before the frames and does not hold the frame number
    // against the rate.
    ASSERT_TRUE(TimecodeFromString("10:00:00;99+50 (29.97Hz NTSC)", value));
    for (const char* text : {"", "24:00:00:00", "10:60:00:00", "10:00:60:00", "10:20:30:15 ",
                             "1:2:3:456", "1:2:3:4+5", "1;2:3:4", "1:2:3:4 ("}) {
        EXPECT_FALSE(TimecodeFromString(text, value)) << text;
    }
    EXPECT_EQ(TimecodeToString(value, true, true), "10:00:00:99+00 (Undefined)");
    EXPECT_EQ(TimecodeDifferenceToString({2, 10}, {2, 11, 2, 3, 5}), "01:02:03:05+00");
    EXPECT_EQ(TimecodeDifferenceToString({}, {2, 0, 0, 1}), "00:00:01:00+00");
}

TEST(TimecodeStandard, IsFoundFromRatesAndTimingCodes) {
    EXPECT_EQ(TimecodeStandardFromFramePeriod(18'018'000), ETimecodeStandard29_97);
    EXPECT_EQ(TimecodeStandardFromFramePeriod(9'000'000), ETimecodeStandard30);
    EXPECT_EQ(TimecodeStandardFromFramePeriod(10'800'000), ETimecodeStandard25);
    // 16'667 millionths of a second are 18'000'360 units, close enough to half a frame at 30 per
    // second.
    EXPECT_EQ(TimecodeStandardFromFramePeriod(FramePeriodFromTimingCodes(1'000'000, 16'667)),
              ETimecodeStandard30);
    // A period that fits no standard, or is 0, gives 23.97.
    EXPECT_EQ(TimecodeStandardFromFramePeriod(40'000'000), ETimecodeStandard23_97);
    EXPECT_EQ(TimecodeStandardFromFramePeriod(0), ETimecodeStandard23_97);
    EXPECT_EQ(TimecodeStandardFromRate("29.97", true, 0), ETimecodeStandard29_97Drop);
    // A known period outweighs the text: 21'600'000 is half a frame at 25 per second.
    EXPECT_EQ(TimecodeStandardFromRate("24", true, 21'600'000), ETimecodeStandard25);
    EXPECT_EQ(FramePeriodFromTimingCodes(27'000'000, 900'000), 36'000'000u);
    EXPECT_EQ(FramePeriodFromTimingCodes(74'250'000, 2'475'000), 36'000'000u);
    // Negative codes stand for a base rate and a factor, here 30000/1001 and 2.5, so the period is
    // 36'036'000 / 2.5.
    EXPECT_EQ(FramePeriodFromTimingCodes(-4, -3), 14'414'400u);
    EXPECT_EQ(FramePeriodFromTimingCodes(-6, -1), 0u);
    EXPECT_EQ(FrameRateFromTimingCodes(-4, -3), 30000.0 / 1001 * 2.5);
}

TEST(FrameCounts, GiveWholeSeconds) {
    std::int32_t rate = 0;
    std::uint64_t seconds = 0;
    EXPECT_TRUE(FrameCountToSecondsForStandard(ETimecodeStandard23_97, 24'000, rate, seconds));
    // Standards run from 0 to 5. For 6 the call fails and leaves both outputs as the line above
    // set them.
    EXPECT_FALSE(FrameCountToSecondsForStandard(6, 48, rate, seconds));
    EXPECT_EQ(rate, 24);
    EXPECT_EQ(seconds, 1001u);
}

}  // namespace
