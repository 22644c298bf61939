#pragma once

#include <cstdint>
#include <iosfwd>

/// A single-precision wall-clock stopwatch. While it runs it reads the current stretch alone;
/// once stopped, the sum of all stretches.
class tsl_timer {
public:
    explicit tsl_timer(bool started = false);

    /// Stops and forgets what was measured.
    void reset();
    /// Starts again from zero.
    void start();
    /// Goes on adding to what was measured.
    void resume();
    void stop();

    float elapsed_s() const { return elapsed_us() * 0.000001f; }
    float elapsed_ms() const { return elapsed_us() * 0.001f; }
    float elapsed_us() const { return _running ? stretch_us() : _accumulated_us; }

private:
    float stretch_us() const;

    bool _running = false;
    std::int64_t _start_ticks = 0;
    float _accumulated_us = 0.0f;
};

std::ostream& operator<<(std::ostream& stream, const tsl_timer& timer);
