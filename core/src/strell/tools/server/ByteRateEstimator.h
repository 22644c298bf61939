#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "quarnel/codecs/mpeg2/systems/PESPacket.h"
#include "quarnel/strell/protocol/Playback.h"

namespace quarnel::strell::tools {

/// Estimates the rate at which an MPEG-2 stream is to be delivered, from the payload between its
/// latest pictures. The estimate errs on the low side, and is raised while the delivery lags behind
/// the pictures' times.
class ByteRateEstimator {
public:
    /// Takes every PES packet; only those of the video that is `timed` tell the time.
    void addPacket(const codecs::mpeg2::PESPacket& packet, bool timed);
    /// Follows the packets of each block.
    void addBlock(unsigned int length);

    /// In bytes per second; 0 while unknown.
    unsigned int byteRate() const { return _rate.value_or(0); }
    /// Of the last picture; 0 before the first.
    std::uint64_t lastPTS() const { return _run.lastPTS; }

    /// After a pause or a turn. The rate stays until there is a new one.
    void restart() { _run = {}; }
    void setSpeed(PlaybackSpeedEnum speed);

private:
    struct Sample {
        std::uint64_t pts;
        std::uint64_t bytes;
    };

    /// A picture, and the clock's ticks when it was delivered.
    struct Reference {
        std::uint64_t pts;
        unsigned int ticks;
    };

    /// What is measured over one unbroken stretch of delivery.
    struct Run {
        std::uint64_t lastPTS = 0;
        std::uint64_t bytesSincePTS = 0;
        std::uint64_t totalBytes = 0;
        std::uint64_t payloadBytes = 0;
        std::vector<Sample> samples;
        std::optional<Reference> reference;
    };

    void beginPicture(std::uint64_t pts);
    void estimate();
    void catchUp();

    Run _run;
    std::optional<unsigned int> _rate;
    PlaybackSpeedEnum _speed = SPEED_1X;
};

}  // namespace quarnel::strell::tools
