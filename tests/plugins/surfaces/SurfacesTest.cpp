/*
 * Checks how surfaces of a ProcessorDevice become images. The tests write samples through a
 * SurfaceLock, have copySurface turn the surface into an Image, and compare the result with what
 * was written. Each lock lives in a block of its own, so it has ended before copySurface gets the
 * same surface. The last test gathers the formats, sizes and null surface that must be refused.
 */
#include <gmock/gmock.h>

#include "plugins/surfaces/ProcessorDevice.h"
#include "plugins/surfaces/SurfaceImage.h"
#include "tests/plugins/support/Video.h"

namespace quarnel::test {
namespace {

using display::SurfaceFormatEnum;

TEST(Surfaces, GiveTheirPicturesAsImages) {
    struct Case {
        SurfaceFormatEnum format;
        Bytes firstRow;  ///< Of a surface of 2 x 2.
        Image::ColorSpaceEnum colorSpace;
        Bytes firstPixel;  ///< Or the first sample of each plane.
    };
    // Luma is 50 and 51, packed chroma 90 and 91, so that samples in the wrong place show. UYVY
    // stores U, Y, V, Y and YUY2 stores Y, U, Y, V, yet both must give planes that start with 50,
    // 90 and 91.
    const Case cases[] = {
        {SurfaceFormatEnum::NV12, {50, 51}, Image::YUV420, {50, 7, 7}},
        {SurfaceFormatEnum::UYVY, {90, 50, 91, 51}, Image::YUV422, {50, 90, 91}},
        {SurfaceFormatEnum::YUY2, {50, 90, 51, 91}, Image::YUV422, {50, 90, 91}},
        {SurfaceFormatEnum::R8G8B8, {1, 2, 3}, Image::BGR24, {1, 2, 3}},
        {SurfaceFormatEnum::X8R8G8B8, {1, 2, 3, 4}, Image::BGR32, {1, 2, 3, 4}},
        {SurfaceFormatEnum::A8R8G8B8, {1, 2, 3, 4}, Image::BGRA32, {1, 2, 3, 4}},
    };
    plugins::ProcessorDevice device;
    for (const Case& expected : cases) {
        const auto surface = device.createSurface(Size(2, 2), expected.format);
        ASSERT_TRUE(surface);
        {
            const display::SurfaceLock lock(*surface);
            std::fill_n(lock.data(), 2 * lock.pitch(), 0);
            if (expected.format == SurfaceFormatEnum::NV12) {
                // In NV12 the interleaved chroma follows the luma rows, here after 2 rows of
                // `pitch` bytes. A 2 x 2 picture has one pair, and both its samples are 7.
                std::fill_n(lock.data() + 2 * lock.pitch(), 2, 7);
            }
            std::ranges::copy(expected.firstRow, lock.data());
        }
        Image image;
        ASSERT_TRUE(plugins::copySurface(image, surface.get()));
        EXPECT_EQ(image.getColorSpace(), expected.colorSpace);
        EXPECT_EQ(image.getOrigin(), Image::TOP_LEFT);
        Bytes pixel;
        for (unsigned int plane = 0; plane < image.getNumberOfPlanes(); ++plane) {
            const unsigned char* first = image.getBaseAddress(plane);
            // This takes one byte from each plane of a planar image, but 3 or 4 from the single
            // plane of an RGB one.
            pixel.insert(pixel.end(), first, first + image.getBytesPerPixel());
        }
        EXPECT_EQ(pixel, expected.firstPixel) << static_cast<unsigned int>(expected.format);
    }
}

TEST(Surfaces, HoldPlanesThatAnImageCanWrap) {
    plugins::ProcessorDevice device;
    // The chroma planes are 35 x 17, and a pitch rounded up to a multiple of 8 would differ from
    // the width of 70.
    const Size size(70, 34);
    const auto surface = device.createSurface(size, SurfaceFormatEnum::YV12);
    Image scene, copied;
    paintScene(scene, size, 0, Image::YUV420);
    {
        const display::SurfaceLock lock(*surface);
        Image samples;
        ASSERT_TRUE(plugins::wrapYV12(lock, size, samples));
        // `samples` lies over the locked memory, so this copy writes the scene into the surface
        // itself.
        ASSERT_TRUE(scene.copy(samples));
    }
    ASSERT_TRUE(plugins::copySurface(copied, surface.get()));
    // Packing leaves out the strides, which may differ between the two images.
    EXPECT_EQ(packedPixels(copied), packedPixels(scene));
}

TEST(Surfaces, AreRefusedInUnknownFormatsAndSizes) {
    plugins::ProcessorDevice device;
    EXPECT_FALSE(device.createSurface(Size(8, 8), SurfaceFormatEnum::UNKNOWN));
    EXPECT_FALSE(device.createSurface(Size(0, 8), SurfaceFormatEnum::YV12));
    // At 4 bytes a pixel this needs nearly 2^66 bytes, more than 64 bits can count, so a wrapped
    // product must not pass for a small size.
    EXPECT_FALSE(device.createSurface(Size(~0u, ~0u), SurfaceFormatEnum::X8R8G8B8));
    // 4112 is 257 macroblocks of 16. The surface itself may be that wide, but a decoder on it must
    // be refused.
    const auto wide = device.createSurface(Size(4112, 16), SurfaceFormatEnum::YV12);
    ASSERT_TRUE(wide);
    EXPECT_FALSE(device.createMPEG2Decoder({wide.get()}));
    Image image;
    EXPECT_FALSE(plugins::copySurface(image, nullptr));
    const auto rgb16 = device.createSurface(Size(8, 8), SurfaceFormatEnum::R5G6B5);
    // This format can be created but not copied to an image.
    EXPECT_TRUE(rgb16);
    EXPECT_FALSE(plugins::copySurface(image, rgb16.get()));
}

}  // namespace
}  // namespace quarnel::test
