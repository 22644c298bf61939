// JPEG, through libjpeg.

#include "core/src/image/files/Jpeg.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <span>
#include <utility>

// These need <cstdio> first, and stay in this order.
// clang-format off
#include <jpeglib.h>
#include <jerror.h>
// clang-format on

#include "core/src/image/Planes.h"
#include "core/src/image/files/Endpoints.h"

namespace quarnel {
namespace {

using namespace imagefiles;

/// Huffman coding spends at least a bit on each 8 x 8 block. The rest allows for cut-off files.
constexpr PixelBudget kBudget{1 << 22, 1024};

/// The zeros in front of a restart marker that libjpeg has read ahead, 7 at most, and adds to what
/// it reports later. A zero after 0xFF belongs to the data.
int paddingBeforeRestart(j_common_ptr codec) {
    const JOCTET* end = reinterpret_cast<j_decompress_ptr>(codec)->src->next_input_byte - 2;
    int length = 0;
    while (length < 7 && end[-length - 1] == 0 && end[-length - 2] != 0xFF) ++length;
    return length;
}

/// Whether what libjpeg has just skipped in front of a marker is mere padding, which many cameras
/// write. Not after other damage: past the stream's end, libjpeg reads from a buffer of its own.
bool skippedPadding(j_common_ptr codec, int earlier) {
    constexpr int kAlignment = 4;
    const int length = codec->err->msg_parm.i[0] - earlier;
    const JOCTET* end = reinterpret_cast<j_decompress_ptr>(codec)->src->next_input_byte;
    return codec->err->num_warnings == 0 &&
           (length <= kAlignment ||
            std::all_of(end - length, end, [&](JOCTET value) { return value == end[-1]; }));
}

/// libjpeg cannot return from an error, so it jumps to `target`. No object with a destructor may
/// be made between the `setjmp` and a call into the library.
struct ErrorTrap : jpeg_error_mgr {
    ErrorTrap() {
        jpeg_std_error(this);
        error_exit = [](j_common_ptr codec) {
            std::longjmp(static_cast<ErrorTrap*>(codec->err)->target, 1);
        };
        output_message = [](j_common_ptr) {};
        emit_message = [](j_common_ptr codec, int level) {
            auto& trap = *static_cast<ErrorTrap*>(codec->err);
            const bool reported =
                std::exchange(trap.reported, trap.msg_code == JWRN_EXTRANEOUS_DATA);
            if (trap.msg_code == JTRC_RST && !reported) trap.padding += paddingBeforeRestart(codec);
            if (level >= 0) return;  // not a warning
            if (trap.msg_code == JWRN_EXTRANEOUS_DATA &&
                skippedPadding(codec, std::exchange(trap.padding, 0))) {
                return;
            }
            ++trap.num_warnings;
            trap.passedEnd |= trap.msg_code == JWRN_JPEG_EOF;
            trap.lackedData |= trap.msg_code == JWRN_HIT_MARKER;
        };
    }

    std::jmp_buf target;
    bool reported = false;    ///< The last message told of what was skipped.
    int padding = 0;          ///< In front of restart markers, not yet reported.
    bool passedEnd = false;   ///< Of the stream, perhaps only for a missing end marker.
    bool lackedData = false;  ///< Blocks were filled in.
};

class JpegReader {
public:
    JpegReader() { _codec.err = &_trap; }
    ~JpegReader() { jpeg_destroy_decompress(&_codec); }

    bool readHeader(ByteSpan stream) {
        if (setjmp(_trap.target) != 0) return false;
        jpeg_create_decompress(&_codec);
        jpeg_mem_src(&_codec, stream.data(), stream.size());
        jpeg_read_header(&_codec, TRUE);
        return true;
    }

    JpegHeader header() const {
        const Size size(_codec.image_width, _codec.image_height);
        switch (_codec.jpeg_color_space) {
            case JCS_GRAYSCALE: return {size, JpegHeader::Colors::Grey};
            case JCS_RGB: return {size, JpegHeader::Colors::Rgb};
            case JCS_YCbCr: return {size, JpegHeader::Colors::YCbCr};
            default: return {size, JpegHeader::Colors::Other};
        }
    }

    bool metDamage() const { return _trap.num_warnings != 0; }
    bool wasCutOff() const { return _trap.passedEnd && (_trap.lackedData || _mayLackScans); }

    bool read(Image& image, bytes::ByteReader& input) {
        if (!readHeader(input.rest())) return false;
        if (setjmp(_trap.target) != 0) return false;
        if (!kBudget.allows(_codec.image_width, _codec.image_height, input.remaining())) {
            return false;
        }
        jpeg_start_decompress(&_codec);
        const bool grey = _codec.out_color_space == JCS_GRAYSCALE;
        if ((!grey && _codec.output_components != 3 && _codec.output_components != 4) ||
            !image.setParameters(Size(_codec.output_width, _codec.output_height),
                                 grey ? Image::GREYSCALE : Image::RGB24, Image::TOP_LEFT)) {
            return false;
        }
        while (_codec.output_scanline < _codec.output_height) {
            readRow(planes::row(image, _codec.output_scanline));
        }
        _mayLackScans = mayLackScans();
        jpeg_finish_decompress(&_codec);
        return input.skip(input.remaining() - _codec.src->bytes_in_buffer);
    }

private:
    /// Whole scans that are missing leave no gap: they only blur or discolour the picture.
    bool mayLackScans() {
        if (!_codec.progressive_mode) return jpeg_has_multiple_scans(&_codec);
        const std::span bitsToCome(_codec.coef_bits[0],
                                   std::size_t{DCTSIZE2} * _codec.num_components);
        return std::ranges::any_of(bitsToCome, [](int bits) { return bits != 0; });
    }

    /// Four components are the light that cyan, magenta, yellow and black ink let through: print
    /// software stores CMYK inverted.
    void readRow(JSAMPROW row) {
        if (_codec.output_components != 4) {
            jpeg_read_scanlines(&_codec, &row, 1);
            return;
        }
        _wideRow.resize(std::size_t{4} * _codec.output_width);
        JSAMPROW wide = _wideRow.data();
        jpeg_read_scanlines(&_codec, &wide, 1);
        for (std::size_t x = 0; x < _codec.output_width; ++x) {
            const unsigned int black = wide[4 * x + 3];
            for (std::size_t i = 0; i < 3; ++i) {
                row[3 * x + i] = static_cast<JSAMPLE>((wide[4 * x + i] * black + 127) / 255);
            }
        }
    }

    ErrorTrap _trap;
    jpeg_decompress_struct _codec{};
    bool _mayLackScans = false;
    Bytes _wideRow;
};

/// Walks the markers up to the end of the image (ITU-T T.81, B.1.1).
std::optional<std::uint64_t> measure(ByteSpan start) {
    constexpr std::uint8_t kFirstSegment = 0xC0;
    constexpr std::uint8_t kStartOfImage = 0xD8;
    bytes::ByteReader reader(start);
    if (reader.u16() != (0xFF00 | kStartOfImage)) return 0;
    while (reader.ok()) {
        reader.skip(std::ranges::find(reader.rest(), 0xFF) - reader.rest().begin());
        std::uint8_t code = 0xFF;
        while (code == 0xFF) code = reader.u8();
        if (code == JPEG_EOI) return reader.position();
        const bool standsAlone =
            code < kFirstSegment || (code >= JPEG_RST0 && code <= kStartOfImage);
        if (!standsAlone) reader.skip(std::max<std::size_t>(reader.u16(), 2) - 2);
    }
    return std::nullopt;
}

/// Appends the compressor's output chunk by chunk.
class Destination : public jpeg_destination_mgr {
public:
    explicit Destination(Bytes& out) : jpeg_destination_mgr{}, _out(out) {
        init_destination = [](j_compress_ptr codec) { flush(codec, 0); };
        empty_output_buffer = [](j_compress_ptr codec) -> boolean {
            flush(codec, kChunkLength);
            return TRUE;
        };
        term_destination = [](j_compress_ptr codec) {
            flush(codec, kChunkLength - codec->dest->free_in_buffer);
        };
    }

private:
    static constexpr std::size_t kChunkLength = 4096;

    static void flush(j_compress_ptr codec, std::size_t length) {
        auto& self = *static_cast<Destination*>(codec->dest);
        if (!append(self._out, self._chunk, length)) ERREXIT(codec, JERR_FILE_WRITE);
        self.next_output_byte = self._chunk;
        self.free_in_buffer = kChunkLength;
    }

    Bytes& _out;
    JOCTET _chunk[kChunkLength];
};

class JpegWriter {
public:
    explicit JpegWriter(Bytes& out) : _destination(out) { _codec.err = &_trap; }
    ~JpegWriter() { jpeg_destroy_compress(&_codec); }

    bool write(const SourceRows& rows, int quality,
               const std::optional<JpegApplication>& application) {
        if (setjmp(_trap.target) != 0) return false;
        jpeg_create_compress(&_codec);
        _codec.dest = &_destination;
        _codec.image_width = rows.image().getWidth();
        _codec.image_height = rows.image().getHeight();
        _codec.input_components = static_cast<int>(rows.image().getBytesPerPixel());
        _codec.in_color_space = _codec.input_components == 1 ? JCS_GRAYSCALE : JCS_RGB;
        jpeg_set_defaults(&_codec);
        jpeg_set_quality(&_codec, quality, TRUE);
        if (application) _codec.write_JFIF_header = FALSE;
        jpeg_start_compress(&_codec, TRUE);
        if (application) {
            jpeg_write_marker(&_codec, JPEG_APP0 + application->number, application->data.data(),
                              static_cast<unsigned int>(application->data.size()));
        }
        while (_codec.next_scanline < _codec.image_height) {
            auto* row = const_cast<JSAMPROW>(rows.fromTop(_codec.next_scanline));
            jpeg_write_scanlines(&_codec, &row, 1);
        }
        jpeg_finish_compress(&_codec);
        return true;
    }

private:
    ErrorTrap _trap;
    Destination _destination;
    jpeg_compress_struct _codec{};
};

/// Refuses a picture that is cut off.
bool decode(Image& image, bytes::ByteReader& input) {
    JpegReader reader;
    return reader.read(image, input) && !reader.wasCutOff();
}

}  // namespace

std::optional<JpegHeader> imagefiles::readJpegHeader(ByteSpan stream) {
    JpegReader reader;
    return reader.readHeader(stream) ? std::optional(reader.header()) : std::nullopt;
}

bool imagefiles::decodeIntactJpeg(Image& image, ByteSpan stream) {
    JpegReader reader;
    bytes::ByteReader input(stream);
    return reader.read(image, input) && !reader.metDamage();
}

bool imagefiles::decodeCompleteJpeg(Image& image, ByteSpan stream) {
    bytes::ByteReader input(stream);
    return decode(image, input);
}

bool imagefiles::encodeJpeg(Bytes& out, const Image& image, int quality,
                            const std::optional<JpegApplication>& application) {
    const SourceRows rows(
        image, image.getColorSpace() == Image::GREYSCALE ? Image::GREYSCALE : Image::RGB24);
    return rows && JpegWriter(out).write(rows, quality, application);
}

bool Image::readJPEG(Buffer& buffer, unsigned int length) {
    return decodeFrom(
        buffer, measure, [&](bytes::ByteReader& input) { return decode(*this, input); }, length);
}

bool Image::readJPEG(const std::string& fileName) {
    return decodeFrom(fileName, [&](bytes::ByteReader& input) { return decode(*this, input); });
}

bool Image::writeJPEG(Buffer& buffer, JPEGQualityEnum quality) const {
    return encodeInto(buffer, [&](Bytes& out) { return encodeJpeg(out, *this, quality); });
}

bool Image::writeJPEG(const std::string& fileName, JPEGQualityEnum quality) const {
    return encodeInto(fileName, [&](Bytes& out) { return encodeJpeg(out, *this, quality); });
}

}  // namespace quarnel
