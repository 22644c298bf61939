/*
 * Gives each test a database of its own, with the schema script's tables already in it. SQLite
 * gets a file in a temporary folder, while PostgreSQL gets a fresh database on a server that the
 * whole process shares. The tables go in through the database's command-line shell, and only then
 * does the ODBC data source connect. The same shell later serves the test's own SQL, apart from
 * the ODBC connection.
 */
#include "tests/support/archive/TestDatabase.h"

#include <sys/socket.h>
#include <unistd.h>
#include <cstdio>
#include <sstream>
#include <stdexcept>

#include "tests/support/Files.h"
#include "tests/support/Ports.h"
#include "tests/support/Process.h"

namespace quarnel::test {

namespace {

/// Listens on loopback, and is deleted when this object or the process ends.
class PostgresServer {
public:
    // Starting the server needs the port and the folder, so both are declared before `_process`.
    // Lines ahead of the marker are skipped; a line `ready alice pw1` sets the user to `alice` and
    // the password to `pw1`.
    PostgresServer() : _process(start()) {
        std::string marker;
        while (marker != "ready") {
            std::istringstream(_process.readLine()) >> marker >> user >> password;
        }
    }
    // The file must go before the wait: its absence is what ends the shell loop, within about 0.1
    // s, and without that the wait would not return.
    ~PostgresServer() {
        std::remove(keepAliveFile().c_str());
        _process.wait();
    }

    std::string url(const std::string& database) const {
        return "postgresql://" + user + ':' + password + "@127.0.0.1:" + port + '/' + database;
    }

    const std::string port = std::to_string(freePort(SOCK_STREAM));
    std::string user;
    std::string password;

private:
    std::string keepAliveFile() const { return _folder / "running"; }

    Arguments start() const {
        // Written before the process starts, since the loop would end at its first test if the
        // file were not there yet.
        writeText(keepAliveFile(), "");
        // What follows the script after `sh -c` becomes its `$0` and `$1`, here the file and this
        // process's ID. `kill -0` sends no signal and only tests that the process exists, so the
        // server also stops when the test dies without running destructors.
        return {
            "env",
            "PGPORT=" + port,
            "pg_virtualenv",
            "-t",
            "-i",
            "--no-sync --encoding=UTF8 --locale=C.UTF-8",
            "sh",
            "-c",
            R"(echo ready $PGUSER $PGPASSWORD; while [ -e "$0" ] && kill -0 $1; do sleep 0.1; done)",
            keepAliveFile(),
            std::to_string(getpid())};
    }

    TemporaryDirectory _folder;
    Process _process;
};

std::string psql(const std::string& url, const std::string& sql) {
    // Without ON_ERROR_STOP psql would carry on after a failed statement and still exit with
    // success.
    return run({"psql", "-XqAt", "-v", "ON_ERROR_STOP=1", url}, sql);
}

/// Does what the scripts' own comment asks.
std::string withUuidKeys(const std::string& script) {
    std::string changed;
    std::istringstream lines(script);
    for (std::string line; std::getline(lines, line);) {
        if (line.ends_with("-- archive key")) {
            // For example, `id INTEGER PRIMARY KEY, -- archive key` becomes `id CHAR(36) PRIMARY
            // KEY,`. Whatever follows the type is dropped and rebuilt, and 36 is the length of a
            // UUID as text.
            const bool isPrimary = line.find("PRIMARY KEY") != std::string::npos;
            line = line.substr(0, line.find("INTEGER")) +
                   (isPrimary ? "CHAR(36) PRIMARY KEY," : "CHAR(36),");
        }
        changed += line + '\n';
    }
    return changed;
}

}  // namespace

TestDatabase::TestDatabase(Dbms dbms, strell::ArchiveID::TypeEnum idType) : _dbms(dbms) {
    std::string script = "core/src/strell/database/schema/";
    if (dbms == Dbms::SQLite) {
        script += "sqlite.sql";
        _location = _folder / "archives.db";
        _connectionString = "Driver=SQLite3;SyncPragma=OFF;Database=" + _location;
    } else {
        // The first PostgreSQL database starts the server and later ones reuse it, so the counter
        // keeps their names apart: `archives1`, `archives2`.
        static const PostgresServer server;
        static int count = 0;
        const std::string name = "archives" + std::to_string(++count);
        psql(server.url("postgres"), "CREATE DATABASE " + name);
        script += "postgresql.sql";
        _location = server.url(name);
        const std::string driver = dbms == Dbms::PostgreSQL ? "ANSI" : "Unicode";
        _connectionString = "Driver=PostgreSQL " + driver +
                            ";CommLog=0;Server=127.0.0.1;Port=" + server.port +
                            ";Database=" + name + ";Uid=" + server.user + ";Pwd=" + server.password;
    }

    std::string tables = readText(sourcePath(script));
    // The tables are made in one transaction, so a failure leaves none of them behind. Statements
    // ahead of the first CREATE TABLE stay outside it, and a script without one throws
    // std::out_of_range.
    tables.insert(tables.find("CREATE TABLE"), "BEGIN;");
    shell((idType == strell::ArchiveID::UUID_ID ? withUuidKeys(tables) : tables) + "COMMIT;");
    if (!_dataSource.initialize(_connectionString, false)) {
        throw std::runtime_error("cannot connect to the test database");
    }
}

std::string TestDatabase::shell(const std::string& sql) const {
    // The timeout lets the shell wait up to 30 s for a lock that another connection holds, such as
    // one of the data source's.
    std::string rows = _dbms == Dbms::SQLite
                           ? run({"sqlite3", "-bail", "-cmd", ".timeout 30000", _location}, sql)
                           : psql(_location, sql);
    if (rows.ends_with('\n')) rows.pop_back();
    return rows;
}

void TestDatabase::dropConnections() const {
    // The shell's own session is left out, or the query would end itself. The second argument
    // makes the call wait up to 10 s for each session to be gone.
    shell(
        "SELECT pg_terminate_backend(pid, 10000) FROM pg_stat_activity "
        "WHERE datname = current_database() AND pid <> pg_backend_pid()");
}

}  // namespace quarnel::test
