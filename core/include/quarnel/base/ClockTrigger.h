#pragma once

#include "quarnel/Export.h"

namespace quarnel {

/// Paces one thread's loop to a fixed period, in milliseconds, without drift. A loop that falls
/// behind either runs without pause until it has caught up, or drops the periods that it missed.
class QUARNEL_API ClockTrigger {
public:
    ClockTrigger(double period, bool catchUp) : _period(period), _catchUp(catchUp) {}

    double getPeriod() const { return _period; }
    void setPeriod(double period) { _period = period; }
    void enableCatchUp() { _catchUp = true; }
    void disableCatchUp() { _catchUp = false; }

    /// Makes the next `wait`, like the first, return at once and begin a new schedule.
    void reset() { _restart = true; }
    /// Returns at the next trigger time; at once when the period is not positive.
    void wait();
    /// The time since the last trigger, in periods.
    double getPeriodsBehind() const;

private:
    double _period;
    bool _catchUp;
    bool _restart = true;
    double _lastTrigger = 0;
};

}  // namespace quarnel
