/*
 * Exports a small project of three points and five frames to a C3D file and checks what a separate
 * Python reader finds in it. The fixture fills the project, and each test then changes clocks,
 * names or poses before calling Export, which writes a temporary file and returns the text that
 * the reader prints for the given Python expressions. The expected strings are therefore Python
 * output, one line per expression. Log texts are checked where an export should warn or stay
 * silent.
 */
#include "capture/export/C3DGenerator.h"

#include <fstream>

#include "capture/formats/c3d/C3DFileWriter.h"
#include "tests/capture/data/Project.h"
#include "tests/support/Process.h"

namespace Fenra {
namespace {

/// A named face point at x = 10 + frame index, a face point without any position, and a brim point.
class C3DGenerator : public Project, IProgressCallback {
protected:
    C3DGenerator() {
        manager->AddGlobalStructure();
        database->GetPoints().add(PointId(1), manager->GetFaceMotionGroup());
        database->GetPoints().add(PointId(2), manager->GetFaceMotionGroup());
        database->GetPoints().add(PointId(3), manager->GetBrimMotionGroup());
        database->GetHeadBarPoints().add(PointId(3), {7, 8, 9});
        manager->SetPointName(PointId(1), "chin");
        // Only point 1 gets positions, so point 2 is exported as missing, while the brim point has
        // just its head bar position.
        for (int i = 0; i < 5; ++i) {
            VPoint3DData data;
            data.Point = {10.0 + i, 0, 0};
            manager->AddPoint3D(GlobalStructureId, Frame(i), PointId(1), data);
        }
    }

    bool Progress(std::uint32_t) override { return true; }

    /// What the independent reader prints for each of the expressions.
    std::string Export(VC3DGenerator source, quarnel::test::Arguments expressions) {
        const quarnel::test::TemporaryDirectory folder;
        std::ofstream file(folder / "take.c3d", std::ios::binary);
        EXPECT_TRUE(VC3DFileWriter().Write(source, file, *this, EC3DPrefixWithSeveralSubjects));
        // The reader is another process, so the buffered bytes must be on disk before it starts.
        file.close();
        expressions.insert(expressions.begin(), folder / "take.c3d");
        return quarnel::test::runPython("tests/support/c3d_reader.py", expressions);
    }
};

TEST_F(C3DGenerator, WritesEveryFrameOfTheRangeWithTheTimecodeOfItsFirst) {
    database->m_TimecodeData.resize(1);
    VTimecodeData& clock = database->m_TimecodeData.front();
    // 1000 ticks a second at 20 ticks a frame make 50 frames a second, two for each frame of the
    // 25 timecode.
    clock.TickFrequencyOrLtcFrequencyCode = 1000;
    clock.FramePeriodInTicksOrLtcMultipler = 20;
    clock.JamsyncTimecodeHours = 10;
    clock.TimecodeStandard = ETimecodeStandard25;
    clock.SystemFrameRate = EFenraFrameRate50;

    const auto range = [&](int first, int last) {
        return Export({manager, first, last, EFenraFrameRate50, false, true, true, false},
                      {"c3d.points[:, 0, 0].tolist()", "c3d.parameters['TIMECODE:TIMECODES']",
                       "c3d.parameters['TIMECODE:OFFSETS']", "c3d.first_frame"});
    };
    EXPECT_EQ(range(0, 2), "[10.0, 11.0, 12.0]\n[[10, 0, 0, 0]]\n[[0]]\n1\n");
    // Frame 3 is one whole timecode frame and one frame over (3 = 1 * 2 + 1), hence timecode frame
    // 1 with offset 1. The file counts frames from 1, so its first frame is 4.
    EXPECT_EQ(range(3, 3), "[13.0]\n[[10, 0, 0, 1]]\n[[1]]\n4\n");
}

TEST_F(C3DGenerator, RoundsTheTimecodeOfAClockThatKeepsItsRateOnlyNearly) {
    database->m_TimecodeData.resize(1);
    VTimecodeData& clock = database->m_TimecodeData.front();
    clock.TickFrequencyOrLtcFrequencyCode = 27'000'000;
    // 27,000,000 / 563,062 is about 47.952 frames a second, close to but not exactly twice 23.976.
    // Frame 48,000 is timecode frame 24,000, and at 24 labels a second that is 1000 seconds, or
    // 0:16:40:0.
    clock.FramePeriodInTicksOrLtcMultipler = 563'062;
    clock.StartCaptureFrameNumber = 48'000;
    clock.TimecodeStandard = ETimecodeStandard23_97;
    for (const auto& [frame, expected] : {std::pair(0, "[[0, 16, 40, 0], [0], [2]]\n"),
                                          {1, "[[0, 16, 40, 0], [1], [2]]\n"},
                                          {2, "[[0, 16, 40, 1], [0], [2]]\n"}}) {
        EXPECT_EQ(Export({manager, frame, 4, EFenraFrameRate47_94, false, true, true, false},
                         {"[c3d.parameters['TIMECODE:' + name][0] for name in "
                          "('TIMECODES', 'OFFSETS', 'SUBFRAMESPERFRAME')]"}),
                  expected);
    }
    clock.TickFrequencyOrLtcFrequencyCode = 1'000'000;
    // 1,000,000 / 16,667 is 59.9988, slightly less than two frames per timecode frame. Cutting the
    // quotient instead of rounding it would give 1.
    clock.FramePeriodInTicksOrLtcMultipler = 16'667;
    clock.TimecodeStandard = ETimecodeStandard30;
    EXPECT_EQ(Export({manager, 0, 4, EFenraFrameRate60, false, true, true, false},
                     {"c3d.parameters['TIMECODE:SUBFRAMESPERFRAME']"}),
              "[[2]]\n");
}

TEST_F(C3DGenerator, LabelsAndStabilisesPoints) {
    Zelm::GlobalLog().SetLevel(Zelm::ILogCategorised::Default);
    // Only frame 1 has a pose. It turns (11, 0, 0) into (0, 11, 0) and shifts that by (1, 2, 3) to
    // (1, 13, 3), while frame 0 keeps its x of 10.
    manager->SetStabilizationPose(GlobalStructureId, Frame(1),
                                  {{{{0, -1, 0}, {1, 0, 0}, {0, 0, 1}}}, {1, 2, 3}});
    // The residual of -1 marks point 2, which has no position in the frame.
    EXPECT_EQ(Export({manager, 0, 1, EFenraFrameRate60, true, false, true, true},
                     {"c3d.labels()", "c3d.points[:, 0].tolist()", "c3d.residuals[0].tolist()"}),
              "['Face:chin', '*Point_2', 'Brim:Point_3']\n"
              "[[10.0, 0.0, 0.0], [1.0, 13.0, 3.0]]\n"
              "[0.0, -1.0, 0.0]\n");
    EXPECT_THAT(log.texts(), testing::IsEmpty()) << "positions are for the debug level";
    EXPECT_EQ(Export({manager, 0, 1, EFenraFrameRate60, false, true, false, false},
                     {"c3d.labels()", "'TIMECODE' in c3d.groups"}),
              "['chin', 'Point:2']\nFalse\n");
    EXPECT_THAT(log.texts(),
                testing::Contains("Export C3D | Failed to obtain timecode for sequence."));
}

TEST_F(C3DGenerator, CutsLongLabelsBetweenCharactersAndKeepsThemApart) {
    manager->SetPointName(PointId(1), "Mundwinkel links außen-über");
    manager->SetPointName(PointId(2), "corner of the left lower eyelid, inner");
    manager->SetPointName(PointId(3), "corner of the left lower eyelid, outer");
    // Moving point 3 to the face group gives it the same prefix as point 2, so that both labels
    // are equal once they are cut.
    database->GetPoints().edit(PointId(3), manager->GetFaceMotionGroup());
    // Labels end within 30 bytes. The first has 29, as ß takes two, and the two bytes of ü no
    // longer fit. The third gives up characters for its "~2", and its description keeps the full
    // name.
    EXPECT_EQ(Export({manager, 0, 1, EFenraFrameRate60, false, false, true, false},
                     {"c3d.labels()", "c3d.parameters['POINT:DESCRIPTIONS'][2]"}),
              "['Face:Mundwinkel links außen-', 'Face:corner of the left lower', "
              "'Face:corner of the left lowe~2']\n"
              "Face:corner of the left lower eyelid, outer\n");
    EXPECT_THAT(log.texts(), testing::Contains(testing::HasSubstr("inner' has been truncated")));
}

}  // namespace
}  // namespace Fenra
