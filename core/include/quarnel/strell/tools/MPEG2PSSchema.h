#pragma once

#include <vector>

#include "quarnel/Export.h"
#include "quarnel/strell/server/Schema.h"

namespace quarnel::strell::tools {

class MPEG2PSClientMediaHandler;
class MPEG2PSServerMediaHandler;

/// The media type of MPEG-2 program streams. An application derives from it to name the service.
class QUARNEL_API MPEG2PSSchema : public Schema {
public:
    Service* allocateService(Server* server) override;
    /// Deletes the service's processor factory too.
    void deallocateService(Service* service) override;

    ServerConfiguration* allocateServerConfiguration(Server* server) override;
    /// Around a handler of the application's own.
    ServerConfiguration* allocateServerConfiguration(MPEG2PSServerMediaHandler* handler);
    /// Deletes the configuration's handler too.
    void deallocateServerConfiguration(ServerConfiguration* configuration) override;

    /// The caller deletes it; the handler and the listeners are borrowed.
    ClientConfiguration* allocateClientConfiguration(MPEG2PSClientMediaHandler* handler,
                                                     const std::vector<MediaListener*>& listeners);
};

}  // namespace quarnel::strell::tools
