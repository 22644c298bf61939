#pragma once

#include <cstdint>
#include <iosfwd>

/// A wall-clock stopwatch. Its readings include the stretch that is still running.
class Timer {
public:
    explicit Timer(bool started = false);

    /// Stops and forgets what was measured.
    void reset();
    /// Starts again from zero.
    void start();
    /// Goes on adding to what was measured.
    void resume();
    void stop();

    float elapsed_s() const { return elapsed_us() * 0.000001f; }
    float elapsed_ms() const { return elapsed_us() * 0.001f; }
    float elapsed_us() const;

    /// A monotonic clock with an arbitrary origin. Safe to read from any thread.
    static double now_s();
    static double now_ms();
    static double now_us();
    static std::int64_t ticks();
    static std::int64_t ticks_per_second();
    static std::int64_t query_ticks_per_second() { return ticks_per_second(); }

private:
    bool _running = false;
    double _start_us = 0.0;
    double _accumulated_us = 0.0;
};

std::ostream& operator<<(std::ostream& stream, const Timer& timer);
