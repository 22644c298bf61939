/*
 * Checks the turn that a Levelling finds between two series of attitudes, by making up series
 * whose true turn is known. Records go in through add in order of time, turnAt is then asked for a
 * moment that later records already surround, and what remains against the truth is measured as an
 * angle. The random source has a fixed seed, so that the limits are tested on the same noise in
 * each run.
 */
#include "core/src/vision/georegistration/keyframes/Levelling.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numbers>
#include <random>

#include "libs/numerics/rotations/RotationRepresentations.h"

namespace quarnel::vision {
namespace {

constexpr double kDegree = std::numbers::pi / 180;

/// The RMS error over five minutes of one record a second, each known five seconds ahead. In
/// degrees.
double errorOf(double noiseSigma, const std::function<double(double)>& tilt) {
    std::minstd_rand random(1);
    std::normal_distribution<double> noise(0, noiseSigma);
    Levelling levelling;
    double squares = 0;
    int count = 0;
    for (int second = 0; second < 300; ++second) {
        const tnl_vector_3 turn(tilt(second) + noise(random), noise(random), noise(random));
        levelling.add(second, tnl_matrix_3x3::Identity(), R3x3FromTwistVector(kDegree * turn));
        if (second < 20) continue;
        // At second 20 this is 14.5, midway between two records, while those up to 20 are already
        // in.
        const double time = second - 5.5;
        const tnl_vector_3 found = TwistVectorFromR3x3(levelling.turnAt(time)) / kDegree;
        squares += (found - tnl_vector_3(tilt(time), 0, 0)).squaredNorm();
        ++count;
    }
    return std::sqrt(squares / count);
}

TEST(LevellingTest, AveragesForAsLongAsTheTiltHolds) {
    // Noise of 0.5 on each of three axes has an RMS norm of 0.87, so that an error below 0.2 takes
    // the average of some 19 records.
    EXPECT_LT(errorOf(0.5, [](double) { return 1; }), 0.2);
    // This tilt changes by up to 0.3 degrees a second, so that too long an average would flatten
    // it.
    EXPECT_LT(errorOf(0.1, [](double seconds) { return 3 * std::sin(seconds / 10); }), 0.2);
}

TEST(LevellingTest, PassesOverWhatIsFarOff) {
    // Tilts by 10 degrees at the seconds 10, 30, 50 and so on. The error is taken at half seconds,
    // where the true tilt is 1.
    const auto tilt = [](double seconds) { return std::fmod(seconds, 20) == 10 ? 10.0 : 1.0; };
    EXPECT_LT(errorOf(0.1, tilt), 0.1);
}

/// The degrees by which a tilt of one degree is missed, when the received angles of a camera that
/// follows `pan` are late.
double errorWhenLate(double lag, const std::function<double(double)>& pan) {
    const auto attitudeAt = [&](double seconds) {
        return R3x3FromTwistVector(tnl_vector_3(0, 0, pan(seconds)));
    };
    const tnl_matrix_3x3 tilt = R3x3FromTwistVector(tnl_vector_3(kDegree, 0, 0));
    Levelling levelling;
    for (double seconds = 0; seconds < 40; seconds += 0.25) {
        // The pan turns by up to 1/3 radian a second, so that a lag of 0.7 s, if not found, could
        // cost 13 degrees. A negative lag makes the received angles early.
        levelling.add(seconds, attitudeAt(seconds), attitudeAt(seconds - lag) * tilt);
    }
    return TwistVectorFromR3x3(tilt.transpose() * levelling.turnAt(30)).norm() / kDegree;
}

TEST(LevellingTest, KnowsHowLateTheAnglesAre) {
    const auto pan = [](double seconds) { return std::sin(seconds / 3); };
    EXPECT_LT(errorWhenLate(0.7, pan), 0.2);
    EXPECT_LT(errorWhenLate(-0.3, pan), 0.2);
}

TEST(LevellingTest, LevelsNothingOnceAllIsDiscarded) {
    Levelling levelling;
    levelling.add(7, tnl_matrix_3x3::Identity(), R3x3FromTwistVector(tnl_vector_3(0.1, 0, 0)));
    EXPECT_FALSE(levelling.turnAt(7).isIdentity());
    // The record of 7 goes too, although it lies before 7.2: the time returned is 6.5, and the
    // turn is the identity again.
    EXPECT_EQ(levelling.discardFrom(7.2), 6.5);
    EXPECT_TRUE(levelling.turnAt(7).isIdentity());
}

}  // namespace
}  // namespace quarnel::vision
