#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/DirectionEnum.h"
#include "quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h"
#include "quarnel/codecs/mpeg2/systems/ProgramMapTable.h"

namespace quarnel::codecs {

class ByteSource;
class MovingVideo;
class Timeline;

}  // namespace quarnel::codecs

namespace quarnel::codecs::mpeg2 {

/// Answers questions about a file that holds a transport or a program stream, from the
/// presentation times (PTS, in 90 kHz ticks) of its video packets. Each question opens the file
/// anew, reads only as much as it needs, and is false before `initialize`.
///
/// Offsets are those at which a PES packet begins. A PTS starts again at 0 after 2^33 ticks, and is
/// given as it stands. Seconds go on there, and where the times go back or more than an hour ahead,
/// as between joined recordings. The video is followed where it goes on on another PID. For one
/// thread at a time.
class QUARNEL_API SystemUtilities : public Serial {
public:
    enum SystemTypeEnum : unsigned int { TRANSPORT_STREAM = 0, PROGRAM_STREAM = 1 };
    using DirectionEnum = codecs::DirectionEnum;

    /// Tells the kind of stream from its first bytes, of which a few thousand are needed.
    static bool detect(const Buffer& data, SystemTypeEnum& type);

    /// For a transport stream also finds the tables, and is false when the map of a listed program
    /// is not among the bytes. The caller owns the tables that are put into `programs`.
    static bool detect(const Buffer& data, SystemTypeEnum& type, ProgramAssociationTable& table,
                       std::map<unsigned int, ProgramMapTable*>& programs);

    /// `sliced` says that the name is that of a `SlicedFile`. False without timed video, and soon
    /// after `isInterrupted` has become true.
    bool initialize(const std::string& filename, bool sliced,
                    const std::function<bool()>& isInterrupted = nullptr);
    bool isInitialized() const { return _initialized; }
    void reset() { *this = SystemUtilities(); }

    SystemTypeEnum getSystemType() const { return _systemType; }
    std::string getFilename() const { return _filename; }
    bool isSlicedFile() const { return _sliced; }

    /// These four are for transport streams. The video is at first the earliest in the file.
    bool getVideoPID(unsigned short& pid) const;
    bool setVideoPID(unsigned short pid);
    bool getPAT(ProgramAssociationTable& table) const;
    bool getPMT(ProgramMapTable& table, unsigned int programNumber) const;

    /// Between a PTS and the seconds since the first. False for a time before it. In joined
    /// recordings use `getSeconds` and `getSecondsOffset`, which know the place.
    bool convert(double& seconds, std::uint64_t pts) const;
    bool convert(std::uint64_t& pts, double seconds) const;

    /// Has `delta` added to the PTS of every packet from `offset` on. Once there are such jumps,
    /// seconds follow the times that come of them, and no others are looked for.
    void addDiscontinuity(std::int64_t delta, std::uint64_t offset);
    void adjustPTS(std::uint64_t& pts, std::uint64_t offset) const;

    /// From the first video packet to the last.
    bool getDuration(double& seconds) const;

    /// Between the video packets that follow two offsets. An `end` of 0 is the end of the file.
    bool getAverageBitRate(unsigned int& bitsPerSecond, std::uint64_t start,
                           std::uint64_t end) const;

    /// The video packet nearest in time to `target`, sought around `start` or an estimate of it,
    /// and then in the whole file. False also where the times jump too often to look everywhere,
    /// and soon after `isInterrupted` has become true.
    bool getPTSOffset(std::uint64_t& offset, std::uint64_t& pts, std::uint64_t target) const;
    bool getPTSOffset(std::uint64_t& offset, std::uint64_t& pts, std::uint64_t target,
                      std::uint64_t start,
                      const std::function<bool()>& isInterrupted = nullptr) const;
    bool getSecondsOffset(std::uint64_t& offset, double seconds) const;
    bool getSecondsOffset(std::uint64_t& offset, double seconds, std::uint64_t start) const;

    /// The next video packet with a time, from `start` in either direction.
    bool getPTS(std::uint64_t& pts, std::uint64_t& offset, std::uint64_t start,
                DirectionEnum direction) const;
    bool getSeconds(double& seconds, std::uint64_t& offset, std::uint64_t start,
                    DirectionEnum direction) const;

    /// The form holds all that was found but the tables.
    bool serialize(Serializer& serializer) const override;
    bool deserialize(Deserializer& deserializer) override;
    /// For a file that has moved.
    bool deserialize(Deserializer& deserializer, const std::string& filename, bool sliced);

private:
    struct Discontinuity {
        std::int64_t delta;
        std::uint64_t offset;
    };
    class TimeScanner;

    /// For the server and the packetizer: where a transport stream does not soon have video, its
    /// first other stream with times, such as sound or metadata, stands for that in all that
    /// follows. Where none has times, the program clock does, at the packets that carry it.
    friend bool initializeAnyStream(SystemUtilities& file, const std::string& filename, bool sliced,
                                    const std::function<bool()>& isInterrupted);
    bool initialize(const std::string& filename, bool sliced,
                    const std::function<bool()>& isInterrupted, bool needsVideo);
    bool followTimes(const std::shared_ptr<ByteSource>& source);
    std::shared_ptr<ByteSource> openForSearch() const;
    std::shared_ptr<ByteSource> followVideo(std::shared_ptr<ByteSource> source) const;
    const Timeline& timeline() const;
    std::uint64_t clockRange() const;
    bool findNearest(std::uint64_t& offset, std::uint64_t& pts, std::uint64_t target,
                     std::uint64_t start, const std::function<bool()>& isInterrupted,
                     const Timeline* timeline = nullptr) const;
    bool isTransportStream() const { return _initialized && _systemType == TRANSPORT_STREAM; }

    bool _initialized = false;
    std::string _filename;
    bool _sliced = false;
    SystemTypeEnum _systemType = TRANSPORT_STREAM;
    unsigned short _videoPID = 0;
    bool _followsClock = false;  ///< The program clock, on that PID, stands for the video.
    std::uint64_t _firstPTS = 0;
    std::uint64_t _firstOffset = 0;
    mutable std::shared_ptr<const Timeline> _timeline;  ///< Once it is needed.
    mutable std::shared_ptr<const MovingVideo> _movingVideo;
    std::vector<Discontinuity> _discontinuities;  ///< By ascending offset.
    ProgramAssociationTable _association;
    std::map<unsigned int, ProgramMapTable> _programs;
};

}  // namespace quarnel::codecs::mpeg2
