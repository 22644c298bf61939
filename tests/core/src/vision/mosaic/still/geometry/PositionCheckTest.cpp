#include "core/src/vision/mosaic/still/geometry/PositionCheck.h"

#include <gtest/gtest.h>

#include <Eigen/Geometry>

namespace quarnel::vision::sim {
namespace {

TEST(PositionCheck, TellsWrongPositionsFromWrongPairs) {
    // A line of images, each turned a little further, that see 0.3 image widths beyond each other.
    const auto cameraOf = [](int image) -> Eigen::Isometry2d {
        return Eigen::Translation2d(0.3 * image, 0) * Eigen::Rotation2Dd(0.2 * image);
    };
    std::vector<PairTransform> pairs;
    CameraPlaces places;
    for (int image = 0; image < 10; ++image) {
        places.emplace_back(50 * cameraOf(image).translation());
        for (int other = image + 1; other < std::min(image + 4, 10); ++other) {
            pairs.push_back({image, other, (cameraOf(other).inverse() * cameraOf(image)).matrix()});
        }
    }
    places[4]->y() += 40;
    PairTransform wrong = pairs.back();
    ASSERT_EQ(wrong.second, 9);
    wrong.T.topRightCorner<2, 1>() *= -1;  // the right distance, but on the other side
    pairs.push_back(wrong);

    const PositionCheck check(pairs, places);
    for (int image = 0; image < 10; ++image) {
        EXPECT_EQ(check.getSoundPlaces()[image].has_value(), image != 4) << image;
    }
    EXPECT_GT(check.getError(wrong), 0.5);
    pairs.pop_back();
    for (const PairTransform& pair : pairs) EXPECT_LT(check.getError(pair), 0.01);

    EXPECT_EQ(PositionCheck(pairs, {}).getError(wrong), 0);
}

}  // namespace
}  // namespace quarnel::vision::sim
