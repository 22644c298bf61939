#pragma once

#include <list>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/strell/server/ServerConfiguration.h"
#include "quarnel/strell/server/Service.h"

namespace quarnel::strell {

class ClientConfiguration;
class ClientMediaHandler;
class Control;
class MediaListener;
class Server;

/// Describes one type of media, and makes the objects that handle it.
///
/// A schema plug-in is a shared library that exports `extern "C" Schema* allocateSchema()`. The
/// server owns the schema that this returns.
class QUARNEL_API Schema {
public:
    virtual ~Schema() = default;

    virtual std::string getServiceID() const = 0;
    /// Whether the sample holds this schema's media. The base recognises nothing.
    virtual bool detect(Buffer& sample);

    virtual Service* allocateService(Server* server) = 0;
    virtual void deallocateService(Service* service) = 0;
    virtual ServerConfiguration* allocateServerConfiguration(Server* server) = 0;
    virtual void deallocateServerConfiguration(ServerConfiguration* configuration) = 0;

protected:
    Schema() = default;

    /// Each makes a new object with this schema's service ID, which is freed with `delete` and
    /// only borrows what it is given.
    Service* allocateService(CommandHandler* handler, MediaProcessorFactory* factory,
                             AnnotationPayloadArchive* archive,
                             const std::list<std::string>& dataTables);
    ServerConfiguration* allocateServerConfiguration(ServerMediaHandler* handler);
    ClientConfiguration* allocateClientConfiguration(ClientMediaHandler* handler,
                                                     const std::vector<Control*>& controls,
                                                     const std::vector<MediaListener*>& listeners);
};

}  // namespace quarnel::strell
