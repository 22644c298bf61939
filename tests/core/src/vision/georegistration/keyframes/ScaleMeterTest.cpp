/*
 * Feeds a ScaleMeter steps whose true scale is known, and checks which deviations it reports.
 */
#include "core/src/vision/georegistration/keyframes/ScaleMeter.h"

#include <gtest/gtest.h>

#include <random>

namespace quarnel::vision {
namespace {

TEST(ScaleMeterTest, TellsAScaleFromTheNoiseOfTheAngles) {
    for (const double scale : {0.9, 1.0, 1.1}) {
        std::minstd_rand random(1);
        std::normal_distribution<double> noise(0, 20);
        const auto error = [&] { return tnl_vector_2(noise(random), noise(random)); };
        ScaleMeter meter;
        tnl_vector_2 before = error();
        for (int i = 0; i < 40; ++i) {
            if (i % 15 == 14) meter.startStretch();
            const tnl_vector_2 now = i == 20 ? tnl_vector_2(500, 0) : error();
            const tnl_vector_2 way(10 * std::sin(i), 130);
            // The position errors cancel between neighbouring steps: over 15 steps, or 1950, a
            // scale of 1.1 adds 195, but the noise only some 28. The outlier at 20 lengthens one
            // step by 500 and shortens the next.
            meter.add(way, scale * way + now - before);
            before = now;
        }
        EXPECT_EQ(meter.isOffByMoreThan(0.05), scale != 1) << scale;
        EXPECT_FALSE(meter.isOffByMoreThan(0.15)) << scale;
    }
}

}  // namespace
}  // namespace quarnel::vision
