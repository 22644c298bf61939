/*
 * Checks that MosaicCache gives back what was saved and treats damaged entries as missing. The
 * tests use one key, whose text names the file of an entry, so a later save replaces an earlier
 * one of another kind. The fixture knows that file's path and can cut or alter it behind the
 * cache's back. Other tests cover concurrent use, the making of keys, the table of match counts
 * and a folder that cannot be made.
 */
#include "core/src/vision/mosaic/still/input/MosaicCache.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <future>
#include <thread>

#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/photos/Photographs.h"

namespace quarnel::vision::sim {
namespace {

using namespace test;
namespace fs = std::filesystem;

class MosaicCacheTest : public testing::Test {
protected:
    MosaicCacheTest() { EXPECT_TRUE(cache.setFolder(folder / "a/b")); }

    /// `load` says whether the entry that was just saved loads as it was saved.
    void expectSoundOnlyWhole(const std::function<bool()>& load, const std::string& suffix = "") {
        EXPECT_TRUE(load());
        const Bytes whole = readFile(entry + suffix);
        // The step grows with the length: every cut is tried up to 50 bytes, then about one in
        // each 2 per cent, which keeps large entries quick.
        for (std::size_t length = 0; length < whole.size(); length += 1 + length / 50) {
            writeFile(entry + suffix, std::span(whole).first(length));
            EXPECT_FALSE(load()) << length << " of " << whole.size();
        }
        Mutator mutator(3);
        for (int round = 0; round < 100; ++round) {
            writeFile(entry + suffix, mutator.mutate(whole));
            // The result is ignored, since altered bytes may still form a valid entry; loading
            // only has to return.
            load();
        }
    }

    TemporaryDirectory folder;
    MosaicCache cache;
    const MosaicCache::Hash key = MosaicCache::hashKey("abc");
    // The name is the MD5 sum of "abc" in hexadecimal, written out so that a change of hash or
    // naming, which would orphan existing entries, shows up here.
    const std::string entry = folder / "a/b/900150983cd24fb0d6963f7d28e17f72";
};

TEST_F(MosaicCacheTest, KeepsEachKindOfEntryAndMissesThoseThatAreDamaged) {
    ImageMetadata record{640, 480, 500.25, -1, 12.5, -100.125, 7};
    record.camera = "Camera 7 (wide)";
    cache.saveImageMetadata(key, record);
    EXPECT_THAT(readText(entry),
                testing::StartsWith("640 480 500.25 -1\n 12.50000000000 -100.125"));
    ImageMetadata foundRecord;
    EXPECT_TRUE(cache.loadImageMetadata(key, foundRecord));
    EXPECT_EQ(foundRecord, record);
    expectSoundOnlyWhole([&] { return cache.loadImageMetadata(key, foundRecord); });

    std::vector<tic_feature> features(3), foundFeatures;
    features[1].x = 2.5;
    cache.saveFeatureSet(key, features);
    EXPECT_TRUE(cache.loadFeatureSet(key, foundFeatures));
    EXPECT_EQ(foundFeatures, features);
    expectSoundOnlyWhole([&] { return cache.loadFeatureSet(key, foundFeatures); });

    tic_grey_image thumbnail = greyPhotograph("aero1.jpg").view(9, 9, 31, 20), foundThumbnail;
    cache.saveThumbnail(key, thumbnail);
    EXPECT_TRUE(cache.loadThumbnail(key, foundThumbnail));
    EXPECT_TRUE(foundThumbnail.has_same_pixels(thumbnail));
    expectSoundOnlyWhole([&] { return cache.loadThumbnail(key, foundThumbnail); }, ".png");

    std::vector<tic_histogram> histograms(3, tic_histogram(256, 4)), foundHistograms;
    histograms[2][255] = 99;
    cache.saveHistograms(key, histograms);
    EXPECT_TRUE(cache.loadHistograms(key, foundHistograms));
    EXPECT_EQ(foundHistograms, histograms);
    expectSoundOnlyWhole([&] { return cache.loadHistograms(key, foundHistograms); });

    std::vector<Match> matches{{1, 20}, {300, 4}}, foundMatches;
    double number = 0;
    cache.saveMatches(key, matches, 0.75);
    EXPECT_EQ(readText(entry), "0.75 2\n1 20\n300 4\n");
    EXPECT_TRUE(cache.loadMatches(key, foundMatches, number));
    EXPECT_EQ(foundMatches, matches);
    // The count in the first line reveals missing matches. A cut that takes just the last line
    // break must fail too, as the 4 could be the start of a longer number.
    expectSoundOnlyWhole([&] { return cache.loadMatches(key, foundMatches, number); });
    writeText(entry, "0.75\n1 20\n300 4\n");  // as earlier versions wrote it
    EXPECT_TRUE(cache.loadMatches(key, foundMatches, number));
    EXPECT_EQ(foundMatches, matches);

    std::vector<tnl_matrix_3x3> maps{tnl_matrix_3x3{{1, 2, 3}, {4, 5, 6}, {7e-9, 8, 9}}}, foundMaps;
    std::vector<double> lenses{-0.05}, foundLenses;
    cache.saveClusterHomographies(key, maps, lenses);
    // The exponent matters: with a fixed number of decimals, 7e-9 could shrink to zero.
    EXPECT_EQ(readText(entry), "1\n1 2 3 4 5 6 7e-09 8 9 \n-0.05\n");
    const auto loadMaps = [&] {
        return cache.loadClusterHomographies(key, foundMaps, foundLenses);
    };
    EXPECT_TRUE(loadMaps());
    EXPECT_EQ(foundMaps, maps);
    EXPECT_EQ(foundLenses, lenses);
    expectSoundOnlyWhole(loadMaps);
    cache.saveClusterHomographies(key, {}, {});
    // An empty result counts as a miss, although it was saved.
    EXPECT_FALSE(loadMaps());
    cache.saveGeometry(key, {});
    ClusterGeometry none;
    EXPECT_FALSE(cache.loadGeometry(key, none));

    ClusterGeometry geometry{{tnl_matrix_3x4::Random(), tnl_matrix_3x4::Random()},
                             {1, 2, 3, 4},
                             {0.5, 0.25},
                             tnl_matrix_4x4::Random()};
    ClusterGeometry found;
    // The coefficients differ in the first round, 0.5 and 0.25, and agree in the second; either
    // way one value for each camera must come back.
    for (const double last : {0.25, 0.5}) {  // the lens of both images is stored once
        geometry.radialCoefficients[1] = last;
        cache.saveGeometry(key, geometry);
        ASSERT_TRUE(cache.loadGeometry(key, found));
        EXPECT_EQ(found.radialCoefficients, geometry.radialCoefficients);
    }
    EXPECT_TRUE(found.cameras.at(0).isApprox(geometry.cameras[0], 1e-10));
    EXPECT_TRUE(found.toECEF.isApprox(geometry.toECEF, 1e-10));
    EXPECT_EQ(found.plane, geometry.plane);
    expectSoundOnlyWhole([&] { return cache.loadGeometry(key, found); });

    // All kinds shared one file except the thumbnail with its .png, so a third name would be a
    // leftover, such as a temporary file.
    EXPECT_EQ(std::distance(fs::directory_iterator(cache.getFolder()), {}), 2);
}

TEST_F(MosaicCacheTest, AReaderNeverSeesHalfAnEntry) {
    const std::vector<Match> matches(20000, {1, 2});
    // The first save comes before the writer starts, so that even the first load finds an entry.
    // The many matches make each write long enough to be caught half done.
    cache.saveMatches(key, matches, 1);
    const auto writer = std::async(std::launch::async, [&] {
        for (int i = 0; i < 30; ++i) cache.saveMatches(key, matches, 1);
    });
    do {
        std::vector<Match> found;
        double score = 0;
        ASSERT_TRUE(cache.loadMatches(key, found, score));
        ASSERT_EQ(found, matches);
    } while (writer.wait_for(std::chrono::seconds(0)) != std::future_status::ready);
}

TEST_F(MosaicCacheTest, IsClearedWhileOthersKeepLoading) {
    cache.saveThumbnail(key, greyPhotograph("aero1.jpg"));
    std::vector<std::future<void>> readers;
    for (int i = 0; i < 8; ++i) {
        readers.push_back(std::async(std::launch::async, [&] {
            // Each reader loops until the thumbnail is gone. The futures wait for their threads
            // when destroyed, so the test would hang if clearing left the entry in place.
            for (tic_grey_image found; cache.loadThumbnail(key, found);) {
            }
        }));
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_TRUE(cache.clear());
}

TEST_F(MosaicCacheTest, KeysChangeWithTheImageAndTheMask) {
    const std::string path = folder / "a.jpg";
    const auto keyOf = [&](const char* contents, int seconds) {
        writeText(path, contents);
        // The time is set by hand, so that keys depend on the arguments and not on when the test
        // runs.
        fs::last_write_time(path, fs::file_time_type::clock::from_sys(
                                      std::chrono::sys_seconds(std::chrono::seconds(seconds))));
        return MosaicCache::hashImageKey("k", files::version(path)).text;
    };
    EXPECT_EQ(keyOf("a", 100), keyOf("a", 100));
    EXPECT_NE(keyOf("a", 100), keyOf("ab", 100));
    EXPECT_NE(keyOf("a", 100), keyOf("a", 101));

    tic_grey_image mask(5, 5);
    const std::string blank = MosaicCache::describeMask(mask);
    mask(4, 4) = 1;
    EXPECT_NE(MosaicCache::describeMask(mask), blank);
    EXPECT_EQ(MosaicCache::describeMask({}), "");
}

TEST_F(MosaicCacheTest, MatchCountsOutliveClearingAndTheCache) {
    {
        MosaicCache first;
        EXPECT_FALSE(first.clear());
        first.setFolder(cache.getFolder());
        first.setMatchCount(key, 258);
        first.saveMatches(key, {}, 1);
        EXPECT_TRUE(first.clear());
        // The count is not on disk yet; the table appears when the cache object is destroyed at
        // the end of this block.
        EXPECT_TRUE(fs::is_empty(cache.getFolder()));
    }
    const std::string table = cache.getFolder() + "MatchCache";
    const Bytes saved = readFile(table);
    // The table holds the number of entries, then each key with its count, as little-endian 32-bit
    // numbers: 258 is 0x0102, hence 02010000.
    EXPECT_EQ(toHex(saved), "01000000" + key.text + "02010000");
    int count = 0;
    // This claims 2147483647 entries but holds one, so the number must not be believed. The same
    // cache then finds the count in the restored table, so a refusal must not be remembered.
    writeFile(table, fromHex("ffffff7f" + key.text + "02010000"));
    EXPECT_FALSE(cache.findMatchCount(key, count));
    writeFile(table, saved);
    EXPECT_TRUE(cache.findMatchCount(key, count));
    EXPECT_EQ(count, 258);
}

TEST_F(MosaicCacheTest, KeepsAFolderThatCannotBeMade) {
    writeText(folder / "file", "kept");
    EXPECT_FALSE(cache.setFolder(folder / "file"));
    EXPECT_FALSE(cache.setFolder(""));
    // The name is kept, with a slash added, even though making the folder failed; the empty name
    // does not replace it. Saving then has no effect and leaves the file in the way intact.
    EXPECT_EQ(cache.getFolder(), folder / "file/");
    EXPECT_FALSE(cache.clear());
    cache.saveMatches(key, {}, 1);
    EXPECT_FALSE(cache.exists(key));
    EXPECT_EQ(readText(folder / "file"), "kept");
}

}  // namespace
}  // namespace quarnel::vision::sim
