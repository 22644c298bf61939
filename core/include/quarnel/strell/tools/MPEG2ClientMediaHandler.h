#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "quarnel/Export.h"
#include "quarnel/base/ClockTrigger.h"
#include "quarnel/codecs/AudioDecoder.h"
#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"
#include "quarnel/strell/client/ClientMediaHandler.h"
#include "quarnel/strell/tools/MediaHandlerBufferThread.h"

namespace quarnel::codecs {
class CodecGuard;
class PictureWatch;
}  // namespace quarnel::codecs

namespace quarnel::strell::tools {

class FramePeriodMeter;

/// What the client handlers of transport and program streams have in common: they decode the video
/// into an image and the audio into samples, pace the pictures, and tell the media listeners of
/// each. Audio is decoded only forwards at normal speed. Video that goes on in another codec, as
/// where recordings were joined, is passed over with a line in the log.
///
/// A source that keeps its own pace is decoded on the buffer thread, any other on the conduit's.
/// The listeners and the hooks run on that thread, and cannot steer the conduit. The timing
/// settings are for any thread; decoders, image and audio are changed only while nothing plays.
/// The destructor of a subclass with hooks calls `exitThread`.
class QUARNEL_API MPEG2ClientMediaHandler : public ClientMediaHandler,
                                            public MediaHandlerBufferThread {
public:
    enum DecodedTypeEnum {
        DECODED_NONE = 0,
        DECODED_IMAGE = 1,
        DECODED_OTHER = 2  ///< Such as user data: decoding goes on.
    };

    ~MPEG2ClientMediaHandler() override;

    codecs::VideoDecoder* getVideoDecoder() const { return _videoDecoder; }
    codecs::AudioDecoder* getAudioDecoder() const { return _audioDecoder; }
    /// Each resets and initialises the decoder; when that fails, the old one stays.
    bool setVideoDecoder(codecs::VideoDecoder* decoder);
    bool setAudioDecoder(codecs::AudioDecoder* decoder);
    Image* getImage() const { return _image; }
    void setImage(Image* image) { _image = image; }
    Audio* getAudio() const { return _audio; }
    void setAudio(Audio* audio) { _audio = audio; }
    /// What `MediaListener::mediaUpdated` is given for each.
    unsigned int getImageIndex() const { return _imageIndex; }
    unsigned int getAudioIndex() const { return _audioIndex; }

    /// For listeners and hooks. Of the last picture, in 90 kHz ticks; false when it has none.
    bool getImagePresentationTimestamp(std::uint64_t& timestamp) const;
    bool getVideoAspectRatio(double& ratio) const;

    /// Whether the buffer thread is used, from the next source on. It is at first.
    void enableBuffering() { _bufferingEnabled = true; }
    void disableBuffering() { _bufferingEnabled = false; }
    /// Without timing, pictures come as fast as they can be decoded.
    void setTimingEnabled(bool enabled) { _timingEnabled = enabled; }
    /// Shows the pictures of a source that keeps its own pace as they arrive.
    void useSourceTiming() { _usesSourceTiming = true; }
    /// Paces them here, as at first.
    void overrideSourceTiming(double resetThreshold);
    /// How many frame periods play may lag before it gives up catching up: 2 at first, 0 for never.
    void setResetThreshold(double periods);

    /// Passes bytes to the demultiplexer of the present direction, without decoding them.
    virtual bool readMedia(const unsigned char* data, unsigned int length) = 0;

    bool initialize() override;
    bool receiveMedia(const unsigned char* data, unsigned int length, unsigned int& lengthRead,
                      bool endOfMedia) override;
    unsigned int getMediaAcquisitionThreadStackSize() override { return 1048576; }
    using ClientMediaHandler::mediaAcquisitionDirectionSet;
    using ClientMediaHandler::mediaSourceSet;
    bool mediaSourceSet(bool managesTiming) override;
    void mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction) override;
    void playbackSpeedSet(ClientConduit::PlaybackSpeedEnum speed) override;
    void mediaAcquisitionStarted() override;
    void mediaAcquisitionStopped() override { stopMediaHandling(); }
    unsigned long long getOffsetAdjustment() override { return getBufferLength(); }

protected:
    /// All pointers are borrowed and may be null. `className` is for the log.
    MPEG2ClientMediaHandler(const char* className, codecs::VideoDecoder* videoDecoder,
                            codecs::AudioDecoder* audioDecoder, Image* image, Audio* audio,
                            unsigned int imageIndex, unsigned int audioIndex);

    /// Asks the video decoder for its next picture.
    virtual DecodedTypeEnum decodeVideo();
    virtual void onNewImage() { mediaUpdated(_imageIndex); }
    virtual void onNewAudio() { mediaUpdated(_audioIndex); }

    void conduitDetaching() override { exitThread(); }
    bool isOnOwnThread() const override { return isCurrentThread(); }
    bool receiveBufferedMedia(const unsigned char* data, unsigned int length) override;
    bool decodeBufferedMedia() override { return decodeMedia(); }
    void endOfBufferedMedia() override { finish(); }

    MediaSource::DirectionEnum getMediaAcquisitionDirection() const { return _direction; }

private:
    friend class MPEG2PSClientMediaHandler;
    friend class MPEG2TSClientMediaHandler;

    /// Handles one item of the stream; true when more data is needed.
    virtual bool decodeMedia() = 0;
    virtual void resetDemultiplexers() = 0;

    bool fail(const char* method, const char* reason) const;
    bool decodesVideo() const { return _videoDecoder && _image; }
    bool decodesAudio() const { return _audioDecoder && _audio; }
    /// Both leave the payload unread. False when the decoder has refused it. `losses` counts those
    /// of the stream so far.
    bool playVideo(codecs::mpeg2::PESPacket& packet, std::uint64_t losses = 0);
    void playAudio(codecs::mpeg2::PESPacket& packet);

    void restart(MediaSource::DirectionEnum direction);
    void finish();
    void stamp(std::uint64_t pts);
    void showPictures();
    void updateTiming();
    void pace();
    void giveUpLag();

    const char* _className;
    codecs::VideoDecoder* _videoDecoder;
    codecs::AudioDecoder* _audioDecoder;
    Image* _image;
    Audio* _audio;
    unsigned int _imageIndex;
    unsigned int _audioIndex;

    std::atomic<bool> _bufferingEnabled = true;
    std::atomic<bool> _timingEnabled = true;
    std::atomic<bool> _usesSourceTiming = false;
    std::atomic<double> _resetThreshold = 2;

    std::atomic<MediaSource::DirectionEnum> _direction = MediaSource::FORWARD;
    ClientConduit::PlaybackSpeedEnum _speed = SPEED_1X;
    bool _sourceManagesTiming = false;
    ClockTrigger _clock{0, true};
    bool _resetPending = false;
    unsigned int _mayPassOver = 0;  ///< So many damaged pictures, up to the first whole one.
    std::optional<std::uint64_t> _imagePTS;
    const std::unique_ptr<codecs::CodecGuard> _codec;
    bool _wasAdmitted = true;
    std::unique_ptr<codecs::PictureWatch> _pictures;  ///< Once there are any.
    std::uint64_t _losses = 0;                        ///< In the stream so far.
    const std::unique_ptr<FramePeriodMeter> _periodMeter;
};

}  // namespace quarnel::strell::tools
