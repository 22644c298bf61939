// Decoding JP2 files and raw codestreams, through OpenJPEG.

#include <algorithm>
#include <optional>
#include <span>

#include "core/src/image/Planes.h"
#include "core/src/image/files/Endpoints.h"
#include "core/src/image/files/Jpeg2000.h"
#include "core/src/image/files/Jpeg2000Screening.h"
#include "core/src/image/files/OpenJpeg.h"
#include "quarnel/base/Buffer.h"

namespace quarnel {
namespace {

using namespace imagefiles;
using Components = std::span<const opj_image_comp_t>;

/// A blank picture of any size takes a hundred bytes, but as much memory and time as any other. So
/// only one of an ordinary size, such as a night photograph, is allowed in any case.
constexpr PixelBudget kBudget{1 << 25, 8192};

// `user` is the reader that `openStream` registered.
bytes::ByteReader& readerOf(void* user) {
    return *static_cast<bytes::ByteReader*>(user);
}

// Near the end, hands over what is left. With nothing left it must report failure instead of 0,
// which OpenJPEG would take for a short read and try again.
OPJ_SIZE_T readBytes(void* out, OPJ_SIZE_T wanted, void* user) {
    const ByteSpan taken = readerOf(user).bytes(std::min(wanted, readerOf(user).remaining()));
    std::ranges::copy(taken, static_cast<std::uint8_t*>(out));
    return taken.empty() ? openjpeg::kTransferFailed : taken.size();
}

OPJ_OFF_T skipBytes(OPJ_OFF_T count, void* user) {
    return readerOf(user).skip(static_cast<std::size_t>(count)) ? count : -1;
}

OPJ_BOOL seekTo(OPJ_OFF_T position, void* user) {
    return readerOf(user).seek(static_cast<std::size_t>(position));
}

// The stream only borrows `input`, hence the null in place of a function to free it. The reader
// must stay where it is for as long as the stream is used. Null if OpenJPEG cannot create the
// stream.
openjpeg::Stream openStream(bytes::ByteReader& input) {
    openjpeg::Stream stream(opj_stream_create(openjpeg::kStreamBufferLength, OPJ_TRUE));
    if (stream) {
        opj_stream_set_user_data(stream.get(), &input, nullptr);
        opj_stream_set_user_data_length(stream.get(), input.size());
        opj_stream_set_read_function(stream.get(), readBytes);
        opj_stream_set_skip_function(stream.get(), skipBytes);
        opj_stream_set_seek_function(stream.get(), seekTo);
    }
    return stream;
}

bool isPlausible(const opj_image_t& header, std::size_t fileLength) {
    // The budget is in pixels of up to four components.
    const std::size_t groups = (header.numcomps + 3) / 4;
    // Each component has to fit the budget alone, and again multiplied by the number of groups.
    // Five components make 2 groups, so at 5000 x 5000 they count as 50 million pixels, for which
    // the file needs at least 2008 bytes. The first test also bounds the area before the second
    // multiplies it. An image without components passes, and is refused by `decodeJpeg2000`.
    return std::ranges::all_of(
        Components(header.comps, header.numcomps), [&](const opj_image_comp_t& component) {
            return kBudget.allows(component.w, component.h, fileLength) &&
                   kBudget.allows(std::uint64_t{component.w} * component.h, groups, fileLength);
        });
}

// The reader is a copy, so the caller's position does not move. It also outlives the stream that
// points to it, since locals are destroyed before parameters.
openjpeg::Picture decompress(bytes::ByteReader input, unsigned int reduce, unsigned int layers) {
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    parameters.cp_reduce = reduce;
    parameters.cp_layer = layers;
    const openjpeg::Codec codec(
        opj_create_decompress(isRawCodestream(input.rest()) ? OPJ_CODEC_J2K : OPJ_CODEC_JP2));
    const openjpeg::Stream stream = openStream(input);
    if (!codec || !stream || !opj_setup_decoder(codec.get(), &parameters)) return nullptr;
    opj_image_t* header = nullptr;
    const bool hasHeader = opj_read_header(stream.get(), codec.get(), &header);
    // Takes ownership before anything is tested, so that each return frees the header. The
    // plausibility test must come before `opj_decode`, which allocates the samples.
    openjpeg::Picture picture(header);
    if (!hasHeader || !isPlausible(*picture, input.size()) ||
        !opj_decode(codec.get(), stream.get(), picture.get())) {
        return nullptr;
    }
    return picture;
}

bool haveSameGrid(const opj_image_comp_t& first, const opj_image_comp_t& second) {
    return first.dx == second.dx && first.dy == second.dy;
}

/// A codestream names no colours, but only colour differences are ever smaller than their picture.
bool holdsDifferences(const opj_image_t& picture) {
    // Reads the second component, so the caller must have made sure that there is one.
    return picture.color_space == OPJ_CLRSPC_SYCC ||
           (picture.color_space == OPJ_CLRSPC_UNSPECIFIED &&
            !haveSameGrid(picture.comps[0], picture.comps[1]));
}

/// The colour space that takes the three colour components; nothing where only the first can be
/// used.
std::optional<Image::ColorSpaceEnum> fullColorSpace(const opj_image_t& picture) {
    const bool hasAlpha = picture.numcomps == 4 && picture.color_space != OPJ_CLRSPC_CMYK;
    // The count is tested first, because the grids of the second and third component exist only if
    // it holds. A fourth component counts as alpha and is ignored, except in CMYK, which gets no
    // full colour space.
    if ((picture.numcomps != 3 && !hasAlpha) || !haveSameGrid(picture.comps[1], picture.comps[2])) {
        return std::nullopt;
    }
    const opj_image_comp_t& first = picture.comps[0];
    const opj_image_comp_t& second = picture.comps[1];
    if (!holdsDifferences(picture)) {
        const bool samePrecision = first.prec == second.prec && first.prec == picture.comps[2].prec;
        return samePrecision && haveSameGrid(first, second) ? std::optional(Image::RGB24)
                                                            : std::nullopt;
    }
    // With a first component of step 1, differences of step 2 across and 1 down fit YUV422, and 2
    // both ways YUV420. Other ratios, such as 4 across, match nothing.
    for (const Image::ColorSpaceEnum space : {Image::YUV444, Image::YUV422, Image::YUV420}) {
        const planes::Subsampling shift = planes::subsampling(space, 1);
        if (second.dx == first.dx << shift.x && second.dy == first.dy << shift.y) return space;
    }
    return std::nullopt;
}

/// A sample of `precision` bits in eight: the top ones of a deep sample, and the full range for a
/// short one. A colour difference keeps its zero in the middle.
unsigned char toByte(std::uint32_t sample, unsigned int precision, bool isDifference) {
    // Needs a precision of 1 to 32, as a shift by 32 bits or more is undefined.
    const std::uint32_t largest = UINT32_MAX >> (32 - precision);
    sample = std::min(sample, largest);
    // Of 12 bits, 4095 becomes 255 and 2048 becomes 128. Of 4 bits, a brightness of 15 becomes
    // 255, and a difference of 8, its zero, becomes 128.
    if (precision >= 8) return static_cast<unsigned char>(sample >> (precision - 8));
    return static_cast<unsigned char>(isDifference ? sample << (8 - precision)
                                                   : (sample * 255 + largest / 2) / largest);
}

/// Writes the samples to byte `offset` of the plane's pixels.
bool storeComponent(Image& image, unsigned int plane, unsigned int offset,
                    const opj_image_comp_t& component, unsigned int significantBits) {
    const std::size_t width = planes::width(image, plane);
    const unsigned int height = planes::height(image, plane);
    // A component smaller than the plane would be read past its end. A larger one is cropped at
    // the right and the bottom.
    if (!component.data || component.w < width || component.h < height || component.prec < 1 ||
        component.prec > 32) {
        return false;
    }
    // Moves signed samples up to start at 0: with 8 bits, -128 becomes 0 and 127 becomes 255.
    // Unsigned arithmetic keeps this exact up to 32 bits.
    const std::uint32_t bias = component.sgnd ? 1U << (component.prec - 1) : 0;
    const unsigned int precision = std::min(component.prec, significantBits);
    const std::size_t step = image.getBytesPerPixel();
    for (unsigned int y = 0; y < height; ++y) {
        // Rows lie `component.w` samples apart, even if fewer are copied.
        const OPJ_INT32* samples = component.data + std::size_t{y} * component.w;
        unsigned char* out = planes::row(image, y, plane) + offset;
        for (std::size_t x = 0; x < width; ++x) {
            const std::uint32_t sample = static_cast<std::uint32_t>(samples[x]) + bias;
            out[x * step] = toByte(sample, precision, plane > 0);
        }
    }
    return true;
}

}  // namespace

bool imagefiles::decodeJpeg2000(Image& image, ByteSpan file, unsigned int reduce,
                                unsigned int layers, unsigned int significantBits) {
    // The structure is checked before OpenJPEG sees any of the bytes.
    const openjpeg::Picture picture =
        hasPlausibleStructure(file) ? decompress(bytes::ByteReader(file), reduce, layers) : nullptr;
    if (!picture || picture->numcomps == 0) return false;
    const Size size(picture->comps[0].w, picture->comps[0].h);
    const std::optional<Image::ColorSpaceEnum> fullColor = fullColorSpace(*picture);
    // Without a full colour space the picture becomes grey in RGB24: the loop below then stores
    // the first component in all three channels. From here on, a failure leaves the image with its
    // new size and perhaps some of the samples.
    if (planes::isEmpty(size) ||
        !image.setParameters(size, fullColor.value_or(Image::RGB24), Image::TOP_LEFT)) {
        return false;
    }
    for (unsigned int i = 0; i < 3; ++i) {
        const opj_image_comp_t& component = picture->comps[fullColor ? i : 0];
        // YUV has a plane for each component, RGB24 a byte of each pixel in the only plane.
        if (!(image.isYUV() ? storeComponent(image, i, 0, component, significantBits)
                            : storeComponent(image, 0, i, component, significantBits))) {
            return false;
        }
    }
    return true;
}

bool Image::readJPEG2000(Buffer& buffer, unsigned int length, unsigned int reduce,
                         unsigned int layers) {
    constexpr unsigned int kShortestFile = 4;
    if (length < kShortestFile || length > buffer.getLength()) return false;
    // Taken now, because `decodeFrom` may move the read offset.
    const unsigned int end = buffer.getReadOffset() + length;
    const bool decoded = decodeFrom(
        buffer,
        [&](bytes::ByteReader& input) {
            return decodeJpeg2000(*this, input.rest(), reduce, layers);
        },
        length);
    // The decoder gets the bytes through `rest()`, which does not advance the reader, so the file
    // is skipped here. The seek comes first in the condition to happen after a failed decoding
    // too.
    return buffer.seek(end) && decoded;
}

bool Image::readJPEG2000(const std::string& fileName, unsigned int reduce, unsigned int layers) {
    return decodeFrom(fileName, [&](bytes::ByteReader& input) {
        return decodeJpeg2000(*this, input.rest(), reduce, layers);
    });
}

}  // namespace quarnel
