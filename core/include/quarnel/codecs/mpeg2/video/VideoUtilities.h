#pragma once

#include <memory>
#include <optional>

#include "quarnel/base/Size.h"
#include "quarnel/codecs/VideoFileIndexer.h"

namespace quarnel::codecs {

class Timeline;
struct StartCode;

}  // namespace quarnel::codecs

namespace quarnel::protocols::rtp {
class MPEG2VideoPacketizer;
}

namespace quarnel::codecs::mpeg2 {

/// Finds the properties, the access points and the frames of an MPEG-2 video file. Its clock is
/// the time code, in seconds, of the groups of pictures. The duration and the bit rate go on past
/// midnight, and where the codes jump back or by more than a minute, as between joined recordings.
class QUARNEL_API VideoUtilities : public VideoFileIndexer {
public:
    /// The kinds of picture that were seen at the start of the file.
    enum CodingTypeEnum : unsigned int { I = 0, IP = 1, IPB = 2 };

    /// Whether the bytes, the first of a stream, hold MPEG-2 video.
    static bool detect(const Buffer& data, bool& elementary, SystemTypeEnum& type);

    CodingTypeEnum getCodingType() const { return _format.codingType; }
    Size getSize() const { return _format.size; }
    double getFrameRate() const { return _format.frameRate; }

    /// The access point from which a frame is reached, and its place, from 1, among the frames
    /// that a decoder delivers from there. Frames count from 0. What a scan passes is remembered,
    /// so that later ones start near their goal.
    bool getFrameOffset(std::uint64_t& offset, unsigned int& count, unsigned int frame);

    /// Has `delta` seconds added to every time code from `offset` on. Nothing else is then done
    /// about jumps.
    void addDiscontinuity(double delta, std::uint64_t offset);
    void adjustTimeCode(double& timeCode, std::uint64_t offset) const;

    /// From the first group to the start of the last.
    bool getDuration(double& seconds);

    /// Between the groups that follow `from` and `length` bytes more; 0 is the rest of the file.
    bool getAverageBitRate(unsigned int& bitsPerSecond, std::uint64_t from, std::uint64_t length);

    /// The last group at or before `target`, sought around `estimate` or a guess of its own.
    /// Given an estimate, an earlier target than any gives the first group.
    bool getTimeCodeOffset(std::uint64_t& offset, double& timeCode, double target);
    bool getTimeCodeOffset(std::uint64_t& offset, double& timeCode, double target,
                           std::uint64_t estimate);

    /// The next group from `from` in either direction.
    bool getTimeCode(double& timeCode, std::uint64_t& offset, std::uint64_t from,
                     DirectionEnum direction);

private:
    struct Format {
        bool find(StartCodeScanner scanner, bool strictly);

        double frameRate = 0;
        double codedFrameRate = 0;  ///< Without the sequence extension.
        CodingTypeEnum codingType = I;
        Size size;
    };

    struct Group {
        double time() const { return timeCode + shift; }

        double timeCode = 0;
        std::uint64_t offset = 0;
        double shift = 0;  ///< By which the duration counts on.
    };

    struct Discontinuity {
        double delta;
        std::uint64_t offset;
    };

    struct FrameIndexEntry {
        std::uint64_t sequenceOffset = 0;
        unsigned int frameNumber = 0;  ///< Of the first frame counted after it.
        unsigned int firstTemporalReference = 0;
        std::uint64_t previousSequenceOffset = 0;
        unsigned int previousFrameCount = 0;  ///< Delivered from there before this sequence.
    };

    bool isAccessPoint(std::uint8_t code) const override;
    bool hasLongStartCodes() const override { return false; }
    bool examine() override;
    bool writeFindings(Serializer& serializer) const override;
    bool readFindings(Deserializer& deserializer) override;
    void forgetFindings() override;

    class PictureReader;
    friend class protocols::rtp::MPEG2VideoPacketizer;

    /// Reads how the time codes go on, which `nextGroup` then knows.
    void examineTimes();
    double codedFrameRate();
    bool readGroup(const StartCode& unit, Group& group);
    bool nextGroup(StartCodeScanner& scanner, Group& group);
    bool findGroup(Group& group, std::uint64_t from, DirectionEnum direction);
    /// By the time codes as they are, or as the duration counts them on.
    bool findTime(std::uint64_t& offset, double& time, double target, bool goesOn,
                  std::optional<std::uint64_t> estimate = {});

    Format _format;
    Group _start;
    std::vector<Discontinuity> _discontinuities;  ///< By ascending offset.
    std::vector<FrameIndexEntry> _frameIndex;     ///< Ascending.
    std::shared_ptr<Timeline> _timeline;          ///< Once it is needed.
};

}  // namespace quarnel::codecs::mpeg2
