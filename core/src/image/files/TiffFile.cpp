/*
 * Lets libtiff work on a `TiffMemory` instead of a file on disk, and turns its messages into a
 * flag. The callbacks given to libtiff by `openTiff` share the `position` of that object, and the
 * handlers set its `isDamaged`. It therefore has to outlive the `TiffFile`, whose closing may
 * still write.
 */
#include "core/src/image/files/TiffFile.h"

#include <algorithm>
#include <cstdio>
#include <string_view>

#include "libs/checks/Guarded.h"

namespace quarnel::imagefiles {
namespace {

// An error counts as damage whatever its source, a warning only from the decoders named below. The
// result tells libtiff not to go on to the handlers of the whole process.
template <bool isError>
int note(TIFF*, void* isDamaged, const char* module, const char*, va_list) {
    const std::string_view source = module ? module : "";
    // These decoders only warn of rows that they cannot follow.
    if (isError || source.starts_with("Fax") || source == "PackBitsDecode" || source == "JPEGLib")
        *static_cast<bool*>(isDamaged) = true;
    constexpr int kIsHandled = 1;
    return kIsHandled;
}

TiffMemory& fileOf(thandle_t handle) {
    return *static_cast<TiffMemory*>(handle);
}

tmsize_t read(thandle_t handle, void* to, tmsize_t wanted) {
    TiffMemory& file = fileOf(handle);
    // `seek` may leave the position beyond the end. The rest is then empty and the read gives 0
    // bytes.
    const ByteSpan rest = file.input.subspan(std::min<toff_t>(file.position, file.input.size()));
    const std::size_t length = std::min<std::size_t>(wanted, rest.size());
    std::copy_n(rest.data(), length, static_cast<std::uint8_t*>(to));
    file.position += length;
    return static_cast<tmsize_t>(length);
}

tmsize_t write(thandle_t handle, void* from, tmsize_t length) {
    TiffMemory& file = fileOf(handle);
    const toff_t end = file.position + length;
    // Growing the output may throw, and an exception must not pass through libtiff's C code.
    // Writes before the end replace bytes there, as when libtiff returns to fill in an offset.
    const bool hasRoom = checks::guarded([&] {
        if (end > file.output.size()) file.output.resize(end);
        return true;
    });
    if (!hasRoom) return -1;
    std::copy_n(static_cast<const std::uint8_t*>(from), length, &file.output[file.position]);
    file.position = end;
    return length;
}

toff_t size(thandle_t handle) {
    return std::max(fileOf(handle).input.size(), fileOf(handle).output.size());
}

toff_t seek(thandle_t handle, toff_t offset, int whence) {
    toff_t& position = fileOf(handle).position;
    // An offset may be a negative number in unsigned form. The sum wraps around to the right
    // place.
    const toff_t origin = whence == SEEK_SET ? 0 : whence == SEEK_CUR ? position : size(handle);
    return position = origin + offset;
}

int close(thandle_t) {
    return 0;
}

}  // namespace

TiffOptions quietTiffOptions(bool& isDamaged) {
    TiffOptions options(TIFFOpenOptionsAlloc(), &TIFFOpenOptionsFree);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), note<true>, &isDamaged);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), note<false>, &isDamaged);
    return options;
}

TiffFile openTiff(TiffMemory& file, const char* mode) {
    // The options are needed only while the file is being opened, as libtiff copies the handlers.
    return {TIFFClientOpenExt("", mode, &file, read, write, seek, close, size, nullptr, nullptr,
                              quietTiffOptions(file.isDamaged).get()),
            &TIFFClose};
}

}  // namespace quarnel::imagefiles
