/*
 * Ties a media handler to the conduit it serves and supplies plain defaults for its notifications.
 * attach() stores the conduit pointer and then runs initialize(), detach() clears it, and the
 * methods that need the conduit read that one pointer. Events go out through the conduit, while
 * media updates and the end of media are passed to the listeners in its configuration. Where the
 * conduit is needed but absent, a call returns false, zero or an empty string, or does nothing.
 */
#include "quarnel/strell/client/ClientMediaHandler.h"

#include "core/src/strell/protocol/Routing.h"
#include "quarnel/strell/protocol/MediaListener.h"

namespace quarnel::strell {

namespace {

template <class Notify>
void notifyListeners(const ClientConduit* conduit, Notify notify) {
    if (!conduit) return;
    const ClientConfiguration& configuration = *conduit->getConfiguration();
    for (unsigned int index = 0; index < configuration.getNumberOfMediaListeners(); ++index) {
        if (MediaListener* listener = configuration.getMediaListener(index)) notify(*listener);
    }
}

}  // namespace

bool ClientMediaHandler::mediaSourceSet(bool) {
    return true;
}

bool ClientMediaHandler::mediaSourceSet(const MediaSource& source) {
    return mediaSourceSet(source.managesTiming());
}

void ClientMediaHandler::mediaAcquisitionDirectionSet(MediaSource::DirectionEnum) {}

void ClientMediaHandler::mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction,
                                                      unsigned long long) {
    mediaAcquisitionDirectionSet(direction);
}

void ClientMediaHandler::playbackSpeedSet(ClientConduit::PlaybackSpeedEnum) {}

unsigned int ClientMediaHandler::getConduitNumber() const {
    // One read of the pointer serves both the test and the use, since detach() may clear it in
    // between.
    const ClientConduit* conduit = _conduit;
    return conduit ? conduit->getNumber() : 0;
}

std::string ClientMediaHandler::getServiceID() const {
    const ClientConduit* conduit = _conduit;
    return conduit ? conduit->getConfiguration()->getServiceID() : "";
}

bool ClientMediaHandler::sendEvent(Event& event) {
    ClientConduit* conduit = _conduit;
    if (!conduit) return false;
    Routing::setClassification(event, Event::EXTERNAL);
    Routing::setOrigin(event, Event::CLIENT_MEDIA_HANDLER);
    return conduit->sendEvent(event);
}

void ClientMediaHandler::mediaUpdated(unsigned int index) {
    notifyListeners(_conduit, [index](MediaListener& listener) { listener.mediaUpdated(index); });
}

void ClientMediaHandler::endOfMedia() {
    notifyListeners(_conduit, [](MediaListener& listener) { listener.endOfMedia(); });
}

void ClientMediaHandler::detach() {
    // Runs while the pointer is still set, so the hook can still send events.
    conduitDetaching();
    _conduit = nullptr;
}

bool ClientMediaHandler::attach(ClientConduit* conduit) {
    ClientConduit* none = nullptr;
    // Only an unattached handler takes a conduit. The pointer is stored before initialize() so
    // that it can already be used there, and a failure undoes the attachment through detach(),
    // hook included.
    if (!conduit || !_conduit.compare_exchange_strong(none, conduit)) return false;
    if (initialize()) return true;
    detach();
    return false;
}

}  // namespace quarnel::strell
