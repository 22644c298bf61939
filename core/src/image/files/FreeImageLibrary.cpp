/*
 * Starts FreeImage once, reduces its bitmaps to byte samples and keeps libtiff quiet while a
 * QuietTiffScope lives. libtiff has one error and one warning handler for the whole process, so
 * the first scope on any thread installs a Filter for both, and the last to end takes them out.
 * Thread-local counts tell a Filter whether a message comes from a thread with a scope, where it
 * is swallowed and perhaps counted, or goes on to the host's handler. A scope must therefore end
 * on the thread that began it.
 */
#include "core/src/image/files/FreeImageLibrary.h"

#include <tiffio.h>

#include <atomic>
#include <mutex>
#include <string_view>
#include <utility>

#include "core/src/image/files/DeepRows.h"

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
        // Read once, so that the handler tested is also the one called, even if another thread
        // changes `hosts` in between.
        const TIFFErrorHandler handler = hosts;
        if (scopesOnThisThread == 0) {
            if (handler) handler(module, format, arguments);
        } else if (tellsOfDamage(install == TIFFSetErrorHandler, module ? module : "")) {
            ++errorsOnThisThread;
        }
    }

    static void insert() {
        // If `handle` was still in place, `hosts` keeps its value: with `handle` stored there, it
        // would call itself without end.
        if (const TIFFErrorHandler found = install(&handle); found != &handle) hosts = found;
    }

    /// A handler that the host has installed meanwhile stays.
    static void remove() {
        if (const TIFFErrorHandler found = install(hosts); found != &handle) install(found);
    }

    static inline std::atomic<TIFFErrorHandler> hosts = nullptr;
};

FreeImageBitmap withoutLowBits(const FreeImageBitmap& deep) {
    const unsigned int width = FreeImage_GetWidth(deep.get());
    const unsigned int height = FreeImage_GetHeight(deep.get());
    // 48 bits per pixel make 3 channels, and so a bitmap of 24 bits.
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
    reduceToBytes({width, height, channels, samples},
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
        // TRUE stretches the samples so that the least becomes 0 and the greatest 255. The
        // parameter owns the deep bitmap, which is freed on return.
        default: return FreeImageBitmap(FreeImage_ConvertToStandardType(bitmap.get(), TRUE));
    }
}

// The thread's error count is never reset, so nested scopes can each compare it with the value at
// their own start.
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
