#include "quarnel/strell/server/ServerMediaHandler.h"

#include "core/src/strell/protocol/CommandIntake.h"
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
        if (destination) destination->write(data, length, written, false);
    }
    return receiveMedia(data, length, offset, lengthRead, archive, offsetAdjustment);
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
