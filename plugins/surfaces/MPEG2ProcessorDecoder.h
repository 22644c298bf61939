#pragma once

#include "plugins/support/Bytes.h"
#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"
#include "quarnel/display/MPEG2SurfaceDecoder.h"
#include "quarnel/display/Surface.h"
#include "quarnel/image/Image.h"

namespace quarnel::plugins {

/// Decodes MPEG-2 pictures by writing them out as a stream for the core's decoder. That keeps the
/// reference pictures itself, so of the surfaces it looks at the target only.
class MPEG2ProcessorDecoder : public display::MPEG2SurfaceDecoder {
public:
    explicit MPEG2ProcessorDecoder(std::vector<display::Surface*> surfaces);

    /// Takes 4:2:0 only.
    bool decode(const display::MPEG2CodedPicture& picture) override;

private:
    std::vector<display::Surface*> _surfaces;
    codecs::mpeg2::VideoDecoder _decoder;
    Image _decoded{Image::YUV420, Image::TOP_LEFT};
    Bytes _stream;
    bool _awaitsSecondField = false;
};

}  // namespace quarnel::plugins
