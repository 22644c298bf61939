/*
 * Keeps schemas and services in two lists, keyed by ID and each under its own mutex. A plug-in
 * passes from its library through `add`, which checks the ID, to `supportPlugin`, which provides a
 * service if none has that ID, and is listed only once both succeed. Where both locks are needed,
 * the schema lock comes first. Configurations return to their schema through the catalog's lock,
 * so they must all be released before the catalog is destroyed.
 */
#include "core/src/strell/server/state/SchemaCatalog.h"

#include <algorithm>
#include <array>
#include <chrono>

#include "core/src/strell/protocol/CommandIntake.h"
#include "core/src/strell/protocol/Outcome.h"

namespace quarnel::strell {

namespace {

constexpr unsigned int kSampleReadLength = 16384;
constexpr unsigned int kSampleBlockLength = 65536;

template <class Entry>
Entry* findEntry(std::list<Entry>& entries, const std::string& id) {
    const auto found = std::ranges::find(entries, id, &Entry::id);
    return found == entries.end() ? nullptr : &*found;
}

template <class Entry>
std::list<std::string> idsOf(const std::list<Entry>& entries) {
    std::list<std::string> ids;
    for (const Entry& entry : entries) ids.push_back(entry.id);
    return ids;
}

// Collects bytes until the byte limit, the time limit, cancellation or a failed read. The caller
// is not told which, and what was gathered so far stays in `sample`.
void readSample(Buffer& sample, MediaSource& source, const SchemaCatalog::SampleLimits& limits) {
    using namespace std::chrono;
    const auto start = steady_clock::now();
    std::array<unsigned char, kSampleReadLength> block;
    // The limit is tested between blocks, so the sample can overshoot it: with a limit of 20000
    // and full blocks of 16384, the second read brings it to 32768.
    while (sample.getLength() < limits.bytes && !limits.isCancelled()) {
        unsigned int count = 0;
        // The count is checked before `write`, which would otherwise read past the end of `block`.
        if (source.acquire(block.data(), block.size(), count, false) != MediaSource::SUCCESS ||
            count > block.size() || sample.write(block.data(), count) < 0) {
            return;
        }
        // Elapsed time is rounded down to whole seconds: a limit of 1500 ms is not met at 1.9 s,
        // which counts as 1000 ms, but is at 2 s. A limit of 0 still allows one block.
        if (floor<seconds>(steady_clock::now() - start) >= milliseconds(limits.milliseconds)) {
            return;
        }
    }
}

}  // namespace

// Touches only the services that plug-ins allocated here; those of the application stay with their
// owner. Each handler is drained before its service is freed, and the libraries are unloaded only
// afterwards, with the list, because the code that runs here may lie in them.
SchemaCatalog::~SchemaCatalog() {
    for (const SchemaStruct& entry : _schemas) {
        Service* service = entry.plugin ? entry.plugin->service : nullptr;
        if (!service) continue;
        if (CommandHandler* handler = service->getCommandHandler()) CommandIntake::drain(*handler);
        entry.schema->deallocateService(service);
    }
}

// The schema stays the caller's and must outlive the catalog; no service is allocated for it.
bool SchemaCatalog::load(Schema* schema) {
    return add(schema, nullptr);
}

bool SchemaCatalog::load(const std::string& libraryName) {
    auto plugin = std::make_unique<Plugin>();
    if (!plugin->library.load(libraryName)) {
        return kServerLog.fail("load", "The library " + libraryName + " failed to load.");
    }
    void* allocateSchema = plugin->library.getMethod("allocateSchema");
    if (!allocateSchema) {
        return kServerLog.fail(
            "load", "Failed to find allocateSchema() within library " + libraryName + ".");
    }
    Schema* schema = reinterpret_cast<Schema* (*)()>(allocateSchema)();
    // Owned from here on, so if `add` refuses, the schema is deleted while its library is still
    // loaded.
    plugin->schema.reset(schema);
    return add(schema, std::move(plugin));
}

// The lock is held from the duplicate check to the insertion, so two threads cannot both load the
// same ID.
bool SchemaCatalog::add(Schema* schema, std::unique_ptr<Plugin> plugin) {
    if (!schema) return kServerLog.fail("load", "The Schema is NULL.");
    const std::lock_guard lock(_schemaMutex);
    const std::string id = schema->getServiceID();
    if (findEntry(_schemas, id)) {
        return kServerLog.fail("load", "Schema " + id + " is already loaded.");
    }
    if (plugin && !supportPlugin(id, *plugin)) return false;
    _schemas.push_back({id, schema, std::move(plugin)});
    return true;
}

// When the service exists already, `plugin.service` stays null, and the destructor then leaves
// that service alone.
bool SchemaCatalog::supportPlugin(const std::string& id, Plugin& plugin) {
    if (!getService(id)) {
        plugin.service = plugin.schema->allocateService(&_server);
        if (!plugin.service) return kServerLog.fail("load", "Service is NULL.");
        // This can fail even after the lookup above: another thread may have added the service in
        // between, or the service may report an ID other than the schema's. The new one then goes
        // back to its schema.
        if (!support(plugin.service)) {
            plugin.schema->deallocateService(plugin.service);
            return kServerLog.fail("load", "Failed to support Service " + id + ".");
        }
    }
    kServerLog.note("load", "Schema with service ID " + id + " loaded.");
    return true;
}

bool SchemaCatalog::support(Service* service) {
    const std::string id = service->getID();
    const std::lock_guard lock(_serviceMutex);
    if (findEntry(_services, id)) {
        return kServerLog.fail("support", "The Service with ID " + id + " is already supported.");
    }
    _services.push_back({id, service});
    kServerLog.note("support", "Service with ID " + id + " is now supported.");
    return true;
}

// Entries stay until the catalog is destroyed, so the pointer remains valid after the lock is
// released.
Schema* SchemaCatalog::getSchema(const std::string& serviceID) {
    const std::lock_guard lock(_schemaMutex);
    const SchemaStruct* entry = findEntry(_schemas, serviceID);
    return entry ? entry->schema : nullptr;
}

Service* SchemaCatalog::getService(const std::string& serviceID) {
    const std::lock_guard lock(_serviceMutex);
    const ServiceStruct* entry = findEntry(_services, serviceID);
    return entry ? entry->service : nullptr;
}

std::list<std::string> SchemaCatalog::getSchemaIDs() {
    const std::lock_guard lock(_schemaMutex);
    return idsOf(_schemas);
}

std::list<std::string> SchemaCatalog::getServiceIDs() {
    const std::lock_guard lock(_serviceMutex);
    return idsOf(_services);
}

// Schemas are asked in the order of loading and the first match wins. The sample is reset after
// each refusal, before the next schema sees it.
bool SchemaCatalog::detect(std::string& serviceID, Buffer& sample) {
    const std::lock_guard lock(_schemaMutex);
    for (const SchemaStruct& entry : _schemas) {
        if (entry.schema->detect(sample)) {
            serviceID = entry.id;
            return true;
        }
        sample.reset();
    }
    return false;
}

bool SchemaCatalog::detect(std::string& serviceID, MediaSource& source,
                           const SampleLimits& limits) {
    if (!source.open()) return kServerLog.fail("detectSchema", "Failed to open MediaSource.");
    Buffer sample(kSampleBlockLength);
    readSample(sample, source, limits);
    // Closed before detection, so the source is not kept open while waiting for the schema lock.
    source.close();
    return detect(serviceID, sample);
}

std::shared_ptr<ServerConfiguration> SchemaCatalog::allocateConfiguration(
    const std::string& serviceID) {
    const auto fail = [&](const char* problem) {
        kServerLog.note("attachServerConduit", "Schema with service ID " + serviceID + problem);
        return nullptr;
    };
    const std::lock_guard lock(_schemaMutex);
    const SchemaStruct* entry = findEntry(_schemas, serviceID);
    if (!entry) return fail(" not loaded.");
    ServerConfiguration* configuration = entry->schema->allocateServerConfiguration(&_server);
    if (!configuration) return fail(" failed to allocate ServerConfiguration.");
    // The deleter takes the schema lock, so a thread that holds this lock must not drop the last
    // reference.
    return {configuration, [this, schema = entry->schema](ServerConfiguration* used) {
                const std::lock_guard returning(_schemaMutex);
                schema->deallocateServerConfiguration(used);
            }};
}

}  // namespace quarnel::strell
