#pragma once

#include <FreeImage.h>

#include <memory>
#include <mutex>

namespace quarnel::imagefiles {

/// Starts FreeImage, once for the process. Safe from any thread.
inline void initializeFreeImage() {
    static std::once_flag once;
    std::call_once(once, [] { FreeImage_Initialise(); });
}

struct FreeImageDeleter {
    void operator()(FIBITMAP* bitmap) const { FreeImage_Unload(bitmap); }
    void operator()(FIMEMORY* stream) const { FreeImage_CloseMemory(stream); }
};

using FreeImageBitmap = std::unique_ptr<FIBITMAP, FreeImageDeleter>;
using FreeImageStream = std::unique_ptr<FIMEMORY, FreeImageDeleter>;

}  // namespace quarnel::imagefiles
