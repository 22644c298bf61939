#pragma once

#include <memory>
#include <vector>

#include "quarnel/display/MPEG2SurfaceDecoder.h"
#include "quarnel/display/Surface.h"

namespace quarnel::display {

/// Something that keeps pictures in surfaces, and may decode into them. Lock it through its
/// `DeviceManager` to create anything; what it has created needs no lock.
class QUARNEL_API Device {
public:
    enum CodecEnum { MPEG2 = 0, H264 = 1 };

    virtual ~Device() = default;

    /// The formats that pictures of a codec can be decoded into, best first.
    virtual std::vector<SurfaceFormatEnum> getDecoderFormats(CodecEnum codec) const = 0;

    /// Null for a format or size that the device does not have, or when memory is short. A surface
    /// may outlive its device.
    virtual std::unique_ptr<Surface> createSurface(const Size& size, SurfaceFormatEnum format) = 0;

    /// The surfaces, of one size and of a decoder format, are borrowed. Null on failure.
    virtual std::unique_ptr<MPEG2SurfaceDecoder> createMPEG2Decoder(
        const std::vector<Surface*>& surfaces) = 0;
};

}  // namespace quarnel::display
