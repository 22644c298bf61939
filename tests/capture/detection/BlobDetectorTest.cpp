/*
 * Runs the blob detector over drawn disc scenes and compares what it finds with the discs' known
 * centres. The fixture puts the default scene of 24 discs into two of the six images of a project,
 * left frame 0 and right frame 2, and selects the embedded models. Settings go through the shared
 * property manager and are read when a detector is built or run, so a test sets them before it
 * calls Detect. Tests of the algorithm pass an image to VBlobDetectorHelper, while tests of whole
 * runs use VBlobDetector or its thread pool, which store their results in the data manager, and
 * then count those or read the log.
 */
#include "capture/detection/BlobDetector.h"

#include <opencv2/imgproc.hpp>
#include <stdexcept>

#include "capture/detection/BlobDetectorThreadPool.h"
#include "capture/resources/Resources.h"
#include "libs/diagnostics/Log.h"
#include "tests/capture/data/Project.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/markers/Discs.h"

namespace Fenra {
namespace {

using namespace quarnel::test;
using namespace testing;

// Codes the image as one H.264 picture and decodes it again, so that the markers carry real
// compression errors. The size must be even on both sides, because yuv420p halves the colour
// planes.
ByteImage ThroughH264(const ByteImage& image) {
    const std::string size = std::to_string(image.width()) + "x" + std::to_string(image.height());
    // The raw video has no header and no row padding, so its size goes on the command line and the
    // pixels are sent from a clone as one block.
    const std::string coded =
        run(words("ffmpeg -v error -f rawvideo -pix_fmt gray -s " + size +
                  " -i - -pix_fmt yuv420p -c:v libx264 -qp 28 -f h264 -"),
            {reinterpret_cast<const char*>(image.clone().row(0)), image.size()});
    auto decoded = ByteImage::packed(image.width(), image.height());
    run(words("ffmpeg -v error -f h264 -i - -f rawvideo -pix_fmt gray -"), coded)
        .copy(reinterpret_cast<char*>(decoded.row(0)), decoded.size());
    return decoded;
}

class Detection : public Project {
protected:
    Detection() : Project(3) {
        UseEmbeddedBlobModels(*properties);
        manager->SetImage({Frame(0), kLeft}, scene.image);
        manager->SetImage({Frame(2), kRight}, scene.image);
    }

    void Set(const std::string& name, const TPropertyValue& value) {
        properties->SetValue("BlobParameters." + name, value);
    }

    std::vector<VBlob_V3> Detect(const ByteImage& image) {
        std::vector<VBlob_V3> blobs;
        EXPECT_TRUE(VBlobDetectorHelper(properties).Detect(image, blobs));
        return blobs;
    }

    // Counts the two images that have a picture. A full run over the default scene gives 24 + 24 =
    // 48.
    std::size_t StoredCount() const {
        return manager->GetDetectionList(Frame(0), kLeft).size() +
               manager->GetDetectionList(Frame(2), kRight).size();
    }

    std::shared_ptr<VPropertyManager> properties = manager->GetPropertyManager();
    DiscScene scene{{.minRadius = 5}};
};

TEST_F(Detection, DefaultDetectorFindsCodedMarkers) {
    Set("FindWhiteBlobs", true);
    for (const bool white : {false, true}) {
        const DiscScene coded({10, 10, 80, 80, 5, 14, white, 7});
        const auto blobs = Detect(ThroughH264(coded.image));
        // There is one error for each disc that was found, so the size of the list tells how many
        // were. Sorting puts the median in the middle.
        auto errors = coded.errorsOf(blobs);
        std::ranges::sort(errors);
        ASSERT_GE(errors.size(), 98u);
        EXPECT_LE(errors[errors.size() / 2], 0.3);
        EXPECT_THAT(blobs, Each(Field(&VBlob_V3::DetectionColor, white ? 2 : 1)));
        std::cout << errors.size() << " of 100, median " << errors[errors.size() / 2] << " px\n";
    }
    // A radius of zero draws no discs. Neither the plain ground nor its compression errors may
    // pass for a marker.
    const DiscScene blank({10, 10, 64, 64, 0, 0});
    EXPECT_THAT(Detect(blank.image), IsEmpty());
    EXPECT_THAT(Detect(ThroughH264(blank.image)), IsEmpty());
}

// The limits bound the fitted ellipse, which for a small disc is about 0.86 of its true size.
TEST_F(Detection, SmallestMarkersNeedLowerRadiusLimits) {
    // At about 0.86 of the true size, radii of 4 to 4.3 are fitted as 3.4 to 3.7, which the
    // default lower limit turns away.
    const DiscScene small({.minRadius = 4, .maxRadius = 4.3});
    const ByteImage coded = ThroughH264(small.image);
    EXPECT_THAT(Detect(coded), IsEmpty());
    Set("BlackMinRadius", 3.0);
    const DiscScene least({.minRadius = 3, .maxRadius = 3});
    // A lower upper limit must not change what is found among small discs.
    for (const double maxRadius : {50.0, 10.0}) {
        Set("BlackMaxRadius", maxRadius);
        EXPECT_THAT(small.errorsOf(Detect(coded)), AllOf(SizeIs(24), Each(Lt(0.3))));
        EXPECT_THAT(least.errorsOf(Detect(least.image)), AllOf(SizeIs(24), Each(Lt(0.2))));
    }
    const DiscScene close({8, 8, 32, 32, 4.4, 5});
    EXPECT_THAT(close.errorsOf(Detect(close.image)), AllOf(SizeIs(64), Each(Lt(0.2))));

    Set("BlackMinRadius", 1.5);  // as in a picture of half the size
    Set("BlackMaxRadius", 5.0);
    // Radii of 2 to 2.5 are half of 4 to 5, just as the lower limit of 1.5 is half of the 3 above.
    const DiscScene tiny({8, 8, 24, 24, 2, 2.5});
    EXPECT_THAT(tiny.errorsOf(Detect(tiny.image)), AllOf(SizeIs(64), Each(Lt(0.2))));
}

// Divides each pixel as an integer and leaves the given image as it was. With a divisor of 8, an
// edge of 140 grey levels keeps about 17.
ByteImage Darkened(const ByteImage& image, int divisor) {
    ByteImage dark = image.clone();
    for (int y = 0; y < dark.height(); ++y) {
        for (int x = 0; x < dark.width(); ++x) dark(x, y) /= divisor;
    }
    return dark;
}

TEST_F(Detection, FindsMarkersInLittleLight) {
    const ByteImage dark = Darkened(scene.image, 8);
    EXPECT_THAT(scene.errorsOf(Detect(dark)), AllOf(SizeIs(24), Each(Lt(0.3))));
    Set("FindWhiteBlobs", true);
    EXPECT_THAT(scene.errorsOf(Detect(dark)), AllOf(SizeIs(24), Each(Lt(0.3))));
}

TEST_F(Detection, WhiteMarkersHaveOneSizeInAnyLight) {
    Set("FindWhiteBlobs", true);
    ByteImage image = DiscScene({4, 4, 160, 160, 8, 8, true}).image;
    // The matrix borrows the image's pixels, so the blur and the subtraction below change image
    // itself.
    cv::Mat pixels(image.height(), image.width(), CV_8UC1, image.row(0), image.y_step());
    cv::GaussianBlur(pixels, pixels, {}, 1.5);
    // The subtraction saturates: a pixel of 35 or less becomes 0 and does not wrap round to a
    // bright value.
    cv::subtract(pixels, 35, pixels);  // The rest of the picture is dark in any light.
    for (const int divisor : {1, 2}) {
        const auto blobs = Detect(Darkened(image, divisor));
        // The true diameter is 16. One range for both divisors shows that the measured width does
        // not follow the brightness.
        EXPECT_THAT(blobs,
                    AllOf(SizeIs(16), Each(Field(&VBlob_V3::width, AllOf(Gt(13.5), Lt(15))))));
    }
}

// Writes the embedded forests to files and names those files in the properties, so the models are
// the same but count as the user's own. The dark picture in which the embedded ones find 24
// markers then yields none, because it is not brightened first. The folder must live until the
// last Detect, as each call builds a helper that reads the files.
TEST_F(Detection, OwnForestsSeeThePictureAsItIs) {
    const TemporaryDirectory folder;
    for (const std::string colour : {"Black", "White"}) {
        const std::string name = "RandomForest_" + colour + "Blobs.csv";
        writeText(folder / name, *ReadResourceOrFile(":com.Pandrel.PyFenraBase." + name));
        Set("RF_" + colour + "Blobs_Filename", folder / name);
    }
    EXPECT_THAT(Detect(scene.image), SizeIs(24));
    EXPECT_THAT(Detect(Darkened(scene.image, 8)), IsEmpty());
}

// A project switches the elongated fitters on, which see a disc of this size two levels up as well.
TEST_F(Detection, MultiStageDetectorFindsEachDiscOnceWithAProjectsSettings) {
    Set("UseTorDetector", true);
    const DiscScene discs({12, 8, 64, 64, 7.3, 7.7});
    const auto blobs = Detect(discs.image);
    EXPECT_THAT(discs.errorsOf(blobs), AllOf(SizeIs(96), Each(Lt(0.15))));
    EXPECT_THAT(blobs, AllOf(SizeIs(96), Each(Field(&VBlob_V3::LocalizationStatus, 1))));
}

TEST_F(Detection, ThreadsAndRowStepChangeNothing) {
    // The view shares the scene's pixels and row step, whereas its clone below has rows of its
    // own. Comparing the parallel run on the view with the serial run on the clone covers both
    // differences at once.
    const ByteImage crop = scene.image.view_if_inside(0, 0, 320, 256);
    for (const int step : {1, 3}) {
        Set("ImageSampleStep", step);
        Set("UseNewBlobLocalizer", step == 1);
        Set("Parallelize", true);
        const auto parallel = Detect(crop);
        Set("Parallelize", false);
        // Two empty lists would be equal too, hence the second condition.
        EXPECT_THAT(Detect(crop.clone()), AllOf(Eq(parallel), Not(IsEmpty())));
    }
}

// The second run finds the same 48 blobs again and drops them as duplicates of the stored ones. It
// must not leave an undo step either, or the single Undo would take back that step and leave 48.
TEST_F(Detection, SecondRunAddsNothingAndOneUndoRemovesAll) {
    for (const bool useTor : {false, true}) {
        Set("UseTorDetector", useTor);
        for (int run = 0; run < 2; ++run) {
            EXPECT_TRUE(VBlobDetector(manager).Detect());
            EXPECT_EQ(StoredCount(), 48u);
        }
        EXPECT_EQ(manager->GetDetectionList(Frame(0), kLeft).at(0).DetectionMethod, useTor ? 2 : 1);
        database->Undo();
        EXPECT_EQ(StoredCount(), 0u);
    }
}

TEST_F(Detection, MissingPicturesAreToldOnceForEachCameraAndFailIfAllAreMissing) {
    EXPECT_TRUE(VBlobDetector(manager).Detect());
    // Left has a picture for frame 0 alone, so it lacks 1 and 2. Right has one for frame 2 alone,
    // so it lacks 0 and 1.
    EXPECT_THAT(log.texts(),
                IsSupersetOf({EndsWith("Camera [cam.channel.2] lacks [2] of [3] pictures, first at "
                                       "frame [1]."),
                              EndsWith("Camera [other] lacks [2] of [3] pictures, first at frame "
                                       "[0].")}));
    VBlobDetector detector(manager);
    detector.SetFrames({Frame(1)});
    EXPECT_FALSE(detector.Detect());
    EXPECT_THAT(log.texts().back(), HasSubstr("There are no pictures."));

    // Of a frame that its recorder dropped, a camera's file lacks none.
    database->GetImageFileSpecs().add(kLeft, {"", false, 3});
    // Drops are counted in the file, which starts 3 pictures before the project: 3 + 1 = 4 is
    // Frame(1).
    database->GetImageSequenceDrops().add(kLeft, {4});
    EXPECT_FALSE(detector.Detect()) << "the other camera's is missing";
    detector.SetSensors({kLeft});
    EXPECT_TRUE(detector.Detect());
}

// A run narrowed to one frame or one camera passes and names the camera in a warning. The last run
// covers all frames and cameras, finds no marker anywhere and fails.
TEST_F(Detection, PicturesWithoutMarkersFailAWholeTakeOrNameTheirCamera) {
    const ByteImage covered = DiscScene({10, 10, 64, 64, 0, 0}).image;
    manager->SetImage({Frame(0), kLeft}, covered);
    VBlobDetector detector(manager);
    detector.SetFrames({Frame(0)});
    EXPECT_TRUE(detector.Detect());
    EXPECT_THAT(log.texts().back(), HasSubstr("camera [cam.channel.2] show no markers."));

    manager->SetImage({Frame(2), kRight}, covered);
    VBlobDetector oneCamera(manager);
    oneCamera.SetSensors({kRight});
    EXPECT_TRUE(oneCamera.Detect());
    EXPECT_THAT(log.texts().back(), HasSubstr("camera [other] show no markers."));
    EXPECT_FALSE(VBlobDetector(manager).Detect());
    EXPECT_THAT(log.texts().back(), HasSubstr("The pictures show no markers."));
}

TEST_F(Detection, CancelledAndFailedRunsAddNothing) {
    struct : tmv_progress_gui {
        bool is_cancelled() override { return true; }
    } impatient;
    tmv_progress_root root(&impatient, "", false);
    // Cancelling is no failure, so the run returns true although it stores nothing.
    EXPECT_TRUE(VBlobDetector(manager).Detect(root.sub_progress(0, 1)));
    Set("RF_WhiteBlobs_Filename", std::string(":/absent"));
    EXPECT_FALSE(VBlobDetector(manager).Detect());
    EXPECT_THAT(log.texts(), Contains("Failed to open detector file [:/absent]"));
    EXPECT_EQ(StoredCount(), 0u);
}

// A step of 0 trips an assertion inside the detection. The handler turns it into an exception,
// which has to be caught in the task, logged and reported as false by the pool and by
// VBlobDetector alike.
TEST_F(Detection, ExceptionInATaskIsLoggedAndFailsTheRun) {
    Set("ImageSampleStep", 0);
    const auto previous =
        Vantrace::SetAssertFailHandler([](const char* expression, const char*, std::uint32_t) {
            throw std::logic_error(expression);
        });
    VBlobDetectorThreadPool pool(manager, 1);
    pool.SetSensors({kLeft});
    pool.SetFrames({Frame(0)});
    EXPECT_FALSE(pool.DetectFrames());
    EXPECT_FALSE(VBlobDetector(manager).Detect());
    // The handler is global, so the former one goes back before the test ends.
    Vantrace::SetAssertFailHandler(previous);
    EXPECT_THAT(log.texts(), Contains("Blob detection failed: i_ImSampleStep>0").Times(Ge(2)));
    EXPECT_EQ(StoredCount(), 0u);
}

// Under the default handler the assertion is logged, once for each bad step, and detection goes on
// with the result of the default step.
TEST_F(Detection, StepBelowOneIsRefused) {
    const auto expected = Detect(scene.image);
    for (const int step : {0, -2}) {
        Set("ImageSampleStep", step);
        EXPECT_EQ(Detect(scene.image), expected);
    }
    EXPECT_THAT(log.texts(), Contains(HasSubstr("i_ImSampleStep>0")).Times(2));
}

// Distance and size are both measured by the larger axis, here 20 for the stored blob. The
// distance limit is 0.2 * 20 = 4, so near goes at 4 and apart stays at 4.1. The size limit is a
// ratio of 0.5, so alike goes at 10 / 20 and smaller stays at 9.9 / 20. The two equal copies of
// apart both stay, as new blobs are not compared with one another.
TEST_F(Detection, NewBlobsAreComparedOnlyWithStoredOnes) {
    manager->AddDetections(Frame(1), kLeft, std::vector<VBlob_V3>{{100, 100, 20, 8}});
    const VBlob_V3 near{104, 100, 8, 20}, apart{104.1f, 100, 20, 20};
    const VBlob_V3 alike{100, 100, 10, 10}, smaller{100, 100, 9.9f, 9.9f};
    std::vector blobs{near, apart, alike, smaller, apart};
    RemoveDuplicateDetections(manager, Frame(1), kLeft, 0.2, 0.5, blobs);
    EXPECT_THAT(blobs, ElementsAre(apart, smaller, apart));
}

TEST_F(Detection, FailedSetUpKeepsTheFormerModels) {
    const TemporaryDirectory folder;
    writeText(folder / "bad", "trees,abc\n");
    for (const char* name : {"RF_BlackBlobs_Filename", "Localizer_WhiteBlobs_Filename"}) {
        // Restores both names, so that the second round fails through the localizer alone. The
        // helper is built before the bad name is set and has working models to keep.
        UseEmbeddedBlobModels(*properties);
        VBlobDetectorHelper helper(properties);
        Set(name, folder / "bad");
        EXPECT_FALSE(helper.RefreshFromProperties());
        std::vector<VBlob_V3> blobs;
        EXPECT_TRUE(helper.Detect(scene.image, blobs));
        EXPECT_THAT(blobs, SizeIs(24));
    }
}

TEST_F(Detection, PoolDetectsTheListedImages) {
    VBlobDetectorThreadPool pool(manager, 3);
    pool.SetSensors({kLeft, kRight});
    pool.SetFrames({Frame(0), Frame(1)});
    EXPECT_TRUE(pool.DetectFrames());
    // Three of the four images have no picture, which does not fail the pool. Frame 0 is listed
    // again below and adds nothing, so the 24 blobs of right frame 2 make 48.
    EXPECT_EQ(StoredCount(), 24u);
    pool.SetThreadCount(1);
    pool.SetFrames({Frame(0), Frame(2)});
    EXPECT_TRUE(pool.DetectFrames());
    EXPECT_EQ(StoredCount(), 48u);
}

TEST_F(Detection, UnreadablePropertyKeepsItsField) {
    // The field cannot take a negative value, so it stays as the struct set it, while the other
    // fields are still read.
    Set("S1GreyThresh", -5);
    tor_blob_detector_params params;
    ReadBlobParameters(properties, params);
    EXPECT_EQ(params, (tor_blob_detector_params{4, 50, 30, 80, 5, 95, false, true, false, true}));
}

}  // namespace
}  // namespace Fenra
