/*
 * Draws primitives, textured polygons and labels on off-screen canvases and checks where their
 * colours appear. Vertices count in pixels from the middle of the canvas with y upwards, while the
 * expected rectangles count from the top left corner. Shapes pass through their own
 * transformations and then the display's matrix, which lasts until it is popped. Label positions
 * depend instead on the rectangle that the last image took. The last test checks the matrix
 * functions by themselves.
 */
#include <gmock/gmock.h>

#include <numbers>

#include "quarnel/display/directx/Image.h"
#include "quarnel/display/directx/Label.h"
#include "quarnel/display/directx/TexturedPolygon.h"
#include "tests/plugins/directx/Canvas.h"

namespace quarnel::display::directx {
namespace {

using test::boundsOf;
using test::largestDifference;
using test::pixelOf;

const Color kRed(255, 0, 0);
const Color kWhite(255, 255, 255);
constexpr double kQuarterTurn = std::numbers::pi / 2;

// The corners follow the outline, as a triangle fan needs them, without repeating the first.
std::list<Point<double>> corners(double width, double height) {
    return {{0, 0}, {width, 0}, {width, height}, {0, height}};
}

Transformation translation(double x, double y) {
    Transformation transformation;
    transformation.setTranslation(x, y, 0);
    return transformation;
}

TEST(DirectXDrawables, PutPrimitivesWhereTheirTransformationsSay) {
    // Turned clockwise, the square lies below the x axis.
    Transformation turn;
    turn.setRotation(kQuarterTurn);
    // The scale acts after the turn: the square becomes 2 * 10 = 20 wide and 3 * 10 = 30 high. The
    // other way round it would be 30 by 20.
    turn.setScale(2, 3, 1);
    // A turn about an axis aslant is expected to change nothing: the square stays where it is
    // without transformations.
    Transformation aslant;
    const double axis[] = {1, 1, 0};
    aslant.setRotation(kQuarterTurn, axis);
    Transformation matrix;
    // The last row holds the shift, 30 upwards. It acts before the turn although it stands behind
    // it in the list: turned clockwise, 30 up becomes 30 to the right, and the scale makes it 60,
    // hence x = 160.
    const double up[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 30, 0, 1}};
    matrix.setMatrix(up);

    // Translations act in the order of the list. Moved by 5 and then turned, the square lies 5
    // below the axis, and the scale of 3 makes that 15, hence y = 65. Moved by 10 after the turn,
    // it is not scaled, hence x = 110.
    struct {
        std::list<Transformation> transformations;
        Rectangle place;
    } const cases[] = {
        {{}, {100, 40, Size(10, 10)}},
        {{turn}, {100, 50, Size(20, 30)}},
        {{translation(5, 0), turn}, {100, 65, Size(20, 30)}},
        {{turn, translation(10, 0)}, {110, 50, Size(20, 30)}},
        {{turn, matrix}, {160, 50, Size(20, 30)}},
        {{aslant}, {100, 40, Size(10, 10)}},
    };
    Canvas canvas(Size(200, 100));
    for (const auto& [transformations, place] : cases) {
        Primitive primitive;
        primitive.setType(Primitive::TRIANGLE_FAN);
        primitive.setVertices(corners(10, 10));
        primitive.setColor(kRed);
        primitive.setTransformations(transformations);
        canvas.display.clear();
        EXPECT_TRUE(canvas.display.draw(primitive));
        EXPECT_EQ(boundsOf(canvas.capture(), kRed), place);
    }
}

TEST(DirectXDrawables, FollowTheDisplaysTransformation) {
    Canvas canvas(Size(200, 100));
    Primitive square;
    square.setType(Primitive::TRIANGLE_FAN);
    square.setVertices(corners(10, 10));
    // Clearing removes the previous square, which would widen the bounds, but must not touch the
    // display's matrix. No colour is set, so white is the default.
    const auto place = [&] {
        canvas.display.clear();
        EXPECT_TRUE(canvas.display.draw(square));
        return boundsOf(canvas.capture(), kWhite);
    };
    Transformation right = translation(20, 0);
    canvas.display.popMatrix();  // There is none yet.
    canvas.display.pushMatrix();
    // Applying adds to the current matrix: two moves of 20 shift the square from 100 to 140, and
    // one pop undoes both.
    EXPECT_TRUE(canvas.display.apply(right));
    EXPECT_TRUE(canvas.display.apply(right));
    EXPECT_EQ(place(), Rectangle(140, 40, Size(10, 10)));
    canvas.display.popMatrix();
    EXPECT_EQ(place(), Rectangle(100, 40, Size(10, 10)));
}

TEST(DirectXDrawables, RefusePartOfAShape) {
    struct {
        Primitive::TypeEnum type;
        std::size_t whole, part;
    } const cases[] = {
        {Primitive::POINT_LIST, 1, 0},     {Primitive::LINE_LIST, 4, 5},
        {Primitive::LINE_STRIP, 2, 1},     {Primitive::TRIANGLE_LIST, 6, 4},
        {Primitive::TRIANGLE_STRIP, 3, 2}, {Primitive::TRIANGLE_FAN, 3, 2},
    };
    Canvas canvas(Size(8, 8));
    for (const auto& [type, whole, part] : cases) {
        Primitive primitive;
        primitive.setType(type);
        primitive.setVertices(std::list<Point<double>>(whole));
        EXPECT_TRUE(canvas.display.draw(primitive)) << type;
        Primitive broken = primitive;
        broken.setVertices(std::list<Point<double>>(part));
        EXPECT_FALSE(canvas.display.draw(broken)) << type;
        // The broken shape alone makes the result false, even though a good one follows. A null
        // entry is passed over, as the labels below show.
        EXPECT_FALSE(canvas.display.draw({&broken, nullptr, &primitive})) << type;
    }
    Primitive unprepared;
    unprepared.setVertices({{0, 0}});
    // Drawn directly, without the display to prepare it, a primitive must refuse.
    EXPECT_FALSE(unprepared.draw(Size(8, 8)));
}

TEST(DirectXDrawables, TexturePolygons) {
    Canvas canvas(Size(640, 480));
    for (const auto origin : {Picture::TOP_LEFT, Picture::BOTTOM_LEFT}) {
        Picture picture, shown;
        test::paint(picture, Size(100, 60), Picture::BGR24, origin);
        TexturedPolygon polygon;
        EXPECT_FALSE(canvas.display.draw(polygon));
        ASSERT_TRUE(canvas.display.setTexture(polygon, picture));
        // Each side grows to the next power of two, but only the picture's 100 by 60 pixels are
        // shown.
        EXPECT_EQ(polygon.getTextureSize(), Size(128, 64));
        EXPECT_TRUE(canvas.display.draw(polygon));
        // The polygon starts at the centre (320, 240). With a top left origin it hangs down from
        // there, and with a bottom left one it stands on it, from row 240 - 60 = 180.
        ASSERT_TRUE(canvas.capture().clip(shown, 320, origin == Picture::TOP_LEFT ? 240 : 180,
                                          Size(100, 60)));
        EXPECT_EQ(largestDifference(shown, picture), 0) << origin;
    }
    TexturedPolygon polygon;
    Picture empty;
    EXPECT_FALSE(canvas.display.setTexture(polygon, empty));
}

TEST(DirectXDrawables, DrawAllTrianglesOfATexturedPolygon) {
    Canvas canvas(Size(100, 100));
    Picture white;
    ASSERT_TRUE(white.setParameters(Size(64, 64), Picture::YUV444, Picture::TOP_LEFT));
    white.clear();
    // 235 is white for luma in video range. The fill reaches only the first 64 rows of bytes, so
    // clear() has to set the rest before.
    std::fill_n(white.getBaseAddress(), white.getStride() * 64, 235);
    TexturedPolygon polygon;
    ASSERT_TRUE(canvas.display.setTexture(polygon, white));
    polygon.setAlpha(51);
    // A rectangle of five corners, and so of three triangles.
    const std::list<Point<double>> vertices{{0, 0}, {40, 0}, {40, 20}, {40, 40}, {0, 40}};
    ASSERT_TRUE(polygon.mapVertices(vertices, std::list<Point<double>>(5)));
    EXPECT_TRUE(canvas.display.draw(polygon));
    const Color grey = pixelOf(canvas.capture(), 52, 48);
    // An alpha of 51 in 255 is a fifth, and a fifth of white over black is 51.
    EXPECT_NEAR(grey.getRed(), 51, 1);
    EXPECT_EQ(boundsOf(canvas.captured, grey), Rectangle(50, 10, Size(40, 40)));
    // This pixel lies near the corner (0, 40), which only the last of the three triangles covers.
    EXPECT_EQ(pixelOf(canvas.captured, 55, 14), grey);

    // New vertices leave the texture coordinates alone, so four now face five.
    polygon.setVertices(corners(40, 40));
    EXPECT_FALSE(canvas.display.draw(polygon)) << "there are five texture coordinates";
}

TEST(DirectXDrawables, WriteLabels) {
    Canvas canvas(Size(640, 480));
    Label label("Alt 1,234 m", Size(200, 30), Label::LOCAL_BOTTOM_RIGHT, 1, 1);
    label.setBackgroundColor(kRed);
    EXPECT_TRUE(canvas.display.draw(label));
    // The box ends at the canvas's corner: 640 - 200 = 440 and 480 - 30 = 450. The text is centred
    // in it, at 440 + 100 = 540.
    const Rectangle box(440, 450, Size(200, 30));
    EXPECT_EQ(boundsOf(canvas.capture(), kRed), box);
    const Rectangle text = boundsOf(canvas.captured, kWhite);
    EXPECT_TRUE(box.contains(text));
    EXPECT_NEAR(text.getCenter().getX(), 540, 3);
    EXPECT_GT(text.getHeight(), 15U);

    // A copy can say something else, and the first still says the same.
    Label other = label;
    other.setText("");
    other.setTransparency(true);
    canvas.display.clear();
    EXPECT_TRUE(canvas.display.draw(other));
    // A transparent label has no background, and a colour that is nowhere gives an empty
    // rectangle.
    EXPECT_EQ(boundsOf(canvas.capture(), kRed), Rectangle());
    other.setText("Something else");
    EXPECT_TRUE(canvas.display.draw({&other, nullptr}));
    canvas.display.clear();
    EXPECT_TRUE(canvas.display.draw(label));
    EXPECT_EQ(boundsOf(canvas.capture(), kWhite), text);
}

TEST(DirectXDrawables, WriteLabelsInUtf8AndLatin1) {
    const auto write = [](const char* text, Picture& picture) {
        Canvas canvas(Size(200, 40));
        Label label(text, Size(200, 40), Label::LOCAL_CENTER, 1, 1);
        EXPECT_TRUE(canvas.display.draw(label));
        // The capture belongs to the canvas, which ends with this call, so the picture has to be
        // copied out.
        EXPECT_TRUE(canvas.capture().copy(picture));
    };
    Picture utf8, latin1;
    write("38.5\xC2\xB0 N", utf8);
    // A lone B0 byte is the degree sign in Latin-1 but is not valid UTF-8, so the label must tell
    // the two encodings apart.
    write("38.5\xB0 N", latin1);
    EXPECT_EQ(largestDifference(utf8, latin1), 0);
}

TEST(DirectXDrawables, KeepLabelsInTheDisplayRectangle) {
    Canvas canvas(Size(1000, 500));
    Picture picture;
    test::paint(picture, Size(500, 500), Picture::RGB24, Picture::TOP_LEFT);
    Image image;
    image.setImage(&picture);
    canvas.display.setStretchingEnabled(false);
    EXPECT_TRUE(canvas.display.draw(image));
    // Clearing wipes the pixels but keeps the display rectangle. The square image took 500 of 1000
    // columns, so the label starts at (1000 - 500) / 2 = 250.
    canvas.display.clear();
    Label label("", Size(100, 30), Label::LOCAL_TOP_LEFT, 1, 1);
    label.setBackgroundColor(kRed);
    EXPECT_TRUE(canvas.display.draw(label));
    EXPECT_EQ(boundsOf(canvas.capture(), kRed), Rectangle(250, 0, Size(100, 30)));
}

TEST(DirectXDrawables, MultiplyMatricesOfRowVectors) {
    using Matrices = MatrixUtilities;
    const auto transform = [](const Matrices::Matrix& matrix) {
        return std::array{matrix[0][0] + matrix[3][0], matrix[0][1] + matrix[3][1],
                          matrix[0][2] + matrix[3][2]};  // (1, 0, 0)
    };
    using testing::FloatNear;
    // The cosine of a quarter turn is not quite zero in floating point, so exact comparison would
    // fail.
    constexpr float kSmall = 1e-6F;
    const auto isAt = [&](float x, float y, float z) {
        return testing::ElementsAre(FloatNear(x, kSmall), FloatNear(y, kSmall),
                                    FloatNear(z, kSmall));
    };
    const auto angle = static_cast<float>(kQuarterTurn);
    const auto turn = Matrices::getZRotation(angle);
    const auto move = Matrices::getTranslation(5, 6, 7);
    EXPECT_THAT(transform(turn), isAt(0, -1, 0));
    EXPECT_THAT(transform(Matrices::getYRotation(angle)), isAt(0, 0, 1));
    EXPECT_THAT(transform(Matrices::getXRotation(angle)), isAt(1, 0, 0));
    // The second factor acts first: (1, 0, 0) turns to (0, -1, 0) and then moves to (5, 5, 7).
    // Below, it moves to (6, 6, 7) first and turns to (6, -6, 7).
    EXPECT_THAT(transform(Matrices::multiply(move, turn)), isAt(5, 5, 7));
    EXPECT_THAT(transform(Matrices::multiply(turn, move)), isAt(6, -6, 7));
    EXPECT_EQ(Matrices::multiply(Matrices::getScale(2), Matrices::getZero()), Matrices::getZero());
}

}  // namespace
}  // namespace quarnel::display::directx
