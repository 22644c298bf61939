#pragma once

#include <cstdint>
#include <memory>

#include "quarnel/Export.h"
#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/codecs/mpeg2/video/GOP.h"
#include "quarnel/codecs/mpeg2/video/Picture.h"
#include "quarnel/codecs/mpeg2/video/Sequence.h"

namespace quarnel::codecs::mpeg2 {

/// Decodes MPEG-1 and MPEG-2 video elementary streams, forwards or backwards. After damage,
/// decoding goes on at the next usable slice or header. For one thread at a time.
///
/// The first image given to `decode` after a reset chooses the output: its own colour space if
/// that is packed or grey, the stream's chroma format if it is any YUV one. Going forwards, the
/// image is made to refer to the decoder's memory, which a later `decode` may overwrite or free;
/// in reverse it gets a copy.
class QUARNEL_API VideoDecoder : public codecs::VideoDecoder {
public:
    enum DecodedTypeEnum {
        DECODED_NONE = 0,
        DECODED_IMAGE = 1,
        DECODED_USER_DATA = 2,
        DECODED_IMAGE_AND_USER_DATA = 3,
    };
    enum UserDataTypeEnum { USER_DATA_SEQUENCE = 0, USER_DATA_GOP = 1, USER_DATA_PICTURE = 2 };

    /// The most bytes of one slice or header; longer ones are dropped.
    static constexpr unsigned int BUFFER_SIZE = 0x12A800;

    /// One bit for each extension_start_code_identifier that is understood.
    static constexpr unsigned int SEQUENCE_EXTENSION = 1 << 1;
    static constexpr unsigned int SEQUENCE_DISPLAY_EXTENSION = 1 << 2;
    static constexpr unsigned int QUANTIZER_MATRIX_EXTENSION = 1 << 3;
    static constexpr unsigned int COPYRIGHT_EXTENSION = 1 << 4;
    static constexpr unsigned int PICTURE_DISPLAY_EXTENSION = 1 << 7;
    static constexpr unsigned int PICTURE_CODING_EXTENSION = 1 << 8;

    VideoDecoder();
    VideoDecoder(const VideoDecoder&) = delete;
    VideoDecoder& operator=(const VideoDecoder&) = delete;
    ~VideoDecoder() override;

    bool isInitialized() const override;
    bool initialize() override;

    /// Going forwards, a chunk replaces what `decode` has not yet used of the one before.
    bool read(Buffer& data, unsigned int length) override;
    bool read(const unsigned char* data, unsigned int length) override;
    /// Does nothing: only a sequence end code (00 00 01 B7) releases the last pictures.
    bool flush() override;
    /// B pictures that come before the first reference picture in display order are dropped.
    bool decode(Image& image) override;
    /// Also appends user data to `userData`. Several units after one header come as one block,
    /// joined by 00 00 01. There is none in reverse.
    virtual DecodedTypeEnum decode(Image& image, Buffer& userData);
    /// Appends the next user data without decoding any slice. In reverse it drops the input.
    virtual bool decode(Buffer& userData);
    /// Keeps the settings, except the frames to skip.
    void reset() override;

    bool getFramePeriod(double& milliseconds) const override;
    unsigned int getFramesToSkip() const override;
    bool setFramesToSkip(unsigned int frames) override;
    bool getByteRate(unsigned int& bytesPerSecond) const override;

    DirectionEnum getDirection() const override;
    /// Resets the decoder. Reverse play needs a sequence header before each group of pictures.
    bool setDirection(DirectionEnum direction) override;
    /// True at first.
    bool isScanningInReverse() const override;
    bool scanInReverse(bool scan) override;

    unsigned int getFramesSkipped() const override;
    /// The timestamp goes to the next picture header that is parsed. False in reverse.
    bool setImageTimestamp(std::uint64_t timestamp) override;
    bool getImageTimestamp(std::uint64_t& timestamp) const override;
    /// 0 stands for square samples.
    bool getAspectRatio(double& ratio) const override;

    /// Whether slices are missing or end too soon, in the frame itself or, for a B picture, in the
    /// reference that is shown after it. False in reverse.
    bool frameHasErrors() const override;

    bool lastFrameSkipped() const override;
    bool returnsOnSkippedFrames() const override;
    bool setReturnOnSkippedFrames(bool enabled) override;

    /// The headers in force when `decode` returned; false where there is none.
    bool getSequence(Sequence& sequence) const;
    bool getGOP(GOP& gop) const;
    /// Of the frame delivered, or of its first field.
    bool getPicture(Picture& picture) const;
    /// Of the frame being decoded, which may be shown later. False in reverse.
    bool getDecodePicture(Picture& picture) const;

    /// The kind of header that the user data seen last followed.
    UserDataTypeEnum getUserDataType() const;
    /// Whether picture user data waits for its frame (as it does at first), or comes as parsed.
    void reorderUserData(bool reorder);
    bool isUserDataReordered() const;

protected:
    // ---- For subclasses that decode the slices themselves ----

    /// The reference frames have become void.
    virtual void stateReset();
    /// A picture header is about to be parsed.
    virtual void pictureStart();
    /// With hardware acceleration: the bytes after a slice's start code, and the position of its
    /// first macroblock.
    virtual void handleSlice(unsigned char* data, unsigned int length, unsigned char startCode,
                             unsigned int column, unsigned int row);
    /// With hardware acceleration: a frame or field has had all its slices. `matrices` are the
    /// intra, non-intra, chroma intra and chroma non-intra weights, in raster order.
    virtual void pictureEnd(Sequence* sequence, Picture* picture, bool firstField,
                            unsigned char matrices[][64]);

    /// Sends slices to `handleSlice` instead of decoding them.
    void setHWAccelerationEnabled(bool enabled);
    void setDecodeImagesEnabled(bool enabled);
    void setDecodeUserDataEnabled(bool enabled);

    /// Without an image, `index` (if given) receives the frame's buffer, 0 to 2. False also when
    /// user data waits for `getUserData`.
    bool forwardDecode(Image* image, unsigned int* index);
    /// Without an image, frames are delivered only while scanning.
    bool reverseDecode(Image* image, unsigned int* index);

    /// Moves out the reordered user data of the frame delivered.
    bool getPictureUserData(Buffer& userData);
    /// Appends the user data of the headers just parsed.
    bool getUserData(Buffer& userData);
    /// The buffers of the picture being decoded and of its references; 0 for one that it lacks.
    bool getFrameBufferIndices(unsigned int& current, unsigned int& forward,
                               unsigned int& backward);

private:
    friend bool pauseVideo(codecs::VideoDecoder& decoder);

    /// Has `decode` also give the last pictures that are whole, once the input is used up. The
    /// stream can go on after them.
    bool pause();

    struct Implementation;

    std::unique_ptr<Implementation> _self;
};

}  // namespace quarnel::codecs::mpeg2
