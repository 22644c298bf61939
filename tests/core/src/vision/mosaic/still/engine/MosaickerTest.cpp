/*
 * Drives the mosaicker over rendered survey pictures and checks its results, its stages and the
 * way it fails. The survey is rendered once and shared by the tests, as is the cache folder unless
 * a test sets its own; mosaics and documents go to a folder of the fixture. Work runs on another
 * thread: a run or stage is started, a recorder registered as listener notes what is reported, and
 * the test waits on the recorder's semaphores before it looks at the outcome. Tests that must act
 * in the middle of a run do so from the recorder's progress callback.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <semaphore>
#include <sstream>
#include <thread>

#include "quarnel/base/Assert.h"
#include "quarnel/base/LogWriter.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/System.h"
#include "quarnel/gis/FourCorners.h"
#include "quarnel/vision/StillImageMosaickerListener.h"
#include "quarnel/vision/metadata/Metadata.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/photos/Photographs.h"
#include "tests/support/survey/Survey.h"

namespace quarnel::vision {
namespace {

namespace fs = std::filesystem;
using Mosaicker = StillImageMosaicker;
using testing::ElementsAre;
using testing::HasSubstr;

// The folder is made on the first call and lives until the program ends, so what one test puts
// here is still there for the next. Tests must therefore leave its pictures unchanged and work on
// copies if they want to alter them.
const test::TemporaryDirectory& sharedFolder() {
    static const test::TemporaryDirectory folder;
    return folder;
}

const test::Survey& survey() {
    static const test::Survey survey = test::renderSurvey(sharedFolder() / "views");
    return survey;
}

/// A picture of something else, which claims to lie in the middle of the survey.
std::string strangerPath() {
    // The initializer runs once, since a second rename would find its source gone. The new name
    // matters as well: it lacks the "view_" by which the pairing test recognizes documents of the
    // real survey.
    static const std::string path = [] {
        const test::SurveyOptions options{
            .columns = 1, .rows = 1, .photograph = test::colourPhotograph("baboon.jpg")};
        fs::rename(test::renderSurvey(sharedFolder() / "other", options).views[0].path,
                   sharedFolder() / "stranger.jpg");
        return sharedFolder() / "stranger.jpg";
    }();
    return path;
}

// Searches subfolders too and expects the extension with its dot, as in ".tif". The error code
// keeps a missing folder from throwing: the iterator then equals the end and the result is empty,
// which lets tests count files before any were written.
std::vector<std::string> filesIn(const std::string& folder, const std::string& extension) {
    std::vector<std::string> paths;
    std::error_code absent;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder, absent)) {
        if (entry.path().extension() == extension) paths.push_back(entry.path());
    }
    return paths;
}

// Its methods are called while a test waits or goes on in its own thread, so a test should read
// the fields after a semaphore has told it that the work ended, or from within the callback. The
// lists are not cleared between runs; after a second run, back() still gives the latest stage, but
// the whole list covers both runs.
struct Recorder : StillImageMosaickerListener {
    void started() override { ++runs; }
    void finished(Mosaicker::ResultEnum last) override {
        // The result is stored before the release, so whoever acquires the semaphore sees the
        // value of the run that just ended.
        result = last;
        runEnded.release();
    }
    void startedStage(Mosaicker::StageEnum stage) override { begun.push_back(stage); }
    void finishedStage(Mosaicker::StageEnum stage) override {
        ended.push_back(stage);
        stageEnded.release();
    }
    void progress(double fraction) override { onProgress(fraction); }

    int runs = 0;
    Mosaicker::ResultEnum result = Mosaicker::NOT_INITIALIZED;
    std::vector<int> begun, ended;
    std::function<void(double)> onProgress = [](double) {};
    std::counting_semaphore<> runEnded{0}, stageEnded{0};
};

// Members are destroyed in reverse order, so the mosaicker goes first, while the area and the
// recorder it was given pointers to still exist. Keep it declared last.
class StillMosaicker : public testing::Test {
protected:
    void SetUp() override {
        area.initialize(nullptr);
        mosaicker.setImageList(survey().paths());
        // This cache outlives the test, so features found by one test can serve the next. A test
        // that counts on an empty cache, or damages it, has to set a folder of its own.
        mosaicker.setCacheFolder(sharedFolder() / "cache");
        mosaicker.setMosaicFolder(folder / "mosaics");
        mosaicker.setXMLFolder(folder / "xml");
        mosaicker.setNumberOfThreads(3);
        ASSERT_EQ(mosaicker.initialize(&area), Mosaicker::SUCCESS);
        ASSERT_TRUE(mosaicker.add(&recorder));
    }

    // Raises the number of stages in a run from 6 to 10.
    void enableEveryStage() {
        mosaicker.enableGainsBalancing(true);
        mosaicker.enableGeoregistration(true);
        mosaicker.setRenderType(Mosaicker::GEOTIFF_TILES);
    }

    // The inner call only tells whether the run could be started; how it went arrives later
    // through the listener. A run that is bound to fail thus still has to start with SUCCESS here.
    Mosaicker::ResultEnum runAll() {
        EXPECT_EQ(mosaicker.runAll(), Mosaicker::SUCCESS);
        recorder.runEnded.acquire();
        return recorder.result;
    }

    Mosaicker::StatusEnum runAlone(bool (Mosaicker::*start)()) {
        EXPECT_TRUE((mosaicker.*start)());
        recorder.stageEnded.acquire();
        // A successful matchPairs() ends two stages, a failed one just the first. Without the
        // second acquire, the leftover signal would end the wait for the next stage before that
        // stage is done.
        if (start == &Mosaicker::matchPairs && mosaicker.getResult() == Mosaicker::SUCCESS) {
            recorder.stageEnded.acquire();
        }
        return mosaicker.getStatus();
    }

    test::TemporaryDirectory folder;
    gis::FourCorners area;
    Recorder recorder;
    Mosaicker mosaicker;
};

TEST_F(StillMosaicker, TilesShowTheGroundWhereItIs) {
    enableEveryStage();
    mosaicker.setMosaicScaleFactor(1);
    // Pairs compare by stage first and by fraction second. A fraction may thus fall back when the
    // stage moves on, as from (3, 1.0) to (4, 0.0), but (3, 0.2) after (3, 0.5) fails. The
    // exchange below hands over the previous pair while it stores the new one.
    std::pair last(0, 0.0);
    recorder.onProgress = [&](double fraction) {
        double queried = -1;
        EXPECT_EQ(mosaicker.getProgress(queried), recorder.begun.back());
        EXPECT_EQ(queried, fraction);
        const std::pair now(static_cast<int>(recorder.begun.back()), fraction);
        EXPECT_GE(now, std::exchange(last, now));
    };
    ASSERT_EQ(runAll(), Mosaicker::SUCCESS);
    EXPECT_EQ(mosaicker.getStageCount(), 10);
    EXPECT_THAT(recorder.begun, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 9, 10));
    EXPECT_EQ(recorder.ended, recorder.begun);

    const test::MosaicScore score = scoreMosaic(survey(), filesIn(folder / "mosaics", ".tif"));
    EXPECT_GT(score.correlation, 0.95);
    EXPECT_LT(score.worstShift, 3);
    EXPECT_EQ(score.holes, 0);
}

TEST_F(StillMosaicker, OtherCamerasAndHeightsJoinTheOthers) {
    enableEveryStage();
    mosaicker.setMosaicScaleFactor(1);
    for (const test::SurveyOptions& options :
         {test::SurveyOptions{.uprightScale = 1.3}, test::SurveyOptions{.laterHeight = 1.8}}) {
        const test::Survey mixed = test::renderSurvey(folder / "views", options);
        // Both rounds use the same output folders and nothing is removed in between, so the count
        // of documents and the score also depend on the second round replacing the output of the
        // first.
        mosaicker.setImageList(mixed.paths());
        ASSERT_EQ(runAll(), Mosaicker::SUCCESS);
        EXPECT_EQ(mosaicker.getClusterCount(), 1);
        EXPECT_EQ(filesIn(folder / "xml", ".xml").size(), mixed.views.size());
        const test::MosaicScore score = scoreMosaic(mixed, filesIn(folder / "mosaics", ".tif"));
        EXPECT_GT(score.correlation, 0.94) << options.laterHeight;
        EXPECT_LT(score.worstShift, 3) << options.laterHeight;
    }
}

TEST_F(StillMosaicker, EachPairMatchingTypeGivesOneClusterWithoutTheStranger) {
    std::vector<std::string> paths = survey().paths();
    // The stranger sits between true neighbours, so sequential matching has to get past it too. Of
    // the 13 pictures, 12 must end up with a document.
    paths.insert(paths.begin() + 5, strangerPath());
    mosaicker.setImageList(paths);
    for (const auto type : {Mosaicker::EXHAUSTIVE, Mosaicker::GPS_GUIDED, Mosaicker::SEQUENTIAL}) {
        // Documents of the previous type would otherwise hide that the current one wrote too few.
        fs::remove_all(folder / "xml");
        mosaicker.setPairMatchingType(type);
        ASSERT_EQ(runAll(), Mosaicker::SUCCESS) << type;
        EXPECT_EQ(mosaicker.getStageCount(), 6);
        EXPECT_EQ(mosaicker.getClusterCount(), 1) << type;
        EXPECT_THAT(filesIn(folder / "xml", ".xml"),
                    testing::AllOf(testing::SizeIs(12), testing::Each(HasSubstr("view_"))))
            << type;
    }
}

TEST_F(StillMosaicker, SingleStagesGoOnFromEachOtherAndFailCleanlyWithoutTheirInput) {
    // Nothing has been read yet, so each of these has to report failure through the listener
    // rather than refuse to start: runAlone() expects true from the start and then waits for the
    // stage to end.
    for (const auto start :
         {&Mosaicker::detectFeatures, &Mosaicker::matchPairs, &Mosaicker::optimizeClusters,
          &Mosaicker::balanceGains, &Mosaicker::orthorectifyMosaics, &Mosaicker::georegisterMosaics,
          &Mosaicker::renderMosaics, &Mosaicker::writeMetadata}) {
        EXPECT_EQ(runAlone(start), Mosaicker::FAILED);
    }
    // The optional stages are left out on purpose of the order: rendering must work from what the
    // earlier calls left in memory. Started singly, a stage counts as one and does not trigger
    // started(), hence the zero runs below.
    for (const auto start : {&Mosaicker::readImages, &Mosaicker::detectFeatures,
                             &Mosaicker::matchPairs, &Mosaicker::optimizeClusters,
                             &Mosaicker::georegisterMosaics, &Mosaicker::renderMosaics}) {
        EXPECT_EQ(runAlone(start), Mosaicker::SUCCEEDED) << mosaicker.getCurrentStage();
    }
    EXPECT_EQ(mosaicker.getStageCount(), 1);
    EXPECT_EQ(recorder.runs, 0);
    EXPECT_EQ(filesIn(folder / "mosaics", ".tif").size(), 1U);
    EXPECT_EQ(filesIn(folder / "mosaics", ".kml").size(), 0U);

    mosaicker.reset();
    EXPECT_EQ(mosaicker.getClusterCount(), 0);
    EXPECT_EQ(runAlone(&Mosaicker::optimizeClusters), Mosaicker::FAILED);
}

TEST_F(StillMosaicker, AFailedStageEndsTheRun) {
    // A plain file takes the name of the mosaic folder, so the folder cannot be created. The run
    // gets as far as stage 9, which is still reported as ended, and stage 10 does not begin.
    test::writeText(folder / "mosaics", "in the way");
    mosaicker.setRenderType(Mosaicker::PREVIEW);
    EXPECT_EQ(runAll(), Mosaicker::INVALID_MOSAIC_FOLDER);
    EXPECT_EQ(mosaicker.getStatus(), Mosaicker::FAILED);
    EXPECT_THAT(recorder.ended, ElementsAre(1, 2, 3, 4, 5, 9));

    mosaicker.setFixedRadialCoefficient(5);
    EXPECT_EQ(runAll(), Mosaicker::NO_FIELD_OF_VIEW);
    mosaicker.setFixedRadialCoefficient(0);

    // This setting and the blocked folder stay in place from here on. Each later mistake shows up
    // earlier in the run than those before it, and the first failure decides the result, so the
    // order of these checks matters.
    mosaicker.setMinimumMatchesFraction(1);
    EXPECT_EQ(runAll(), Mosaicker::NO_CLUSTERS);
    // The mosaicker keeps the pointer from initialize(), so emptying the area here changes the
    // next run without another call.
    area = {};
    EXPECT_EQ(runAll(), Mosaicker::GPS_PAIRING_FAILED);
    mosaicker.setImageList({folder / "absent.jpg"});
    EXPECT_EQ(runAll(), Mosaicker::FILE_MISSING);
}

TEST_F(StillMosaicker, ACacheThatCannotBeWrittenIsNoLackOfOverlap) {
    // Nothing can be created below a device file, whatever rights the user has. The error must
    // surface where features are stored, not later as pictures that fail to match.
    mosaicker.setCacheFolder("/dev/null/cache");
    EXPECT_EQ(runAll(), Mosaicker::INVALID_OUTPUT_FOLDER);
    EXPECT_EQ(recorder.ended.back(), Mosaicker::DETECT_FEATURES);
}

TEST_F(StillMosaicker, AbortReturnsInEveryStageAndLeavesASoundCache) {
    enableEveryStage();
    mosaicker.setCacheFolder(folder / "cache");
    for (int stage = 1; stage <= 10; ++stage) {
        std::binary_semaphore reached(0);
        recorder.onProgress = [&, isFirst = true](double) mutable {
            // The stage is tested first, so the flag is used up only in the stage wanted, and
            // later reports of that stage do nothing.
            if (mosaicker.getCurrentStage() != stage || !std::exchange(isFirst, false)) return;
            EXPECT_FALSE(mosaicker.readImages());
            // Called from within the callback, abort() must return without waiting for the work,
            // which cannot go on until the callback does. The second call below comes from the
            // test's thread.
            mosaicker.abort();
            reached.release();
        };
        ASSERT_EQ(mosaicker.runAll(), Mosaicker::SUCCESS);
        reached.acquire();
        mosaicker.abort();
        recorder.runEnded.acquire();
        EXPECT_EQ(mosaicker.getStatus(), Mosaicker::ABORTED);
        EXPECT_EQ(recorder.ended, recorder.begun);
        EXPECT_EQ(recorder.ended.back(), stage);

        // An abort stays in force until reset(): a new run can be started but ends in its first
        // stage.
        EXPECT_EQ(runAll(), Mosaicker::WORK_ABORTED);
        EXPECT_EQ(mosaicker.getStatus(), Mosaicker::ABORTED);
        EXPECT_EQ(recorder.ended.back(), Mosaicker::READ_IMAGES);
        mosaicker.reset();
    }
    // The last callback refers to a semaphore that went out of scope with the loop. The final run
    // then has to succeed on a cache that ten aborted runs have left behind.
    recorder.onProgress = [](double) {};
    EXPECT_EQ(runAll(), Mosaicker::SUCCESS);
    EXPECT_EQ(filesIn(folder / "xml", ".xml").size(), 12U);
}

TEST_F(StillMosaicker, NewImagesJoinThoseInTheCache) {
    // In the shared cache, other tests may already have left all 12 pictures, and the second run
    // would have nothing new to add to the first six.
    mosaicker.setCacheFolder(folder / "cache");
    mosaicker.enableGeoregistration(true);
    std::vector<std::string> paths = survey().paths();
    mosaicker.setImageList({paths.begin(), paths.begin() + 6});
    ASSERT_EQ(runAll(), Mosaicker::SUCCESS);
    mosaicker.setImageList(paths);
    EXPECT_EQ(runAll(), Mosaicker::SUCCESS);
}

TEST_F(StillMosaicker, WhatLeavesTheCacheIsMadeAgainWhileThePictureIsThere) {
    const test::TemporaryDirectory copies;
    fs::copy(sharedFolder() / "views", copies / "views");
    const std::vector<std::string> paths = Mosaicker::findImages(copies / "views", true);
    mosaicker.setImageList(paths);
    mosaicker.enableGainsBalancing(true);
    mosaicker.setRenderType(Mosaicker::PREVIEW);
    mosaicker.setCacheFolder(folder / "cache");
    const auto disturb = [&](int stage, const std::function<void()>& action) {
        // The action runs once, at the first report of the given stage, while the work is held up
        // in the callback.
        recorder.onProgress = [&, stage, action, isFirst = true](double) mutable {
            if (recorder.begun.back() == stage && std::exchange(isFirst, false)) action();
        };
        return runAll();
    };
    // The cases build on each other: the second moves the cache to "other", and the third removes
    // that very folder during a later run. Each time the lost data must be made again from the
    // pictures.
    const std::pair<int, std::function<void()>> cases[] = {
        {Mosaicker::ANALYZE_CONNECTIVITY, [&] { mosaicker.clearCache(); }},
        {Mosaicker::MATCH_PAIRS, [&] { mosaicker.setCacheFolder(folder / "other"); }},
        {Mosaicker::BALANCE_GAINS, [&] { fs::remove_all(folder / "other"); }},
    };
    for (const auto& [stage, action] : cases) {
        fs::remove_all(folder / "xml");
        ASSERT_EQ(disturb(stage, action), Mosaicker::SUCCESS) << stage;
        EXPECT_EQ(filesIn(folder / "xml", ".xml").size(), 12U) << stage;
    }

    mosaicker.setRenderType(Mosaicker::SIMPLE_KML);
    const auto replace = [&] {
        fs::copy(paths[0], paths[7], fs::copy_options::overwrite_existing);
    };
    // The file still exists but now holds another picture. A picture that changed during the run
    // counts as missing, since its data no longer belong together.
    EXPECT_EQ(disturb(Mosaicker::OPTIMIZE_CLUSTERS, replace), Mosaicker::FILE_MISSING);
    const auto losePicture = [&] {
        mosaicker.clearCache();
        fs::remove(paths[7]);
    };
    EXPECT_EQ(disturb(Mosaicker::ANALYZE_CONNECTIVITY, losePicture), Mosaicker::FILE_MISSING);
}

TEST_F(StillMosaicker, ANewImageListWaitsForTheNextRun) {
    const std::vector<std::string> paths = survey().paths();
    recorder.onProgress = [&](double fraction) {
        // The list is replaced once reading has begun, so the first run must still deliver 12
        // documents and the second 3.
        if (recorder.begun.back() == Mosaicker::READ_IMAGES && fraction > 0) {
            mosaicker.setImageList({paths.begin(), paths.begin() + 3});
        }
    };
    for (const std::size_t count : {12U, 3U}) {
        fs::remove_all(folder / "xml");
        ASSERT_EQ(runAll(), Mosaicker::SUCCESS);
        EXPECT_EQ(filesIn(folder / "xml", ".xml").size(), count);
    }
}

TEST_F(StillMosaicker, ASurveysOwnDocumentsServeInPlaceOfItsTags) {
    const auto getCorners = [&] {
        std::vector<tnl_vector_2> corners;
        for (const std::string& image : mosaicker.getImageList()) {
            const std::string name = fs::path(image).stem().string() + ".xml";
            const auto document = Metadata::loadMetadata((folder / "xml/" + name).c_str());
            // Pictures without a document are skipped, so callers must check the number of
            // corners: two for each of 12 pictures make 24.
            if (!document) continue;
            auto& ground = *document->getImage(0)->getGeoRegistration()->getFourCorners();
            for (const Metadata::ILocation* corner :
                 {ground.getTopLeft(), ground.getBottomRight()}) {
                corners.push_back(
                    survey().groundPixelAt(corner->getLatitude(), corner->getLongitude()));
            }
        }
        return corners;
    };
    mosaicker.enableGeoregistration(true);
    // The tags' focal length is not to be needed.
    mosaicker.setFixedFieldOfView(2 * std::atan(400 / survey().focalLength) * 180 / M_PI);
    ASSERT_EQ(runAll(), Mosaicker::SUCCESS);
    const std::vector<tnl_vector_2> corners = getCorners();
    ASSERT_EQ(corners.size(), 24U);

    fs::copy(sharedFolder() / "views", folder / "bare");
    // Strips the tags in place; without the overwrite option the tool would keep tagged copies
    // beside the pictures.
    test::run({"exiftool", "-q", "-all=", "-overwrite_original", folder / "bare"});
    fs::copy(folder / "xml", folder / "bare");
    // The documents now lie beside the bare pictures. Removing the originals makes sure that
    // getCorners() reads what the second run wrote.
    fs::remove_all(folder / "xml");
    mosaicker.setImageList(Mosaicker::findImages(folder / "bare", true));
    mosaicker.setFixedFieldOfView(0);
    ASSERT_EQ(runAll(), Mosaicker::SUCCESS);
    const std::vector<tnl_vector_2> again = getCorners();
    ASSERT_EQ(again.size(), corners.size());
    for (std::size_t i = 0; i < corners.size(); ++i) EXPECT_LT((again[i] - corners[i]).norm(), 1);
}

TEST_F(StillMosaicker, WorkUnderWayRefusesMoreAndCanBeAbortedAmidItsJobs) {
    mosaicker.setCacheFolder(folder / "cache");
    std::binary_semaphore reached(0), resume(0);
    recorder.onProgress = [&, isFirst = true](double fraction) mutable {
        if (recorder.begun.back() != Mosaicker::DETECT_FEATURES || fraction == 0 ||
            !std::exchange(isFirst, false)) {
            return;
        }
        // Holds the work in the middle of the stage until the test lets it go, so the refusals
        // below do not depend on timing.
        reached.release();
        resume.acquire();
    };
    ASSERT_EQ(mosaicker.runAll(), Mosaicker::SUCCESS);
    reached.acquire();
    EXPECT_EQ(mosaicker.runAll(), Mosaicker::THREAD_START_FAILED);
    EXPECT_FALSE(mosaicker.writeMetadata());
    EXPECT_EQ(mosaicker.getCurrentStage(), Mosaicker::DETECT_FEATURES);
    mosaicker.setLogVerbosity(1, 2, 3);
    // This must come before abort(), which waits here for the work to end and could not return
    // while the callback is blocked. The checks after it rely on that wait and acquire no
    // semaphore.
    resume.release();
    mosaicker.abort();
    EXPECT_EQ(mosaicker.getStatus(), Mosaicker::ABORTED);
    EXPECT_EQ(recorder.ended, recorder.begun);
}

TEST_F(StillMosaicker, TheMaskIsCopied) {
    {
        Mask mask;
        mask.setSize(800, 600);
        mask.clear();
        mosaicker.setImageMask(mask);
    }
    // Handing the mosaicker its own mask must not empty it. The cleared mask hides everything, so
    // NO_CLUSTERS shows that it is still in force, although the original is gone.
    mosaicker.setImageMask(mosaicker.getImageMask());
    EXPECT_EQ(runAll(), Mosaicker::NO_CLUSTERS);
    mosaicker.setImageMask(Mask());
    EXPECT_EQ(runAll(), Mosaicker::SUCCESS);
}

TEST_F(StillMosaicker, FailedChecksGoToTheLogAtTheChosenLevels) {
    std::ostringstream log;
    Logger::setStream(&log);
    Logger::setVerbosityLevel(2);
    // Failures are logged at level 2, which the logger lets through; the other two levels lie
    // above its limit. The error stream gets both messages regardless.
    mosaicker.setLogVerbosity(2, 3, 4);
    testing::internal::CaptureStderr();
    ReportAssertFailure("x", "a", 7);
    ReportAssertWarning("y", "b", 8);
    Logger::setStream(nullptr);
    Logger::setVerbosityLevel(0);
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "a:7: Assert failure: x\nb:8: Assert warning: y\n");
    EXPECT_THAT(log.str(), HasSubstr("AssertHandler::HandleAssert() - a:7: Assert failure: x\n"));
    EXPECT_THAT(log.str(), testing::Not(HasSubstr("warning")));

    struct FailingWriter : LogWriter {
        void write(const std::string&, const std::string&, const std::string&,
                   unsigned int) override {
            ReportAssertFailure("inner", "c", 9);
            // The flag is cleared before the thread starts, so the nested call of write() does not
            // start yet another. Joining inside write() would hang if a lock were held around the
            // writer.
            if (std::exchange(_isFirst, false)) {
                std::thread([] { ReportAssertFailure("other thread", "d", 10); }).join();
            }
        }
        void write(const std::string&, unsigned int) override {}
        bool _isFirst = true;
    } writer;
    mosaicker.setLogVerbosity(0, 0, 0);
    Logger::setWriter(&writer);
    testing::internal::CaptureStderr();
    ReportAssertFailure("x", "a", 7);
    Logger::setWriter(nullptr);
    // A failure inside the writer is printed but not logged again, or it would recurse without
    // end. That guard holds per thread: the message of the other thread does reach the writer,
    // which gives the second "inner" line.
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "a:7: Assert failure: x\nc:9: Assert failure: inner\n"
              "d:10: Assert failure: other thread\nc:9: Assert failure: inner\n");
}

TEST(StillMosaickerSetUp, GoesFromNoEngineOverFailuresToAnIdleOne) {
    const test::TemporaryDirectory folder;
    Recorder recorder;
    gis::FourCorners area;
    Mosaicker mosaicker;
    std::vector<std::string> chosen;
    const gis::GeoCoordinate middle(test::Survey::kLatitude, test::Survey::kLongitude);
    EXPECT_EQ(mosaicker.runAll(), Mosaicker::NOT_INITIALIZED);
    EXPECT_EQ(mosaicker.getResult(), Mosaicker::NOT_INITIALIZED);
    EXPECT_EQ(mosaicker.getStageCount(), -1);
    EXPECT_EQ(mosaicker.getClusterCount(), -1);
    EXPECT_FALSE(mosaicker.add(&recorder));
    EXPECT_FALSE(mosaicker.detectFeatures());
    EXPECT_FALSE(mosaicker.clearCache());
    EXPECT_FALSE(mosaicker.filterImageList(chosen, survey().paths(), middle, 1000));

    mosaicker.setCacheFolder(folder / "cache");
    EXPECT_EQ(mosaicker.initialize(nullptr), Mosaicker::INVALID_AREA);
    EXPECT_EQ(mosaicker.getMosaicFolder(), getExecutableDirectory() + "/Mosaics");
    EXPECT_EQ(mosaicker.runAll(), Mosaicker::NOT_INITIALIZED);
    mosaicker.setNumberOfThreads(-1);
    EXPECT_EQ(mosaicker.initialize(&area), Mosaicker::THREAD_POOL_START_FAILED);
    mosaicker.setNumberOfThreads(1);
    EXPECT_EQ(mosaicker.initialize(&area), Mosaicker::SUCCESS);
    // Once the engine is there, another call succeeds at once and does not look at the area.
    EXPECT_EQ(mosaicker.initialize(nullptr), Mosaicker::SUCCESS);

    EXPECT_EQ(mosaicker.runAll(), Mosaicker::NO_IMAGES);
    EXPECT_FALSE(mosaicker.readImages());
    EXPECT_FALSE(mosaicker.add(nullptr));
    EXPECT_TRUE(mosaicker.add(&recorder));
    // A listener added twice has to be removed twice; the third removal finds none.
    EXPECT_TRUE(mosaicker.add(&recorder));
    EXPECT_TRUE(mosaicker.remove(&recorder));
    EXPECT_TRUE(mosaicker.remove(&recorder));
    EXPECT_FALSE(mosaicker.remove(&recorder));

    EXPECT_TRUE(mosaicker.filterImageList(chosen, survey().paths(), {{46, -92}, {47, -93}}));
    EXPECT_EQ(chosen, Mosaicker::findImages(sharedFolder() / "views", true));
    EXPECT_TRUE(mosaicker.clearCache());
    // Clearing empties the folder but keeps it, as is_empty() would throw if it were gone.
    EXPECT_TRUE(fs::is_empty(folder / "cache"));
}

}  // namespace
}  // namespace quarnel::vision
