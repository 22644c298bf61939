#pragma once

#include <cstdint>
#include <map>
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
class MetadataTrack {
public:
    MetadataTrack(const std::string& path, const Program& program);

    /// Ask in display order. Null for a frame before the first set; lasts until the next call.
    const quarnel::gis::CameraMetadata* find(const Place& frame);

private:
    using Reports = std::map<std::int64_t, Report>;

    bool hasReadPast(const Place& frame) const;
    void readPacket();
    void shelveArrivals(const Timeline& before);

    Program _program;
    TransportFile _file;
    Timeline _timeline;
    std::uint64_t _videoOffset = 0;  ///< Of the video packet that went by last.
    bool _ended = false;

    std::map<unsigned short, KlvStream> _streams;  ///< By PID.
    std::vector<Report> _arrivals;                 ///< Since that video packet.
    Reports _byTime;
    Reports _byOffset;
};
