#pragma once

#include "quarnel/display/DeviceManager.h"
#include "quarnel/display/WindowHandle.h"
#include "quarnel/thirdparty/mainconcept/h264/VideoDecoder.h"

namespace quarnel::thirdparty::mainconcept::h264 {

/// Decodes H.264 into the surfaces of a device, for a display on the same device to draw.
///
/// When the device is lost or replaced, the next `decode` resets the decoder and fails; feed it
/// again from a sequence parameter set.
class QUARNEL_API DXVAVideoDecoder : public VideoDecoder {
public:
    DXVAVideoDecoder();
    ~DXVAVideoDecoder() override;

    /// Whether a device takes H.264 pictures.
    static bool checkCapabilities(const display::Device* device);

    // Each of these resets the decoder. Without a window or a device it fails, and the decoder can
    // not be used.

    /// With a device of the decoder's own, near the window.
    bool initialize(const display::WindowHandle& window);
    /// With the application's device. `manager` is borrowed.
    bool initialize(display::DeviceManager* manager);

    /// The surface stays as it is until it is given back with `release`. At most 16 may be out at
    /// once: then this fails until one is back. `reset` gives all back, but whoever still holds one
    /// may use it. With a skipped picture that is reported, `surface` is left alone.
    bool decode(std::shared_ptr<display::Surface>& surface);
    DecodedTypeEnum decode(std::shared_ptr<display::Surface>& surface,
                           codecs::h264::SEIMessage& message);
    /// Copies the surface: `YUV420`, whatever the image was before.
    bool decode(Image& image) override;
    DecodedTypeEnum decode(Image& image, codecs::h264::SEIMessage& message);
    using VideoDecoder::decode;

    /// Ignores a surface that is not out.
    void release(const std::shared_ptr<display::Surface>& surface);

    /// Refuses false: in reverse, surfaces come only while scanning.
    bool scanInReverse(bool scan) override;

private:
    bool initialize() override;
    bool validateDevice();
    bool moveInto(Image& image, const std::shared_ptr<display::Surface>& surface);

    std::unique_ptr<display::DeviceManager> _ownManager;
    display::DeviceManager* _manager = nullptr;
    std::shared_ptr<display::Device> _device;
};

}  // namespace quarnel::thirdparty::mainconcept::h264
