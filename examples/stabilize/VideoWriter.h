#pragma once

#include <quarnel/codecs/VideoDecoder.h>
#include <quarnel/image/Image.h>
#include <quarnel/thirdparty/mainconcept/mpeg2/VideoEncoder.h>

#include <cstdint>
#include <deque>
#include <optional>
#include <ostream>

#include "FrameSteps.h"
#include "Multiplexer.h"

/// Encodes frames as a transport stream of MPEG-2 video. Throws when the encoder fails.
class VideoWriter {
public:
    /// The frame rate and the aspect ratio are those that `source` has found.
    VideoWriter(std::ostream& out, const quarnel::Size& size,
                const quarnel::codecs::VideoDecoder& source);

    /// A frame of another size is scaled. Frames stay as far apart as their times say, in 90 kHz
    /// ticks, but breaks in the recording are closed.
    void add(const quarnel::Image& frame, std::optional<std::int64_t> time);
    void finish();
    /// How many breaks were closed.
    int breaks() const { return _steps.breaks(); }

private:
    void writeCodedPictures();

    Multiplexer _multiplexer;
    quarnel::thirdparty::mainconcept::mpeg2::VideoEncoder _encoder;
    quarnel::Image _scaled;
    std::int64_t _period;
    FrameSteps _steps{Timeline::kReach};
    std::uint64_t _lastPTS;
    /// With B pictures, each picture is decoded when the frame before its turn is shown.
    std::deque<std::uint64_t> _decodingTimes;
};
