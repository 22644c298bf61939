#pragma once

#include <tiffio.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <optional>

#include "core/src/image/files/Endpoints.h"

// Files in memory, as libtiff sees them.
namespace quarnel::imagefiles {

/// Memory that libtiff reads like a file.
struct TiffInput {
    ByteSpan file;
    toff_t position = 0;

    static tmsize_t read(thandle_t handle, void* out, tmsize_t wanted) {
        auto& [file, position] = *static_cast<TiffInput*>(handle);
        bytes::ByteReader reader(file);
        reader.seek(position);
        const ByteSpan taken = reader.bytes(std::min<std::size_t>(wanted, reader.remaining()));
        std::ranges::copy(taken, static_cast<std::uint8_t*>(out));
        position += taken.size();
        return std::ssize(taken);
    }

    static toff_t seek(thandle_t handle, toff_t offset, int whence) {
        auto& [file, position] = *static_cast<TiffInput*>(handle);
        const toff_t origin = whence == SEEK_SET ? 0 : whence == SEEK_CUR ? position : file.size();
        return position = origin + offset;
    }

    static toff_t size(thandle_t handle) { return static_cast<TiffInput*>(handle)->file.size(); }
    static tmsize_t write(thandle_t, void*, tmsize_t) { return -1; }
    static int close(thandle_t) { return 0; }
};

/// A field of the current directory; its default, or else 0, where it is absent.
template <typename Value>
Value field(TIFF* tiff, ttag_t tag) {
    Value value = 0;
    TIFFGetFieldDefaulted(tiff, tag, &value);
    return value;
}

/// The meaning of the first sample beyond the colours, if the file has a word about it.
inline std::optional<std::uint16_t> extraSampleOf(TIFF* tiff) {
    std::uint16_t count = 0;
    const std::uint16_t* meanings = nullptr;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &count, &meanings);
    return count == 0 ? std::nullopt : std::optional(meanings[0]);
}

using TiffFile = std::unique_ptr<TIFF, decltype(&TIFFClose)>;

/// At its first picture. Null unless the directory of that can be read.
inline TiffFile openTiff(TiffInput& input) {
    return {TIFFClientOpen("", "r", &input, TiffInput::read, TiffInput::write, TiffInput::seek,
                           TiffInput::close, TiffInput::size, nullptr, nullptr),
            TIFFClose};
}

}  // namespace quarnel::imagefiles
