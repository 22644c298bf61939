#pragma once

#include <list>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/strell/server/Schema.h"

namespace quarnel::strell::tools {

class MPEG2TSClientMediaHandler;
class MPEG2TSServerMediaHandler;

/// The media type of MPEG-2 transport streams. An application derives from it to name the service.
class QUARNEL_API MPEG2TSSchema : public Schema {
public:
    Service* allocateService(Server* server) override;
    /// The same with a store for annotations, which is borrowed. To have them delivered, a subclass
    /// builds its service around its own `MPEG2TSMediaProcessorFactory`.
    Service* allocateService(Server* server, AnnotationPayloadArchive* archive,
                             unsigned short annotationPID, std::list<std::string> dataTables);
    /// Deletes the service's processor factory too.
    void deallocateService(Service* service) override;

    ServerConfiguration* allocateServerConfiguration(Server* server) override;
    /// Around a handler of the application's own.
    ServerConfiguration* allocateServerConfiguration(MPEG2TSServerMediaHandler* handler);
    /// Deletes the configuration's handler too.
    void deallocateServerConfiguration(ServerConfiguration* configuration) override;

    /// The caller deletes it; the handler and the listeners are borrowed.
    ClientConfiguration* allocateClientConfiguration(MPEG2TSClientMediaHandler* handler,
                                                     const std::vector<MediaListener*>& listeners);
};

}  // namespace quarnel::strell::tools
