/*
 * Times each stretch as a difference of Timer ticks, converted to float microseconds, and stop
 * adds that to the sum.
 */
#include "libs/numerics/timing/tsl_timer.h"

#include <ostream>

#include "libs/numerics/timing/Timer.h"

tsl_timer::tsl_timer(bool started) {
    if (started) start();
}

void tsl_timer::reset() {
    _running = false;
    _accumulated_us = 0.0f;
}

void tsl_timer::start() {
    reset();
    resume();
}

void tsl_timer::resume() {
    if (_running) return;
    _running = true;
    _start_ticks = Timer::ticks();
}

void tsl_timer::stop() {
    if (!_running) return;
    _accumulated_us += stretch_us();
    _running = false;
}

float tsl_timer::stretch_us() const {
    // The subtraction is done in integers, since a large tick count turned into float first would
    // lose the small difference.
    const auto ticks = static_cast<float>(Timer::ticks() - _start_ticks);
    return ticks / static_cast<float>(Timer::ticks_per_second()) * 1e6f;
}

std::ostream& operator<<(std::ostream& stream, const tsl_timer& timer) {
    return stream << "tsl_timer : " << timer.elapsed_ms() << " msec elapsed";
}
