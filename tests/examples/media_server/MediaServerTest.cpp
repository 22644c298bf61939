/*
 * Drives the media server through the client library, mostly as a separate process and once inside
 * the test itself. A typical test connects, starts a recording on a UDP port, sends the clip with
 * feed() and then looks at the archive, the played bytes or the files on disk. The client and the
 * archive of the fixture carry the state between these steps, so connect() and recordFeed() have
 * to come before feed().
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "examples/media_server/VideoSchema.h"
#include "examples/support/server/ArchiveServer.h"
#include "quarnel/strell/client/ClientMediaHandler.h"
#include "tests/docs/operating-a-server.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"
#include "tests/support/rtp/Loopback.h"

namespace quarnel::test {
namespace {

using namespace strell;
using testing::HasSubstr;

struct Player : ClientMediaHandler {
    bool receiveMedia(const unsigned char* data, unsigned int length, unsigned int& lengthRead,
                      bool) override {
        // The assignment inside the range reports the whole buffer as read and also gives the end
        // of what is appended.
        played.append(data, data + (lengthRead = length));
        return true;
    }
    std::string played;
};

struct MediaServer : testing::Test {
    // Disconnects first because one client is pointed at several servers in turn. An ASSERT in
    // here only leaves this function, so callers wrap the call in ASSERT_NO_FATAL_FAILURE to stop
    // as well.
    void connect(unsigned short port) {
        ASSERT_TRUE(client.initialize());
        ASSERT_TRUE(client.disconnect());
        ASSERT_EQ(client.connect(kLoopback, port, 0), Client::CONNECTED);
    }

    /// Sends the clip in datagrams of 940 bytes, each once the one before has been recorded.
    void feed() {
        std::list<ServerConduitManager*> conduits;
        ASSERT_TRUE(client.getServerConduitManagers(conduits));
        // Guards front() against an empty list; the unique_ptr below then owns the manager.
        ASSERT_EQ(conduits.size(), 1u);
        const std::unique_ptr<ServerConduitManager> recorder(conduits.front());
        Socket camera;
        camera.create(Socket::TYPE_UDP);
        auto type = ServerConduit::NO_SOURCE;
        bool acquiring = true;
        unsigned long long offset = 0;
        // A rest shorter than a datagram is not sent: a clip of 10000 bytes would give 10
        // datagrams and leave out 600 bytes.
        for (std::size_t at = 0; at + kDatagram <= clip.size(); at += kDatagram) {
            camera.sendTo(&clip[at], kDatagram, kLoopback, feedPort);
            // UDP confirms nothing, so the recorder's offset has to move before the next datagram
            // goes out. A recorder that stops acquiring ends the wait with a failure.
            for (const auto before = offset; offset == before; Thread::sleep(1)) {
                ASSERT_TRUE(recorder->getInformation(type, acquiring, offset));
                ASSERT_TRUE(acquiring);
            }
        }
        unsigned long long length = 0;
        ASSERT_TRUE(client.query(archive));
        ASSERT_TRUE(archive.getLength(length));
        EXPECT_EQ(length, offset);
    }

    static constexpr std::size_t kDatagram = 5 * 188;
    const Bytes clip = Clip(ClipRecipe{}).bytes();
    const TemporaryDirectory folder;
    const unsigned short feedPort = freePort(SOCK_DGRAM);
    ServerManager client;
    ArchiveInformation archive;
};

TEST_F(MediaServer, KeepsARecordingAndItsAnnotationAcrossAKill) {
    Player player;
    ClientConfiguration configuration("video", &player, {}, {});
    ClientConduit conduit(&configuration);
    // Both passes share the home folder, the conduit and the archive, so the second server has to
    // play what the killed one recorded.
    for (const int signal : {SIGKILL, SIGTERM}) {
        Process server({buildPath("bin/media_server"), folder / "home", "0"});
        // Port 0 leaves the choice to the server; the last word of its first line is the port it
        // got.
        ASSERT_NO_FATAL_FAILURE(connect(std::stoi(words(server.readLine()).back())));
        if (signal == SIGKILL) {
            ASSERT_TRUE(recordFeed(client, feedPort, archive));
            ASSERT_NO_FATAL_FAILURE(feed());
            ASSERT_TRUE(client.attach(&conduit));
            ASSERT_TRUE(annotate(conduit, archive, 1000, 5000, "white truck"));
        } else {
            ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4096, false, 0));
            ASSERT_TRUE(conduit.startMediaAcquisition());
            while (conduit.isAcquiringMedia()) Thread::sleep(5);
            EXPECT_THAT(player.played, HasSubstr("white truck"));
        }
        server.signal(signal);
        // SIGKILL cannot be handled and shows as 128 + 9 = 137, while SIGTERM has to lead to an
        // orderly exit.
        EXPECT_EQ(server.wait().status, signal == SIGKILL ? 128 + SIGKILL : 0);
    }
    EXPECT_THAT(readText(folder / "home/server.log"), HasSubstr("Server stopped."));
}

TEST_F(MediaServer, LeavesItsDatabaseToTheGroupWhenTheUmaskDoes) {
    // exec puts the server in the place of the shell, so that Process deals with the server
    // itself. A umask of 002 turns 0666 into 0664.
    Process server({"sh", "-c", "umask 002; exec \"$0\" \"$1\" 0", buildPath("bin/media_server"),
                    folder / "home"});
    server.readLine();
    for (const char* file : {"home/archives.db", "home/archives.db-wal"}) {
        const auto permissions = std::filesystem::status(folder / file).permissions();
        EXPECT_EQ(permissions, std::filesystem::perms{0664}) << file;
    }
}

TEST_F(MediaServer, StartsOnNoFolderOrPortOfAnother) {
    const std::string program = buildPath("bin/media_server");
    Process frozen({program, folder / "frozen", "0"});
    frozen.readLine();
    frozen.signal();
    frozen.wait();
    // Byte 18 of the SQLite header is the write version, and a value above 2 makes the database
    // read-only. The default mode of fstream keeps the other bytes.
    std::fstream(folder / "frozen/archives.db").seekp(18).put(3);  // So SQLite only reads it.
    Process server({program, folder / "home", "0"});
    const std::string port = words(server.readLine()).back();
    // The first server keeps running meanwhile, so its folder and its port are both taken.
    for (const auto& [home, wanted, complaint] :
         {std::tuple("home", std::string("0"), "another server uses " + folder / "home/archives"),
          {"other", port, "cannot listen on 127.0.0.1:" + port},
          {"frozen", "0", "cannot write to the database"},
          {"one;two", "0", "its path has a ';' in it"}}) {
        const ProcessResult second = Process({program, folder / home, wanted}).wait();
        EXPECT_EQ(second.status, 1);
        EXPECT_THAT(second.errors, HasSubstr(complaint));
    }
    ASSERT_NO_FATAL_FAILURE(connect(std::stoi(port)));
    ASSERT_TRUE(recordFeed(client, feedPort, archive));
    Process neighbour({program, folder / "other", "0"});
    ASSERT_NO_FATAL_FAILURE(connect(std::stoi(words(neighbour.readLine()).back())));
    ArchiveInformation none;
    EXPECT_FALSE(recordFeed(client, feedPort, none)) << "It would take the datagrams of the first";
    ASSERT_NO_FATAL_FAILURE(connect(std::stoi(port)));
    // The refused attempt of the neighbour must not have disturbed the first recorder.
    feed();
}

TEST_F(MediaServer, TheGuidesRecorderKeepsTheLastSlices) {
    struct RollingSchema : VideoSchema {
        using VideoSchema::VideoSchema;
        ServerConfiguration* allocateServerConfiguration(Server* server) override {
            // Naming MPEG2TSSchema goes past any override in VideoSchema, so that this recorder is
            // the one used.
            return MPEG2TSSchema::allocateServerConfiguration(
                new RollingRecorder(*server, 3 * kDatagram, 2));
        }
    };
    // The schema needs the server's payloads and so is filled later, but it is declared first so
    // that it is destroyed after the server.
    std::optional<RollingSchema> schema;
    ArchiveServer server(folder.path());
    ASSERT_NO_FATAL_FAILURE(
        connect(server.start(schema.emplace(server.getPayloads()), kLoopback, 0, folder.path())));
    ASSERT_TRUE(recordFeed(client, feedPort, archive));
    ASSERT_NO_FATAL_FAILURE(feed());
    Player player;
    ClientConfiguration configuration("video", &player, {}, {});
    ClientConduit conduit(&configuration);
    ASSERT_TRUE(client.attach(&conduit));
    ASSERT_TRUE(annotate(conduit, archive, 100, 200, "white truck"));
    ASSERT_NO_FATAL_FAILURE(feed());

    SlicedFile file;
    ASSERT_TRUE(file.open(archive.getFilename(), SlicedFile::READ));
    EXPECT_EQ(file.getNumberOfSlices(), 2u);
    Bytes kept(file.getLength());
    file.read(kept.data(), kept.size());
    // feed() leaves out the rest of the clip, so the kept bytes must end with the last whole
    // datagram, at 9400 in a clip of 10000 bytes.
    const auto end = clip.end() - clip.size() % kDatagram;
    EXPECT_EQ(kept, Bytes(end - kept.size(), end));
}

}  // namespace
}  // namespace quarnel::test
