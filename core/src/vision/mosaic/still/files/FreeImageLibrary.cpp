/*
 * Starts FreeImage and brings bitmaps down to byte samples, with a conversion chosen by the type
 * of the samples.
 */
#include "core/src/vision/mosaic/still/files/FreeImageLibrary.h"

#include <mutex>

namespace quarnel::vision::sim {

void initializeFreeImage() {
    static std::once_flag once;
    std::call_once(once, [] { FreeImage_Initialise(); });
}

FreeImageBitmap withByteSamples(FreeImageBitmap bitmap) {
    switch (FreeImage_GetImageType(bitmap.get())) {
        case FIT_BITMAP: return bitmap;
        case FIT_RGB16: return FreeImageBitmap(FreeImage_ConvertTo24Bits(bitmap.get()));
        case FIT_RGBA16: return FreeImageBitmap(FreeImage_ConvertTo32Bits(bitmap.get()));
        // `TRUE` stretches the span from the smallest to the largest sample over 0 to 255.
        default: return FreeImageBitmap(FreeImage_ConvertToStandardType(bitmap.get(), TRUE));
    }
}

}  // namespace quarnel::vision::sim
