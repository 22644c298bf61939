#pragma once

#include <list>
#include <memory>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/ArchiveID.h"

namespace quarnel::strell {

class AnnotationManager;
class AnnotationPayloadArchive;
class ArchiveManager;

/// What the archive store asks of the server that it works for; `Server` is one. The store calls
/// from any thread, and while it holds its own locks.
class QUARNEL_API ArchiveHost {
public:
    /// Where a service keeps the rows that belong to its archives.
    struct ServiceStorage {
        std::list<std::string> dataTables;
        AnnotationPayloadArchive* payloadArchive = nullptr;
    };

    virtual ~ArchiveHost() = default;

    /// Either may be null.
    virtual ArchiveManager* getArchiveManager() = 0;
    virtual AnnotationManager* getAnnotationManager() = 0;
    /// False when the service is not loaded.
    virtual bool getServiceStorage(ServiceStorage& storage, const std::string& serviceID) = 0;

    /// Between an archive and the conduit that records it; false when there is no such recording.
    virtual bool mapArchiveToConduit(unsigned int& conduitNumber, const ArchiveID& archive) = 0;
    virtual bool mapConduitToArchive(ArchiveID& archive, unsigned int conduitNumber) = 0;
    /// How far the conduit has got, in bytes.
    virtual bool getConduitOffset(unsigned long long& offset, unsigned int conduitNumber) = 0;
    /// True while the archive is being delivered.
    virtual bool isArchiveOpen(const ArchiveID& archive) = 0;

protected:
    /// Makes this the server of `manager`, which can do nothing before.
    void adopt(AnnotationManager& manager);
    /// While it rests, the adopted manager loads nothing and does nothing on its own. Its thread
    /// calls this object, so a host that may go first has it rest in the destructor. Does nothing
    /// when the manager is gone, or has another server by now.
    void setResting(bool isResting);

private:
    std::weak_ptr<AnnotationManager> _annotations;
};

}  // namespace quarnel::strell
