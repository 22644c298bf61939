#pragma once

#include <quarnel/gis/CameraMetadata.h>

#include <cstdint>
#include <deque>
#include <ostream>
#include <string>

/// JSON members, each after a comma, for those of the camera's angles that are known.
std::string describeAttitude(const quarnel::gis::CameraMetadata& camera);

/// Holds each frame's line back until its correction has come, and keeps the lines in order.
class Lines {
public:
    explicit Lines(std::ostream& out) : _out(out) {}

    /// `members` are of the frame as it was received.
    void add(std::string members, std::uint64_t timestamp);
    /// Writes the line of this timestamp; those before it will get no correction.
    void correct(const quarnel::gis::CameraMetadata& camera, bool registered);
    /// Writes the lines that wait, as they are.
    void flush();

private:
    struct Line {
        std::string members;
        std::uint64_t timestamp;
    };

    void writeFirst();

    std::ostream& _out;
    std::deque<Line> _waiting;
};
