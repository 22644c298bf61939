/*
 * Draws surfaces of several formats, copies them to pictures and to other surfaces, and checks
 * that the results agree. A surface's samples are reached between lock() and unlock(), and one
 * test surface refuses a second lock in between. The other surfaces come from the display's own
 * device.
 */
#include <gmock/gmock.h>

#include <utility>
#include <vector>

#include "tests/plugins/directx/Canvas.h"

namespace quarnel::display::directx {
namespace {

using test::largestDifference;

/// A surface of another library, which can be locked only once at a time.
class StrictSurface : public Surface {
public:
    explicit StrictSurface(SurfaceFormatEnum format) : _format(format) {}

    SurfaceFormatEnum getFormat() const override { return _format; }
    Size getSize() const override { return {8, 8}; }
    unsigned char* lock(unsigned int& pitch) override {
        pitch = 16;
        // exchange() marks the surface as locked and tells whether it already was. The 256 bytes
        // suffice for each format tested: with 4:2:0 chroma, 16 * 8 * 3 / 2 = 192 are needed.
        return std::exchange(_isLocked, true) ? nullptr : _samples.data();
    }
    void unlock() override { _isLocked = false; }

private:
    SurfaceFormatEnum _format;
    std::vector<unsigned char> _samples = std::vector<unsigned char>(256);
    bool _isLocked = false;
};

TEST(DirectXSurfaces, AreLockedOnce) {
    Canvas canvas(Size(8, 8));
    for (const auto format : {SurfaceFormatEnum::YV12, SurfaceFormatEnum::NV12,
                              SurfaceFormatEnum::YUNV, SurfaceFormatEnum::Y422}) {
        StrictSurface surface(format);
        EXPECT_TRUE(canvas.display.draw(&surface)) << static_cast<std::uint32_t>(format);
        // The second draw fails if the first has left the surface locked.
        EXPECT_TRUE(canvas.display.draw(&surface)) << static_cast<std::uint32_t>(format);
    }
}

TEST(DirectXSurfaces, AreDrawnCopiedAndRead) {
    const Size size(64, 48);
    Canvas canvas(size);
    std::shared_ptr<Device> device;
    ASSERT_TRUE(canvas.display.queryInterface(device));
    EXPECT_EQ(device, canvas.display.getDeviceManager()->getDevice());

    for (const auto format :
         {SurfaceFormatEnum::YV12, SurfaceFormatEnum::NV12, SurfaceFormatEnum::UYVY,
          SurfaceFormatEnum::YUY2, SurfaceFormatEnum::R8G8B8, SurfaceFormatEnum::X8R8G8B8}) {
        SCOPED_TRACE(static_cast<std::uint32_t>(format));
        const std::shared_ptr<Surface> surface = device->createSurface(size, format);
        ASSERT_TRUE(surface);
        unsigned int pitch = 0;
        unsigned char* samples = surface->lock(pitch);
        // The planar formats have half as many chroma bytes after the luma: with a pitch of 64,
        // 3072 and then 1536. The others end after pitch * height, where the loop breaks off.
        for (unsigned int i = 0; i < pitch * size.getHeight() * 3 / 2; ++i) {
            const bool isChroma = i >= pitch * size.getHeight();
            if (isChroma &&
                (format != SurfaceFormatEnum::YV12 && format != SurfaceFormatEnum::NV12)) {
                break;
            }
            // The values run from 40 to 219 and so stay within the video range.
            samples[i] = static_cast<unsigned char>(40 + i * 7 % 180);
        }
        surface->unlock();

        Picture copied, expected, again;
        ASSERT_TRUE(Display::copySurface(copied, surface.get()));
        ASSERT_TRUE(copied.convert(expected, Picture::RGB24));
        ASSERT_TRUE(canvas.display.draw(surface.get()));
        EXPECT_LE(largestDifference(canvas.capture(), expected), 2);

        std::shared_ptr<Surface> copy;
        ASSERT_TRUE(canvas.display.updateSurface(copy, surface.get()));
        const Surface* first = copy.get();
        // The first call created the surface. This one must reuse it, as size and format are
        // unchanged.
        ASSERT_TRUE(canvas.display.updateSurface(copy, surface.get()));
        EXPECT_EQ(copy.get(), first);
        ASSERT_TRUE(Display::copySurface(again, copy.get()));
        ASSERT_TRUE(again.convert(again.isYUV() ? expected : copied, Picture::RGB24));
        // Nothing has been captured since the surface itself was drawn, so this compares its copy
        // with that drawing.
        EXPECT_LE(largestDifference(canvas.captured, again.isYUV() ? expected : copied), 2);
    }
    canvas.display.release(device);
    EXPECT_FALSE(device);
    // The cast picks the overload for surfaces, which must refuse null.
    EXPECT_FALSE(canvas.display.draw(static_cast<Surface*>(nullptr)));
}

}  // namespace
}  // namespace quarnel::display::directx
