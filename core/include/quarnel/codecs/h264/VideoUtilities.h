#pragma once

#include "quarnel/codecs/VideoFileIndexer.h"
#include "quarnel/codecs/h264/PictureParameterSet.h"
#include "quarnel/codecs/h264/SequenceParameterSet.h"

namespace quarnel::codecs::h264 {

/// Finds the properties, the access points and the pictures of an H.264 file.
class QUARNEL_API VideoUtilities : public VideoFileIndexer {
public:
    /// Whether the bytes, the first of a stream, hold H.264 with usable parameter sets.
    static bool detect(const Buffer& data, bool& elementary, SystemTypeEnum& type);

    /// These describe the first parameter sets of the file.
    SequenceParameterSet getSequenceParameterSet() const { return _sets.sequence; }
    PictureParameterSet getPictureParameterSet() const { return _sets.picture; }
    std::uint8_t getProfileIDC() const { return _sets.sequence.getProfileIDC(); }
    std::uint8_t getLevelIDC() const { return _sets.sequence.getLevelIDC(); }
    /// False for an index above 3.
    bool getConstraintSetFlag(unsigned int index) const;
    Size getSize() const { return _sets.sequence.getFrameSize(); }
    /// False unless the stream states a fixed rate.
    bool getFrameRate(double& framesPerSecond) const;

    /// The access point from which to decode a picture, and how many pictures that takes, itself
    /// included. Pictures count from 0 in decoding order, a pair of fields as one. What a scan
    /// passes is remembered, so that later ones start near their goal.
    bool getFrameOffset(std::uint64_t& offset, unsigned int& count, unsigned int picture);

private:
    struct ParameterSets {
        bool find(StartCodeScanner scanner);
        bool parse();

        SequenceParameterSet sequence;
        PictureParameterSet picture;
        std::vector<unsigned char> sequenceBytes;  ///< Without header and emulation prevention.
        std::vector<unsigned char> pictureBytes;
    };

    struct AccessPoint {
        std::uint64_t offset = 0;
        unsigned int picture = 0;
    };

    bool isAccessPoint(std::uint8_t code) const override;
    bool hasLongStartCodes() const override { return true; }
    bool examine() override;
    bool writeFindings(Serializer& serializer) const override;
    bool readFindings(Deserializer& deserializer) override;
    void forgetFindings() override;

    ParameterSets _sets;
    std::vector<AccessPoint> _index;  ///< Ascending.
};

}  // namespace quarnel::codecs::h264
