/*
 * Films a sharp photograph as moved frames of half its size, has SuperResolution enlarge a region
 * of them and compares the result with the photograph. The fixture's film() and add() fill the
 * list of frames, enhance() passes the fixture's fields to the resolver, and outputPsnr() scores
 * the output, often against bicubic() as the yardstick. Tests change those fields between calls,
 * while settings and the last result stay in the resolver from run to run. Other tests cover
 * threads, listeners, cancelling, argument checks and the ranges of settings.
 */
#include "quarnel/vision/SuperResolution.h"

#include <gtest/gtest.h>

#include <deque>
#include <future>
#include <random>

#include "core/src/image/PlaneViews.h"
#include "quarnel/vision/ColorEnhancer.h"
#include "quarnel/vision/SuperResolutionListener.h"
#include "tests/core/src/image/Pictures.h"
#include "tests/core/src/vision/superresolution/Scene.h"

namespace quarnel::vision {
namespace {

using namespace test;
using Result = SuperResolution::ResultEnum;
using enum SuperResolution::ResultEnum;

// Keeps what a run reports for a test to look at afterwards. One recorder serves one run: a
// promise takes a value once and hands out its future once, so a second finished() or wait() would
// throw.
struct Recorder : SuperResolutionListener {
    void started() override { ++starts; }
    void progress(double fraction) override {
        fractions.push_back(fraction);
        onProgress(fraction);
    }
    void finished(Result result) override {
        // The callback runs before the promise is fulfilled, so a thread that returns from wait()
        // sees what onFinished and the calls before it have written, without a lock.
        onFinished();
        ended.set_value(result);
    }
    Result wait() { return ended.get_future().get(); }

    int starts = 0;
    std::vector<double> fractions;
    std::function<void(double)> onProgress = [](double) {};
    std::function<void()> onFinished = [] {};
    std::promise<Result> ended;
};

struct SuperResolving : testing::Test {
    SuperResolving() {
        // Has to come first: before it the setters refuse, and it switches colour enhancement on.
        // Enhanced colours would differ from the truth that psnr() compares with.
        resolver.initialize();
        resolver.setColorEnhancementEnabled(false);
    }

    /// The reference shows the scene in place; the others drift, shake and turn a little.
    void film(const Scene& scene, int count, unsigned int referenceIndex) {
        std::mt19937 random(5);
        const auto shake = [&] { return random() % 1000 / 250.0 - 2; };
        reference = referenceIndex;
        for (int i = 0; i < count; ++i) {
            // For 16 frames and reference 7 the step runs from -7 to 8, so the first frame is
            // turned by -0.7 and the last by 0.8. The shake adds -2 to just under 2 pixels per
            // axis. Braces evaluate it for x before y, which together with the fixed seed makes
            // the frames repeatable.
            const int step = i - static_cast<int>(reference);
            const tnl_vector_2 shift{step + shake(), shake()};
            add(scene.film(step == 0 ? translation(0, 0)
                                     : similarity(0.1 * step, 1, {150, 120}, shift)));
        }
    }
    void add(const tic_colour_image& pixels) {
        // The pointers in frames lead into images. A deque leaves its elements in place when it
        // grows at the end; a vector could move them and leave earlier pointers dangling.
        frames.push_back(&images.emplace_back(Size(pixels.width(), pixels.height()), Image::RGB24,
                                              Bytes(pixels.data(), pixels.data() + pixels.size())));
    }

    Result enhance(bool threaded = false, SuperResolutionListener* listener = nullptr) {
        return resolver.enhance(&output, frames, reference, region, mask, interlaced, threaded,
                                listener);
    }

    /// Of a picture of the region, in decibels.
    double psnr(const cv::Mat& picture, const Scene& scene) const {
        const cv::Rect area = planes::toRect(region);
        // The scene has twice the frame's resolution, so both corners double: region {80, 72,
        // {100, 96}} is compared with the scene from (160, 144) to (360, 336), 200 by 192 pixels
        // like the output.
        return cv::PSNR(picture, tic_ipp::mat(scene.truth)({area.tl() * 2, area.br() * 2}));
    }
    double outputPsnr(const Scene& scene) const { return psnr(planes::view(output), scene); }

    /// OpenCV's enlargement of the reference, on the grid of the result.
    cv::Mat bicubic() const {
        cv::Mat large;
        // The matrix maps source to target, as warpAffine() expects without WARP_INVERSE_MAP. With
        // the region's corner at (80, 72), frame pixel (81, 72) lands on (2, 0), where the output
        // has it too.
        cv::warpAffine(planes::view(*frames[reference]), large,
                       cv::Matx23d(2, 0, -2 * region.getX(), 0, 2, -2 * region.getY()),
                       planes::toRect(region).size() * 2, cv::INTER_CUBIC);
        return large;
    }

    std::deque<Picture> images;
    std::vector<const Image*> frames;
    unsigned int reference = 0;
    Rectangle region{100, 85, {64, 56}};
    Mask mask;
    bool interlaced = false;
    Image output;
    // Declared last and so destroyed first, while the images and the output that a threaded run
    // may be using still exist.
    SuperResolution resolver;
};

TEST_F(SuperResolving, SixteenAliasedFramesBeatBicubicByADecibel) {
    const struct {
        const char* photograph;
        double blur;  ///< Of the lens.
        double radius;
        double smoothness;
    } cases[] = {{"aero1.jpg", 1.25, 1.25, 1},
                 {"building.jpg", 1.25, 1.25, 1},
                 {"astronaut.png", 0.5, 0.5, 0.3}};
    region = {80, 72, {100, 96}};
    for (const auto& [photograph, blur, radius, smoothness] : cases) {
        const Scene scene(photograph, blur);
        // The deque keeps growing, but this list must start afresh, or index 7 would still name a
        // frame of the first photograph.
        frames.clear();
        film(scene, 16, 7);
        ASSERT_TRUE(resolver.setDeblurRadius(radius));
        ASSERT_TRUE(resolver.setSmoothness(smoothness));
        ASSERT_EQ(enhance(), SUCCESS);
        ASSERT_EQ(output.getSize(), Size(200, 192));
        const double gain = outputPsnr(scene) - psnr(bicubic(), scene);
        EXPECT_GE(gain, 1) << photograph << ", blurred by " << blur;
    }
}

TEST_F(SuperResolving, FlatAreasDoNotHideThatAPictureIsSharpEnough) {
    const Scene scene("building.jpg", 0.5);
    film(scene, 16, 7);
    region = {80, 72, {100, 96}};
    ASSERT_EQ(enhance(), SUCCESS);
    EXPECT_GT(outputPsnr(scene), psnr(bicubic(), scene));
}

TEST_F(SuperResolving, ChangesOfBrightnessAndMaskedPixelsDoNotReachTheResult) {
    const Scene scene("aero1.jpg");
    film(scene, 12, 5);
    region = {100, 72, {128, 96}};
    ASSERT_EQ(enhance(), SUCCESS);
    const double clean = outputPsnr(scene);

    // A cross-hair, burned in at one place while the scene moves.
    const cv::Rect line(131, 100, 1, 24);
    ASSERT_TRUE(mask.setSize(frames[0]->getSize()));
    planes::view(mask.getImage())(line) = 200;
    for (unsigned int i = 0; i < images.size(); ++i) {
        cv::Mat pixels = planes::view(images[i]);
        // Works in place because size and type stay the same, so nothing is reallocated. A level
        // of 100 becomes 90 in frame 0 and 101 in frame 11. The reference keeps its brightness,
        // since the result is compared with the scene, but it loses the line like the others.
        if (i != reference) pixels.convertTo(pixels, -1, 0.9, i);
        pixels(line) = 0;
    }
    ASSERT_EQ(enhance(), SUCCESS);
    EXPECT_GT(outputPsnr(scene), clean - 0.5);
}

TEST_F(SuperResolving, WhatMovesStaysWhereTheReferenceShowsIt) {
    film(Scene("aero1.jpg"), 12, 5);
    region = {100, 72, {128, 96}};
    for (int i = 0; i < 12; ++i) {
        planes::view(images[i])(cv::Rect(100 + 8 * i, 110, 20, 10)) = cv::Scalar(200, 30, 30);
    }
    ASSERT_EQ(enhance(), SUCCESS);
    // In frame 5, the reference, the car covers 40 to 60 across and 38 to 48 down, counted from
    // the region's corner. The sample stays two frame pixels inside that, clear of the edges, and
    // is doubled to the output's scale.
    const cv::Mat car = planes::view(output)(cv::Rect(2 * 42, 2 * 40, 2 * 16, 2 * 6));
    EXPECT_LT(cv::norm(cv::mean(car), cv::Scalar(200, 30, 30)), 5);
}

TEST_F(SuperResolving, AtDuskInChangingLightDimThingsThatMoveStayToo) {
    film(Scene("aero1.jpg"), 12, 5);
    region = {100, 72, {128, 96}};
    cv::Scalar ground;
    const cv::Rect car(142, 112, 16, 6);
    for (int i = 0; i < 12; ++i) {
        cv::Mat pixels = planes::view(images[i]);
        pixels.convertTo(pixels, -1, i % 2 == 0 ? 0.12 : 0.14, 20);
        if (i == 5) ground = cv::mean(pixels(car));
        pixels(cv::Rect(100 + 8 * i, 110, 20, 10)) = ground + cv::Scalar::all(10);
    }
    ASSERT_EQ(enhance(), SUCCESS);
    const cv::Mat shown = planes::view(output)(cv::Rect(2 * 42, 2 * 40, 2 * 16, 2 * 6));
    // Ground shown in place of the patch would be ten levels off in three channels, a norm of
    // about 17 and well over the limit.
    EXPECT_LT(cv::norm(cv::mean(shown), cv::mean(planes::view(images[5])(car))), 3);
}

TEST_F(SuperResolving, ShowsTheEdgeOfTheRegionAsWellAsTheRest) {
    const Scene scene("leuvenA.jpg", 0.3);
    region = {145, 86, {100, 100}};
    film(scene, 16, 8);
    const cv::Rect strip(486, 172, 4, 200);  // of the scene
    const auto stripPsnr = [&](int left) {
        region.setX(left);
        EXPECT_EQ(enhance(), SUCCESS);
        // The same scene pixels are scored twice. With the region at 155 they are columns 176 to
        // 179 of the output's 200; at 145 they are the last four, 196 to 199.
        return cv::PSNR(planes::view(output)(strip - cv::Point(2 * left, 172)),
                        tic_ipp::mat(scene.truth)(strip));
    };
    const double inside = stripPsnr(155);
    EXPECT_GT(stripPsnr(145), inside - 0.5);
}

TEST_F(SuperResolving, FieldsCountAsFramesAndLandOnTheRegion) {
    const Scene scene("aero1.jpg");
    for (int i = 0; i < 4; ++i) {
        tic_colour_image frame = scene.film(translation(2.6 * i, 0.9 * i));
        const tic_colour_image later = scene.film(translation(2.6 * i + 1.3, 0.9 * i + 0.45));
        for (int y = 0; y < frame.height(); y += 2) {
            // Even rows come from half a step later, so the odd rows of frame 0 show the scene in
            // place. Four frames are too few to succeed; as fields they make eight, with a shift
            // of (1.3, 0.45) from one to the next.
            std::copy_n(later.row(y), 3 * frame.width(), frame.row(y));
        }
        add(frame);
    }
    EXPECT_EQ(enhance(), SUPER_RESOLUTION_FAILED);
    interlaced = true;
    for (int y : {84, 85}) {
        region.setY(y);
        ASSERT_EQ(enhance(), SUCCESS);
        EXPECT_GT(outputPsnr(scene), psnr(bicubic(), scene) + 2.5) << y;
    }
}

TEST_F(SuperResolving, ThreadedEqualsInline) {
    film(Scene("aero1.jpg"), 6, 2);
    images[reference].setOrigin(Image::BOTTOM_LEFT);
    Recorder here, there, chained;
    Image fetched, chainedOutput;
    here.onFinished = [&] { EXPECT_FALSE(resolver.getResult(fetched, true, false)); };
    ASSERT_TRUE(resolver.setMaximumNumberOfThreads(1));
    ASSERT_EQ(enhance(false, &here), SUCCESS);
    EXPECT_EQ(output.getOrigin(), Image::BOTTOM_LEFT);
    const Bytes expected = pixelsOf(output);
    output.clear();

    there.onProgress = [&](double) { EXPECT_FALSE(resolver.getResult(fetched, false, false)); };
    there.onFinished = [&] {
        EXPECT_TRUE(resolver.getResult(fetched, true, false));
        EXPECT_EQ(
            resolver.enhance(&chainedOutput, frames, reference, region, false, true, &chained),
            STARTED);
    };
    ASSERT_TRUE(resolver.setMaximumNumberOfThreads(4));
    ASSERT_EQ(enhance(true, &there), STARTED);
    // The chained run starts inside onFinished, before the recorder of the run that started it is
    // marked as ended. Waiting for it also keeps the local recorders and images alive until it has
    // reported its end.
    for (Recorder* recorder : {&here, &there, &chained}) {
        EXPECT_EQ(recorder->wait(), SUCCESS);
        EXPECT_EQ(recorder->starts, 1);
        EXPECT_EQ(recorder->fractions, (std::vector<double>{0, 0.05, 0.2, 0.3, 0.4, 0.5, 0.55, 0.7,
                                                            0.75, 0.77, 0.95, 0.99, 1}));
    }
    for (const Image* image : {&output, &fetched, &chainedOutput}) {
        EXPECT_TRUE(pixelsOf(*image) == expected);
    }
}

TEST_F(SuperResolving, TheResultCanBeFetchedWithOtherSettings) {
    film(Scene("aero1.jpg"), 5, 0);
    Image soft, sharp, other;
    EXPECT_FALSE(resolver.getResult(soft, false, false));
    ASSERT_TRUE(resolver.setColorEnhancementEnabled(true));
    ASSERT_EQ(enhance(), SUCCESS);
    ASSERT_TRUE(resolver.getResult(soft, false, false));
    ASSERT_TRUE(resolver.getResult(sharp, true, false));
    EXPECT_FALSE(pixelsOf(soft) == pixelsOf(sharp));

    ColorEnhancer enhancer;
    const Rectangle whole = planes::bounds(sharp);
    ASSERT_TRUE(enhancer.initialize());
    // The output is the deblurred result passed through the enhancer, so taking that step by hand
    // with these values must give equal pixels.
    ASSERT_TRUE(enhancer.enhance(other, whole, sharp, whole, 0.01, 0.99, 0.5, true));
    EXPECT_TRUE(pixelsOf(other) == pixelsOf(output));

    const auto strengthOf = [&](double radius) {
        EXPECT_TRUE(resolver.setDeblurRadius(radius));
        EXPECT_TRUE(resolver.getResult(other, true, false));
        return cv::norm(planes::view(other), planes::view(soft));
    };
    EXPECT_GT(strengthOf(2.5), 2 * strengthOf(1.25));

    // One past the last of five frames. A call turned down for its arguments leaves the stored
    // result alone, while a run that starts and then fails drops it.
    reference = 5;
    EXPECT_EQ(enhance(), INVALID_REFERENCE_INDEX);
    EXPECT_TRUE(resolver.getResult(other, false, false));
    reference = 0;
    frames.pop_back();
    EXPECT_EQ(enhance(), SUPER_RESOLUTION_FAILED) << "four frames";
    EXPECT_FALSE(resolver.getResult(other, false, false));
}

TEST_F(SuperResolving, ACancelledRunEndsAtItsNextStep) {
    film(Scene("aero1.jpg"), 5, 2);
    for (double when : {0.05, 0.2, 0.3, 0.55, 0.75, 0.95, 0.99}) {
        Recorder recorder;
        recorder.onProgress = [&](double fraction) {
            if (fraction == when) resolver.cancel();
        };
        ASSERT_EQ(enhance(true, &recorder), STARTED);
        EXPECT_EQ(recorder.wait(), CANCELLED);
        EXPECT_EQ(recorder.fractions.back(), when);
        EXPECT_EQ(output.getWidth(), 0U);
        Image fetched;
        // From 0.95 on there is a result to fetch, although the caller's output stays empty. The
        // steps are tried in rising order, so where false is expected no earlier run has left a
        // result behind.
        EXPECT_EQ(resolver.getResult(fetched, true, false), when >= 0.95);
    }
    resolver.cancel();
    EXPECT_EQ(enhance(), SUCCESS);
}

TEST_F(SuperResolving, AThrowingListenerLeavesTheObjectUsableAndDestructionWaits) {
    film(Scene("aero1.jpg"), 5, 2);
    for (double when : {0.0, 0.4}) {
        Recorder recorder;
        recorder.onProgress = [&](double fraction) {
            // An int is not a std::exception, so catching that type would not be enough. The
            // second round also shows that the first left the resolver usable.
            if (fraction == when) throw 1;
        };
        EXPECT_EQ(enhance(false, &recorder), PROCESSING_ERROR);
    }
    Recorder recorder;
    {
        SuperResolution shortLived;
        ASSERT_TRUE(shortLived.initialize());
        ASSERT_EQ(shortLived.enhance(&output, frames, 2, region, false, true, &recorder), STARTED);
    }
    EXPECT_EQ(recorder.ended.get_future().wait_for(std::chrono::seconds(0)),
              std::future_status::ready);
}

TEST_F(SuperResolving, ChecksItsArguments) {
    const Picture good({320, 400}, Image::RGB24, {9}), narrow({63, 200}, Image::RGB24, {9});
    const Picture swapped({320, 400}, Image::BGR24, {9}), other({320, 402}, Image::RGB24, {9});
    const std::vector<const Image*> five(5, &good);
    // The images are 320 by 400 and a region needs 32 pixels around it: {32, 32, {256, 256}} just
    // fits, ending at column 288, and x = 33 does not. 257 rows would fit the height but exceed
    // the largest side, 256. With INT_MAX a plain x + width would overflow.
    const struct {
        std::vector<const Image*> frames;
        Rectangle region;
        Result result;
    } cases[] = {
        {{}, region, INVALID_IMAGES},
        {{nullptr, &good}, region, INVALID_IMAGES},
        {{&good, nullptr}, region, INVALID_IMAGES},
        {{&narrow}, region, INVALID_IMAGES},
        {{&good, &swapped}, region, INVALID_IMAGES},
        {{&good, &other}, region, INVALID_IMAGES},
        {five, {100, 100, {0, 9}}, INVALID_REGION},
        {five, {32, 32, {256, 257}}, INVALID_REGION},
        {five, {31, 32, {256, 256}}, INVALID_REGION},
        {five, {33, 32, {256, 256}}, INVALID_REGION},
        {five, {INT_MAX, 32, {256, 256}}, INVALID_REGION},
        {five, {32, 32, {256, 256}}, SUPER_RESOLUTION_FAILED},  // too near the edge to follow
        {five, region, SUPER_RESOLUTION_FAILED},                // nothing to follow
        {five, {100, 100, {1, 1}}, SUPER_RESOLUTION_FAILED},
    };
    for (const auto& c : cases) {
        Recorder recorder;
        EXPECT_EQ(resolver.enhance(&output, c.frames, 0, c.region, false, false, &recorder),
                  c.result)
            << &c - cases;
        EXPECT_EQ(recorder.starts, c.result == SUPER_RESOLUTION_FAILED);
    }
    frames = five;
    EXPECT_EQ(resolver.enhance(nullptr, five, 0, region, false, false, nullptr), FAILED);
    ASSERT_TRUE(mask.setSize(320, 399));
    EXPECT_EQ(enhance(), INVALID_MASK);
}

TEST(SuperResolutionSettings, NeedInitialisingAndKeepToTheirRanges) {
    SuperResolution resolver;
    EXPECT_EQ(resolver.enhance(nullptr, {}, 0, {}, false, false, nullptr), NOT_INITIALIZED);
    EXPECT_FALSE(resolver.setSmoothness(1));
    EXPECT_FALSE(resolver.setColorEnhancementEnabled(true));
    EXPECT_EQ(resolver.getDeblurRadius(), 0);

    ASSERT_TRUE(resolver.initialize());
    EXPECT_TRUE(resolver.getColorEnhancementEnabled());
    EXPECT_TRUE(resolver.setSmoothness(0.1));
    EXPECT_TRUE(resolver.setSmoothness(10));
    EXPECT_TRUE(resolver.setDeblurRadius(2.5));
    EXPECT_TRUE(resolver.setMaximumNumberOfThreads(0));
    EXPECT_FALSE(resolver.setSmoothness(10.0001));
    // Asking whether NaN is below or above a limit gives false both times, so a check built from
    // those two questions would let it in.
    EXPECT_FALSE(resolver.setSmoothness(NAN));
    EXPECT_FALSE(resolver.setDeblurRadius(0.49));
    EXPECT_EQ(resolver.getSmoothness(), 10);
    EXPECT_EQ(resolver.getDeblurRadius(), 2.5);
    EXPECT_EQ(resolver.getMaximumNumberOfThreads(), 1U);
}

}  // namespace
}  // namespace quarnel::vision
