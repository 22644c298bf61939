/*
 * Decodes the slices of a picture into its current frame. `startPicture` fixes the block layout
 * and which syntax elements are present; `decodeSlice` then reads a header, finds the start and
 * resets the predictors before `decodeMacroblocks` loops over modes, samples and address
 * increments. The bit reader, the position and one coefficient block are shared by all steps. A
 * damaged address or the end of the picture simply ends the slice.
 */
#include "core/src/codecs/mpeg2/video/slices/SliceDecoder.h"

#include <bit>
#include <new>

namespace quarnel::codecs::mpeg2 {
namespace {

/// Pictures with more lines have slice_vertical_position_extension.
constexpr unsigned kMostPlainLines = 2800;
constexpr int kLumaBlocks = 4;
/// The blocks that coded_block_pattern_420 covers.
constexpr int kBasicBlocks = 6;

}  // namespace

SliceDecoder::SliceDecoder(IDCT& idct, const MotionCompensator& compensator)
    : _idct(idct), _block(idct.allocateBlock()), _motion(compensator) {
    if (!_block) throw std::bad_alloc();
    // Cleared only here; the decoding loops pass the block from reader to transform without
    // clearing it.
    std::fill_n(_block, 64, 0);
}

SliceDecoder::~SliceDecoder() {
    _idct.deallocateBlock(_block);
}

void SliceDecoder::startPicture(const Sequence& sequence, const Picture& picture,
                                const QuantizerMatrices& matrices, const PictureFrames& frames) {
    const bool isFrame = picture.getStructure() == Picture::STRUCTURE_FRAME;
    const bool framesOnly =
        !picture._hasCodingExtension || picture.getFramePredictionFrameDCTFlag();
    _mpeg1 = !sequence.isMPEG2();
    _verticalPositionExtension = sequence.getPictureHeight() > kMostPlainLines;
    _codingType = picture.getCodingType();
    _concealmentVectors = picture.getConcealmentMotionVectorsFlag();
    // Field pictures always code the motion type, so the fallback to `MotionType::Frame` in
    // `readModes` applies to frame pictures alone, where it means one vector for the macroblock.
    _codesMotionType = !isFrame || !framesOnly;
    _codesDCTType = isFrame && !framesOnly;
    _raster = isFrame ? frames.raster : frames.raster.ofFields();
    _planes = frames.raster.field(frames.current,
                                  picture.getStructure() == Picture::STRUCTURE_BOTTOM_FIELD);
    layOutBlocks();
    _position = _sliceStart = {};
    _isWhole = true;
    _blocks.startPicture(picture, matrices);
    _motion.startPicture(picture, frames);
}

// Figures 6-10 to 6-14: luma blocks come row by row; Cb and Cr alternate, column by column.
void SliceDecoder::layOutBlocks() {
    // Gives 6 blocks for 4:2:0, 8 for 4:2:2 and 12 for 4:4:4.
    _blockCount = kLumaBlocks + (8 >> _raster.chromaShiftX >> _raster.chromaShiftY);
    for (const bool fieldDCT : {false, true}) {
        for (int block = 0; block < _blockCount; ++block) {
            const bool luma = block < kLumaBlocks;
            // In 4:4:4, block 9 belongs to pair 2, so it is the Cr block at column 1, row 0.
            const int chromaPair = (block - kLumaBlocks) / 2;
            const int column = luma ? block % 2 : chromaPair / 2;
            const int row = luma ? block / 2 : chromaPair % 2;
            const int stride = luma ? _raster.lumaStride : _raster.chromaStride;
            // With field DCT the lower blocks start one line down instead of eight, and all blocks
            // step over every other line. Chroma of 4:2:0 has a single block in height and keeps
            // its plain lines.
            const bool interleaved = fieldDCT && (luma || !_raster.chromaShiftY);
            _places[fieldDCT][block] = {.component = luma ? 0 : 1 + block % 2,
                                        .offset = 8 * column + row * (interleaved ? 1 : 8) * stride,
                                        .stride = interleaved ? 2 * stride : stride};
        }
    }
}

void SliceDecoder::decodeSlice(std::uint8_t code, std::span<const std::uint8_t> data,
                               bool headerOnly) {
    // The data must be followed by `SliceBits::kPadding` zero bytes, since refills load eight
    // bytes at a time.
    _bits = SliceBits(data);
    if (!readSliceHeader(code) || headerOnly) return;

    const int columns = _raster.width / 16;
    // The first address may lie beyond the row: with 45 columns, column 50 becomes column 5 of the
    // next row.
    const Position start = {16 * (_firstColumn % columns),
                            16 * (_sliceRow + _firstColumn / columns)};
    // A slice must start where the last one stopped, or macroblocks are missing and the picture no
    // longer counts as whole.
    _isWhole &= start == _position || start == _sliceStart;  // or one that was cut short before
    _position = _sliceStart = start;
    if (_position.y > _raster.height - 16) return;
    _blocks.resetDCPredictors();
    _motion.resetPredictors();
    _mpeg1 ? decodeMacroblocks<Standard::Mpeg1>() : decodeMacroblocks<Standard::Mpeg2>();
}

inline int SliceDecoder::readAddressIncrement() {
    int escaped = 0;
    while (true) {
        // Refilled for every code, as escapes and stuffing may repeat without limit. Two escapes
        // and a 5 give 33 + 33 + 5 = 71. Zeros past the end decode as `kNoAddress`, which ends the
        // loop.
        _bits.refill();
        const unsigned code = kAddressIncrements.read(_bits);
        if (code == kNoAddress) return 0;
        if (code < kAddressEscape) return escaped + code;
        if (code == kAddressEscape) escaped += 33;
    }
}

bool SliceDecoder::readSliceHeader(std::uint8_t code) {
    // The extension counts in steps of 128 rows: code 5 with extension 1 is row 4 + 128 = 132.
    _sliceRow = code - 1 + (_verticalPositionExtension ? _bits.read(3) << 7 : 0);
    _blocks.readQuantizerScale(_bits);
    // Both elements have the same shape, a set bit followed by eight more, so one loop skips
    // either.
    while (_bits.read(1)) {  // intra_slice and extra_information_slice
        _bits.skip(8);
        _bits.refill();
    }
    const int increment = readAddressIncrement();
    _firstColumn = std::max(increment - 1, 0);
    return increment != 0;
}

inline SliceDecoder::Modes SliceDecoder::readModes() {
    Modes modes{.flags = kMacroblockTypes[_codingType - 1].read(_bits)};
    if (modes.flags & (kForward | kBackward)) {
        modes.motionType = _codesMotionType ? MotionType(_bits.read(2)) : MotionType::Frame;
    }
    if (_codesDCTType && (modes.flags & (kIntra | kPattern))) modes.fieldDCT = _bits.read(1);
    // Added after the test for a motion type, so no bits are read for it. Intra macroblocks get
    // the flag too: `decodeIntra` ignores it, but `skipMacroblocks` needs it to predict those that
    // follow.
    if (_codingType == Picture::CODING_P) modes.flags |= kForward;  // with the zero vector
    return modes;
}

inline bool SliceDecoder::advance(int macroblocks) {
    _position.x += 16 * macroblocks;
    if (_position.x < _raster.width) return true;
    // Slices may run on into the next row. `macroblocks` must not reach past the end of the row,
    // as any excess would be lost here.
    _position = {0, _position.y + 16};
    return _position.y <= _raster.height - 16;
}

template <Standard Syntax>
void SliceDecoder::decodeMacroblocks() {
    while (true) {
        const Modes modes = readModes();
        if (modes.flags & kQuant) _blocks.readQuantizerScale(_bits);
        modes.flags& kIntra ? decodeIntra<Syntax>(modes) : decodeNonIntra<Syntax>(modes);
        if (!advance(1)) return;

        const int increment = readAddressIncrement();
        if (increment == 0) return;
        if (increment > 1 && !skipMacroblocks(increment - 1, modes.flags)) return;
    }
}

template <Standard Syntax>
void SliceDecoder::decodeIntra(const Modes& modes) {
    // A concealment vector becomes the new forward predictor; without one, an intra macroblock
    // breaks the chain of vectors.
    if (_concealmentVectors) {
        _motion.readConcealmentVector(_bits);
    } else {
        _motion.resetPredictors();
    }
    const bool dcOnly = _codingType == Picture::CODING_D;
    const Planes origin = _raster.at(_planes, _position.x, _position.y);
    for (const BlockPlace& place : std::span(_places[modes.fieldDCT], _blockCount)) {
        if (dcOnly) {
            _blocks.readDC(_bits, place.component, _block);
        } else {
            _blocks.readIntra<Syntax>(_bits, place.component, _block);
        }
        _idct.transformCopy(_block, origin[place.component] + place.offset, place.stride);
    }
    if (dcOnly) _bits.skip(1);  // end_of_macroblock
}

template <Standard Syntax>
void SliceDecoder::decodeNonIntra(const Modes& modes) {
    // The prediction has to be in the frame before `transformAdd` adds the residual to it.
    _motion.predictCoded(_bits, modes.flags, modes.motionType, _position);
    _blocks.resetDCPredictors();
    if (!(modes.flags & kPattern)) return;

    _bits.refill();
    const int extraBlocks = _blockCount - kBasicBlocks;
    std::uint32_t pattern = kCodedBlockPatterns.read(_bits) << extraBlocks;
    // Moves block 0 to the top bit, so that counting leading zeros gives the block number. In
    // 4:2:0 the pattern 100001 is shifted by 26 and yields blocks 0 and 5.
    pattern = (pattern | _bits.read(extraBlocks)) << (32 - _blockCount);

    const Planes origin = _raster.at(_planes, _position.x, _position.y);
    while (pattern != 0) {
        const int block = std::countl_zero(pattern);
        pattern ^= 0x8000'0000 >> block;
        const BlockPlace& place = _places[modes.fieldDCT][block];
        const int last = _blocks.readNonIntra<Syntax>(_bits, place.component, _block);
        _idct.transformAdd(last, _block, origin[place.component] + place.offset, place.stride);
    }
}

// P pictures repeat the reference; B pictures repeat the motion of the macroblock before.
bool SliceDecoder::skipMacroblocks(int count, unsigned previousFlags) {
    _blocks.resetDCPredictors();
    if (_codingType == Picture::CODING_P) _motion.resetPredictors();
    while (count > 0) {
        // `predictSkipped` stays within one row, so longer runs are split: at width 720 and x 672,
        // a count of 5 becomes 3 and then 2.
        const int inRow = std::min(count, (_raster.width - _position.x) / 16);
        _motion.predictSkipped(previousFlags, _position, inRow);
        // Fails even when the run ends exactly at the end of the picture, because the coded
        // macroblock that should follow would have no place.
        if (!advance(inRow)) return false;
        count -= inRow;
    }
    return true;
}

}  // namespace quarnel::codecs::mpeg2
