/*
 * Checks the arithmetic that links a frame index to its timecode and to the counter burnt into its
 * picture. Locked builds a timecode record, the tests put it into database->m_TimecodeData, and
 * the manager converts in both directions from the record that is there at the time. Changing one
 * field of the stored record is therefore enough to set up the next case. A conversion without a
 * valid answer gives an empty optional or false.
 */
#include "capture/timecode/TimingCodes.h"
#include "tests/capture/data/Project.h"

namespace Fenra {
namespace {

// Jam sync is at ten o'clock, and index 0 is 60 captures after it. The first two fields hold
// either LTC codes or a tick frequency with a frame period: 27'000'000 / 1'080'000 = 25 a second.
VTimecodeData Locked(EFenraFrameRate rate, int frequency, int multiplier, int standard) {
    VTimecodeData record;
    record.TickFrequencyOrLtcFrequencyCode = frequency;
    record.FramePeriodInTicksOrLtcMultipler = multiplier;
    record.StartCaptureFrameNumber = 60;
    record.JamsyncTimecodeHours = 10;
    record.BurnInFrame0 = 1000;
    record.TimecodeStandard = standard;
    record.SystemFrameRate = rate;
    return record;
}

TEST_F(Project, TimecodesLeadBackToTheirFramesForAWholeDay) {
    // The period 563'062 is half a tick short of 27'000'000 * 1001 / 48'000 = 563'062.5, which
    // adds up to more than three frames in a day.
    const VTimecodeData records[] = {
        Locked(EFenraFrameRate23_97, ELtcFrequency23_97, ELtcMultiplier1, ETimecodeStandard23_97),
        Locked(EFenraFrameRate24, ELtcFrequency24, ELtcMultiplier1, ETimecodeStandard24),
        Locked(EFenraFrameRate25, 27'000'000, 1'080'000, ETimecodeStandard25),
        Locked(EFenraFrameRate29_97, ELtcFrequency29_97, ELtcMultiplier1, ETimecodeStandard29_97),
        Locked(EFenraFrameRate30, ELtcFrequency30, ELtcMultiplier1, ETimecodeStandard30),
        Locked(EFenraFrameRate47_94, ELtcFrequency23_97, ELtcMultiplier2, ETimecodeStandard23_97),
        Locked(EFenraFrameRate47_94, 27'000'000, 563'062, ETimecodeStandard23_97),
        Locked(EFenraFrameRate48, ELtcFrequency24, ELtcMultiplier2, ETimecodeStandard24),
        Locked(EFenraFrameRate50, ELtcFrequency25, ELtcMultiplier2, ETimecodeStandard25),
        Locked(EFenraFrameRate59_94, ELtcFrequency29_97, ELtcMultiplier2,
               ETimecodeStandard29_97Drop),
        Locked(EFenraFrameRate60, ELtcFrequency24, ELtcMultiplier2_5, ETimecodeStandard24),
    };
    for (const VTimecodeData& record : records) {
        SCOPED_TRACE(FrameRateToName(record.SystemFrameRate));
        database->m_TimecodeData = {record};
        const double rate = FrameRateToFps(record.SystemFrameRate);
        // The step 997 is prime, so the samples fall on changing places within seconds and minutes
        // while the loop stays short.
        for (int index = 0; index < rate * 24 * 3600; index += 997) {
            const CaptureTimecode timecode = manager->GetJamsyncTimecode(index).value();
            ASSERT_NEAR(timecode.m_SubframeLength, kTicksPerSecond / rate, 20);
            ASSERT_EQ(manager->IndexFromTimecode(timecode), index);
        }
        // The frame before the project still has a timecode, but that timecode leads to no index.
        EXPECT_FALSE(manager->IndexFromTimecode(manager->GetJamsyncTimecode(-1).value()));
    }
}

TEST_F(Project, ATimecodeWithoutItsDayIsFoundAfterMidnight) {
    VTimecodeData record =
        Locked(EFenraFrameRate25, ELtcFrequency25, ELtcMultiplier1, ETimecodeStandard25);
    // At 25 a second the first start is 23:59:59:24, so index 1 is past midnight; the second is
    // 01:00:00:24 on the next day.
    for (const int secondsToStart : {14 * 3600 - 1, 15 * 3600}) {  // jam-synced at ten
        record.StartCaptureFrameNumber = 25 * secondsToStart + 24;
        database->m_TimecodeData = {record};
        for (int index = -1; index < 2; ++index) {
            CaptureTimecode label = manager->GetJamsyncTimecode(index).value();
            // Read as day 0, a label from after midnight would lie before the jam sync, so the
            // following day has to be tried. For index -1 the result may be empty, which value_or
            // turns into -1.
            label.m_Day = 0;
            EXPECT_EQ(manager->IndexFromTimecode(label).value_or(-1), index);
        }
    }
    database->m_TimecodeData[0].TimecodeStandard = 99;
    for (const int day : {-1, 0}) {
        EXPECT_FALSE(manager->IndexFromTimecode({.m_Standard = ETimecodeStandard25, .m_Day = day}));
    }
}

TEST_F(Project, NamesAFrameByTimecodeAndBurnIn) {
    std::string timecode, standard;
    EXPECT_FALSE(manager->BurnInFromIndex(0));
    EXPECT_FALSE(manager->GetTimecodeStrings(0, timecode, standard));
    EXPECT_FALSE(manager->IndexFromTimecode({.m_Standard = ETimecodeStandard25}));

    database->m_TimecodeData = {Locked(EFenraFrameRate59_94, ELtcFrequency29_97, ELtcMultiplier2,
                                       ETimecodeStandard29_97Drop)};
    // Index 3541 is 3601 captures after the sync, or 1800.5 timecode frames. Drop-frame counting
    // skips ;00 and ;01 at this minute, so frame 1800 is labelled ;02.
    ASSERT_TRUE(manager->GetTimecodeStrings(3541, timecode, standard));
    EXPECT_EQ(timecode, "10:01:00;02+50");
    EXPECT_EQ(standard, "29.97Hz Drop Internal");
    database->m_TimecodeData[0].IsJamSynced = true;
    ASSERT_TRUE(manager->GetTimecodeStrings(0, timecode, standard));
    EXPECT_EQ(standard, "29.97Hz NTSC Drop");

    EXPECT_EQ(manager->BurnInFromIndex(10), 1010);
    // Unlike a timecode, a burn-in number from before the project gives a negative index.
    EXPECT_EQ(manager->IndexFromBurnIn(995), -5);
    EXPECT_FALSE(manager->BurnInFromIndex(INT_MAX));

    CaptureTimecode label = manager->GetJamsyncTimecode(3540).value();
    EXPECT_EQ(manager->IndexFromTimecode(label), 3540);
    label.m_Frames = 0;  // Dropped at the start of this minute.
    EXPECT_FALSE(manager->IndexFromTimecode(label));

    // This counter grows by five from frame to frame.
    database->m_TimecodeData[0].BurnInFrame0 = 300;
    // The start value 300 is five times the start frame number 60, which yields the step. Division
    // rounds down and not towards zero, so 299 belongs to index -1.
    for (const auto& [number, index] : {std::pair(299, -1), {300, 0}, {304, 0}, {305, 1}}) {
        EXPECT_EQ(manager->IndexFromBurnIn(number), index) << number;
    }

    database->m_TimecodeData[0].JamsyncTimecodeHours = 255;
    EXPECT_FALSE(manager->GetTimecodeStrings(0, timecode, standard));
}

}  // namespace
}  // namespace Fenra
