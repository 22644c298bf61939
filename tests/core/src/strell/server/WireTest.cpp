// The server as a client sees it. The client is scenarios.py, which shares no code with ours.

#include <gtest/gtest.h>

#include <sstream>

#include "quarnel/base/Logger.h"
#include "quarnel/strell/server/Channel.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/archive/TestDatabase.h"
#include "tests/support/media/Clip.h"
#include "tests/support/server/TestServer.h"

namespace quarnel::strell {
namespace {

using namespace test;

// An argument left out is passed as an empty string, so the script gets the same number of
// arguments each time.
Arguments scenario(const std::string& name, const std::string& port, const std::string& folder,
                   const std::string& argument = "") {
    return {python(), sourcePath("tests/core/src/strell/server/scenarios.py"), name, port, folder,
            argument};
}

class Wire : public testing::Test {
protected:
    explicit Wire(Dbms dbms = Dbms::SQLite) : database(dbms) {}

    std::string port() const { return std::to_string(server.getPort()); }
    void play(const std::string& name, const std::string& argument = "") {
        run(scenario(name, port(), folder.path(), argument));
    }

    // The order of these members matters: the host is built from the folder and the database and
    // must be destroyed before them, and the reference to its server needs the host.
    TemporaryDirectory folder;
    TestDatabase database;
    TestServer host{database.dataSource(), folder.path()};
    Server& server = host.server;
};

TEST_F(Wire, AnswersTheKeepAliveByteForByte) {
    play("keep_alive");
}

TEST_F(Wire, PlaysBackWhatItImported) {
    play("play_back");
}

TEST_F(Wire, ImportsSlicedFilesAndRemoteStreams) {
    play("other_imports");
}

TEST_F(Wire, HoldsTheRateCapAtAnySpeed) {
    server.setMaximumByteRate(400'000);
    play("rate_cap");
}

TEST_F(Wire, SeeksAndReversesInContiguousStretches) {
    play("seek_and_reverse");
}

TEST_F(Wire, SendsWholeDatagramsAndFindsTheirOffset) {
    play("datagrams");
}

TEST_F(Wire, LoopsAChannelThatFfmpegDecodes) {
    play("looping_channel", Clip(ClipRecipe{}).path());
}

TEST_F(Wire, RecordsFfmpegLiveWhileAClientWatches) {
    play("live_recording", Clip(ClipRecipe{}).path());
}

TEST_F(Wire, ContinuesAnArchiveFromDatagrams) {
    play("continued_recording");
}

TEST_F(Wire, KeepsARecordingsPortFromOtherClients) {
    play("held_port");
}

TEST_F(Wire, EndsRefusedDeliveriesAndBoundsTheOthers) {
    play("many_deliveries");
}

TEST_F(Wire, StopsSamplingForAClientThatHasLeft) {
    play("abandoned_sample");
}

TEST_F(Wire, BoundsAnAnswerAndEndsTheQueryOfAClientThatLetsEventsPileUp) {
    // Each string completes a table name and begins its SELECT, so the first gives INSERT INTO
    // AnnotationAction SELECT 1, n, and so on. With n from 1 to 2000, each of the four tables gets
    // 2000 rows.
    for (const std::string table :
         {"Action SELECT 1, n, 0, 0, 0, 0, '', 0, 0, 0", "Binary SELECT 1, n, 0, 0, ''",
          "Text SELECT 1, n, 0, 0, ''", "Symbol SELECT 1, n, 0, 0, 0, 0, 0"}) {
        database.shell("INSERT INTO Annotation" + table +
                       " FROM (SELECT value AS n FROM generate_series(1, 2000))");
    }
    Process deaf(scenario("excessive_queries", port(), folder.path()));
    // The client prints this once it holds its connection, so the flood of events below does not
    // begin too early.
    ASSERT_EQ(deaf.readLine(), "holding");

    Buffer megabyte(1 << 20);
    megabyte.write(std::string(1 << 20, 'x'));
    Event event(1, &megabyte);
    // Each attempt sends one more event of a mebibyte. As the client lets them pile up, the server
    // has to drop it at some point, which empties the list of clients.
    EXPECT_TRUE(eventually([&] {
        std::list<ClientInformation> clients;
        return server.sendEvent(event) && server.getConnectedClients(clients) && clients.empty();
    }));
}

TEST_F(Wire, AnnotatesAndQueries) {
    play("annotations_and_queries");
}

// Runs on the fixture's other database, since SQL that SQLite accepts may fail on PostgreSQL.
struct WireOnPostgreSQL : Wire {
    WireOnPostgreSQL() : Wire(Dbms::PostgreSQL) {}
};

TEST_F(WireOnPostgreSQL, AnnotatesAndQueries) {
    play("annotations_and_queries");
}

TEST(WireWithUUIDs, AQueryFindsTheArchiveOfItsRow) {
    const TemporaryDirectory folder;
    TestDatabase database(Dbms::SQLite, ArchiveID::UUID_ID);
    TestServer host(database.dataSource(), folder.path(), 0, ArchiveID::UUID_ID);
    writeFile(folder / "media", randomBytes(100, 1));
    const std::string filename = host.import(folder / "media").getFilename();
    // The ID is copied within the database, so the row holds the UUID just as the archive's own
    // row does. With one archive imported, this makes one row, whose archive the client should
    // find by the filename.
    database.shell("INSERT INTO AnnotationText SELECT ID, 1, 77, 1, 'boat' FROM Archive");
    run(scenario("one_result", std::to_string(host.server.getPort()), folder.path(), filename));
}

TEST_F(Wire, LoadsAPluginAndIsAdministered) {
    // The property and the plugin directory are set on the server before the client connects to
    // administer it.
    server.addProperty("site", "north");
    server.setPluginDirectory(buildPath("tests"));
    play("administration");
}

TEST_F(Wire, RefusesHostileCommandsAndStillStops) {
    ServerMediaHandler handler(nullptr, "dat", 0);
    ServerConfiguration configuration(TestServer::kService, &handler);
    ServerConduit conduit(&configuration);
    Channel channel;
    // The conduit and the channel give the client's commands something real to aim at.
    ASSERT_TRUE(server.attach(&conduit));
    ASSERT_TRUE(server.attach(&channel));
    server.setPluginDirectory(buildPath("tests"));

    std::ostringstream log;
    // Catches what the server logs while it refuses the commands.
    Logger::setStream(&log);
    Process attacker(scenario("hostile", port(), folder.path(), buildPath("tests")));
    // Must not be an ASSERT: leaving here would keep the logger writing to a stream that no longer
    // exists.
    EXPECT_EQ(attacker.readLine(), "holding");
    Logger::setStream(nullptr);
    EXPECT_NE(log.str().find("no file of the import directories"), std::string::npos);
    // The plugin directory is set and holds this plugin, yet the client must not have got it
    // loaded.
    EXPECT_EQ(server.getSchema("plugged"), nullptr);
    // The client is still connected, so stopping has to work with an open connection and tell the
    // client of it.
    EXPECT_TRUE(server.stop());
    EXPECT_EQ(attacker.readLine(), "told of the shutdown");
}

TEST(KilledServer, ServesWhatItHadRecordedWhenRestarted) {
    const TemporaryDirectory folder;
    const TestDatabase database;
    // Both rounds use the same folder and database, so the second process has to serve what the
    // first had stored when it was killed.
    for (const char* name : {"record_until_killed", "after_restart"}) {
        Process server(
            {buildPath("tests/test_server_process"), database.connectionString(), folder.path()});
        // Reading the port also waits for the server, which prints it after its start.
        run(scenario(name, server.readLine(), folder.path()));
        server.signal(SIGKILL);
        // Shows that the server was still running when the signal came and had not ended on its
        // own.
        EXPECT_EQ(server.wait().status, 128 + SIGKILL);
    }
}

}  // namespace
}  // namespace quarnel::strell
