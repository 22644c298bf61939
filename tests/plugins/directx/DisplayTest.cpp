/*
 * Draws images and lines on off-screen canvases and compares the captured pixels with pictures
 * worked out separately, or with what the OpenGL display draws. Where colours pass through YUV a
 * difference of 2 is allowed, and elsewhere the pixels must match exactly. A capture stays in the
 * canvas, so later checks can read it without capturing again. Other tests cover the display's
 * states: before initialisation, after a new window or size, and with several threads or a foreign
 * OpenGL context.
 */
#include "quarnel/display/directx/Display.h"

#include <gmock/gmock.h>

#include <thread>

#include "quarnel/display/directx/Image.h"
#include "quarnel/display/directx/Label.h"
#include "quarnel/display/directx/Primitive.h"
#include "quarnel/display/opengl/Context.h"
#include "quarnel/display/opengl/Display.h"
#include "quarnel/display/opengl/Image.h"
#include "quarnel/display/opengl/Primitive.h"
#include "tests/plugins/directx/Canvas.h"

namespace quarnel::display::directx {
namespace {

using test::boundsOf;
using test::largestDifference;

TEST(DirectXDisplay, ShowsEveryPixelOfAnImage) {
    const Size size(640, 480);
    Canvas canvas(size);
    for (const auto origin : {Picture::TOP_LEFT, Picture::BOTTOM_LEFT}) {
        Picture colors;
        test::paint(colors, size, Picture::RGB24, origin);
        for (unsigned int space = Picture::RGB24; space <= Picture::YUV444; ++space) {
            SCOPED_TRACE(testing::Message() << origin << ' ' << space);
            Picture picture, expected;
            ASSERT_TRUE(colors.convert(picture, static_cast<Picture::ColorSpaceEnum>(space)));
            // The reference comes back from the converted picture, not from the original colours,
            // so that what the conversion itself loses is not blamed on the display.
            ASSERT_TRUE(picture.convert(expected, Picture::RGB24));
            Image image;
            image.setImage(&picture);
            ASSERT_TRUE(canvas.display.draw(image));
            EXPECT_LE(largestDifference(canvas.capture(), expected), picture.isYUV() ? 2 : 0);
            EXPECT_EQ(canvas.captured.getOrigin(), Picture::TOP_LEFT);
        }
    }
}

TEST(DirectXDisplay, PlacesImages) {
    Canvas canvas(Size(1000, 500));
    Picture picture, shown, expected;
    Image image;
    EXPECT_FALSE(canvas.display.draw(image));
    image.setImage(&picture);
    EXPECT_FALSE(canvas.display.draw(image));

    // setImage() is not called again: the image refers to the picture and draws what it holds by
    // then. The picture must therefore outlive the image's use.
    test::paint(picture, Size(640, 480), Picture::BGR32, Picture::BOTTOM_LEFT);
    canvas.display.setStretchingEnabled(false);
    EXPECT_TRUE(canvas.display.draw(image));
    // The height limits the scale: 500 * 640 / 480 gives a width of 666, and (1000 - 666) / 2
    // leaves 167 at the left.
    EXPECT_EQ(canvas.display.getDisplayRectangle(), Rectangle(167, 0, Size(666, 500)));
    // A ratio of 2 is that of the canvas, so the rectangle fills it, and does so without another
    // draw.
    canvas.display.setAspectRatio(2);
    EXPECT_EQ(canvas.display.getDisplayRectangle(), Rectangle(0, 0, Size(1000, 500)));

    // Both rectangles count from the top, whatever the image's origin.
    canvas.display.clear();
    EXPECT_TRUE(canvas.display.draw(image, {20, 30, Size(100, 50)}, {200, 400, Size(100, 50)}));
    ASSERT_TRUE(canvas.capture().clip(shown, 20, 30, Size(100, 50)));
    // clip() counts from the picture's own origin, here the bottom. The 50 rows from 400 down
    // therefore start at 480 - 400 - 50 = 30.
    ASSERT_TRUE(picture.clip(expected, 200, 480 - 400 - 50, Size(100, 50)));
    EXPECT_EQ(largestDifference(shown, expected), 0);
    // One pixel left of the target, where the cleared black must remain.
    EXPECT_EQ(test::pixelOf(canvas.captured, 19, 30), Color(0, 0, 0));
    EXPECT_FALSE(canvas.display.draw(image, {}, {600, 0, Size(100, 50)})) << "outside the image";
}

TEST(DirectXDisplay, LeavesOutWholeRowsAndColumnsAtHalfSize) {
    Picture picture, expected;
    test::paint(picture, Size(640, 480), Picture::RGB24, Picture::TOP_LEFT);
    ASSERT_TRUE(expected.setParameters(Size(320, 240), Picture::RGB24, Picture::TOP_LEFT));
    for (unsigned int y = 0; y < 240; ++y) {
        for (unsigned int x = 0; x < 320; ++x) {
            // The centre of target pixel x lies at 2 * (x + 0.5) = 2x + 1 in the source, just on
            // the border of two pixels. The later one must win unblended: pixel (0, 0) shows (1,
            // 1), and (319, 239) shows (639, 479).
            const Color color = test::pixelOf(picture, 2 * x + 1, 2 * y + 1);
            expected.setRGB(x, y, color.getRed(), color.getGreen(), color.getBlue());
        }
    }
    Canvas canvas(expected.getSize());
    Image image;
    image.setImage(&picture);
    ASSERT_TRUE(canvas.display.draw(image));
    EXPECT_EQ(largestDifference(canvas.capture(), expected), 0);
}

TEST(DirectXDisplay, FillsThePixelsThatOpenGLsFills) {
    const std::list<Point<double>> frame{{-50, -50}, {49, -50}, {49, 49}, {-50, 49}, {-50, -50}};
    // An even side puts the centre of the canvas between two pixels, an odd one in the middle of a
    // pixel, where rounding may differ.
    for (const unsigned int side : {100, 101}) {
        Canvas canvas(Size(side, side));
        Primitive lines;
        lines.setType(Primitive::LINE_STRIP);
        lines.setVertices(frame);
        EXPECT_TRUE(canvas.display.draw(lines));

        opengl::Context context;
        ASSERT_TRUE(context.initialize(Size(side, side), nullptr));
        opengl::Display other(&context, Size(side, side));
        opengl::Primitive same;
        same.setType(opengl::Primitive::LINE_STRIP);
        same.setVertices(frame);
        ASSERT_TRUE(other.startDrawing());
        EXPECT_TRUE(other.draw(same));

        Picture captured;
        ASSERT_TRUE(other.captureBackBuffer(captured, Picture::RGB24));
        EXPECT_EQ(largestDifference(canvas.capture(), captured), 0);
        // The frame spans 100 pixels, so it fills the canvas of 100. In that of 101 it starts at y
        // = 1 but still at x = 0.
        const Rectangle place(0, static_cast<int>(side) - 100, Size(100, 100));
        EXPECT_EQ(boundsOf(captured, Color(255, 255, 255)), place);
    }
}

TEST(DirectXDisplay, TakesAnyStride) {
    // A row needs 60 * 3 = 180 bytes. OpenGL's alignments of 1, 2, 4 or 8 make that 180 or 184,
    // and its row length counts whole pixels, which 181 bytes are not.
    constexpr unsigned int kStride = 181;  // OpenGL has no name for it.
    const Size size(60, 60);
    Canvas canvas(size);
    std::vector<unsigned char> bytes(kStride * size.getHeight());
    Picture picture, captured, colors;
    ASSERT_TRUE(
        picture.assignReference(bytes.data(), size, Picture::RGB24, kStride, Picture::BOTTOM_LEFT));
    test::paint(picture, size, Picture::RGB24, Picture::BOTTOM_LEFT);
    Image image;
    image.setImage(&picture);
    EXPECT_TRUE(canvas.display.draw(image));
    EXPECT_EQ(largestDifference(canvas.capture(), picture), 0);

    ASSERT_TRUE(canvas.display.captureBackBuffer(captured, Picture::YUV444));
    ASSERT_TRUE(captured.isYUV());
    ASSERT_TRUE(captured.convert(colors, Picture::RGB24));
    EXPECT_LE(largestDifference(colors, picture), 2);
}

TEST(DirectXDisplay, DoesNothingUntilInitialised) {
    Display display;
    Picture picture;
    test::paint(picture, Size(8, 8), Picture::RGB24, Picture::TOP_LEFT);
    Image image;
    image.setImage(&picture);
    std::shared_ptr<Device> device;
    // Without a window handle there is nothing to initialise, and the calls below must fail
    // quietly.
    EXPECT_FALSE(display.initialize());
    EXPECT_FALSE(display.isInitialized());
    EXPECT_FALSE(display.draw(image));
    EXPECT_FALSE(display.render());
    EXPECT_FALSE(display.setSize(Size(8, 8)));
    // The failed capture must leave the picture as it was, since the image still refers to it and
    // is drawn below.
    EXPECT_FALSE(display.captureBackBuffer(picture, Picture::RGB24));
    EXPECT_FALSE(display.queryInterface(device));
    EXPECT_FALSE(display.isYUVSupported());
    EXPECT_EQ(display.getFourCC(Display::NV12), "XXXX");
    // An empty list holds nothing that could fail, so it succeeds even here.
    EXPECT_TRUE(display.draw(std::vector<Primitive*>()));
    display.pushMatrix();
    display.clear();

    display.setWindowHandle(WindowHandle::offScreen(Size(8, 8)));
    ASSERT_TRUE(display.initialize());
    EXPECT_TRUE(display.draw(image));
    // Another window ends the initialised state, so drawing fails until initialize() is called
    // again.
    display.setWindowHandle(WindowHandle::offScreen(Size(9, 8)));
    EXPECT_FALSE(display.draw(image));
}

TEST(DirectXDisplay, TellsItsFormats) {
    const Canvas canvas(Size(8, 8));
    // Both start with the opposite of the expected answer, which shows that the call really writes
    // them.
    unsigned int bits = 0;
    bool is555 = true;
    EXPECT_TRUE(canvas.display.isRGBSupported(bits, is555));
    EXPECT_EQ(bits, 32U);
    EXPECT_FALSE(is555);
    EXPECT_EQ(canvas.display.getRGBColorSpace(), Picture::BGR32);
    EXPECT_TRUE(canvas.display.isYUVSupported());
    EXPECT_EQ(canvas.display.getFourCC(Display::YUY2), "YUY2");

    EXPECT_TRUE(Display::getRGBInformation(bits, is555, SurfaceFormatEnum::A1R5G5B5));
    EXPECT_EQ(bits, 16U);
    EXPECT_TRUE(is555);
    EXPECT_FALSE(Display::getRGBInformation(bits, is555, SurfaceFormatEnum::NV12));
    Display::FormatEnum family = Display::RGB;
    EXPECT_TRUE(Display::getFormat(family, SurfaceFormatEnum::Y422));
    EXPECT_EQ(family, Display::UYVY);
    EXPECT_FALSE(Display::getFormat(family, SurfaceFormatEnum::UNKNOWN));
}

TEST(DirectXDisplay, ChangesItsSize) {
    Canvas canvas(Size(80, 60));
    EXPECT_TRUE(canvas.display.setSize(Size(40, 20)));
    EXPECT_EQ(canvas.capture().getSize(), Size(40, 20));
    // A default size asks for that of the window, 80 by 60, whereas a size with only one side of
    // zero is refused below.
    EXPECT_TRUE(canvas.display.setSize(Size()));
    EXPECT_EQ(canvas.display.getSize(), Size(80, 60));
    // A size that cannot be had leaves the display uninitialised, not in its former size.
    EXPECT_FALSE(canvas.display.setSize(Size(1000000, 1000000)));
    EXPECT_FALSE(canvas.display.isInitialized());
    EXPECT_TRUE(canvas.display.initialize()) << "in the last size that worked";
    EXPECT_FALSE(canvas.display.setSize(Size(0, 10)));
}

TEST(DirectXDisplay, ServesSeveralThreads) {
    Canvas canvas(Size(400, 100));
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        // The index is copied because the loop changes it. The canvas is shared by reference, so
        // the threads must be joined before it goes.
        threads.emplace_back([&canvas, i] {
            Picture picture;
            test::paint(picture, Size(100, 100), Picture::RGB24, Picture::TOP_LEFT);
            Image image;
            image.setImage(&picture);
            for (int frame = 0; frame < 20; ++frame) {
                EXPECT_TRUE(canvas.display.draw(image, {100 * i, 0, Size(100, 100)}));
                // Other threads may have drawn only some of their images when this one renders.
                // All four must still be there at the end, so render() has to keep the back
                // buffer.
                EXPECT_TRUE(canvas.display.render());
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    Picture expected, shown;
    test::paint(expected, Size(100, 100), Picture::RGB24, Picture::TOP_LEFT);
    // Captured only after the join, since nothing guards `captured` against several threads.
    canvas.capture();
    for (int i = 0; i < 4; ++i) {
        ASSERT_TRUE(canvas.captured.clip(shown, 100 * i, 0, Size(100, 100)));
        EXPECT_EQ(largestDifference(shown, expected), 0);
    }
}

TEST(DirectXDisplay, LeavesTheThreadItsOpenGLContext) {
    opengl::Context context;
    ASSERT_TRUE(context.initialize(Size(64, 64), nullptr));
    opengl::Display host(&context, Size(64, 64));
    ASSERT_TRUE(host.startDrawing());

    Canvas canvas(Size(32, 32));
    Picture picture, shown;
    test::paint(picture, Size(64, 64), Picture::RGB24, Picture::TOP_LEFT);
    Image image;
    image.setImage(&picture);
    ASSERT_TRUE(canvas.display.draw(image));
    ASSERT_TRUE(canvas.display.render());

    opengl::Image hostImage;
    hostImage.setImage(&picture);
    // startDrawing() is not repeated, so this works only if the canvas has put back the host's
    // context after its own work.
    EXPECT_TRUE(host.draw(hostImage));
    ASSERT_TRUE(host.captureBackBuffer(shown, Picture::RGB24));
    EXPECT_EQ(largestDifference(shown, picture), 0);
}

}  // namespace
}  // namespace quarnel::display::directx
