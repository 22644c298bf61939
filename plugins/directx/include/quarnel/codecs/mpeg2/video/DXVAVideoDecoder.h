#pragma once

#include <memory>

#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"
#include "quarnel/display/DeviceManager.h"
#include "quarnel/display/WindowHandle.h"

namespace quarnel::codecs::mpeg2 {

/// Has a device decode MPEG-2 video into its surfaces, for a display on the same device to draw.
/// Of the stream it reads the headers only.
///
/// Nothing is shown before the first intra picture, nor after the device or the visible size has
/// changed until the next. Nor are pictures that the device fails to decode, such as all of MPEG-1
/// and 4:2:2.
class QUARNEL_API DXVAVideoDecoder : public VideoDecoder {
public:
    DXVAVideoDecoder();
    ~DXVAVideoDecoder() override;

    /// Whether a device decodes MPEG-2 into a YUV format.
    static bool checkCapabilities(const display::Device* device);

    // Each of these resets the decoder. Without a device they fail.

    /// With the device of a display of the decoder's own on `window`.
    bool initialize(const display::WindowHandle& window);
    /// With the application's device. `manager` is borrowed.
    bool initialize(display::DeviceManager* manager);

    /// Gives null instead of a frame that is not shown, and of a skipped one that is reported. The
    /// next call may decode into the same surface: draw or copy it before.
    bool decode(std::shared_ptr<display::Surface>& surface);
    DecodedTypeEnum decode(std::shared_ptr<display::Surface>& surface, Buffer& userData);
    /// These copy the surface, as YUV whatever the image was before. Where there is none the image
    /// becomes 0 x 0.
    bool decode(Image& image) override;
    DecodedTypeEnum decode(Image& image, Buffer& userData) override;
    using VideoDecoder::decode;

    /// Refuses false: in reverse, there is one frame for each group of pictures.
    bool scanInReverse(bool scan) override;

private:
    struct Implementation;

    bool initialize() override;
    void stateReset() override;
    void pictureStart() override;
    void handleSlice(unsigned char* data, unsigned int length, unsigned char startCode,
                     unsigned int column, unsigned int row) override;
    void pictureEnd(Sequence* sequence, Picture* picture, bool firstField,
                    unsigned char matrices[][64]) override;

    std::shared_ptr<display::Surface> surfaceToShow(unsigned int index) const;

    std::unique_ptr<Implementation> _self;
};

}  // namespace quarnel::codecs::mpeg2
