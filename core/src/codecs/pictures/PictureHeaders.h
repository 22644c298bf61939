#pragma once

#include <optional>
#include <vector>

#include "core/src/codecs/h264/SliceReader.h"
#include "core/src/codecs/stream/BufferBytes.h"
#include "core/src/codecs/stream/CodecGuard.h"

namespace quarnel::codecs {

/// What the header of an MPEG-2 or H.264 picture tells of it.
struct PictureHeader {
    bool isReference = true;
    std::optional<int> place = {};  ///< temporal_reference in MPEG-2, frame_num in H.264.
    bool beginsGroup = false;       ///< In which those numbers start again.
    bool beganEarlier = false;      ///< In the packet before, which holds only part of the header.
    bool isSecondField = false;     ///< It is shown with the picture before.
    bool followsLoneField = false;  ///< Which lacks its second.
};

/// Reads the headers of pictures from packets that may be cut anywhere.
class PictureHeaders {
public:
    explicit PictureHeaders(VideoCodec codec) : _codec(codec) {}

    /// Those that the next packet completes, in order.
    std::vector<PictureHeader> read(const Buffer& payload);
    /// What comes next does not follow what was read.
    void skip() { _rest.clear(); }

    /// In H.264.
    std::uint32_t largestFrameNum() const { return _slices.largestFrameNum(); }

private:
    enum class Reading { DONE, PICTURE, UNFINISHED };
    struct Field {
        std::uint32_t frame;  ///< Its number.
        bool isReference;
        bool isBottom;

        bool operator==(const Field&) const = default;
    };

    Reading read(ByteSpan unit, PictureHeader& header);
    Reading readMPEG2(ByteSpan unit, PictureHeader& header);
    Reading readH264(ByteSpan unit, PictureHeader& header);
    void pairFields(const std::optional<Field>& field, PictureHeader& header);

    VideoCodec _codec;
    h264::SliceReader _slices;
    bool _beginsGroup = false;
    std::optional<Field> _firstField;  ///< Of an H.264 frame whose second is due.
    Bytes _rest;  ///< With which the last packet ended, if the next may complete it.
};

}  // namespace quarnel::codecs
