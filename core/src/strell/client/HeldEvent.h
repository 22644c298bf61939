#pragma once

#include <chrono>

#include "quarnel/strell/protocol/Event.h"

namespace quarnel::strell {

/// A deep copy of an event, on its way to the application.
class HeldEvent {
public:
    using Clock = std::chrono::steady_clock;

    /// An empty payload counts as none.
    explicit HeldEvent(const Event& original);

    const Event& get() const { return _event; }
    Clock::time_point getArrival() const { return _arrival; }

private:
    Buffer _payload;
    Event _event;
    Clock::time_point _arrival = Clock::now();
};

}  // namespace quarnel::strell
