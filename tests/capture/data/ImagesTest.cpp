/*
 * Checks that the picture delivered for a frame and sensor is the right one, whether it comes from
 * the manager, VDataManagerVideo or VGlobalImageCache. Shown reads the counter burnt into a
 * picture and turns it back into an index, and Expected gives the index or -1 where a drop was
 * planted, so content can be compared without stored pictures. Cache tests also compare pixel
 * addresses to tell a kept picture from one loaded again. Others edit the file and drop tables and
 * require that the next request follows them.
 */
#include <filesystem>
#include <random>
#include <thread>

#include "capture/data/images/CaptureFrames.h"
#include "capture/data/images/DataManagerVideo.h"
#include "capture/data/images/GlobalImageCache.h"
#include "capture/project/DatabaseImpl.h"
#include "capture/vesk/BurnIn.h"
#include "tests/capture/data/RecordedProject.h"

namespace Fenra {
namespace {

using quarnel::test::largestDifference;
using testing::ElementsAre;
using testing::IsEmpty;

/// The index that is burnt into a picture; -1 for an empty one.
int Shown(const ByteImage& image, SensorId sensor = kLeft) {
    if (image.empty()) return -1;
    // Index 0 is capture 1000 in both recordings, but the right counter grows by five: 5015 / 5 -
    // 1000 = 3.
    return ReadBurnInCounter(image, 16, 8) / (sensor == kLeft ? 1 : 5) - 1000;
}

int Expected(int index, SensorId sensor) {
    const bool lost = sensor == kLeft ? index == 4 || index == 5 || index == 9 : index == 2;
    return lost ? -1 : index;
}

// Compares the address of the first row and not its content. Both images must be held while
// comparing, or a new picture could be given the memory of an old one.
bool SharePixels(const ByteImage& a, const ByteImage& b) {
    return a.row(0) == b.row(0);
}

TEST(SimpleMRUCache, EvictsTheLeastRecentlyUsed) {
    std::vector<int> loads;
    VSimpleMRUCache<int, int> cache([&](int key) { return loads.emplace_back(key); }, 2);
    // Two entries fit. Using 1 again makes 2 the oldest, so 3 displaces 2; the next 1 is a hit,
    // and 2 has to be loaded a second time in place of 3.
    for (const int key : {1, 2, 1, 3, 1, 2}) EXPECT_EQ(cache.Get(key), key);
    EXPECT_THAT(loads, ElementsAre(1, 2, 3, 2));

    // At this point 1 is the oldest entry. Had the refused insert counted as a use, 4 would
    // displace 2 and not 1.
    EXPECT_FALSE(cache.Insert(1, 9));  // and is no use of 1
    EXPECT_TRUE(cache.Insert(4, 9));
    EXPECT_FALSE(cache.Find(1));
    // Without a loader a key that is not held ends in the exception of an empty std::function. The
    // extra parentheses keep the comma of the template arguments from splitting the macro
    // argument.
    EXPECT_THROW((VSimpleMRUCache<int, int>(0).Get(1)), std::bad_function_call);
}

TEST_F(RecordedProject, BothSourcesGiveFfmpegsPictureOfEachFrame) {
    const auto reference = quarnel::test::referencePictures(PathOf(kLeft), kWidth, kHeight);
    VDataManagerVideo video(database);
    // Counts the pictures in the stream, so it moves on just for frames that have one. Every tenth
    // is expected to be of type I.
    std::size_t record = 3 + 2;
    for (int i = 0; i < kFrames; ++i) {
        const ByteImage image = manager->GetImage(Frame(i), kLeft);
        ASSERT_EQ(Shown(image), Expected(i, kLeft));
        std::string type;
        EXPECT_TRUE(video.GetImage({Frame(i), kLeft}, type).has_same_pixels(image));
        EXPECT_EQ(type, image.empty() ? "" : record % 10 == 0 ? "I" : "P");
        if (image.empty()) continue;
        // Pixels may differ from the reference by up to 3, while the two sources above have to
        // match exactly.
        EXPECT_LE(largestDifference(image, reference.at(record++)), 3);
    }
    EXPECT_THAT(log.texts(), testing::Contains("Attempting to access dropped frame [12]"));

    database->GetImageSequenceDrops().remove(kLeft);
    // The reader was built before this edit, so it has to notice that the sensor now has another
    // file and start.
    database->GetImageFileSpecs().edit(kLeft, {PathOf(kRight), false, 8});
    EXPECT_EQ(Shown(video.GetImage({Frame(1), kLeft}), kRight), 1);
}

TEST_F(RecordedProject, ManyThreadsGetTheirFramesInAnyOrder) {
    std::vector<std::jthread> threads;
    for (unsigned seed = 0; seed < 8; ++seed) {
        // The lambda is mutable because drawing a number changes the engine that each thread owns.
        // The jthreads join when the vector is destroyed, before the fixture goes.
        threads.emplace_back([this, random = std::mt19937(seed)]() mutable {
            for (int request = 0; request < 40; ++request) {
                const int index = static_cast<int>(random() % kFrames);
                const SensorId sensor = random() % 2 ? kLeft : kRight;
                // Every fourth request fetches two sensors at once and takes the second; both may
                // be the left one, so duplicates are covered too.
                const ByteImage image = request % 4 ? manager->GetImage(Frame(index), sensor)
                                                    : manager->GetGlobalImageCache()->GetImages(
                                                          Frame(index), {kLeft, sensor})[1];
                EXPECT_EQ(Shown(image, sensor), Expected(index, sensor));
            }
        });
    }
}

TEST_F(RecordedProject, FiveRequestedFramesAreKept) {
    const ByteImage first = manager->GetImage(Frame(10), kLeft);
    const ByteImage second = manager->GetImage(Frame(11), kLeft);
    for (const int i : {12, 13, 14, 15}) manager->GetImage(Frame(i), kLeft);
    // Frames 11 to 15 are the five latest. Frame 11 has to be checked first, because loading 10
    // again would push it out.
    EXPECT_TRUE(SharePixels(manager->GetImage(Frame(11), kLeft), second));
    EXPECT_FALSE(SharePixels(manager->GetImage(Frame(10), kLeft), first));
}

TEST_F(RecordedProject, TheCacheFollowsEditsUndoAndNewTables) {
    const auto shown = [this] { return Shown(manager->GetImage(Frame(20), kLeft)); };
    EXPECT_EQ(shown(), 20);
    database->GetImageSequenceDrops().remove(kLeft);
    // Three drops lie before index 20. Without them the position in the stream is no longer moved
    // back by three, so the same frame shows 23.
    EXPECT_EQ(shown(), 23);
    database->Undo();
    EXPECT_EQ(shown(), 20);
    database->GetImageFileSpecs().edit(kLeft, {PathOf(kLeft), false, 4});
    EXPECT_EQ(shown(), 21);

    const auto tables = std::make_shared<VDatabase::VImpl>();
    const TChangeCounts counts = manager->GetAllChangeCounts();
    // The new tables get the change counts of the old ones, so counts alone cannot reveal the
    // exchange. The cache has to notice the new tables themselves, which are empty and hence give
    // no picture.
    for (std::size_t i = 0; i < counts.size(); ++i) {
        tables->ListTables()[i]->change_count = counts[i];
    }
    database->SetImpl(tables, false);
    EXPECT_EQ(shown(), -1);
}

TEST_F(RecordedProject, WhatCannotBeHadIsEmptyUnlessItWasSupplied) {
    database->GetImageFileSpecs().edit(kRight, {"/no/such/file.vesk"});
    EXPECT_TRUE(manager->GetImage(Frame(0), kRight).empty());
    EXPECT_TRUE(manager->GetImage(Frame(0), SensorId()).empty());
    EXPECT_THAT(log.texts(), IsEmpty());
    EXPECT_TRUE(manager->GetImage(Frame(kFrames), kLeft).empty());
    // Before the file's beginning, past its end, and at the int limits, where start plus index
    // could overflow.
    for (const int start : {INT_MIN, -100, 1000, INT_MAX}) {
        database->GetImageFileSpecs().edit(kLeft, {PathOf(kLeft), false, start});
        EXPECT_TRUE(manager->GetImage(Frame(1), kLeft).empty()) << start;
        EXPECT_TRUE(VDataManagerVideo(database).GetImage({Frame(1), kLeft}).empty()) << start;
    }

    ByteImage supplied(2, 2);
    InvertImage(supplied);
    // A picture supplied by hand is returned although the sensor's file does not exist.
    manager->SetImage({Frame(0), kRight}, supplied);
    EXPECT_EQ(manager->GetImage(Frame(0), kRight)(1, 1), 255);
    EXPECT_TRUE(VDataManager(database, nullptr).GetImage(Frame(0), kLeft).empty());
}

TEST_F(RecordedProject, ACaptureThatIsPutInPlaceLaterIsFound) {
    const quarnel::test::TemporaryDirectory folder;
    database->GetImageFileSpecs().edit(kLeft, {folder / "late.vesk", false, 3});
    EXPECT_TRUE(manager->GetImage(Frame(0), kLeft).empty());
    const ByteImage other = manager->GetImage(Frame(0), kRight);

    std::filesystem::create_symlink(PathOf(kLeft), folder / "late.vesk");
    // The earlier failure must not be remembered for good. Finding the file also leaves the other
    // sensor's cached picture in place, as the shared pixels below show.
    EXPECT_EQ(Shown(manager->GetImage(Frame(0), kLeft)), 0);
    EXPECT_TRUE(SharePixels(manager->GetImage(Frame(0), kRight), other));
}

TEST_F(RecordedProject, AViewerGetsTheClosestPictureWhileKeyFramesLoad) {
    VGlobalImageCache& cache = *manager->GetGlobalImageCache();
    bool approximate = false;
    // Caching in the background runs just around one request. The expected pictures rely on the
    // key frame started by one view being there for the next.
    const auto view = [&](int index) {
        cache.SetBackgroundCaching(true);
        const ByteImage image = cache.GetImageOrClosest(Frame(index), kLeft, approximate);
        cache.SetBackgroundCaching(false);
        return image;
    };
    EXPECT_TRUE(cache.GetImageOrClosest(Frame(45), kLeft, approximate).empty());
    cache.SetCachedSensors({kLeft, kRight});

    // Nothing is cached yet, so a blank picture of full size is returned. The loading that this
    // view starts supplies 40 for the next one.
    EXPECT_TRUE(view(45).has_same_pixels(ByteImage(1280, 720)));
    EXPECT_EQ(Shown(view(25)), 40);
    // By now 20 has arrived as well. It is as far from 30 as 40 is, and the earlier one is taken.
    EXPECT_EQ(Shown(view(30)), 20);
    EXPECT_TRUE(approximate);

    EXPECT_EQ(Shown(cache.GetImageOrClosest(Frame(33), kLeft, approximate)), 33);
    EXPECT_FALSE(approximate);
    // Loading 33 for the left sensor brought in the right one too, since both are cached sensors.
    EXPECT_EQ(Shown(cache.GetClosestImageCached(kRight, Frame(30)).value(), kRight), 33);

    view(0);
    EXPECT_EQ(Shown(view(0)), 0);
}

TEST_F(RecordedProject, APostedRefreshEndsWithItsCache) {
    const auto service = std::make_shared<NotificationSystem::VAsioPostalService>("Refresh", 0);
    const auto editAndDeliver = [&] {
        // The edit posts a refresh that waits until the service runs; starting and stopping it
        // delivers what is queued.
        database->GetImageSequenceDrops().edit(kLeft, {});
        service->Start(1);
        service->Stop();
    };
    auto cache = std::make_unique<VGlobalImageCache>(database, manager->GetAppData(), service);
    cache->GetImages(Frame(0), {kLeft});
    editAndDeliver();
    EXPECT_FALSE(cache->GetClosestImageCached(kLeft, Frame(0)));

    // The service is stopped, so this refresh is still queued when the cache is destroyed.
    // Delivering it afterwards must not reach the dead cache, and the cache must have left the
    // database's notifier.
    database->GetImageSequenceDrops().edit(kLeft, {});
    cache.reset();
    editAndDeliver();
    EXPECT_EQ(database->GetChangedNotifier().Count(), 0u);
}

}  // namespace
}  // namespace Fenra
