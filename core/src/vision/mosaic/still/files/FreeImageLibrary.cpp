#include "core/src/vision/mosaic/still/files/FreeImageLibrary.h"

#include <mutex>
#include <utility>

#include "core/src/image/files/DeepRows.h"

namespace quarnel::vision::sim {
namespace {

FreeImageBitmap withoutLowBits(const FreeImageBitmap& deep) {
    const unsigned int width = FreeImage_GetWidth(deep.get());
    const unsigned int height = FreeImage_GetHeight(deep.get());
    const unsigned int channels = FreeImage_GetBPP(deep.get()) / 16;
    FreeImageBitmap bitmap(FreeImage_Allocate(static_cast<int>(width), static_cast<int>(height),
                                              static_cast<int>(8 * channels)));
    if (!bitmap) return nullptr;
    const auto rowOf = [](const FreeImageBitmap& of, unsigned int y) {
        return FreeImage_GetScanLine(of.get(), static_cast<int>(y));
    };
    const auto samples = [&](unsigned int y) {
        return reinterpret_cast<const std::uint16_t*>(rowOf(deep, y));
    };
    imagefiles::reduceToBytes({width, height, channels, samples},
                              [&](unsigned int y) { return rowOf(bitmap, y); });
    for (unsigned int y = 0; channels > 1 && y < height; ++y) {  // Only deep rows begin with red.
        BYTE* pixel = rowOf(bitmap, y);
        for (unsigned int x = 0; x < width; ++x, pixel += channels) std::swap(pixel[0], pixel[2]);
    }
    return bitmap;
}

}  // namespace

void initializeFreeImage() {
    static std::once_flag once;
    std::call_once(once, [] { FreeImage_Initialise(); });
}

FreeImageBitmap withByteSamples(FreeImageBitmap bitmap) {
    switch (FreeImage_GetImageType(bitmap.get())) {
        case FIT_BITMAP: return bitmap;
        case FIT_UINT16:
        case FIT_RGB16:
        case FIT_RGBA16: return withoutLowBits(bitmap);
        default: return FreeImageBitmap(FreeImage_ConvertToStandardType(bitmap.get(), TRUE));
    }
}

}  // namespace quarnel::vision::sim
