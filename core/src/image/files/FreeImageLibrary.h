#pragma once

#include <FreeImage.h>

#include <memory>

namespace quarnel::imagefiles {

/// Starts FreeImage, once for the process. Safe from any thread.
void initializeFreeImage();

/// While it lives, libtiff prints nothing about this thread's work: Debian's FreeImage makes it
/// complain some sixty times about every sound file. The host's handlers still serve other threads.
class QuietTiffScope {
public:
    QuietTiffScope();
    ~QuietTiffScope();
    /// Whether libtiff has found a real error meanwhile. FreeImage gives a picture all the same.
    bool hasSeenError() const;
    QuietTiffScope(const QuietTiffScope&) = delete;
    QuietTiffScope& operator=(const QuietTiffScope&) = delete;

private:
    unsigned int _errorsBefore;
};

struct FreeImageDeleter {
    void operator()(FIBITMAP* bitmap) const { FreeImage_Unload(bitmap); }
    void operator()(FIMEMORY* stream) const { FreeImage_CloseMemory(stream); }
};

using FreeImageBitmap = std::unique_ptr<FIBITMAP, FreeImageDeleter>;
using FreeImageStream = std::unique_ptr<FIMEMORY, FreeImageDeleter>;

/// The picture with samples of at most 8 bits. Null on failure.
FreeImageBitmap withByteSamples(FreeImageBitmap bitmap);

}  // namespace quarnel::imagefiles
