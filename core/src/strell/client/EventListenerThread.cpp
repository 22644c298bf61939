#include "core/src/strell/client/EventListenerThread.h"

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/Logger.h"
#include "quarnel/strell/client/Client.h"
#include "quarnel/strell/client/ClientConduit.h"
#include "quarnel/strell/client/EventListener.h"

namespace quarnel::strell {

namespace {

void logInternal(const std::string& news) {
    Logger::log("Internal Event - " + news);
}

/// Leaves the payload unread, for the application.
template <class... Fields>
bool peekPayload(const Event& event, Fields&... fields) {
    Buffer* payload = event.getPayload();
    if (!payload || !BufferDeserializer(payload).deserializeAll(fields...)) return false;
    payload->reset();
    return true;
}

}  // namespace

void EventListenerThread::setListener(EventListener* listener) {
    const std::lock_guard lock(_listenerMutex);
    _listener = listener;
}

void EventListenerThread::stop() {
    _isStopping = true;
    _queue.close();
    waitUntilInactive();
}

void EventListenerThread::run() {
    while (const auto event = _queue.pop().message) {
        if (_isStopping) return;
        if (!handle(*event)) continue;
        const std::lock_guard lock(_listenerMutex);
        if (_listener) _listener->eventReceived(event);
    }
}

bool EventListenerThread::handle(const HeldEvent& held) {
    const Event& event = held.get();
    if (event.getClassification() != Event::INTERNAL) {
        Logger::log("External Event - ID = " + std::to_string(event.getID()));
        return true;
    }

    // The server's acquisition errors carry the number of one of its conduits, not one of ours.
    const Reaction acquisitionError =
        event.getType() == Event::CLIENT ? &ClientConduit::handleAcquisitionError : nullptr;
    switch (event.getID()) {
        case Event::SERVER_SHUTDOWN:
            logInternal("Server shutdown");
            _client.handleServerShutdown(held.getArrival());
            return true;
        case Event::SERVER_CONNECTION_LOST:
            logInternal("Server connection lost");
            _client.handleServerShutdown(held.getArrival());
            return true;
        case Event::END_OF_MEDIA:
            tellConduit(held, "End of media", nullptr);
            _client.withConduit(event.getOriginConduitNumber(), [&](ClientConduit& conduit) {
                unsigned long long length;
                const bool isKnown = peekPayload(event, length);
                conduit.handleEndOfMedia(held.getArrival(),
                                         isKnown ? std::optional(length) : std::nullopt);
            });
            return true;
        case Event::MEDIA_DELIVERY_ERROR:
            tellConduit(held, "Media delivery error", &ClientConduit::handleMediaDeliveryError);
            return true;
        case Event::MEDIA_ACQUISITION_ERROR:
            tellConduit(held, "Media acquisition error", acquisitionError);
            return true;
        case Event::MEDIA_HANDLING_ERROR:
            tellConduit(held, "Media handling error", acquisitionError);
            return true;
        default: return handleReport(event);
    }
}

bool EventListenerThread::handleReport(const Event& event) {
    unsigned int serverConduit = 0;
    std::string serviceID;
    unsigned long long freeSpace = 0;
    switch (event.getID()) {
        case Event::SERVER_UDP_MEDIA_SOURCE_ADDED:
            if (!peekPayload(event, serverConduit, serviceID)) return false;
            logInternal("Server UDP media source added (ServerConduit " +
                        std::to_string(serverConduit) + " - " + serviceID + ")");
            return true;
        case Event::SERVER_UDP_MEDIA_SOURCE_REMOVED:
            if (!peekPayload(event, serverConduit)) return false;
            logInternal("Server UDP media source removed (ServerConduit " +
                        std::to_string(serverConduit) + ")");
            _client.serverUDPMediaSourceRemoved(serverConduit);
            return true;
        case Event::LOW_DISK_SPACE:
            if (!peekPayload(event, freeSpace)) return false;
            logInternal("Low disk space (" + std::to_string(freeSpace) + " kB remaining)");
            return true;
        default: return false;
    }
}

void EventListenerThread::tellConduit(const HeldEvent& held, const char* news, Reaction reaction) {
    const unsigned int number = held.get().getOriginConduitNumber();
    logInternal(news + (" (ClientConduit " + std::to_string(number) + ")"));
    if (!reaction) return;
    _client.withConduit(number,
                        [&](ClientConduit& conduit) { (conduit.*reaction)(held.getArrival()); });
}

}  // namespace quarnel::strell
