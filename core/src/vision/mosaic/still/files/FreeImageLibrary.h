#pragma once

#include <FreeImage.h>

#include <memory>

namespace quarnel::vision::sim {

/// Starts FreeImage, once for the process. Safe from any thread.
void initializeFreeImage();

struct FreeImageDeleter {
    void operator()(FIBITMAP* bitmap) const { FreeImage_Unload(bitmap); }
    void operator()(FIMEMORY* stream) const { FreeImage_CloseMemory(stream); }
};

using FreeImageBitmap = std::unique_ptr<FIBITMAP, FreeImageDeleter>;
using FreeImageStream = std::unique_ptr<FIMEMORY, FreeImageDeleter>;

/// The picture with samples of at most 8 bits. Null on failure.
FreeImageBitmap withByteSamples(FreeImageBitmap bitmap);

}  // namespace quarnel::vision::sim
