#pragma once

#include <cstdint>

#include "quarnel/base/Timestamp.h"
#include "quarnel/protocols/sdp/Section.h"

namespace quarnel::protocols::sdp {

/// A "t=" line with its "r=" lines (RFC 4566 sections 5.9 and 5.10). All values are in seconds.
class QUARNEL_API TimeDescription : public Section {
public:
    /// From seconds since 1900. Times before 1970 give the start of 1970.
    static Timestamp convert(std::uint64_t ntpSeconds);

    /// Seconds since 1900. Comes first: it discards the lines of a description without times.
    bool setActiveTimestamps(std::uint64_t start, std::uint64_t stop);
    bool getActiveTimestamps(std::uint64_t& start, std::uint64_t& stop) const;

    /// The interval, the active duration and the offsets; false for none at all.
    bool addRepeatTime(const std::vector<std::uint64_t>& values);
    /// Replaces the list. Lines with fewer than three values are passed over.
    bool getRepeatTimes(std::list<std::vector<std::uint64_t>>& repeats) const;

    void clear() { _lines.clear(); }
    /// False, leaving the description empty, unless the lines are those of one time description.
    bool read(const std::list<std::string>& lines);
    /// Appends; false without a "t=" line.
    bool write(std::string& text) const;
};

}  // namespace quarnel::protocols::sdp
