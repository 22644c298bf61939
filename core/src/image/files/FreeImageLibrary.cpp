#include "core/src/image/files/FreeImageLibrary.h"

#include <tiffio.h>

#include <atomic>
#include <mutex>
#include <string_view>

namespace quarnel::imagefiles {
namespace {

thread_local int scopesOnThisThread = 0;
thread_local unsigned int errorsOnThisThread = 0;
std::mutex scopesMutex;
int scopes = 0;

/// Whether a message means that pixels are lost. Some errors are only about FreeImage, which asks
/// for tags that libtiff does not know. And these decoders only warn of rows that they cannot
/// follow.
bool tellsOfDamage(bool isError, std::string_view module) {
    if (isError) return module != "TIFFFieldWithTag";
    return module.starts_with("Fax") || module == "PackBitsDecode" || module == "JPEGLib";
}

/// Stands in for one of libtiff's handlers, and passes on what other threads have to say.
template <TIFFErrorHandler (*install)(TIFFErrorHandler)>
struct Filter {
    static void handle(const char* module, const char* format, va_list arguments) {
        const TIFFErrorHandler handler = hosts;
        if (scopesOnThisThread == 0) {
            if (handler) handler(module, format, arguments);
        } else if (tellsOfDamage(install == TIFFSetErrorHandler, module ? module : "")) {
            ++errorsOnThisThread;
        }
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

QuietTiffScope::QuietTiffScope() : _errorsBefore(errorsOnThisThread) {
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

bool QuietTiffScope::hasSeenError() const {
    return errorsOnThisThread != _errorsBefore;
}

}  // namespace quarnel::imagefiles
