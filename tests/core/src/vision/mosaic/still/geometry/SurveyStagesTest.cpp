// The stages up to georegistration, on rendered views whose cameras, lens and gains are known.

#include <gmock/gmock.h>

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <filesystem>
#include <random>

#include "core/src/vision/mosaic/still/geometry/GainBalancer.h"
#include "core/src/vision/mosaic/still/geometry/GeoregisterStage.h"
#include "core/src/vision/mosaic/still/geometry/LooseCameras.h"
#include "core/src/vision/mosaic/still/geometry/OptimizeStage.h"
#include "core/src/vision/mosaic/still/geometry/OrthorectifyStage.h"
#include "core/src/vision/mosaic/still/input/ImageInput.h"
#include "core/src/vision/mosaic/still/job/LocalFrame.h"
#include "core/src/vision/mosaic/still/matching/FeatureStage.h"
#include "core/src/vision/mosaic/still/matching/MatchStage.h"
#include "libs/multiview/camera_matrix.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "tests/core/src/gis/geodesy/Scene.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/survey/Survey.h"
#include "tests/support/survey/TestStageContext.h"

namespace quarnel::vision::sim {
namespace {

using testing::HasSubstr;
using testing::Not;

// The coefficient that the shared views are rendered with, and so the value that the adjustment
// should find again.
constexpr double kRadial = -0.05;
#ifdef __SANITIZE_ADDRESS__  // an adjustment takes thirty times as long, so fewer must do
constexpr std::size_t kTiePointStep = 3;
#else
// With a step of 1 thinTiePoints keeps all points.
constexpr std::size_t kTiePointStep = 1;
#endif

// Created on first use and kept until the process ends, so that the rendered views and the cache
// outlast single tests.
const test::TemporaryDirectory& sharedFolder() {
    static const test::TemporaryDirectory folder;
    return folder;
}

// Rendering happens once per process, and all tests read the same views. Tests that need other
// metadata change their own results.images, not this.
const test::Survey& survey() {
    static const test::Survey survey = test::renderSurvey(
        sharedFolder() / "views", {.radialCoefficient = kRadial, .gainRange = 1.25});
    return survey;
}

// Every test starts with fresh settings and results, but the cache folder is shared, so a stage
// may be served by what an earlier test stored. Tests that must see a stage really run give
// settings.version a value of their own or change the input.
class SurveyStages : public testing::Test {
protected:
    void SetUp() override {
        // Without a geodesy there is no geoid; TheCacheTellsGeoidsApart initialises the area again
        // with one.
        area.initialize(nullptr);
        cache.setFolder(sharedFolder() / "cache");
        ASSERT_EQ(readImages(results.images, survey().paths(), cache, nullptr, context), 0);
    }

    // Fills results.acceptedPairs, in the order that the stages need: features, then the choice of
    // pairs, then their matching. A failing ASSERT leaves only this helper, and the calling test
    // goes on with the failure recorded.
    void match() {
        std::vector<ImagePair> pairs;
        ASSERT_EQ(detectFeatures(job), 0);
        ASSERT_EQ(choosePairs(job, pairs), 0);
        ASSERT_EQ(matchSpecifiedPairs(job, pairs), 0);
    }

    // Runs the whole chain anew, starting with the matching. The infos are cleared, so that a test
    // sees what this run said; context.problems keeps growing, and tests that run this repeatedly
    // empty it themselves.
    void georegister() {
        context.infos.clear();
        match();
        // A lone pair keeps all its points, as there is no other pair to hold its two images.
        if (results.acceptedPairs.size() > 1) thinTiePoints();
        ASSERT_EQ(optimizeClusters(job), 0);
        ASSERT_EQ(orthorectifyMosaics(job), 0);
        ASSERT_EQ(georegisterMosaics(job), 0);
    }

    void thinTiePoints() {
        for (MatchedPair& pair : results.acceptedPairs) {
            // The exchange moves the points out and leaves a pair of the same images without
            // points. Both lists are then refilled by the same index, which keeps the points
            // matched.
            const MatchedPair all = std::exchange(pair, {pair.first, pair.second, {}, {}});
            for (std::size_t i = 0; i < all.firstPoints.size(); i += kTiePointStep) {
                pair.firstPoints.push_back(all.firstPoints[i]);
                pair.secondPoints.push_back(all.secondPoints[i]);
            }
        }
    }

    /// Replaces the tie points by those of other ground, which has that height at a place, and goes
    /// on from there.
    void georegisterAbove(const std::function<double(double, double)>& heightAt) {
        // Only the choice of image pairs is kept from the matching; the points are replaced below.
        match();
        for (MatchedPair& pair : results.acceptedPairs) {
            pair.firstPoints.clear();
            pair.secondPoints.clear();
            for (int i = 0; i < 60 * 60; ++i) {
                // A grid of 60 by 60 places, 3 apart, from -90 to 87 in both directions: i = 0
                // gives (-90, -90) and i = 3599 gives (87, 87).
                const double x = 3 * (i % 60 - 30), y = 3 * (i / 60 - 30);
                const tnl_vector_3 place(x, y, heightAt(x, y));
                const auto see = [&](int image) {
                    // The image number is used directly as the view number, which holds only while
                    // copies is 1.
                    return tmv_project(survey().views[image].camera, place);
                };
                const tnl_vector_2 first = see(pair.first), second = see(pair.second);
                const Eigen::AlignedBox2d picture(tnl_vector_2(0, 0), tnl_vector_2(800, 600));
                // A place counts only if both 800 by 600 pictures show it; otherwise the point
                // would be one that no matching could find.
                if (!picture.contains(first) || !picture.contains(second)) continue;
                pair.firstPoints.push_back(first);
                pair.secondPoints.push_back(second);
            }
        }
        for (const auto stage : {optimizeClusters, orthorectifyMosaics, georegisterMosaics}) {
            ASSERT_EQ(stage(job), 0);
        }
    }

    // With no cluster, at() throws, so the test fails instead of reading past the end.
    const Cluster& cluster() const { return results.clusters.at(0); }

    /// The furthest that a view sees a ground point beneath it from where it should, in pixels.
    double measureWorstError() const {
        using test::Survey;
        const LocalFrame truth({Survey::kLatitude, Survey::kLongitude, Survey::kAltitude}, nullptr);
        // Leads from the survey's own frame to ECEF and from there into the frame of the mosaic.
        // The two frames may have different origins, so the cameras can be compared only after
        // this step.
        const tnl_matrix_4x4 fromTruth =
            cluster().geometry.toECEF.inverse() * truth.getTransformToECEF();
        double worst = 0;
        for (std::size_t i = 0; i < cluster().images.size(); ++i) {
            // With two copies, images 4 and 5 both come from view 2.
            const test::SurveyView& view = survey().views[cluster().images[i] / copies];
            // The point lies 10 to the side in x and y, because a point straight beneath a camera
            // stays put in the picture when the camera turns about the vertical, and a wrong
            // heading would go unnoticed.
            const tnl_vector_3 below(view.position.x() + 10, view.position.y() + 10, 0);
            const tnl_vector_2 found =
                tmv_project(cluster().geometry.cameras[i] * fromTruth, below);
            worst = std::max(worst, (found - tmv_project(view.camera, below)).norm());
        }
        // A mosaic that was not georegistered gets an error beyond all limits used here, so a test
        // of the error also tests that georegistration succeeded.
        return cluster().georegistered ? worst : 1e9;
    }

    int copies = 1;  ///< Of each view, one after another in the list.
    MosaicSettings settings;
    MosaicResults results;
    MosaicCache cache;
    test::TestStageContext context;
    gis::FourCorners area;
    // Declared last, as it is built from the members above. Changes that a test makes to them
    // later, such as to the settings, are seen by the stages that run afterwards.
    MosaicJob job{settings, results, cache, context, &area};
};

TEST_F(SurveyStages, FindTheLensTheCamerasAndTheGains) {
    georegister();
    EXPECT_EQ(context.problems, "");
    ASSERT_EQ(cluster().images.size(), 12U);
    EXPECT_NEAR(cluster().geometry.radialCoefficients[0], kRadial, 0.015);
    EXPECT_LT(measureWorstError(), 3);
    // For a plane ax + by + cz + d = 0 with c near 1, the height at the origin is -d, which should
    // be the altitude of the ground.
    EXPECT_NEAR(-cluster().geometry.plane[3], test::Survey::kAltitude, 0.5);

    settings.gainsPriorLambda = 0.05;
    ASSERT_EQ(balanceGains(job), 0);
    std::vector<double> balanced;
    // A solved gain should undo the gain that the view was rendered with, so the products should
    // agree. Only their ratio is tested, since a factor common to all images cannot be known.
    for (int i = 0; i < 12; ++i) balanced.push_back(cluster().gains.at(i) * survey().views[i].gain);
    EXPECT_LT(std::ranges::max(balanced) / std::ranges::min(balanced), 1.03);
}

TEST_F(SurveyStages, ThumbnailsThatSomebodyHasResizedAreMadeAgain) {
    match();
    const tic_grey_image thumbnail = loadThumbnail(job, 3);
    // Stores a picture of another size under the key of thumbnail 3. Loading must notice that it
    // does not fit and return the same pixels as before.
    ASSERT_TRUE(cache.saveThumbnail(results.keys[3].thumbnail, thumbnail.view(0, 0, 90, 70)));
    EXPECT_TRUE(loadThumbnail(job, 3).has_same_pixels(thumbnail));
}

TEST_F(SurveyStages, VagueTiePointsInAStripDoNotBendTheLens) {
    match();
    std::mt19937 random(1);
    std::uniform_real_distribution<double> error(-9, 9);
    for (MatchedPair& pair : results.acceptedPairs) {
        const MatchedPair all = std::exchange(pair, {pair.first, pair.second, {}, {}});
        // Keeps at most six points per pair, all within 30 pixels of the middle row, and shifts
        // them by up to 9 pixels. So little says next to nothing about the lens, and an
        // unrestrained adjustment would fit the coefficient to the noise.
        for (std::size_t i = 0; pair.firstPoints.size() < 6 && i < all.firstPoints.size(); ++i) {
            if (std::abs(all.firstPoints[i].y() - 300) > 30) continue;
            pair.firstPoints.push_back(all.firstPoints[i]);
            // Both numbers are drawn in a declaration because the order in which function
            // arguments are evaluated is not specified, and the same seed could otherwise give
            // different points.
            const double dy = error(random), dx = error(random);
            pair.secondPoints.push_back(all.secondPoints[i] + tnl_vector_2(dx, dy));
        }
    }
    std::erase_if(results.acceptedPairs,
                  [](const MatchedPair& pair) { return pair.firstPoints.size() < 6; });
    settings.version = "vague";  // not to meet the other tests' results in the cache
    ASSERT_EQ(optimizeClusters(job), 0);
    // The limit lies a little above the true size of 0.05: the coefficient need not be found, but
    // it must stay plausible.
    EXPECT_LT(std::abs(cluster().geometry.radialCoefficients[0]), 0.08);
}

TEST_F(SurveyStages, EachCameraHasALensOfItsOwn) {
    const test::Survey others =
        test::renderSurvey(sharedFolder() / "others", {.radialCoefficient = -kRadial});
    std::vector<std::string> paths = survey().paths();
    std::vector<double> coefficients(12, kRadial);
    for (int i = 1; i < 12; i += 2) {
        paths[i] = others.views[i].path;
        coefficients[i] = -kRadial;
    }
    // The odd images now come from the second survey. Reading must come before the camera names
    // are set, since those belong to the records of the images just read.
    ASSERT_EQ(readImages(results.images, paths, cache, nullptr, context), 0);
    for (int i = 1; i < 12; i += 2) results.images.records[i].camera = "another";
    results.images.makeFrame();
    georegister();
    // There is one coefficient per image, so the expected values alternate between -0.05 and 0.05.
    EXPECT_THAT(cluster().geometry.radialCoefficients,
                testing::Pointwise(testing::DoubleNear(0.01), coefficients));
    EXPECT_LT(measureWorstError(), 3);
}

TEST_F(SurveyStages, CamerasAreFoundAboveHills) {
    // The hills rise and fall by 3 about the plane, which no single plane can follow; the cameras
    // must still fit, and the unevenness must be reported.
    georegisterAbove([](double x, double y) { return 3 * std::sin(x / 15) * std::cos(y / 20); });
    EXPECT_LT(measureWorstError(), 5);
    for (int run = 0; run < 2; ++run) {  // also when they come from the cache
        // The exchange empties the problems, so the second pass sees only what the two stages
        // below report when they run again on the same input.
        EXPECT_THAT(std::exchange(context.problems, ""), HasSubstr("rises and falls by about"));
        for (const auto stage : {optimizeClusters, orthorectifyMosaics}) ASSERT_EQ(stage(job), 0);
    }
}

TEST_F(SurveyStages, CamerasAreFoundAboveAnEvenSlope) {
    georegisterAbove([](double x, double y) { return 0.1 * x - 0.05 * y; });
    EXPECT_LT(measureWorstError(), 5);
    EXPECT_EQ(context.problems, "");
    const tnl_vector_4& plane = cluster().geometry.plane;
    // Solving ax + by + cz + d = 0 for z gives the slopes -a/c and -b/c, which should be the 0.1
    // and -0.05 of the function above.
    EXPECT_NEAR(-plane[0] / plane[2], 0.1, 0.01);
    EXPECT_NEAR(-plane[1] / plane[2], -0.05, 0.01);
}

TEST_F(SurveyStages, AFixedCoefficientIsPartOfTheResult) {
    // Three cases on the same images: a right value held fixed, a wrong one as a mere start, from
    // which the adjustment must reach -0.05, and a wrong one held, which must come back unchanged
    // with a tolerance of 0. As the runs share a cache, they also show that results are kept apart
    // by these settings.
    for (const auto& [fixed, optimize] :
         {std::pair{kRadial, false}, {-0.03, true}, {-0.03, false}}) {
        settings.fixedRadialCoefficient = fixed;
        settings.optimizeRadialCoefficient = optimize;
        georegister();
        EXPECT_NEAR(cluster().geometry.radialCoefficients[0], optimize ? kRadial : fixed,
                    optimize ? 0.005 : 0);
    }

    // Matching runs with a coefficient of 0 and the later stages with -0.05. The cameras must
    // still be right, so what the matching leaves behind must not tie the later stages to the old
    // value.
    settings.fixedRadialCoefficient = 0;
    match();
    settings.fixedRadialCoefficient = kRadial;  // a setting counts from the next stage
    for (const auto stage : {optimizeClusters, orthorectifyMosaics, georegisterMosaics}) {
        ASSERT_EQ(stage(job), 0);
    }
    EXPECT_EQ(cluster().geometry.radialCoefficients[0], kRadial);
    EXPECT_LT(measureWorstError(), 3);
}

TEST_F(SurveyStages, TheCacheTellsGeoidsApart) {
    gis::Geodesy geodesy;
    ASSERT_TRUE(geodesy.initialize(gis::kGeoidFolder, nullptr) & gis::Geodesy::USING_GEOID);
    georegister();
    const tnl_vector_3 onEllipsoid = cluster().geometry.toECEF.col(3).head<3>();
    area.initialize(&geodesy);
    georegister();
    const tnl_vector_3 onGeoid = cluster().geometry.toECEF.col(3).head<3>();
    // Both runs differ only in the geoid. If the cache mixed them up, the origins would coincide
    // and the distance would be 0 instead of about 29 m.
    EXPECT_NEAR((onGeoid - onEllipsoid).norm(), 29, 3);
}

TEST_F(SurveyStages, AWrongFocalLengthCanBeFixedOrOptimised) {
    for (ImageMetadata& record : results.images.records) {
        record.focalLengthX = record.focalLengthY = 1.1 * survey().focalLength;
    }
    georegister();
    // The positions fix the cameras, and a focal length that is a tenth too long makes them seem a
    // tenth higher above the ground. The ground therefore ends up too low.
    EXPECT_GT(std::abs(cluster().geometry.plane[3] + test::Survey::kAltitude), 4);
    settings.optimizeFocalLength = true;
    georegister();
    EXPECT_NEAR(-cluster().geometry.plane[3], test::Survey::kAltitude, 1.5);

    // Two images without a focal length do no harm as long as the others have one.
    for (const int image : {0, 4}) {
        results.images.records[image].focalLengthX = ImageMetadata::kUnknown;
    }
    georegister();
    EXPECT_NEAR(-cluster().geometry.plane[3], test::Survey::kAltitude, 1.5);
    // A difference of 0.1 within one cluster is already refused. The stage can be called by itself
    // here, because the clusters of the last run are still in the results.
    results.images.records[5].focalLengthX += 0.1;
    EXPECT_EQ(orthorectifyMosaics(job), Facade::FOCAL_LENGTH_NOT_CONSTANT);
    for (ImageMetadata& record : results.images.records) {
        record.focalLengthX = ImageMetadata::kUnknown;
    }
    EXPECT_EQ(orthorectifyMosaics(job), Facade::NO_FIELD_OF_VIEW);
    settings.optimizeFocalLength = false;
    // No flat picture can span 180 degrees or more, so 200 counts as no field of view at all.
    settings.fixedFieldOfView = 200;
    EXPECT_EQ(orthorectifyMosaics(job), Facade::NO_FIELD_OF_VIEW);
    // Half of the picture's width of 800 is 400 pixels, seen under the angle atan(400 / f), and
    // twice that is the whole field of view in degrees.
    const double fieldOfView = 2 * std::atan(400 / survey().focalLength) * 180 / M_PI;
    // The right factor comes last, so that the error measured after the loop belongs to the right
    // field of view.
    for (const double factor : {0.85, 1.15, 1.0}) {
        settings.fixedFieldOfView = factor * fieldOfView;
        context.problems.clear();
        georegister();
        const bool isTold = context.problems.find("tell a field of view") != std::string::npos;
        EXPECT_EQ(isTold, factor != 1) << context.problems;
    }
    EXPECT_LT(measureWorstError(), 3);

    // The clusters and the fixed field of view remain those of the last round above. Only the
    // recorded focal length changes, and the report must appear when it is a tenth off.
    for (const double factor : {1.0, 1.1}) {
        for (ImageMetadata& record : results.images.records) {
            record.focalLengthX = record.focalLengthY = factor * survey().focalLength;
        }
        context.problems.clear();
        ASSERT_EQ(orthorectifyMosaics(job), 0);
        const bool isTold = context.problems.find("but the images tell") != std::string::npos;
        EXPECT_EQ(isTold, factor != 1);
    }
}

// When all cameras look straight down on flat ground, a longer focal length and a greater height
// give the same pictures. The images then tell nothing about the field of view, and no report may
// claim that they do.
TEST_F(SurveyStages, ViewsStraightDownTellNoFieldOfView) {
    const test::Survey level =
        test::renderSurvey(sharedFolder() / "level", {.columns = 8, .tilt = 0, .gpsError = 0.015});
    ASSERT_EQ(readImages(results.images, level.paths(), cache, nullptr, context), 0);
    georegister();
    EXPECT_THAT(context.problems, Not(HasSubstr("field of view")));
}

TEST_F(SurveyStages, ClustersMayDifferInFocalLength) {
    match();
    // Pairs survive only within the groups 0 to 3, 4 to 7 and 8 to 11, which makes three clusters.
    // Within each group the focal length is the same, as orthorectification demands.
    std::erase_if(results.acceptedPairs,
                  [](const MatchedPair& pair) { return pair.first / 4 != pair.second / 4; });
    for (int i = 4; i < 12; ++i) results.images.records[i].focalLengthX *= i < 8 ? 1.01 : 1.1;
    ASSERT_EQ(optimizeClusters(job), 0);
    ASSERT_EQ(results.clusters.size(), 3U);
    EXPECT_THAT(context.problems, HasSubstr("3 separate mosaics"));
    ASSERT_EQ(orthorectifyMosaics(job), 0);
    for (const Cluster& cluster : results.clusters) {
        const tnl_matrix_3x3 M = cluster.geometry.cameras[0].leftCols<3>();
        // For a camera s * K * R without skew, row 2 is s times the viewing axis, and row 0 is s
        // times f times the x axis plus a part along the viewing axis. The cross product removes
        // that part, and dividing by s leaves f.
        const tnl_vector_3 axis = M.row(2).transpose().normalized(), x = M.row(0).transpose();
        EXPECT_NEAR(x.cross(axis).norm() / M.row(2).norm(),
                    results.images.records[cluster.images[0]].focalLengthX, 1);
    }
}

TEST_F(SurveyStages, MissingAndWildPositionsDoNotMoveTheMosaic) {
    std::vector<ImageMetadata>& records = results.images.records;
    for (const int i : {0, 3}) {
        records[i].latitude = records[i].longitude = records[i].altitude = ImageMetadata::kUnknown;
    }
    // Image 7 is moved by about 89 m to the north and 40 m up, while images 0 and 3 have no
    // position at all.
    records[7].latitude += 0.0008;
    records[7].altitude += 40;
    settings.pairMatchingType = Facade::SEQUENTIAL;
    for (const bool withPrior : {true, false}) {
        settings.adjustWithGPSPrior = withPrior;
        georegister();
        EXPECT_EQ(cluster().images.size(), 12U);
        EXPECT_LT(measureWorstError(), 3);
        EXPECT_EQ(context.infos.find("with GPS prior") != std::string::npos, withPrior);
    }

    // The positions of other pictures, of which a few happen to agree.
    const std::vector<ImageMetadata> placed = records;
    // As 5 and 12 have no common factor, this reorders the records. Images 0, 3, 6 and 9 keep
    // their own, of which 0 and 3 have no position, so only two true ones remain, too few to
    // trust.
    for (std::size_t i = 0; i < records.size(); ++i) records[i] = placed[i * 5 % records.size()];
    georegister();
    EXPECT_FALSE(cluster().georegistered);

    // A receiver that gave one fix, or about the same one all the time.
    records[0] = placed[1];
    // The steps spread the latitudes by nothing, by up to 7 cm and by up to 70 cm. Such scatter
    // gives neither a scale nor a heading, so the mosaic is orthorectified but not placed.
    for (const double step : {0.0, 1e-7, 1e-6}) {
        for (std::size_t i = 1; i < records.size(); ++i) {
            records[i] = records[0];
            records[i].latitude += step * static_cast<double>(i * 5 % 7);
            records[i].longitude += step * static_cast<double>(i * 3 % 5);
        }
        context.problems.clear();
        georegister();
        EXPECT_TRUE(cluster().orthorectified && !cluster().georegistered) << step;
        EXPECT_THAT(context.problems, HasSubstr("Georegistration failed!")) << step;
    }
    const ImageMetadata unplaced{records[0].width, records[0].height, records[0].focalLengthX,
                                 records[0].focalLengthY};
    // A single position left is no error: the stages succeed and the cluster just stays unplaced.
    // Only when the last position goes too does the stage return NO_GPS_METADATA.
    for (std::size_t i = 1; i < records.size(); ++i) records[i] = unplaced;
    georegister();
    EXPECT_FALSE(cluster().georegistered);
    records[0] = unplaced;
    EXPECT_EQ(georegisterMosaics(job), Facade::NO_GPS_METADATA);
}

TEST_F(SurveyStages, ExactPositionsPlaceASiteOfAnySize) {
    constexpr double kScale = 0.02;
    using test::Survey;
    for (ImageMetadata& record : results.images.records) {
        const auto shrink = [](double& value, double middle) {
            // Pulls a value towards the middle of the survey, which leaves the layout as it was at
            // a fiftieth of its size.
            value = middle + kScale * (value - middle);
        };
        shrink(record.latitude, Survey::kLatitude);
        shrink(record.longitude, Survey::kLongitude);
        shrink(record.altitude, Survey::kAltitude);
    }
    georegister();
    ASSERT_TRUE(cluster().georegistered) << context.problems;
    const auto centreOf = [&](int place) {
        return tmv_dehomogenize(tmv_P_centre(cluster().geometry.cameras[place]));
    };
    const double distance = (survey().views[0].position - survey().views[11].position).norm();
    // The distance between the first and the last camera must have shrunk by the same factor, to
    // within one percent. Limits given in metres would be too coarse for a site this small.
    EXPECT_NEAR((centreOf(0) - centreOf(11)).norm() / distance, kScale, 0.01 * kScale);
}

TEST_F(SurveyStages, AnotherFlightsAltitudesDoNotTiltTheMosaic) {
    const std::vector<ImageMetadata> placed = results.images.records;
    for (const double shift : {3.0, -3.0}) {
        for (std::size_t i = 6; i < placed.size(); ++i) {
            // The shift is added to the original altitude, so that the second round lowers the
            // images by 3 m instead of undoing the first.
            results.images.records[i].altitude = placed[i].altitude + shift;
        }
        georegister();
        EXPECT_LT(measureWorstError(), 5) << shift;
        EXPECT_THAT(std::exchange(context.problems, ""), HasSubstr("leap by up to 3 m"));
    }
}

TEST_F(SurveyStages, PositionsThatErrByMetresAreTold) {
    georegister();
    EXPECT_EQ(context.problems, "");
    for (const double step : {1e-5, 2.5e-5}) {  // up to 3 m, and then 12
        // The offsets add up over the rounds: the factor runs from -3 to 3, so the first round
        // gives 3e-5 degrees or 3.3 m, and the second a total of 3 * 3.5e-5 degrees or 11.7 m.
        for (int i = 0; i < 12; ++i) results.images.records[i].latitude += (i * 5 % 7 - 3) * step;
        georegister();
        EXPECT_TRUE(cluster().georegistered);
        const std::string problems = std::exchange(context.problems, "");
        EXPECT_THAT(problems, HasSubstr("m off, as its GPS positions disagree"));
        georegister();
        // A run on unchanged input must repeat the report word for word, so the figures in it have
        // to survive the cache.
        EXPECT_EQ(context.problems, problems) << "from the cache";
        context.problems.clear();
    }
    EXPECT_LT(measureWorstError(), 60);
}

TEST_F(SurveyStages, SeveralExposuresFromEachPlaceDoNotMoveTheMosaic) {
    copies = 2;
    std::vector<std::string> paths;
    // Repeats every path, giving 24 images in which neighbours 2k and 2k + 1 share one place. Such
    // a pair has no distance between its cameras and tells nothing about depth. The member copies
    // must match, as measureWorstError divides by it.
    for (const std::string& path : survey().paths()) paths.insert(paths.end(), copies, path);
    ASSERT_EQ(readImages(results.images, paths, cache, nullptr, context), 0);
    georegister();
    EXPECT_EQ(cluster().images.size(), paths.size());
    EXPECT_LT(measureWorstError(), 3);
}

TEST_F(SurveyStages, TheCamerasDoNotDependOnWhichPairsWereTriedFirst) {
    // Matches the same pairs forwards or backwards and returns the homographies, which are
    // compared for exact equality. The order in which results arrive must therefore not reach the
    // adjustment.
    const auto findCameras = [&](bool isReversed) {
        std::vector<ImagePair> pairs;
        EXPECT_EQ(choosePairs(job, pairs), 0);
        if (isReversed) std::ranges::reverse(pairs);
        EXPECT_EQ(matchSpecifiedPairs(job, pairs), 0);
        settings.version = isReversed ? "reversed" : "in order";  // not to come from the cache
        EXPECT_EQ(optimizeClusters(job), 0);
        settings.version.clear();
        return cluster().homographies;
    };
    match();
    const auto cameras = findCameras(false);
    EXPECT_EQ(findCameras(true), cameras);
}

TEST_F(SurveyStages, ThePairsDoNotDependOnHowExactThePositionsAre) {
    const auto findPairs = [&] {
        match();
        std::vector<ImagePair> pairs;
        for (const MatchedPair& pair : results.acceptedPairs) {
            pairs.emplace_back(pair.first, pair.second);
        }
        return pairs;
    };
    const std::vector<ImagePair> pairs = findPairs();
    for (std::size_t i = 0; i < results.images.records.size(); ++i) {
        // The factor i * 5 % 7 reaches 6, and 6 * 2e-5 degrees are about 13 m. The pairs must come
        // out the same and in the same order.
        results.images.records[i].latitude += 2e-5 * static_cast<double>(i * 5 % 7);  // up to 13 m
        results.images.records[i].longitude += 3e-5 * static_cast<double>(i * 3 % 5);
    }
    EXPECT_EQ(findPairs(), pairs);
}

TEST_F(SurveyStages, AFewMatchesJoinImagesIfAllAgree) {
    // Paths and records are cut together, since both are indexed by image.
    results.images.paths.resize(3);
    results.images.records.resize(3);
    match();
    for (MatchedPair& pair : results.acceptedPairs) {
        std::size_t kept = 0;
        for (std::size_t i = 0; i < pair.firstPoints.size(); ++i) {
            if (std::abs(pair.firstPoints[i].y() - 316) > 16) continue;  // in a narrow band
            // The kept points move to the front of the same lists. As kept is at most i, no point
            // is overwritten before it is read, and kept grows only after both lists are written.
            pair.firstPoints[kept] = pair.firstPoints[i];
            pair.secondPoints[kept++] = pair.secondPoints[i];
        }
        EXPECT_LT(kept, 40U);
        pair.firstPoints.resize(kept);
        pair.secondPoints.resize(kept);
    }
    EXPECT_EQ(optimizeClusters(job), Facade::SUCCESS);
}

TEST_F(SurveyStages, GroundThatRepeatsItselfMisplacesNoImage) {
    match();
    std::vector<MatchedPair>& pairs = results.acceptedPairs;
    for (std::size_t i = 0; i < pairs.size(); i += 3) {
        // All points of every third pair shift alike, so the pair remains consistent in itself.
        // Only the other pairs can show that it is wrong.
        for (tnl_vector_2& point : pairs[i].secondPoints) point.x() += 400;  // the next house
    }
    for (const auto stage : {optimizeClusters, orthorectifyMosaics, georegisterMosaics}) {
        ASSERT_EQ(stage(job), 0);
    }
    EXPECT_EQ(cluster().images.size(), 12U);
    EXPECT_LT(measureWorstError(), 3);
}

TEST_F(SurveyStages, AnImageWithAWrongPositionJoinsTheOthersByItsPairs) {
    const double latitude = results.images.records[5].latitude;
    for (const double degreesOff : {-100.0, 0.02, 0.00015}) {  // 11,000 km, 2 km and 17 m
        SCOPED_TRACE(degreesOff);
        context.problems.clear();
        // Starts from the stored latitude each time, so that the errors do not add up. The image
        // must be kept through its pairs even when its position lies far from all others, and only
        // the position is left out.
        results.images.records[5].latitude = latitude + degreesOff;
        georegister();
        EXPECT_EQ(cluster().images.size(), 12U);
        EXPECT_THAT(context.infos, Not(HasSubstr("Dropping")));
        EXPECT_THAT(context.problems, HasSubstr("Leaving out 1 of 12 GPS positions"));
        EXPECT_LT(measureWorstError(), 3);
    }
}

TEST_F(SurveyStages, TiltsDoNotChangeThePairsWhileTheGroundsHeightIsUnknown) {
    std::vector<ImagePair> pairs, tilted;
    ASSERT_EQ(detectFeatures(job), 0);
    ASSERT_EQ(choosePairs(job, pairs), 0);
    for (std::size_t i = 0; i < results.images.records.size(); ++i) {
        const double degrees = 145 + static_cast<double>(i * 5 % 7);
        const Eigen::Quaterniond q(Eigen::AngleAxisd(-degrees * M_PI / 180, tnl_vector_3::UnitX()));
        // Written out with w first, as Eigen stores its coefficients in the order x, y, z, w.
        results.images.records[i].orientation = {q.w(), q.x(), q.y(), q.z()};
    }
    ASSERT_EQ(choosePairs(job, tilted), 0);
    EXPECT_EQ(tilted, pairs);
}

TEST_F(SurveyStages, APairThatTheOthersContradictIsDropped) {
    match();
    const std::size_t count = results.acceptedPairs.size();
    // The points of a true pair are given to image 11, so they fit each other perfectly but join
    // the wrong images.
    MatchedPair lookAlike = results.acceptedPairs.front();
    lookAlike.second = 11;
    results.acceptedPairs.push_back(lookAlike);
    for (const auto stage : {optimizeClusters, orthorectifyMosaics, georegisterMosaics}) {
        ASSERT_EQ(stage(job), 0);
    }
    EXPECT_THAT(context.infos, HasSubstr("Dropping the pair (0, 11)"));
    // The count is back at its old value, so the false pair went and no true one was lost with it.
    EXPECT_EQ(results.acceptedPairs.size(), count);
    EXPECT_LT(measureWorstError(), 3);
}

TEST_F(SurveyStages, PairsThatTheMosaicConfirmsAreNotTakenForLookAlikes) {
    match();
    for (MatchedPair& pair : results.acceptedPairs) {
        if (pair.second != 11 || pair.first == 10) continue;
        // A spot, which leaves open how the images are turned.
        const tnl_vector_2 first = pair.firstPoints[0], second = pair.secondPoints[0];
        pair.firstPoints.clear();
        pair.secondPoints.clear();
        for (int i = 0; i < 25; ++i) {
            const int x = i % 5 - 2, y = i / 5 - 2;
            pair.firstPoints.emplace_back(first.x() + x, first.y() + y);
            // Turns the spot by a quarter: (2, 2) becomes (2, -2). Within a spot 4 pixels wide
            // this moves a point by at most 4 pixels, so the pair is wrong about the rotation but
            // right about the place, and dropping it needs no warning.
            pair.secondPoints.emplace_back(second.x() + y, second.y() - x);
        }
    }
    ASSERT_EQ(optimizeClusters(job), 0);
    EXPECT_THAT(context.infos, HasSubstr("Dropping the pair"));
    EXPECT_EQ(context.problems, "");
}

TEST_F(SurveyStages, AMosaicThatSmallPatchesHoldIsNamed) {
    match();
    ASSERT_EQ(optimizeClusters(job), 0);
    EXPECT_EQ(context.problems, "");
    // The 25 points span 40 pixels at a spacing of 10 and 320 pixels at 80. Three images joined by
    // the small patches could swing about them, so only the first case must be named.
    for (const double spacing : {10, 80}) {
        context.problems.clear();
        results.acceptedPairs.clear();
        for (const auto& [first, second] : {ImagePair{0, 1}, {0, 2}, {1, 2}}) {
            MatchedPair& pair =
                results.acceptedPairs.emplace_back(MatchedPair{first, second, {}, {}});
            for (int i = 0; i < 25; ++i) {
                const double x = 400 + spacing * (i % 5 - 2), y = 300 + spacing * (i / 5 - 2);
                // Every image is shifted by 20 pixels against the one before, so the three pairs
                // agree exactly and the size of the patches is all that is left to complain about.
                pair.firstPoints.emplace_back(x - 20 * first, y);
                pair.secondPoints.emplace_back(x - 20 * second, y);
            }
        }
        ASSERT_EQ(optimizeClusters(job), 0);
        EXPECT_EQ(context.problems.find("may be far off") != std::string::npos, spacing < 20);
    }
}

TEST_F(SurveyStages, AnImageThatOnlyAnIsletJoinsIsHeldByItsPosition) {
    match();
    std::mt19937 random(2);
    std::normal_distribution<double> error(0, 0.7);
    const tnl_vector_2 islet = tmv_project(survey().views[11].camera, {0, -20, 0});
    for (MatchedPair& pair : results.acceptedPairs) {
        if (pair.second != 11) continue;
        const MatchedPair all = std::exchange(pair, {pair.first, pair.second, {}, {}});
        for (std::size_t i = 0; i < all.firstPoints.size(); ++i) {
            // Only matches within 60 pixels of one spot in image 11 remain, and they get an error
            // of 0.7 pixels. They hold the image in place there, but hardly fix where its camera
            // stands.
            if ((all.secondPoints[i] - islet).norm() > 60) continue;
            pair.firstPoints.push_back(all.firstPoints[i]);
            const double dx = error(random), dy = error(random);
            pair.secondPoints.push_back(all.secondPoints[i] + tnl_vector_2(dx, dy));
        }
    }
    std::erase_if(results.acceptedPairs,
                  [](const MatchedPair& pair) { return pair.firstPoints.size() < 6; });
    settings.version = "islet";
    /// The tie points may as well put the camera half of its height further east.
    const auto georegisterFromAside = [&] {
        context.problems.clear();
        ASSERT_EQ(optimizeClusters(job), 0);
        ASSERT_EQ(orthorectifyMosaics(job), 0);
        ASSERT_EQ(cluster().images.size(), 12U);
        ClusterGeometry& geometry = results.clusters[0].geometry;
        const tnl_vector_3 centre = tmv_dehomogenize(tmv_P_centre(geometry.cameras[11]));
        const tnl_vector_3 aside = centre + tnl_vector_3(0.5 * centre.z(), 0, 0);
        // The camera is set aside on purpose between orthorectification and georegistration. That
        // a camera is returned shows that the tie points allow this place too, so georegistration
        // must correct it by the position.
        const auto moved = LooseCameras(job, cluster())
                               .moveCamera(geometry, 11, aside, std::vector<bool>(12, true), 0.02);
        ASSERT_TRUE(moved);
        geometry.cameras[11] = *moved;
        ASSERT_EQ(georegisterMosaics(job), 0);
    };
    georegisterFromAside();
    EXPECT_EQ(context.problems, "");
    EXPECT_LT(measureWorstError(), 20);

    // Without a position nothing contradicts the displaced camera, so all that remains is to name
    // the image.
    results.images.records[11].latitude = ImageMetadata::kUnknown;
    georegisterFromAside();
    EXPECT_THAT(context.problems, HasSubstr("11.jpg may be far off, as a small patch holds it"));
}

TEST_F(SurveyStages, PositionsTellWhichPairsOnlyLookAlike) {
    settings.pairMatchingType = Facade::SEQUENTIAL;
    match();
    // One pair joins the last image to its neighbours, and two that take it for the third image.
    std::vector<MatchedPair>& pairs = results.acceptedPairs;
    std::erase_if(pairs, [](const auto& pair) { return pair.second == 11 && pair.first != 10; });
    // Goes through a copy, because push_back may move the elements of pairs while the loop is
    // reading them. The pairs (0, 2) and (1, 2) turn into (0, 11) and (1, 11).
    for (MatchedPair pair : std::vector(pairs)) {
        if (pair.second != 2) continue;
        pair.second = 11;
        pairs.push_back(pair);
    }
    for (const auto stage : {optimizeClusters, orthorectifyMosaics, georegisterMosaics}) {
        ASSERT_EQ(stage(job), 0);
    }
    // The two false pairs support each other and outnumber the true one, so the images alone would
    // favour the wrong place. The positions have to decide for the pair (10, 11).
    EXPECT_THAT(context.infos, Not(HasSubstr("Dropping the pair (10, 11)")));
    EXPECT_THAT(context.problems,
                testing::MatchesRegex("The image [^\n]*11.jpg may be misplaced.*\n"));
    EXPECT_LT(measureWorstError(), 5);
}

TEST_F(SurveyStages, TwoImagesAreAClusterOnlyWhenThereAreNoOthers) {
    results.images.paths.resize(2);
    results.images.records.resize(2);
    georegister();
    EXPECT_LT(measureWorstError(), 10);

    ASSERT_EQ(readImages(results.images, survey().paths(), cache, nullptr, context), 0);
    match();
    // One pair among twelve images joins just two of them. That is accepted above, where the
    // survey has no more than two images, but not here.
    results.acceptedPairs.resize(1);
    EXPECT_EQ(optimizeClusters(job), Facade::NO_CLUSTERS);
}

TEST_F(SurveyStages, TheCacheServesASecondRunButNotOtherPairsNorOnceDamaged) {
    georegister();
    georegister();
    EXPECT_THAT(context.infos, HasSubstr("view_011.jpg (cached)"));
    // Neither the detection nor the adjustment may announce itself, which shows that both were
    // skipped and not merely repeated with the same result.
    EXPECT_THAT(context.infos, Not(testing::ContainsRegex("features|Radial coeff")));
    EXPECT_LT(measureWorstError(), 3);

    results.acceptedPairs.pop_back();
    ASSERT_EQ(optimizeClusters(job), 0);
    // The infos still hold the second run, but the line before showed that this text was not in
    // them, so it comes from this call.
    EXPECT_THAT(context.infos, HasSubstr("Radial coeff"));

    for (const auto& entry : std::filesystem::directory_iterator(cache.getFolder())) {
        // Cuts every stored file in half. Each must be recognised as damaged and made again
        // instead of being read as it is.
        std::filesystem::resize_file(entry, entry.file_size() / 2);
    }
    georegister();
    EXPECT_THAT(context.infos, Not(HasSubstr("(cached)")));
    EXPECT_LT(measureWorstError(), 3);
}

TEST_F(SurveyStages, AMaskRemovesFeaturesThatAreAlreadyCached) {
    results.images.paths.resize(1);
    const auto countOnTheLeft = [&] {
        EXPECT_EQ(detectFeatures(job), 0);
        const FeatureList features = loadFeatures(job, 0);
        EXPECT_GT(features.size(), 100U);
        return std::ranges::count_if(features, [](const tic_feature& f) { return f.x < 399; });
    };
    EXPECT_GT(countOnTheLeft(), 100);
    // The mask covers the left 400 columns of the 800 wide picture. Features there must go
    // although the cache already holds them, while the right half still supplies the more than 100
    // that the lambda expects.
    settings.imageMask = tic_grey_image(400, 600);
    EXPECT_EQ(countOnTheLeft(), 0);

    // What is made again is the same, whatever the setting is by then.
    const std::size_t count = loadFeatures(job, 0).size();
    settings.imageMask = {};
    cache.clear();
    // The features now have to be made again, without the mask in the settings. The equal count
    // shows that loadFeatures goes by the mask that detectFeatures ran with.
    EXPECT_EQ(loadFeatures(job, 0).size(), count);
}

}  // namespace
}  // namespace quarnel::vision::sim
