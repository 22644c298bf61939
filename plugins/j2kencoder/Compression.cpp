/*
 * Encodes an image through OpenJPEG into a growing byte vector. `compress` translates the
 * encoder's settings into OpenJPEG parameters, splits the packed pixels into one plane for each
 * component, and runs the codec on a stream whose callbacks write to a `Sink`. Any step that fails
 * gives an empty result, and bytes written up to then are dropped.
 */
#include "plugins/j2kencoder/Compression.h"

#include <openjpeg.h>

#include "libs/checks/Guarded.h"

#include <algorithm>
#include <array>
#include <bit>

namespace quarnel::thirdparty::mainconcept::jpeg2000 {
namespace {

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

/// Memory that OpenJPEG writes to. It seeks back to fill in the lengths of boxes.
struct Sink {
    plugins::Bytes bytes;
    // May lie beyond the end of `bytes` after a skip or seek; the next write fills the gap with
    // zeros.
    std::size_t position = 0;

    Owned<opj_stream_t> makeStream() {
        Owned<opj_stream_t> stream(opj_stream_create(1 << 16, OPJ_FALSE), opj_stream_destroy);
        if (!stream) return stream;
        // The stream keeps a bare pointer to this sink and does not own it, so the sink must stay
        // in place and outlive the stream.
        opj_stream_set_user_data(stream.get(), this, nullptr);
        opj_stream_set_write_function(stream.get(), write);
        opj_stream_set_skip_function(stream.get(), skip);
        opj_stream_set_seek_function(stream.get(), seek);
        return stream;
    }

    static OPJ_SIZE_T write(void* data, OPJ_SIZE_T length, void* user) {
        Sink& sink = *static_cast<Sink*>(user);
        const bool hasRoom = checks::guarded([&] {
            // Writing over earlier bytes must not cut off what follows. With 100 bytes and the
            // position at 20, writing 4 leaves 100 bytes and the position at 24.
            sink.bytes.resize(std::max(sink.bytes.size(), sink.position + length));
            return true;
        });
        // This value is how OpenJPEG learns of a write error; an exception must not pass through
        // its C code.
        if (!hasRoom) return static_cast<OPJ_SIZE_T>(-1);
        std::copy_n(static_cast<std::uint8_t*>(data), length, sink.bytes.begin() + sink.position);
        sink.position += length;
        return length;
    }

    static OPJ_OFF_T skip(OPJ_OFF_T length, void* user) {
        static_cast<Sink*>(user)->position += length;
        return length;
    }

    static OPJ_BOOL seek(OPJ_OFF_T position, void* user) {
        static_cast<Sink*>(user)->position = position;
        return OPJ_TRUE;
    }
};

opj_cparameters_t makeParameters(const Encoder& settings) {
    constexpr int kHasPrecincts = 0x01;
    opj_cparameters_t parameters;
    opj_set_default_encoder_parameters(&parameters);

    const Size size = settings.getSize();
    // There is one resolution more than there are DWT levels, but the smallest may not shrink
    // below one pixel. A 16 by 16 image allows 5, so asking for 5 levels yields 4.
    parameters.numresolution =
        std::min<int>(settings.getNumberOfDWTLevels() + 1,
                      std::bit_width(std::min(size.getWidth(), size.getHeight())));
    // Sizes are held as powers of two, so 6 means 64.
    parameters.cblockw_init = 1 << settings.getCodeBlockSize().getWidth();
    parameters.cblockh_init = 1 << settings.getCodeBlockSize().getHeight();
    // 15 by 15 is the standard's default, which applies when the flag is not set. Otherwise every
    // resolution needs an entry, here all the same.
    if (const Size precinct = settings.getPrecinctSize(); precinct != Size(15, 15)) {
        parameters.csty |= kHasPrecincts;
        parameters.res_spec = parameters.numresolution;
        std::fill_n(parameters.prcw_init, parameters.res_spec, 1 << precinct.getWidth());
        std::fill_n(parameters.prch_init, parameters.res_spec, 1 << precinct.getHeight());
    }

    // OpenJPEG wants falling compression ratios, with 0 for no limit.
    std::list<double> rates = settings.getLayerRates();
    // Rates are percentages of the raw size, so rising rates make falling ratios: 5, 25 and 100
    // become 20, 4 and 0.
    rates.sort();
    for (const double rate : rates) {
        parameters.tcp_rates[parameters.tcp_numlayers++] =
            rate < 100 ? std::min(100 / rate, 1e9) : 0;
    }
    // Lets the ratios above decide what goes into each layer.
    parameters.cp_disto_alloc = 1;
    // Mixes the first three components into luma and chroma before coding; alpha stays apart.
    parameters.tcp_mct = 1;
    parameters.irreversible = settings.getDWTType() != Encoder::DWT_REVERSIBLE_5_3;
    parameters.prog_order =
        settings.getProgressionOrder() == Encoder::PROGRESSION_LRCP ? OPJ_LRCP : OPJ_RLCP;
    return parameters;
}

/// Red, green, blue and any alpha, top row first.
Owned<opj_image_t> splitIntoComponents(const Image& image) {
    const unsigned int width = image.getWidth();
    const unsigned int height = image.getHeight();
    std::array<opj_image_cmptparm_t, 4> shapes;
    shapes.fill({.dx = 1, .dy = 1, .w = width, .h = height, .prec = 8});
    Owned<opj_image_t> split(
        opj_image_create(image.getNumberOfComponents(), shapes.data(), OPJ_CLRSPC_SRGB),
        opj_image_destroy);
    if (!split) return split;
    // The far corner of the image area; OpenJPEG leaves it at 0, which would be an empty image.
    split->x1 = width;
    split->y1 = height;
    if (image.hasAlpha()) split->comps[Image::ALPHA].alpha = 1;

    const unsigned int offsets[] = {image.getRedOffset(), image.getGreenOffset(),
                                    image.getBlueOffset(), Image::ALPHA};
    const std::size_t pixelBytes = image.getBytesPerPixel();
    for (std::size_t y = 0; y < height; ++y) {
        // OpenJPEG expects the top row first, so an image stored bottom up is read from its last
        // row.
        const std::size_t row = image.getOrigin() == Image::TOP_LEFT ? y : height - 1 - y;
        for (unsigned int component = 0; component < split->numcomps; ++component) {
            const auto* in = image.getBaseAddress() + row * image.getStride() + offsets[component];
            // A component's rows are packed without padding, so the step is the width and not the
            // stride of the image.
            OPJ_INT32* out = split->comps[component].data + y * width;
            for (std::size_t x = 0; x < width; ++x) out[x] = in[x * pixelBytes];
        }
    }
    return split;
}

}  // namespace

plugins::Bytes compress(const Image& image, const Encoder& settings) {
    const auto format =
        settings.getStreamType() == Encoder::STREAM_JP2 ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K;
    opj_cparameters_t parameters = makeParameters(settings);
    // Declared before the stream, so that it is destroyed after it.
    Sink sink;
    const Owned<opj_stream_t> stream = sink.makeStream();
    const Owned<opj_image_t> components = splitIntoComponents(image);
    const Owned<opj_codec_t> codec(opj_create_compress(format), opj_destroy_codec);
    if (!stream || !components || !codec ||
        !opj_setup_encoder(codec.get(), &parameters, components.get())) {
        return {};
    }
    // Threads must be set after the encoder is set up and before compression starts. The result is
    // not checked, as encoding also works on one thread.
    if (settings.getMultipleThreadsEnabled()) {
        opj_codec_set_threads(codec.get(), opj_get_num_cpus());
    }

    const bool written = opj_start_compress(codec.get(), components.get(), stream.get()) &&
                         opj_encode(codec.get(), stream.get()) &&
                         opj_end_compress(codec.get(), stream.get());
    return written ? std::move(sink.bytes) : plugins::Bytes();
}

}  // namespace quarnel::thirdparty::mainconcept::jpeg2000
