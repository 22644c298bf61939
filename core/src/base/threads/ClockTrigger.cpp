/*
 * Paces a caller by sleeping up to the next period, counted from the wait that follows a restart
 * and returns at once.
 */
#include "quarnel/base/ClockTrigger.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <thread>

namespace quarnel {

namespace {

using Milliseconds = std::chrono::duration<double, std::milli>;

double now() {
    return Milliseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void sleepUntil(double time) {
    constexpr double kLongestSleep = 60'000;  // Keeps any period within the system's range.
    for (double left = time - now(); left > 0; left = time - now()) {
        std::this_thread::sleep_for(Milliseconds(std::min(left, kLongestSleep)));
    }
}

}  // namespace

void ClockTrigger::wait() {
    if (!(_period > 0)) return;
    if (_restart) {
        _restart = false;
        _lastTrigger = now();
        return;
    }
    // Skips missed periods: with period 10, last trigger 100 and time 137, it moves to 130 and the
    // wait ends at 140. Catching up would aim at 110 and return at once.
    if (!_catchUp) _lastTrigger += std::trunc((now() - _lastTrigger) / _period) * _period;
    _lastTrigger += _period;
    sleepUntil(_lastTrigger);
}

double ClockTrigger::getPeriodsBehind() const {
    return _period > 0 ? (now() - _lastTrigger) / _period : 0;
}

}  // namespace quarnel
