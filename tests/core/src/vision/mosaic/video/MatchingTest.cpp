/*
 * Checks overlay detection, motion tracking and key frame matching on films made by a Pan, whose
 * camera path is known exactly. A test sets the path and may hang retouch or restamp on the Pan to
 * spoil pictures or timestamps. TarrowMovieSource then feeds the film to the stage under test. For
 * tracking, track() runs the tracker and hands back its pairs, which keyFrames() turns into frame
 * numbers per segment and worstError() compares with the true motion. The films run at ten frames
 * a second, so frame 9 is at 0.9s in the logs.
 */
#include <Eigen/LU>
#include <cstdio>
#include <filesystem>
#include <random>

#include "core/src/vision/mosaic/video/layout/GraphUtils.h"
#include "core/src/vision/mosaic/video/support/ServerSideImage.h"
#include "tests/core/src/vision/mosaic/video/Fixtures.h"
#include "tests/support/Files.h"
#include "tests/support/TemporaryDirectory.h"

namespace Tarrow {
namespace {

using quarnel::Image;

// The right and bottom edges are exclusive: {0, 0, 21, h} paints columns 0 to 20. Nothing is
// clipped here, so the rectangle has to lie within the image.
void fill(Image& image, const FrameRect& rect, int grey) {
    for (int y = rect.y0; y < rect.y1; ++y) {
        for (int x = rect.x0; x < rect.x1; ++x) image.setRGB(x, y, grey, grey, grey);
    }
}

// Gives the largest corner error over the pairs. It is 0 when there are no pairs, so a small
// result proves nothing by itself; callers also check the key frames or the number of pairs.
double worstError(const VTrackingData& pairs, const Pan& pan) {
    double worst = 0;
    for (const auto& [a, b, H] : pairs.getEntries()) {
        // H takes pixels of picture a to pixels of picture b: first from a into the photograph,
        // then back out of it into b. The order of the two factors matters.
        const Homography truth = pan.intoPhotograph(b).inverse() * pan.intoPhotograph(a);
        worst = std::max(worst, cornerError(H, truth));
    }
    return worst;
}

// Returns a copy of the pairs, because the tracker that owns the data is destroyed on return. A
// failed run is reported but doesn't stop the caller, as gtest's ASSERT macros can't be used in a
// function that returns a value.
VTrackingData track(Pan& pan, const std::function<void(IMotionTracker&)>& configure = nullptr) {
    TarrowMovieSource movie(pan);
    const Owned<IMotionTracker> tracker(createMotionTracker());
    tracker->setMovieSource(&movie);
    tracker->setActiveArea(kArea);
    tracker->setFrameStep(1);
    // Comes after the defaults, so that a test can override them, as the steady view does with a
    // frame step of 5.
    if (configure) configure(*tracker);
    EXPECT_EQ(tracker->run(), ESuccess);
    return dynamic_cast<const VTrackingData&>(*tracker->getTrackingData());
}

// The recorder is held by reference and has to outlive the tracker. It does in track(), which
// destroys the tracker before it returns to the test that owns the recorder.
std::function<void(IMotionTracker&)> logTo(Recorder& recorder) {
    return [&recorder](IMotionTracker& tracker) { tracker.setLogCallback(&recorder); };
}

/// The numbers of the key frames of each segment.
std::vector<std::vector<int>> keyFrames(const VTrackingData& pairs) {
    std::vector<std::vector<int>> segments;
    for (const MatchGraph& segment : SplitIntoSegments(pairs)) {
        // emplace_back() adds the empty list for this segment and returns a reference to it, which
        // the inserter then fills. Frame numbers are derived from timestamps, so a shifted
        // timestamp shows up as a shifted number.
        std::ranges::transform(segment.GetTimestamps(), back_inserter(segments.emplace_back()),
                               Pan::frameAt);
    }
    return segments;
}

// The film has a black strip at the left, a grey mark with a white core, and one picture of
// another size, which must not make the run fail.
TEST(OverlayDetector, FindsBordersAndMarks) {
    Pan pan(60, Pan::loop(60));
    pan.retouch = [](int frame, Image& image) {
        fill(image, {0, 0, 21, Pan::kHeight}, 0);
        fill(image, {190, 90, 212, 112}, 30);
        fill(image, {199, 99, 203, 103}, 255);
        if (frame == 30) image.setSize({64, 48});
    };
    TarrowMovieSource movie(pan);
    Recorder recorder;
    const Owned<IOverlayDetector> detector(createOverlayDetector());
    // Without a movie source the run has to fail and not crash, hence this call before
    // setMovieSource().
    EXPECT_EQ(recorder.run(*detector), EFailure);
    detector->setMovieSource(&movie);
    ASSERT_EQ(recorder.run(*detector), ESuccess);
    EXPECT_EQ(recorder.lines.back(), "OverlayDetector: Active Area (20,0)->(318,238)");

    const tic_grey_image mask = borrowPixels(*detector->getMask());
    ASSERT_EQ(mask.ipp_size(), tic_ipp_size(Pan::kWidth, Pan::kHeight));
    // The mask keeps a margin around what it hides: the strip ends at column 20, yet column 23 is
    // still 0 and column 24 is the first checked that is usable.
    for (const auto& [x, value] : {std::pair(23, 0), {24, 255}, {180, 255}, {200, 0}, {314, 0}}) {
        EXPECT_EQ(mask(x, 100), value) << x;
    }

    // Too few samples are no failure: the run succeeds, logs the reason and leaves an empty mask
    // of width 0.
    detector->setSampleCount(19);
    ASSERT_EQ(recorder.run(*detector), ESuccess);
    EXPECT_EQ(detector->getMask()->getWidth(), 0);
    EXPECT_THAT(recorder.lines, Contains(HasSubstr("Not enough images")));
}

TEST(OverlayDetector, CountsNoFrameTwice) {
    // 230 frames last 23 seconds, so the second case states the true duration and the first states
    // none. Both must give a mask without false marks. The 15 frames of the third are too few, and
    // must not be made up for by sampling some of them again.
    for (const auto& [frames, duration] : {std::pair(230, 0.0), {230, 23.0}, {15, 1.5}}) {
        Pan pan(frames, Pan::loop(60));
        pan.duration = duration;
        TarrowMovieSource movie(pan);
        const Owned<IOverlayDetector> detector(createOverlayDetector());
        detector->setMovieSource(&movie);
        ASSERT_EQ(detector->run(), ESuccess);
        const tic_grey_image mask = borrowPixels(*detector->getMask());
        EXPECT_EQ(mask.empty(), frames == 15);
        for (int x = 20; x < 300 && !mask.empty(); ++x) ASSERT_EQ(mask(x, 100), 255) << x;
    }
}

TEST(MotionTracker, TakesKeyFramesByOverlapAndAtTheEnd) {
    Pan pan(21, Pan::straight(8));
    const VTrackingData pairs = track(pan);
    // Key frames come every 7 frames while the view moves on. Frame 20 follows only 6 after frame
    // 14, and is there because the film ends with it.
    EXPECT_THAT(keyFrames(pairs), ElementsAre(ElementsAre(0, 7, 14, 20)));
    EXPECT_LT(worstError(pairs, pan), 1.5);

    // The stated duration is only a hint: 21 frames take about two seconds, but neither 0.5 nor 0
    // may cut the tracking short or change a single pair.
    for (const double wrong : {0.5, 0.0}) {
        pan.duration = wrong;
        EXPECT_EQ(track(pan).getEntries(), pairs.getEntries());
    }
    EXPECT_THAT(keyFrames(track(pan, [](auto& tracker) { tracker.setTimeRange(0.5, 1.0); })),
                ElementsAre(ElementsAre(5, 10)));
}

TEST(MotionTracker, TakesAKeyFrameAfterFiveSecondsOfASteadyView) {
    Pan pan(70, Pan::straight(0));
    // Only every fifth frame is looked at. Frame 50 is exactly five seconds after frame 0 and
    // isn't taken yet; frame 55 is the first one beyond that. Frame 65 is the last multiple of 5
    // below 70, so it closes the film.
    EXPECT_THAT(keyFrames(track(pan, [](auto& tracker) { tracker.setFrameStep(5); })),
                ElementsAre(ElementsAre(0, 55, 65)));
}

TEST(MotionTracker, FollowsAZoom) {
    for (const double rate : {1.03, 1 / 1.03}) {
        Pan pan(40, Pan::straight(0));
        pan.retouch = [&](int frame, Image& image) {
            // Over 40 frames the scale changes by 1.03^39, about 3.2: from 0.5 up to about 1.58,
            // or from 1.6 down to about 0.51. At 0.5, column 0 reads photograph column 400 - 320 =
            // 80.
            const double scale = std::pow(rate, frame) * (rate > 1 ? 0.5 : 1.6);
            for (int y = 0; y < Pan::kHeight; ++y) {
                for (int x = 0; x < Pan::kWidth; ++x) {
                    const auto* pixel = &pan.photograph(400 + static_cast<int>((x - 160) / scale),
                                                        320 + static_cast<int>((y - 120) / scale));
                    image.setRGB(x, y, pixel[0], pixel[1], pixel[2]);
                }
            }
        };
        const auto segments = keyFrames(track(pan));
        // The Pan's path knows nothing of this zoom, so worstError() has no true motion to offer
        // here. The test asks only for one unbroken segment from the first frame to the last.
        ASSERT_EQ(segments.size(), 1U);
        EXPECT_EQ(segments[0].front(), 0);
        EXPECT_EQ(segments[0].back(), 39);
    }
}

TEST(MotionTracker, BridgesAShortGapAndBeginsAnewAfterACut) {
    Pan pan(30, [](int frame) { return frame < 12 ? std::pair(frame, 0) : std::pair(450, 380); });
    pan.retouch = [](int frame, Image& image) {
        if (frame == 4 || frame == 5) fill(image, {0, 0, Pan::kWidth, Pan::kHeight}, 128);
        if (frame == 8) image.setSize({64, 48});
    };
    // Frame 3 is the last before the grey pictures and becomes a key frame, from which tracking
    // goes on to frame 11. The odd-sized frame 8 leaves no trace. The view jumps at frame 12,
    // which starts the second segment.
    EXPECT_THAT(keyFrames(track(pan)), ElementsAre(ElementsAre(0, 3, 11), ElementsAre(12, 29)));
}

TEST(MotionTracker, NamesTheFramesThatNoOthersMatch) {
    Pan pan(40, Pan::straight(8));
    pan.retouch = [](int frame, Image& image) {
        if (frame >= 10 && frame < 25) fill(image, {0, 0, Pan::kWidth, Pan::kHeight}, 128);
    };
    Recorder recorder;
    track(pan, logTo(recorder));
    // Frames 10 to 24 are plain grey, which makes 15, and frame 9 at 0.9s is the last good one
    // before them.
    EXPECT_EQ(recorder.lines.back(),
              "MotionTracker: Left out 15 frames after 0.9s, which match no others");
}

TEST(MotionTracker, IsRightOrSaysWhereTooLittleDetailMisleadsIt) {
    for (const int darkness : {1, 20, 60}) {
        Pan pan(60, Pan::straight(2));
        std::minstd_rand random(1);
        pan.retouch = [&](int, Image& image) {
            if (darkness == 1) return;
            for (int y = 0; y < Pan::kHeight; ++y) {
                std::uint8_t* row = image.getBaseAddress() + y * image.getStride();
                for (int i = 0; i < 3 * Pan::kWidth; ++i) {
                    // Dividing by 20 leaves levels 0 to 12 and by 60 only 0 to 4, under noise of 0
                    // to 10. The sum stays far below 255, so it can't overflow a byte.
                    row[i] = row[i] / darkness + random() % 11;
                }
            }
        };
        Recorder recorder;
        const VTrackingData pairs = track(pan, logTo(recorder));

        std::vector<std::pair<double, double>> named;  // in seconds
        for (const std::string& line : recorder.lines) {
            double from = 0, to = 0;
            const char* form = "MotionTracker: Uncertain from %lfs to %lfs";
            if (std::sscanf(line.c_str(), form, &from, &to) == 2) named.emplace_back(from, to);
        }
        for (const auto& [a, b, H] : pairs.getEntries()) {
            // The middle of the pair, in seconds since frame 0, to match the times in the log.
            const double time = ((a + b) / 2.0 - Pan::timestampOf(0)) / Pan::kTicksPerSecond;
            const bool isNamed = std::ranges::any_of(named, [&](const auto& stretch) {
                return stretch.first < time && time < stretch.second;
            });
            const Homography truth = pan.intoPhotograph(b).inverse() * pan.intoPhotograph(a);
            // A pair may be wrong only if the log names its time as uncertain. The check after the
            // loop keeps the tracker from passing by naming everything: only the darkest film may
            // be named.
            EXPECT_TRUE(isNamed || cornerError(H, truth) < 2) << darkness << ' ' << time;
        }
        EXPECT_EQ(!named.empty(), darkness == 60);
    }
}

/// Lets the pan show a lawn through a coder. `light` makes its grey levels.
void filmLawn(Pan& pan, const std::function<int(int)>& light, const std::string& options) {
    const tic_grey_image ground = greyPhotograph("grass.png");
    std::string video;
    for (int i = 0; i < pan.frames; ++i) {
        const auto [left, top] = pan.path(i);
        for (int y = 0; y < Pan::kHeight; ++y) {
            for (int x = 0; x < Pan::kWidth; ++x) {
                // Lawn rows are read 200 higher than the path says, so the path's top must be at
                // least 200. The shift is the same for each frame and cancels out in the true
                // motion from one frame to another.
                video += char(light(ground(left + x, top - 200 + y)));
            }
        }
    }
    // The hook outlives this function, so it owns the decoded film. It replaces any earlier
    // retouch, and later changes to the path or frame count don't reach the film.
    pan.retouch = [video = compressed(video, 10, options)](int frame, Image& image) {
        for (int y = 0; y < Pan::kHeight; ++y) {
            for (int x = 0; x < Pan::kWidth; ++x) {
                const auto grey = static_cast<std::uint8_t>(
                    video.at((frame * Pan::kHeight + y) * Pan::kWidth + x));
                image.setRGB(x, y, grey, grey, grey);
            }
        }
    };
}

/// A coder that must save bits mixes some pictures of dull ground from their neighbours.
TEST(MotionTracker, TakesNoMixedPictureForAKeyFrame) {
    Pan pan(60, Pan::straight(3));
    filmLawn(
        pan, [](int grey) { return 80 + grey / 4; }, "-crf 34");
    const VTrackingData pairs = track(pan);
    EXPECT_EQ(keyFrames(pairs).size(), 1U);
    EXPECT_GT(pairs.getCount(), 2U);
    EXPECT_LT(worstError(pairs, pan), 1.5);
}

/// At dusk, coders leave the ground where it was until they code a picture by itself.
TEST(MotionTracker, LeapsOverFrozenPictures) {
    constexpr int kInterval = 20;
    // The division drops the remainder: frames 0 to 19 stand at column 0, 20 to 39 at 110, 40 to
    // 59 at 220, and frame 60 at 330.
    Pan pan(61, [](int frame) { return std::pair(frame / kInterval * 110, 300); });
    pan.retouch = [](int frame, Image& image) {
        // The seed changes only with the interval, so even the noise is the same in frozen
        // pictures, as in a picture the coder merely repeats.
        std::minstd_rand random(1 + frame / kInterval);
        for (int y = 0; y < Pan::kHeight; ++y) {
            std::uint8_t* row = image.getBaseAddress() + y * image.getStride();
            for (int i = 0; i < 3 * Pan::kWidth; ++i) row[i] = row[i] / 8 + random() % 11;
        }
    };
    const VTrackingData pairs = track(pan);
    EXPECT_THAT(keyFrames(pairs), ElementsAre(ElementsAre(0, 20, 40, 60)));
    EXPECT_LT(worstError(pairs, pan), 1);
}

/// Coders also leave some blocks of clear ground for a picture or two.
TEST(MotionTracker, TrustsPicturesWithSomeFrozenBlocks) {
    constexpr int kBlock = 16;
    Pan pan(30, Pan::straight(8));
    pan.retouch = [&](int frame, Image& image) {
        std::minstd_rand random(1 + frame);
        // The stale blocks come from where the previous frame stood. Frame 0 has none before it
        // and uses its own place, which changes nothing.
        const auto [left, top] = pan.path(std::max(frame - 1, 0));
        for (int y = 0; y < Pan::kHeight; y += kBlock) {
            for (int x = 0; x < Pan::kWidth; x += kBlock) {
                if (random() % 5 != 0) continue;
                // Blocks are copied whole, so kBlock has to divide both the width and the height
                // of the picture, or the copy would run over the edge.
                for (int row = y; row < y + kBlock; ++row) {
                    std::copy_n(&pan.photograph(left + x, top + row), 3 * kBlock,
                                image.getBaseAddress() + row * image.getStride() + 3 * x);
                }
            }
        }
    };
    const VTrackingData pairs = track(pan);
    EXPECT_THAT(keyFrames(pairs), ElementsAre(testing::AllOf(Contains(0), Contains(28))));
    EXPECT_LT(worstError(pairs, pan), 1.5);
}

TEST(MotionTracker, KeepsOnePictureOfDullGroundThatStandsStill) {
    Pan pan(30, Pan::straight(0));
    // Integer division leaves just the levels 200 to 206, so the ground has hardly any detail even
    // before it is coded.
    filmLawn(
        pan, [](int grey) { return 200 + grey / 40; }, "-crf 20");
    Recorder recorder;
    EXPECT_THAT(keyFrames(track(pan, logTo(recorder))), ElementsAre(ElementsAre(0)));
    EXPECT_EQ(recorder.lines.back(),
              "MotionTracker: Left out 29 frames after 0s, in which dull ground stands still");
}

TEST(MotionTracker, GoesOnAfterARestAboveDullGround) {
    Pan pan(60, [](int frame) {
        // Moves 3 pixels a frame up to frame 10, rests at 30 until frame 30, then moves on: frame
        // 59 is at 3 * (10 + 29) = 117.
        return std::pair(3 * (std::min(frame, 10) + std::max(frame - 30, 0)), 300);
    });
    filmLawn(
        pan, [](int grey) { return 180 + grey / 16; }, "-crf 20");
    // The capture copies the hook of filmLawn() before the assignment replaces it. The lawn has to
    // be drawn first, or it would cover the grey of frame 31, the first frame after the rest.
    pan.retouch = [film = pan.retouch](int frame, Image& image) {
        film(frame, image);
        if (frame == 31) fill(image, {0, 0, Pan::kWidth, Pan::kHeight}, 128);
    };
    EXPECT_THAT(keyFrames(track(pan)), ElementsAre(testing::AllOf(Contains(0), Contains(59))));
}

TEST(MotionTracker, PassesOverADamagedTimestampButFollowsALeap) {
    Pan pan(12, Pan::straight(1));
    const auto keyFramesWith = [&](int first, int last, int shift) {
        pan.restamp = [=](int frame, std::uint64_t& timestamp) {
            // The product must be signed for a negative shift. Added to the unsigned timestamp it
            // wraps around, so -30 moves the frame 30 frames back. The values are captured by copy
            // because the hook stays in the Pan after this call returns.
            if (frame >= first && frame <= last) timestamp += shift * int{Pan::kTicksPerFrame};
        };
        return keyFrames(track(pan));
    };
    EXPECT_THAT(keyFramesWith(4, 4, 1000), ElementsAre(ElementsAre(0, 11)));
    EXPECT_THAT(keyFramesWith(4, 4, -30), ElementsAre(ElementsAre(0, 11)));
    // A lone odd timestamp is passed over, but here the rest of the film keeps the new time.
    // Frames 5 and 11 therefore appear as 1005 and 1011, in the same segment as frame 0.
    EXPECT_THAT(keyFramesWith(4, 11, 1000), ElementsAre(ElementsAre(0, 1005, 1011)));
}

TEST(MotionTracker, FollowsTheSceneAndNotWhatIsMasked) {
    Pan pan(4, Pan::straight(5));
    pan.retouch = [&](int, Image& image) {  // the upper half of the picture is fixed
        for (int y = 0; y < 130; ++y) {
            std::copy_n(&pan.photograph(300, 400 + y), 3 * Pan::kWidth,
                        image.getBaseAddress() + y * image.getStride());
        }
    };
    tic_grey_image usable(800, 300);
    // Marks rows 130 to 299 as usable, which leaves out the fixed rows 0 to 129. The mask is
    // larger than the picture, and the tracker has to accept that.
    usable.view(0, 130, 800, 170).fill(255);
    const ServerSideImage mask(usable);
    const VTrackingData pairs = track(pan, [&](auto& tracker) { tracker.setMask(&mask); });
    const auto& [first, second, H] = pairs.getEntries().at(0);
    const Homography truth = pan.intoPhotograph(second).inverse() * pan.intoPhotograph(first);
    // Compares the motion at one point within the moving rows, not at the corners, since the upper
    // ones lie in the masked part.
    EXPECT_LT((mapPoint(H, {160, 185}) - mapPoint(truth, {160, 185})).norm(), 0.5);
}

TEST(MotionTracker, ClearsOnlyItsOwnKindsOfDebugFiles) {
    const TemporaryDirectory folder;
    for (const char* name : {"a.png", "b.txt", "a.png.keep", ".dat"}) writeText(folder / name, "");
    Pan pan(1, Pan::straight(0));
    track(pan, [&](auto& tracker) { tracker.setDebugDirectory(folder.path().c_str()); });
    std::vector<std::string> left;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
        left.push_back(entry.path().filename());
    }
    // Only the last extension counts, so "a.png.keep" stays, and ".dat" is a bare name without an
    // extension. The list would also show files written by the run, so a film of one frame must
    // leave none.
    EXPECT_THAT(left, testing::UnorderedElementsAre("a.png.keep", ".dat"));
}

TEST(KeyFrameMatcher, CorrectsDriftAndReadsEachFrameOnce) {
    Pan pan(41, Pan::loop(24));
    VTrackingData drifting;
    for (int frame = 1; frame < pan.frames; ++frame) {
        const Ticks a = Pan::timestampOf(frame - 1), b = Pan::timestampOf(frame);
        // Adds a constant error of (0.5, -0.3), about 0.58 pixels, to each true step. Over a lap
        // of 24 frames that sums up to 0.58 * 24, or 14 pixels.
        drifting.add(
            a, b, translation(0.5, -0.3) * pan.intoPhotograph(b).inverse() * pan.intoPhotograph(a));
    }
    TarrowMovieSource movie(pan);
    const Owned<IKeyFrameMatcher> matcher(createKeyFrameMatcher());
    matcher->setMovieSource(&movie);
    matcher->setActiveArea(kArea);
    matcher->setTrackingData(&drifting);
    ASSERT_EQ(matcher->run(), ESuccess);
    EXPECT_LE(pan.reads, pan.frames);

    const auto& all = dynamic_cast<const VTrackingData&>(*matcher->getMatchingData()).getEntries();
    VTrackingData added;
    // The matching data starts with the pairs that were passed in. They drift on purpose, so only
    // those the matcher found itself are measured.
    for (const auto& [a, b, H] : std::span(all).subspan(drifting.getCount())) added.add(a, b, H);
    ASSERT_GE(added.getCount(), 2);
    EXPECT_LT(worstError(added, pan), 0.5);  // a lap drifts by 14 pixels

    // A mask smaller than the picture can't cover it, and the run must fail, unlike with the
    // oversized mask that the tracker takes.
    const ServerSideImage small(tic_grey_image(100, 100));
    matcher->setMask(&small);
    EXPECT_EQ(matcher->run(), EFailure);
}

}  // namespace
}  // namespace Tarrow
