/*
 * Turns a format and an effort into codec settings, and works out the padding that holds a stream
 * to its minimum bit rate. The constructor enlarges a buffer that is too small before the base
 * class gets the format. stuffingAfter keeps a running balance between calls, so it must be called
 * once for each picture, in stream order.
 */
#include "plugins/libav/encoding/MPEGEncoding.h"

#include <algorithm>
#include <climits>
#include <cmath>

namespace quarnel::plugins {
namespace {

struct Refinement {
    double leastEffort;
    const char* option;
    const char* value;
};

constexpr Refinement kRefinements[] = {
    {0.0, "subq", "1"},     {0.25, "subq", "8"},      {0.65, "mbd", "bits"},   {0.75, "mbd", "rd"},
    {0.85, "trellis", "1"}, {0.95, "subcmp", "satd"}, {0.95, "dia_size", "2"},
};

/// A format whose buffer holds at least two pictures at the highest rate.
VideoFormat withWorkableBuffer(VideoFormat format) {
    if (format.frameRate.num > 0) {
        const auto twoPictures =
            2 * format.maximumBitRate * format.frameRate.den / format.frameRate.num;
        format.bufferBits = std::max(format.bufferBits, twoPictures);
    }
    return format;
}

}  // namespace

MPEGEncoding::MPEGEncoding(const char* encoderName, const VideoFormat& format,
                           std::int64_t minimumBitRate, double effort)
    : Encoding(encoderName, withWorkableBuffer(format)),
      _minimumBitRate(minimumBitRate),
      _effort(effort) {}

bool MPEGEncoding::configure(AVCodecContext& context) {
    // Allows endless groups, and the nearest frame rate that the syntax can express.
    context.strict_std_compliance = FF_COMPLIANCE_EXPERIMENTAL;
    context.bit_rate_tolerance = std::max(context.bit_rate_tolerance, context.rc_buffer_size);
    context.rc_initial_buffer_occupancy = context.rc_buffer_size / 4 * 3;
    // Each entry whose threshold is reached applies, and a later one replaces an earlier value: an
    // effort of 0.5 sets subq to 1, then to 8.
    for (const auto& [leastEffort, option, value] : kRefinements) {
        if (_effort >= leastEffort && !setOption(option, value)) return false;
    }
    return setOption("sc_threshold", std::to_string(INT_MAX));  // no key pictures at scene changes
}

std::size_t MPEGEncoding::stuffingAfter(std::size_t pictureBytes) {
    const double due = _minimumBitRate / av_q2d(format().frameRate);
    // A minimum of 3,000,000 at 25 pictures a second asks for 120,000 bits each. From a zero
    // balance, a picture of 10,000 bytes falls 40,000 bits short, which gives 5,000 bytes. The cap
    // keeps large pictures from saving up more than one buffer of credit.
    _bitsAhead = std::min<double>(_bitsAhead + 8.0 * pictureBytes - due, format().bufferBits);
    const double stuffing = std::ceil(std::max(-_bitsAhead, 0.0) / 8);
    _bitsAhead += 8 * stuffing;
    return static_cast<std::size_t>(stuffing);
}

}  // namespace quarnel::plugins
