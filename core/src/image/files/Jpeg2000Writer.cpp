// Encoding JP2 files and raw codestreams, through OpenJPEG.

#include <algorithm>
#include <array>
#include <bit>
#include <iterator>

#include "core/src/image/files/Endpoints.h"
#include "core/src/image/files/OpenJpeg.h"
#include "libs/bytes/ByteWriter.h"
#include "quarnel/image/JPEG2000CompressionParameters.h"

namespace quarnel {
namespace {

using namespace imagefiles;
using Settings = JPEG2000CompressionParameters;

// The samples that each pixel has in the RGB24 rows, and also the number of planes that the
// encoder gets.
constexpr unsigned int kComponents = 3;
constexpr unsigned int kPrecision = 8;

// The coding style bits of ISO/IEC 15444-1, table A.13.
constexpr int kPrecinctsDefined = 0x01;
constexpr int kStartOfPacketMarkers = 0x02;
constexpr int kEndOfHeaderMarkers = 0x04;

// The limits that setCinema turns into encoder parameters, plus the frame size at which encode
// lets the file declare its capabilities. The resolutions count the lowest one too, so 6 of them
// mean 5 halvings.
struct CinemaProfile {
    unsigned int width, height;
    std::uint16_t capabilities;
    int maxResolutions;
    int maxComponentBytes;
    // In bits, unlike the limit above: 10416664 bits are 1302083 bytes.
    float bitsPerFrame;
};

/// By `ProfileEnum`, from the first cinema profile on.
constexpr CinemaProfile kCinemaProfiles[] = {
    {2048, 1080, OPJ_PROFILE_CINEMA_2K, 6, 1041666, 10416664},
    {2048, 1080, OPJ_PROFILE_CINEMA_2K, 6, 520833, 5208328},
    {4096, 2160, OPJ_PROFILE_CINEMA_4K, 7, 1041666, 10416664},
};

/// Memory that the encoder writes like a file: it goes back to fill in lengths.
struct Output {
    // Not owned, so the target has to outlive the stream that writes to it.
    Bytes& bytes;
    std::size_t position = 0;

    // Grows the memory only when a write passes its end. With 100 bytes there, 4 bytes written at
    // position 10 replace four and keep the rest. The whole body is a try block because no
    // exception may travel through OpenJPEG's C code.
    static OPJ_SIZE_T write(void* data, OPJ_SIZE_T length, void* user) try {
        auto& [bytes, position] = *static_cast<Output*>(user);
        bytes.resize(std::max(bytes.size(), position + length));
        std::copy_n(static_cast<const std::uint8_t*>(data), length, bytes.data() + position);
        position += length;
        return length;
    } catch (const std::exception&) {
        return openjpeg::kTransferFailed;
    }

    // Moves the position alone; the memory grows with the next write that needs it.
    static OPJ_OFF_T skip(OPJ_OFF_T count, void* user) {
        static_cast<Output*>(user)->position += static_cast<std::size_t>(count);
        return count;
    }

    static OPJ_BOOL seek(OPJ_OFF_T position, void* user) {
        static_cast<Output*>(user)->position = static_cast<std::size_t>(position);
        return OPJ_TRUE;
    }
};

// Rounds up, so 5 by 2 gives 3. The operands here start as 32-bit values, and 64 bits keep the sum
// from wrapping. The divisor must not be 0.
std::uint64_t divideUp(std::uint64_t dividend, std::uint64_t divisor) {
    return (dividend + divisor - 1) / divisor;
}

/// Where `count` samples end on the reference grid. They lie at the multiples of `step`.
std::uint64_t gridEnd(std::uint64_t offset, std::uint64_t count, std::uint64_t step) {
    // The result is exclusive. With an offset of 5, a step of 2 and 4 samples, the first multiple
    // is 3 * 2, the samples lie at 6, 8, 10 and 12, and the end is 13.
    return (divideUp(offset, step) + count - 1) * step + 1;
}

/// Whether a codestream can state these settings.
bool isCodable(const Settings& settings, const Size& size) {
    constexpr unsigned int kMaxSubsampling = 255;
    // The segment's 16-bit length counts its own 2 bytes and the 2 that tell the kind of comment:
    // 65535 - 4 = 65531.
    constexpr std::size_t kLongestComment = 65531;  // what a segment has room for
    const Point<unsigned int> image = settings.getImageOffset();
    const Point<unsigned int> tiles = settings.getTilesOffset();
    const Size tile = settings.getTileSize();
    // An empty tile size stands for no tiling. Otherwise the first tile must reach into the image:
    // with tiles from 20, a width of 64 and an image from 100, it would end at 84 and hold
    // nothing. The subtractions may wrap if the tiles start after the image, but the comparison of
    // the offsets below rejects that case.
    const bool firstTileHasPixels =
        tile == Size() || (image.getX() - tiles.getX() < tile.getWidth() &&
                           image.getY() - tiles.getY() < tile.getHeight());
    // The profile is bounded because encode uses it to index the table. The limits of INT_MAX are
    // what let setGeometry cast to int: an image offset lies below its grid end, and a tile offset
    // is no greater than the image offset.
    return settings.getProfile() <= std::size(kCinemaProfiles) &&
           settings.getComment().size() <= kLongestComment &&
           settings.getProgressionOrder() <= Settings::CPRL &&
           std::max(settings.getSubsamplingX(), settings.getSubsamplingY()) <= kMaxSubsampling &&
           tiles.getX() <= image.getX() && tiles.getY() <= image.getY() && firstTileHasPixels &&
           std::max(tile.getWidth(), tile.getHeight()) <= INT_MAX &&
           gridEnd(image.getX(), size.getWidth(), settings.getSubsamplingX()) <= INT_MAX &&
           gridEnd(image.getY(), size.getHeight(), settings.getSubsamplingY()) <= INT_MAX;
}

// Splits the interleaved rows into one plane per component. The result is null if OpenJPEG cannot
// create the picture, which compress checks for.
openjpeg::Picture makePicture(const SourceRows& rows, const Settings& settings) {
    const Image& image = rows.image();
    opj_image_cmptparm_t layout{};
    layout.dx = settings.getSubsamplingX();
    layout.dy = settings.getSubsamplingY();
    layout.w = image.getWidth();
    layout.h = image.getHeight();
    layout.prec = kPrecision;
    std::array layouts{layout, layout, layout};
    openjpeg::Picture picture(opj_image_create(kComponents, layouts.data(), OPJ_CLRSPC_SRGB));
    if (!picture) return nullptr;
    picture->x0 = settings.getImageOffset().getX();
    picture->y0 = settings.getImageOffset().getY();
    // The far corner is a position on the reference grid, not a count of samples, so it depends on
    // offset and subsampling. It fits because isCodable has already limited it.
    picture->x1 = static_cast<OPJ_UINT32>(gridEnd(picture->x0, layout.w, layout.dx));
    picture->y1 = static_cast<OPJ_UINT32>(gridEnd(picture->y0, layout.h, layout.dy));
    for (unsigned int y = 0; y < layout.h; ++y) {
        const unsigned char* pixels = rows.fromTop(y);
        for (unsigned int component = 0; component < kComponents; ++component) {
            // Widened before multiplying, since the index of a sample in a large picture can
            // exceed 32 bits.
            OPJ_INT32* samples = picture->comps[component].data + std::size_t{y} * layout.w;
            for (std::size_t x = 0; x < layout.w; ++x) {
                samples[x] = pixels[x * kComponents + component];
            }
        }
    }
    return picture;
}

/// One dimension of the reference grid.
struct Axis {
    // A tile length of 0 means that the image is not tiled.
    std::uint64_t imageOffset, samples, subsampling, tilesOffset, tileLength;

    /// Each further resolution halves the tiles. OpenJPEG refuses to take a whole tile below one
    /// sample. If a tile at the edge shrinks to nothing, it writes wrong pixels or corrupts memory.
    unsigned int limitResolutions(unsigned int wanted) const {
        const std::uint64_t end = gridEnd(imageOffset, samples, subsampling);
        const std::uint64_t step = tileLength > 0 ? tileLength : end;
        // A length of 64 has a bit width of 7, and 7 resolutions halve it 6 times, down to 1.
        auto count =
            std::min<unsigned int>(wanted, std::bit_width(tileLength > 0 ? tileLength : samples));
        // The count only goes down from tile to tile, so the result suits them all. Without tiles,
        // the step reaches the end at once and the loop runs at most once.
        for (std::uint64_t tile = tilesOffset; tile < end && count > 1; tile += step) {
            // A tile is empty when both its edges round up to the same sample. If its part of the
            // image is 63 to 64, without subsampling, one halving gives 32 for both, so only one
            // resolution is left. A tile that is empty at one reduction stays so at greater ones,
            // which is why the search can start at the greatest and stop at the first that has
            // samples.
            const auto isEmptyAt = [&](unsigned int reduction) {
                return divideUp(std::max(tile, imageOffset), subsampling << reduction) ==
                       divideUp(std::min(tile + step, end), subsampling << reduction);
            };
            while (count > 1 && isEmptyAt(count - 1)) --count;
        }
        return count;
    }
};

// Both directions share one number of resolutions, so the limit found across is the most that the
// limit down may return.
int usableResolutions(const Settings& settings, const Size& size) {
    const Axis across{settings.getImageOffset().getX(), size.getWidth(), settings.getSubsamplingX(),
                      settings.getTilesOffset().getX(), settings.getTileSize().getWidth()};
    const Axis down{settings.getImageOffset().getY(), size.getHeight(), settings.getSubsamplingY(),
                    settings.getTilesOffset().getY(), settings.getTileSize().getHeight()};
    return static_cast<int>(
        down.limitResolutions(across.limitResolutions(settings.getNumberOfResolutions())));
}

// Comes before the other setters, because the region of interest and the cinema profile start from
// the number of resolutions set here.
void setGeometry(opj_cparameters_t& parameters, const Settings& settings, const Size& size) {
    parameters.numresolution = usableResolutions(settings, size);
    parameters.image_offset_x0 = static_cast<int>(settings.getImageOffset().getX());
    parameters.image_offset_y0 = static_cast<int>(settings.getImageOffset().getY());
    parameters.subsampling_dx = static_cast<int>(settings.getSubsamplingX());
    parameters.subsampling_dy = static_cast<int>(settings.getSubsamplingY());
    parameters.tile_size_on = settings.getTileSize() != Size();
    parameters.cp_tx0 = static_cast<int>(settings.getTilesOffset().getX());
    parameters.cp_ty0 = static_cast<int>(settings.getTilesOffset().getY());
    parameters.cp_tdx = static_cast<int>(settings.getTileSize().getWidth());
    parameters.cp_tdy = static_cast<int>(settings.getTileSize().getHeight());
    parameters.cblockw_init = static_cast<int>(settings.getCodeBlockSize().getWidth());
    parameters.cblockh_init = static_cast<int>(settings.getCodeBlockSize().getHeight());
}

void setCoding(opj_cparameters_t& parameters, const Settings& settings) {
    // Codes the colours through the transform for three components, which needs them to have equal
    // dimensions, as makePicture gives them.
    parameters.tcp_mct = 1;
    parameters.irreversible = settings.getDWT97Enabled();
    parameters.prog_order = static_cast<OPJ_PROG_ORDER>(settings.getProgressionOrder());
    // Assigns all the style bits, so setCinema, which adds one, has to run later.
    parameters.csty = (settings.getSOPEnabled() ? kStartOfPacketMarkers : 0) |
                      (settings.getEPHEnabled() ? kEndOfHeaderMarkers : 0);
    // Each switch's enumerator is also the number of its bit in the mode.
    for (unsigned int bit = 0; bit <= Settings::SEGMENTATION_SYMBOLS; ++bit) {
        parameters.mode |= int{settings.getModeSwitchEnabled(Settings::ModeSwitchEnum{bit})} << bit;
    }
}

/// OpenJPEG cannot decode more than 30 bit planes, nor a shift together with the coder's bypass.
/// The region is a whole component, so a smaller shift, or none, gives the same picture.
void setRegionOfInterest(opj_cparameters_t& parameters, const Settings& settings) {
    constexpr int kMostBitPlanes = 30;
    // The sub-bands' gain and the guard bits; the 9/7 wavelet's steps halve with each level.
    const int growth = parameters.irreversible ? std::max(parameters.numresolution + 1, 3) : 3;
    // With the 5/3 wavelet this is 30 - 8 - 3 = 19. With the 9/7 wavelet and 6 resolutions it is
    // 30 - 8 - 7 = 15, so a shift of 18 becomes 15. Setting a cinema profile later may lower the
    // resolutions, which only leaves more room.
    const int room = kMostBitPlanes - int{kPrecision} - growth;
    if (settings.getROIEnabled() && room > 0 && !settings.getModeSwitchEnabled(Settings::BYPASS)) {
        parameters.roi_compno = static_cast<int>(settings.getROIComponent());
        parameters.roi_shift = std::min(static_cast<int>(settings.getROIShift()), room);
    }
}

/// Without ratios or PSNR values there is one layer of rate 0, which keeps everything.
void setLayers(opj_cparameters_t& parameters, const Settings& settings) {
    const bool byQuality = settings.getPSNRValuesEnabled();
    const std::vector<float> layers =
        byQuality ? settings.getPSNRValues() : settings.getCompressionRatios();
    std::ranges::copy(layers, byQuality ? parameters.tcp_distoratio : parameters.tcp_rates);
    parameters.tcp_numlayers = std::max(static_cast<int>(layers.size()), 1);
    // These flags tell OpenJPEG which of the two arrays to read, so they must agree with the one
    // filled above.
    parameters.cp_fixed_quality = byQuality;
    parameters.cp_disto_alloc = !byQuality;
}

/// A 4K stream starts with all that a 2K projector needs.
void putHighestResolutionLast(opj_cparameters_t& parameters) {
    const auto resolutions = static_cast<OPJ_UINT32>(parameters.numresolution);
    // Each change covers the resolutions from one bound up to, but not including, the next. Of 7
    // resolutions, the first takes 0 to 5 and the second only 6. With a single resolution the
    // first range would be empty, so the caller requires more.
    const OPJ_UINT32 bounds[] = {0, resolutions - 1, resolutions};
    parameters.numpocs = 2;
    for (unsigned int i = 0; i < parameters.numpocs; ++i) {
        opj_poc_t& change = parameters.POC[i];
        change.tile = 1;
        change.resno0 = bounds[i];
        change.resno1 = bounds[i + 1];
        change.layno1 = 1;
        change.compno1 = kComponents;
        change.prg1 = OPJ_CPRL;
    }
}

/// Spelled out here because OpenJPEG's own cinema mode is for 12-bit samples and drops the mode
/// switches.
void setCinema(opj_cparameters_t& parameters, const CinemaProfile& profile, const Size& size) {
    constexpr int kPrecinctSide = 256;  // OpenJPEG halves it for the lowest resolution
    parameters.numresolution = std::clamp(parameters.numresolution, 1, profile.maxResolutions);
    parameters.tp_on = 1;
    // Starts a new tile-part for each component.
    parameters.tp_flag = 'C';
    parameters.csty |= kPrecinctsDefined;
    // One size fewer than there are resolutions, so that the lowest gets the halved 128, but at
    // least one. For 6 resolutions, 5 sizes are given.
    parameters.res_spec = std::max(parameters.numresolution - 1, 1);
    std::fill_n(parameters.prcw_init, parameters.res_spec, kPrecinctSide);
    std::fill_n(parameters.prch_init, parameters.res_spec, kPrecinctSide);
    parameters.max_comp_size = profile.maxComponentBytes;
    const float pixels = static_cast<float>(size.getWidth()) * static_cast<float>(size.getHeight());
    // The ratio of raw to permitted bits, by the image's own size. A frame of 2048 by 1080 has
    // 53084160 bits, which over 10416664 is about 5.1. It replaces the first ratio from setLayers,
    // which therefore has to run earlier.
    parameters.tcp_rates[0] = kComponents * kPrecision * pixels / profile.bitsPerFrame;
    if (profile.capabilities == OPJ_PROFILE_CINEMA_4K && parameters.numresolution > 1) {
        putHighestResolutionLast(parameters);
    }
}

/// Sets Rsiz, which follows the SOC and SIZ markers and the segment's length.
bool declareCapabilities(Bytes& file, std::uint16_t capabilities) {
    constexpr std::uint8_t kMarkers[] = {0xFF, 0x4F, 0xFF, 0x51};
    // A JP2 file has boxes ahead of the codestream, hence the search. In a raw codestream the
    // start is 0 and Rsiz lies at byte 6.
    const auto start =
        static_cast<std::size_t>(std::ranges::search(file, kMarkers).begin() - file.begin());
    return bytes::ByteWriter(file).patch(start + std::size(kMarkers) + 2, capabilities);
}

bool compress(Bytes& out, opj_image_t* picture, opj_cparameters_t& parameters,
              OPJ_CODEC_FORMAT format) {
    // Declared before the stream, so that it is destroyed after it. The stream gets no function to
    // free it, because it lives on the stack.
    Output output{out};
    const openjpeg::Codec codec(opj_create_compress(format));
    const openjpeg::Stream stream(opj_stream_create(openjpeg::kStreamBufferLength, OPJ_FALSE));
    if (!picture || !codec || !stream) return false;
    opj_stream_set_user_data(stream.get(), &output, nullptr);
    opj_stream_set_write_function(stream.get(), Output::write);
    opj_stream_set_skip_function(stream.get(), Output::skip);
    opj_stream_set_seek_function(stream.get(), Output::seek);
    // The calls depend on each other in this order, and the first failure stops the rest. What was
    // written until then stays in the output.
    return opj_setup_encoder(codec.get(), &parameters, picture) &&
           opj_start_compress(codec.get(), picture, stream.get()) &&
           opj_encode(codec.get(), stream.get()) && opj_end_compress(codec.get(), stream.get());
}

bool encode(Bytes& out, const Image& image, const Settings& settings) {
    const Size size = image.getSize();
    const SourceRows rows(image, Image::RGB24);
    if (!rows || !isCodable(settings, size)) return false;
    opj_cparameters_t parameters;
    // Fills the whole structure, which is uninitialised until then, so it must precede every
    // setter.
    opj_set_default_encoder_parameters(&parameters);
    setGeometry(parameters, settings, size);
    setCoding(parameters, settings);
    setRegionOfInterest(parameters, settings);
    setLayers(parameters, settings);
    // The parameters keep a bare pointer into this string, so it has to live until compress
    // returns. Given null, OpenJPEG writes a comment of its own.
    std::string comment = settings.getComment();
    parameters.cp_comment = comment.empty() ? nullptr : comment.data();
    const CinemaProfile* cinema = nullptr;
    if (settings.getProfile() != Settings::PROFILE_NONE) {
        cinema = &kCinemaProfiles[settings.getProfile() - Settings::PROFILE_CINEMA_2K_24];
        setCinema(parameters, *cinema, size);
    }

    const OPJ_CODEC_FORMAT format =
        settings.getFormat() == Settings::FORMAT_JP2 ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K;
    // The temporary picture lives until the end of this condition, and so for the whole of
    // compress.
    if (!compress(out, makePicture(rows, settings).get(), parameters, format)) return false;
    // Other sizes are coded within the same limits but do not declare the profile. The patch has
    // to follow compress, as it changes bytes already written.
    const bool isCinemaFrame = cinema && size == Size(cinema->width, cinema->height);
    return !isCinemaFrame || declareCapabilities(out, cinema->capabilities);
}

}  // namespace

bool Image::writeJPEG2000(Buffer& buffer, const JPEG2000CompressionParameters& parameters) const {
    return encodeInto(buffer, [&](Bytes& out) { return encode(out, *this, parameters); });
}

bool Image::writeJPEG2000(const std::string& fileName,
                          const JPEG2000CompressionParameters& parameters) const {
    return encodeInto(fileName, [&](Bytes& out) { return encode(out, *this, parameters); });
}

}  // namespace quarnel
