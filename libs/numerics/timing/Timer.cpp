/*
 * A stopwatch on the steady clock that adds up the spans between resume() and stop(). start()
 * discards the sum, while resume() adds to it.
 */
#include "libs/numerics/timing/Timer.h"

#include <chrono>
#include <ostream>

using Clock = std::chrono::steady_clock;

Timer::Timer(bool started) {
    if (started) start();
}

void Timer::reset() {
    _running = false;
    _accumulated_us = 0.0;
}

void Timer::start() {
    reset();
    resume();
}

void Timer::resume() {
    // Resuming a running timer must not move its start, or the open span would be lost.
    if (_running) return;
    _running = true;
    _start_us = now_us();
}

void Timer::stop() {
    if (!_running) return;
    _accumulated_us += now_us() - _start_us;
    _running = false;
}

float Timer::elapsed_us() const {
    // Narrowed only after the subtraction, since a float cannot hold every whole microsecond
    // beyond about 17 seconds.
    return static_cast<float>(_accumulated_us + (_running ? now_us() - _start_us : 0.0));
}

// Dividing first matters: nanosecond ticks times a million overflow within hours of start-up.
double Timer::now_s() {
    return static_cast<double>(ticks()) / static_cast<double>(ticks_per_second());
}

double Timer::now_ms() {
    return now_s() * 1e3;
}

double Timer::now_us() {
    return now_s() * 1e6;
}

std::int64_t Timer::ticks() {
    return Clock::now().time_since_epoch().count();
}

std::int64_t Timer::ticks_per_second() {
    return Clock::period::den / Clock::period::num;
}

std::ostream& operator<<(std::ostream& stream, const Timer& timer) {
    return stream << "Timer : " << timer.elapsed_ms() << "ms";
}
