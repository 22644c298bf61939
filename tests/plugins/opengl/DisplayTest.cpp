/*
 * Draws images, primitives, polygons and labels into OpenGL contexts in memory, reads the back
 * buffer and checks which pixels were hit. Canvas joins a context with its display and begins
 * drawing; a test then draws, captures and measures the area of a colour with boundsOf. Drawing
 * needs a current context, which startDrawing provides, and a new startDrawing also wipes what was
 * drawn before. Primitives have their origin in the middle of the display with y pointing up,
 * whereas the expected rectangles count y down from the top.
 */
#include "quarnel/display/opengl/Display.h"

#include <gmock/gmock.h>

#include <memory>
#include <numbers>
#include <thread>

#include "quarnel/display/opengl/Context.h"
#include "quarnel/display/opengl/Image.h"
#include "quarnel/display/opengl/Label.h"
#include "quarnel/display/opengl/PrimitiveDisplayList.h"
#include "quarnel/display/opengl/TexturedPolygon.h"
#include "tests/support/screen/Pictures.h"

namespace quarnel::display::opengl {
namespace {

using Picture = quarnel::Image;
using test::boundsOf;
using test::largestDifference;
using test::pixelOf;

const Color kBlack(0, 0, 0);
const Color kRed(255, 0, 0);
const Color kWhite(255, 255, 255);
constexpr double kQuarterTurn = std::numbers::pi / 2;

/// A display in memory, while it draws.
struct Canvas {
    // The display takes the address of the context before that is initialized, so initialize has
    // to come before startDrawing. An exception ends the test at once where OpenGL can't be had.
    explicit Canvas(const Size& size) : display(&context, size) {
        if (!context.initialize(size, nullptr) || !display.startDrawing()) {
            throw std::runtime_error("no OpenGL");
        }
    }

    // Returns the one picture that the canvas owns. The next capture overwrites it, so a reference
    // to it is good just until then.
    const Picture& capture() {
        if (!display.captureBackBuffer(captured, Picture::RGB24)) throw std::bad_alloc();
        return captured;
    }

    // The context is declared ahead of the display that points to it, so it is built first and
    // destroyed last.
    Context context;
    Display display;
    Picture captured;
};

/// A square of `side` pixels that stands on the origin.
Primitive square(double side, std::list<Transformation> transformations) {
    Primitive primitive;
    primitive.setType(Primitive::QUADS);
    primitive.setVertices({{0, 0}, {side, 0}, {side, side}, {0, side}});
    primitive.setColor(kRed);
    primitive.setTransformations(std::move(transformations));
    return primitive;
}

Transformation translation(double x, double y) {
    Transformation transformation;
    transformation.setTranslation(x, y, 0);
    return transformation;
}

TEST(OpenGLDisplay, ShowsEveryPixelOfAnImage) {
    // A row of 641 RGB24 pixels has 1923 bytes, which is not a multiple of 4, so this size shows
    // whether padded rows are handled.
    for (const Size& size : {Size(640, 480), Size(641, 37)}) {
        Canvas canvas(size);
        for (const auto origin : {Picture::TOP_LEFT, Picture::BOTTOM_LEFT}) {
            for (unsigned int space = Picture::RGB24; space <= Picture::GREYSCALE; ++space) {
                SCOPED_TRACE(testing::Message()
                             << size.getWidth() << ' ' << origin << ' ' << space);
                Picture picture, captured;
                test::paint(picture, size, static_cast<Picture::ColorSpaceEnum>(space), origin);
                Image image;
                image.setImage(&picture);
                ASSERT_TRUE(canvas.display.startDrawing());
                ASSERT_TRUE(canvas.display.draw(image));
                ASSERT_TRUE(canvas.display.captureBackBuffer(captured, picture.getColorSpace()));
                // The capture is stored bottom up even for a picture that is stored top down, so
                // the comparison has to go by position and not by byte order.
                EXPECT_EQ(captured.getOrigin(), Picture::BOTTOM_LEFT);
                EXPECT_EQ(largestDifference(captured, picture), 0);
            }
        }
    }
}

TEST(OpenGLDisplay, KeepsProportions) {
    Canvas canvas(Size(1000, 500));
    Picture picture;
    ASSERT_TRUE(picture.setParameters(Size(640, 480), Picture::RGB24, Picture::TOP_LEFT));
    std::fill(picture.getBaseAddress(), picture.getEndAddress(), 255);
    Image image;
    image.setImage(&picture);

    canvas.display.setStretchingEnabled(false);
    EXPECT_TRUE(canvas.display.draw(image));
    // The full height of 500 allows a width of 500 * 640 / 480 = 666.67, cut to 666. The margin on
    // the left is (1000 - 666) / 2 = 167.
    EXPECT_EQ(canvas.display.getDisplayRectangle(), Rectangle(167, 0, Size(666, 500)));
    EXPECT_EQ(boundsOf(canvas.capture(), kWhite), Rectangle(167, 0, Size(666, 500)));

    // 98 / 90 * 90 is not quite 98.
    ASSERT_TRUE(picture.setParameters(Size(98, 90), Picture::RGB24, Picture::TOP_LEFT));
    // If the product comes out just under 98, cutting off its fraction would give 97 and leave a
    // gap of one column. The image still points to the picture and so takes on its new size.
    canvas.display.setSize(Size(98, 90));
    EXPECT_TRUE(canvas.display.draw(image));
    EXPECT_EQ(canvas.display.getDisplayRectangle(), Rectangle(0, 0, Size(98, 90)));

    canvas.display.setSize(Size(1000, 500));
    // A ratio of 2 fills 1000x500 exactly, and the refused -1 must leave it in force. With 4 the
    // height shrinks to 1000 / 4 = 250, with (500 - 250) / 2 = 125 rows left free above.
    canvas.display.setAspectRatio(2);
    canvas.display.setAspectRatio(-1);  // ignored
    EXPECT_EQ(canvas.display.getDisplayRectangle(), Rectangle(0, 0, Size(1000, 500)));
    canvas.display.setAspectRatio(4);
    EXPECT_EQ(canvas.display.getDisplayRectangle(), Rectangle(0, 125, Size(1000, 250)));
    canvas.display.setStretchingEnabled(true);
    EXPECT_EQ(canvas.display.getDisplayRectangle(), Rectangle(0, 0, Size(1000, 500)));
}

TEST(OpenGLDisplay, RefusesWhatItCannotShow) {
    Canvas canvas(Size(64, 64));
    Picture yuv, untouched;
    ASSERT_TRUE(yuv.setParameters(Size(64, 64), Picture::YUV420, Picture::TOP_LEFT));
    Image image;
    EXPECT_FALSE(canvas.display.draw(image));
    image.setImage(&yuv);
    EXPECT_FALSE(canvas.display.draw(image));
    Picture wide;
    // One row keeps the picture at 300,000 bytes, so it is refused for its width and not for want
    // of memory.
    ASSERT_TRUE(wide.setParameters(Size(100'000, 1), Picture::RGB24, Picture::TOP_LEFT));
    image.setImage(&wide);
    EXPECT_FALSE(canvas.display.draw(image));
    EXPECT_FALSE(canvas.display.captureBackBuffer(untouched, Picture::YUV420));
    // A capture that fails must leave its target as it was, here without any size.
    EXPECT_EQ(untouched.getWidth(), 0U);

    // A display without a context refuses to draw, and endDrawing has to cope with a drawing that
    // never began.
    Display none;
    EXPECT_FALSE(none.startDrawing());
    EXPECT_FALSE(none.draw(image));
    none.endDrawing();

    Context other;
    // A context can't share objects with itself, and one that was never opened has no fonts, hence
    // the -1 below.
    EXPECT_FALSE(other.initialize(Size(64, 64), &other));
    EXPECT_FALSE(other.initialize(Size(0, 64), nullptr));
    EXPECT_FALSE(other.initialize(Size(100'000, 64), nullptr)) << "OpenGL would draw a part of it";
    EXPECT_EQ(other.getFontIndex("Arial", 20), -1);
}

TEST(OpenGLDisplay, PutsPrimitivesWhereTheirTransformationsSay) {
    // The second is applied first. Turned anticlockwise, the square lies left of the origin.
    Transformation turn;
    // The result below shows that one Transformation rotates before it scales: the square turns to
    // x -10..0 and is then stretched to 20 wide and 30 high. The other order would make it 30 wide
    // and 20 high.
    turn.setRotation(kQuarterTurn);
    turn.setScale(2, 3, 1);
    Transformation matrix;
    // The shift stands in the last column, so rows are the first index. It lifts the square by 30,
    // from row 40 to row 10.
    const double up[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 30}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    matrix.setMatrix(up);

    // In the fifth case the square first moves to x 10..20, turns to y 10..20 and is stretched to
    // y 30..60. Its top is then at row 50 - 60 = -10, above the display.
    struct {
        std::list<Transformation> transformations;
        Rectangle place;
    } const cases[] = {
        {{}, {100, 40, Size(10, 10)}},
        {{translation(10, 0)}, {110, 40, Size(10, 10)}},
        {{turn}, {80, 20, Size(20, 30)}},
        {{translation(10, 0), turn}, {90, 20, Size(20, 30)}},
        {{turn, translation(10, 0)}, {80, -10, Size(20, 30)}},
        {{matrix}, {100, 10, Size(10, 10)}},
    };
    for (const auto& [transformations, place] : cases) {
        Canvas canvas(Size(200, 100));
        Primitive primitive = square(10, transformations);
        EXPECT_TRUE(canvas.display.draw(primitive));
        // Pixels outside the display can't be captured, so the expected place is cut to it: the
        // fifth case keeps 20 of its 30 rows.
        EXPECT_EQ(boundsOf(canvas.capture(), kRed),
                  place.intersection(Rectangle(0, 0, Size(200, 100))));
    }
}

TEST(OpenGLDisplay, FillsPolygonsWithCornersThatPointInwards) {
    Canvas canvas(Size(100, 100));
    Primitive letter;  // a U
    letter.setType(Primitive::POLYGON);
    letter.setVertices(
        {{-30, 30}, {-30, -30}, {30, -30}, {30, 30}, {20, 30}, {20, -20}, {-20, -20}, {-20, 30}});
    letter.setColor(kRed);
    EXPECT_TRUE(canvas.display.draw(letter));
    canvas.capture();
    for (int y = 0; y < 100; ++y) {
        for (int x = 0; x < 100; ++x) {
            // The U spans 20 to 80 both ways around the centre at 50. Its notch runs from x 30 to
            // 70 and down to y = -20, which is row 50 + 20 = 70. A polygon filled as if it were
            // convex would colour the notch too.
            const bool isInside = Rectangle(20, 20, Size(60, 60)).contains(Point<int>(x, y)) &&
                                  !(x >= 30 && x < 70 && y < 70);
            // ASSERT stops at the first wrong pixel, where EXPECT could report up to 10,000 of
            // them.
            ASSERT_EQ(pixelOf(canvas.captured, x, y), isInside ? kRed : kBlack) << x << ' ' << y;
        }
    }
}

TEST(OpenGLDisplay, RepeatsCompiledPrimitives) {
    Canvas canvas(Size(200, 100));
    PrimitiveDisplayList list;
    list.setPrimitives({square(10, {translation(20, 0)}), square(10, {translation(40, 0)})});
    EXPECT_TRUE(canvas.display.draw(list));
    // The squares cover x 120..130 and 140..150, so their common bounds are 30 wide although the
    // middle is empty.
    EXPECT_EQ(boundsOf(canvas.capture(), kRed), Rectangle(120, 40, Size(30, 10)));

    canvas.display.startDrawing();
    // The transformation of the list comes on top of those of its primitives and moves both
    // squares down, from row 40 to row 60.
    list.setTransformations({translation(0, -20)});
    canvas.display.pushMatrix();
    EXPECT_TRUE(canvas.display.draw(list));
    canvas.display.popMatrix();
    EXPECT_EQ(boundsOf(canvas.capture(), kRed), Rectangle(120, 60, Size(30, 10)));

    const PrimitiveDisplayList copy = list;
    // While a copy still exists, the original gets new primitives and must show these and not the
    // compiled ones. Its own transformation stays, so the square is at row 60 and not 40.
    list.setPrimitives({square(10, {})});
    canvas.display.startDrawing();
    EXPECT_TRUE(canvas.display.draw(list));
    EXPECT_EQ(boundsOf(canvas.capture(), kRed), Rectangle(100, 60, Size(10, 10)));
}

TEST(OpenGLDisplay, TexturesPolygons) {
    Canvas canvas(Size(640, 480));
    for (const auto origin : {Picture::TOP_LEFT, Picture::BOTTOM_LEFT}) {
        Picture picture, shown;
        test::paint(picture, Size(300, 200), Picture::BGR32, origin);
        TexturedPolygon polygon;
        EXPECT_FALSE(canvas.display.draw(polygon));
        ASSERT_TRUE(polygon.setTexture(picture));
        // Texture sides are rounded up to powers of two: 300 becomes 512 and 200 becomes 256. The
        // surplus must not show, which the comparison with the 300x200 picture proves.
        EXPECT_EQ(polygon.getTextureSize(), Size(512, 256));

        // A copy keeps its picture when the first polygon gets another one, and goes.
        auto first = std::make_unique<TexturedPolygon>(polygon);
        picture.clear();
        ASSERT_TRUE(first->setTexture(picture));
        first.reset();
        // The picture was cleared for the first polygon, so it is painted again to serve as the
        // expected result.
        test::paint(picture, Size(300, 200), Picture::BGR32, origin);

        canvas.display.startDrawing();
        EXPECT_TRUE(canvas.display.draw(polygon));
        const bool hangs = origin == Picture::TOP_LEFT;
        // The polygon has one corner in the middle, at 320 and 240. The origin of the picture
        // decides on which side of the centre line it lies, so the clip starts at 240 or at 240 -
        // 200 = 40.
        ASSERT_TRUE(canvas.capture().clip(shown, 320, hangs ? 40 : 240, Size(300, 200)));
        EXPECT_EQ(largestDifference(shown, picture), 0) << origin;
    }
}

TEST(OpenGLDisplay, BlendsTexturedPolygons) {
    Canvas canvas(Size(64, 64));
    Picture white, yuv;
    test::paint(white, Size(8, 8), Picture::RGB32, Picture::BOTTOM_LEFT);
    std::fill(white.getBaseAddress(), white.getEndAddress(), 255);
    TexturedPolygon polygon;
    ASSERT_TRUE(polygon.setTexture(white));
    polygon.setAlpha(51);
    // The render state is static and not tied to one polygon, so it is set before the draws and
    // has to be restored after them.
    TexturedPolygon::setRenderState();
    EXPECT_TRUE(canvas.display.draw(polygon));
    // White with alpha 51 over black gives 255 * 51 / 255 = 51. The polygon covers x 32..40 and
    // rows 24..32, so this pixel is its middle.
    EXPECT_EQ(pixelOf(canvas.capture(), 36, 28), Color(51, 51, 51));

    // The fifth corner lies on the left edge and leaves the shape as it was, so the number of
    // corners alone is the reason for the refusal.
    polygon.setVertices({{0, 0}, {8, 0}, {8, 8}, {0, 8}, {0, 4}});
    EXPECT_FALSE(canvas.display.draw(polygon)) << "there are only four texture coordinates";
    TexturedPolygon::restoreRenderState();

    ASSERT_TRUE(yuv.setParameters(Size(8, 8), Picture::YUV444, Picture::TOP_LEFT));
    EXPECT_FALSE(polygon.setTexture(yuv));
    Picture empty;
    EXPECT_FALSE(polygon.setTexture(empty));
}

TEST(OpenGLDisplay, WritesLabels) {
    Canvas canvas(Size(640, 480));
    Label label("Alt 1,234 m", Size(200, 30), Label::LOCAL_TOP_LEFT, 1, 1);
    EXPECT_FALSE(canvas.display.draw(label)) << "it has no fonts";
    EXPECT_EQ(label.getTextPixelWidth(), -1);

    label.setContext(&canvas.context);
    EXPECT_TRUE(canvas.display.draw(label));
    const Picture& drawn = canvas.capture();
    EXPECT_EQ(boundsOf(drawn, label.getBackgroundColor()), Rectangle(0, 0, Size(200, 30)));
    const Rectangle text = boundsOf(drawn, label.getTextColor());
    EXPECT_NEAR(text.getWidth(), label.getTextPixelWidth(), 4);
    // The text is centred in the label, whose width of 200 puts the middle at 100.
    EXPECT_NEAR(text.getCenter().getX(), 100, 2);
    EXPECT_THAT(text.getBottom(), testing::AllOf(testing::Gt(0), testing::Lt(6)));
    EXPECT_THAT(text.getTop(), testing::AllOf(testing::Gt(24), testing::Le(30)));

    // In UTF-8, and in Latin-1; the Greek letter is not among the first 256 characters.
    const int degrees = canvas.context.getFontIndex(label.getFontType(), 30);
    // 0xC2 0xB0 is the degree sign in UTF-8. A lone 0xB0 is not valid UTF-8 and has to be read as
    // Latin-1, which gives the same sign and so the same width.
    EXPECT_EQ(canvas.context.getTextPixelWidth("38.5\xC2\xB0", degrees),
              canvas.context.getTextPixelWidth("38.5\xB0", degrees));
    // These two bytes are U+0394, or 916, so a font that covers just 256 characters can't draw it.
    // The drawn width has to agree with the measured one here as well.
    label.setText("\xCE\x94");
    canvas.display.startDrawing();
    EXPECT_TRUE(canvas.display.draw(label));
    EXPECT_NEAR(boundsOf(canvas.capture(), label.getTextColor()).getWidth(),
                label.getTextPixelWidth(), 4);

    label.setContext(nullptr);
    EXPECT_FALSE(canvas.display.draw(label));
}

TEST(OpenGLDisplay, BuildsEachFontOnce) {
    Canvas canvas(Size(64, 64));
    const int font = canvas.context.getFontIndex("Arial Narrow", 20);
    EXPECT_EQ(canvas.context.getFontIndex("Arial Narrow", 20), font);
    const int larger = canvas.context.getFontIndex("Arial Narrow", 40);
    // Font indices are not running numbers: two fonts lie at least 255 apart. Callers should pass
    // on what getFontIndex returned and not calculate with it.
    EXPECT_GE(std::abs(larger - font), 255);
    const auto width = [&](const char* text, int index) {
        return canvas.context.getTextPixelWidth(text, index);
    };
    // 0xE9 would open a sequence of three bytes in UTF-8, but 0xFF can't continue it. Both bytes
    // must therefore count as separate Latin-1 characters, with neither swallowed.
    EXPECT_EQ(width("\xE9\xFF", font), width("\xE9", font) + width("\xFF", font));
    EXPECT_GT(width("\xE9", font), 0);
    // Twice the height gives about twice the width; the allowance is one pixel for each of the
    // five letters, as widths are whole pixels.
    EXPECT_NEAR(width("mmmmm", larger), 2 * width("mmmmm", font), 5);
    EXPECT_EQ(width("m", -1), -1);
}

TEST(OpenGLDisplay, SharesObjectsAmongContexts) {
    Canvas canvas(Size(64, 64));
    PrimitiveDisplayList list;
    list.setPrimitives({square(10, {})});
    ASSERT_TRUE(canvas.display.draw(list));

    auto context = std::make_unique<Context>();
    // Passing the first context makes the new one share its objects, so the list compiled there
    // can be drawn here without being built again.
    ASSERT_TRUE(context->initialize(Size(64, 64), &canvas.context));
    Display other(context.get(), Size(64, 64));
    ASSERT_TRUE(other.startDrawing());
    EXPECT_TRUE(other.draw(list));
    Picture captured;
    ASSERT_TRUE(other.captureBackBuffer(captured, Picture::RGB24));
    EXPECT_EQ(boundsOf(captured, kRed), Rectangle(32, 22, Size(10, 10)));

    // Without a current context nothing is drawn, and what remains can go.
    context.reset();
    // The context just destroyed was the current one. The same list draws again once startDrawing
    // has made the canvas's own context current.
    EXPECT_FALSE(canvas.display.draw(list));
    EXPECT_TRUE(canvas.display.startDrawing());
    EXPECT_TRUE(canvas.display.draw(list));
}

TEST(OpenGLDisplay, FollowsItsContextWhenThatIsOpenedAnew) {
    Canvas canvas(Size(64, 64));
    Label label("Hello", Size(60, 20), Label::LOCAL_TOP_LEFT, 1, 1);
    label.setContext(&canvas.context);
    Primitive red = square(10, {});
    for (const char* const opening : {"first", "second"}) {
        SCOPED_TRACE(opening);
        EXPECT_TRUE(canvas.display.startDrawing());
        EXPECT_TRUE(canvas.display.draw(label));
        EXPECT_TRUE(canvas.display.draw(red));
        // More than 20 columns means that several letters of the label were drawn, not just one.
        EXPECT_GT(boundsOf(canvas.capture(), kWhite).getWidth(), 20U);
        EXPECT_EQ(boundsOf(canvas.captured, kRed), Rectangle(32, 22, Size(10, 10)));
        // Opening the context anew discards its fonts and objects. In the second round the same
        // label, primitive and display must work with the new one, without being told of the
        // change.
        ASSERT_TRUE(canvas.context.initialize(Size(64, 64), nullptr));
    }
}

TEST(OpenGLDisplay, BuildsFontsWhileAnotherContextIsCurrent) {
    Canvas canvas(Size(64, 64));
    // Its constructor calls startDrawing, so from here on this context is the current one and not
    // that of the label.
    const Canvas other(Size(64, 64));
    Label label("Hello", Size(60, 20), Label::LOCAL_TOP_LEFT, 1, 1);
    label.setContext(&canvas.context);
    // Measuring needs the fonts, so they are built now, for a context that is not current. Had
    // they ended up in the other one, the text drawn below would be missing.
    EXPECT_GT(label.getTextPixelWidth(), 0);
    EXPECT_TRUE(canvas.display.startDrawing());
    EXPECT_TRUE(canvas.display.draw(label));
    EXPECT_GT(boundsOf(canvas.capture(), kWhite).getWidth(), 20U);
}

TEST(OpenGLDisplay, OutlivesTheThreadThatDrew) {
    Context context;
    ASSERT_TRUE(context.initialize(Size(64, 64), nullptr));
    Display display(&context, Size(64, 64));
    // An OpenGL context can be current in just one thread at a time. The thread ends without
    // calling endDrawing, and the main thread must still be able to take the context over.
    std::thread([&] { EXPECT_TRUE(display.startDrawing()); }).join();
    EXPECT_TRUE(display.startDrawing());
}

TEST(OpenGLDisplay, DescribesRows) {
    struct {
        unsigned int width, stride;
        int rowLength, alignment;
    } const cases[] = {{641, 1924, 641, 2}, {643, 1932, 644, 1}, {640, 1920, 640, 1}};
    // OpenGL knows a row by its length in pixels and an alignment. 1924 is no multiple of 3, so
    // 641 pixels (1923 bytes) are rounded up by alignment 2; 1932 is exactly 644 pixels and needs
    // no rounding.
    std::vector<unsigned char> bytes(4096);
    int rowLength = 0, alignment = 0;
    Picture picture;
    for (const auto& row : cases) {
        ASSERT_TRUE(picture.assignReference(bytes.data(), Size(row.width, 1), Picture::RGB24,
                                            row.stride, Picture::TOP_LEFT));
        EXPECT_TRUE(Display::getPixelStoreParameters(rowLength, alignment, picture));
        EXPECT_EQ(rowLength, row.rowLength);
        EXPECT_EQ(alignment, row.alignment);
    }
    // OpenGL would take rows of 2560 bytes for these.
    ASSERT_TRUE(picture.assignReference(bytes.data(), Size(640, 1), Picture::RGBA32, 2561,
                                        Picture::TOP_LEFT));
    // 2561 is no multiple of 4, and 2560 already fits any alignment up to 8, so no pair of values
    // can add the odd byte.
    EXPECT_FALSE(Display::getPixelStoreParameters(rowLength, alignment, picture));
}

}  // namespace
}  // namespace quarnel::display::opengl
