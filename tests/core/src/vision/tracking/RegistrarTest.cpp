/*
 * Registers pictures whose relative motion is known, and lists of made-up blobs whose matches are
 * known. The result takes the current picture back to the reference, so it has to undo the motion
 * that produced the current one. registerImages compares two given pictures. registerImage works
 * against a stored reference, which must be set first and moves on with each success, along with a
 * prediction of the next displacement. registerFeatures skips the images and trims both lists in
 * place to the matches it kept, which several tests read afterwards.
 */
#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "quarnel/vision/ImageRegistrar.h"
#include "tests/support/frames/Frames.h"

namespace quarnel::vision {
namespace {

using test::cornerError;
using test::GreyFrame;
using Features = std::list<Feature>;
using R = ImageRegistrar;

// The descriptor is a single number, so the distance of two blobs is simply the difference of
// their numbers and a test can set it exactly.
Feature blobAt(const Point<double>& position, double descriptor) {
    Feature blob;
    blob.setPosition(position);
    blob.setValue(1);
    blob.setDescriptor({descriptor});
    return blob;
}

struct Registrar : testing::Test {
    Registrar() { registrar.initialize(); }

    /// Blobs that match in order, with `toReference` between them.
    void scatter(int count, const Homography& toReference) {
        // Seeded anew on each call, so every scatter of a test uses the same positions.
        std::mt19937 random(7);
        reference.clear();
        current.clear();
        for (int i = 0; i < count; ++i) {
            // The braces matter: they fix the order of the two draws, x before y, which an
            // argument list in parentheses would leave open.
            const Point<double> position{random() % 6400 / 10.0, random() % 4800 / 10.0};
            current.push_back(blobAt(position, i));
            // A true pair differs by 0.001 and a wrong one by almost 1 or more, so the matches are
            // unambiguous.
            reference.push_back(blobAt(toReference * position, i + 0.001));
        }
    }

    /// How far the result is from undoing `motion`.
    double errorAgainst(const Homography& motion) const {
        return cornerError(result * motion, {}, photo.bounds());
    }

    const GreyFrame photo{"aero1.jpg"};
    R registrar;
    Homography result;
    Features reference, current;
};

TEST_F(Registrar, RegistersATurnedAndMovedPhotograph) {
    const Homography motion = test::motionOf(photo, 5, 1, 16, -12);
    const GreyFrame moved(photo, motion);
    for (const auto type : {R::SIMILARITY, R::AFFINE, R::PROJECTIVE}) {
        ASSERT_TRUE(registrar.registerImages(result, photo, moved, type));
        EXPECT_LT(errorAgainst(motion), 1.5) << type;
    }
}

TEST_F(Registrar, RegistersAnyTurnAndZoomWithinItsLimits) {
    registrar.setUseFeatureOrientation(true);
    const auto registers = [&](double degrees, double zoom) {
        const Homography turn = test::motionOf(photo, degrees, zoom, 0, 0);
        const GreyFrame turned(photo, turn);
        const bool isDone = registrar.registerImages(result, photo, turned, R::SIMILARITY);
        // A refusal passes here, but a success has to be right. The callers decide whether a
        // refusal was expected.
        EXPECT_TRUE(!isDone || errorAgainst(turn) < 2) << degrees;
        return isDone;
    };
    EXPECT_TRUE(registers(35, 1));
    // The result has to enlarge by 1 / 0.75 = 1.33, which is allowed; the 0.6 below would need
    // 1.67.
    EXPECT_TRUE(registers(-30, 0.75));
    EXPECT_FALSE(registers(5, 0.6)) << "which is to be enlarged by more than half";
    EXPECT_FALSE(registers(90, 1));
    registrar.setConstraints(4, 0.5, 300);
    // A radius of 0 lifts the limit on how far a match may lie, since these turns carry points
    // near the edge across much of the picture.
    registrar.setSearchRadius(0);
    for (const double degrees : {90, 140, 180, 260}) EXPECT_TRUE(registers(degrees, 1));
}

TEST_F(Registrar, IsRightAllOverThePictureOrRefuses) {
    const GreyFrame street("leuvenB.jpg");
    Rectangle shared = street.bounds();
    // Corners of the full picture leave the frame when it is turned, so the error is measured at
    // the corners of a smaller rectangle.
    shared.shrink(street.getHeight() / 8);
    registrar.setUseFeatureOrientation(true);
    int registered = 0;
    for (const double degrees : {-30, -26, -22, -18, 18, 22, 26, 30}) {
        const Homography turn = test::motionOf(street, degrees, 0.9, 0, 0);
        const GreyFrame turned(street, turn);
        for (const auto type : {R::AFFINE, R::PROJECTIVE}) {
            if (!registrar.registerImages(result, street, turned, type)) continue;
            ++registered;
            EXPECT_LT(cornerError(result * turn, {}, shared), 15) << degrees << ' ' << type;
        }
    }
    // Refusals are skipped above, so without this line a registrar that always refuses would pass.
    // At least 13 of the 16 attempts must succeed.
    EXPECT_GT(registered, 12);
}

TEST_F(Registrar, FitsMoreMatchesThanItSearches) {
    const GreyFrame street("leuvenB.jpg");
    Rectangle shared = street.bounds();
    shared.shrink(street.getHeight() / 8);
    registrar.setUseFeatureOrientation(true);
    for (const double degrees : {-22, -9, 0, 9}) {
        const Homography turn = test::motionOf(street, degrees, 0.9, 0, 0);
        // Unlike the test before, this one accepts no refusal and allows 2 pixels instead of 15.
        ASSERT_TRUE(
            registrar.registerImages(result, street, GreyFrame(street, turn), R::PROJECTIVE));
        EXPECT_LT(cornerError(result * turn, {}, shared), 2) << degrees;
    }
}

TEST_F(Registrar, RefusesPhotographsThatHaveNothingInCommon) {
    const char* const names[] = {"aero1.jpg", "home.jpg", "building.jpg", "fruits.jpg",
                                 "graf1.png"};
    for (const char* first : names) {
        for (const char* second : names) {
            Homography toFirst;
            Image a, b;
            // Both are cut to the same size, so that a refusal comes from what they show and not
            // from their dimensions.
            GreyFrame(first).clip(a, 0, 0, Size(500, 380));
            GreyFrame(second).clip(b, 0, 0, Size(500, 380));
            // Comparing the pointers is enough, because both loops walk the same array.
            EXPECT_EQ(registrar.registerImages(toFirst, a, b, R::SIMILARITY), first == second)
                << first << ' ' << second;
        }
    }
}

TEST_F(Registrar, CarriesTheReferenceAndTheDisplacementForward) {
    Mask mask;
    mask.setSize(photo.getSize());
    double error = 99;
    Point<double> displacement;
    const auto follow = [&](double x) {
        return registrar.registerImage(result, error, displacement,
                                       GreyFrame(photo, test::motionOf(photo, 0, 1, x, 0)),
                                       photo.bounds(), mask, R::SIMILARITY) &&
               error < 1;
    };
    // No reference has been set yet.
    EXPECT_FALSE(follow(0));
    ASSERT_TRUE(registrar.setReference(GreyFrame(photo, test::motionOf(photo, 0, 1, -200, 0))));
    ASSERT_TRUE(follow(-29.5)) << "within twice the radius of 120";
    // The displacement is measured from the reference: -29.5 - (-200) = 170.5. The success also
    // makes this frame the new reference.
    EXPECT_NEAR(displacement.getX(), 170.5, 1);

    Image colour;
    ASSERT_TRUE(photo.convert(colour, Image::RGB24));
    // This failure and the two after it must change neither the reference nor the prediction, on
    // which the last step depends.
    EXPECT_FALSE(registrar.registerImage(result, colour, R::SIMILARITY));
    EXPECT_FALSE(registrar.registerImages(result, photo, colour, R::SIMILARITY));
    EXPECT_FALSE(registrar.registerImage(result, GreyFrame({99, 99}, std::plus()), R::SIMILARITY));
    registrar.abort();  // Nothing is running.
    EXPECT_TRUE(follow(240)) << "within reach only of the prediction, which failures keep";
    // From the frame at -29.5 to the one at 240 it is 269.5, more than twice the radius of 120.
    // The prediction of 170.5 leaves 99 to search. Had a failure cleared it, this step would be
    // out of reach.
    EXPECT_NEAR(displacement.getX(), 269.5, 1);
}

TEST_F(Registrar, TriesAWiderSearchAfterAPoorFit) {
    const Homography motion = test::motionOf(photo, 0, 1, 64, 0);
    // The left of the picture is torn into bands, which move less and each its own way.
    const GreyFrame moved(photo.getSize(), [&](int x, int y) {
        constexpr int kShifts[] = {1, 41, -21, 21, -41, 31};
        // Each band is 80 rows high and the picture 480, so y / 80 runs from 0 to 5. The max keeps
        // columns near the left edge from reading before the row.
        const int from = std::max(x - (x < 200 ? kShifts[y / 80] : 64), 0);
        return photo.getBaseAddress()[y * photo.getStride() + from];
    });
    registrar.setSearchRadius(50);
    EXPECT_FALSE(registrar.registerImages(result, photo, moved, R::SIMILARITY))
        << "only the bands are within reach, and they disagree";
    ASSERT_TRUE(registrar.setReference(photo));
    // The true shift of 64 is beyond the radius of 50 but within twice that. registerImage tries
    // the wider search, while registerImages above does not.
    ASSERT_TRUE(registrar.registerImage(result, moved, R::SIMILARITY));
    EXPECT_LT(errorAgainst(motion), 1.5);
}

TEST_F(Registrar, MasksChooseWhichMotionIsFound) {
    const GreyFrame moved(photo, test::motionOf(photo, 0, 1, 0, 12));
    const GreyFrame torn(photo.getSize(), [&](int x, int y) {
        return (x < 320 ? photo : moved).getBaseAddress()[y * photo.getStride() + x];
    });
    for (const int hidden : {0, 320}) {
        Mask mask;
        mask.setSize(photo.getSize());
        // The left half stands still and the right half moves by 12, so hiding one half must yield
        // the motion of the other.
        mask.clear({hidden, 0, {320, 480}});
        double error = 99;
        Point<double> shift;
        ASSERT_TRUE(registrar.registerImages(result, error, shift, photo, photo.bounds(), mask,
                                             torn, photo.bounds(), mask, R::SIMILARITY));
        EXPECT_NEAR(shift.getY(), hidden == 0 ? 12 : 0, 1);
    }
}

TEST_F(Registrar, KeepsTheBestMatchesThatLieApart) {
    reference = {blobAt({0, 0}, 0.3), blobAt({19, 0}, 10.1), blobAt({39, 0}, 20.4),
                 blobAt({90, 0}, 30.2)};
    current = {blobAt({0, 0}, 0), blobAt({19, 0}, 10), blobAt({39, 0}, 20), blobAt({90, 0}, 30)};
    ASSERT_TRUE(registrar.registerFeatures(result, reference, current, R::SIMILARITY));
    // The differences are 0.3, 0.1, 0.4 and 0.2, so the blobs at 19 and 90 come first. The one at
    // 0 is 19 pixels from a better match and is dropped; the one at 39 is 20 away and stays. The
    // lists end up sorted from best to worst.
    EXPECT_TRUE(std::ranges::equal(current, std::vector{19.0, 90.0, 39.0}, {}, &Feature::getU));
}

TEST_F(Registrar, DefaultConstraintsFollowTheRegion) {
    registrar.setSearchRadius(0);
    for (const unsigned int width : {380, 420}) {
        const Rectangle region(0, 0, {width, 200});
        // This call is made for its side effect: the region sets the default constraints for the
        // features that follow. They allow a shift below half the width, so 200 fails at 380 / 2 =
        // 190 and passes at 420 / 2 = 210.
        ASSERT_TRUE(registrar.registerImages(result, photo, region, photo, region, R::SIMILARITY));
        scatter(12, test::motionOf(photo, 0, 1, 200, 0));
        EXPECT_EQ(registrar.registerFeatures(result, reference, current, R::AFFINE),
                  width / 2 > 200);
    }
}

TEST_F(Registrar, FitsEachModelExactlyDespiteAnOutlier) {
    Homography truth = test::motionOf(photo, 3, 1.05, 5, -8);
    for (const auto type : {R::SIMILARITY, R::AFFINE, R::PROJECTIVE}) {
        // The truth grows with the model: a shear is added for the affine case and a perspective
        // term for the last, so a simpler model could not reach the tolerance of 1e-6.
        if (type == R::AFFINE) truth(0, 1) += 0.04;
        if (type == R::PROJECTIVE) truth(2, 0) = 5e-5;
        scatter(40, truth);
        current.front().setU(current.front().getU() + 30);
        // Equal descriptors make the displaced pair the best match of all, so it is sure to be
        // among those the fit has to cope with.
        current.front().setDescriptor(reference.front().getDescriptor());
        double error = 99;
        Point<double> shift;
        ASSERT_TRUE(registrar.registerFeatures(result, error, shift, reference, current, type));
        EXPECT_LT(cornerError(result, truth, photo.bounds()), 1e-6);
        EXPECT_LT(error, 1e-6);
        // The sign turns because `truth` leads from current to reference, while the shift is that
        // of the current picture. For the first two models truth(2, 0) is 0 and the divisor 1.
        EXPECT_NEAR(shift.getX(), -truth(0, 2) / (200 * truth(2, 0) + 1), 1e-6);
        ASSERT_EQ(reference.size(), 25U);
        EXPECT_TRUE(std::ranges::equal(reference, current, [](const Feature& a, const Feature& b) {
            return a.getDescriptorDistance(b) < 0.1;
        }));
    }
}

TEST_F(Registrar, MatchesOnlyWhatIsNearAlikeAndUnambiguous) {
    const auto matches = [&](const Features& candidates) {
        reference = {blobAt({0, 0}, 0)};
        current = candidates;
        // One pair cannot determine a similarity, so the call fails even when the blobs match. The
        // trimmed list tells whether they did.
        EXPECT_FALSE(registrar.registerFeatures(result, reference, current, R::SIMILARITY));
        return current.size() == 1;
    };
    Feature opposite = blobAt({1, 1}, 0), otherKind = opposite;
    opposite.setContrastSign(1);
    otherKind.setDescriptor({0, 0});
    // The best candidate must differ by at most 0.65 of what the next one does: 65 against 100
    // passes, 65.1 is ambiguous. The order of the candidates does not matter.
    EXPECT_TRUE(matches({blobAt({1, 1}, 100), blobAt({2, 2}, 65)}));
    EXPECT_FALSE(matches({blobAt({2, 2}, 65.1), blobAt({1, 1}, 100)}));
    // The first has the other contrast sign, the second a descriptor of another length; neither
    // may be matched although they lie close by.
    EXPECT_FALSE(matches({opposite, otherKind}));
    EXPECT_FALSE(matches({blobAt({101, 0}, 1)}));
    registrar.setSearchRadius(0);
    EXPECT_TRUE(matches({blobAt({101, 0}, 1)}));
}

TEST_F(Registrar, KeepsToItsConstraints) {
    const auto fits = [&](R::TransformTypeEnum type) {
        scatter(12, test::motionOf(photo, 6, 1, 0, 0));
        return registrar.registerFeatures(result, reference, current, type);
    };
    EXPECT_FALSE(fits(R::TransformTypeEnum(5)));
    registrar.setConstraints(0.05, 0.5, 360);
    // These three limits bind the similarity alone, so the same blobs still pass as an affine fit.
    // The pair of homographies set next binds that one and, being equal, leaves it no room.
    EXPECT_FALSE(fits(R::SIMILARITY));
    EXPECT_TRUE(fits(R::AFFINE));
    registrar.setConstraints(Homography(), Homography());
    EXPECT_FALSE(fits(R::AFFINE));
    // Brings back the default constraints, so the fit refused above succeeds again.
    registrar.initialize();
    EXPECT_TRUE(fits(R::SIMILARITY));
    registrar.setNumberOfMatchingFeatures(0);
    EXPECT_FALSE(fits(R::SIMILARITY));
}

TEST_F(Registrar, AnAbortEndsTheFitAndLastsUntilInitialize) {
    ASSERT_TRUE(registrar.setReference(photo));
    scatter(200, {});
    // Many matches keep the fit busy long enough for an abort to arrive while it runs.
    registrar.setNumberOfMatchingFeatures(200);
    {
        // Aborts over and over, because one that comes before the fit has started would have no
        // effect. At the end of the block the jthread requests the stop and joins, so no late
        // abort can hit the calls after initialize.
        const std::jthread aborter([&](const std::stop_token& stop) {
            for (; !stop.stop_requested(); std::this_thread::yield()) registrar.abort();
        });
        EXPECT_FALSE(registrar.registerFeatures(result, reference, current, R::PROJECTIVE));
    }
    // The abort still holds here, although its thread has ended and a reference is set.
    EXPECT_FALSE(registrar.registerImage(result, photo, R::SIMILARITY));
    ASSERT_TRUE(registrar.initialize());
    ASSERT_TRUE(registrar.setReference(photo));
    EXPECT_TRUE(registrar.registerImage(result, photo, R::SIMILARITY));
}

}  // namespace
}  // namespace quarnel::vision
