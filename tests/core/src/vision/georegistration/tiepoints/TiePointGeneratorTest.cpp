/*
 * Registers synthetic photographs of a painted terrain against the same map and measures where the
 * resulting tie points land. The fixture holds two cameras: truth takes the photographs in
 * frame(), and believed supplies the metadata in registerFrame(), so a test sets a pose error by
 * moving the two apart. tiePointError() reads the generator's last registration, hence it belongs
 * after registerFrame(). The last test runs Refinement alone on a small image with a NaN in it.
 */
#include "quarnel/vision/TiePointGenerator.h"

#include <gtest/gtest.h>

#include "core/src/vision/georegistration/tiepoints/Refinement.h"
#include "tests/core/src/gis/geodesy/Scene.h"
#include "tests/support/maps/MappedWorld.h"

namespace quarnel::vision {
namespace {

using enum TiePointGenerator::ResultEnum;
using test::GreyFrame;

struct TiePoints : testing::Test {
    TiePoints() {
        terrain.hill = 50;
        map.picture = test::groundPhotograph(test::greyPhotograph("aero1.jpg"), 1.3);
        map.setMaximumTileLevel(17);
        geodesy.initialize(gis::kGeoidFolder, &terrain);
        truth.roll = 8;
        truth.aimAtOrigin(terrain, 1000);
        believed = truth;
        // One standard deviation here equals the error that the first test puts into each angle
        // and the scale.
        errors.setAzimuthStandardDeviation(1);
        errors.setElevationStandardDeviation(1);
        errors.setRollStandardDeviation(3);
        errors.setScaleFactorStandardDeviation(0.03);
        generator.setCameraErrors(errors);
        EXPECT_TRUE(generator.initialize(&map, &geodesy));
    }

    /// With another sensor's tones, and its noise.
    GreyFrame frame() const {
        return truth.photograph(terrain, [&, noise = 1U](double north, double east) mutable {
            // Unsigned arithmetic wraps, and the top three bits give noise from 0 to 7. The tone
            // curve darkens: before the noise, 128 becomes 76 and 255 becomes 200.
            noise = noise * 1664525 + 1013904223;
            return 200 * std::pow(map.picture(north, east) / 255, 1.4) + (noise >> 29);
        });
    }

    auto registerFrame(const Image& image) {
        return generator.registerImage(image, believed.metadata(terrain));
    }

    void searchCheaply() {
        generator.setRenderSize({256, 256});
        generator.setPowerOfTwoDecimationLevels(1, 2);
        generator.setSampleCount(40);
    }

    /// The worst of 25 tie points from corner to corner, in reference pixels.
    double tiePointError() const {
        // The true camera, given the size and field of view of the generator's reference image,
        // turns ground distances into reference pixels.
        test::WorldCamera reference = truth;
        reference.size = generator.getRenderSize();
        reference.fieldOfView = generator.getReferenceImageHorizontalFoV();
        double worst = 0;
        for (int i = 0; i < 25; ++i) {
            // Integer division spreads the points over a 640 by 360 frame: columns 0, 159, 319,
            // 479, 639 and rows 0, 89, 179, 269, 359.
            const Point<int> pixel(i % 5 * 639 / 4, i / 5 * 359 / 4);
            gis::GeoCoordinate ground;
            // A point that cannot be located makes the error infinite, which the tests also use to
            // see that no match is left.
            if (!generator.getTiePoint(ground, pixel)) return HUGE_VAL;
            const auto actual = truth.groundAt(terrain, {pixel.getX() + 0.5, pixel.getY() + 0.5});
            const tnl_vector_2 found = reference.project(terrain.positionOf(ground));
            worst = std::max(worst, (found - reference.project(actual)).norm());
        }
        return worst;
    }

    test::HillTerrain terrain;
    test::PaintedMap map{terrain};
    gis::Geodesy geodesy;
    test::WorldCamera truth, believed;
    gis::CameraErrors errors;
    TiePointGenerator generator;
};

TEST_F(TiePoints, RegistersAFrameWhosePoseIsOff) {
    const GreyFrame image = frame();
    for (const int sign : {1, -1}) {
        believed = truth;
        believed.azimuth += sign;
        believed.elevation -= 1;
        believed.roll -= 3 * sign;
        believed.fieldOfView *= 1 + 0.03 * sign;
        ASSERT_EQ(registerFrame(image), SUCCESS);
        // sign + 1 names the properties error2 and error0, without a minus sign.
        RecordProperty("error" + std::to_string(sign + 1), std::to_string(tiePointError()));
        EXPECT_LT(tiePointError(), 3);
        EXPECT_LT(generator.getCorrelationPeakRatio(), 0.2);
    }
}

TEST_F(TiePoints, RefinementMakesUpForASparseSearch) {
    believed.roll += 2;
    believed.fieldOfView *= 1.02;
    generator.setSampleCount(12);
    const GreyFrame image = frame();
    ASSERT_EQ(registerFrame(image), SUCCESS);
    const double refined = tiePointError();
    // The same frame and the same 12 samples again, so the refinement is what differs.
    generator.runGradientDescent(false);
    ASSERT_EQ(registerFrame(image), SUCCESS);
    EXPECT_LT(refined, 1.5);
    EXPECT_GT(tiePointError(), 2 * refined);
}

TEST_F(TiePoints, RefusesUnrelatedImagery) {
    const GreyFrame black({640, 360}, [](int, int) { return 0; });
    const GreyFrame town("aero3.jpg"), house("building.jpg");
    for (const Image* image : {&town, &house, &black}) {
        EXPECT_EQ(registerFrame(*image), NO_MATCH);
        EXPECT_EQ(tiePointError(), HUGE_VAL);
    }
    // A refused frame still leaves a transform to read. The peak of 0 and the ratio of 1 are those
    // of the black image, the last one tried.
    Homography transform;
    EXPECT_TRUE(generator.getTransformHomography(transform));
    EXPECT_EQ(generator.getCorrelationPeak(), 0);
    EXPECT_EQ(generator.getCorrelationPeakRatio(), 1);

    // With no samples there is no match to judge, so neither the threshold of 1 nor NaN, with
    // which ordered comparisons are false, may let the frame through.
    generator.setSampleCount(0);
    for (const double threshold : {1.0, std::nan("")}) {
        generator.setRatioThreshold(threshold);
        EXPECT_EQ(registerFrame(town), NO_MATCH);
    }
}

TEST_F(TiePoints, AppliesBiasesAndTakesAnyLayoutOfFrameAndReference) {
    searchCheaply();
    // Follows searchCheaply(), which would set the size back to 256.
    generator.setRenderSize({302, 230});
    // Each bias below cancels the offset put into believed: -40 + 40, 20 - 20 and -70 + 70.
    believed.azimuth -= 40;
    believed.elevation += 20;
    believed.roll -= 70;
    errors.setAzimuthBias(40);
    errors.setElevationBias(-20);
    errors.setRollBias(70);
    generator.setCameraErrors(errors);
    Image colour, bottomUp, overlay;
    ASSERT_TRUE(frame().convert(colour, Image::BGR24));
    ASSERT_TRUE(colour.moveOrigin(bottomUp, Image::BOTTOM_LEFT));
    ASSERT_EQ(generator.registerImage(overlay, bottomUp, believed.metadata(terrain)), SUCCESS);
    EXPECT_LT(tiePointError(), 3);

    // The frame's squares are darker than the reference's, as its tones are.
    ASSERT_EQ(overlay.getSize(), Size(302, 230));
    for (unsigned int x = 64; x < 240; x += 7) {
        unsigned char shown = 0, reference = 0;
        overlay.getGrey(x, 110, shown);
        generator.getReferenceImage().getGrey(x, 110, reference);
        // Squares of 32 pixels alternate. Bit 5 of 110 is set, so x = 71, where it is clear, shows
        // the reference, and x = 99, where it is set, shows the darker frame.
        EXPECT_TRUE((x ^ 110) & 32 ? shown == reference : shown < reference && shown > 0) << x;
    }
}

TEST_F(TiePoints, FindsAnUpsideDownFrameWhenAskedTo) {
    searchCheaply();
    believed.roll += 180;
    const GreyFrame image = frame();
    EXPECT_EQ(registerFrame(image), NO_MATCH);
    generator.tryFlippingTacticalImage(true);
    for (const int coarse : {2, 1}) {
        generator.setPowerOfTwoDecimationLevels(1, coarse);
        ASSERT_EQ(registerFrame(image), SUCCESS);
        EXPECT_LT(tiePointError(), 3);
    }
}

TEST_F(TiePoints, ScansTheNeighbouringViews) {
    searchCheaply();
    // The two poses lie on either side of straight down, -90. An error of 14 degrees is far beyond
    // the standard deviation of 1, so the plain search fails and the scan has to reach it.
    for (const double elevation : {-70, -110}) {
        SCOPED_TRACE(elevation);
        truth.elevation = elevation;
        truth.aimAtOrigin(terrain, 1000);
        believed = truth;
        believed.elevation += 14;
        const GreyFrame image = frame();

        generator.setScan(TiePointGenerator::SCAN_NONE);
        ASSERT_EQ(registerFrame(image), NO_MATCH);
        generator.setScan(TiePointGenerator::SCAN_VERTICAL);
        ASSERT_EQ(registerFrame(image), SUCCESS);
        EXPECT_LT(tiePointError(), 3);

        // Without a match, the best view is the one that stays.
        const double ratio = generator.getCorrelationPeakRatio(),
                     peak = generator.getCorrelationPeak();
        Matrix<float> matched, kept;
        generator.getReferenceImage().toMatrix(matched);
        // No ratio falls below 0, so the same search now ends without a match.
        generator.setRatioThreshold(0);
        EXPECT_EQ(registerFrame(image), NO_MATCH);
        generator.getReferenceImage().toMatrix(kept);
        EXPECT_EQ(generator.getCorrelationPeakRatio(), ratio);
        EXPECT_EQ(generator.getCorrelationPeak(), peak);
        EXPECT_TRUE(std::equal(kept.getRowAddress(99), kept.getRowAddress(99) + 256,
                               matched.getRowAddress(99)));
        // The loop's next pose needs a threshold that it can pass.
        generator.setRatioThreshold(0.45);
    }
}

TEST_F(TiePoints, ReportsWhatItLacks) {
    const GreyFrame image = frame();
    TiePointGenerator other;
    gis::Geodesy withoutGeoid;
    EXPECT_FALSE(other.initialize(&map, &withoutGeoid));
    EXPECT_EQ(other.getCorrelationPeak(), -1);
    EXPECT_EQ(other.registerImage(image, believed.metadata(terrain)), NOT_READY);
    ASSERT_TRUE(other.initialize(&map, &geodesy));
    EXPECT_EQ(other.registerImage(image, believed.metadata(terrain)), NOT_READY) << "no errors";

    searchCheaply();
    ASSERT_EQ(registerFrame(image), SUCCESS);
    EXPECT_EQ(generator.registerImage(image, gis::CameraMetadata()), NOT_READY);
    EXPECT_EQ(tiePointError(), HUGE_VAL) << "the match of the frame before";
    EXPECT_EQ(registerFrame(Image()), FAILURE);
    EXPECT_EQ(registerFrame(GreyFrame({1, 1}, [](int, int) { return 9; })), NO_MATCH);

    errors.setAzimuthStandardDeviation(10);
    generator.setCameraErrors(errors);
    map.picture = nullptr;
    believed.azimuth += 90;
    EXPECT_EQ(registerFrame(image), MAP_ERROR);
    EXPECT_DOUBLE_EQ(generator.getReferenceImageHorizontalFoV(), 30);
    geodesy.setDigitalElevationModel(nullptr);
    EXPECT_EQ(registerFrame(image), FAILURE);
    // The elevation model is still missing, yet a view above the horizon reports FOOTPRINT_ERROR
    // and not FAILURE, so the footprint's error takes precedence.
    believed.elevation = 20;
    EXPECT_EQ(registerFrame(image), FOOTPRINT_ERROR);
}

TEST(TiePointRefinement, EndsWhenResidualsAreNotFinite) {
    tic_float_image reference, frame;
    test::greyPhotograph("aero1.jpg").view(0, 0, 64, 64).to_float(reference);
    frame = reference.clone();
    // One NaN in the frame, a clone so that the reference stays finite, spoils the residuals. The
    // refinement must then keep the translation it was given instead of spreading NaN into it.
    frame(30, 30) = std::nanf("");
    const tnl_matrix_3x3 intrinsic{{100, 0, 32}, {0, 100, 32}, {0, 0, 1}};
    tiepoints::PhaseCorrelator correlator;
    tiepoints::RegistrationState state{.translation = {0.5, 0}};
    tiepoints::Refinement(reference, frame, {intrinsic, intrinsic.inverse()}, correlator)
        .refine(state, {0.9, 1.1});
    EXPECT_EQ(state.translation, tnl_vector_2(0.5, 0));
}

}  // namespace
}  // namespace quarnel::vision
