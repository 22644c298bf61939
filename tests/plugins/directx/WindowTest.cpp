/*
 * Draws one picture through a Display into a real window and compares a photograph of the window
 * with it, then follows the window through a change of size and its closing. The order matters,
 * since each step starts from the state that the one before left.
 */
#include <gmock/gmock.h>

#include "quarnel/display/directx/Image.h"
#include "tests/plugins/directx/Canvas.h"
#include "tests/support/screen/Screen.h"

namespace quarnel::display::directx {
namespace {

TEST(DirectXWindow, ShowsFramesUntilItIsGone) {
    test::Screen screen;
    const WindowHandle window = screen.open(Size(320, 240));
    Display display(window);
    ASSERT_TRUE(display.initialize());
    EXPECT_EQ(display.getSize(), Size(320, 240));
    Picture picture, photograph;
    test::paint(picture, Size(320, 240), Picture::BGR24, Picture::BOTTOM_LEFT);
    Image image;
    image.setImage(&picture);
    EXPECT_TRUE(display.draw(image));
    EXPECT_TRUE(display.render());
    screen.photograph(window, photograph);
    EXPECT_EQ(test::largestDifference(photograph, picture), 0);

    // The back buffer stays, and is stretched to the window.
    screen.resize(window, Size(640, 480));
    EXPECT_TRUE(display.render());
    EXPECT_TRUE(display.render());
    screen.photograph(window, photograph);
    // The window is now twice the back buffer's 320x240 in both directions, so window pixel (639,
    // 479) shows picture pixel (319, 239).
    for (const auto& [x, y] : {std::pair(0, 0), {639, 0}, {0, 479}, {639, 479}, {300, 200}}) {
        EXPECT_EQ(test::pixelOf(photograph, x, y), test::pixelOf(picture, x / 2, y / 2));
    }
    // An empty size stands for the window's own, now 640x480.
    EXPECT_TRUE(display.setSize(Size()));
    EXPECT_EQ(display.getSize(), Size(640, 480));

    screen.close(window);
    EXPECT_FALSE(display.render());
    EXPECT_FALSE(display.isInitialized());
    EXPECT_FALSE(display.draw(image));
}

}  // namespace
}  // namespace quarnel::display::directx
