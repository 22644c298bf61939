/*
 * Runs DirectShowImageSource against simulated V4L2 cameras, so that formats, sizes, frame
 * periods, errors and unplugging can be tested without a device. A test sets up the cameras, opens
 * a Source with a Listener, starts it and waits for frames, which arrive on another thread. The
 * Listener counts and copies them under its mutex; expectPicture then compares the copy with the
 * picture that the cameras draw. Tests read the copy after close, when no frame can replace it.
 * The Source is declared last, so it is destroyed while the cameras and the listener still exist.
 */
#include "quarnel/camera/DirectShowImageSource.h"

#include <gmock/gmock.h>

#include <cerrno>
#include <cmath>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "quarnel/image/Image.h"
#include "quarnel/image/ImageListener.h"
#include "tests/plugins/directshow/SimulatedCameras.h"

namespace quarnel::test {
namespace {

using testing::ElementsAre;

class Source : public DirectShowImageSource {
public:
    explicit Source(SimulatedCameras& cameras, const std::string& name = "Camera",
                    unsigned int index = 0)
        : DirectShowImageSource(cameras) {
        setDevice(name, index);
    }
    using DirectShowImageSource::getDevices;
};

/// Counts the frames, and keeps a copy of the last.
class Listener : public ImageListener {
public:
    // The base gets the address of _image before that member is constructed, so until this
    // constructor is done it is no more than an address.
    Listener() : ImageListener(&_image) {}

    void imageUpdated() override {
        // Runs before the lock is taken, so that a callback that lingers doesn't block frames(),
        // and before the count goes up, so that waitForFrames returns only after the callback for
        // that frame is through.
        if (onFrame) onFrame();
        const std::lock_guard lock(_mutex);
        // Copied because _image can refer to a buffer of the stream, which is filled again later.
        _image.copy(_copy);
        ++_frames;
        _changed.notify_all();
    }

    // Counts from the construction of the listener, not from the last start, so a test that starts
    // again adds to frames(). Returns false after 60 seconds, so that a silent stream fails the
    // test instead of hanging it.
    bool waitForFrames(int count) {
        std::unique_lock lock(_mutex);
        return _changed.wait_for(lock, std::chrono::seconds(60),
                                 [=, this] { return _frames >= count; });
    }
    int frames() {
        const std::lock_guard lock(_mutex);
        return _frames;
    }
    /// To be read while no stream runs.
    Image& image() { return _image; }
    const Image& copy() const { return _copy; }

    // To be set while no stream runs, since imageUpdated reads it without the lock.
    std::function<void()> onFrame;

private:
    Image _image;
    Image _copy;
    std::mutex _mutex;
    std::condition_variable _changed;
    int _frames = 0;
};

/// Compares each sample with the picture that the cameras send.
void expectPicture(const Image& image) {
    const bool isYUV = image.isYUV();
    const unsigned int pixel = image.getBytesPerPixel();
    for (unsigned int plane = 0; plane < 3; ++plane) {
        // Chroma planes have half the width, but half the height only in YUV420: at 18 by 6 they
        // are 9 by 3 there and 9 by 6 in YUV422.
        const bool isSubsampled = isYUV && plane > 0;
        const unsigned int width = image.getWidth() / (isSubsampled ? 2 : 1);
        const unsigned int height =
            image.getHeight() / (isSubsampled && image.getColorSpace() == Image::YUV420 ? 2 : 1);
        // Packed pixels have one base address, and the plane number is the byte offset within the
        // pixel; a fourth byte is not compared.
        const unsigned char* data =
            isYUV ? image.getBaseAddress(plane) : image.getBaseAddress() + plane;
        const unsigned int stride = image.getStride(isYUV ? plane : 0);
        for (unsigned int y = 0; y < height; ++y) {
            for (unsigned int x = 0; x < width; ++x) {
                ASSERT_EQ(data[y * stride + x * pixel], sampleAt(plane, x, y))
                    << "plane " << plane << " at " << x << ", " << y;
            }
        }
    }
}

TEST(DirectShowImageSource, DeliversEachPixelFormatExactly) {
    // Runs parallel to PIXEL_FORMATS: a format added there needs its colour space at the same
    // index here.
    const Image::ColorSpaceEnum colorSpaces[] = {
        Image::YUV420, Image::YUV420, Image::YUV420, Image::YUV422, Image::YUV422,
        Image::BGR24,  Image::BGR32,  Image::BGR32,  Image::BGR32,
    };
    for (unsigned int i = 0; i < DirectShowImageSource::NUMBER_OF_PIXEL_FORMATS; ++i) {
        for (const unsigned int padding : {0, 8}) {
            SCOPED_TRACE(testing::Message() << "format " << i << ", padding " << padding);
            // With the padding a luma row of a planar format takes 18 + 8 = 26 bytes and a
            // separate chroma row 13, so a source that derives the stride from the width fails.
            SimulatedCameras cameras{{.pixelFormats = {DirectShowImageSource::PIXEL_FORMATS[i]},
                                      .sizes = {{18, 6}},
                                      .padding = padding}};
            Listener listener;
            Source source(cameras);
            ASSERT_TRUE(source.open(&listener));
            ASSERT_TRUE(source.start());
            ASSERT_TRUE(listener.waitForFrames(5));  // more than there are buffers
            ASSERT_TRUE(source.close());

            EXPECT_EQ(listener.copy().getColorSpace(), colorSpaces[i]);
            EXPECT_EQ(listener.copy().getOrigin(), Image::TOP_LEFT);
            ASSERT_EQ(listener.copy().getSize(), Size(18, 6));
            expectPicture(listener.copy());
            // Nothing points into memory that is gone.
            EXPECT_FALSE(listener.image().isReferenceAssigned());
            EXPECT_TRUE(cameras.isAllReleased());
        }
    }
}

TEST(DirectShowImageSource, FindsCamerasByNameAndIndex) {
    std::vector<std::string> names = {"left over"};
    SimulatedCameras none{};
    EXPECT_FALSE(Source::getDevices(names, none));
    EXPECT_TRUE(names.empty());

    const std::string longest(32, 'x');  // fills its field, without a terminator
    // Five nodes give four names: the second captures only metadata and is left out, while the
    // third can't be opened and is listed as Unknown.
    SimulatedCameras cameras{
        {.name = "Twin", .sizes = {{16, 8}}},
        {.name = "Twin", .abilities = V4L2_CAP_META_CAPTURE | V4L2_CAP_STREAMING},
        {.name = "Locked", .openError = EACCES},
        {.name = "Twin", .sizes = {{32, 8}}},
        {.name = longest},
    };
    ASSERT_TRUE(Source::getDevices(names, cameras));
    EXPECT_THAT(names, ElementsAre("Twin", "Unknown", "Twin", longest));

    Listener listener;
    Size size;
    for (unsigned int index = 0; index < 2; ++index) {
        Source source(cameras, "Twin", index);
        ASSERT_TRUE(source.open(&listener));
        EXPECT_TRUE(source.getSize(size));
        // The index counts the cameras that share a name, without the metadata node between them:
        // index 0 gives a width of 16, and index 1 gives 32, that of the fourth node.
        EXPECT_EQ(size, Size(16 + 16 * index, 8));
        EXPECT_FALSE(source.setDevice(longest, 0));
        EXPECT_EQ(source.getDeviceName(), "Twin");
        EXPECT_EQ(source.getDeviceIndex(), index);
    }
    EXPECT_FALSE(Source(cameras, "Twin", 2).open(&listener));
    EXPECT_FALSE(Source(cameras, "twin").open(&listener));
    EXPECT_FALSE(Source(cameras, "Locked").open(&listener));
    EXPECT_FALSE(Source(cameras, "Unknown").open(&listener));
    EXPECT_FALSE(Source(cameras, "").open(&listener));
    // The sources in the loop are not closed explicitly, so this also covers the release by the
    // destructor.
    EXPECT_TRUE(cameras.isAllReleased());
}

TEST(DirectShowImageSource, PrefersTheFirstFormatThatFits) {
    Listener listener;
    SimulatedCameras cameras{
        {.name = "compressed", .pixelFormats = {V4L2_PIX_FMT_MJPEG}},
        {.name = "both", .pixelFormats = {V4L2_PIX_FMT_BGR24, V4L2_PIX_FMT_UYVY}},
        // Subsampled rows and columns come in pairs.
        {.name = "odd",
         .pixelFormats = {V4L2_PIX_FMT_YUV420, V4L2_PIX_FMT_BGR24},
         .sizes = {{15, 7}}},
    };
    EXPECT_FALSE(Source(cameras, "compressed").open(&listener));
    EXPECT_TRUE(cameras.isAllReleased());

    // The camera lists BGR24 before UYVY, yet YUV422 is expected: the order of the source counts,
    // not that of the camera. A picture of 15 by 7 can't be halved for chroma, so the other case
    // falls back to BGR24.
    const std::pair<const char*, Image::ColorSpaceEnum> cases[] = {{"both", Image::YUV422},
                                                                   {"odd", Image::BGR24}};
    for (const auto& [name, colorSpace] : cases) {
        Listener frames;
        Source source(cameras, name);
        ASSERT_TRUE(source.open(&frames));
        ASSERT_TRUE(source.start());
        ASSERT_TRUE(frames.waitForFrames(1));
        source.close();
        EXPECT_EQ(frames.copy().getColorSpace(), colorSpace);
        expectPicture(frames.copy());
    }
}

TEST(DirectShowImageSource, AnswersOnlyWhileOpen) {
    SimulatedCameras cameras{{}};
    Listener listener;
    Source source(cameras);
    Size size;
    std::list<Size> sizes;
    double period = 0;
    // The braces evaluate the calls from left to right. start has to come last, because a running
    // source refuses setSize.
    const auto answers = [&] {
        return std::vector<bool>{
            source.isOpen(),
            source.getSize(size),
            source.getSupportedSizes(sizes),
            source.getFramePeriod(period),
            source.getMinimumFramePeriod(period),
            source.getMaximumFramePeriod(period),
            source.setSize(Size(16, 8)),
            source.setFramePeriod(33.3333),
            source.start(),
        };
    };
    EXPECT_THAT(answers(), testing::Each(false));
    EXPECT_TRUE(source.stop());

    // A listener without an image has nowhere to put the frames, so open refuses it like a null
    // pointer.
    class Blind : public ImageListener {
    public:
        Blind() : ImageListener(nullptr) {}
        void imageUpdated() override {}
    } blind;
    EXPECT_FALSE(source.open(nullptr));
    EXPECT_FALSE(source.open(&blind));

    ASSERT_TRUE(source.open(&listener));
    EXPECT_FALSE(source.open(&listener));
    EXPECT_FALSE(source.isRunning());
    EXPECT_THAT(answers(), testing::Each(true));
    EXPECT_TRUE(source.isRunning());

    // The last answers have left the stream running, so close has to stop it as well.
    EXPECT_TRUE(source.close());
    EXPECT_FALSE(source.isRunning());
    EXPECT_THAT(answers(), testing::Each(false));
}

TEST(DirectShowImageSource, ChangesSizeAndFramePeriod) {
    SimulatedCameras cameras{{.sizes = {{640, 480}, {320, 240}, {640, 480}},
                              .intervals = {{1, 30}, {1, 25}, {1, 15}, {1, 6}}}};
    Listener listener;
    Source source(cameras);
    ASSERT_TRUE(source.open(&listener));

    std::list<Size> sizes;
    ASSERT_TRUE(source.getSupportedSizes(sizes));
    EXPECT_THAT(sizes, ElementsAre(Size(640, 480), Size(320, 240)));

    // Both limits can be set as they are reported, and others give the nearest there is.
    double shortest = 0;
    double longest = 0;
    double period = 0;
    ASSERT_TRUE(source.getMinimumFramePeriod(shortest));
    ASSERT_TRUE(source.getMaximumFramePeriod(longest));
    // Periods are in milliseconds, cut to units of 100 ns: 1/30 s becomes 33.3333, and 1/6 s
    // becomes 166.6666, not 166.6667.
    EXPECT_DOUBLE_EQ(shortest, 33.3333);
    EXPECT_DOUBLE_EQ(longest, 166.6666);
    // The exact 1000.0 / 6 lies just above the reported limit and still has to pass. 60 is nearer
    // to 66.6666 than to 40.
    const std::pair<double, double> periods[] = {
        {longest, longest}, {shortest, shortest}, {1000.0 / 6, longest}, {40, 40}, {60, 66.6666}};
    for (const auto& [wanted, expected] : periods) {
        EXPECT_TRUE(source.setFramePeriod(wanted));
        EXPECT_TRUE(source.getFramePeriod(period));
        EXPECT_DOUBLE_EQ(period, expected);
    }
    // 33.3 and 166.7 lie just outside the limits. NaN is neither below nor above a limit, so it
    // needs a check that asks for being within them.
    for (const double refused : {0.0, -40.0, 33.3, 166.7, 1e300, std::nan("")}) {
        EXPECT_FALSE(source.setFramePeriod(refused)) << refused;
    }

    // The period stays where the camera would go back to its own.
    EXPECT_TRUE(source.setSize(Size(320, 240)));
    EXPECT_TRUE(source.getFramePeriod(period));
    EXPECT_DOUBLE_EQ(period, 66.6666);

    Size size;
    // The simulated driver would answer this wish with its first size, 640 by 480; the source has
    // to refuse and stay at 320 by 240.
    EXPECT_FALSE(source.setSize(Size(321, 240)));
    EXPECT_TRUE(source.start());
    EXPECT_FALSE(source.setSize(Size(640, 480)));  // busy
    EXPECT_TRUE(source.getSize(size));
    EXPECT_EQ(size, Size(320, 240));
    ASSERT_TRUE(listener.waitForFrames(1));

    EXPECT_TRUE(source.stop());
    EXPECT_TRUE(source.setSize(Size(640, 480)));
    const int before = listener.frames();
    EXPECT_TRUE(source.start());
    ASSERT_TRUE(listener.waitForFrames(before + 1));
    source.close();
    EXPECT_EQ(listener.copy().getSize(), Size(640, 480));
}

TEST(DirectShowImageSource, OffersCommonSizesOfACameraWithRanges) {
    SimulatedCameras cameras{
        {.sizes = {{32, 32}, {1296, 972}}, .intervals = {{1, 90}, {1000, 1}}, .hasRanges = true}};
    Listener listener;
    Source source(cameras);
    ASSERT_TRUE(source.open(&listener));
    std::list<Size> sizes;
    source.getSupportedSizes(sizes);
    EXPECT_THAT(sizes, ElementsAre(Size(640, 480), Size(320, 240), Size(800, 600), Size(1024, 768),
                                   Size(1280, 720), Size(1280, 960), Size(1296, 972)));
    EXPECT_TRUE(source.setSize(Size(1296, 972)));

    double period = 0;
    // A continuous range takes both as they are: 12.3456 ms lies above the minimum of 1/90 s,
    // about 11.1 ms, and 1,000,000 ms is exactly the maximum of 1000 s.
    for (const double wanted : {12.3456, 1'000'000.0}) {
        EXPECT_TRUE(source.setFramePeriod(wanted));
        EXPECT_TRUE(source.getFramePeriod(period));
        EXPECT_DOUBLE_EQ(period, wanted);
    }
}

TEST(DirectShowImageSource, KeepsWhatIsSetWhereTheDriverListsNothing) {
    // Enumeration fails here, so only the current size and the current period, 1/25 s or 40 ms,
    // are known to work.
    SimulatedCameras cameras{{.sizes = {{720, 576}}, .listsThem = false, .interval = {1, 25}}};
    Listener listener;
    Source source(cameras);
    ASSERT_TRUE(source.open(&listener));
    std::list<Size> sizes;
    source.getSupportedSizes(sizes);
    EXPECT_THAT(sizes, ElementsAre(Size(720, 576)));
    EXPECT_TRUE(source.setFramePeriod(40));
    EXPECT_FALSE(source.setFramePeriod(20));
}

TEST(DirectShowImageSource, DropsIncompleteFrames) {
    SimulatedCameras cameras{{.brokenFrames = 6}};
    Listener listener;
    std::vector<unsigned int> brokenLeft;
    // The camera lowers brokenFrames as it hands out a broken frame, so a callback that sees more
    // than zero left came too early.
    listener.onFrame = [&] { brokenLeft.push_back(cameras[0].brokenFrames); };
    Source source(cameras);
    ASSERT_TRUE(source.open(&listener));
    ASSERT_TRUE(source.start());
    ASSERT_TRUE(listener.waitForFrames(2));
    source.close();
    EXPECT_THAT(brokenLeft, testing::Each(0u));
}

TEST(DirectShowImageSource, StartsAsItWasSetThoughAnotherProgramUsedTheCamera) {
    SimulatedCameras cameras{{.sizes = {{16, 8}, {64, 32}}, .intervals = {{1, 30}, {1, 25}}}};
    Listener listener;
    Source source(cameras);
    ASSERT_TRUE(source.open(&listener));
    // Not the first interval, to which the format change below puts the camera back, so a lost
    // setting would show.
    ASSERT_TRUE(source.setFramePeriod(40));

    const int device = cameras.open("/dev/video0");
    v4l2_format other{.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    other.fmt.pix.width = 64;
    other.fmt.pix.height = 32;
    ASSERT_EQ(cameras.ioctl(device, VIDIOC_S_FMT, &other), 0);
    cameras.close(device);

    ASSERT_TRUE(source.start());
    ASSERT_TRUE(listener.waitForFrames(1));
    EXPECT_EQ(cameras[0].interval.denominator, 25u);
    source.close();
    EXPECT_EQ(listener.copy().getSize(), Size(16, 8));
    expectPicture(listener.copy());
}

TEST(DirectShowImageSource, SurvivesUnplugging) {
    SimulatedCameras cameras{{.pixelFormats = {V4L2_PIX_FMT_YUV420}}};
    Listener listener;
    Source source(cameras);
    ASSERT_TRUE(source.open(&listener));
    ASSERT_TRUE(source.start());
    ASSERT_TRUE(listener.waitForFrames(1));
    // The stream has to notice this and end by itself; the loop below waits without a time limit.
    cameras.unplug(0);
    while (source.isRunning()) std::this_thread::yield();

    EXPECT_FALSE(source.start());
    EXPECT_FALSE(source.setFramePeriod(33.3333));
    // Losing the camera ends the stream but not the open state: close is still needed to give back
    // the descriptor and the mappings.
    EXPECT_TRUE(source.isOpen());
    EXPECT_TRUE(source.close());
    EXPECT_FALSE(source.open(&listener));
    EXPECT_TRUE(cameras.isAllReleased());

    cameras.plugIn(0);
    const int before = listener.frames();
    ASSERT_TRUE(source.open(&listener));
    ASSERT_TRUE(source.start());
    EXPECT_TRUE(listener.waitForFrames(before + 1));
}

TEST(DirectShowImageSource, CallsNobodyAfterStopOrClose) {
    SimulatedCameras cameras{{}};
    Listener listener;
    Source source(cameras);
    for (int round = 0; round < 20; ++round) {
        const int before = listener.frames();
        ASSERT_TRUE(source.open(&listener));
        ASSERT_TRUE(source.start());
        ASSERT_TRUE(listener.waitForFrames(before + 1));
        ASSERT_TRUE(round % 2 ? source.stop() : source.close());
        const int after = listener.frames();
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        ASSERT_EQ(listener.frames(), after);
        // Needed after the odd rounds, which only stop, since open fails on a source that is still
        // open.
        source.close();
    }
}

TEST(DirectShowImageSource, TheListenerCanStopTheStream) {
    SimulatedCameras cameras{{.sizes = {{16, 8}, {32, 8}}}};
    Listener listener;
    Source source(cameras);
    // Runs within the delivery of a frame, which can't wait for its own end: stop takes effect,
    // while start and close are refused until the callback returns.
    listener.onFrame = [&] {
        EXPECT_TRUE(source.stop());
        EXPECT_FALSE(source.start());
        EXPECT_FALSE(source.close());  // its own buffer is still in use
    };
    ASSERT_TRUE(source.open(&listener));
    for (int frames = 1; frames <= 20; ++frames) {
        ASSERT_TRUE(source.start());
        ASSERT_TRUE(listener.waitForFrames(frames));
        ASSERT_FALSE(source.isRunning());
        // Nothing may be delivered after the callback has stopped the stream, so each start adds
        // exactly one frame.
        ASSERT_EQ(listener.frames(), frames);
    }

    // What needs a camera that stands still waits for the listener to return.
    listener.onFrame = [&] {
        source.stop();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    };
    ASSERT_TRUE(source.start());
    while (source.isRunning()) std::this_thread::yield();
    // isRunning turns false while the callback still sleeps. As long as buffers are allocated the
    // driver answers a new format with EBUSY, so setSize has to wait until the callback has
    // returned and they are gone.
    EXPECT_TRUE(source.setSize(Size(32, 8)));

    EXPECT_TRUE(source.close());
    EXPECT_TRUE(cameras.isAllReleased());
}

}  // namespace
}  // namespace quarnel::test
