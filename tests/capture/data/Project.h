#pragma once

#include <gmock/gmock.h>

#include "capture/data/DataManager.h"
#include "tests/support/log/LogCapture.h"

namespace Fenra {

inline constexpr SensorId kLeft{1};
inline constexpr SensorId kRight{2};

/// A project with two sensors. Its frame ids start at 100, so that no id passes for an index.
class Project : public testing::Test {
protected:
    explicit Project(std::uint64_t frameCount = 5) {
        database->GetSensors().add(kLeft, {"cam.channel.2", 1.25, 1280, 720});
        database->GetSensors().add(kRight, {"other", 1, 640, 480});
        std::vector<FrameId> frames;
        for (std::uint64_t i = 0; i < frameCount; ++i) {
            frames.push_back(Frame(i));
            database->GetFrames().add(Frame(i));
        }
        database->GetSequences().add_next(frames);
    }

    static FrameId Frame(std::uint64_t index) { return FrameId(100 + index); }

    quarnel::test::LogCapture log{Zelm::ILogCategorised::Warn};
    std::shared_ptr<VDatabase> database = std::make_shared<VDatabase>();
    std::shared_ptr<VDataManager> manager = std::make_shared<VDataManager>(database);
};

}  // namespace Fenra
