#pragma once

#include <array>
#include <memory>

#include "core/src/codecs/mpeg2/video/kernels/YUVToRGBConverter.h"
#include "core/src/codecs/mpeg2/video/stream/FrameStore.h"

namespace quarnel::codecs::mpeg2 {

/// Makes images refer to decoded frames: to their own planes where these are what a YUV image
/// holds, else to a converted copy. Converting here, and not while decoding, spares the frames that
/// are skipped.
class FramePresenter {
public:
    /// Takes the colour space to deliver from the first image after a `reset`. False when memory
    /// is short.
    bool capture(const Image& image);
    void reset() { _captured = false; }

    /// False when memory is short.
    bool present(const Frame& frame, const Sequence& sequence, Image& image);

private:
    /// The frame's samples as images hold them; null when memory is short.
    Planes studioPlanes(const Frame& frame, const Raster& raster);
    bool presentConverted(const Frame& frame, const Planes& planes, const Sequence& sequence,
                          Image& image);

    bool _captured = false;
    Image::ColorSpaceEnum _colorSpace = Image::YUV420;
    std::unique_ptr<YUVToRGBConverter> _converter;
    std::array<ZeroedMemory, FrameStore::kFrameCount> _studio;
    std::array<ZeroedMemory, FrameStore::kFrameCount> _converted;
};

}  // namespace quarnel::codecs::mpeg2
