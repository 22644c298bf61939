#pragma once

#include "quarnel/display/Device.h"

namespace quarnel::plugins {

/// A device without a graphics card: its surfaces lie in main memory, and the processor decodes.
/// It has every surface format.
class ProcessorDevice : public display::Device {
public:
    std::vector<display::SurfaceFormatEnum> getDecoderFormats(CodecEnum codec) const override;
    std::unique_ptr<display::Surface> createSurface(const Size& size,
                                                    display::SurfaceFormatEnum format) override;
    std::unique_ptr<display::MPEG2SurfaceDecoder> createMPEG2Decoder(
        const std::vector<display::Surface*>& surfaces) override;
};

}  // namespace quarnel::plugins
