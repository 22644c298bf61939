/*
 * Fills a small mosaic that has times and a bounding box, then copies, clears and scales it to see
 * which of its properties each step carries over.
 */
#include "quarnel/vision/Mosaic.h"

#include <gtest/gtest.h>

namespace quarnel::vision {
namespace {

TEST(Mosaic, CopyCarriesEverythingWhileScaleAndClearTouchOnlyTheRaster) {
    gis::CameraMetadata box;
    box.setImageUpperLeft({45, 6});
    Mosaic mosaic(10, 20);
    mosaic.setBoundingBox(box);
    ASSERT_TRUE(mosaic.setParameters(Size(8, 4), Image::GREYSCALE, Image::TOP_LEFT));
    std::fill(mosaic.getBaseAddress(), mosaic.getEndAddress(), 77);

    Mosaic copy;
    ASSERT_TRUE(mosaic.copy(copy));
    // The copy must hold pixels of its own: this sets the source to 0 and leaves the copy at 77.
    mosaic.clear();
    EXPECT_EQ(*mosaic.getBaseAddress(), 0);
    EXPECT_EQ(*copy.getBaseAddress(), 77);
    for (const Mosaic* each : {&mosaic, &copy}) {
        EXPECT_EQ(each->getStartTimestamp(), 10u);
        EXPECT_EQ(each->getEndTimestamp(), 20u);
        ASSERT_TRUE(each->hasBoundingBox());
        EXPECT_TRUE(each->getBoundingBox().isImageUpperLeftSet());
    }

    // Scaling 8 by 4 by 0.5 gives 4 by 2, but the target keeps its own times, 1 and 2.
    Mosaic half(1, 2);
    ASSERT_TRUE(copy.scale(half, 0.5));
    EXPECT_EQ(half.getSize(), Size(4, 2));
    EXPECT_EQ(half.getEndTimestamp(), 2u);
    EXPECT_FALSE(half.hasBoundingBox());

    mosaic.clearBoundingBox();
    // The target still has the box of the first copy, which this one must take away.
    ASSERT_TRUE(mosaic.copy(copy));
    EXPECT_FALSE(copy.hasBoundingBox());
    EXPECT_FALSE(copy.getBoundingBox().isImageUpperLeftSet());
}

}  // namespace
}  // namespace quarnel::vision
