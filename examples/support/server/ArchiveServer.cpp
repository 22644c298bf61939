#include "examples/support/server/ArchiveServer.h"

#include <quarnel/strell/server/Schema.h>

#include <fstream>
#include <limits>
#include <sstream>

#include "Tables.h"

ArchiveServer::ArchiveServer(const std::string& home) {
    const std::string file = home + "/archives.db";
    attempt(file.find(';') == std::string::npos, "open " + file + ": its path has a ';' in it");
    // SQLite would create it for its owner alone to write, whatever the umask.
    std::ofstream(file, std::ios::app);
    // For PostgreSQL, only this string changes: see docs/media-server.md.
    attempt(_database.initialize("Driver=SQLite3;Database=" + file, false), "open the database");
    createTables();
    attempt(_archives.initialize(home + "/archives", &_database, "Archive",
                                 strell::ArchiveID::NUMERIC_ID),
            "open the archive store");
    const unsigned int uncapped = std::numeric_limits<unsigned int>::max();
    attempt(_server.initialize(&_database, &_archives, &_annotations, uncapped),
            "initialize the server");
}

ArchiveServer::~ArchiveServer() {
    _server.stop();
    if (_service) _schema->deallocateService(_service);
}

unsigned short ArchiveServer::start(strell::Schema& schema, const std::string& address,
                                    unsigned short port, const std::string& importFolder) {
    _schema = &schema;
    _service = schema.allocateService(&_server);
    attempt(_server.load(&schema) && _server.support(_service), "register the schema");
    _server.setNetworkInterface(address);
    _server.setImportDirectories({importFolder});
    if (!_server.start(port)) {
        // Without a listener, it only needs the folder.
        attempt(_server.start(), "start: another server uses " + _archives.getArchivesHome());
        attempt(false, "listen on " + address + ':' + std::to_string(port));
    }
    return _server.getPort();
}

void ArchiveServer::createTables() {
    unsigned int connection = 0;
    attempt(_database.connect(connection), "connect to the database");
    const auto execute = [&](const std::string& statement) {
        quarnel::ResultSet* result = _database.execute(connection, statement);
        return _database.deallocate(result);  // False where there is none.
    };
    std::istringstream script(kTables);
    std::string statement;
    for (std::string line; std::getline(script, line);) {
        statement += line.substr(0, line.find("--"));
        if (!statement.ends_with(';')) continue;
        // An index only saves time, and may need a column that older tables get on their first use.
        attempt(execute(statement) || statement.starts_with("CREATE INDEX"), "create the tables");
        statement.clear();
    }
    // SQLite also opens what it can only read.
    attempt(execute("DELETE FROM Archive WHERE 1 = 0"), "write to the database");
    _database.disconnect(connection);
}
