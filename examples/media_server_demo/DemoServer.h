#pragma once

#include <quarnel/strell/database/AnnotationManager.h>
#include <quarnel/strell/database/ArchiveManager.h>
#include <quarnel/strell/odbc/ODBCDataSource.h>
#include <quarnel/strell/server/Server.h>
#include <quarnel/strell/tools/SampleAnnotationPayloadArchive.h>

#include <memory>
#include <string>

#include "RawSchema.h"

enum AnnotationType : unsigned int { kBinary = 1, kText = 2, kSymbol = 3 };

/// A running media server on loopback. Throws on failure.
class DemoServer {
public:
    /// Keeps its archives and a new SQLite file in `home`. Clients may import from `importFolder`.
    DemoServer(const std::string& home, const std::string& importFolder);
    ~DemoServer() { _server.stop(); }

    unsigned short getPort() const { return _server.getPort(); }

private:
    void createTables();

    quarnel::ODBCDataSource _database;
    strell::tools::SampleAnnotationPayloadArchive _payloads{
        &_database,       kBinary,           kText, kSymbol, "AnnotationBinary",
        "AnnotationText", "AnnotationSymbol"};
    RawSchema _schema{&_payloads};
    std::unique_ptr<strell::Service> _service;
    strell::Server _server;
    strell::ArchiveManager _archives{&_server};
    strell::AnnotationActionArchive _actions{&_database, "AnnotationAction"};
    strell::AnnotationManager _annotations{&_actions};
};
