#pragma once

#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string>

#include "quarnel/base/Library.h"
#include "quarnel/strell/protocol/MediaSource.h"
#include "quarnel/strell/server/Schema.h"

namespace quarnel::strell {

/// The schemas and services of a server. Schemas are called under a lock, one call at a time.
class SchemaCatalog {
public:
    struct SampleLimits {
        unsigned int bytes;
        unsigned int milliseconds;
        std::function<bool()> isCancelled = [] { return false; };
    };

    explicit SchemaCatalog(Server& server) : _server(server) {}
    ~SchemaCatalog();

    bool load(Schema* schema);
    bool load(const std::string& libraryName);
    bool support(Service* service);

    Schema* getSchema(const std::string& serviceID);
    Service* getService(const std::string& serviceID);
    std::list<std::string> getSchemaIDs();
    std::list<std::string> getServiceIDs();

    bool detect(std::string& serviceID, Buffer& sample);
    bool detect(std::string& serviceID, MediaSource& source, const SampleLimits& limits);

    /// A configuration that goes back to its schema; null, with the cause logged, on failure.
    std::shared_ptr<ServerConfiguration> allocateConfiguration(const std::string& serviceID);

private:
    /// Destroyed in the reverse order: the code of the schema lies in the library.
    struct Plugin {
        Library library;
        std::unique_ptr<Schema> schema;
        Service* service = nullptr;  ///< Null when the service was supported already.
    };
    struct SchemaStruct {
        std::string id;
        Schema* schema;
        std::unique_ptr<Plugin> plugin;  ///< Null for a schema of the application.
    };
    struct ServiceStruct {
        std::string id;
        Service* service;
    };

    bool add(Schema* schema, std::unique_ptr<Plugin> plugin);
    bool supportPlugin(const std::string& id, Plugin& plugin);

    Server& _server;
    std::mutex _schemaMutex;  ///< Taken before the other.
    std::list<SchemaStruct> _schemas;
    std::mutex _serviceMutex;
    std::list<ServiceStruct> _services;
};

}  // namespace quarnel::strell
