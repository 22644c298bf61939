// The client against a server in Python, which checks every field that it is sent.

#include <gmock/gmock.h>

#include <future>
#include <optional>
#include <regex>
#include <sstream>

#include "core/src/strell/client/Request.h"
#include "core/src/strell/client/connection/ClientConnection.h"
#include "quarnel/base/Logger.h"
#include "quarnel/strell/client/ServerManager.h"
#include "quarnel/strell/media/UDPMediaSource.h"
#include "tests/core/src/strell/client/Doubles.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/server/TestServer.h"

namespace quarnel::test {
namespace {

using namespace strell;
using testing::ElementsAre;
using Entry = EventLog::Entry;

const ArchiveInformation kRecord(ArchiveID(7), "seven", "plain", "", 100);
const UDPMediaSourceInformation kFeed("239.1.2.3", 5000, true);

Bytes bytesOf(std::string_view text) {
    return {text.begin(), text.end()};
}

// Runs the action on a thread of its own. The future that std::async returns waits in its
// destructor, so the action cannot outlive the locals it refers to if they were declared before
// the future.
template <class Action>
auto meanwhile(Action action) {
    return std::async(std::launch::async, action);
}

struct ScriptedServer : testing::Test {
    // Each word in `scripts` becomes an argument of its own. The script prints its port as its
    // first line, so reading that line also waits until it has got so far.
    void startServer(const std::string& scripts) {
        Arguments arguments = words(scripts);
        arguments.insert(arguments.begin(),
                         {python(), sourcePath("tests/core/src/strell/client/scripted_server.py")});
        port = static_cast<unsigned short>(std::stoi(server.emplace(arguments).readLine()));
    }

    // The listener is set before the connection is made, so that events sent right after it are
    // logged too. A failed ASSERT leaves only this function, not the test that called it.
    void connect(const std::string& scripts) {
        startServer(scripts);
        client.setEventListener(&events);
        ASSERT_TRUE(client.initialize());
        ASSERT_TRUE(client.attach(&conduit));
        ASSERT_EQ(client.connect("localhost", port, 5000), Client::CONNECTED);
    }

    // Makes the script's own checks part of each test: any exit status but 0 is a failure, shown
    // with what the script wrote to its error output. Some tests have lost or closed the
    // connection by now, so the result of disconnect is not looked at.
    void TearDown() override {
        client.disconnect();
        const ProcessResult result = server->wait();
        EXPECT_EQ(result.status, 0) << result.errors;
    }

    std::optional<Process> server;
    unsigned short port = 0;
    Annotation note{0, 2, nullptr, "anna", {3, 4}, 5};
    // Stands before the viewer so that it is destroyed after the conduit that may still refer to
    // it.
    UDPMediaSource sharedStream{0};
    EventLog events;
    ServerManager client;
    Viewer viewer;
    ClientConduit& conduit = viewer.conduit;
};

TEST_F(ScriptedServer, Requests) {
    connect("requests");
    EXPECT_EQ(client.connect("localhost", port, 0), Client::ALREADY_CONNECTED);
    EXPECT_TRUE(client.serverIsLocalhost());

    // The stale entry must not survive a successful answer.
    std::list<std::string> services{"stale"};
    ASSERT_TRUE(client.getSupportedServices(services));
    EXPECT_THAT(services, ElementsAre("a", "b"));
    // Starts with one item, since an empty answer is a success that has to clear the list.
    std::list<ServerUDPMediaSourceInformation> sources(1);
    EXPECT_TRUE(client.query(sources));
    EXPECT_TRUE(sources.empty());

    std::list<ArchiveInformation> archives;
    ASSERT_TRUE(client.query(archives));
    EXPECT_EQ(archives.back().getID(), ArchiveID(8));
    // Reuses the filled list, so a size of 1 also shows that the earlier archives were replaced.
    EXPECT_TRUE(client.query(archives, "truck", true));
    EXPECT_EQ(archives.size(), 1u);
    ArchiveInformation archive(ArchiveID(7), "", "", "", 0);
    EXPECT_TRUE(client.query(archive));
    EXPECT_EQ(archive.getFilename(), "seven");
    EXPECT_TRUE(client.query(archive, 3));
    unsigned int serverConduit = 0;
    EXPECT_TRUE(client.query(serverConduit, 7));
    EXPECT_EQ(serverConduit, 3);

    std::list<AnnotationAction> actions;
    ASSERT_TRUE(client.query(actions, 7));
    // The caller has to free both the annotation and its payload. The payload goes first, by hand,
    // because it is reached through the annotation.
    const std::unique_ptr<Annotation> annotation(actions.front().getAnnotation());
    delete annotation->getPayload();
    EXPECT_EQ(actions.front().getEventID(), AnnotationAction::MOVE);
    EXPECT_EQ(actions.front().getOffset(), 500U);
    EXPECT_EQ(annotation->getAuthor(), "anna");
    EXPECT_FALSE(client.query(actions, 7));

    QueryStatement statement;
    statement.addTableName("Archive");
    statement.addDataColumn("ID", QueryResult::DATA_TYPE_INT);
    std::list<QueryResult> rows;
    ASSERT_TRUE(client.query(statement, rows, 5));
    // The data buffer is the caller's to free as well; the temporary pointer does it once the
    // length has been read.
    EXPECT_EQ(std::unique_ptr<Buffer>(rows.front().getData())->getLength(), 4U);

    std::string value;
    EXPECT_TRUE(client.getServerProperty("site", value));
    EXPECT_EQ(value, "north");
    EXPECT_FALSE(client.getServerProperty("none", value));
}

TEST_F(ScriptedServer, Administration) {
    connect("administration");
    std::list<ServerConduitManager*> conduits;
    ASSERT_TRUE(client.getServerConduitManagers(conduits));
    // The managers in the list are raw pointers that the caller must delete.
    const std::unique_ptr<ServerConduitManager> foreign(conduits.front());
    // These start out different from the values expected below, so an output that was never
    // written would be noticed.
    auto type = ServerConduit::NO_SOURCE;
    bool acquiring = false;
    unsigned long long offset = 0;
    ASSERT_TRUE(foreign->getInformation(type, acquiring, offset));
    EXPECT_EQ(type, ServerConduit::IMPORT_SOURCE);
    EXPECT_TRUE(acquiring);
    EXPECT_EQ(offset, 900);
    // A conduit that was merely listed can be asked about but not steered. The recorder, which
    // this client attaches itself, can be started and stopped.
    EXPECT_FALSE(foreign->startMediaAcquisition());

    ServerConduitManager recorder;
    unsigned long long length = 0;
    ASSERT_TRUE(client.attach(recorder, "plain"));
    EXPECT_TRUE(recorder.import("far.ts", true, length));
    // 2^33 does not fit into 32 bits: a length cut to that size would arrive as 0.
    EXPECT_EQ(length, 1ULL << 33);
    const ServerUDPMediaSourceInformation listed(1, "plain", {}, "239.1.2.3", 5000, true);
    EXPECT_TRUE(recorder.setSharedMediaSource(listed, 1316, 65536));
    EXPECT_TRUE(recorder.setSharedMediaSource(kFeed, kRecord, 1316, 65536));
    EXPECT_TRUE(recorder.startMediaAcquisition());
    EXPECT_TRUE(recorder.stopMediaAcquisition());
    EXPECT_TRUE(client.detach(recorder.getNumber()));

    std::list<ChannelManager*> channels;
    ASSERT_TRUE(client.getChannelManagers(channels));
    // The same rule as for conduits: the list hands over ownership, and a channel found this way
    // gives information but refuses changes.
    const std::unique_ptr<ChannelManager> fixed(channels.front());
    bool hasDestination = false, delivering = false, ended = true, looping = false;
    ArchiveInformation archive;
    std::string address;
    unsigned int targetPort = 0, payloadLength = 0;
    unsigned char timeToLive = 0;
    ASSERT_TRUE(fixed->getInformation(hasDestination, archive, address, targetPort, delivering,
                                      offset, ended, looping, payloadLength, timeToLive));
    EXPECT_TRUE(hasDestination);
    EXPECT_TRUE(delivering);
    EXPECT_FALSE(ended);
    EXPECT_TRUE(looping);
    EXPECT_EQ(targetPort, 6000);
    EXPECT_EQ(offset, 77);
    EXPECT_EQ(payloadLength, 1316);
    EXPECT_EQ(timeToLive, 9);
    EXPECT_FALSE(fixed->setLoopingEnabled(true));

    ChannelManager channel;
    ASSERT_TRUE(client.attach(channel));
    // The two calls differ only in the fourth argument: a payload length of 0 is refused, 1316 is
    // accepted.
    EXPECT_FALSE(channel.setMediaDestination(kRecord, "127.0.0.1", 6000, 0, 9));
    EXPECT_TRUE(channel.setMediaDestination(kRecord, "127.0.0.1", 6000, 1316, 9));
    EXPECT_TRUE(channel.setLoopingEnabled(true));
    EXPECT_TRUE(channel.startMediaDelivery());
    EXPECT_TRUE(channel.stopMediaDelivery());
    EXPECT_TRUE(client.detachChannel(channel.getNumber()));

    EXPECT_TRUE(client.load("schema.so"));
    EXPECT_TRUE(client.removeArchive(7));
    EXPECT_TRUE(client.updateArchiveDescription(7, "truck"));
    std::list<std::string> schemas;
    ASSERT_TRUE(client.getLoadedSchemas(schemas));
    EXPECT_EQ(schemas.front(), "plain");
    std::string text;
    unsigned long long total = 0, used = 0, free = 0;
    ASSERT_TRUE(client.getDiskInformation(text, total, used, free));
    EXPECT_EQ(text, "/disk");
    EXPECT_EQ(total, 10);
    EXPECT_EQ(used, 6);
    EXPECT_EQ(free, 4);
    std::list<ClientInformation> clients;
    ASSERT_TRUE(client.getConnectedClients(clients));
    EXPECT_EQ(clients.front().getHostname(), "here");
    EXPECT_TRUE(client.detectSchema(text, "far.ts", false, 1000, 2000));
    EXPECT_EQ(text, "a");
    EXPECT_TRUE(client.detectSchema(text, kFeed, 1000, 2000));
    EXPECT_EQ(text, "b");
}

TEST_F(ScriptedServer, OffersLocalFilesToTheServerAlone) {
    connect("upload");
    const TemporaryDirectory folder;
    writeText(folder / "file", "local bytes");
    std::string service;
    // The script already listens on `port`, so the file cannot be offered there. With 0 the system
    // picks a free port.
    EXPECT_FALSE(client.detectSchema(service, folder / "file", false, port, 3000, 1000, 2000));
    EXPECT_TRUE(client.detectSchema(service, folder / "file", false, 0, 3000, 1000, 2000));
    EXPECT_EQ(service, "local");

    ServerConduitManager recorder;
    unsigned long long length = 0;
    ASSERT_TRUE(client.attach(recorder, "plain"));
    EXPECT_TRUE(recorder.import(folder / "file", false, 0, 3000, length));
    // "local bytes" has 11 characters.
    EXPECT_EQ(length, 11);
    EXPECT_TRUE(recorder.startMediaAcquisition());
    std::list<std::string> services;
    // An ordinary request at the end shows that the connection still answers after the upload.
    EXPECT_TRUE(client.getSupportedServices(services));
}

TEST_F(ScriptedServer, PlaysAnnotatesAndReversesOverTCP) {
    connect("playback");
    // Neither request can succeed: the first names a service other than the conduit's "plain", the
    // second passes false with UDP, where the datagram tests pass true.
    EXPECT_FALSE(conduit.acquireArchive({ArchiveID(7), "", "other", "", 0}, TCP, 2000, false, 0));
    EXPECT_FALSE(conduit.acquireArchive(kRecord, UDP, 2000, false, 0));
    // The reply names another host, where nothing listens.
    ASSERT_TRUE(conduit.acquireArchive(kRecord, TCP, 2000, false, 0));
    ASSERT_TRUE(conduit.setPlaybackSpeed(SPEED_4X));
    ASSERT_TRUE(conduit.startMediaAcquisition());
    bool supported = false;
    EXPECT_TRUE(conduit.getAnnotationSupported(supported));
    EXPECT_TRUE(supported);
    // The collector has no hook here and refuses nothing, so this error is not its own. The
    // acquisition has to go on in spite of it.
    ASSERT_TRUE(events.sees(Event::MEDIA_HANDLING_ERROR));
    // This is 100, the offset where the way back ends below, plus the seven bytes of "forward".
    ASSERT_TRUE(eventually([&] { return viewer.offset() == 107; }));
    EXPECT_TRUE(conduit.isAcquiringMedia());

    // The note has to take on the ID that the server gives it, since the calls below pass the same
    // object.
    EXPECT_TRUE(conduit.create(&note, "extra"));
    EXPECT_EQ(note.getID(), 42);
    EXPECT_TRUE(conduit.move(&note, 200));
    EXPECT_TRUE(conduit.modify(&note));
    EXPECT_TRUE(conduit.clear(&note, 300));

    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    // After the turn to reverse, a clear without an offset is refused. The one above named its
    // offset and came before the turn.
    EXPECT_FALSE(conduit.clear(&note));
    ASSERT_TRUE(eventually([&] { return !conduit.isAcquiringMedia(); }));
    // The turn dropped the bytes of the first run, so this is "forward" a second time, fetched in
    // reverse and put together in media order.
    EXPECT_EQ(viewer.media.take(), bytesOf("forward"));
    EXPECT_EQ(viewer.offset(), 100U);
    EXPECT_TRUE(client.detach(&conduit));
}

TEST_F(ScriptedServer, TakesDatagramsFromTheServerAloneAndFollowsSharedStreams) {
    connect("datagrams");
    ASSERT_TRUE(conduit.acquireArchive(kRecord, UDP, 2000, true, 0));
    ASSERT_TRUE(conduit.startMediaAcquisition());
    ASSERT_TRUE(eventually([&] { return viewer.media.size() >= 6; }));
    // Exactly the server's six bytes: anything taken from another sender would show up among them.
    EXPECT_THAT(viewer.media.take(), ElementsAre(1, 2, 3, 4, 5, 6));
    // Without synchronization the offset is 106 and agrees with the six bytes taken. With it the
    // offset is 9000, which no count of these bytes could give, so it has to come from the server.
    conduit.setOffsetSynchronizationEnabled(false);
    EXPECT_TRUE(eventually([&] { return viewer.offset() == 106; }));
    conduit.setOffsetSynchronizationEnabled(true);
    EXPECT_EQ(viewer.offset(), 9000U);
    ASSERT_TRUE(events.sees(Event::MEDIA_DELIVERY_ERROR));
    EXPECT_EQ(conduit.getMediaSourceType(), ClientConduit::NONE);

    sharedStream.setNetworkInterface("127.0.0.1");
    ASSERT_TRUE(conduit.setSharedMediaSource(&sharedStream, 3, 2000));
    // The speed of a shared stream cannot be changed, but notes can still be cleared on it, even
    // without an offset.
    EXPECT_FALSE(conduit.setPlaybackSpeed(SPEED_2X));
    EXPECT_TRUE(conduit.clear(&note));
    ASSERT_TRUE(events.sees(Event::SERVER_UDP_MEDIA_SOURCE_REMOVED));
    EXPECT_TRUE(conduit.clear(&note, 50));
    // Losing the shared source on the server does not take the local stream away; the conduit goes
    // on with it as an ordinary source. The change may follow the event, hence the wait.
    EXPECT_TRUE(eventually([&] { return conduit.getMediaSourceType() == ClientConduit::OTHER; }));
}

TEST_F(ScriptedServer, AFailedHandlerStopsItsDelivery) {
    connect("failed_handler");
    // Refuses the very first delivery. The event shows the client's side of it; what the server is
    // told is judged by the script, through its exit status.
    viewer.media.onMedia = [] { return false; };
    ASSERT_TRUE(conduit.acquireArchive(kRecord, TCP, 2000, false, 0));
    ASSERT_TRUE(conduit.startMediaAcquisition());
    EXPECT_TRUE(events.sees(Event::MEDIA_HANDLING_ERROR));
}

TEST_F(ScriptedServer, ARefusedArchiveReleasesTheOneBefore) {
    connect("refusal");
    ASSERT_TRUE(conduit.acquireArchive(kRecord, TCP, 2000, false, 0));
    EXPECT_FALSE(conduit.acquireArchive(kRecord, TCP, 2000, false, 0));
    // The first archive must not stay in use once a second request has been made, even though that
    // one failed.
    EXPECT_EQ(conduit.getMediaSourceType(), ClientConduit::NONE);
}

TEST_F(ScriptedServer, AnEndlessListFailsAndAnEndlessEventEndsTheConnection) {
    connect("excess");
    std::list<std::string> services;
    EXPECT_FALSE(client.getSupportedServices(services));
    ASSERT_TRUE(events.sees(Event::SERVER_CONNECTION_LOST));
    // ID 3 is the lost connection awaited above. As the only entry it also shows that nothing of
    // the endless event reached the listener.
    EXPECT_THAT(events.entries(), ElementsAre(Entry{Event::CLIENT, 3}));
}

TEST_F(ScriptedServer, HandsOnSoundEventsAndLeavesAtShutdown) {
    connect("events");
    // Waits for four entries and then compares them all in order, so an unsound event that was
    // passed on would upset either the count or the sequence.
    ASSERT_TRUE(eventually([&] { return events.entries().size() == 4; }));
    EXPECT_THAT(events.entries(),
                ElementsAre(Entry{Event::SERVER, 7, fromHex("0000000000000200")},
                            Entry{Event::SERVER, 4, fromHex("00000003 00000001 61")},
                            Entry{Event::SERVER, 1, bytesOf("own")}, Entry{Event::SERVER, 1}));
    // The test never calls disconnect: the client has to leave by itself when the server shuts
    // down.
    EXPECT_FALSE(client.isConnected());
}

TEST_F(ScriptedServer, LateRepliesFindNoCancelledDetachedOrDestroyedControl) {
    connect("controls");
    Remote& remote = viewer.remote;
    EXPECT_EQ(remote.ask({11, Command::SERVICE_COMMAND_HANDLER, "service"}), "done");
    EXPECT_EQ(remote.ask({12, Command::SERVER_MEDIA_HANDLER, "handler", 6}), "failed");

    // Held by a pointer so that the command, its reply and its buffers can be destroyed while the
    // server still owes an answer. A late reply written there would touch freed memory.
    auto unawaited = std::make_unique<TextCommand>(13, Command::MEDIA_PROCESSOR, "");
    ASSERT_TRUE(remote.sendCommand(unawaited->command, false));
    // The script prints a line when it has come to this point, so the cancellation hits a command
    // that is already under way.
    server->readLine();
    EXPECT_TRUE(remote.cancelCommand(unawaited->command.getNumber()));
    unawaited.reset();

    auto detached = meanwhile([&] { return remote.ask({14, Command::MEDIA_PROCESSOR, ""}); });
    server->readLine();
    EXPECT_FALSE(remote.cancelCommand(3));
    // Detaching wakes the thread that waits for command 14 and marks its reply as failed.
    ASSERT_TRUE(client.detach(&conduit));
    EXPECT_EQ(detached.get(), "failed");

    auto doomed = std::make_unique<Remote>();
    ASSERT_TRUE(client.attach(doomed.get(), "plain"));
    // Copies the plain pointer, because `doomed` itself is reset on this thread while the other
    // one is still inside ask().
    auto orphaned = meanwhile([control = doomed.get()] {
        return control->ask({15, Command::MEDIA_PROCESSOR, ""});
    });
    server->readLine();
    doomed.reset();
    // Destroying the control also ends the wait, but nobody sets the reply any more. It keeps its
    // first state, which answer() gives as "pending", unlike the "failed" after a detachment.
    EXPECT_EQ(orphaned.get(), "pending");

    std::list<std::string> services;
    // Another round trip comes before the count, and still no reply may have been announced to the
    // remote.
    EXPECT_TRUE(client.getSupportedServices(services));
    EXPECT_EQ(remote.unawaitedReplies, 0);
}

TEST_F(ScriptedServer, TheEndOfAConnectionFailsAllWhoWait) {
    // Two script names for two connections: the first is ended by the client, the second by the
    // server.
    connect("stall vanish");
    auto acquired = meanwhile([&] { return conduit.acquireArchive(kRecord, TCP, 2000, false, 0); });
    // Only after this line is the request known to have reached the script, so the disconnect
    // meets a command that waits for its reply.
    server->readLine();
    EXPECT_TRUE(client.disconnect());
    EXPECT_FALSE(acquired.get());

    ASSERT_EQ(client.connect("127.0.0.1", port, 0), Client::CONNECTED);
    // Each call fills a list of its own, so the two threads share nothing but the client.
    const auto list = [&] {
        std::list<ArchiveInformation> archives;
        return client.query(archives);
    };
    auto asking = meanwhile(list);
    server->readLine();
    // The script has seen the first query but answers neither, so this one may still be waiting
    // for its turn. With the remote's command there are three waiters, and the end of the
    // connection must release them all.
    auto queueing = meanwhile(list);
    EXPECT_EQ(viewer.remote.ask({13, Command::MEDIA_PROCESSOR, ""}), "failed");
    EXPECT_FALSE(asking.get());
    EXPECT_FALSE(queueing.get());
    ASSERT_TRUE(events.sees(Event::SERVER_CONNECTION_LOST));
    // One event for two ended connections: only the loss is reported, not the disconnect that the
    // client asked for.
    EXPECT_THAT(events.entries(), ElementsAre(Entry{Event::CLIENT, 3}));
    EXPECT_FALSE(client.isConnected());
}

TEST_F(ScriptedServer, DisconnectingDoesNotWaitForAnEventThatWaitsForTheServer) {
    connect("stall_behind_an_event");
    // The conduit is busy with this command while an event for it arrives and has to wait.
    // Disconnecting must end the command first, not wait for the event behind it.
    auto acquired = meanwhile([&] { return conduit.acquireArchive(kRecord, TCP, 2000, false, 0); });
    server->readLine();
    Thread::sleep(200);                // Lets the event reach the conduit.
    EXPECT_TRUE(client.disconnect());  // The script's patience ends before the command's.
    EXPECT_FALSE(acquired.get());
}

TEST_F(ScriptedServer, StoppingInsideAReverseBlockIsNoError) {
    connect("half_a_block");
    ASSERT_TRUE(conduit.acquireArchive(kRecord, TCP, 2000, false, 0));
    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    ASSERT_TRUE(conduit.startMediaAcquisition());
    ASSERT_TRUE(conduit.stopMediaAcquisition());
    // Had any of the half block been handed on before the stop, it would stand in the collector
    // beside "whole".
    EXPECT_EQ(viewer.play(), bytesOf("whole"));
    ASSERT_TRUE(events.sees(Event::END_OF_MEDIA));
    // The end of the media is the only event, so the stop in mid-block raised no error.
    EXPECT_EQ(events.entries().size(), 1U);
}

// Or each stop, and so each seek, would last until the reader gives up on a silent server.
TEST_F(ScriptedServer, StopsReadingBeforeTheServerStopsSending) {
    connect("late_bytes");
    ASSERT_TRUE(conduit.acquireArchive(kRecord, TCP, 2000, false, 0));
    ASSERT_TRUE(conduit.startMediaAcquisition());
    // Waits for the four bytes of "seen", so that the stop falls between them and the ones that
    // come late.
    ASSERT_TRUE(eventually([&] { return viewer.media.size() == 4; }));
    ASSERT_TRUE(conduit.stopMediaAcquisition());
    EXPECT_EQ(viewer.media.take(), bytesOf("seen"));
    // The late bytes are neither lost nor counted to the stopped run; the next start delivers
    // them.
    EXPECT_EQ(viewer.play(), bytesOf("late"));
}

TEST_F(ScriptedServer, MediaThatComesAfterTheNewsOfItsEndIsWaitedFor) {
    connect("late_media");
    ASSERT_TRUE(conduit.acquireArchive(kRecord, TCP, 2000, false, 0));
    // play() also checks that the end is reported once, so the handler may hear of it only after
    // the last byte, however early the server announced it.
    EXPECT_EQ(viewer.play(), bytesOf("forward"));
    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    EXPECT_EQ(viewer.play(), bytesOf("forward"));

    ASSERT_TRUE(conduit.startMediaAcquisition());
    EXPECT_TRUE(events.sees(Event::MEDIA_ACQUISITION_ERROR)) << "the rest never came";
    // The two complete plays account for both ends. The run that broke off must report an error
    // and not pass for a finished one.
    EXPECT_EQ(viewer.media.endsOfMedia, 2);
}

TEST_F(ScriptedServer, TheLogTellsWhatWasLostOverUDP) {
    std::ostringstream log;
    // Set before connecting, so that the log covers the whole life of the connection.
    Logger::setStream(&log);
    connect("lost_datagrams");
    ASSERT_TRUE(conduit.acquireArchive(kRecord, UDP, 2000, true, 0));
    // A loss does not make the playback fail: what did arrive is delivered, and the end is
    // reported as usual.
    EXPECT_EQ(viewer.play(), bytesOf("seen"));
    // The logger was given the address of a local stream, so it must be turned away before that
    // stream goes out of scope.
    Logger::setStream(nullptr);
    EXPECT_THAT(log.str(), testing::HasSubstr("6 bytes of the media were lost"));
}

TEST_F(ScriptedServer, AnUnansweredKeepAliveEndsTheConnection) {
    // Both are set before connecting and are short, so that they run out while the test waits for
    // the event.
    client.setKeepAliveInterval(1);
    client.setKeepAliveTimeout(1);
    connect("keep_alive");
    EXPECT_TRUE(events.sees(Event::SERVER_CONNECTION_LOST));
}

TEST_F(ScriptedServer, AnUnansweredCommandTimesOutUnlessAServiceWorksOnIt) {
    startServer("ignore");
    // Uses a connection directly, without the fixture's client, to give commands a limit of only
    // 100 milliseconds.
    ClientConnection connection(client, std::chrono::milliseconds(100));
    ASSERT_EQ(connection.open("127.0.0.1", port, 0), "");
    TextCommand work(1, Command::MEDIA_PROCESSOR, "");
    // Atomic because the completion may be called on another thread than this one.
    std::atomic<bool> isOver = false;
    ASSERT_TRUE(connection.route(work.command, "", [&](Exchange&) { isOver = true; }));
    Request request(Command::KEEP_ALIVE);
    Command command = request.makeCommand(Command::SERVER);
    // The script ignores the command, so send() comes back with a failure once the limit has
    // passed.
    EXPECT_FALSE(request.send(command, [&](Command& routed, Exchange::Completion completed) {
        return connection.route(routed, "", completed);
    }));
    // The work was routed before the request that has just timed out, so it has waited longer than
    // the limit and is still open.
    EXPECT_FALSE(isOver);
    // The system asks for signs of life: timer 02 of an open connection (01) to the server's port.
    const Bytes number{std::uint8_t(port >> 8), std::uint8_t(port)};
    const std::regex row(':' + toHex(number) + " 01 [0-9a-f:]+ 02:", std::regex::icase);
    EXPECT_TRUE(eventually([&] { return std::regex_search(run({"cat", "/proc/net/tcp"}), row); }));
    connection.close();
    // Closing completes what is still open before it returns, so the flag can be read at once.
    EXPECT_TRUE(isOver);
}

/// Answers a client's first command with given bytes, and hangs up.
class DamagedReplies : public testing::Test {
protected:
    using Question = std::function<bool(ServerManager&)>;

    // Port 0 lets the system choose. The socket stays open for the whole test, and each ask()
    // makes a new connection to it.
    void SetUp() override {
        ASSERT_TRUE(_door.create(Socket::TYPE_TCP));
        ASSERT_TRUE(_door.bind("127.0.0.1", 0));
        ASSERT_TRUE(_door.listen(1));
    }

    bool ask(const Question& question, const Bytes& answer) {
        // A new client for each question, because the prepared replies answer command 0, the first
        // that a client sends.
        ServerManager client;
        Socket peer;
        EXPECT_TRUE(client.initialize());
        // One thread can connect first and accept afterwards: the system completes the handshake
        // for a listening socket by itself.
        EXPECT_EQ(client.connect("127.0.0.1", _door.getPort(), 0), Client::CONNECTED);
        EXPECT_TRUE(_door.accept(&peer));
        // The question blocks until it is answered, so it needs its own thread while this one
        // plays the server.
        auto result = meanwhile([&] { return question(client); });
        // Holds the answer back until the command begins to arrive, but not for ever.
        peer.select(Socket::SELECT_READ, 30'000);
        peer.send(answer.data(), static_cast<unsigned int>(answer.size()));
        // Ends the stream, so that a reply that promises more bytes than it has cannot keep the
        // client waiting for them.
        peer.shutdown();
        return result.get();
    }

    /// A success for command 0 whose payload is one block of `length` bytes at most.
    static Bytes replyWith(Bytes payload, std::size_t length) {
        Bytes reply = fromHex(
            "00000000 00000000 00000000 00000000 01"
            "00000100 00000000 00000000 00000000 000000");
        // The length is cut to one byte, so it must stay below 256. The longest list used here has
        // 78 bytes.
        reply.insert(reply.end(), {static_cast<std::uint8_t>(length), 0, 0, 0, 1});
        // Pads with zeros, or cuts, to the fixed size of the block, so a mutated payload of any
        // length still gives a reply of the right size.
        payload.resize(256);
        reply.insert(reply.end(), payload.begin(), payload.end());
        return reply;
    }

private:
    Socket _door;
};

/// Asks for a list, which a failure must leave empty, and frees its items.
template <class Item, class Ask, class Free>
bool listed(Ask ask, Free free) {
    std::list<Item> items;
    const bool succeeded = ask(items);
    EXPECT_TRUE(succeeded || items.empty());
    // After a failure the list is empty and this loop does nothing, so whatever had been read by
    // then must already have been freed by the client.
    for (Item& item : items) free(item);
    return succeeded;
}

bool listArchives(ServerManager& client) {
    return listed<ArchiveInformation>([&](auto& list) { return client.query(list); }, [](auto&) {});
}

bool listActions(ServerManager& client) {
    return listed<AnnotationAction>([&](auto& list) { return client.query(list, 7); },
                                    [](auto& action) {
                                        // The payload has to go first, since it is reached through
                                        // the annotation.
                                        delete action.getAnnotation()->getPayload();
                                        delete action.getAnnotation();
                                    });
}

bool listConduits(ServerManager& client) {
    return listed<ServerConduitManager*>(
        [&](auto& list) { return client.getServerConduitManagers(list); },
        [](auto* manager) { delete manager; });
}

TEST_F(DamagedReplies, AreFailuresThatLeaveNothingBehind) {
    const std::pair<Question, std::string> kLists[] = {
        {listArchives, "00000001 61 0000000000000000 00000000 00000007 00000000 00000000 00 00"},
        {listActions,
         "00000001 0000000000000009 00000001 00000002 00000000 00000003 00000004 00000005 00"},
        {listConduits, "00000004 00000001 61 01"},
    };
    Mutator mutator(24);
    for (const auto& [question, item] : kLists) {
        // The count 2 and then the same item twice; for the archives that is 4 + 31 + 31 = 66
        // bytes.
        const Bytes two = fromHex("00000002" + item + item);
        EXPECT_TRUE(ask(question, replyWith(two, two.size())));
        // One byte short: the first item is complete and the second breaks off at its end, so an
        // item already made has to be given up again. A length of 0 lacks even the count.
        EXPECT_FALSE(ask(question, replyWith(two, two.size() - 1)));
        EXPECT_FALSE(ask(question, replyWith(two, 0)));
        for (int round = 0; round < 60; ++round) {
            // Damages the whole reply, headers included. The next line keeps the headers sound, so
            // that its damage gets as far as the reading of the items. Neither result is checked,
            // as a mutated reply may still be valid; the check that counts is the one in listed().
            ask(question, mutator.mutate(replyWith(two, two.size())));
            ask(question, replyWith(mutator.mutate(two), two.size()));
        }
    }
}

}  // namespace
}  // namespace quarnel::test
