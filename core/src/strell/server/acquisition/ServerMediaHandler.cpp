#include "quarnel/strell/server/ServerMediaHandler.h"

#include <algorithm>

#include "core/src/strell/protocol/CommandIntake.h"
#include "core/src/strell/protocol/Log.h"
#include "core/src/strell/protocol/Outcome.h"
#include "core/src/strell/protocol/Routing.h"
#include "quarnel/strell/database/Archive.h"
#include "quarnel/strell/media/MediaDestination.h"
#include "quarnel/strell/server/ServerConduit.h"
#include "quarnel/strell/server/ServerConfiguration.h"

namespace quarnel::strell {

ServerMediaHandler::ServerMediaHandler(DataSource* dataSource, const std::string& archiveExtension,
                                       unsigned int maximumSliceLength)
    : _dataSource(dataSource),
      _archiveExtension(archiveExtension),
      _maximumSliceLength(maximumSliceLength) {}

bool ServerMediaHandler::receiveMedia(const unsigned char* data, unsigned int length,
                                      unsigned long long, unsigned int& lengthRead,
                                      Archive* archive, unsigned long long& offsetAdjustment) {
    lengthRead = length;
    offsetAdjustment = 0;
    if (length == 0 || !archive) return true;
    const bool isSliceFull =
        _maximumSliceLength != 0 && archive->getCurrentSliceLength() >= _maximumSliceLength;
    return (!isSliceFull || archive->newSlice()) && archive->write(data, length);
}

bool ServerMediaHandler::receiveMedia(const unsigned char* data, unsigned int length,
                                      unsigned long long offset, unsigned int& lengthRead,
                                      Archive* archive, unsigned long long& offsetAdjustment,
                                      std::list<MediaDestination*>& destinations, bool,
                                      bool& stop) {
    lengthRead = length;
    offsetAdjustment = 0;
    stop = false;
    if (length == 0) return true;
    for (MediaDestination* destination : destinations) {
        unsigned int written = 0;
        if (!destination) continue;
        destination->write(data, length, written, false);
        noteMissed(destination, length - std::min(written, length));
    }
    return receiveMedia(data, length, offset, lengthRead, archive, offsetAdjustment);
}

/// Live media does not wait for a slow receiver, but whoever runs the server has to hear of it.
void ServerMediaHandler::noteMissed(const MediaDestination* destination, unsigned int length) {
    constexpr ClassLog kLog{"ServerMediaHandler"};
    const auto missed = _missed.find(destination);
    if (length == 0) {
        if (missed == _missed.end()) return;
        kLog.note("receiveMedia",
                  "A media destination has missed " + std::to_string(missed->second) + " bytes.");
        _missed.erase(missed);
    } else if (missed == _missed.end()) {
        kLog.note("receiveMedia", "A media destination does not take all of the media.");
        _missed[destination] = length;
    } else {
        missed->second += length;
    }
}

bool ServerMediaHandler::mediaSourceSet(ArchiveInformation&, bool) {
    return true;
}

bool ServerMediaHandler::mediaSourceSet(const MediaSource& source, bool,
                                        ArchiveInformation& archiveInformation) {
    return mediaSourceSet(archiveInformation, source.managesTiming());
}

void ServerMediaHandler::mediaAcquisitionDirectionSet(MediaSource::DirectionEnum,
                                                      unsigned long long) {}

bool ServerMediaHandler::getArchivesHome(std::string& directory) const {
    if (_archivesHome) directory = *_archivesHome;
    return _archivesHome.has_value();
}

unsigned int ServerMediaHandler::getConduitNumber() const {
    const ServerConduit* conduit = _conduit;
    return conduit ? conduit->getNumber() : 0;
}

std::string ServerMediaHandler::getServiceID() const {
    const ServerConduit* conduit = _conduit;
    return conduit ? conduit->getConfiguration()->getServiceID() : std::string();
}

bool ServerMediaHandler::sendEvent(Event& event) {
    ServerConduit* conduit = _conduit;
    if (!conduit) return false;
    Routing::setClassification(event, Event::EXTERNAL);
    Routing::setOrigin(event, Event::SERVER_MEDIA_HANDLER);
    return conduit->sendEvent(event);
}

bool ServerMediaHandler::attach(ServerConduit* conduit) {
    ServerConduit* none = nullptr;
    if (!_conduit.compare_exchange_strong(none, conduit)) return false;
    if (initialize()) return true;
    _conduit = nullptr;
    return false;
}

void ServerMediaHandler::detach() {
    CommandIntake::drain(*this);
    _conduit = nullptr;
}

}  // namespace quarnel::strell
