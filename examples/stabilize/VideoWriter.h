#pragma once

#include <quarnel/image/Image.h>
#include <quarnel/thirdparty/mainconcept/mpeg2/VideoEncoder.h>

#include <cstdint>
#include <deque>
#include <ostream>

#include "FrameReader.h"
#include "Multiplexer.h"

/// Encodes frames as a transport stream of MPEG-2 video. Throws when the encoder fails.
class VideoWriter {
public:
    /// For video like that of `source`, which stands at its first frame.
    VideoWriter(std::ostream& out, const FrameReader& source);

    /// A frame of another size is scaled. Frames stay as far apart as their times say.
    void add(const quarnel::Image& frame, std::int64_t time);
    void finish();

private:
    void writeCodedPictures();

    Multiplexer _multiplexer;
    quarnel::thirdparty::mainconcept::mpeg2::VideoEncoder _encoder;
    quarnel::Image _scaled;
    std::int64_t _shift;  ///< From the source's times to these.
    /// With B pictures, each picture is decoded when the frame before its turn is shown.
    std::deque<std::uint64_t> _decodingTimes;
};
