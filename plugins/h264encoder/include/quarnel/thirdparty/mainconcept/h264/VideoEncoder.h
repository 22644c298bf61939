#pragma once

#include "quarnel/base/Size.h"
#include "quarnel/codecs/h264/SEIMessage.h"
#include "quarnel/thirdparty/mainconcept/StreamEncoder.h"

namespace quarnel::thirdparty::mainconcept::h264 {

/// Encodes progressive 4:2:0 H.264 as a byte stream (Annex B), with an access unit delimiter
/// before every picture and the parameter sets before every IDR picture.
///
/// An image larger than the video is reduced by keeping every n-th column and row. Performance
/// levels run to 15; the default is 9.
class QUARNEL_API VideoEncoder : public StreamEncoder {
public:
    enum ProfileEnum : unsigned int { PROFILE_BASELINE = 0, PROFILE_MAIN = 1, PROFILE_HIGH = 2 };

    /// Ready-made settings, which the getters tell after `initialize`.
    enum VideoTypeEnum : unsigned int {
        TYPE_BASELINE = 0,
        TYPE_CIF = 1,
        TYPE_MAIN = 2,
        TYPE_TWO_THIRDS_D1 = 3,
        TYPE_D1 = 4,
        TYPE_HIGH = 5,
        TYPE_DISC_SD = 6,
        TYPE_DISC_HD = 7,
        TYPE_BROADCAST_HD = 8,
        TYPE_MOBILE = 9,
        TYPE_720P = 10,
        TYPE_1080P = 11,
    };

    /// Gives a video type 30000/1001 or 25 frames a second, and the matching number of rows.
    enum VideoFormatEnum : unsigned int { FORMAT_NTSC = 0, FORMAT_PAL = 1 };

    VideoEncoder();

    /// Repeats the last form with its arguments; at first that is `TYPE_MAIN` in `FORMAT_NTSC`.
    bool initialize() override;
    bool initialize(VideoTypeEnum type, VideoFormatEnum format);
    /// At a constant bit rate. `level` is level_idc, such as 31. `reorderingDelay` is the distance
    /// between anchor pictures, so one more than the B pictures in a row; the baseline profile and
    /// low delay have none. The size must be even. A frame rate of 0 is marked as not fixed.
    bool initialize(ProfileEnum profile, unsigned int level, unsigned int idrInterval,
                    unsigned int reorderingDelay, const Size& size, double frameRate,
                    unsigned int bitRate);
    /// At a variable bit rate.
    bool initialize(ProfileEnum profile, unsigned int level, unsigned int idrInterval,
                    unsigned int reorderingDelay, const Size& size, double frameRate,
                    unsigned int bitRate, unsigned int maximumBitRate);

    using StreamEncoder::encode;
    /// Stores `message`, which must be user data (type 4 or 5), with the picture.
    virtual bool encode(const Image& image, std::uint64_t timestamp,
                        const codecs::h264::SEIMessage& message);
    virtual bool encode(const Image& image, const codecs::h264::SEIMessage& message);

    bool usesVideoType() const { return _usesVideoType; }
    VideoTypeEnum getVideoType() const { return _videoType; }
    VideoFormatEnum getVideoFormat() const { return _videoFormat; }
    ProfileEnum getProfile() const { return _settings.profile; }
    unsigned int getLevel() const { return _settings.level; }
    unsigned int getIDRInterval() const { return _settings.idrInterval; }
    unsigned int getReorderingDelay() const { return _settings.reorderingDelay; }
    Size getVideoSize() const { return _settings.size; }
    double getFrameRate() const { return _settings.frameRate; }
    double getBitRate() const { return _settings.bitRate; }
    double getMaximumBitRate() const { return _settings.maximumBitRate; }
    bool isConstantBitRate() const { return _settings.constantBitRate; }

    /// aspect_ratio_idc of H.264 table E-1; 255 stands for the ratio given in numbers. Both setters
    /// are false once initialised.
    unsigned int getAspectRatioCode() const { return _aspectRatioCode; }
    bool setAspectRatioCode(unsigned int code);
    Size getSampleAspectRatio() const { return _sampleAspectRatio; }
    bool setSampleAspectRatio(const Size& ratio);

    /// With low delay, each picture is ready when its `encode` returns.
    bool getLowDelayEnabled() const { return _lowDelay; }
    void setLowDelayEnabled(bool enabled) { _lowDelay = enabled; }

private:
    struct Settings {
        ProfileEnum profile = PROFILE_MAIN;
        unsigned int level = 31;
        unsigned int idrInterval = 15;
        unsigned int reorderingDelay = 3;
        Size size;
        double frameRate = 30000.0 / 1001;
        bool constantBitRate = true;
        unsigned int bitRate = 3'000'000;
        unsigned int maximumBitRate = 6'000'000;
    };

    bool initializeExplicitly(const Settings& settings);
    bool open(const Settings& settings);
    bool putWithMessage(const Image& image, std::optional<std::uint64_t> timestamp,
                        const codecs::h264::SEIMessage& message);

    Settings _settings;
    bool _usesVideoType = true;
    VideoTypeEnum _videoType = TYPE_MAIN;
    VideoFormatEnum _videoFormat = FORMAT_NTSC;
    unsigned int _aspectRatioCode = 1;
    Size _sampleAspectRatio{1, 1};
    bool _lowDelay = false;
};

}  // namespace quarnel::thirdparty::mainconcept::h264
