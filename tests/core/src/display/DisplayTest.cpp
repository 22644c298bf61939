/*
 * Checks the geometry behind labels, textured polygons and transformations without drawing
 * anything. Small subclasses fill in the drawing methods with fixed answers and open up protected
 * members, so that the tests can set the state a real image would bring and read what is computed
 * from it.
 */
#include <gmock/gmock.h>

#include <numbers>

#include "quarnel/display/Label.h"
#include "quarnel/display/TexturedPolygon.h"
#include "quarnel/display/Transformation.h"
#include "tests/core/src/image/matrix/Fixtures.h"

namespace quarnel::display {
namespace {

using test::isNear;
using test::matrixOf;
using testing::ElementsAre;
using Vertex = Point<double>;

struct PlainLabel : Label {
    using Label::Label;
    bool draw(const Size&) override { return true; }
};

TEST(Label, LiesWhereItsOriginsAndItsLineSay) {
    const Size size(101, 20);
    // On a display of 800 by 600, centring gives (800 - 101) / 2 = 349.5, rounded to 350, while a
    // given 10.9 is cut to 10. Positions beyond the display end at its edge: 150 becomes 800 and
    // -3 becomes 0.
    const struct {
        PlainLabel label;
        int x, yFromBottom, yFromTop;
    } cases[] = {
        {{"", size, Label::LOCAL_TOP_LEFT, 1, 1}, 0, 580, 20},
        {{"", size, Label::LOCAL_CENTER, 1, 1}, 350, 290, 310},
        {{"", size, Label::LOCAL_BOTTOM_RIGHT, 1, 3}, 699, 40, 560},
        {{"", 150, -3, size, Label::LOCAL_BOTTOM_LEFT, Label::DISPLAY_BOTTOM_LEFT, 1, 1},
         800,
         0,
         600},
        {{"", Vertex(10.9, 100), size, Label::LOCAL_TOP_LEFT, Label::DISPLAY_BOTTOM_LEFT, 2, 2},
         10,
         60,
         540},
        {{"", Vertex(10, 30), size, Label::LOCAL_TOP_LEFT, Label::DISPLAY_TOP_LEFT, 2, 2},
         10,
         530,
         70},
    };
    for (const auto& [label, x, yFromBottom, yFromTop] : cases) {
        const Size display(800, 600);
        EXPECT_EQ(label.getGeometry(display, Label::DISPLAY_BOTTOM_LEFT),
                  Rectangle(x, yFromBottom, size));
        EXPECT_EQ(label.getGeometry(display, Label::DISPLAY_TOP_LEFT),
                  Rectangle(x, yFromTop, size));
    }
}

struct PlainPolygon : TexturedPolygon {
    using TexturedPolygon::_textureCoordinates;

    bool draw(const Size&) override { return true; }
    bool setTexture(Image&) override { return false; }
    // Takes the place of setTexture: stores the sizes and the origin, then rebuilds the vertices
    // only while the default ones are in use.
    void show(Image::OriginEnum origin) {
        _textureSize = Size(1024, 512);
        _imageSize = Size(640, 480);
        _imageOrigin = origin;
        if (_defaultVerticesInUse) setDefaultVertices();
    }
};

TEST(TexturedPolygon, FollowsTheImageUntilVerticesAreMapped) {
    PlainPolygon polygon;
    polygon.useDefaultVertices();
    // One vertex without a texture coordinate is refused. The refusal must leave the default
    // vertices in use, or show would not fill them in below.
    EXPECT_FALSE(polygon.mapVertices({{1, 2}}, {}));
    EXPECT_TRUE(polygon.getVertices().empty());

    polygon.show(Image::TOP_LEFT);
    EXPECT_THAT(polygon.getVertices(),
                ElementsAre(Vertex(0, 0), Vertex(0, -480), Vertex(640, -480), Vertex(640, 0)));
    ASSERT_TRUE(polygon.mapVertices({{1, 2}}, {{0, 1}}));
    polygon.show(Image::BOTTOM_LEFT);
    EXPECT_THAT(polygon.getVertices(), ElementsAre(Vertex(1, 2)));
    polygon.useDefaultVertices();
    // The image covers only part of its texture, hence 640 / 1024 = 0.625 and 480 / 512 = 0.9375.
    EXPECT_THAT(polygon._textureCoordinates, ElementsAre(Vertex(0, 0), Vertex(0.625, 0),
                                                         Vertex(0.625, 0.9375), Vertex(0, 0.9375)));
}

struct PlainTransformation : Transformation {
    using Transformation::_matrix;
    using Transformation::Transformation;
    bool apply() override { return true; }
};

TEST(Transformation, UsesWhicheverFormWasSetLast) {
    PlainTransformation transformation(false);
    // Not of unit length, yet the expected result is a plain quarter turn, so the length must not
    // matter.
    const double axis[] = {0, 0, 5};
    transformation.setRotation(std::numbers::pi / 2, axis);
    transformation.setScale(2, 3, 4);

    const Matrix<double> given = test::randomMatrix(4, 4);
    Matrix<double> matrix;
    ASSERT_TRUE(transformation.setMatrix(given));
    EXPECT_FALSE(transformation.setMatrix(test::randomMatrix(3, 3)));
    // Element 1 is row 1 of column 0: the matrix is stored by columns. The refused 3 by 3 matrix
    // must not have replaced it.
    EXPECT_EQ(transformation._matrix[1], given(1, 0));
    ASSERT_TRUE(transformation.getMatrix(matrix));
    EXPECT_TRUE(isNear(matrix, given));

    // Returns to the separate parts, with the rotation and scale from before setMatrix still in
    // force. A point is rotated, scaled and then moved: (1, 0, 0) becomes (0, 1, 0), (0, 3, 0) and
    // finally (5, 9, 7). The tolerance is for the cosine of pi / 2, which is not exactly 0.
    transformation.setTranslation(5, 6, 7);
    ASSERT_TRUE(transformation.getMatrix(matrix));
    EXPECT_TRUE(
        isNear(matrix, matrixOf({{0, -2, 0, 5}, {3, 0, 0, 6}, {0, 0, 4, 7}, {0, 0, 0, 1}}), 1e-14));
}

}  // namespace
}  // namespace quarnel::display
