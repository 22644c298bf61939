#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "KlvStream.h"
#include "Program.h"
#include "Timeline.h"
#include "TransportFile.h"

/// Finds the metadata of each frame: the latest set at or before it, by time where the set has
/// one, and otherwise by its place in the file.
///
/// A multiplexer may put a set seconds before or after its frame. So this reads the file a second
/// time, somewhat ahead of the frames, and keeps only the sets around them.
///
/// A program may carry the metadata of several sensors, each on its own PID. All frames of a
/// recording go by one of them: the program's `metadataPID` or, without that, the lowest in use.
class MetadataTrack {
public:
    MetadataTrack(const std::string& path, const Program& program);

    /// Ask in display order. Null for a frame before the first set; lasts until the next call.
    const quarnel::gis::CameraMetadata* find(const Place& frame);

    /// Names the sensors that were passed over, for the user to choose from. Empty without any.
    std::string describeOthers() const;

private:
    using Reports = std::map<std::int64_t, Report>;

    struct Sensor {
        KlvStream stream;
        std::vector<Report> arrivals;  ///< Since the last video packet.
        Reports byTime;
        Reports byOffset;

        void shelve(const Timeline& before, const Timeline& after);
        /// Forgets what lies long before the frame.
        const Report* latest(const Place& frame);
        /// Whether it tells anything in the frame's recording.
        bool isActive(const Place& frame) const;
    };

    bool hasReadPast(const Place& frame) const;
    void readPacket();
    void shelveArrivals(const Timeline& before);
    void chooseSensor(const Place& frame);

    Program _program;
    TransportFile _file;
    Timeline _timeline;
    std::uint64_t _videoOffset = 0;  ///< Of the video packet that went by last.
    bool _ended = false;

    std::map<unsigned short, Sensor> _sensors;  ///< By PID.
    std::optional<unsigned short> _chosen;
    std::set<unsigned short> _others;
    std::int64_t _frameTime = 0;  ///< Of the last frame.
    std::int64_t _start = 0;      ///< Of its recording.
};
