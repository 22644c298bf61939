#include "core/src/strell/server/commands/Commands.h"

namespace quarnel::strell::commands {

Outcome handleGetDiskInformation(const Context& context) {
    std::string path;
    unsigned long long total = 0;
    unsigned long long used = 0;
    unsigned long long free = 0;
    return context.core.server.getDiskInformation(path, total, used, free) &&
           context.request.write(path, total, used, free);
}

Outcome handleGetSupportedServices(const Context& context) {
    return context.request.writeList(context.core.catalog.getServiceIDs());
}

Outcome handleGetLoadedSchemas(const Context& context) {
    return context.request.writeList(context.core.catalog.getSchemaIDs());
}

Outcome handleGetConnectedClients(const Context& context) {
    std::list<ClientInformation> clients;
    return context.core.server.getConnectedClients(clients) && context.request.writeList(clients);
}

Outcome handleLoadSchema(const Context& context) {
    std::string name;
    if (!context.request.read(name)) return false;
    const auto path = context.core.reach.findPlugin(name);
    if (!path) {
        return kServerLog.fail("load", "A client named no library of the plug-in directory.");
    }
    return context.core.server.load(*path);
}

Outcome handleGetServerProperty(const Context& context) {
    std::string key;
    if (!context.request.read(key)) return failure(kDeserializationError);
    std::string value;
    const bool found = context.core.properties.get(key, value);
    return require(context.request.write(found) && (!found || context.request.write(value)),
                   kSerializationError);
}

Outcome handleKeepAlive(const Context&) {
    return true;
}

}  // namespace quarnel::strell::commands
