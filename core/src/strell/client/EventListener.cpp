#include "quarnel/strell/client/EventListener.h"

#include <algorithm>

#include "core/src/strell/client/HeldEvent.h"
#include "core/src/strell/protocol/Routing.h"

namespace quarnel::strell {

namespace {

bool hasPayload(const Event& event) {
    const Buffer* payload = event.getPayload();
    return payload && payload->getReadOffset() + payload->getLength() > 0;
}

}  // namespace

HeldEvent::HeldEvent(const Event& original)
    : _event(original.getID(), hasPayload(original) ? &_payload : nullptr) {
    Routing::setNumber(_event, original.getNumber());
    Routing::setClassification(_event, original.getClassification());
    Routing::setType(_event, original.getType());
    Routing::setOrigin(_event, original.getOrigin());
    Routing::setOriginConduitNumber(_event, original.getOriginConduitNumber());
    Routing::setServiceID(_event, original.getServiceID());
    if (_event.getPayload()) original.getPayload()->copy(_payload);
}

bool EventListener::getEvent(unsigned int number, Event::TypeEnum type, Event& target) {
    const std::lock_guard lock(_mutex);
    const auto found = std::ranges::find_if(_events, [&](const auto& held) {
        return held->get().getNumber() == number && held->get().getType() == type;
    });
    if (found == _events.end() || !(*found)->get().copy(target)) return false;
    _events.erase(found);
    return true;
}

void EventListener::eventReceived(std::shared_ptr<HeldEvent> event) {
    {
        const std::lock_guard lock(_mutex);
        _events.push_back(event);
    }
    eventAvailable(event->get().getNumber(), event->get().getType());
}

}  // namespace quarnel::strell
