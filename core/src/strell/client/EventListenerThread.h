#pragma once

#include <atomic>
#include <mutex>

#include "core/src/strell/client/HeldEvent.h"
#include "quarnel/base/Thread.h"
#include "quarnel/strell/protocol/ThreadMessageQueue.h"

namespace quarnel::strell {

class Client;
class ClientConduit;
class EventListener;

/// Acts on a client's events, one after another, and hands them to the application.
class EventListenerThread : public Thread {
public:
    explicit EventListenerThread(Client& client) : _client(client) {}

    void setListener(EventListener* listener);
    /// Queues a copy.
    void post(const Event& event) { _queue.push(std::make_shared<HeldEvent>(event)); }
    /// Drops the events that are still queued, and all later ones.
    void stop();

private:
    using Reaction = void (ClientConduit::*)(HeldEvent::Clock::time_point);

    void run() override;
    /// Whether the application is to see the event.
    bool handle(const HeldEvent& held);
    bool handleReport(const Event& event);
    void tellConduit(const HeldEvent& held, const char* news, Reaction reaction);

    Client& _client;
    ThreadMessageQueue<HeldEvent> _queue;
    std::atomic<bool> _isStopping = false;
    std::recursive_mutex _listenerMutex;  ///< A listener may take itself away.
    EventListener* _listener = nullptr;
};

}  // namespace quarnel::strell
