/*
 * Assembles the service and the configurations for MPEG-2 transport streams. The short overloads
 * supply defaults and pass on to the longer ones, which call the base class. What they allocate
 * must go back through the matching deallocate method, since that also deletes the factory or
 * handler.
 */
#include "quarnel/strell/tools/MPEG2TSSchema.h"

#include "core/src/strell/tools/SchemaParts.h"
#include "quarnel/strell/server/Server.h"
#include "quarnel/strell/tools/MPEG2TSClientMediaHandler.h"
#include "quarnel/strell/tools/MPEG2TSMediaProcessorFactory.h"
#include "quarnel/strell/tools/MPEG2TSServerMediaHandler.h"

namespace quarnel::strell::tools {

// Defaults to no annotation archive, a PID of 0 and no data tables.
Service* MPEG2TSSchema::allocateService(Server* server) {
    return allocateService(server, nullptr, 0, {});
}

Service* MPEG2TSSchema::allocateService(Server* server, AnnotationPayloadArchive* archive,
                                        unsigned short annotationPID,
                                        std::list<std::string> dataTables) {
    // The server and the PID go only to the factory; the archive and the tables go to the base
    // class.
    return Schema::allocateService(nullptr, new MPEG2TSMediaProcessorFactory(server, annotationPID),
                                   archive, dataTables);
}

void MPEG2TSSchema::deallocateService(Service* service) {
    deleteWithFactory(service);
}

ServerConfiguration* MPEG2TSSchema::allocateServerConfiguration(Server* server) {
    return allocateServerConfiguration(new MPEG2TSServerMediaHandler(dataSourceOf(server)));
}

// Takes over the handler, which must come from `new`, as `deallocateServerConfiguration` deletes
// it.
ServerConfiguration* MPEG2TSSchema::allocateServerConfiguration(
    MPEG2TSServerMediaHandler* handler) {
    return Schema::allocateServerConfiguration(handler);
}

void MPEG2TSSchema::deallocateServerConfiguration(ServerConfiguration* configuration) {
    deleteWithHandler(configuration);
}

ClientConfiguration* MPEG2TSSchema::allocateClientConfiguration(
    MPEG2TSClientMediaHandler* handler, const std::vector<MediaListener*>& listeners) {
    return Schema::allocateClientConfiguration(handler, {}, listeners);
}

}  // namespace quarnel::strell::tools
