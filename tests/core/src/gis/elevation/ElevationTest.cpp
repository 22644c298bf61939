/*
 * Checks the elevation readers against heights that GDAL read from the same files, and the shared
 * height cache against a formula. The DTED and SRTM tests run on one generated terrain folder;
 * tests of damage, voids and tile borders patch single samples in folders of their own. Most
 * comparisons pair a model of radius 0, which reads the files, with one that answers from its
 * cache. Slope replaces the files altogether, so its tests can count and predict what the cache
 * loads.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "quarnel/gis/DigitalTerrainElevationData.h"
#include "quarnel/gis/EGM96.h"
#include "quarnel/gis/GTOPO30.h"
#include "quarnel/gis/SRTM.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace quarnel::gis {
namespace {

using Dted = DigitalTerrainElevationData;

/// Files that GDAL wrote, and heights that it read from them.
struct Terrain {
    // Must stay before `heights`, whose initializer passes this folder to the script.
    test::TemporaryDirectory folder;
    std::string heights =
        test::runPython("tests/core/src/gis/elevation/terrain.py", {folder.path()});
};

// The script runs once, on the first call. The folder then lives until the process ends, so tests
// may copy from it but must not change it.
const Terrain& terrain() {
    static const Terrain shared;
    return shared;
}

struct Box {
    // `corner` is copied because getElevations takes its north-west argument by reference and may
    // move it to the first sample. Afterwards `northWest` holds that position.
    bool read(DigitalElevationModel& model, GeoCoordinate corner, const GeoCoordinate& southEast,
              bool nullAsZero = false) {
        northWest = corner;
        return model.getElevations(samples, columns, latitudeSpacing, longitudeSpacing, northWest,
                                   southEast, nullAsZero);
    }

    std::vector<short> samples;
    unsigned int columns = 0;
    double latitudeSpacing = 0, longitudeSpacing = 0;
    GeoCoordinate northWest;
};

// Overwrites two bytes, high byte first: -20 becomes FF EC. The file must exist already, since
// opening for both input and output neither creates nor truncates it. Closing it on return lets
// the next lookup see the change.
void writeSample(const std::string& path, std::size_t offset, int value) {
    std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(static_cast<std::streamoff>(offset)).put(char(value >> 8)).put(char(value));
}

template <class Model>
class CellReader : public testing::Test {
protected:
    // Serves both as the subfolder and as the first word of this format's lines in `heights`.
    static constexpr const char* kKind = std::is_same_v<Model, SRTM> ? "Srtm" : "dted";

    static Model open(double radius) {
        Model model;
        EXPECT_TRUE(model.initialize(terrain().folder / kKind, radius));
        return model;
    }
};
using CellReaders = testing::Types<Dted, SRTM>;
TYPED_TEST_SUITE(CellReader, CellReaders);

TYPED_TEST(CellReader, EqualsGdalWithAndWithoutACache) {
    auto direct = this->open(0), cached = this->open(0.1);
    std::istringstream lines(terrain().heights);
    std::string kind;
    int negatives = 0;
    for (double latitude, longitude, height; lines >> kind >> latitude >> longitude >> height;) {
        if (kind != this->kKind) continue;
        // Counts heights below zero, so that the test cannot pass on terrain that leaves the
        // decoding of signs untried.
        negatives += height < 0;
        ASSERT_EQ(direct.getElevation(latitude, longitude, false), height);
        ASSERT_EQ(cached.getElevation(latitude, longitude, false), height);
    }
    EXPECT_GT(negatives, 20);
    EXPECT_FALSE(direct.hasCache());
}

TYPED_TEST(CellReader, CacheFollowsThreadsThatSpiralOverFourCells) {
    auto direct = this->open(0), cached = this->open(0.05);
    // The spiral makes about four turns and ends 25 / 70 = 0.36 degrees from its centre. Around
    // 49.5 it crosses only the 180th meridian; around 50 it passes through all four cells that
    // meet there.
    const auto fly = [&](double centerLatitude) {
        for (double angle = 0; angle < 25; angle += 0.03) {
            const GeoCoordinate point(centerLatitude + angle / 70 * std::sin(angle),
                                      180 + angle / 70 * std::cos(angle));
            double expected = 0;
            ASSERT_TRUE(
                direct.getElevation(expected, point.getLatitude(), point.getLongitude(), true));
            ASSERT_NEAR(cached.getElevation(point, true), expected, 1e-6) << angle;
        }
    };
    fly(49.5);
    // Both threads use the same two models. As `other` is declared after them, it is joined before
    // they are destroyed.
    std::jthread other(fly, 50.01);
    fly(50);
}

TYPED_TEST(CellReader, ForgetsTheOldFolderWhileAnotherThreadLooksUp) {
    auto model = this->open(0);
    // Its result does not matter: it keeps lookups running while the main thread switches folders.
    // Its destructor requests the stop and joins before `model` goes.
    std::jthread reader([&](std::stop_token stop) {
        while (!stop.stop_requested()) model.getElevation(50.5, 179.5, false);
    });
    const test::TemporaryDirectory other;  // with one cell, elsewhere
    const std::string cell = std::is_same_v<TypeParam, SRTM> ? "N00E000.hgt" : "e000/n00.dt1";
    std::filesystem::create_directory(other / "e000");
    test::writeFile(other / cell, test::Bytes(2 * 1201 * 1201));
    for (int round = 0; round < 300; ++round) {
        ASSERT_TRUE(model.initialize(terrain().folder / this->kKind, 0));
        ASSERT_TRUE(model.initialize(other.path(), 0));
        // The new folder has only the cell at 0 N, 0 E, so a height here could only be left over
        // from the old one.
        ASSERT_EQ(model.getElevation(50.5, 179.5, false), model.NO_ELEVATION);
    }
}

TYPED_TEST(CellReader, ReadsBoxesAndManagesItsCache) {
    auto model = this->open(0);
    Box box;
    ASSERT_TRUE(box.read(model, {50.5, 179.5}, {49.5, -179.5}));
    // One degree at 1200 intervals has 1201 samples. The box crosses a cell border in both
    // directions, and the samples that neighbours share there must appear once.
    ASSERT_EQ(box.columns, 1201U);
    ASSERT_EQ(box.samples.size(), 1201U * 1201);
    EXPECT_EQ(box.northWest.getPoint(false), Point<double>(179.5, 50.5));
    EXPECT_EQ(box.samples.front(), model.getElevation(50.5, 179.5, false));
    EXPECT_EQ(box.samples.back(), model.getElevation(49.5, -179.5, false));
    EXPECT_TRUE(box.read(model, {50, 179}, {49, 180}));
    // A box that sticks out by a tenth of a degree fails as a whole. The next two have their
    // latitudes swapped and a longitude that is not a number.
    EXPECT_FALSE(box.read(model, {50, 178.9}, {49, 180}));
    EXPECT_FALSE(box.read(model, {49.2, 179.1}, {49.3, 179.2}));
    EXPECT_FALSE(box.read(model, {49.3, NAN}, {49.2, 179.2}));

    EXPECT_FALSE(model.loadCache({49.5, 179.5}, 30.5));
    ASSERT_TRUE(model.loadCache({49.5, 179.5}, 0.2));
    const std::unique_ptr<DigitalElevationModel> copy(model.clone());
    // The parent folder holds no cells itself. A failed initialize still drops the cache, but the
    // clone keeps its own.
    EXPECT_FALSE(model.initialize(terrain().folder.path(), 0));
    EXPECT_FALSE(model.hasCache());
    EXPECT_TRUE(copy->hasCache());
}

TEST(Dted, CachesAcrossCellsOfUnrelatedSpacings) {
    Dted direct, cached;
    ASSERT_TRUE(direct.initialize(terrain().folder / "dted", 0));
    ASSERT_TRUE(cached.initialize(terrain().folder / "dted", 0));
    // In DTED the longitude spacing changes at these latitudes, from 2 to 3, 4 and 6 times the
    // latitude spacing. Neither neighbour's spacing is a multiple of the other's, yet one cache
    // has to match both.
    for (const double border : {-80, -75, -70, 70, 75, 80}) {
        ASSERT_TRUE(cached.loadCache({border, 10.5}, 0.4)) << border;
        for (double offset = -0.3; offset < 0.3; offset += 0.0037) {
            EXPECT_NEAR(cached.getElevation(border + offset, 10.5 + offset, true),
                        direct.getElevation(border + offset, 10.5 + offset, true), 1e-6);
        }
    }
}

TEST(Dted, ReadsTheFinestLevelOfACell) {
    const test::TemporaryDirectory folder;
    std::filesystem::create_directory(folder / "E179");
    std::filesystem::copy(terrain().folder / "dted/E179/N49.dt1", folder / "E179/N49.dt1");
    // The coarse file comes from another place, so reading it by mistake would give a different
    // height.
    std::filesystem::copy(terrain().folder / "dted/w001/s50.dt0", folder / "E179/N49.dt0");
    Dted fine, both;
    ASSERT_TRUE(fine.initialize(terrain().folder / "dted", 0));
    ASSERT_TRUE(both.initialize(folder.path(), 0));
    EXPECT_EQ(both.getElevation(49.3, 179.3, true), fine.getElevation(49.3, 179.3, true));
}

TEST(Dted, HandlesVoidsZonesAndDamage) {
    const test::TemporaryDirectory folder;
    std::filesystem::create_directory(folder / "W001");
    const std::string path = folder / "W001/S50.dt0";
    const test::Bytes valid = test::readFile(terrain().folder / "dted/w001/s50.dt0");
    test::writeFile(path, valid);
    // The first sample of meridian 60 of 121, at 50 S, 0.5 W. Headers take 3428 bytes, and each
    // record has 8 bytes, 121 samples from south to north and a checksum of 4: 254 in all.
    const std::size_t middle = 3428 + 60 * 254 + 8;
    Dted model;
    ASSERT_TRUE(model.initialize(folder.path(), 0));
    // Depths are a sign and a magnitude, but some writers store two's complements.
    for (const auto& [stored, height] :
         {std::pair{-400, -400}, {0xBE80, -16000}, {0xBE81, -16767}, {0x8005, -5}}) {
        // 0xBE80 is -16000 as sign and magnitude. One step further, 0xBE81 would be -16001 but is
        // read as the two's complement -16767, and so is 0xFE70, which gives -400 instead of
        // -32368.
        writeSample(path, middle, stored);
        EXPECT_EQ(model.getElevation(-50, -0.5, true), height);
    }
    const double hidden = model.getElevation(-49.5, -0.5, true);
    // 0xFFFF marks a void. Sample 60 of this meridian is the point at 49.5 S, whose height must
    // now come from its neighbours.
    writeSample(path, middle + 2 * 60, 0xFFFF);
    ASSERT_TRUE(model.initialize(folder.path(), 0));
    for (const bool interpolate : {true, false}) {
        EXPECT_NEAR(model.getElevation(-49.5, -0.5, interpolate), hidden, 20);
    }

    // Near the end of the data, the automatic radius shrinks until a load fits.
    model.setAutoCacheRadius(1);
    for (int attempt = 0; attempt < 3; ++attempt) model.getElevation(-49.5, -0.5, true);
    EXPECT_TRUE(model.hasCache());
    EXPECT_NEAR(model.getElevation(-49.5, -0.5, true), hidden, 20);

    // What lies around a void of 41 meridians does not tell the height in its middle.
    for (int sample = 0; sample < 41 * 121; ++sample) {
        // Clears meridians 40 to 80. The point at 0.5 W is meridian 60, 21 away from the nearest
        // height, while 0.65 W is meridian 42, only three away, and can still be filled.
        writeSample(path, 3428 + (40 + sample / 121) * 254 + 8 + 2 * (sample % 121), 0xFFFF);
    }
    for (const double cacheRadius : {0.0, 0.2}) {
        double height = 0;
        ASSERT_TRUE(model.initialize(folder.path(), cacheRadius));
        EXPECT_FALSE(model.getElevation(height, -49.5, -0.5, true));
        EXPECT_EQ(height, model.NO_ELEVATION);
        EXPECT_TRUE(model.getElevation(height, -49.5, -0.65, true));
    }

    test::Mutator mutator(9);
    for (int round = 0; round < 100; ++round) {
        test::writeFile(path, mutator.mutate(valid));
        // Odd rounds load a cache and even ones read the file, so the damage reaches both paths. A
        // result of NaN would fail the comparison below.
        ASSERT_TRUE(model.initialize(folder.path(), round % 2 * 0.2));
        EXPECT_LE(std::abs(model.getElevation(-49.3, -0.3, true)), 32768);
    }
}

TEST(Gtopo30, JoinsBandsWhoseTilesDiffer) {
    const test::TemporaryDirectory folder;
    for (const auto& [name, samples] : {std::pair{"W140S10.DEM", 6000 * 4800},
                                        {"W180S60.DEM", 3600 * 7200},
                                        {"W120S60.DEM", 3600 * 7200}}) {
        test::writeText(folder / name, "");
        // Extending an empty file fills it with zeros, so every sample not written below is at sea
        // level.
        std::filesystem::resize_file(folder / name, 2 * samples);
    }
    // The four samples around 60 S, 120 W.
    writeSample(folder / "W140S10.DEM", 2 * (5999 * 4800 + 2399), 100);
    // Samples lie half a spacing inside the tile's edges, so columns 2399 and 2400 of the last row
    // are on either side of 120 W.
    writeSample(folder / "W140S10.DEM", 2 * (5999 * 4800 + 2400), GTOPO30::OCEAN_AREA);
    writeSample(folder / "W180S60.DEM", 2 * 7199, -20);
    writeSample(folder / "W120S60.DEM", 0, 40);

    GTOPO30 model;
    ASSERT_TRUE(model.initialize(folder.path(), 0));
    Box box;
    // The box lies between samples and grows outwards to the four around it. The last argument
    // turns the ocean into 0.
    ASSERT_TRUE(box.read(model, {-59.999, -119.999}, {-60.001, -119.998}, true));
    EXPECT_EQ(box.samples, (std::vector<short>{100, 0, -20, 40}));
    EXPECT_EQ(model.getElevation(-60, -120, false), 40);
    // Halfway between the last two rows: (0 + 0 + 100 + 0) / 4, with the ocean as 0.
    EXPECT_NEAR(model.getElevation(-60 + 1.0 / 120, -120, true), 25, 1e-6);
    // Without a cache, heights are not blended across the tile border; the four samples would give
    // about 35. The cache below joins the tiles: (100 + 0 - 20 + 40) / 4 = 30.
    EXPECT_EQ(model.getElevation(-59.999, -120, true), 100);
    ASSERT_TRUE(model.loadCache({-60, -120}, 0.5));
    EXPECT_NEAR(model.getElevation(-60, -120, true), 30, 1e-6);

    ASSERT_TRUE(box.read(model, {-89.99, -150}, {-90, -150}));
    // The pole lies beyond the centre of the last row, so the box ends with that row instead of
    // asking for another.
    EXPECT_EQ(box.samples.size() / box.columns, 2U);
    std::filesystem::resize_file(folder / "W180S60.DEM", 100);
    EXPECT_FALSE(box.read(model, {-89.99, -150}, {-90, -150}));
}

/// A client's own model: a slope, served through the cache alone.
struct Slope : DigitalElevationModel {
    Slope* clone() const override { return new Slope(*this); }
    bool initialize(const std::string&, double radius) override {
        setAutoCacheRadius(radius);
        return _initialized = true;
    }
    bool getElevation(double& height, double latitude, double longitude, bool smooth) override {
        return getCachedElevation(height, latitude, longitude, smooth);
    }
    // Rounds the box outwards to whole samples and reports the corner it really used. At 10
    // samples a degree, 5.45 N becomes row 55. Heights are 100 per degree north plus 10 per degree
    // east.
    bool getElevations(std::vector<short>& heights, unsigned int& columns, double& latitudeSpacing,
                       double& longitudeSpacing, GeoCoordinate& northWest,
                       const GeoCoordinate& southEast, bool) override {
        const double scale = samplesPerDegree;
        const int north = std::ceil(northWest.getLatitude() * scale);
        const int west = std::floor(northWest.getLongitude() * scale);
        columns = std::ceil(southEast.getLongitude() * scale) - west + 1;
        heights.clear();
        for (int row = north; row >= std::floor(southEast.getLatitude() * scale); --row) {
            for (int column = west; column < west + int(columns); ++column) {
                const bool isVoid = row > 0 && row <= voidRows;
                heights.push_back(isVoid ? SRTM::NULL_VALUE
                                         : static_cast<short>((10 * row + column) * 10 / scale));
            }
        }
        samplesRead += heights.size();
        latitudeSpacing = longitudeSpacing = 1 / scale;
        return northWest.set(north / scale, west / scale);
    }
    using DigitalElevationModel::withinCache;

    double samplesPerDegree = 10;
    int voidRows = 0;  ///< From the equator northwards.
    // Summed over all loads, so a sample read twice counts twice.
    std::size_t samplesRead = 0;
};

TEST(ElevationCache, GrowsByStripsWithoutReadingASampleTwice) {
    Slope model;
    model.initialize("", 0.45);
    const std::pair<double, double> path[] = {{5, 5}, {5, 6}, {6, 5}, {5, 4}, {4, 5}, {5.93, 4.07}};
    for (const auto& [latitude, longitude] : path) {
        double height = 0;
        ASSERT_TRUE(model.getElevation(height, latitude, longitude, true));
        EXPECT_NEAR(height, 100 * latitude + 10 * longitude, 1e-9);
    }
    // The steps widen the cache to 3.5 to 6.5 degrees both ways, 31 samples a side. Each strip
    // spans the full side, so the last point, in a corner, needs no load.
    EXPECT_EQ(model.samplesRead, 31U * 31);
    EXPECT_TRUE(model.withinCache(3.51, 6.49));
    EXPECT_FALSE(model.withinCache(3.49, 6.49));
}

TEST(ElevationCache, ContinuesASlopeThroughAVoid) {
    Slope model;
    // Rows 1 to 15 are void, and 0 and 16 are not. Filling in a straight line between those two
    // gives the slope exactly.
    model.voidRows = 15;
    model.initialize("", 3);
    for (double latitude = 0; latitude < 1.7; latitude += 0.07) {
        EXPECT_NEAR(model.DigitalElevationModel::getElevation(latitude, 5, true),
                    100 * latitude + 50, 1e-9);
    }
}

TEST(ElevationCache, StartsAnewBeforeALongFlightFillsTheMemory) {
    Slope model;
    model.samplesPerDegree = 3600;
    model.initialize("", 0.2);
    // The diagonal flight would need a square of some 12,000 samples a side if the cache only
    // grew. It must keep the latest place and give up the first.
    for (double way = 0; way < 3; way += 0.1) {
        double height = 0;
        ASSERT_TRUE(model.getElevation(height, 5 + way, 5 + way, true));
    }
    EXPECT_TRUE(model.withinCache(7.9, 7.9));
    EXPECT_FALSE(model.withinCache(5, 5));
}

TEST(Egm96, InterpolatesBetweenItsNodes) {
    EGM96 geoid;
    const auto at = [&](double latitude, double longitude, bool interpolate) {
        double height = NAN;
        geoid.getHeight(height, latitude, longitude, interpolate);
        return height;
    };
    // Before initialize no height is delivered, so the NaN stays.
    EXPECT_TRUE(std::isnan(at(0, 0, false)));
    ASSERT_TRUE(geoid.initialize(terrain().folder / "egm96"));
    EXPECT_NEAR(at(-0.2, 0.2, false), 17.16, 1e-9);
    EXPECT_NEAR(at(90, 0, true), 13.61, 1e-9);
    EXPECT_NEAR(at(-90, -180, true), -29.53, 1e-9);
    // A quarter of the way north and halfway east between nodes: 0.75 * 0.5 = 0.375 for the
    // southern pair and 0.25 * 0.5 = 0.125 for the northern.
    EXPECT_NEAR(at(45.0625, -0.125, true),
                0.375 * (at(45, -0.25, false) + at(45, 0, false)) +
                    0.125 * (at(45.25, -0.25, false) + at(45.25, 0, false)),
                1e-9);
    EXPECT_FALSE(geoid.initialize(terrain().folder.path()));
}

}  // namespace
}  // namespace quarnel::gis
