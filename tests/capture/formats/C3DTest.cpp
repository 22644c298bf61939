/*
 * Writes C3D files from a made-up source and checks them with a Python script and with the
 * parameter store. Trial answers the writer's questions about points, forces, analog channels and
 * events, and C3DFile runs the writer on it and hands the resulting path to the checks. Tests
 * alter the trial's points or the path before they call Write. The last tests leave the writer out
 * and feed records or values straight to the parameter classes.
 */
#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

#include "capture/formats/c3d/C3DFileWriter.h"
#include "capture/formats/c3d/PRMStore.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace {

using namespace quarnel::test;
using namespace testing;

/// Frames 0 to 19 of points with gaps, a force and its moment, analog data and too many events.
struct Trial : VC3DSource {
    void GetFrameRange(Frame& first, Frame& last) override {
        // Both ends are included, which makes 20 frames, whereas the points give 20 as the end of
        // their range.
        std::tie(first, last) = std::pair(0, 19);
    }
    float GetFrameRate() override { return 60; }
    bool GetTimecode(VTimecode& timecode) override {
        timecode = {1, 2, 3, 4, 1, false, VTimecode::ETimecodeNTSCDrop, 2, 0};
        return true;
    }
    Index GetSubjectCount() override { return 1; }
    void GetSubjectName(Index, std::string& name) override { name = "Face"; }
    Index GetPointCount() override { return points.size(); }
    void GetPointInfo(Index point, VC3DLabelInfo& info) override { info = points[point]; }
    bool GetPointPosition(Frame frame, Index point, VC3DPosition& position,
                          double& residual) override {
        // The z of -3200 is the largest coordinate in size, as x reaches only 299 * 10.01 =
        // 2992.99. It therefore decides the scale of the integer form.
        position = {point * 10.01, frame - 7.3, -3200};
        residual = 0.25;
        // Each point is missing in every seventh frame, shifted by its index: point 0 in frames 0,
        // 7 and 14, point 1 in frames 6 and 13.
        return (frame + point) % 7 != 0;
    }
    Index GetForceMomentCount() override { return 1; }
    void GetForceMomentInfo(Index, VC3DLabelInfo& info) override { info.m_Label = "Jaw"; }
    void GetAnalogSettings(VC3DAnalogSettings& settings) override {
        settings.m_SamplesPerFrame = 2;
    }
    Index GetForcePlateCount() override { return 1; }
    bool GetForcePlateSamples(Frame, Index, std::vector<VC3DForcePlateSample>& samples) override {
        samples = {{1, 2, 3, 4, 5, 6}};  // One too few.
        return true;
    }
    Index GetAnalogChannelCount() override { return 1; }
    bool GetAnalogChannelSamples(Frame frame, Index, std::vector<double>& samples) override {
        samples = {-1.0 * frame, 500};
        return true;
    }
    Index GetEventContextCount() override { return 1; }
    void GetEventContext(Index, VC3DEventContext& context) override { context.m_Label = "Left"; }
    Index GetEventCount() override { return 300; }
    void GetEvent(Index index, VC3DEvent& event) override {
        // Only one context exists, so every index but 0 refers to a context that is not there.
        event.m_ContextIndex = index;
        event.m_Time = 125.5;
    }
    void OnEventsTruncated(const std::string& message) override { warning = message; }

    std::vector<VC3DLabelInfo> points{300, {"p", "", 0, 20, 0}};
    std::string warning;
};

struct C3DFile : Test, IProgressCallback {
    bool Progress(std::uint32_t now) override { return (percentage = now); }

    bool Write(int processor = EC3DIntel, bool floatingPoint = true) {
        // The stream closes when the method returns, so the checks that follow see the whole file.
        std::ofstream out(path, std::ios::binary);
        VC3DFileWriter writer;
        writer.SetProcessorType(processor);
        writer.SetFloatingPoint(floatingPoint);
        writer.SetSkipOneFrameEvents(true);
        writer.SetPackEvents(true);
        return writer.Write(trial, out, *this, EC3DPrefixAlways);
    }

    /// Throws when the file does not pass a check of the script.
    void Check(Arguments check) const {
        check.insert(check.begin(), path);
        runPython("tests/capture/formats/check_c3d.py", check);
    }

    TemporaryDirectory folder;
    // Built from the folder, which must stay declared before it. Tests may point it elsewhere.
    std::string path = folder / "take.c3d";
    Trial trial;
    std::uint32_t percentage = 0;
};

TEST_F(C3DFile, IsReadInPythonInEveryForm) {
    for (const int processor : {EC3DIntel, EC3DDec, EC3DMips}) {
        for (const bool floatingPoint : {true, false}) {
            SCOPED_TRACE(Message() << processor << (floatingPoint ? " float" : " integer"));
            ASSERT_TRUE(Write(processor, floatingPoint));
            // C3D marks the processor with 83 plus its type, and floating point data with a
            // negative scale. In the integer form 3200 / 0.1 is 32,000, which fits 16 bits.
            Check({"trial", std::to_string(83 + processor), floatingPoint ? "-0.01" : "0.1"});
            VPRMStore store;
            ASSERT_EQ(store.ReadFile(path), EPRMOk);
            EXPECT_EQ(store.m_ParameterBlocks, store.GetBlockCount());
            // Two samples in each of 60 frames a second make 120. The group is found although its
            // name is given in lower case.
            EXPECT_EQ(store.FindParameter("analog", "rate")->GetValueText(0), "120.000000");
            // LABELS takes 255 of the 300 points. The other 45 fill places 0 to 44 of LABELS2, the
            // force follows at 45 and the moment at 46.
            EXPECT_EQ(store.FindParameter("POINT", "LABELS2")->FindString("JawMoment"), 46);
        }
    }
    EXPECT_EQ(percentage, 100u);
    EXPECT_EQ(trial.warning, "The number of events (300) exceeds the C3D limit of 255");
}

TEST_F(C3DFile, OrdersDropsAndJoinsPoints) {
    // The unnamed ranges 0 to 10 and 12 to 18 do not overlap, and "brief" spans a single frame.
    // These are the cases for the packing and skipping that Write turns on.
    trial.points = {{"", "", 12, 18},
                    {"late", "", 5, 20},
                    {"", "", 0, 10},
                    {"brief", "", 3, 4},
                    {"early", "", 0, 20}};
    ASSERT_TRUE(Write());
    Check({"ordered"});
}

TEST_F(C3DFile, HandlesTheExtremes) {
    trial.points.clear();
    ASSERT_TRUE(Write(EC3DIntel, false));
    Check({"empty"});
    trial.points.resize(2000, {"p", "", 0, 20});
    EXPECT_FALSE(Write());
    trial.points.resize(2);
    // On Linux this device opens normally but refuses what is written to it, so the failure has to
    // be noticed while writing. Two points rule out the count as the reason.
    path = "/dev/full";
    EXPECT_FALSE(Write());
}

TEST_F(C3DFile, ParametersSurviveDamage) {
    VPRMStore store;
    const Bytes huge = fromHex("01 01 41 ffff 04 07 ffffffffffffff 00 00");
    std::istringstream record(std::string(huge.begin(), huge.end()));
    EXPECT_EQ(store.ReadRecords(record), EPRMInvalid);

    trial.points.resize(2);
    ASSERT_TRUE(Write());
    const Bytes valid = readFile(path);
    // A fixed seed repeats the same damage in each run. The loop expects no particular result,
    // only that reading ends in an orderly way and that whatever was accepted can be written
    // again.
    Mutator mutator(3);
    for (int round = 0; round < 500; ++round) {
        writeFile(path, mutator.mutate(valid));
        std::ostringstream out;
        if (store.ReadFile(path) == EPRMOk) store.Write(out, store.GetBlockCount());
    }
}

TEST(PRMStore, StopsBehindTheRecordThatPointsToNoOther) {
    const Bytes records = fromHex("01 ff 47 0300 00  01 01 41 0000 01 00 01 00  07 07 07");
    std::istringstream in(std::string(records.begin(), records.end()));
    VPRMStore store;
    ASSERT_EQ(store.ReadRecords(in), EPRMOk);
    EXPECT_TRUE(store.FindParameter("G", "A")->GetBool(0));
}

TEST(PRMGroup, ReplacesAParameterOfAnotherShape) {
    VPRMGroup group("G", "", 1);
    // Two strings of three characters, so "long" is stored as "lon". Asking for "a" with the same
    // shape finds "A" and keeps its value.
    group.GetOrCreateParameter("A", "", EPRMChar, {3, 2}).SetString("long", 1);
    group.SetBool("B", "", false);
    EXPECT_EQ(group.GetOrCreateParameter("a", "", EPRMChar, {3, 2}).GetString(1), "lon");
    // A different type replaces the parameter instead of adding a third. The new one stands behind
    // "B", whose value is false, so the true at the back can only be its own.
    group.GetOrCreateParameter("a", "", EPRMByte, {}).SetValueFromText("ON", 0);
    EXPECT_EQ(group.GetParameters().size(), 2u);
    EXPECT_TRUE(group.GetParameters().back().GetBool(0));
}

}  // namespace
