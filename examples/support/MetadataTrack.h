#pragma once

#include <quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h>

#include <compare>
#include <cstdint>
#include <deque>
#include <fstream>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "KlvStream.h"
#include "Program.h"

/// Finds the metadata of each frame that an `MPEG2TSVideoSource` gives: the latest set at or before
/// it. A set without a time has that of the picture which follows it in the file.
///
/// A multiplexer may put a set seconds before or after its frame. So this reads the file a second
/// time, somewhat ahead of the frames, and keeps only the sets around them.
///
/// A program may carry the metadata of several sensors, each on its own PID. All frames of a
/// recording go by one of them: the one that was asked for or, without that, the lowest in use.
class MetadataTrack {
public:
    /// The sensor's PID is text, as the user has given it, or empty.
    explicit MetadataTrack(const std::string& path, const std::string& sensorPID = {});

    /// Ask in display order, by the frame's time. Null before the first set; lasts until the next
    /// call.
    const quarnel::gis::CameraMetadata* find(std::int64_t time);
    /// Of the set that was found last.
    std::int64_t foundTime() const { return _foundTime; }
    /// What the stream's own 33-bit clock says at the time that was asked for last.
    std::uint64_t pts() const;

    /// Names the sensors that were passed over, for the user to choose from. Empty without any.
    std::string describeOthers() const;

private:
    struct Moment {
        std::size_t recording;  ///< Of those that were joined.
        std::int64_t time;      ///< As the source counts it.

        auto operator<=>(const Moment&) const = default;
    };
    /// Where a recording begins, and how far the source has moved its times.
    struct Recording {
        std::int64_t start;
        std::int64_t shift;
    };
    struct Picture {
        std::uint64_t pts;
        std::uint64_t decoded;
        Moment shown;
    };
    using Reports = std::map<Moment, quarnel::gis::CameraMetadata>;
    struct Sensor {
        KlvStream stream;
        std::vector<Report> arrivals;  ///< Since the last picture.
        Reports reports;

        void shelve(const Picture& before, const Picture& after);
        /// Forgets what lies before that. Null when there is none in the frame's recording.
        const Reports::value_type* latest(const Moment& frame);
        bool isActive(std::size_t recording) const;
    };

    void readOn();
    void take(const quarnel::codecs::mpeg2::PESPacket& packet, unsigned short pid,
              std::uint64_t offset);
    void follow(const quarnel::codecs::mpeg2::PESPacket& video, std::uint64_t offset);

    Program _program;
    std::ifstream _file;
    std::deque<quarnel::Buffer> _payloads;
    std::deque<quarnel::codecs::mpeg2::PESPacket> _pool;
    quarnel::codecs::mpeg2::TransportStreamDecoder _demultiplexer;

    Picture _picture;          ///< That was read last.
    std::int64_t _latest = 0;  ///< When the last of those so far is shown.
    std::vector<Recording> _recordings{{0, 0}};

    std::map<unsigned short, Sensor> _sensors;  ///< By PID.
    std::optional<unsigned short> _wanted;
    std::optional<unsigned short> _chosen;
    std::set<unsigned short> _others;
    Moment _frame{};
    std::int64_t _foundTime = 0;
};
