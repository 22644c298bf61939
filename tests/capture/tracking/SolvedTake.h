/*
 * Gives each test its own project over one shared face, with frame 0 solved before the test body
 * runs. The helpers turn plain marker and frame numbers into the project's ids through the face,
 * read the stored points back and measure them against the face's own positions.
 */
#pragma once

#include <gmock/gmock.h>

#include "capture/tracking/reconstruction/Geometry.h"
#include "tests/support/log/LogCapture.h"
#include "tests/support/tracking/MarkerFace.h"

namespace Fenra {

using quarnel::test::MarkerFace;

inline constexpr int kLastFrame = 30;
inline constexpr int kHiddenMarker = 34;

/// Rendered once for all tests.
inline const MarkerFace& Face() {
    static const MarkerFace face(kLastFrame + 1,
                                 {.markers = {kHiddenMarker}, .first = 12, .last = 16});
    return face;
}

/// A project over that take, of which frame 0 is solved.
class SolvedTake : public testing::Test {
protected:
    SolvedTake() { face.solve(*project, 0); }

    static constexpr auto Frame = MarkerFace::frameId;
    static constexpr auto Sensor = MarkerFace::sensorId;
    static constexpr auto Point = MarkerFace::pointId;

    // A failed lookup fails the test without stopping it, and whatever the data then holds is
    // returned.
    VPoint3DData Stored(int marker, int frame) const {
        VPoint3DData data;
        EXPECT_TRUE(project->GetPoint3DData(GlobalStructureId, Frame(frame), Point(marker), data));
        return data;
    }
    double Error(int marker, int frame) const {
        return Distance(Stored(marker, frame).Point, face.position(marker, frame));
    }
    std::size_t LinkCount(int marker, int frame) const {
        return project->GetTrackDataListForPointAtFrame(Frame(frame), Point(marker)).size();
    }

    const MarkerFace& face = Face();
    // Declared before the project, so that it is in place while the project is made.
    quarnel::test::LogCapture log{Zelm::ILogCategorised::Warn};
    std::shared_ptr<VDataManager> project = face.makeProject(kLastFrame + 1);
};

}  // namespace Fenra
