#include "core/src/image/files/FreeImageLibrary.h"

#include <tiffio.h>

#include <mutex>

namespace quarnel::imagefiles {

void initializeFreeImage() {
    static std::once_flag once;
    std::call_once(once, [] {
        FreeImage_Initialise();
        // Debian's FreeImage makes libtiff print some sixty complaints about every sound file.
        TIFFSetErrorHandler(nullptr);
        TIFFSetWarningHandler(nullptr);
    });
}

}  // namespace quarnel::imagefiles
