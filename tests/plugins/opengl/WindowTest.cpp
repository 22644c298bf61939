/*
 * Draws through a Context and a Display into real windows of a test screen, then compares
 * photographs of those windows with the picture that was drawn. A drawing test opens a window,
 * initializes a context on it, gives a display a pointer to that context, and puts its draw calls
 * between startDrawing and endDrawing. The remaining checks cover what must fail: a closed window,
 * a server that has ended or was never there, and sharing with a context that was made off screen.
 */
#include <gmock/gmock.h>

#include "quarnel/display/opengl/Context.h"
#include "quarnel/display/opengl/Display.h"
#include "quarnel/display/opengl/Image.h"
#include "tests/support/screen/Pictures.h"
#include "tests/support/screen/Screen.h"

namespace quarnel::display::opengl {
namespace {

using Picture = quarnel::Image;

TEST(OpenGLWindow, ShowsFramesAndSurvivesItsWindow) {
    test::Screen screen;
    const WindowHandle window = screen.open(Size(320, 240));
    Context context;
    ASSERT_TRUE(context.initialize(window, nullptr));
    Display display(&context, Size(320, 240));
    Image image;
    Picture picture, photograph;
    // Shows one frame and tells whether both startDrawing and draw succeeded. The && skips draw
    // after a failed start, but endDrawing runs either way, so it must cope with a frame that
    // never began.
    const auto show = [&](const Size& size) {
        test::paint(picture, size, Picture::BGR24, Picture::TOP_LEFT);
        image.setImage(&picture);
        display.setSize(size);
        const bool drawn = display.startDrawing() && display.draw(image);
        display.endDrawing();
        return drawn;
    };

    EXPECT_TRUE(show(Size(320, 240)));
    screen.photograph(window, photograph);
    EXPECT_EQ(test::largestDifference(photograph, picture), 0);

    screen.resize(window, Size(500, 300));
    EXPECT_TRUE(show(Size(500, 300)));
    // The new size is shown twice, so the photograph is of the second frame after the resize.
    EXPECT_TRUE(show(Size(500, 300)));
    screen.photograph(window, photograph);
    EXPECT_EQ(test::largestDifference(photograph, picture), 0);

    screen.close(window);
    // The result of the first frame after the close is left open; only the second has to report
    // the loss.
    show(Size(500, 300));
    EXPECT_FALSE(show(Size(500, 300)));
    EXPECT_FALSE(context.initialize(window, nullptr));
}

TEST(OpenGLWindow, NothingShowsThroughOneWithAlpha) {
    test::Screen screen;
    const Size size(32, 20);
    const WindowHandle window = screen.open(size, 32);
    Context context;
    ASSERT_TRUE(context.initialize(window, nullptr));
    Display display(&context, size);
    Picture picture, photograph, alpha;
    // The picture has an alpha channel of its own, which must not reach the window.
    ASSERT_TRUE(picture.setParameters(size, Picture::RGBA32, Picture::TOP_LEFT));
    picture.clear();  // clear in the other sense, too
    Image image;
    image.setImage(&picture);
    EXPECT_TRUE(display.startDrawing());
    EXPECT_TRUE(display.draw(image));
    display.endDrawing();
    screen.photograph(window, photograph);
    ASSERT_TRUE(alpha.setParameters(size, Picture::GREYSCALE, Picture::TOP_LEFT));
    ASSERT_TRUE(photograph.getChannel(alpha, Picture::ALPHA));
    double levels[256];
    ASSERT_TRUE(alpha.getNormalizedLuminosityHistogram(levels));
    // The histogram is normalized, so each level holds a share of the 32 x 20 = 640 pixels.
    // Exactly 1 at level 255 means that all are opaque; a single other pixel would make it
    // 639/640.
    EXPECT_EQ(levels[255], 1);
}

TEST(OpenGLWindow, CanBeDrawnBeforeAnotherIsShown) {
    test::Screen screen;
    const Size size(64, 64);
    const WindowHandle windows[] = {screen.open(size), screen.open(size)};
    Context contexts[2];
    // The displays keep to contexts that are initialized only further down, so building a display
    // must not need a working context.
    Display displays[] = {Display(&contexts[0], size), Display(&contexts[1], size)};
    Picture picture, photograph;
    test::paint(picture, size, Picture::BGR24, Picture::TOP_LEFT);
    Image image;
    image.setImage(&picture);
    for (int i : {0, 1}) ASSERT_TRUE(contexts[i].initialize(windows[i], nullptr));
    // Both displays draw before either ends its frame. The first therefore has to finish its own
    // window although the second was the last to draw.
    for (int frame = 0; frame < 2; ++frame) {
        for (Display& display : displays) {
            EXPECT_TRUE(display.startDrawing());
            EXPECT_TRUE(display.draw(image));
        }
        for (Display& display : displays) display.endDrawing();
    }
    screen.close(windows[1]);  // It covers the first.
    EXPECT_TRUE(displays[0].startDrawing());
    EXPECT_TRUE(displays[0].draw(image));
    // The second display ends a frame that it never started, on a closed window, while the first
    // is in the middle of one. The first picture must still arrive whole.
    displays[1].endDrawing();
    displays[0].endDrawing();
    screen.photograph(windows[0], photograph);
    EXPECT_EQ(test::largestDifference(photograph, picture), 0);
}

TEST(OpenGLWindow, OutlivesItsServer) {
    test::Screen screen;
    Context context;
    ASSERT_TRUE(context.initialize(screen.open(Size(64, 64)), nullptr));
    Display display(&context, Size(64, 64));
    ASSERT_TRUE(display.startDrawing());
    display.endDrawing();
    screen.end();
    // As with a closed window, the frame just after the loss may go either way and the next must
    // fail. The test also has to live through these calls and the destructors that follow.
    display.startDrawing();
    display.endDrawing();
    EXPECT_FALSE(display.startDrawing());
}

TEST(OpenGLWindow, SharesOnlyOnItsOwnServer) {
    test::Screen screen;
    const WindowHandle window = screen.open(Size(64, 64));
    Context onScreen, named, offScreen, shared;
    ASSERT_TRUE(onScreen.initialize(window, nullptr));
    EXPECT_TRUE(shared.initialize(screen.open(Size(64, 64)), &onScreen));
    // The same context is initialized again, now by size alone, and may still share with the one
    // on the window.
    EXPECT_TRUE(shared.initialize(Size(64, 64), &onScreen));
    EXPECT_TRUE(named.initialize(DeviceContext{screen.getName(), window}, nullptr));
    ASSERT_TRUE(offScreen.initialize(Size(64, 64), nullptr));
    EXPECT_FALSE(shared.initialize(window, &offScreen));
}

TEST(OpenGLWindow, NeedsAServer) {
    Context context;
    // No test screen is opened here, so the handle belongs to no window of this test.
    EXPECT_FALSE(context.initialize(WindowHandle(1), nullptr));
    EXPECT_FALSE(context.initialize(WindowHandle(), nullptr));
    EXPECT_FALSE(context.initialize(DeviceContext{"nowhere:9", WindowHandle(1)}, nullptr));
    // After three failed attempts the context must say that it can't be made current, and
    // swapBuffers must simply return.
    EXPECT_FALSE(context.makeCurrent());
    context.swapBuffers();
}

}  // namespace
}  // namespace quarnel::display::opengl
