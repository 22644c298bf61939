/*
 * Builds masks from configuration elements, pictures and rectangles, then reads them back as bits
 * or as lists of areas. Rectangles reaching outside are mostly clipped to the mask, while some
 * calls also report them as an error.
 */
#include "quarnel/image/Mask.h"

#include <gmock/gmock.h>

#include "quarnel/base/ConfigurationFileElement.h"
#include "tests/core/src/image/Pictures.h"

namespace quarnel::test {
namespace {

using testing::ElementsAre;
using vision::Mask;

Bytes bitsOf(const Mask& mask) {
    Bytes bits(mask.getWidth() * mask.getHeight());
    // Writes one byte per pixel, 0 or 1, so the buffer needs width times height bytes.
    mask.getBinaryMask(bits.data());
    return bits;
}

ConfigurationFileElement elementOf(
    const char* name, std::initializer_list<std::pair<const char*, const char*>> attributes) {
    ConfigurationFileElement element;
    element.setName(name);
    for (const auto& [key, value] : attributes) element.addAttribute(key, value);
    return element;
}

TEST(Mask, ReadsItsConfiguration) {
    // The value fills the mask and each rectangle gets the opposite. "No" does not count as off,
    // so it fills with 1.
    const std::pair<const char*, Bytes> cases[] = {{"off", {0, 0, 1, 1}}, {"No", {1, 1, 0, 0}}};
    Mask mask;
    for (const auto& [value, expected] : cases) {
        auto element = elementOf("Mask", {{"width", " 4px"}, {"height", "1"}, {"value", value}});
        element.addElement(
            elementOf("Rectangle", {{"x", "2"}, {"y", "0"}, {"width", "9"}, {"height", "9"}}));
        // An unreadable width makes this rectangle have no effect, but set still succeeds.
        element.addElement(
            elementOf("Rectangle", {{"x", "0"}, {"y", "0"}, {"width", "?"}, {"height", "1"}}));
        ASSERT_TRUE(mask.set(element));
        EXPECT_EQ(bitsOf(mask), expected);
    }
    EXPECT_FALSE(mask.set(elementOf("Mask", {{"width", "4"}})));
}

TEST(Mask, ClipsRegionsToItself) {
    Mask mask;
    ASSERT_TRUE(
        mask.set(Picture({5, 1}, Image::GREYSCALE, {255, 127, 128, 0, 255}), {1, -3, Size(9, 9)}));
    // The region is clipped to columns 1 to 4. Here 127 is unset and 128 is set.
    EXPECT_THAT(pixelsOf(mask.getImage()), ElementsAre(0, 255, 0, 255));
    mask.reverse({-2, 0, Size(4, 5)});
    EXPECT_THAT(bitsOf(mask), ElementsAre(1, 0, 0, 1));
    // The rectangle sticks out by one column: the call returns false, yet column 3 inside the mask
    // is still cleared.
    EXPECT_FALSE(mask.set({Rectangle(3, 0, Size(2, 1))}, false));
    EXPECT_THAT(bitsOf(mask), ElementsAre(1, 0, 0, 0));
}

TEST(Mask, MergesOnlyNearbyAreasIntoRectangles) {
    Mask mask;
    std::vector<Rectangle> found(1);
    ASSERT_TRUE(mask.setSize(100, 100));
    mask.getRectangles(found, false);
    EXPECT_TRUE(found.empty());

    mask.clear();
    mask.set({{10, 10, Size(3, 3)}, {14, 10, Size(3, 3)}, {50, 50, Size(1, 1)}}, true);
    mask.getRectangles(found, true);
    // Columns 10 to 12 and 14 to 16 are one column apart and merge into a width of 7.
    EXPECT_THAT(found, ElementsAre(Rectangle(10, 10, Size(7, 3)), Rectangle(50, 50, Size(1, 1))));
    ASSERT_TRUE(mask.getRectanglesFast(found, {5, 0, Size(90, 100)}));
    // Positions count from the region's left edge at 5, and each area grows by 7 pixels on every
    // side: 50 - 5 - 7 = 38, with width 1 + 14 = 15. The first would start at 10 - 5 - 7 = -2 and
    // is cut to 0.
    EXPECT_THAT(found, ElementsAre(Rectangle(0, 3, Size(19, 17)), Rectangle(38, 43, Size(15, 15))));
    EXPECT_FALSE(mask.getRectanglesFast(found, {20, 0, Size(90, 100)}));
}

}  // namespace
}  // namespace quarnel::test
