// What a client can ask its server.

#include "core/src/strell/client/Request.h"
#include "core/src/strell/protocol/Log.h"
#include "quarnel/strell/client/Client.h"

namespace quarnel::strell {

namespace {

constexpr OperationLog kQueryLog{"Client", "query"};
constexpr char kNoArchives[] = "Unable to get archive informations from the Server.";
constexpr char kNoArchive[] = "Unable to get archive information from Server.";
constexpr char kNoResults[] = "Unable to execute query on Server.";

template <class Item>
bool readItems(Request& request, std::list<Item>& items) {
    return request.readList(items) || kQueryLog.fail("Deserialization error.");
}

/// A failure leaves `value` as it was.
template <class Value>
bool readValue(Request& request, Value& value) {
    Value received{};
    if (!request.read(received)) return kQueryLog.fail("A deserialization error occurred.");
    value = received;
    return true;
}

bool readAction(Request& request, std::list<AnnotationAction>& actions) {
    unsigned int event = 0;
    unsigned long long offset = 0;
    auto payload = std::make_unique<Buffer>();
    auto annotation = std::make_unique<Annotation>();
    annotation->setPayload(payload.get());
    if (!request.read(event, offset, *annotation) || event > AnnotationAction::STATUS) return false;
    actions.emplace_back(AnnotationAction::EventEnum{event}, offset, annotation.release());
    payload.release();
    return true;
}

bool readResult(Request& request, std::list<QueryResult>& results) {
    auto data = std::make_unique<Buffer>();
    QueryResult result(data.get());
    if (!request.read(result)) return false;
    results.push_back(result);
    data.release();
    return true;
}

}  // namespace

bool Client::isReady(const char* method) const {
    const OperationLog log{"Client", method};
    if (!_initialized) return log.fail("The Client is not initialized.");
    return isConnected() || log.fail("The Client is not connected.");
}

bool Client::ask(const char* method, Request& request, const char* failure) {
    if (!isReady(method)) return false;
    return sendCommand(request) || OperationLog{"Client", method}.fail(failure);
}

bool Client::getSupportedServices(std::list<std::string>& serviceIDs) {
    const OperationLog log{"Client", "getSupportedServices"};
    serviceIDs.clear();
    if (!_initialized) return log.fail("Client is not initialized.");
    if (!isConnected()) return log.fail("Client is not connected.");
    Request request(Command::GET_SUPPORTED_SERVICES);
    if (!sendCommand(request)) return false;
    return request.readList(serviceIDs) || log.fail("Deserialization error.");
}

bool Client::query(std::list<ServerUDPMediaSourceInformation>& sources) {
    sources.clear();
    Request request(Command::QUERY_SERVER_UDP_MEDIA_SOURCES);
    return ask("query", request, "Unable to get sources from Server.") &&
           readItems(request, sources);
}

bool Client::query(std::list<ArchiveInformation>& archives) {
    archives.clear();
    Request request(Command::QUERY_ARCHIVES);
    return ask("query", request, kNoArchives) && readItems(request, archives);
}

bool Client::query(std::list<ArchiveInformation>& archives, const std::string& description,
                   bool exactMatch) {
    archives.clear();
    Request request(Command::QUERY_ARCHIVES_BY_DESCRIPTION, description, exactMatch);
    return ask("query", request, kNoArchives) && readItems(request, archives);
}

bool Client::query(ArchiveInformation& archive) {
    Request request(Command::QUERY_ARCHIVE_INFORMATION, archive.getID());
    return ask("query", request, kNoArchive) && readValue(request, archive);
}

bool Client::query(ArchiveInformation& archive, unsigned int serverConduitNumber) {
    Request request(Command::QUERY_CONDUIT_ARCHIVE_INFORMATION, serverConduitNumber);
    return ask("query", request, kNoArchive) && readValue(request, archive);
}

bool Client::query(unsigned int& serverConduitNumber, const ArchiveID& archive) {
    Request request(Command::QUERY_ARCHIVE_CONDUIT, archive);
    return ask("query", request,
               "Unable to get conduit number mapping for Archive ID from Server.") &&
           readValue(request, serverConduitNumber);
}

bool Client::query(unsigned int& serverConduitNumber, unsigned int archiveNumber) {
    return query(serverConduitNumber, ArchiveID(archiveNumber));
}

bool Client::query(std::list<AnnotationAction>& actions, const ArchiveID& archive) {
    if (!isReady("query")) return false;
    if (!actions.empty()) {
        return kQueryLog.fail("The AnnotationAction list is not initially empty.");
    }
    Request request(Command::QUERY_ANNOTATION_ACTIONS, archive);
    if (!ask("query", request, kNoResults)) return false;
    if (request.readEach([&] { return readAction(request, actions); })) return true;

    for (const AnnotationAction& action : actions) {
        delete action.getAnnotation()->getPayload();
        delete action.getAnnotation();
    }
    actions.clear();
    return kQueryLog.fail("Deserialization error occurred.");
}

bool Client::query(std::list<AnnotationAction>& actions, unsigned int archiveNumber) {
    return query(actions, ArchiveID(archiveNumber));
}

bool Client::query(const QueryStatement& statement, std::list<QueryResult>& results,
                   unsigned int maximumRows) {
    if (!isReady("query")) return false;
    std::string sql;
    if (!statement.getSQL(sql)) return kQueryLog.fail("Invalid QueryStatement (getSQL() failed).");
    if (!results.empty()) return kQueryLog.fail("The result list is not initially empty.");

    std::list<QueryStatement::DataColumnStruct> columns;
    statement.getDataColumns(columns);
    Request request(Command::CUSTOM_QUERY, sql, static_cast<unsigned int>(columns.size()));
    for (const auto& column : columns) {
        request.write(column.name, static_cast<unsigned int>(column.type));
    }
    request.write(maximumRows, statement.usesColumnNames());
    if (!ask("query", request, kNoResults)) return false;
    if (request.readEach([&] { return readResult(request, results); })) return true;

    for (const QueryResult& result : results) delete result.getData();
    results.clear();
    return kQueryLog.fail("Deserialization error occurred.");
}

bool Client::getServerProperty(const std::string& key, std::string& value) {
    const OperationLog log{"Client", "getServerProperty"};
    Request request(Command::GET_SERVER_PROPERTY, key);
    if (!ask(log.method, request, "Failed to get property from server.")) return false;
    bool found = false;
    if (!request.read(found)) return log.fail("Deserialization error.");
    if (!found) return log.fail("Property with key '" + key + "' not found.");
    return request.read(value) || log.fail("Deserialization error.");
}

}  // namespace quarnel::strell
