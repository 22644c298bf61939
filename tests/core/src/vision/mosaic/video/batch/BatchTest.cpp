/*
 * Runs the mosaicking stages (active area, motion tracking, key frame matching, layout, rendering)
 * over a small synthetic pan, singly and in one go. A session keeps the results of a stage in
 * memory for later ones and can also save them to a temporary folder or load them from it; several
 * tests check which of these a render uses. Failures are brought about by changing the video
 * between calls, by damaging, removing or limiting files, and by aborts from callbacks and other
 * threads.
 */
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <map>
#include <thread>

#include "quarnel/image/Mask.h"
#include "tests/core/src/vision/mosaic/video/batch/Fixtures.h"
#include "tests/support/Mutator.h"

namespace quarnel::test {
namespace {

namespace fs = std::filesystem;
using testing::Contains;
using vision::VideoSource;

class Batch : public testing::Test {
protected:
    /// From a longer pan, since a mask takes 20 frames.
    Session::ResultEnum saveActiveArea() {
        pan.frames = 28;
        const auto result = session.detectActiveArea(true);
        pan.frames = 10;
        return result;
    }

    // Leaves metadata, area, mask, tracking and matching data both in the session and on disk. The
    // area has to come before tracking, which fails without one. A failed assertion ends only this
    // helper, not the test.
    void saveAllStages() {
        ASSERT_EQ(session.setMetadata(&footprints, true), SUCCESS);
        ASSERT_EQ(saveActiveArea(), SUCCESS);
        ASSERT_EQ(session.trackMotion(0, 0, true), SUCCESS);
        ASSERT_EQ(session.matchKeyFrames(true), SUCCESS);
    }

    Pan pan{10, Pan::straight(16)};
    const Footprints footprints{pan, Pan::timestampOf};
    const TemporaryDirectory folder;
    Session session{pan, folder.path()};
};

TEST_F(Batch, TellsWhatIsMissing) {
    BatchVideoMosaicker mosaicker;
    std::vector<vision::Mosaic*> none;
    mosaicker.abort();
    EXPECT_EQ(mosaicker.runAll(none, 0, 0, false), NOT_INITIALIZED);
    ASSERT_EQ(mosaicker.initialize(), SUCCESS);
    EXPECT_EQ(mosaicker.initialize(), ALREADY_INITIALIZED);
    EXPECT_EQ(mosaicker.runAll(none, 0, 0, false), MISSING_INPUT);
    EXPECT_EQ(mosaicker.setVideoSource(nullptr), INVALID_VIDEO_SOURCE);
    // /proc takes no new directories, even from a privileged user.
    EXPECT_EQ(mosaicker.setIntermediateDirectory("/proc/none"), FILE_ERROR);
    for (const auto& [status, result] : {std::pair(VideoSource::FILE_ERROR, FILE_ERROR),
                                         {VideoSource::DECODER_NOT_FOUND, DECODER_NOT_FOUND},
                                         {VideoSource::DECODE_ERROR, INVALID_VIDEO_SOURCE}}) {
        pan.opening = status;
        EXPECT_EQ(mosaicker.setVideoSource(&pan), result);
    }

    EXPECT_EQ(session.matchKeyFrames(false), MISSING_INPUT);
    EXPECT_EQ(session.render(), MISSING_INPUT);
    // This range ends before it starts. The range 0, 0 takes the whole video and fails below for
    // want of an area.
    EXPECT_EQ(session.trackMotion(5, 2, false), MOTION_TRACKING_ERROR);
    EXPECT_EQ(session.trackMotion(0, 0, false), MOTION_TRACKING_ERROR);
    EXPECT_THAT(session.lines, Contains("MotionTracker: ERROR: No active area specified"));

    session.setOverlayDetectionImageCount(0);
    EXPECT_EQ(session.getOverlayDetectionImageCount(), 1U);
    session.setMaskFilename("other");
    session.reset();
    EXPECT_FALSE(session.isInitialized());
    EXPECT_EQ(session.getMaskFilename(), "mask.bin");
}

TEST_F(Batch, AGivenAreaTakesThePlaceOfDetection) {
    Rectangle region;
    vision::Mask mask;
    EXPECT_EQ(session.getROI(region), NOT_AVAILABLE);
    EXPECT_EQ(session.getMask(mask), NOT_AVAILABLE);
    // Runs to column 403 of a frame 320 wide and is handed back unclipped. The mosaic still gets
    // only what the frames contain: 320 - 3 + 9 * 16 = 461 columns.
    const Rectangle beyondTheFrame(3, 4, Size(400, 200));
    ASSERT_EQ(session.setROI(beyondTheFrame), SUCCESS);
    ASSERT_EQ(session.getROI(region), SUCCESS);
    EXPECT_EQ(region, beyondTheFrame);

    ASSERT_EQ(session.runAll(session.mosaics, 0, 0, true), SUCCESS);
    // With the area given there is no detection to run; a plain run() that looks for the area
    // finishes five stages.
    EXPECT_EQ(session.stagesFinished, 3);
    ASSERT_EQ(session.mosaics.size(), 1U);
    EXPECT_EQ(session.mosaics[0]->getStartTimestamp(), Pan::timestampOf(0));
    EXPECT_EQ(session.mosaics[0]->getEndTimestamp(), Pan::timestampOf(9));
    // The frames show nothing beyond their edges.
    EXPECT_NEAR(session.mosaics[0]->getWidth(), Pan::kWidth - 3 + 9 * 16, 2);
    EXPECT_TRUE(fs::is_empty(folder.path()));

    mask.setSize(100, 100);
    ASSERT_EQ(session.setMask(mask), SUCCESS);
    EXPECT_EQ(session.render(), RENDERING_ERROR);
    EXPECT_EQ(session.run(), MOTION_TRACKING_ERROR);
    EXPECT_EQ(session.ending, MOTION_TRACKING_ERROR);
}

TEST_F(Batch, AVideoThatBreaksOffMakesAMosaicButNoSuccess) {
    struct BadDisk : Pan {
        using Pan::Pan;
        StatusEnum getNextImage(Image& image, std::uint64_t& timestamp, int skip) override {
            // Reads first, since the timestamp tells which frame came: frame 7, at 5700, is the
            // first to fail. Reading by timestamp is not overridden and goes on working.
            const StatusEnum status = Pan::getNextImage(image, timestamp, skip);
            return timestamp > timestampOf(6) ? FILE_ERROR : status;
        }
    } disk(10, Pan::straight(16));
    Session partial(disk, folder.path());
    EXPECT_EQ(partial.run(), FILE_ERROR);
    EXPECT_THAT(partial.lines, Contains("ERROR: Part of the video could not be read"));
    ASSERT_EQ(partial.mosaics.size(), 1U);
    EXPECT_EQ(partial.mosaics[0]->getEndTimestamp(), Pan::timestampOf(6));
}

TEST_F(Batch, AFrameWithoutPixelsIsNotTheEndOfTheVideo) {
    pan.retouch = [](int frame, Image& image) {
        // The read still reports success and the right timestamp, so the empty size is the only
        // sign of trouble.
        if (frame == 6) image.setSize(Size(0, 0));
    };
    session.setROI(Rectangle(0, 0, Size(Pan::kWidth, Pan::kHeight)));
    EXPECT_EQ(session.run(), FILE_ERROR);
    EXPECT_EQ(session.mosaics.size(), 1U);
}

TEST_F(Batch, TakesExtremeSettingsOrSaysThatItCannot) {
    pan.frames = 12;
    session.setROI(Rectangle(0, 0, Size(Pan::kWidth, Pan::kHeight)));
    session.setMinimumKeyFrameOverlapFraction(0);
    ASSERT_EQ(session.run(), SUCCESS);
    EXPECT_EQ(session.mosaics.at(0)->getEndTimestamp(), Pan::timestampOf(11));
    session.setRenderScaleFactor(0.001);
    EXPECT_EQ(session.render(), RENDERING_ERROR);
}

TEST_F(Batch, MetadataMayComeInAnyOrder) {
    session.setROI(Rectangle(0, 0, Size(Pan::kWidth, Pan::kHeight)));
    BatchVideoMosaicker::MetadataList reversed = footprints;
    reversed.reverse();
    ASSERT_EQ(session.setMetadata(&reversed, false), SUCCESS);
    ASSERT_EQ(session.run(), SUCCESS);
    EXPECT_TRUE(session.mosaics.at(0)->hasBoundingBox());
}

TEST_F(Batch, FramesThatAreGoneAfterTrackingAreAFailure) {
    // Frame 30 returns to the corner of frame 0, so the 40 tracked frames overlap their own
    // beginning.
    pan.path = Pan::loop(30);
    pan.frames = 40;
    session.setROI(Rectangle(0, 0, Size(Pan::kWidth, Pan::kHeight)));
    ASSERT_EQ(session.trackMotion(0, 0, false), SUCCESS);
    // Frames 20 to 39 have been tracked but can no longer be read. What is left still yields a
    // mosaic, though the result is a failure.
    pan.frames = 20;
    EXPECT_EQ(session.matchKeyFrames(false), FILE_ERROR);
    EXPECT_EQ(session.render(), FILE_ERROR);
    EXPECT_EQ(session.mosaics.size(), 1U);
}

TEST_F(Batch, AnotherVideoWithTheSameTimesIsNoSuccess) {
    // Both have the frame count and timestamps of the tracked video. The second differs in its
    // pixels alone, cut at row 40 instead of 200 + 4 * frame.
    Pan again(10, pan.path), other(10, [](int frame) { return std::pair(16 * frame, 40); });
    ASSERT_EQ(session.run(), SUCCESS);
    ASSERT_EQ(session.setVideoSource(&other), SUCCESS);
    EXPECT_NE(session.render(), SUCCESS);
    EXPECT_THAT(session.lines, Contains("ERROR: The video is not the one that was tracked"));
    ASSERT_EQ(session.setVideoSource(&again), SUCCESS);
    EXPECT_EQ(session.render(), SUCCESS);
    ASSERT_EQ(session.setVideoSource(&other), SUCCESS);
    EXPECT_EQ(session.run(), SUCCESS);
}

TEST_F(Batch, SavedStagesGiveTheSameRasterAndNumPyReadsThem) {
    saveAllStages();
    ASSERT_EQ(session.render(), SUCCESS);
    // The key frames are 0, 4, 8 and 9. Four steps of 16 columns and 4 rows make 64 and 16,
    // negative because the scene moves against the pan.
    EXPECT_EQ(runPython("tests/core/src/vision/mosaic/video/batch/read_stages.py", {folder.path()}),
              "roi 0 0 318 238\nmask 320 240\nmetadata 4 5300 -0.00212 20.00048\n"
              "pair 5000 5400 -64 -16\npair 5400 5800 -64 -16\npair 5800 5900 -16 -4\n");

    Session resumed(pan, folder.path());
    for (const auto load : {&Session::loadMetadata, &Session::loadROI, &Session::loadMask,
                            &Session::loadMatchingData, &Session::loadTrackingData}) {
        ASSERT_EQ((resumed.*load)(), SUCCESS);
    }
    ASSERT_EQ(resumed.render(), SUCCESS);
    EXPECT_TRUE(resumed.mosaics.at(0)->hasBoundingBox());
    EXPECT_TRUE(resumed.raster() == session.raster());
}

TEST_F(Batch, NewTrackingDataOutranksOldMatchingData) {
    saveAllStages();
    const auto lastRendered = [&] {
        EXPECT_EQ(session.render(), SUCCESS);
        return session.mosaics.back()->getEndTimestamp();
    };
    // The times are in seconds, so 0.4 ends at frame 4. This overwrites the tracking file, while
    // the matching file still covers all ten frames.
    ASSERT_EQ(session.trackMotion(0, 0.4, true), SUCCESS);
    EXPECT_EQ(lastRendered(), Pan::timestampOf(4));
    // Whichever data came in last decides: the old matching file brings frame 9 back, and loading
    // the tracking file sets it aside again.
    ASSERT_EQ(session.loadMatchingData(), SUCCESS);
    EXPECT_EQ(lastRendered(), Pan::timestampOf(9));
    ASSERT_EQ(session.loadTrackingData(), SUCCESS);
    EXPECT_EQ(lastRendered(), Pan::timestampOf(4));
}

TEST_F(Batch, FilesThatFailAreFailuresAndLoseNothing) {
    saveAllStages();
    for (const char* name :
         {"metadata.csv", "mask.bin", "trackingData.bin", "matchingData.bin", "roi.bin"}) {
        fs::remove(folder / name);
    }
    // A directory of this name exists but cannot be read as a file. The saved file has to be
    // removed before it can be made.
    fs::create_directory(folder / "matchingData.bin");
    EXPECT_EQ(session.loadMetadata(), METADATA_ERROR);
    for (const auto load : {&Session::loadROI, &Session::loadMask, &Session::loadTrackingData,
                            &Session::loadMatchingData}) {
        EXPECT_EQ((session.*load)(), ERROR_OCCURRED);
    }
    // Failed loads leave the results in memory untouched, and this renders from them.
    EXPECT_EQ(session.render(), SUCCESS);
}

TEST_F(Batch, ASaveThatFailsLeavesTheOldFile) {
    saveAllStages();
    const auto contents = [&] {
        std::map<fs::path, Bytes> files;
        for (const auto& entry : fs::directory_iterator(folder.path())) {
            files[entry.path()] = readFile(entry.path());
        }
        return files;
    };
    const auto old = contents();

    session.stagesFinished = 0;
    // With the signal ignored, a write past the limit fails with an error instead of ending the
    // process.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{};
    getrlimit(RLIMIT_FSIZE, &usual);
    // Lowers the soft limit to 50 bytes and keeps the hard one, which an unprivileged process
    // could not raise again.
    const rlimit small{50, usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const auto metadata = session.setMetadata(&footprints, true);
    const auto area = saveActiveArea();
    const auto tracking = session.trackMotion(0, 0.4, true);
    const auto matching = session.matchKeyFrames(true);
    // The limit holds for the whole process, including files the test program itself may write, so
    // it is lifted before anything is checked.
    setrlimit(RLIMIT_FSIZE, &usual);

    EXPECT_THAT((std::vector{metadata, area, tracking, matching}),
                testing::Each(OUTPUT_FILE_ERROR));
    EXPECT_EQ(session.lines.back(), "Error serializing matching data.");
    EXPECT_EQ(session.stagesFinished, 0);
    // Compares names as well as bytes, so a leftover partial file would show up too.
    EXPECT_TRUE(contents() == old);
}

TEST_F(Batch, ReadsAndWritesTheMetadataFile) {
    const std::string header =
        "timestamp, CornerLatTL, CornerLonTL, CornerLatTR, CornerLonTR, CornerLatBR, CornerLonBR, "
        "CornerLatBL, CornerLonBL\n";
    gis::CameraMetadata camera;
    // Corners that are not set are written as -1, as are all those of a null camera. Twenty
    // significant digits are enough to read 0.1 back exactly.
    camera.setImageUpperRight({0.1, 2});
    const BatchVideoMosaicker::MetadataList list{{&camera, 5}, {nullptr, 6}};
    ASSERT_EQ(session.setMetadata(&list, true), SUCCESS);
    EXPECT_EQ(readText(folder / "metadata.csv"),
              header +
                  "5, -1, -1, 0.10000000000000000555, 2, -1, -1, -1, -1\n"
                  "6, -1, -1, -1, -1, -1, -1, -1, -1\n");

    // A wrong number of fields or a missing header gives METADATA_ERROR, an unreadable number
    // ERROR_OCCURRED. Spaces, a plus sign, \r\n and a last line cut off without a line end are
    // accepted. The bare header has to stay last, since the run below needs the empty list that it
    // loads.
    for (const auto& [text, result] : {std::pair(header + "5,1,2,3,4,5,6,7, +8\r\n6,1", SUCCESS),
                                       {"", METADATA_ERROR},
                                       {header + "5,1,2,3,4,5,6,7\n", METADATA_ERROR},
                                       {header + "5,1,2,3,4,5,6,7,8,9\n", METADATA_ERROR},
                                       {header + "5,1,2,,4,5,6,7,8\n", ERROR_OCCURRED},
                                       {header + "5.5,1,2,3,4,5,6,7,8\n", ERROR_OCCURRED},
                                       {header, SUCCESS}}) {
        writeText(folder / "metadata.csv", text);
        EXPECT_EQ(session.loadMetadata(), result) << text;
    }
    // Even an empty file asks for a georegistered layout; a list without corners does not.
    EXPECT_EQ(session.run(), LAYOUT_ERROR);
    EXPECT_TRUE(session.mosaics.empty());
    // The list points to camera, so this changes its first entry too.
    camera.clear();
    ASSERT_EQ(session.setMetadata(&list, false), SUCCESS);
    ASSERT_EQ(session.render(), SUCCESS);
    EXPECT_FALSE(session.mosaics.at(0)->hasBoundingBox());
}

TEST_F(Batch, SurvivesDamagedFiles) {
    saveAllStages();
    session.setMaximumTileArea(0.01);
    Mutator mutator(5);
    for (const auto& [name, load] : {std::pair("metadata.csv", &Session::loadMetadata),
                                     {"roi.bin", &Session::loadROI},
                                     {"matchingData.bin", &Session::loadMatchingData}}) {
        const Bytes valid = readFile(folder / name);
        for (int round = 0; round < 12; ++round) {
            if (round % 6 == 5) session.setMetadata(nullptr, false);
            // Damage may happen to leave a file valid, so the result of loading is not checked;
            // rendering just has to end in one of the four ways below.
            writeFile(folder / name, mutator.mutate(valid));
            (session.*load)();
            EXPECT_THAT(session.render(),
                        testing::AnyOf(SUCCESS, FILE_ERROR, LAYOUT_ERROR, RENDERING_ERROR));
            session.setMetadata(&footprints, false);
        }
        writeFile(folder / name, valid);
        ASSERT_EQ((session.*load)(), SUCCESS);
    }
}

TEST_F(Batch, AnAbortEndsEveryStageAndEveryPauseBetweenTwo) {
    const char* const texts[] = {"Overlay detection aborted.", "Motion tracking aborted.",
                                 "Key frame matching aborted.", "Planar layout algorithm aborted.",
                                 "Planar rendering aborted."};
    for (int stage = 0; stage < 5; ++stage) {
        Session within(pan, folder.path());
        within.onProgress = [&] {
            // The abort comes from another thread and is waited for inside the callback, so the
            // test would hang if abort() waited for the running stage to end.
            if (within.stagesFinished == stage) std::thread([&] { within.abort(); }).join();
        };
        EXPECT_EQ(within.run(), ABORTED);
        EXPECT_EQ(within.ending, ABORTED);
        EXPECT_EQ(within.lines.back(), texts[stage]);

        Session before(pan, folder.path());
        before.onFinishedStage = [&] {
            // At least one stage is finished whenever this is called, so for stage 0 no abort
            // happens and the run completes all five.
            if (before.stagesFinished == stage) before.abort();
        };
        EXPECT_EQ(before.run(), stage > 0 ? ABORTED : SUCCESS);
        EXPECT_EQ(before.stagesFinished, stage > 0 ? stage : 5);
    }

    session.abort();  // with nothing to abort
    EXPECT_EQ(session.detectActiveArea(false), SUCCESS);
}

TEST_F(Batch, AbortsMayComeAtAnyMoment) {
    std::jthread nuisance([&](std::stop_token stop) {
        while (!stop.stop_requested()) session.abort();
    });
    for (int round = 0; round < 100; ++round) {
        EXPECT_THAT(session.run(), testing::AnyOf(SUCCESS, ABORTED));
    }
    // The assignment stops and joins the old thread, so none of its aborts can reach the last run.
    nuisance = {};
    EXPECT_EQ(session.run(), SUCCESS);
}

TEST_F(Batch, ProgressRisesOnceOverAllLayouts) {
    // Frame 4 ends at column 323 and frame 5 starts at 450, so they share nothing and the video
    // falls into two layouts.
    pan.path = [](int frame) { return frame < 5 ? std::pair(frame, 0) : std::pair(450, 380); };
    pan.frames = 20;
    session.setROI(Rectangle(0, 0, Size(Pan::kWidth, Pan::kHeight)));
    ASSERT_EQ(session.trackMotion(0, 0, false), SUCCESS);
    session.onFinishedStage = [&] {
        // Tracking was stage 1, so the clearing falls on stages 2 and 4 and keeps what is sent
        // after them.
        if (session.stagesFinished % 2 == 0) session.fractions.clear();
    };
    // Mosaics pile up over the renders, two each time. Each layout takes half the range, 0 to 0.5
    // and 0.5 to 1, hence the double 0.5.
    for (const std::size_t count : {2, 4}) {
        ASSERT_EQ(session.render(), SUCCESS);
        EXPECT_EQ(session.mosaics.size(), count);
        EXPECT_THAT(session.fractions, testing::ElementsAre(0, 0.25, 0.5, 0.5, 0.75, 1));
    }
}

}  // namespace
}  // namespace quarnel::test
