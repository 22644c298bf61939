/*
 * Helpers shared by the schemas to find a server's data source and to delete an object together
 * with the part it refers to; all of them accept null.
 */
#pragma once

#include "quarnel/strell/server/MediaProcessorFactory.h"
#include "quarnel/strell/server/Server.h"
#include "quarnel/strell/server/ServerConfiguration.h"
#include "quarnel/strell/server/ServerMediaHandler.h"
#include "quarnel/strell/server/Service.h"

namespace quarnel::strell::tools {

inline DataSource* dataSourceOf(Server* server) {
    return server ? server->getDataSource() : nullptr;
}

// The factory is fetched through the service, so it has to be deleted first.
inline void deleteWithFactory(Service* service) {
    if (service) delete service->getMediaProcessorFactory();
    delete service;
}

inline void deleteWithHandler(ServerConfiguration* configuration) {
    if (configuration) delete configuration->getMediaHandler();
    delete configuration;
}

}  // namespace quarnel::strell::tools
