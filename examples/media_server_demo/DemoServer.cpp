/*
 * Brings up the whole server in the constructor, each layer on top of the one before: database,
 * tables, archive store, server, service, network. A step that fails throws, and then the
 * destructor does not run, so `stop` is not called.
 */
#include "DemoServer.h"

#include <limits>
#include <sstream>

#include "Require.h"
#include "Tables.h"

DemoServer::DemoServer(const std::string& home, const std::string& importFolder) {
    // For PostgreSQL, only this string changes: see docs/media-server.md.
    require(_database.initialize("Driver=SQLite3;Database=" + home + "/archives.db", false),
            "open the database");
    createTables();
    require(_archives.initialize(home + "/archives", &_database, "Archive",
                                 strell::ArchiveID::NUMERIC_ID),
            "open the archive store");

    const unsigned int uncapped = std::numeric_limits<unsigned int>::max();
    require(_server.initialize(&_database, &_archives, &_annotations, uncapped),
            "initialize the server");
    _service.reset(_schema.allocateService(&_server));
    require(_server.load(&_schema) && _server.support(_service.get()), "register the schema");
    _server.setNetworkInterface("127.0.0.1");
    _server.setImportDirectories({importFolder});
    // No port is fixed here; callers learn it from `getPort`.
    require(_server.start(0), "start the server");
}

// A lasting installation runs this script once, in the database's own shell.
void DemoServer::createTables() {
    unsigned int connection = 0;
    require(_database.connect(connection), "connect to the database");
    std::istringstream script(kTables);
    std::string statement;
    for (std::string line; std::getline(script, line);) {
        // Without a "--", `find` returns `npos` and the whole line is kept. No line break is put
        // back, so words on neighbouring lines need a space of their own between them.
        statement += line.substr(0, line.find("--"));
        // A statement runs only when its semicolon ends the line, with no space or comment after
        // it.
        if (!statement.ends_with(';')) continue;
        quarnel::ResultSet* result = _database.execute(connection, statement);
        require(result != nullptr, "create the tables");
        _database.deallocate(result);
        statement.clear();
    }
    _database.disconnect(connection);
}
