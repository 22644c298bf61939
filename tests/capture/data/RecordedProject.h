#pragma once

#include "tests/capture/data/Project.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/capture/CaptureFile.h"

namespace Fenra {

/// A project over two small captures with different lead-ins. The counter burnt into frame i is
/// 1000 + i. The left recorder lost frames 4, 5 and 9; the right one is locked to timecode at
/// twice its rate, so that its counter is five times that, and lost frame 2.
class RecordedProject : public Project {
protected:
    static constexpr int kFrames = 50;
    static constexpr int kWidth = 160;
    static constexpr int kHeight = 32;

    RecordedProject() : Project(kFrames) {
        database->GetImageFileSpecs().add(kLeft, {PathOf(kLeft), false, 3});
        database->GetImageFileSpecs().add(kRight, {PathOf(kRight), false, 8});
        database->GetImageSequenceDrops().add(kLeft, {7, 8, 12});
        database->GetImageSequenceDrops().add(kRight, {10});
    }

    /// The files are made once, for all tests.
    static std::string PathOf(SensorId sensor) {
        static const quarnel::test::TemporaryDirectory folder;
        static const bool made = [] {
            const std::string common = R"("size": [160, 32], "frames": 50, )";
            quarnel::test::makeCaptureFiles({
                {folder / "left.vesk", common + R"("channel": 2, "dropped": [4, 5, 9],
                    "properties": {"system.framerate": "25.5"})"},
                {folder / "right.vesk", common + R"("channel": 3, "dropped": [2], "lead_in": 8,
                    "timing": [-3, -2], "counter_step": 5, "properties":
                    {"system.framerate": 50, "hardware.fpga_sync.ltc_rate": 25})"},
            });
            return true;
        }();
        EXPECT_TRUE(made);
        return folder / (sensor == kLeft ? "left.vesk" : "right.vesk");
    }
};

}  // namespace Fenra
