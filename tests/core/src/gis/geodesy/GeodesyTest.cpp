/*
 * Checks the geodesy code against GeographicLib, the GEOTRANS geoid reader and known values. Most
 * tests convert both results to Earth-centred coordinates and require the gap in metres to stay
 * below a millimetre, so that different spellings of one place compare equal. A shared list of
 * places supplies poles, the antimeridian and repeatable random points. The log stream and the
 * process environment are global, so a test that redirects one has to put it back before it ends.
 * Other tests feed damaged grid references and geoid files, and look for a refusal or simply for a
 * normal return.
 */
#include "quarnel/gis/Geodesy.h"

#include <egm2008_aoi_grid_package.h>
#include <gmock/gmock.h>

#include <GeographicLib/Geodesic.hpp>
#include <GeographicLib/LocalCartesian.hpp>
#include <GeographicLib/UTMUPS.hpp>
#include <fstream>
#include <numbers>
#include <random>
#include <sstream>

#include "quarnel/base/Logger.h"
#include "quarnel/gis/GISUtilities.h"
#include "tests/core/src/gis/geodesy/Scene.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel::gis {
namespace {

using enum Geodesy::VerticalDatumEnum;
using testing::HasSubstr;
using Vector = Point<double>;

constexpr double kMillimetre = 1e-3;
constexpr char kGeoidFile[] = "/Und_min2.5x2.5_egm2008_WGS84_TideFree_reformatted";

// Collects what the logger writes while the object lives. The destructor takes the pointer back,
// since the logger would otherwise hold the address of a dead stream.
struct LogText : std::ostringstream {
    LogText() { Logger::setStream(this); }
    ~LogText() override { Logger::setStream(nullptr); }
};

// Works with any GeographicLib frame whose Forward() takes latitude, longitude and height, here
// the geocentric and the local Cartesian one.
template <class Frame>
Vector forward(const Frame& frame, const GeoCoordinate& point) {
    double x = 0, y = 0, z = 0;
    frame.Forward(point.getLatitude(), point.getLongitude(), point.getAltitude(), x, y, z);
    return {x, y, z};
}

Vector ecefOf(const GeoCoordinate& point) {
    return forward(GeographicLib::Geocentric::WGS84(), point);
}
double gap(const Vector& a, const Vector& b) {
    return (a - b).getLength();
}
// Comparing in space makes longitudes 180 and -180 the same place, and likewise all longitudes at
// a pole. A difference in altitude counts too.
double gap(const GeoCoordinate& a, const GeoCoordinate& b) {
    return gap(ecefOf(a), ecefOf(b));
}

// Applies an affine matrix: the first three columns rotate and the fourth is the translation, so
// each result is a row's dot product with the point plus m(i, 3).
Vector transformed(const Matrix<double>& m, const Vector& p) {
    const auto row = [&](unsigned int i) {
        return Vector(m(i, 0), m(i, 1), m(i, 2)).dot(p) + m(i, 3);
    };
    return {row(0), row(1), row(2)};
}

// The hand-picked places cover both poles, both signs of the antimeridian and the origin. At 61
// north, 5 east the regular UTM zone would be 31, but the standard widens zone 32 to include it.
std::vector<GeoCoordinate> places() {
    std::vector<GeoCoordinate> all{{90, 0, 10}, {-90, 30, 0}, {0, 180, 0},          {0, -180, -400},
                                   {0, 0, 0},   {0, 90, 0},   {89.9999, 5, 20'000}, {61, 5, 0}};
    // A fixed seed repeats the same points in each run. Their altitudes lie between -400 and
    // 18,400 metres.
    std::mt19937 random(4);
    std::uniform_real_distribution<double> unit(-1, 1);
    while (all.size() < 300) {
        all.push_back({90 * unit(random), 180 * unit(random), 9000 + 9400 * unit(random)});
    }
    return all;
}

TEST(Coordinates, KeepTheValidPartsOfTheirInput) {
    // Each part is judged on its own: latitude 91 is refused, while longitude 190 wraps to 190 -
    // 360 = -170.
    GeoCoordinate point(91, 190);
    EXPECT_FALSE(point.isLatitudeSet());
    EXPECT_EQ(point.getLongitude(), -170);
    EXPECT_TRUE(point.set(-90, -540));
    Vector xyz(0, 0, 7);
    // No altitude has been set, so get() fails when called with true. With false it writes
    // longitude to x and latitude to y and leaves z at 7.
    EXPECT_FALSE(point.get(xyz, true));
    EXPECT_TRUE(point.get(xyz, false));
    EXPECT_EQ(xyz, Vector(180, -90, 7));

    UTMCoordinate utm;
    EXPECT_FALSE(utm.set(33, 'n', 500'000, NAN));
    EXPECT_TRUE(utm.isZoneSet());
    EXPECT_TRUE(utm.isEastingSet());
    EXPECT_FALSE(utm.isHemisphereSet());
    EXPECT_FALSE(utm.isNorthingSet());
}

TEST(Coordinates, ParseMgrs) {
    // Precision is the number of digits per axis, or -1 without a usable square and digits. Four
    // digits count tens of metres, so 1234 becomes an easting of 12,340. A refused text still
    // keeps the parts read before the error: "18SUJ123" has an odd digit count but yields its zone
    // and square.
    const struct {
        const char* text;
        bool valid;
        const char *zone, *square;
        int precision;
        unsigned int easting, northing;
    } cases[] = {
        {"18SUJ2337006519", true, "18S", "UJ", 5, 23'370, 6519},
        {"4QFJ12345678", true, "4Q", "FJ", 4, 12'340, 56'780},
        {"  18suj  ", true, "18s", "uj", 0, 0, 0},
        {"Z", true, "Z", "", -1, 0, 0},
        {"18SU", false, "18S", "", -1, 0, 0},
        {"18SUJ123", false, "18S", "UJ", -1, 0, 0},
        {"ZAB123456789012", false, "Z", "AB", -1, 0, 0},
        {"123A", false, "", "", -1, 0, 0},
        {"12", false, "", "", -1, 0, 0},
        {"   ", false, "", "", -1, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        // Starting from a filled coordinate shows whether set() leaves old parts behind when it
        // refuses a text.
        MGRSCoordinate mgrs("1CDM11");
        EXPECT_EQ(mgrs.set(c.text), c.valid);
        EXPECT_EQ(mgrs.getGridZone(), c.zone);
        EXPECT_EQ(mgrs.getSquareId(), c.square);
        EXPECT_EQ(mgrs.getPrecision(), c.precision);
        EXPECT_EQ(std::pair(mgrs.getEasting(), mgrs.getNorthing()),
                  std::pair(c.easting, c.northing));
    }
}

TEST(Geodesy, CartesianFramesAgreeWithGeographicLib) {
    for (const GeoCoordinate& origin : places()) {
        SCOPED_TRACE(origin.getLatitude());
        // The factor 0.99 moves the point off the pole, where directions are degenerate, and the
        // added 0.3 degrees carries it over the antimeridian for origins at 180.
        const GeoCoordinate point(origin.getLatitude() * 0.99, origin.getLongitude() + 0.3, 250);
        const Vector ecef = ecefOf(point);
        const Vector enu =
            forward(GeographicLib::LocalCartesian(origin.getLatitude(), origin.getLongitude(),
                                                  origin.getAltitude()),
                    point);
        // NED is ENU with the first two axes swapped and the third negated.
        const Vector ned(enu.getY(), enu.getX(), -enu.getZ());

        Matrix<double> fromEnu, toNed;
        ASSERT_TRUE(Geodesy::getTransformEllipsoidENUtoECEF(fromEnu, origin));
        ASSERT_TRUE(Geodesy::getTransformECEFtoEllipsoidNED(toNed, origin));
        // All errors go into one list so that a failure prints them together. A NaN fails as well,
        // because it is not less than the limit.
        const std::vector errors{
            gap(Geodesy::convertEllipsoidGeodeticToECEF(origin), ecefOf(origin)),
            gap(Geodesy::convertECEFtoEllipsoidGeodetic(ecefOf(origin)), origin),
            gap(Geodesy::convertEllipsoidGeodeticToENU(origin, point), enu),
            gap(Geodesy::convertNEDtoEllipsoidGeodetic(origin, ned), point),
            gap(Geodesy::convertECEFtoEllipsoidNED(origin, ecef), ned),
            gap(Geodesy::convertEllipsoidNEDtoECEF(origin, ned), ecef),
            gap(transformed(fromEnu, enu), ecef),
            gap(transformed(toNed, ecef), ned),
            gap(GISUtilities::convertECEFtoLLA(ecefOf(origin)), origin),
            gap(GISUtilities::convertLLAtoENU(origin, point), enu),
            gap(GISUtilities::convertENUtoLLA(origin, enu), point),
        };
        ASSERT_THAT(errors, testing::Each(testing::Lt(kMillimetre)));
    }
    // The Earth's centre has no defined latitude, so the result must stay unset.
    EXPECT_FALSE(GISUtilities::convertECEFtoLLA({0, 0, 0}).isLatitudeSet());
}

TEST(Geodesy, GridsAgreeWithGeographicLib) {
    for (GeoCoordinate point : places()) {
        // GeographicLib changes from UTM to the polar grid at high latitudes, and zones 60 and 1
        // meet at longitude 180, so neither place has one plain UTM answer to compare.
        if (std::abs(point.getLatitude()) > 80 || std::abs(point.getLongitude()) == 180) continue;
        SCOPED_TRACE(testing::Message() << point.getLatitude() << ' ' << point.getLongitude());
        // Grid coordinates carry no height, so an altitude left here would show up as an error in
        // the gap.
        point.setAltitude(0);
        int zone = 0;
        bool north = false;
        double easting = 0, northing = 0;
        GeographicLib::UTMUPS::Forward(point.getLatitude(), point.getLongitude(), zone, north,
                                       easting, northing);
        const UTMCoordinate utm = Geodesy::convertGeodeticToUTM(point);
        ASSERT_EQ(utm.getZone(), zone);
        ASSERT_EQ(utm.getHemisphere(), north ? 'N' : 'S');
        ASSERT_LT(std::hypot(utm.getEasting() - easting, utm.getNorthing() - northing),
                  kMillimetre);
        ASSERT_LT(gap(Geodesy::convertUTMtoGeodetic(utm), point), kMillimetre);
        // MGRS cuts both axes down to whole metres. The loss is below 1 metre on each axis and
        // below 1.42 metres along the diagonal.
        ASSERT_LT(gap(Geodesy::convertMGRStoGeodetic(Geodesy::convertUTMtoMGRS(utm)), point), 1.5);
    }
    const MGRSCoordinate monument = Geodesy::convertGeodeticToMGRS({38.8895, -77.0353});
    EXPECT_EQ(monument.get(), "18SUJ2347806483");
    // In zone 18 the column letter U starts at 300 km, so the digits 23478 give an easting of
    // 323,478.
    EXPECT_EQ(Geodesy::convertMGRStoUTM(monument).getEasting(), 323'478);
}

TEST(Geodesy, FailuresAreLoggedAndGiveNothing) {
    // Must be alive before the first failing call, since the messages are read from it below.
    const LogText log;
    EXPECT_FALSE(Geodesy::convertUTMtoGeodetic({}).isLatitudeSet());
    EXPECT_FALSE(Geodesy::convertGeodeticToUTM({89, 0}).isZoneSet());
    EXPECT_FALSE(Geodesy::convertGeodeticToMGRS({0, NAN}).isZoneSet());
    EXPECT_FALSE(Geodesy::convertMGRStoGeodetic(std::string(500, '1')).isLatitudeSet());
    EXPECT_THAT(log.str(),
                HasSubstr("GeotransWrapper::convertMGRStoGeodetic() - Failed to convert MGRS"));
    Matrix<double> transform;
    EXPECT_FALSE(Geodesy::getTransformEllipsoidENUtoECEF(transform, {0, INFINITY, 0}));
    // A refused transform leaves the matrix as it was, without rows.
    EXPECT_EQ(transform.getNumberOfRows(), 0U);

    // Nothing is expected of the results here; the calls only have to return for each text. The
    // rounds alternate between a UTM reference and a polar one, which has no zone number.
    test::Mutator mutator(3);
    for (int round = 0; round < 3000; ++round) {
        std::string text = round % 2 ? "18SUJ2347806483" : "ZGC12345678";
        for (int i = 0; i < 2; ++i) {
            text[mutator.below(text.size())] = "0169AIMXZaz "[mutator.below(12)];
        }
        const test::Bytes valid(text.begin(), text.end());
        // Two characters have been replaced already. Each third round also passes through the
        // mutator, which works on bytes.
        const test::Bytes damaged = round % 3 ? valid : mutator.mutate(valid);
        const MGRSCoordinate mgrs(std::string(damaged.begin(), damaged.end()));
        Geodesy::convertMGRStoGeodetic(mgrs);
        Geodesy::convertMGRStoUTM(mgrs);
    }
}

// Under the address sanitizer this also shows that a refusal leaks nothing.
TEST(Geodesy, RefusesOnlyTheSquaresThatAreFarFromTheirBand) {
    // Tries each band with each row letter, whether or not that square touches the band. Columns M
    // in zone 32 and V in zone 33 both start at 400 km, and row letters are shifted between even
    // and odd zones, so one zone of each parity is used.
    for (const std::string zone : {"32", "33"}) {
        for (const char band : std::string("CDEFGHJKLMNPQRSTUVWX")) {
            for (const char row : std::string("ABCDEFGHJKLMNPQRSTUV")) {
                for (const char* digits : {"", "0099", "9999999999"}) {
                    const char column = zone == "32" ? 'M' : 'V';
                    Geodesy::convertMGRStoGeodetic(zone + band + column + row + digits);
                }
            }
        }
    }
    // The counterpart: references made from real points must be accepted over the whole UTM range.
    // The longitudes are the edges and central meridians of zones 31 and 32.
    for (double latitude = -79.9; latitude < 84; latitude += 0.2) {
        for (const double longitude : {0.01, 3.0, 9.0, 11.99}) {
            const MGRSCoordinate mgrs = Geodesy::convertGeodeticToMGRS({latitude, longitude});
            ASSERT_NEAR(Geodesy::convertMGRStoGeodetic(mgrs).getLatitude(), latitude, 1e-4);
        }
    }
}

TEST(Geodesy, MeasuresLengthsAndArcs) {
    const auto surface = [](double latitude1, double latitude2, double longitude2) {
        double metres = 0;
        GeographicLib::Geodesic::WGS84().Inverse(latitude1, 0, latitude2, longitude2, metres);
        return metres;
    };
    EXPECT_NEAR(Geodesy::getMeridianArcLength(52), surface(0, 52, 0), 0.002);
    // The geodesic spans a hundredth of a degree centred on 52, so multiplying by 100 gives the
    // length of a degree there.
    EXPECT_NEAR(Geodesy::getLatitudeDegreeLength(52), surface(51.995, 52.005, 0) * 100, 0.05);
    EXPECT_NEAR(Geodesy::getLongitudeDegreeLength(52), surface(52, 52, 0.01) * 100, 0.01);
    // The distance is the straight line through the Earth, here twice the equatorial radius, and
    // not the way along the surface.
    EXPECT_NEAR(Geodesy::getEllipsoidDistance({0, 0}, {0, 180}), 2 * 6'378'137, kMillimetre);

    std::vector<GeoCoordinate> points(1);
    Geodesy::getEllipsoidArcPoints(points, {12, 34}, {12, 34}, 3);
    Geodesy::getEllipsoidArcPoints(points, {0, 170}, {0, -150}, 3);
    ASSERT_EQ(points.size(), 4U);
    // The arc covers 40 degrees from 170 across the antimeridian to -150, and -170 is its middle.
    // The long way round would miss it.
    EXPECT_LT(gap(points[2], {0, -170}), kMillimetre);
    EXPECT_LT(gap(Geodesy::getEllipsoidArcPoint({10, 20}, {50, -60}, 1), {50, -60}), kMillimetre);
    // Equal ends give the arc no length or direction, yet the point must come back. It lies on the
    // ellipsoid: the ends' altitude of 5 metres would break the limit.
    EXPECT_LT(gap(Geodesy::getEllipsoidArcPoint({12, 34, 5}, {12, 34, 5}, 0.5), {12, 34}),
              kMillimetre);
}

TEST(Geodesy, KnowsTheGeoidInBothGridModes) {
    for (const auto usage : {Geodesy::AOI_GRID, Geodesy::FULL_GRID}) {
        Geodesy original;
        // In these tests initialize() returns 3 with a geoid alone, 7 with an elevation model as
        // well, and 1 when the geoid can't be loaded.
        ASSERT_EQ(original.initialize(kGeoidFolder, nullptr, usage), 3);
        EXPECT_EQ(std::getenv("MSPCCS_DATA"), nullptr);
        EXPECT_NEAR(original.getEllipsoidHeight({0, 0}, GEOID), 17.225, kMillimetre);
        // The copy must go on working after the original has been reset.
        const Geodesy geodesy(original);
        original.reset();
        EXPECT_NEAR(geodesy.getEllipsoidHeight({0, 0}, GEOID), 17.225, kMillimetre);
        EXPECT_NEAR(geodesy.getEllipsoidHeight({45, 7}, GEOID), 54.201, kMillimetre);
        EXPECT_NEAR(geodesy.getEllipsoidHeight({5, 78}, GEOID), -104.557, kMillimetre);
        for (const double latitude : {-90.0, 0.0, 90.0}) {
            double height = 0;
            EXPECT_TRUE(geodesy.getEllipsoidHeightFromGeoidHeight(height, latitude, 180, 0));
            EXPECT_NEAR(geodesy.getEllipsoidHeight({latitude, -180}, GEOID), height, kMillimetre);
            // Approaches longitude 0 from the west, where neighbouring grid columns come from
            // opposite ends of the 0 to 360 range.
            EXPECT_NEAR(geodesy.getEllipsoidHeight({latitude, -1e-9}, GEOID),
                        geodesy.getEllipsoidHeight({latitude, 0}, GEOID), kMillimetre);
        }
    }
}

TEST(Geodesy, InterpolatesTheGeoidAsGeotransDoes) {
    ::setenv("MSPCCS_DATA", kGeoidFolder, 1);
    // The reader finds its folder through the variable set above. Braces are needed, as
    // parentheses would declare a function.
    MSP::Egm2008AoiGrid peer{std::string(kGeoidFile)};
    ::unsetenv("MSPCCS_DATA");

    // Setting a variable, even for a moment, would move this list, which is not the library's own.
    char* noVariables[] = {nullptr};
    char** const variables = std::exchange(environ, noVariables);
    Geodesy geodesy;
    EXPECT_EQ(geodesy.initialize(kGeoidFolder, nullptr), 3);
    // Restores the environment and checks in one step that the list was never replaced. The plus
    // turns the array into a pointer for the comparison. No ASSERT may stand between the two
    // exchanges, because leaving early would skip the restore.
    EXPECT_EQ(std::exchange(environ, variables), +noVariables);

    std::mt19937 random(3);
    std::uniform_real_distribution<double> unit(-1, 1);
    std::vector<std::pair<double, double>> places{{89.99, 10}, {-89.99, -0.01}, {0, 179.99}};
    for (int i = 0; i < 200; ++i) places.emplace_back(90 * unit(random), 180 * unit(random));
    // Steps of about a hundredth of a degree put several points into each 2.5-minute cell (0.042
    // degrees), which tests the interpolation between the nodes.
    for (int i = 0; i < 300; ++i) places.emplace_back(27 + 0.011 * i, 85 + 0.013 * i);
    for (const auto& [latitude, longitude] : places) {
        constexpr double kDegree = std::numbers::pi / 180;
        double expected = 0;
        // The peer takes radians and returns 0 on success.
        ASSERT_EQ(peer.geoidHeight(6, latitude * kDegree, longitude * kDegree, expected), 0);
        ASSERT_NEAR(geodesy.getEllipsoidHeight({latitude, longitude}, GEOID), expected, 1e-8)
            << latitude << ' ' << longitude;
    }
}

TEST(Geodesy, ConvertsBetweenDatums) {
    Hills hills;
    Geodesy geodesy;
    ASSERT_EQ(geodesy.initialize(kGeoidFolder, &hills), 7);
    const GeoCoordinate point(45, 7, 100), other(45.01, 7.02, 30);
    const double terrain = Hills::at(45, 7);
    // The geoid lies 54.201 metres above the ellipsoid here and the terrain is measured from the
    // geoid, so 100 metres above ground is 100 + 54.201 + terrain. The next line goes back: 100 -
    // 54.201 = 45.799, less the terrain.
    EXPECT_NEAR(geodesy.getHeight(point, AGL, ELLIPSOID), 154.201 + terrain, kMillimetre);
    EXPECT_NEAR(geodesy.getHeight(point, ELLIPSOID, AGL), 45.799 - terrain, kMillimetre);
    EXPECT_EQ(Geodesy(geodesy).getAGLFromGeoidHeight(45, 7, 100), 100 - terrain);
    // Down is positive in NED, so -900 climbs from 100 to 1000 metres above the geoid.
    EXPECT_NEAR(geodesy.getAGLFromNED(point, {0, 0, -900}, GEOID), 1000 - terrain, kMillimetre);
    EXPECT_LT(gap(geodesy.convertGeodeticToECEF(point, AGL), ecefOf({45, 7, 154.201 + terrain})),
              kMillimetre);
    // The ground differs between the two places, so each altitude needs the terrain at its own
    // position.
    const Vector ned = geodesy.convertGeodeticToNED(point, other, AGL);
    EXPECT_LT(gap(geodesy.convertNEDtoGeodetic(point, ned, AGL), other), kMillimetre);
    EXPECT_NEAR(geodesy.getDistance(point, other, AGL), ned.getLength(), kMillimetre);

    GeoCoordinate nowhere(0, NAN, 5);
    EXPECT_FALSE(geodesy.convertHeight(nowhere, GEOID, ELLIPSOID));
    // A failed conversion must not touch the altitude.
    EXPECT_EQ(nowhere.getAltitude(), 5);
}

TEST(Geodesy, RefusesMissingAndDamagedGeoidFiles) {
    const LogText log;
    const test::TemporaryDirectory folder;
    Geodesy geodesy;
    ASSERT_EQ(geodesy.initialize(kGeoidFolder, nullptr), 3);
    // A folder that doesn't exist leaves the result at 3 here, whereas an existing folder without
    // the grid gives 1, even after an earlier success.
    EXPECT_EQ(geodesy.initialize(folder / "absent", nullptr), 3);
    EXPECT_EQ(geodesy.initialize(folder.path(), nullptr), 1);
    EXPECT_THAT(log.str(), HasSubstr("Geotrans Geoid 2008 file doesn't exist: "));

    // The first 4096 bytes are far less than the whole grid, so each file written below is cut
    // short as well as damaged and has to be refused.
    test::Bytes start(4096);
    std::ifstream(std::string(kGeoidFolder) + kGeoidFile)
        .read(reinterpret_cast<char*>(start.data()), 4096);
    test::Mutator mutator(5);
    for (int round = 0; round < 100; ++round) {
        test::writeFile(folder.path() + kGeoidFile, mutator.mutate(start));
        ASSERT_EQ(geodesy.initialize(folder.path(), nullptr, Geodesy::FULL_GRID), 1);
    }
}

}  // namespace
}  // namespace quarnel::gis
