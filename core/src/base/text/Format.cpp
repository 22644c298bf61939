/*
 * Prints through vasprintf while the calling thread is switched to the "C" locale, then copies the
 * result into a string.
 */
#include "core/src/base/text/Format.h"

#include <clocale>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <new>

namespace quarnel {

std::string formatText(const char* format, ...) {
    static const locale_t plain = ::newlocale(LC_ALL_MASK, "C", nullptr);
    char* text = nullptr;
    std::va_list arguments;
    va_start(arguments, format);
    const locale_t hosts = ::uselocale(plain);  // of this thread alone
    const int length = ::vasprintf(&text, format, arguments);
    ::uselocale(hosts);
    va_end(arguments);
    // Checked before the buffer gets an owner, since a failed vasprintf may leave the pointer
    // undefined.
    if (length < 0) throw std::bad_alloc();
    const std::unique_ptr<char, decltype(&std::free)> owner(text, &std::free);
    return {text, static_cast<std::size_t>(length)};
}

}  // namespace quarnel
