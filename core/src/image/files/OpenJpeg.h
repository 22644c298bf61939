#pragma once

#include <openjpeg.h>

#include <memory>

/// Owners for OpenJPEG's objects.
namespace quarnel::imagefiles::openjpeg {

template <auto Destroy>
struct Deleter {
    void operator()(auto* object) const { Destroy(object); }
};

using Codec = std::unique_ptr<opj_codec_t, Deleter<opj_destroy_codec>>;
using Stream = std::unique_ptr<opj_stream_t, Deleter<opj_stream_destroy>>;
using Picture = std::unique_ptr<opj_image_t, Deleter<opj_image_destroy>>;

/// The bytes are in memory already, so a stream needs little buffer of its own.
inline constexpr OPJ_SIZE_T kStreamBufferLength = 1 << 16;

/// What a stream's read or write procedure answers when it moves nothing.
inline constexpr auto kTransferFailed = static_cast<OPJ_SIZE_T>(-1);

}  // namespace quarnel::imagefiles::openjpeg
