#pragma once

#include <atomic>
#include <list>
#include <map>
#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/DataSource.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"
#include "quarnel/strell/protocol/CommandHandler.h"
#include "quarnel/strell/protocol/Event.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

class Archive;
class MediaDestination;
class ServerConduit;

/// Receives the media of a server conduit. The base records every byte and copies it to the
/// conduit's destinations. The media operations are called on the conduit's acquisition thread.
class QUARNEL_API ServerMediaHandler : public CommandHandler {
public:
    /// `dataSource` is borrowed and may be null. A `maximumSliceLength` of 0 never starts a slice.
    ServerMediaHandler(DataSource* dataSource, const std::string& archiveExtension,
                       unsigned int maximumSliceLength);

    /// Called when the conduit is attached.
    virtual bool initialize() { return true; }
    /// Names the first slice of an archive with a master file; empty leaves that to the archive.
    virtual std::string getArchiveSliceFilename(const ArchiveInformation&) { return {}; }

    /// Takes `lengthRead` bytes, in reverse off the end of `data`; the rest is offered again.
    /// `archive` is null unless the conduit records. `offsetAdjustment` moves the conduit's offset
    /// further, for bytes that the handler has added. False stops the acquisition with an event.
    virtual bool receiveMedia(const unsigned char* data, unsigned int length,
                              unsigned long long offset, unsigned int& lengthRead, Archive* archive,
                              unsigned long long& offsetAdjustment);
    /// What the conduit calls: writes to the destinations, then calls the form above. Setting
    /// `stop` ends the acquisition quietly.
    virtual bool receiveMedia(const unsigned char* data, unsigned int length,
                              unsigned long long offset, unsigned int& lengthRead, Archive* archive,
                              unsigned long long& offsetAdjustment,
                              std::list<MediaDestination*>& destinations, bool endOfMedia,
                              bool& stop);
    virtual unsigned int getMediaAcquisitionThreadStackSize() { return 1048576; }

    /// False refuses the source.
    virtual bool mediaSourceSet(ArchiveInformation& archive, bool managesTiming);
    /// What the conduit calls; it calls the form above.
    virtual bool mediaSourceSet(const MediaSource& source, bool archive,
                                ArchiveInformation& archiveInformation);
    virtual void mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction,
                                              unsigned long long offset);
    virtual void mediaAcquisitionStarted() {}
    virtual void mediaAcquisitionStopped() {}

    /// The settings are for the time before the conduit is given a source.
    DataSource* getDataSource() const { return _dataSource; }
    void setDataSource(DataSource* dataSource) { _dataSource = dataSource; }
    std::string getArchiveExtension() const { return _archiveExtension; }
    void setArchiveExtension(const std::string& extension) { _archiveExtension = extension; }
    unsigned int getMaximumSliceLength() const { return _maximumSliceLength; }
    void setMaximumSliceLength(unsigned int bytes) { _maximumSliceLength = bytes; }
    bool getUseMasterFile() const { return _useMasterFile; }
    void setUseMasterFile(bool enabled) { _useMasterFile = enabled; }
    /// The directory of new archives; while there is none, the archive manager's holds.
    bool getArchivesHome(std::string& directory) const;
    void setArchivesHome(const std::string& directory) { _archivesHome = directory; }
    void clearArchivesHome() { _archivesHome.reset(); }

    /// 0 and empty while detached.
    unsigned int getConduitNumber() const;
    std::string getServiceID() const;

protected:
    /// Null while detached. Its operations that wait for the acquisition thread fail on that
    /// thread, which must not detach it either.
    ServerConduit* getConduit() const { return _conduit; }
    /// Sends a copy to every client.
    bool sendEvent(Event& event);

private:
    friend class ServerConfiguration;

    bool attach(ServerConduit* conduit);
    void detach();
    void noteMissed(const MediaDestination* destination, unsigned int length);

    DataSource* _dataSource;
    std::string _archiveExtension;
    unsigned int _maximumSliceLength;
    bool _useMasterFile = false;
    std::optional<std::string> _archivesHome;
    std::atomic<ServerConduit*> _conduit = nullptr;
    /// The bytes that each destination has missed, while it misses any.
    std::map<const MediaDestination*, unsigned long long> _missed;
};

}  // namespace quarnel::strell
