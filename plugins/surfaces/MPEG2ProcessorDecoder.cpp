/*
 * Turns pictures whose headers are already parsed back into an MPEG-2 byte stream, has a decoder
 * read it and copies the result into the target surface. Each call writes the headers, the given
 * bytes and then the start code of what comes next, so the following call usually begins behind
 * its own start code. `_awaitsSecondField` remembers between calls which code that was. Calls
 * therefore have to come in the order of the coded stream, with the two fields of a frame one
 * after the other.
 */
#include "plugins/surfaces/MPEG2ProcessorDecoder.h"

#include <algorithm>
#include <utility>

#include "libs/bytes/BitWriter.h"
#include "libs/checks/Guarded.h"
#include "plugins/surfaces/SurfaceImage.h"

namespace quarnel::plugins {
namespace {

using codecs::mpeg2::Picture;
using codecs::mpeg2::Sequence;
using display::MPEG2CodedPicture;

// ISO/IEC 13818-2, Table 6-1.
enum StartCode : std::uint8_t { kPictureCode = 0x00, kSequenceCode = 0xB3, kExtensionCode = 0xB5 };

// Maps the order in which weights are sent to their place in a matrix stored row by row: entry 2
// is 8, the start of the second row.
constexpr std::uint8_t kZigzagScan[64] = {
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48,
    41, 34, 27, 20, 13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23,
    30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

void writeStartCode(Bytes& stream, std::uint8_t code) {
    append(stream, kStartCode);
    stream.push_back(code);
}

/// A sequence header without its start code, and its extensions (6.2.2.1, 6.2.2.3 and 6.2.2.4).
/// What says nothing about the samples has any allowed value. `low_delay` has each picture given
/// out at once.
void writeSequence(Bytes& stream, const Sequence& sequence) {
    constexpr int kSquareSamples = 1, k25Hz = 3;
    const unsigned int width = sequence.getPictureWidth();
    const unsigned int height = sequence.getPictureHeight();
    // The fields add up to 64 bits, so the header ends on a byte boundary without padding.
    bytes::BitWriter(stream)
        .write(12, width)
        .write(12, height)
        .write(4, kSquareSamples)
        .write(4, k25Hz)
        .write(18, 1)  // bit_rate_value
        .flag(true)    // marker_bit
        .write(10, 1)  // vbv_buffer_size_value
        .write(3, 0);  // constrained_parameters_flag, and no matrices

    constexpr int kSequenceExtension = 1;
    writeStartCode(stream, kExtensionCode);
    // These are 48 bits, again whole bytes. The upper two bits of each side go here, as the header
    // has room for twelve: a width of 1920 gives 0, one of 4096 gives 1.
    bytes::BitWriter(stream)
        .write(4, kSequenceExtension)
        .write(8, sequence.getProfileLevelID())
        .flag(sequence.getProgressiveSequenceFlag())
        .write(2, sequence.getChromaFormat())
        .write(2, width >> 12)
        .write(2, height >> 12)
        .write(12, 0)  // bit_rate_extension
        .flag(true)    // marker_bit
        .write(8, 0)   // vbv_buffer_size_extension
        .flag(true)    // low_delay
        .write(7, 0);  // frame_rate_extension

    if (!sequence.getColorDescriptionFlag()) return;
    constexpr int kSequenceDisplayExtension = 2, kUnspecifiedFormat = 5;
    writeStartCode(stream, kExtensionCode);
    bytes::BitWriter(stream)
        .write(4, kSequenceDisplayExtension)
        .write(3, kUnspecifiedFormat)
        .flag(true)  // colour_description
        .write(8, sequence.getColorPrimaries())
        .write(8, sequence.getTransferCharacteristics())
        .write(8, sequence.getMatrixCoefficients())
        .write(14, width)
        .flag(true)  // marker_bit
        .write(14, height)
        .alignToByte();
}

/// A picture header without its start code, and its extensions (6.2.3, 6.2.3.1 and 6.2.3.2).
void writePicture(Bytes& stream, const Picture& picture, const unsigned char (*matrices)[64]) {
    bytes::BitWriter header(stream);
    header.write(10, picture.getTemporalReference())
        .write(3, picture.getCodingType())
        .write(16, picture.getVBVDelay());
    // The vector codes of MPEG-1, which have to be 7 here.
    if (picture.getCodingType() != Picture::CODING_I) header.write(4, 7);
    if (picture.getCodingType() == Picture::CODING_B) header.write(4, 7);
    header.flag(false).alignToByte();  // extra_bit_picture

    constexpr int kPictureCodingExtension = 8;
    writeStartCode(stream, kExtensionCode);
    bytes::BitWriter(stream)
        .write(4, kPictureCodingExtension)
        .write(4, picture.getFCode(0, 0))
        .write(4, picture.getFCode(0, 1))
        .write(4, picture.getFCode(1, 0))
        .write(4, picture.getFCode(1, 1))
        .write(2, picture.getIntraDCPrecision())
        .write(2, picture.getStructure())
        .flag(picture.getTopFieldFirstFlag())
        .flag(picture.getFramePredictionFrameDCTFlag())
        .flag(picture.getConcealmentMotionVectorsFlag())
        .flag(picture.getQScaleTypeFlag())
        .flag(picture.getIntraVLCFormatFlag())
        .flag(picture.getAlternateScanFlag())
        .flag(picture.getRepeatFirstFieldFlag())
        .flag(picture.getChroma420TypeFlag())
        .flag(picture.getProgressiveFrameFlag())
        .flag(false)  // composite_display_flag
        .alignToByte();

    constexpr int kQuantizerMatrixExtension = 3;
    writeStartCode(stream, kExtensionCode);
    bytes::BitWriter weights(stream);
    weights.write(4, kQuantizerMatrixExtension);
    // All four matrices go out with each picture, so none depends on what an earlier one loaded.
    // `matrices` has to follow the order of the extension.
    for (int kind = 0; kind < 4; ++kind) {
        weights.flag(true);
        for (const std::uint8_t index : kZigzagScan) weights.write(8, matrices[kind][index]);
    }
    weights.alignToByte();
}

}  // namespace

// The surfaces are borrowed and must outlive the decoder. A picture's `target` is an index into
// this list.
MPEG2ProcessorDecoder::MPEG2ProcessorDecoder(std::vector<display::Surface*> surfaces)
    : _surfaces(std::move(surfaces)) {}

// The stream always stops behind the start code that ends the last picture: only then does the
// decoder give it out. That of a sequence follows a frame, and that of a picture a first field.
bool MPEG2ProcessorDecoder::decode(const MPEG2CodedPicture& picture) {
    // Refused before any state changes, so the stream can go on as if this call had not been made.
    if (picture.target >= _surfaces.size() || !picture.sequence.isMPEG2() ||
        picture.sequence.getChromaFormat() != Sequence::CHROMA_420) {
        return false;
    }
    const bool isFrame = picture.header.getStructure() == Picture::STRUCTURE_FRAME;
    const bool startsFrame = isFrame || !picture.isSecondField;
    if (!startsFrame && !_awaitsSecondField) return false;

    return checks::guarded([&] {
        _stream.clear();
        // A new frame has come instead of the second field. The stream then stands behind a
        // picture start code, so the sequence needs a start code of its own, as it does at the
        // very beginning.
        const bool isInterrupted = startsFrame && _awaitsSecondField;
        if (!_decoder.isInitialized() || isInterrupted) writeStartCode(_stream, kSequenceCode);
        // A second field skips this: the previous call has already written its picture start code.
        if (startsFrame) {
            writeSequence(_stream, picture.sequence);
            writeStartCode(_stream, kPictureCode);
        }
        writePicture(_stream, picture.header, picture.matrices);
        append(_stream, picture.bytes);
        // Set after `isInterrupted` has used the old value and before the closing start code,
        // which depends on the new one.
        _awaitsSecondField = !isFrame && startsFrame;
        writeStartCode(_stream, _awaitsSecondField ? kPictureCode : kSequenceCode);

        if (!_decoder.initialize() || !_decoder.read(_stream.data(), _stream.size())) return false;
        const bool isComplete = _decoder.decode(_decoded);
        // One field does not complete a frame, so the decoder's answer is ignored and the target
        // stays untouched.
        if (_awaitsSecondField) return true;

        display::Surface& target = *_surfaces[picture.target];
        // Held until the copy is over, since `samples` is set up from it.
        const display::SurfaceLock lock(target);
        Image samples;
        if (!isComplete || !wrapYV12(lock, target.getSize(), samples)) return false;
        // The two sizes can differ, and only the area they share is copied: a surface of 720 by
        // 480 and a decoded picture of 720 by 576 give 720 by 480.
        const Size visible(std::min(samples.getWidth(), _decoded.getWidth()),
                           std::min(samples.getHeight(), _decoded.getHeight()));
        return _decoded.copy(samples, Rectangle(0, 0, visible), Point<int>(0, 0));
    });
}

}  // namespace quarnel::plugins
