#pragma once

#include <span>

#include "quarnel/Export.h"
#include "quarnel/codecs/mpeg2/video/Picture.h"
#include "quarnel/codecs/mpeg2/video/Sequence.h"

namespace quarnel::display {

/// One coded frame or field of MPEG-2 video. All is borrowed.
struct MPEG2CodedPicture {
    struct Slice {
        /// Of the first macroblock, in macroblocks of the frame or field.
        unsigned int column;
        unsigned int row;
        unsigned int macroblocks;  ///< Up to the next slice.
        unsigned int offset;       ///< Of the start code in `bytes`.
        unsigned int length;       ///< In bytes, with the start code.
        unsigned int headerBits;   ///< Before the first macroblock, with the start code.
        unsigned int quantizerScaleCode;
    };

    const codecs::mpeg2::Sequence& sequence;
    const codecs::mpeg2::Picture& header;
    bool isSecondField;

    // Which of the decoder's surfaces to use. A reference that the picture lacks is 0.
    unsigned int target = 0;
    unsigned int forward = 0;
    unsigned int backward = 0;

    /// The intra, non-intra, chroma intra and chroma non-intra weights, in raster order.
    const unsigned char (*matrices)[64];
    std::span<const Slice> slices;
    std::span<const unsigned char> bytes;
};

/// Decodes MPEG-2 pictures into the surfaces that it was made for.
class QUARNEL_API MPEG2SurfaceDecoder {
public:
    virtual ~MPEG2SurfaceDecoder() = default;

    /// Takes the pictures in the order of the stream. False leaves the target as it was.
    virtual bool decode(const MPEG2CodedPicture& picture) = 0;
};

}  // namespace quarnel::display
