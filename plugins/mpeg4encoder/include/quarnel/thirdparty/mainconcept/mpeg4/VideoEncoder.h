#pragma once

#include "quarnel/base/Size.h"
#include "quarnel/thirdparty/mainconcept/StreamEncoder.h"

namespace quarnel::thirdparty::mainconcept::mpeg4 {

/// Encodes MPEG-4 Visual (ISO/IEC 14496-2), with its headers before every group.
///
/// The video is at most 1920 x 1080; a larger image is cropped to it. Performance levels run to
/// 15; the default is 9.
class QUARNEL_API VideoEncoder : public StreamEncoder {
public:
    /// The profile and level that the stream declares. The simple profile has no B-VOPs.
    enum VideoTypeEnum : unsigned int {
        SIMPLE_L0 = 0,
        SIMPLE_L0B = 1,
        SIMPLE_L1 = 2,
        SIMPLE_L2 = 3,
        SIMPLE_L3 = 4,
        SIMPLE_L4A = 5,
        SIMPLE_L5 = 6,
        ADVANCED_SIMPLE_L0 = 7,
        ADVANCED_SIMPLE_L1 = 8,
        ADVANCED_SIMPLE_L2 = 9,
        ADVANCED_SIMPLE_L3 = 10,
        ADVANCED_SIMPLE_L4 = 11,
        ADVANCED_SIMPLE_L5 = 12,
    };

    VideoEncoder();

    /// With the last settings.
    bool initialize() override;
    /// Groups of 15 without B-VOPs, at a constant 8,192,000 bits a second.
    bool initialize(VideoTypeEnum type, const Size& size, double frameRate);
    /// At a constant bit rate, with at most 3 B-VOPs in a row.
    bool initialize(VideoTypeEnum type, const Size& size, unsigned int groupLength,
                    unsigned int bVOPCount, unsigned int bitRate, double frameRate);
    /// At a variable bit rate.
    bool initialize(VideoTypeEnum type, const Size& size, unsigned int groupLength,
                    unsigned int bVOPCount, unsigned int targetBitRate, unsigned int maximumBitRate,
                    double frameRate);

    VideoTypeEnum getVideoType() const { return _settings.type; }
    Size getImageSize() const { return _settings.size; }
    double getFrameRate() const { return _settings.frameRate; }
    unsigned int getGroupLength() const { return _settings.groupLength; }
    unsigned int getBVOPCount() const { return _settings.bVOPCount; }
    bool isConstantBitRate() const { return _settings.constantBitRate; }
    unsigned int getTargetBitRate() const { return _settings.targetBitRate; }
    unsigned int getMaximumBitRate() const { return _settings.maximumBitRate; }

    /// aspect_ratio_info from 1 to 5, or 255 for the ratio given in numbers. Both setters are false
    /// once initialised.
    unsigned int getAspectRatioCode() const { return _aspectRatioCode; }
    bool setAspectRatioCode(unsigned int code);
    Size getPixelAspectRatio() const { return _pixelAspectRatio; }
    bool setPixelAspectRatio(const Size& ratio);

private:
    struct Settings {
        VideoTypeEnum type = ADVANCED_SIMPLE_L5;
        Size size{720, 480};
        double frameRate = 29.97;
        unsigned int groupLength = 15;
        unsigned int bVOPCount = 0;
        bool constantBitRate = true;
        unsigned int targetBitRate = 8'192'000;
        unsigned int maximumBitRate = 8'192'000;

        bool isValid() const;
    };

    bool open(const Settings& settings);

    Settings _settings;
    unsigned int _aspectRatioCode = 1;
    Size _pixelAspectRatio{1, 1};
};

}  // namespace quarnel::thirdparty::mainconcept::mpeg4
