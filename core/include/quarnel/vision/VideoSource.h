#pragma once

#include <cstdint>

#include "quarnel/Export.h"

namespace quarnel {
class Image;
}

namespace quarnel::vision {

/// Decoded frames, in order or by their time. Every failure is a status: nothing throws.
///
/// Each frame goes into the caller's `image`, and its presentation time, in the source's own ticks,
/// into `timestamp` (0 when it has none).
class QUARNEL_API VideoSource {
public:
    enum StatusEnum : int {
        SUCCESS = 0,
        ERROR_OCCURRED = 1,  ///< An internal step failed, such as analysing the stream.
        NOT_INITIALIZED = 2,
        FILE_ERROR = 3,
        UNSUPPORTED_STREAM = 4,  ///< No video of a supported kind, here or at all.
        MEMORY_ERROR = 5,
        ALREADY_INITIALIZED = 6,
        DECODER_NOT_FOUND = 7,
        DECODE_ERROR = 8,       ///< The decoder refused the data, or a seek found no time.
        END_OF_STREAM = 9,      ///< The end of the input or of the bounds.
        INVALID_ARGUMENT = 10,  ///< Negative, reversed, out of bounds or not in the input.
    };

    VideoSource() = default;
    VideoSource(const VideoSource&) = default;
    VideoSource& operator=(const VideoSource&) = default;
    virtual ~VideoSource();

    /// Opens and analyses the input.
    virtual StatusEnum initialize() = 0;
    /// Closes the input; `initialize` may follow.
    virtual void reset() = 0;
    virtual bool isInitialized() const = 0;

    /// Restricts reading to a stretch, in the source's own units of position or in seconds from the
    /// beginning, and goes to its start. An `end` of 0 is the end of the input.
    virtual StatusEnum setBounds(std::uint64_t start, std::uint64_t end) = 0;
    virtual StatusEnum setBounds(double start, double end) = 0;

    /// Of the input or its bounded stretch; 0 when it is not known.
    virtual double getDurationSeconds() const = 0;
    virtual unsigned int getTimestampTicksPerSecond() const = 0;
    virtual unsigned int getTimestampTicksPerFrame() const = 0;

    /// Passes over `skip` frames and gives the one after them.
    virtual StatusEnum getNextImage(Image& image, std::uint64_t& timestamp, int skip) = 0;
    /// The first frame at or after `target`. `getNextImage` goes on from there.
    virtual StatusEnum getImageAtTimestamp(Image& image, std::uint64_t& timestamp,
                                           std::uint64_t target) = 0;
    /// The same for a time from the beginning of the input or of its bounded stretch.
    virtual StatusEnum getImageAtTime(Image& image, std::uint64_t& timestamp, double seconds) = 0;
};

}  // namespace quarnel::vision
