#include "quarnel/strell/server/Schema.h"

#include "quarnel/strell/client/ClientConfiguration.h"

namespace quarnel::strell {

bool Schema::detect(Buffer&) {
    return false;
}

Service* Schema::allocateService(CommandHandler* handler, MediaProcessorFactory* factory,
                                 AnnotationPayloadArchive* archive,
                                 const std::list<std::string>& dataTables) {
    return new Service(getServiceID(), handler, factory, archive, dataTables);
}

ServerConfiguration* Schema::allocateServerConfiguration(ServerMediaHandler* handler) {
    return new ServerConfiguration(getServiceID(), handler);
}

ClientConfiguration* Schema::allocateClientConfiguration(
    ClientMediaHandler* handler, const std::vector<Control*>& controls,
    const std::vector<MediaListener*>& listeners) {
    return new ClientConfiguration(getServiceID(), handler, controls, listeners);
}

}  // namespace quarnel::strell
