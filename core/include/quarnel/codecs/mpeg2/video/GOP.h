/*
 * Carries the values of one group-of-pictures header from the parser to the reader: only
 * `StreamParser`, a friend, can call `parseHeader`, and everyone else sees the result through
 * getters that return the stored fields unchanged.
 */
#pragma once

#include <span>

#include "quarnel/Export.h"

namespace quarnel::codecs::mpeg2 {

/// A group-of-pictures header (ISO/IEC 13818-2, 6.2.2.6). The time code is as coded, unchecked.
class QUARNEL_API GOP {
public:
    bool getDropFrameFlag() const { return _dropFrame; }
    bool getClosedFlag() const { return _closed; }
    bool getBrokenLinkFlag() const { return _brokenLink; }
    unsigned char getHours() const { return _hours; }
    unsigned char getMinutes() const { return _minutes; }
    unsigned char getSeconds() const { return _seconds; }
    unsigned char getPictures() const { return _pictures; }

private:
    friend class StreamParser;

    bool parseHeader(std::span<const unsigned char> unit);

    // Everything starts at zero, so an object that was never parsed reads the same as a header
    // coded with time 0 and clear flags.
    bool _dropFrame = false;
    bool _closed = false;
    bool _brokenLink = false;
    unsigned char _hours = 0;
    unsigned char _minutes = 0;
    unsigned char _seconds = 0;
    unsigned char _pictures = 0;
};

}  // namespace quarnel::codecs::mpeg2
