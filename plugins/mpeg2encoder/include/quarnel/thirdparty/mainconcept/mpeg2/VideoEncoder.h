#pragma once

#include "quarnel/base/Size.h"
#include "quarnel/thirdparty/mainconcept/StreamEncoder.h"

namespace quarnel::thirdparty::mainconcept::mpeg2 {

/// Encodes progressive 4:2:0 MPEG-2 or MPEG-1 video, in open groups of `n` pictures (1 to 128)
/// with anchor pictures `m` apart (1 to 8; the simple profile has no B pictures).
///
/// The video is at least 16 x 16, with no side a multiple of 4096; a larger image is cropped to it.
/// Performance levels run to 31; the default is 15.
class QUARNEL_API VideoEncoder : public StreamEncoder {
public:
    enum ProfileEnum : unsigned int { PROFILE_SIMPLE = 0, PROFILE_MAIN = 1, PROFILE_HIGH = 2 };

    enum LevelEnum : unsigned int {
        LEVEL_LOW = 0,
        LEVEL_MAIN = 1,
        LEVEL_HIGH_1440 = 2,
        LEVEL_HIGH = 3
    };

    enum FrameRateEnum : unsigned int {
        FRAME_RATE_23_976 = 0,
        FRAME_RATE_24 = 1,
        FRAME_RATE_25 = 2,
        FRAME_RATE_29_97 = 3,
        FRAME_RATE_30 = 4,
        FRAME_RATE_50 = 5,
        FRAME_RATE_59_94 = 6,
        FRAME_RATE_60 = 7,
    };

    enum VideoFormatEnum : unsigned int { FORMAT_NTSC = 0, FORMAT_PAL = 1 };

    VideoEncoder();

    /// Repeats the last settings, but always at a constant bit rate.
    bool initialize() override;

    // At a constant bit rate. A frame rate in numbers is at most 60, and the stream tells the
    // nearest that it can express.
    bool initialize(ProfileEnum profile, LevelEnum level, double frameRate, VideoFormatEnum format,
                    const Size& size, unsigned int n, unsigned int m, unsigned int bitRate);
    bool initialize(ProfileEnum profile, LevelEnum level, FrameRateEnum frameRate,
                    VideoFormatEnum format, const Size& size, unsigned int n, unsigned int m,
                    unsigned int bitRate, bool mpeg1);
    /// Main profile at main level, with the frame rate of `format`.
    bool initialize(VideoFormatEnum format, const Size& size, unsigned int n, unsigned int m,
                    unsigned int bitRate, bool mpeg1);

    // At a variable bit rate, whose average lies between the two limits.
    bool initialize(ProfileEnum profile, LevelEnum level, double frameRate, VideoFormatEnum format,
                    const Size& size, unsigned int n, unsigned int m, unsigned int averageBitRate,
                    unsigned int maximumBitRate, unsigned int minimumBitRate);
    bool initialize(ProfileEnum profile, LevelEnum level, FrameRateEnum frameRate,
                    VideoFormatEnum format, const Size& size, unsigned int n, unsigned int m,
                    unsigned int averageBitRate, unsigned int maximumBitRate,
                    unsigned int minimumBitRate, bool mpeg1);

    using StreamEncoder::encode;
    /// Stores all that `userData` holds with the picture. False when it contains a start code.
    virtual bool encode(const Image& image, std::uint64_t timestamp, const Buffer& userData);
    virtual bool encode(const Image& image, const Buffer& userData);

    ProfileEnum getProfile() const { return _settings.profile; }
    LevelEnum getLevel() const { return _settings.level; }
    double getFrameRate() const;
    VideoFormatEnum getVideoFormat() const { return _settings.format; }
    Size getImageSize() const { return _settings.size; }
    unsigned int getN() const { return _settings.n; }
    unsigned int getM() const { return _settings.m; }
    bool isConstantBitRate() const { return _settings.rates.constant; }
    unsigned int getBitRate() const { return _settings.rates.average; }
    unsigned int getAverageBitRate() const { return _settings.rates.average; }
    /// Both are 0 at a constant bit rate.
    unsigned int getMaximumBitRate() const { return _settings.rates.maximum; }
    unsigned int getMinimumBitRate() const { return _settings.rates.minimum; }
    bool isMPEG1() const { return _settings.mpeg1; }

    /// aspect_ratio_information of the sequence header, 1 to 14. False once initialised.
    unsigned int getAspectRatioCode() const { return _aspectRatioCode; }
    bool setAspectRatioCode(unsigned int code);

private:
    struct BitRates {
        unsigned int average = 4'000'000;
        unsigned int maximum = 0;
        unsigned int minimum = 0;
        bool constant = true;
    };

    struct Settings {
        ProfileEnum profile = PROFILE_MAIN;
        LevelEnum level = LEVEL_MAIN;
        FrameRateEnum frameRateCode = FRAME_RATE_29_97;
        std::optional<double> frameRate;  ///< In place of the code.
        VideoFormatEnum format = FORMAT_NTSC;
        Size size{720, 480};
        unsigned int n = 15;
        unsigned int m = 3;
        BitRates rates;
        bool mpeg1 = false;

        bool isValid() const;
    };

    bool open(const Settings& settings);
    bool putWithUserData(const Image& image, std::optional<std::uint64_t> timestamp,
                         const Buffer& userData);

    Settings _settings;
    unsigned int _aspectRatioCode = 1;
};

}  // namespace quarnel::thirdparty::mainconcept::mpeg2
