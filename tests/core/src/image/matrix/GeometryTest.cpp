/*
 * Checks the homography, the conversions between rotation matrices and angles, and the image
 * feature against values worked out by hand, SciPy's rotations and bytes packed by Python.
 * Matrices come from the shared fixtures, and isNear compares them with what the numpy helper
 * brings back. Two helpers turn a feature into bytes and back, so that the last test can compare
 * whole byte strings and then feed in damaged ones.
 */
#include <gmock/gmock.h>

#include "quarnel/base/Buffer.h"
#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/base/ConversionUtilities.h"
#include "quarnel/image/Feature.h"
#include "quarnel/image/Homography.h"
#include "tests/core/src/image/matrix/Fixtures.h"
#include "tests/support/Mutator.h"

namespace quarnel::test {
namespace {

using testing::ElementsAre;
using vision::Feature;
using vision::Homography;

Homography homographyOf(const Doubles& values) {
    Homography transform;
    transform.setValues(values);
    return transform;
}

TEST(Homography, MapsPointsAndRectangles) {
    // For (1, 2) the product is (2.3, 2, 2), and division by the third value gives (1.15, 1). At
    // (1, -2) that value is 0.5 * -2 + 1 = 0, so the point stays undivided, as does a point that
    // brings its own third coordinate. Integer results are truncated: -3.7 becomes -3.
    const Homography h = homographyOf(matrixOf({{2, 0, 0.3}, {0, 1, 0}, {0, 0.5, 1}}));
    EXPECT_EQ(h * Point<double>(1, 2), Point<double>(1.15, 1));
    EXPECT_EQ(h * Point<double>(1, -2), Point<double>(2.3, -2)) << "on the horizon";
    EXPECT_EQ(h * Point<double>(1, 2, 1), Point<double>(2.3, 2, 2));
    EXPECT_EQ(h * Point<int>(-2, 0), Point<int>(-3, 0));

    const Rectangle rectangle(0, 0, Size(10, 2));
    // The seven old entries must be replaced. The order is lower left, lower right, upper right,
    // upper left.
    std::list<Point<int>> corners(7);
    h.transform(corners, rectangle);
    EXPECT_THAT(corners, ElementsAre(Point(0, 1), Point(10, 1), Point(20, 0), Point(0, 0)));
    Rectangle bounds;
    h.transform(bounds, rectangle);
    EXPECT_EQ(bounds, Rectangle(0, 0, Size(20, 1)));
}

TEST(Homography, ComposesInvertsAndNormalizes) {
    Homography shift;
    shift.setTranslation(3, 4);
    Homography h = homographyOf(matrixOf({{2, 0}, {0, -2}}));
    // The argument acts first: (0, 0) moves to (3, 4) and is then scaled to (6, -8).
    h.compose(shift);
    EXPECT_EQ(h * Point<double>(0, 0), Point<double>(6, -8));
    ASSERT_TRUE(h.invert());
    EXPECT_EQ(h * Point<double>(6, -8), Point<double>(0, 0));
    // The inverse has the determinant 0.5 * -0.5 = -0.25, and with this negative value the norm is
    // refused.
    EXPECT_FALSE(h.normalize(Homography::NORM_DETERMINANT));
    ASSERT_TRUE(h.normalize(Homography::NORM_FROBENIUS));
    EXPECT_DOUBLE_EQ(h.getFrobeniusNorm(), 1);

    // Two rows suffice, and the third becomes (0, 0, 1). A failed inversion must leave the matrix
    // as it was.
    const double singular[2][3] = {{1, 2, 3}, {2, 4, 6}};
    ASSERT_TRUE(shift.setValues(singular, 2));
    EXPECT_FALSE(shift.invert());
    EXPECT_TRUE(isNear(shift, matrixOf({{1, 2, 3}, {2, 4, 6}, {0, 0, 1}})));
}

TEST(Rotations, EqualSciPyAndComeBack) {
    using Convert = ConversionUtilities;
    const std::string rotation = "scipy.spatial.transform.Rotation";
    Doubles matrix;
    ASSERT_TRUE(Convert::getRotationMatrixFromTwistVector(matrix, {0.3, -1, 2}));
    EXPECT_TRUE(
        isNear(matrix, numpy(rotation + ".from_rotvec([0.3, -1, 2]).as_matrix()", {}), 1e-14));
    Convert::convertHeadingPitchRollToRotationMatrix(matrix, -10, 20, 130, Convert::DEGREES);
    EXPECT_TRUE(isNear(matrix,
                       numpy(rotation + ".from_euler('ZYX', [-10, 20, 130], True).as_matrix()", {}),
                       1e-14));

    // At a pitch of 90 only heading minus roll counts, so -10 - 130 = -140 comes back as heading
    // 220 with roll 0. At -90 it is their sum, 120.
    const double cases[][4] = {{20, 350, 20, 130}, {90, 220, 90, 0}, {-90, 120, -90, 0}};
    for (const auto& [given, heading, pitch, roll] : cases) {
        Convert::convertHeadingPitchRollToRotationMatrix(matrix, -10, given, 130, Convert::DEGREES);
        double h = 0, p = 0, r = 0;
        ASSERT_TRUE(
            Convert::convertRotationMatrixToHeadingPitchRoll(h, p, r, matrix, Convert::DEGREES));
        EXPECT_TRUE(isNear(matrixOf({{h, p, r}}), matrixOf({{heading, pitch, roll}}), 1e-9));
    }
}

TEST(Feature, CouplesSizeAndScaleAndMeasuresDistances) {
    Feature a(1, 2, Size(15, 9), 7);
    Feature b(4, 6, Size(), 8);
    EXPECT_EQ(a.getScale(), 3);
    // The size follows as five times the scale: 9.95 becomes 10.
    a.setScale(1.99);
    EXPECT_EQ(a.getSize(), Size(10, 10));
    EXPECT_EQ(a.getPositionDistance(b), 5);
    a.setDescriptor({3, -4});
    // Without a descriptor on one side the distance is -1, which no real distance can be.
    EXPECT_EQ(a.getDescriptorDistance(b), -1);
    b.setDescriptor({0, 0});
    EXPECT_EQ(a.getDescriptorDistance(b), 5);
    EXPECT_EQ(a.getDescriptorDifference(b), 3.5);
}

Bytes serialized(const Feature& feature) {
    Buffer buffer;
    BufferSerializer serializer(&buffer);
    EXPECT_TRUE(feature.serialize(serializer));
    Bytes bytes(buffer.getLength());
    buffer.read(bytes.data(), bytes.size());
    return bytes;
}

bool deserialize(Feature& feature, const Bytes& bytes) {
    Buffer buffer;
    buffer.write(bytes.data(), bytes.size());
    BufferDeserializer deserializer(&buffer);
    return feature.deserialize(deserializer);
}

TEST(Feature, HasAFixedSerialFormThatSurvivesDamage) {
    // Big-endian without padding, 89 bytes in all. The count 2 stands ahead of the two descriptor
    // values.
    const std::string packed =
        run({python(), "-c",
             "import struct, sys; sys.stdout.buffer.write(struct.pack('>3d4I?3diI2d', "
             "1, 2, 3, 4, 5, 6, 7, False, 8, 9, 10, -1, 2, 11, 12))"});
    const Bytes bytes(packed.begin(), packed.end());
    Feature f;
    ASSERT_TRUE(deserialize(f, bytes));
    EXPECT_THAT((std::vector<double>{f.getU(), f.getV(), f.getResidue(), 1.0 * f.getWidth(),
                                     1.0 * f.getHeight(), 1.0 * f.getID(), 1.0 * f.getType(),
                                     f.getScale(), f.getOrientation(), f.getValue()}),
                ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 9, 10));
    EXPECT_EQ(serialized(f), bytes);

    Mutator mutator(3);
    for (int round = 0; round < 500; ++round) {
        const Bytes damaged = mutator.mutate(bytes);
        Feature feature;
        deserialize(feature, damaged);
        // A damaged count must not make the feature reserve more than the input could fill; the
        // factor of two leaves room for the growth of a vector.
        EXPECT_LE(feature.getDescriptor().capacity() * sizeof(double), 2 * damaged.size());
    }
}

}  // namespace
}  // namespace quarnel::test
