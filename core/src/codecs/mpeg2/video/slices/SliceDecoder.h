#pragma once

#include <memory>
#include <span>

#include "core/src/codecs/mpeg2/video/kernels/IDCT.h"
#include "core/src/codecs/mpeg2/video/slices/BlockReader.h"
#include "core/src/codecs/mpeg2/video/slices/MotionPredictor.h"

namespace quarnel::codecs::mpeg2 {

/// Turns slices into samples (ISO/IEC 13818-2, 6.2.4 to 6.2.6). A slice is decoded as far as it
/// makes sense; the rest of the frame keeps what it held.
class SliceDecoder {
public:
    /// Borrows both. Throws `std::bad_alloc`.
    SliceDecoder(IDCT& idct, const MotionCompensator& compensator);
    SliceDecoder(const SliceDecoder&) = delete;
    SliceDecoder& operator=(const SliceDecoder&) = delete;
    ~SliceDecoder();

    /// Precedes the slices of each frame or field. The matrices and the frames are borrowed.
    void startPicture(const Sequence& sequence, const Picture& picture,
                      const QuantizerMatrices& matrices, const PictureFrames& frames);
    /// `data` follows the start code that ends in `code`, and is padded as `SliceBits` asks.
    void decodeSlice(std::uint8_t code, std::span<const std::uint8_t> data, bool headerOnly);

    /// Whether the last slice has gone to the end of the frame or field.
    bool isAtEndOfPicture() const { return _position.y > _raster.height - 16; }
    /// Whether the slices have followed one another without a gap, up to there.
    bool isPictureWhole() const { return _isWhole && isAtEndOfPicture(); }
    /// Where the last slice began, in macroblocks, as coded.
    int getFirstMacroblockColumn() const { return _firstColumn; }
    int getSliceRow() const { return _sliceRow; }

private:
    static constexpr int kMostBlocks = 12;

    struct Modes {
        unsigned flags = 0;
        MotionType motionType = MotionType::Zero;
        bool fieldDCT = false;
    };

    /// Where a block lies in its macroblock.
    struct BlockPlace {
        int component;
        int offset;
        int stride;
    };

    void layOutBlocks();
    bool readSliceHeader(std::uint8_t code);
    /// 0 where the slice ends.
    int readAddressIncrement();
    Modes readModes();

    template <Standard Syntax>
    void decodeMacroblocks();
    template <Standard Syntax>
    void decodeIntra(const Modes& modes);
    template <Standard Syntax>
    void decodeNonIntra(const Modes& modes);

    /// These move on, and return false at the end of the picture.
    bool advance(int macroblocks);
    bool skipMacroblocks(int count, unsigned previousFlags);

    IDCT& _idct;
    std::int16_t* _block;
    BlockReader _blocks;
    MotionPredictor _motion;

    bool _mpeg1 = false;
    bool _verticalPositionExtension = false;
    Picture::CodingTypeEnum _codingType = Picture::CODING_I;
    bool _concealmentVectors = false;
    bool _codesMotionType = false;
    bool _codesDCTType = false;
    Raster _raster;
    Planes _planes{};
    int _blockCount = 0;
    BlockPlace _places[2][kMostBlocks] = {};  ///< By dct_type.

    SliceBits _bits;
    Position _position;
    Position _sliceStart;
    bool _isWhole = true;
    int _firstColumn = 0;
    int _sliceRow = 0;
};

}  // namespace quarnel::codecs::mpeg2
