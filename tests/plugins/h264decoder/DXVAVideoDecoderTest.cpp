/*
 * Plays an H.264 clip through the decoder that leaves its pictures on a device's surfaces and
 * compares them with ffmpeg's. Surfaces are in limited supply: decode() hands them out, and
 * release() or reset() gives them back, so some tests are about what happens when they run out or
 * their device goes away. The fixture supplies a manager with a device, but each test initializes
 * the decoder itself.
 */
#include "quarnel/thirdparty/mainconcept/h264/DXVAVideoDecoder.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "plugins/surfaces/ProcessorDevice.h"
#include "tests/plugins/support/Video.h"

namespace quarnel::test {
namespace {

using thirdparty::mainconcept::h264::DXVAVideoDecoder;
using SharedSurface = std::shared_ptr<display::Surface>;

class H264SurfaceDecoder : public testing::Test {
protected:
    H264SurfaceDecoder() { _manager.resetDevice(std::make_shared<plugins::ProcessorDevice>()); }

    /// Reads the rest of the stream at once, which is then to be decoded.
    void readAll() { EXPECT_TRUE(_decoder.read(_stream.data(), _stream.size())); }

    // The stream and pictures below are made from the clip, so it has to come first. A scene
    // change threshold of 0 leaves key pictures only where the interval puts them, at 0, 10 and
    // 20.
    const Clip _clip{{.format = "h264", .bFrames = 2, .options = "-sc_threshold 0"}};
    const Bytes _stream = _clip.bytes();
    const Pictures _pictures = referencePictures(_clip, 176 * 144 * 3 / 2);
    display::DeviceManager _manager;
    DXVAVideoDecoder _decoder;
};

TEST_F(H264SurfaceDecoder, GivesThePicturesOfTheSoftwareDecoder) {
    // The window only supplies the device; its size need not be that of the video.
    ASSERT_TRUE(_decoder.initialize(display::WindowHandle::offScreen(Size(64, 64))));
    EXPECT_TRUE(play(_decoder, _stream) == _pictures);

    ASSERT_TRUE(_decoder.initialize(&_manager));
    EXPECT_FALSE(_decoder.scanInReverse(false));
    _decoder.setDirection(codecs::DirectionEnum::REVERSE);
    // Reverse play gives only the key pictures, the last one first.
    EXPECT_TRUE(play(_decoder, _stream) == (Pictures{_pictures[20], _pictures[10], _pictures[0]}));
}

TEST_F(H264SurfaceDecoder, NeedsADevice) {
    codecs::VideoDecoder& base = _decoder;
    EXPECT_FALSE(base.initialize());
    EXPECT_FALSE(_decoder.initialize(display::WindowHandle()));
    EXPECT_FALSE(_decoder.initialize(nullptr));
    display::DeviceManager empty;
    EXPECT_FALSE(_decoder.initialize(&empty));
    EXPECT_FALSE(_decoder.isInitialized());
    EXPECT_FALSE(DXVAVideoDecoder::checkCapabilities(nullptr));
    SharedSurface surface;
    EXPECT_FALSE(_decoder.decode(surface));
}

TEST_F(H264SurfaceDecoder, WaitsWhileTooManySurfacesAreOut) {
    ASSERT_TRUE(_decoder.initialize(&_manager));
    readAll();
    std::vector<SharedSurface> taken;
    // Nothing is released here, so the loop ends when 16 surfaces are out, not at the end of the
    // stream.
    for (SharedSurface surface; _decoder.decode(surface);) taken.push_back(surface);
    ASSERT_EQ(taken.size(), 16u);

    SharedSurface next;
    // Neither null nor a surface from elsewhere frees a place, so the next decode() still fails.
    _decoder.release(nullptr);
    _decoder.release(
        plugins::ProcessorDevice().createSurface(Size(176, 144), display::SurfaceFormatEnum::YV12));
    EXPECT_FALSE(_decoder.decode(next));
    _decoder.release(taken[3]);
    ASSERT_TRUE(_decoder.decode(next));
    EXPECT_EQ(next, taken[3]);  // used again
    EXPECT_FALSE(_decoder.decode(next));

    for (const SharedSurface& surface : taken) _decoder.release(surface);
    Pictures rest;
    takePictures(_decoder, rest);
    _decoder.flush();
    takePictures(_decoder, rest);
    // 16 pictures were taken at first and one more after the single release, so 17 are gone.
    EXPECT_TRUE(rest == Pictures(_pictures.begin() + 17, _pictures.end()));

    for (int round = 0; round < 2; ++round) {  // a reset, too, gives them back
        _decoder.reset();
        readAll();
        // Each round needs all 16 surfaces again, though none was released.
        for (int i = 0; i < 16; ++i) ASSERT_TRUE(_decoder.decode(next));
    }
}

TEST_F(H264SurfaceDecoder, StartsAgainOnAnotherDevice) {
    ASSERT_TRUE(_decoder.initialize(&_manager));
    readAll();
    SharedSurface surface;
    ASSERT_TRUE(_decoder.decode(surface));

    _manager.resetDevice(std::make_shared<plugins::ProcessorDevice>());
    EXPECT_FALSE(_decoder.decode(surface));
    _manager.resetDevice(nullptr);
    EXPECT_FALSE(_decoder.decode(surface));
    // A new device alone is not enough: the decoder no longer has what it had read, so it gives
    // nothing until the stream is read again.
    _manager.resetDevice(std::make_shared<plugins::ProcessorDevice>());
    EXPECT_FALSE(_decoder.decode(surface));
    unsigned int pitch = 0;
    EXPECT_EQ(surface->lock(pitch)[0], _pictures[0][0]);  // still good

    Pictures pictures;
    readAll();
    takePictures(_decoder, pictures);
    _decoder.flush();
    takePictures(_decoder, pictures);
    EXPECT_TRUE(pictures == _pictures);
}

TEST_F(H264SurfaceDecoder, FollowsAChangeOfSize) {
    Bytes stream = _stream;
    const Bytes larger = Clip({.format = "h264", .width = 320, .height = 240}).bytes();
    stream.insert(stream.end(), larger.begin(), larger.end());
    thirdparty::mainconcept::h264::VideoDecoder software;
    ASSERT_TRUE(_decoder.initialize(&_manager));
    EXPECT_TRUE(play(_decoder, stream) == play(software, stream));
}

TEST_F(H264SurfaceDecoder, ReportsSkippedFramesAndMessagesBesideSurfaces) {
    ASSERT_TRUE(_decoder.initialize(&_manager));
    _decoder.setFramesToSkip(1);
    _decoder.setReturnOnSkippedFrames(true);
    readAll();
    SharedSurface surface;
    ASSERT_TRUE(_decoder.decode(surface));
    EXPECT_TRUE(_decoder.lastFrameSkipped());
    // A skipped frame counts as a result, but with a null surface.
    EXPECT_EQ(surface, nullptr);
    ASSERT_TRUE(_decoder.decode(surface));
    EXPECT_NE(surface, nullptr);

    // The encoder signs its stream in a message of the first picture.
    _decoder.reset();
    readAll();
    Image image;
    codecs::h264::SEIMessage message;
    EXPECT_EQ(_decoder.decode(image, message), DXVAVideoDecoder::DECODED_IMAGE_AND_SEI_MESSAGE);
    EXPECT_EQ(message.getType(), 5u);
    EXPECT_TRUE(packedPixels(image) == _pictures[0]);
}

}  // namespace
}  // namespace quarnel::test
