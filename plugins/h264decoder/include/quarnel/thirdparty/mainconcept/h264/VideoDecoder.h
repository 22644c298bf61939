#pragma once

#include <deque>

#include "quarnel/codecs/h264/PictureParameterSet.h"
#include "quarnel/codecs/h264/SEIMessage.h"
#include "quarnel/codecs/h264/SequenceParameterSet.h"
#include "quarnel/thirdparty/mainconcept/StreamDecoder.h"

namespace quarnel::display {
class DeviceManager;
class Surface;
}  // namespace quarnel::display

namespace quarnel::plugins {
class SurfacePool;
}

namespace quarnel::thirdparty::mainconcept::h264 {

/// Decodes an H.264 byte stream (Annex B).
///
/// Every frame, or pair of fields, gives exactly one picture: one that is too damaged to decode
/// repeats its predecessor, with `frameHasErrors` set. Parameter sets and reference pictures
/// outlive a `flush`.
class QUARNEL_API VideoDecoder : public StreamDecoder {
public:
    enum DecodedTypeEnum {
        DECODED_NONE = 0,  ///< More input is needed.
        DECODED_IMAGE = 1,
        DECODED_SEI_MESSAGE = 2,  ///< The image is untouched.
        DECODED_IMAGE_AND_SEI_MESSAGE = 3,
    };

    /// Work that is left undone to save time. Pictures that are not decoded are not counted.
    enum SkipModeEnum : unsigned int {
        SKIP_NONE = 0,
        SKIP_NON_REFERENCE = 1,
        SKIP_B_PICTURES = 2,
        SKIP_NON_INTRA = 3,
        SKIP_DEBLOCKING = 4,  ///< Every picture is decoded, but not exactly.
    };

    /// The values of `getPictureCodingType`: slice_type of the first slice, modulo 5.
    enum PictureCodingTypeEnum { P_PICTURE, B_PICTURE, I_PICTURE, SP_PICTURE, SI_PICTURE };

    VideoDecoder();
    ~VideoDecoder() override;

    bool decode(Image& image) override;
    /// Gives the SEI messages of a picture one a call, the last of them together with the picture.
    /// There are none in reverse.
    DecodedTypeEnum decode(Image& image, codecs::h264::SEIMessage& message);
    /// Gives the next message and drops the pictures.
    bool decode(codecs::h264::SEIMessage& message);
    void reset() override;

    // These describe the last picture. Before the first they give 0, -1 and the first sets seen.
    int getPictureOrderCount() const;
    int getPictureCodingType() const;
    codecs::h264::SequenceParameterSet getSequenceParameterSet() const;
    codecs::h264::PictureParameterSet getPictureParameterSet() const;

    /// An unknown mode changes nothing.
    void setSkipMode(SkipModeEnum mode);
    /// True at first. Each thread delays the pictures by one.
    void setMultipleThreadsEnabled(bool enabled);

protected:
    // ---- For subclasses that deliver surfaces ----

    /// The next picture goes into `image` or `surface`, and the next message into `message`; null
    /// for what is not wanted. A skipped picture that is reported leaves `surface` as it is.
    DecodedTypeEnum forwardDecode(Image* image, codecs::h264::SEIMessage* message,
                                  std::shared_ptr<display::Surface>* surface);
    bool reverseDecode(Image* image, std::shared_ptr<display::Surface>* surface);

    /// Surfaces come from the device of `manager`, which is borrowed. Without one there are none.
    void setD3DDeviceManager(display::DeviceManager* manager);
    /// Lets the decoder use a surface again that it gave out. At most 16 are out at once; `reset`
    /// forgets them.
    void releaseD3DSurface(const std::shared_ptr<display::Surface>& surface);

private:
    /// Makes the next picture the current one and queues its messages.
    bool stepWithMessages();
    bool takeMessage(codecs::h264::SEIMessage& message);
    /// Writes the current picture to where it is wanted. A failure resets.
    bool deliver(Image* image, std::shared_ptr<display::Surface>* surface);
    bool fill(display::Surface& surface);

    std::unique_ptr<plugins::SurfacePool> _surfaces;
    std::deque<codecs::h264::SEIMessage> _messages;
    bool _pictureWaits = false;  ///< The current picture is held back behind its messages.
};

}  // namespace quarnel::thirdparty::mainconcept::h264
