#pragma once

#include <list>
#include <string>

#include "quarnel/Export.h"

namespace quarnel::strell {

class AnnotationPayloadArchive;
class CommandHandler;
class MediaProcessorFactory;

/// What a server offers for one type of media. All three objects are borrowed and may be null.
class QUARNEL_API Service {
public:
    Service(const std::string& id, CommandHandler* handler, MediaProcessorFactory* factory,
            AnnotationPayloadArchive* archive, const std::list<std::string>& dataTables)
        : _id(id), _handler(handler), _factory(factory), _archive(archive), _tables(dataTables) {}
    Service(const Service&) = default;
    Service& operator=(const Service&) = default;
    virtual ~Service() = default;

    std::string getID() const { return _id; }
    /// Answers the external commands that clients address to the service.
    CommandHandler* getCommandHandler() const { return _handler; }
    /// Without one, the service's archives cannot be played.
    MediaProcessorFactory* getMediaProcessorFactory() const { return _factory; }
    /// Without one, they cannot be annotated.
    AnnotationPayloadArchive* getAnnotationPayloadArchive() const { return _archive; }
    /// Replaces the list by the service's own tables, each of which has an ARCHIVE_ID column.
    void getDataTables(std::list<std::string>& tables) const { tables = _tables; }

private:
    std::string _id;
    CommandHandler* _handler;
    MediaProcessorFactory* _factory;
    AnnotationPayloadArchive* _archive;
    std::list<std::string> _tables;
};

}  // namespace quarnel::strell
