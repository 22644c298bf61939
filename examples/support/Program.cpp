/*
 * Picks a video and its companion streams from a file's tables, then converts timestamps near an
 * offset to times counted from the first one. The video PID is set before that first timestamp is
 * read, because the later lookups go by it.
 */
#include "Program.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <list>

#include "Ticks.h"

using namespace quarnel::codecs::mpeg2;
using quarnel::codecs::DirectionEnum;

/// The source takes the last video of the first program that has one.
Program::Program(const std::string& path) {
    constexpr unsigned char kVideoTypes[] = {0x01, 0x02, 0x10, 0x1B};  // ISO/IEC 13818-1 table 2-34
    ProgramAssociationTable association;
    ProgramAssociationTable::ProgramMap programs;
    file.initialize(path, false);
    if (file.getPAT(association)) association.getProgramMap(programs, 0);
    programs.erase(0);  // the network information
    // Counted without the entry for 0, and also true if no program was found.
    isOnly = programs.size() <= 1;

    for (const auto& [number, mapPID] : programs) {
        ProgramMapTable map;
        std::list<unsigned short> streams;
        if (!file.getPMT(map, number) || !map.getElementaryStreamPIDs(streams)) continue;
        const auto video = std::find_if(streams.rbegin(), streams.rend(), [&](unsigned short pid) {
            // Stays 0 if the type is not found, which matches no video.
            unsigned char type = 0;
            map.getElementaryStreamType(type, pid);
            return std::ranges::count(kVideoTypes, type) > 0;
        });
        if (video == streams.rend()) continue;
        pids.insert(streams.begin(), streams.end());
        file.setVideoPID(*video);
        break;
    }
    std::uint64_t offset = 0;
    file.getPTS(firstPTS, offset, 0, DirectionEnum::FORWARD);
}

std::optional<std::int64_t> Program::timeOf(std::uint64_t pts, std::uint64_t offset) const {
    std::uint64_t near = 0;
    double seconds = 0;
    // The first call moves `offset` to the timestamp it finds, so the seconds are then asked for
    // at that same place.
    if (!file.getPTS(near, offset, offset, DirectionEnum::FORWARD) ||
        !file.getSeconds(seconds, offset, offset, DirectionEnum::FORWARD)) {
        return std::nullopt;
    }
    // With `firstPTS` 90000, 2 seconds at the nearby timestamp 270000, and `pts` 273000, this
    // gives 90000 + 180000 + 3000 = 273000.
    return firstPTS + std::llround(seconds * kTicksPerSecond) + ticksBetween(near, pts);
}

bool Program::isJoined() const {
    std::uint64_t pts = firstPTS, offset = 0;
    file.getPTS(pts, offset, std::numeric_limits<std::uint64_t>::max(), DirectionEnum::REVERSE);
    // A mere wrap of the clock does not count: 2^33 + 100 against 100 differs by 0. Nor does a
    // last timestamp without a time.
    return ticksBetween(pts, timeOf(pts, offset).value_or(pts)) != 0;
}
