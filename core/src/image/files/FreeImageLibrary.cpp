#include "core/src/image/files/FreeImageLibrary.h"

#include <tiffio.h>

#include <atomic>
#include <mutex>

namespace quarnel::imagefiles {
namespace {

thread_local int scopesOnThisThread = 0;
std::mutex scopesMutex;
int scopes = 0;

/// Stands in for one of libtiff's handlers, and passes on what other threads have to say.
template <TIFFErrorHandler (*install)(TIFFErrorHandler)>
struct Filter {
    static void handle(const char* module, const char* format, va_list arguments) {
        const TIFFErrorHandler handler = hosts;
        if (handler && scopesOnThisThread == 0) handler(module, format, arguments);
    }

    static void insert() {
        if (const TIFFErrorHandler found = install(&handle); found != &handle) hosts = found;
    }

    /// A handler that the host has installed meanwhile stays.
    static void remove() {
        if (const TIFFErrorHandler found = install(hosts); found != &handle) install(found);
    }

    static inline std::atomic<TIFFErrorHandler> hosts = nullptr;
};

}  // namespace

void initializeFreeImage() {
    static std::once_flag once;
    std::call_once(once, [] { FreeImage_Initialise(); });
}

FreeImageBitmap withByteSamples(FreeImageBitmap bitmap) {
    switch (FreeImage_GetImageType(bitmap.get())) {
        case FIT_BITMAP: return bitmap;
        case FIT_RGB16: return FreeImageBitmap(FreeImage_ConvertTo24Bits(bitmap.get()));
        case FIT_RGBA16: return FreeImageBitmap(FreeImage_ConvertTo32Bits(bitmap.get()));
        default: return FreeImageBitmap(FreeImage_ConvertToStandardType(bitmap.get(), TRUE));
    }
}

QuietTiffScope::QuietTiffScope() {
    ++scopesOnThisThread;
    const std::lock_guard lock(scopesMutex);
    if (scopes++ > 0) return;
    Filter<TIFFSetErrorHandler>::insert();
    Filter<TIFFSetWarningHandler>::insert();
}

QuietTiffScope::~QuietTiffScope() {
    --scopesOnThisThread;
    const std::lock_guard lock(scopesMutex);
    if (--scopes > 0) return;
    Filter<TIFFSetErrorHandler>::remove();
    Filter<TIFFSetWarningHandler>::remove();
}

}  // namespace quarnel::imagefiles
