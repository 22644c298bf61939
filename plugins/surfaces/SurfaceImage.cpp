/*
 * Brings a surface's samples into an Image, either as a copy or as a view on the same memory.
 * `copySurface` locks the surface for the length of the call and picks a reader by format, while
 * `wrapYV12` works on a lock that its caller holds. The view owns no samples, so the caller has to
 * keep that lock for as long as it uses the view.
 */
#include "plugins/surfaces/SurfaceImage.h"

namespace quarnel::plugins {

using display::SurfaceFormatEnum;

bool copySurface(Image& image, display::Surface* surface) {
    if (!surface) return false;
    const Size size = surface->getSize();
    const display::SurfaceLock lock(*surface);
    // `samples` only refers to the locked memory. The picture reaches `image` through the second
    // call, which is skipped if the first fails.
    const auto copyPacked = [&](Image::ColorSpaceEnum colorSpace) {
        Image samples;
        return samples.assignReference(lock.data(), size, colorSpace, lock.pitch(),
                                       Image::TOP_LEFT) &&
               samples.copy(image);
    };

    if (!lock.data()) return false;
    switch (surface->getFormat()) {
        case SurfaceFormatEnum::YV12: return image.readYV12(lock.data(), lock.pitch(), size);
        case SurfaceFormatEnum::NV12: return image.readNV12(lock.data(), lock.pitch(), size);
        case SurfaceFormatEnum::UYVY:
        case SurfaceFormatEnum::UYNV:
        case SurfaceFormatEnum::Y422: return image.readUYVY(lock.data(), lock.pitch(), size);
        case SurfaceFormatEnum::YUY2:
        case SurfaceFormatEnum::YUNV:
        case SurfaceFormatEnum::V422: return image.readYUYV(lock.data(), lock.pitch(), size);
        case SurfaceFormatEnum::R8G8B8: return copyPacked(Image::BGR24);
        case SurfaceFormatEnum::X8R8G8B8: return copyPacked(Image::BGR32);
        case SurfaceFormatEnum::A8R8G8B8: return copyPacked(Image::BGRA32);
        default: return false;
    }
}

bool wrapYV12(const display::SurfaceLock& lock, const Size& size, Image& view) {
    if (!lock.data()) return false;
    const unsigned int strides[] = {lock.pitch(), lock.pitch() / 2, lock.pitch() / 2};
    // The V plane follows the luma rows directly and U follows V, while `planes` lists U before V.
    // With a pitch of 640 and a height of 480, V begins at byte 307200 and U at 307200 + 320 * 240
    // = 384000. An odd height rounds up, so 5 luma rows have 3 chroma rows.
    unsigned char* const v = lock.data() + std::size_t{strides[0]} * size.getHeight();
    unsigned char* const u = v + std::size_t{strides[1]} * ((size.getHeight() + 1) / 2);
    unsigned char* const planes[] = {lock.data(), u, v};
    return view.assignReference(planes, size, Image::YUV420, strides, Image::TOP_LEFT, 3);
}

}  // namespace quarnel::plugins
