/*
 * Builds image pyramids from random pictures and checks the sizes, formats and scale factors of
 * their levels, then who owns the images, and finally how rectangles, points and homographies move
 * between levels.
 */
#include <gtest/gtest.h>

#include "quarnel/vision/ImagePyramid.h"
#include "tests/core/src/image/Pictures.h"

namespace quarnel::vision {
namespace {

using test::Picture;

// Throws for a missing level, so that the test fails there instead of following a null pointer.
// The reference is to the pyramid's own image.
const Image& levelOf(const ImagePyramid& pyramid, unsigned int level) {
    const Image* image = nullptr;
    if (!pyramid.getImage(image, level)) throw std::out_of_range("no such level");
    return *image;
}

TEST(ImagePyramid, HalvesRoundingUpAndDropsChromaAndAlpha) {
    ImagePyramid pyramid;
    pyramid.setScaleFactor(0.3);
    ASSERT_TRUE(pyramid.buildGaussianPyramid(Picture::noise({641, 481}, Image::BGRA32), 4));
    // 641 x 481 becomes 321 x 241, 161 x 121 and 81 x 61. The levels are halved although 0.3 was
    // set before.
    EXPECT_EQ(levelOf(pyramid, 3).getSize(), Size(81, 61));
    EXPECT_EQ(levelOf(pyramid, 3).getColorSpace(), Image::BGR24);
    EXPECT_EQ(pyramid.getScaleFactor(2, 0), 0.25);
    EXPECT_EQ(pyramid.getScaleFactor(0, 2), 4);

    ASSERT_TRUE(pyramid.buildGaussianPyramid(Picture::noise({64, 48}, Image::YUV420), 3));
    EXPECT_EQ(pyramid.getNumberOfLevels(), 3U);
    EXPECT_EQ(levelOf(pyramid, 0).getColorSpace(), Image::GREYSCALE);
    EXPECT_FALSE(pyramid.buildGaussianPyramid(levelOf(pyramid, 0), 0));

    // The source belongs to the pyramid that is being rebuilt, so it must stay intact until it has
    // been read. It is 16 x 12, which makes the new level 1 8 x 6.
    ASSERT_TRUE(pyramid.buildGaussianPyramid(levelOf(pyramid, 2), 2)) << "from its own level";
    EXPECT_EQ(levelOf(pyramid, 1).getSize(), Size(8, 6));
}

TEST(ImagePyramid, HoldsCopiesAndEmptyLevels) {
    const Picture picture = Picture::noise({8, 6}, Image::GREYSCALE);
    ImagePyramid pyramid;
    pyramid.setScaleFactor(0.25);
    ASSERT_TRUE(pyramid.setImage(picture, 1));
    pyramid.setNumberOfLevels(3);

    ImagePyramid copy;
    Image image;
    ASSERT_TRUE(pyramid.copy(copy));
    // Copying a pyramid onto itself must keep its images.
    ASSERT_TRUE(copy.copy(copy));
    EXPECT_EQ(copy.getNumberOfLevels(), 3U);
    EXPECT_EQ(copy.getScaleFactor(), 0.5);
    // Levels 0 and 2 exist but hold no image, and 3 is past the end. The call fails for both
    // reasons alike.
    for (unsigned int level : {0, 2, 3}) EXPECT_FALSE(copy.getImageCopy(image, level));
    ASSERT_TRUE(copy.getImageCopy(image, 1));
    EXPECT_EQ(test::pixelsOf(image), test::pixelsOf(picture));

    Image* former = nullptr;
    ASSERT_TRUE(pyramid.getImage(former, 1));
    pyramid.setImage(new Image, 1);
    // Passing a pointer to setImage does not delete the image it replaces. That one is left to the
    // caller, here to the unique_ptr.
    EXPECT_EQ(std::unique_ptr<Image>(former)->getSize(), picture.getSize());
}

TEST(ImagePyramid, ConvertsGeometryBetweenLevels) {
    const ImagePyramid pyramid;
    Rectangle region(-3, 5, {11, 11});
    pyramid.rescale(region, region, 1, 0);
    // Input and output are the same object. The position is rounded down, -1.5 to -2 and 2.5 to 2,
    // and the size up, 5.5 to 6, so the result still covers the whole region.
    EXPECT_EQ(region, Rectangle(-2, 2, {6, 6}));
    unsigned int x = 0, y = 0;
    pyramid.rescale(x, y, 7, 9, 2, 0);
    // Coordinates are rounded down: 7 / 4 = 1.75 becomes 1 and 9 / 4 = 2.25 becomes 2.
    EXPECT_EQ(Size(x, y), Size(1, 2));

    const double values[3][3] = {{1.1, 0.2, 10}, {-0.1, 0.9, 4}, {1e-3, 2e-3, 1}};
    Homography fine, coarse;
    fine.setValues(values, 3);
    pyramid.rescale(coarse, fine, 2, 0);
    const Point<double> point(40, 28);
    // Scaling a point down and applying the coarse homography must lead to the same place as
    // applying the fine one and scaling down afterwards.
    EXPECT_LT((coarse * (point * 0.25) - (fine * point) * 0.25).getLength(), 1e-12);
}

}  // namespace
}  // namespace quarnel::vision
