#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/ClockTrigger.h"
#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/strell/client/ClientMediaHandler.h"

namespace quarnel::strell::tools {

/// Plays an elementary video stream into an image, which each picture overwrites, and tells the
/// media listeners when the picture is due. The setters are for the time when nothing plays.
class QUARNEL_API VideoDecoderClientMediaHandler : public ClientMediaHandler {
public:
    /// Both pointers are borrowed and may be null. `defaultFramePeriod`, in milliseconds, holds
    /// where the stream does not tell one.
    VideoDecoderClientMediaHandler(codecs::VideoDecoder* decoder, Image* image,
                                   unsigned int imageIndex, double defaultFramePeriod)
        : _settings{decoder, image, imageIndex, defaultFramePeriod} {}
    /// A copy has the settings, and no conduit.
    VideoDecoderClientMediaHandler(const VideoDecoderClientMediaHandler& other)
        : _settings(other._settings) {}
    VideoDecoderClientMediaHandler& operator=(const VideoDecoderClientMediaHandler& other);

    codecs::VideoDecoder* getVideoDecoder() const { return _settings.decoder; }
    /// Resets and initialises the decoder; when that fails, the old one stays.
    bool setVideoDecoder(codecs::VideoDecoder* decoder);
    Image* getImage() const { return _settings.image; }
    void setImage(Image* image) { _settings.image = image; }
    unsigned int getImageIndex() const { return _settings.imageIndex; }
    /// Without timing, pictures come as fast as they can be decoded.
    void setTimingEnabled(bool enabled) { _settings.timingEnabled = enabled; }
    bool getVideoAspectRatio(double& ratio) const;

    bool initialize() override;
    bool receiveMedia(const unsigned char* data, unsigned int length, unsigned int& lengthRead,
                      bool endOfMedia) override;
    unsigned int getMediaAcquisitionThreadStackSize() override { return 1048576; }
    using ClientMediaHandler::mediaAcquisitionDirectionSet;
    using ClientMediaHandler::mediaSourceSet;
    bool mediaSourceSet(bool managesTiming) override;
    void mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction) override;
    void playbackSpeedSet(ClientConduit::PlaybackSpeedEnum speed) override;
    void mediaAcquisitionStarted() override { _restart = true; }

protected:
    virtual void onNewImage() { mediaUpdated(_settings.imageIndex); }

private:
    struct Settings {
        codecs::VideoDecoder* decoder;
        Image* image;
        unsigned int imageIndex;
        double defaultFramePeriod;
        bool timingEnabled = true;
    };

    void showPictures();
    void updateTiming();

    Settings _settings;
    MediaSource::DirectionEnum _direction = MediaSource::FORWARD;
    ClockTrigger _clock{0, true};
    bool _sourceManagesTiming = false;
    bool _restart = false;
};

}  // namespace quarnel::strell::tools
