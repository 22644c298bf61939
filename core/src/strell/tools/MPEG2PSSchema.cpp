/*
 * Assembles the service and the configurations for MPEG-2 program streams from parts created here
 * or passed in. Each service or server configuration must go back through its matching deallocate
 * method, which also deletes the factory or handler inside it.
 */
#include "quarnel/strell/tools/MPEG2PSSchema.h"

#include "core/src/strell/tools/SchemaParts.h"
#include "quarnel/strell/server/Server.h"
#include "quarnel/strell/tools/MPEG2PSClientMediaHandler.h"
#include "quarnel/strell/tools/MPEG2PSMediaProcessorFactory.h"
#include "quarnel/strell/tools/MPEG2PSServerMediaHandler.h"

namespace quarnel::strell::tools {

Service* MPEG2PSSchema::allocateService(Server*) {
    return Schema::allocateService(nullptr, new MPEG2PSMediaProcessorFactory, nullptr, {});
}

void MPEG2PSSchema::deallocateService(Service* service) {
    deleteWithFactory(service);
}

ServerConfiguration* MPEG2PSSchema::allocateServerConfiguration(Server* server) {
    return allocateServerConfiguration(new MPEG2PSServerMediaHandler(dataSourceOf(server)));
}

// The handler is deleted along with the configuration, so it must come from `new` and belong to no
// one else.
ServerConfiguration* MPEG2PSSchema::allocateServerConfiguration(
    MPEG2PSServerMediaHandler* handler) {
    // Unqualified, this call would choose the same overload again and never end.
    return Schema::allocateServerConfiguration(handler);
}

void MPEG2PSSchema::deallocateServerConfiguration(ServerConfiguration* configuration) {
    deleteWithHandler(configuration);
}

ClientConfiguration* MPEG2PSSchema::allocateClientConfiguration(
    MPEG2PSClientMediaHandler* handler, const std::vector<MediaListener*>& listeners) {
    return Schema::allocateClientConfiguration(handler, {}, listeners);
}

}  // namespace quarnel::strell::tools
