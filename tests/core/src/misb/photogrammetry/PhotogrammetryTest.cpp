#include <cmath>

#include "quarnel/misb/photogrammetry/Metadata.h"
#include "tests/core/src/misb/sets/ItemCheck.h"

namespace quarnel::misb::photogrammetry {
namespace {

using test::fromHex;

/// The independent reader names the elements of a pack by their offsets.
template <class Pack>
struct PackCheck : ItemCheck<Pack> {
    PackCheck() {
        this->item(0, &Pack::setTimestamp, &Pack::getTimestamp, 1234567890123456);
        this->item(8, &Pack::setVersion, &Pack::getVersion, 259);
    }

    void verifyFull(unsigned int length) {
        EXPECT_EQ(this->set.getLength(), length);
        EXPECT_EQ(this->set.getMaximumLength(), length);
        this->template verify<klv::FixedLengthPack>();
    }
};

template <class Pack>
klv::FixedLengthPack packOf(const test::Bytes& value) {
    klv::Key key;
    Pack::getKey(key.data());
    klv::FixedLengthPack pack;
    pack.set(key, value);
    return pack;
}

template <class Carrier = klv::FixedLengthPack, class Item>
test::Bytes wireOf(const Item& item) {
    Carrier carrier;
    EXPECT_TRUE(item.encode(carrier));
    return codecs::toBytes(carrier.getBytes());
}

TEST(EveryElement, AffineCorrection) {
    using Pack = AffineCorrection;
    PackCheck<Pack> check;
    check.item(10, &Pack::setDifferentialScaleCorrection, &Pack::getDifferentialScaleCorrection,
               -4.75e-0);
    check.item(14, &Pack::setSkewnessCorrection, &Pack::getSkewnessCorrection, 3.98e-3);
    check.item(18, &Pack::setSigmaDifferentialScaleCorrection,
               &Pack::getSigmaDifferentialScaleCorrection, -6.21e-0);
    check.item(22, &Pack::setSigmaSkewnessCorrection, &Pack::getSigmaSkewnessCorrection, -8.64e-4);
    check.item(26, &Pack::setRhoDifferentialScaleSkewnessCorrections,
               &Pack::getRhoDifferentialScaleSkewnessCorrections, 0.83591);
    check.verifyFull(28);
}

TEST(EveryElement, Boresight) {
    using Pack = Boresight;
    PackCheck<Pack> check;
    check.item(10, &Pack::setOffsetDeltaX, &Pack::getOffsetDeltaX, 180.27);
    check.item(12, &Pack::setOffsetDeltaY, &Pack::getOffsetDeltaY, 159.1);
    check.item(14, &Pack::setOffsetDeltaZ, &Pack::getOffsetDeltaZ, -166.84);
    check.item(16, &Pack::setDeltaAngle1, &Pack::getDeltaAngle1, 0.01834);
    check.item(20, &Pack::setDeltaAngle2, &Pack::getDeltaAngle2, -0.11166);
    check.item(24, &Pack::setDeltaAngle3, &Pack::getDeltaAngle3, -0.16367);
    check.item(28, &Pack::setSigmaOffsetDeltaX, &Pack::getSigmaOffsetDeltaX, 69.019);
    check.item(30, &Pack::setSigmaOffsetDeltaY, &Pack::getSigmaOffsetDeltaY, 139.36);
    check.item(32, &Pack::setSigmaOffsetDeltaZ, &Pack::getSigmaOffsetDeltaZ, 602.86);
    check.item(34, &Pack::setSigmaDeltaAngle1, &Pack::getSigmaDeltaAngle1, 1.6578);
    check.item(36, &Pack::setSigmaDeltaAngle2, &Pack::getSigmaDeltaAngle2, 1.6133);
    check.item(38, &Pack::setSigmaDeltaAngle3, &Pack::getSigmaDeltaAngle3, 1.6009);
    check.item(40, &Pack::setRhoOffsetDeltaXDeltaY, &Pack::getRhoOffsetDeltaXDeltaY, -0.61313);
    check.item(42, &Pack::setRhoOffsetDeltaXDeltaZ, &Pack::getRhoOffsetDeltaXDeltaZ, -0.3803);
    check.item(44, &Pack::setRhoOffsetDeltaXDeltaAngle1, &Pack::getRhoOffsetDeltaXDeltaAngle1,
               0.25395);
    check.item(46, &Pack::setRhoOffsetDeltaXDeltaAngle2, &Pack::getRhoOffsetDeltaXDeltaAngle2,
               0.46379);
    check.item(48, &Pack::setRhoOffsetDeltaXDeltaAngle3, &Pack::getRhoOffsetDeltaXDeltaAngle3,
               0.7093);
    check.item(50, &Pack::setRhoOffsetDeltaYDeltaZ, &Pack::getRhoOffsetDeltaYDeltaZ, 0.7601);
    check.item(52, &Pack::setRhoOffsetDeltaYDeltaAngle1, &Pack::getRhoOffsetDeltaYDeltaAngle1,
               -0.82656);
    check.item(54, &Pack::setRhoOffsetDeltaYDeltaAngle2, &Pack::getRhoOffsetDeltaYDeltaAngle2,
               0.2117);
    check.item(56, &Pack::setRhoOffsetDeltaYDeltaAngle3, &Pack::getRhoOffsetDeltaYDeltaAngle3,
               0.3434);
    check.item(58, &Pack::setRhoOffsetDeltaZDeltaAngle1, &Pack::getRhoOffsetDeltaZDeltaAngle1,
               0.011908);
    check.item(60, &Pack::setRhoOffsetDeltaZDeltaAngle2, &Pack::getRhoOffsetDeltaZDeltaAngle2,
               -0.64442);
    check.item(62, &Pack::setRhoOffsetDeltaZDeltaAngle3, &Pack::getRhoOffsetDeltaZDeltaAngle3,
               -0.052824);
    check.item(64, &Pack::setRhoDeltaAngle1DeltaAngle2, &Pack::getRhoDeltaAngle1DeltaAngle2,
               -0.82131);
    check.item(66, &Pack::setRhoDeltaAngle1DeltaAngle3, &Pack::getRhoDeltaAngle1DeltaAngle3,
               0.86918);
    check.item(68, &Pack::setRhoDeltaAngle2DeltaAngle3, &Pack::getRhoDeltaAngle2DeltaAngle3,
               0.73097);
    check.verifyFull(70);
}

TEST(EveryElement, FocalPlane) {
    using Pack = FocalPlane;
    PackCheck<Pack> check;
    check.item(10, &Pack::setLinePrincipalPointOffset, &Pack::getLinePrincipalPointOffset, 2.3819);
    check.item(12, &Pack::setSamplePrincipalPointOffset, &Pack::getSamplePrincipalPointOffset,
               -9.9877);
    check.item(14, &Pack::setSensorFocalLength, &Pack::getSensorFocalLength, 9088.7);
    check.item(18, &Pack::setSigmaLinePrincipalPointOffset, &Pack::getSigmaLinePrincipalPointOffset,
               0.57237);
    check.item(20, &Pack::setSigmaSamplePrincipalPointOffset,
               &Pack::getSigmaSamplePrincipalPointOffset, 0.88232);
    check.item(22, &Pack::setSigmaSensorFocalLength, &Pack::getSigmaSensorFocalLength, 593.63);
    check.item(24, &Pack::setRhoLinePPOSamplePPO, &Pack::getRhoLinePPOSamplePPO, 0.016745);
    check.item(26, &Pack::setRhoLinePPOSensorFocalLength, &Pack::getRhoLinePPOSensorFocalLength,
               -0.17211);
    check.item(28, &Pack::setRhoSamplePPOSensorFocalLength, &Pack::getRhoSamplePPOSensorFocalLength,
               0.19782);
    check.verifyFull(30);
}

TEST(EveryElement, GPSDOP) {
    using Pack = GPSDOP;
    PackCheck<Pack> check;
    check.item(10, &Pack::setGDOP, &Pack::getGDOP, 43.673);
    check.item(12, &Pack::setPDOP, &Pack::getPDOP, 16.971);
    check.item(14, &Pack::setTDOP, &Pack::getTDOP, 31.206);
    check.item(16, &Pack::setHDOP, &Pack::getHDOP, 81.447);
    check.item(18, &Pack::setVDOP, &Pack::getVDOP, 5.2806);
    check.verifyFull(20);
}

template <class Pack>
void checkPosition() {
    PackCheck<Pack> check;
    check.item(10, &Pack::setPositionX, &Pack::getPositionX, -6.3515e+06);
    check.item(14, &Pack::setPositionY, &Pack::getPositionY, 1.7689e+06);
    check.item(18, &Pack::setPositionZ, &Pack::getPositionZ, -3.0739e+06);
    check.item(22, &Pack::setSigmaX, &Pack::getSigmaX, 347.5);
    check.item(24, &Pack::setSigmaY, &Pack::getSigmaY, 306.31);
    check.item(26, &Pack::setSigmaZ, &Pack::getSigmaZ, 222.85);
    check.item(28, &Pack::setRhoXY, &Pack::getRhoXY, 0.99456);
    check.item(30, &Pack::setRhoXZ, &Pack::getRhoXZ, -0.60885);
    check.item(32, &Pack::setRhoYZ, &Pack::getRhoYZ, -0.17441);
    check.verifyFull(34);
}

TEST(EveryElement, Position) {
    checkPosition<PlatformPosition>();
    checkPosition<SensorAbsolutePosition>();
}

template <class Pack>
void checkVelocity() {
    PackCheck<Pack> check;
    check.item(10, &Pack::setVelocityX, &Pack::getVelocityX, -535.19);
    check.item(12, &Pack::setVelocityY, &Pack::getVelocityY, 238.8);
    check.item(14, &Pack::setVelocityZ, &Pack::getVelocityZ, -402.65);
    check.item(16, &Pack::setSigmaXDot, &Pack::getSigmaXDot, 24.908);
    check.item(18, &Pack::setSigmaYDot, &Pack::getSigmaYDot, 52.286);
    check.item(20, &Pack::setSigmaZDot, &Pack::getSigmaZDot, 22.447);
    check.item(22, &Pack::setRhoXDotYDot, &Pack::getRhoXDotYDot, 0.11706);
    check.item(24, &Pack::setRhoXDotZDot, &Pack::getRhoXDotZDot, 0.80863);
    check.item(26, &Pack::setRhoYDotZDot, &Pack::getRhoYDotZDot, -0.79804);
    check.verifyFull(28);
}

TEST(EveryElement, Velocity) {
    checkVelocity<PlatformVelocity>();
    checkVelocity<SensorAbsoluteVelocity>();
}

template <class Pack>
void checkOrientation() {
    PackCheck<Pack> check;
    check.item(10, &Pack::setHeading, &Pack::getHeading, 0.12322);
    check.item(14, &Pack::setPitch, &Pack::getPitch, -0.54226);
    check.item(18, &Pack::setRoll, &Pack::getRoll, 0.53032);
    check.item(22, &Pack::setSigmaHeading, &Pack::getSigmaHeading, 0.12309);
    check.item(24, &Pack::setSigmaPitch, &Pack::getSigmaPitch, 0.047483);
    check.item(26, &Pack::setSigmaRoll, &Pack::getSigmaRoll, 0.066213);
    constexpr bool isPlatform = std::is_same_v<Pack, PlatformOrientation>;
    check.set.setRho(0, 0, 0);
    check.item(isPlatform ? 28 : 32, &Pack::setRhoPitchRoll, &Pack::getRhoPitchRoll, -0.64492);
    check.item(30, &Pack::setRhoHeadingRoll, &Pack::getRhoHeadingRoll, -0.081962);
    check.item(isPlatform ? 32 : 28, &Pack::setRhoHeadingPitch, &Pack::getRhoHeadingPitch,
               -0.91438);
    check.verifyFull(34);
}

TEST(EveryElement, Orientation) {
    checkOrientation<PlatformOrientation>();
    checkOrientation<SensorAbsoluteOrientation>();
}

template <class Pack>
void checkOrientationRate() {
    PackCheck<Pack> check;
    check.item(10, &Pack::setHeadingRate, &Pack::getHeadingRate, 0.39458);
    check.item(12, &Pack::setPitchRate, &Pack::getPitchRate, 0.79186);
    check.item(14, &Pack::setRollRate, &Pack::getRollRate, 0.90948);
    check.item(16, &Pack::setSigmaHeadingRate, &Pack::getSigmaHeadingRate, 0.73488);
    check.item(18, &Pack::setSigmaPitchRate, &Pack::getSigmaPitchRate, 0.95987);
    check.item(20, &Pack::setSigmaRollRate, &Pack::getSigmaRollRate, 0.018188);
    check.item(22, &Pack::setRhoHeadingRatePitchRate, &Pack::getRhoHeadingRatePitchRate, -0.42201);
    check.item(24, &Pack::setRhoHeadingRateRollRate, &Pack::getRhoHeadingRateRollRate, 0.93201);
    check.item(26, &Pack::setRhoPitchRateRollRate, &Pack::getRhoPitchRateRollRate, 0.55048);
    check.verifyFull(28);
}

TEST(EveryElement, OrientationRate) {
    checkOrientationRate<PlatformOrientationRate>();
    checkOrientationRate<SensorAbsoluteOrientationRate>();
}

TEST(EveryElement, RadialDistortion) {
    using Pack = RadialDistortion;
    PackCheck<Pack> check;
    check.item(10, &Pack::setValidRange, &Pack::getValidRange, -1.61e-6);
    check.item(14, &Pack::setConstantParameter, &Pack::getConstantParameter, 2.17e-6);
    check.item(18, &Pack::setFirstParameter, &Pack::getFirstParameter, -7.6e-4);
    check.item(22, &Pack::setSecondParameter, &Pack::getSecondParameter, -5.55e-3);
    check.item(26, &Pack::setThirdParameter, &Pack::getThirdParameter, -3.74e-2);
    check.item(30, &Pack::setSigmaConstantParameter, &Pack::getSigmaConstantParameter, -2.13e-1);
    check.item(34, &Pack::setSigmaFirstParameter, &Pack::getSigmaFirstParameter, -3.04e-0);
    check.item(38, &Pack::setSigmaSecondParameter, &Pack::getSigmaSecondParameter, -2.46e-3);
    check.item(42, &Pack::setSigmaThirdParameter, &Pack::getSigmaThirdParameter, -5.95e-6);
    check.item(46, &Pack::setRhoConstantFirstParameters, &Pack::getRhoConstantFirstParameters,
               0.6087);
    check.item(48, &Pack::setRhoConstantSecondParameters, &Pack::getRhoConstantSecondParameters,
               0.99437);
    check.item(50, &Pack::setRhoConstantThirdParameters, &Pack::getRhoConstantThirdParameters,
               0.14291);
    check.item(52, &Pack::setRhoFirstSecondParameters, &Pack::getRhoFirstSecondParameters,
               -0.12135);
    check.item(54, &Pack::setRhoFirstThirdParameters, &Pack::getRhoFirstThirdParameters, -0.58553);
    check.item(56, &Pack::setRhoSecondThirdParameters, &Pack::getRhoSecondThirdParameters, 0.83306);
    check.verifyFull(58);
}

TEST(EveryElement, SlantRange) {
    using Pack = SlantRange;
    PackCheck<Pack> check;
    check.item(10, &Pack::setSlantRange, &Pack::getSlantRange, -6.95e-0);
    check.item(14, &Pack::setSlantRangeSigma, &Pack::getSlantRangeSigma, 35.926);
    check.item(16, &Pack::setSlantRangePedigree, &Pack::getSlantRangePedigree, 201);
    check.verifyFull(17);
}

TEST(EveryElement, TangentialDecentering) {
    using Pack = TangentialDecentering;
    PackCheck<Pack> check;
    check.item(10, &Pack::setFirstParameter, &Pack::getFirstParameter, -5.96e-5);
    check.item(14, &Pack::setSecondParameter, &Pack::getSecondParameter, 8.47e-4);
    check.item(18, &Pack::setThirdParameter, &Pack::getThirdParameter, -8.26e-3);
    check.item(22, &Pack::setSigmaFirstParameter, &Pack::getSigmaFirstParameter, 1.49e-2);
    check.item(26, &Pack::setSigmaSecondParameter, &Pack::getSigmaSecondParameter, 8.96e-0);
    check.item(30, &Pack::setSigmaThirdParameter, &Pack::getSigmaThirdParameter, 6.03e-2);
    check.item(34, &Pack::setRhoFirstSecondParameters, &Pack::getRhoFirstSecondParameters, 0.54758);
    check.item(36, &Pack::setRhoFirstThirdParameters, &Pack::getRhoFirstThirdParameters, -0.18136);
    check.item(38, &Pack::setRhoSecondThirdParameters, &Pack::getRhoSecondThirdParameters, 0.97531);
    check.verifyFull(40);
}

TEST(EveryElement, ImageSize) {
    using Pack = ImageSize;
    PackCheck<Pack> check;
    check.item(10, &Pack::setImageRows, &Pack::getImageRows, 1080);
    check.item(12, &Pack::setImageColumns, &Pack::getImageColumns, 1920);
    check.item(14, &Pack::setPixelSizeX, &Pack::getPixelSizeX, 0.0052);
    check.item(16, &Pack::setPixelSizeY, &Pack::getPixelSizeY, 0.0934);
    check.verifyFull(18);

    ItemCheck<Pack> deprecated;
    deprecated.set.setDeprecated(true);
    deprecated.item(0, &Pack::setImageRows, &Pack::getImageRows, 480);
    deprecated.item(2, &Pack::setImageColumns, &Pack::getImageColumns, 640);
    deprecated.number(4, deprecated.set.setPixelSize(0.007), 0.007, &Pack::getPixelSize);
    deprecated.verify<klv::FixedLengthPack>();
}

template <class Set>
void checkCorrelations(unsigned int timestampTag, unsigned int lastTag) {
    ItemCheck<Set> check;
    check.item(timestampTag, &Set::setTimestamp, &Set::getTimestamp, 1234567890123456);
    check.item(timestampTag + 1, &Set::setVersion, &Set::getVersion, 259);
    for (unsigned int tag = 0; tag < 300; ++tag) {
        const double value = std::sin(tag);
        const bool isTaken = check.set.setCorrelationCoefficient(value, tag);
        if (tag == 0 || tag > lastTag || tag == timestampTag || tag == timestampTag + 1) {
            EXPECT_FALSE(isTaken) << tag;
            continue;
        }
        check.number(tag, isTaken, value, [tag](const Set& set, double& found) {
            return set.getCorrelationCoefficient(found, tag);
        });
    }
    check.template verify<klv::LocalSet>();
}

TEST(EveryElement, Correlations) {
    checkCorrelations<ExternalParametersCorrelation>(253, 252);
    checkCorrelations<InternalParametersCorrelation>(38, 61);
}

TEST(TruncationPack, GrowsOnlyAtItsEnd) {
    PlatformVelocity pack;
    EXPECT_FALSE(pack.setVersion(1));
    EXPECT_FALSE(pack.setVelocityX(0));
    ASSERT_TRUE(pack.setTimestamp(9));
    ASSERT_TRUE(pack.setVersion(1));
    EXPECT_FALSE(pack.setVelocityY(0));
    EXPECT_FALSE(pack.setVelocityX(NAN));
    EXPECT_FALSE(pack.setVelocity(0, 900.1, 0));
    EXPECT_TRUE(pack.setTimestamp(0x0102030405060708));
    EXPECT_EQ(wireOf(pack), fromHex("0102030405060708 0001 3840"));

    SensorAbsoluteVelocity other;
    EXPECT_FALSE(pack.copy(other));
    EXPECT_FALSE(pack.update(packOf<SensorAbsoluteVelocity>({})));
    EXPECT_TRUE(pack.copy(pack));
    EXPECT_EQ(pack.getLength(), 12u);
}

TEST(TruncationPack, KeepsAnyReceivedLength) {
    PlatformVelocity pack;
    double value = 0;
    ASSERT_TRUE(pack.update(packOf<PlatformVelocity>(fromHex("0000000000000000 0001 C800 38"))));
    EXPECT_TRUE(pack.getVelocityX(value));
    EXPECT_TRUE(std::isinf(value));
    EXPECT_FALSE(pack.getVelocityY(value));
    EXPECT_FALSE(pack.setVelocityY(0));

    const test::Bytes overlong(40, 7);
    ASSERT_TRUE(pack.update(packOf<PlatformVelocity>(overlong)));
    EXPECT_EQ(wireOf(pack), overlong);
}

TEST(TruncationPack, KeepsItsConventions) {
    double value = 0;
    PlatformOrientationRate rate;
    ASSERT_TRUE(rate.update(packOf<PlatformOrientationRate>(test::Bytes(22))));
    EXPECT_TRUE(rate.setRho(-1, 0, 1));
    EXPECT_TRUE(rate.getRhoPitchRateRollRate(value));
    EXPECT_EQ(value, -1);
    EXPECT_TRUE(rate.getRhoHeadingRatePitchRate(value));
    EXPECT_EQ(value, 1);

    PlatformOrientation orientation;
    ASSERT_TRUE(orientation.update(packOf<PlatformOrientation>(test::Bytes(10))));
    EXPECT_TRUE(orientation.setHeading(2));
    EXPECT_TRUE(orientation.getHeading(value));
    EXPECT_EQ(value, 0x1p31 * 9.3132257462e-10);
}

TEST(FocalPlane, RefusesASigmaThatWouldReadAsASpecialValue) {
    FocalPlane plane;
    double value = 0;
    ASSERT_TRUE(plane.update(packOf<FocalPlane>(test::Bytes(22))));
    EXPECT_TRUE(plane.setSigmaSensorFocalLength(767.984375));
    EXPECT_FALSE(plane.setSigmaSensorFocalLength(768));
    EXPECT_TRUE(plane.getSigmaSensorFocalLength(value));
    EXPECT_EQ(value, 767.984375);
}

TEST(ImageSize, ChangesForm) {
    ImageSize current, deprecated(true);
    EXPECT_FALSE(current.setImageRows(480));
    EXPECT_FALSE(deprecated.setTimestamp(1));
    ASSERT_TRUE(deprecated.setImageSize(480, 640));
    EXPECT_FALSE(deprecated.setPixelSizeX(0.01));
    deprecated.setDeprecated(true);
    ASSERT_TRUE(deprecated.copy(current));
    EXPECT_TRUE(current.isDeprecated());
    EXPECT_EQ(wireOf(current), fromHex("01E0 0280"));
    current.setDeprecated(false);
    EXPECT_EQ(current.getLength(), 0u);
    EXPECT_EQ(current.getMaximumLength(), 18u);
}

TEST(Correlations, MergeCoefficientsAndReplaceTheRest) {
    ExternalParametersCorrelation sent, held;
    ASSERT_TRUE(sent.setCorrelationCoefficient(0, 1));
    ASSERT_TRUE(sent.setVersion(3));
    ASSERT_TRUE(held.setCorrelationCoefficient(1, 200));
    ASSERT_TRUE(held.setTimestamp(5));
    EXPECT_FALSE(held.setCorrelationCoefficient(1.5, 200));
    klv::LocalSet set;
    ASSERT_TRUE(sent.encode(set));
    ASSERT_TRUE(held.update(set));
    EXPECT_EQ(wireOf<klv::LocalSet>(held), fromHex("817E 02 0003  01 02 4000  8148 02 8000"));
    EXPECT_FALSE(InternalParametersCorrelation().update(set));
}

TEST(Metadata, RoutesEachKeyToItsItem) {
    const char* const kKeyEnds[] = {"0103", "0105", "0104", "0108", "010A", "010B",
                                    "0110", "0109", "0304", "0206", "0202", "0201",
                                    "0203", "0204", "0205", "0305", "0106", "0107"};
    Metadata metadata, twin;
    unsigned int number = 0;
    const auto check = [&](auto carrier, auto otherForm, const std::string& form, const char* end) {
        const auto type = static_cast<Metadata::TypeEnum>(number);
        const klv::Key key =
            klv::toKey(fromHex("060E2B3402" + form + "01010E0103" + end + "000000").data());
        EXPECT_FALSE(metadata.encode(carrier, type));
        ASSERT_TRUE(carrier.set(key, fromHex("01024000")));
        EXPECT_EQ(metadata.update(carrier), type);
        decltype(carrier) again;
        ASSERT_TRUE(metadata.copy(twin));
        ASSERT_TRUE(twin.encode(again, type));
        EXPECT_EQ(klv::makePacket(again.getKey(), again.getBytes()),
                  klv::makePacket(key, carrier.getBytes()));
        EXPECT_FALSE(metadata.encode(otherForm, type));
    };
    for (const char* end : kKeyEnds) {
        SCOPED_TRACE(++number);
        if (number == Metadata::EXTERNAL_PARAMETERS_CORRELATION) {
            check(klv::LocalSet(), klv::FixedLengthPack(), "0B", end);
        } else if (number == Metadata::INTERNAL_PARAMETERS_CORRELATION) {
            check(klv::LocalSet(), klv::FixedLengthPack(), "03", end);
        } else {
            check(klv::FixedLengthPack(), klv::LocalSet(), "05", end);
        }
    }
    EXPECT_EQ(metadata.update(klv::FixedLengthPack()), Metadata::NONE);

    ImageSize size;
    GPSDOP dilution;
    metadata.clear(Metadata::GPS_DOP);
    metadata.clear(static_cast<Metadata::TypeEnum>(19));
    ASSERT_TRUE(metadata.copy(twin));
    EXPECT_TRUE(twin.getImageSize(size));
    EXPECT_TRUE(size.isDeprecated());
    EXPECT_FALSE(twin.getGPSDOP(dilution));
    EXPECT_TRUE(twin.setGPSDOP(dilution));
    EXPECT_TRUE(twin.getGPSDOP(dilution));
}

}  // namespace
}  // namespace quarnel::misb::photogrammetry
