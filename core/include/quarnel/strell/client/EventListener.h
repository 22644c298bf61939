#pragma once

#include <list>
#include <memory>
#include <mutex>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/Event.h"

namespace quarnel::strell {

class HeldEvent;

/// Keeps the events of a `Client` until the application takes them.
class QUARNEL_API EventListener {
public:
    EventListener() = default;
    EventListener(const EventListener&) = delete;
    EventListener& operator=(const EventListener&) = delete;
    virtual ~EventListener() = default;

    /// Called on the client's event thread, after the client has acted on the event. Later events
    /// wait until it returns.
    virtual void eventAvailable(unsigned int number, Event::TypeEnum type) = 0;

    /// Copies an event into `target`, and forgets it. False when there is no such event, and when
    /// `target` has no buffer for its payload.
    bool getEvent(unsigned int number, Event::TypeEnum type, Event& target);

private:
    friend class EventListenerThread;

    void eventReceived(std::shared_ptr<HeldEvent> event);

    std::mutex _mutex;
    std::list<std::shared_ptr<HeldEvent>> _events;
};

}  // namespace quarnel::strell
