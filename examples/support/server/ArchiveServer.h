#pragma once

#include <quarnel/strell/database/AnnotationManager.h>
#include <quarnel/strell/database/ArchiveManager.h>
#include <quarnel/strell/odbc/ODBCDataSource.h>
#include <quarnel/strell/server/Server.h>
#include <quarnel/strell/tools/SampleAnnotationPayloadArchive.h>

#include <stdexcept>
#include <string>

namespace strell = quarnel::strell;

enum AnnotationType : unsigned int { kBinary = 1, kText = 2, kSymbol = 3 };

/// The SDK reports failures by its results, and explains them in its log.
inline void attempt(bool succeeded, const std::string& step) {
    if (!succeeded) throw std::runtime_error("cannot " + step);
}

/// A media server with its store. Throws on failure.
class ArchiveServer {
public:
    /// Keeps "archives.db" and the folder "archives" in `home`, and creates what is missing.
    explicit ArchiveServer(const std::string& home);
    ~ArchiveServer();

    strell::AnnotationPayloadArchive* getPayloads() { return &_payloads; }
    /// `schema` must outlive this object. Clients may import from `importFolder`. Gives the port.
    unsigned short start(strell::Schema& schema, const std::string& address, unsigned short port,
                         const std::string& importFolder);

private:
    void createTables();

    quarnel::ODBCDataSource _database;
    strell::tools::SampleAnnotationPayloadArchive _payloads{
        &_database,       kBinary,           kText, kSymbol, "AnnotationBinary",
        "AnnotationText", "AnnotationSymbol"};
    strell::Server _server;
    strell::ArchiveManager _archives{&_server};
    strell::AnnotationActionArchive _actions{&_database, "AnnotationAction"};
    strell::AnnotationManager _annotations{&_actions};
    strell::Schema* _schema = nullptr;
    strell::Service* _service = nullptr;
};
