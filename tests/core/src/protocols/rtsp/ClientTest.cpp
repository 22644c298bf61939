/*
 * Tests the RTSP client, first against a real GStreamer server and then against a scripted peer.
 * The scripted tests run in one thread: the peer's reply is put on the connection before the
 * client sends its request, so no server loop is needed. They check how replies are parsed,
 * limited and matched to requests, and what the client refuses to send.
 */
#include <sstream>

#include "quarnel/protocols/rtp/H264VideoProcessor.h"
#include "tests/core/src/protocols/rtsp/Viewer.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::protocols::rtsp {
namespace {

using namespace test;

TEST(Client, PlaysFromGStreamer) {
    const Clip clip({.format = "mp4", .bFrames = 2});
    Process server(
        {python(), sourcePath("tests/core/src/protocols/rtsp/gstreamer_server.py"), clip.path()});
    // The server prints its port as its first line, so reading that line also waits until it has
    // started.
    Viewer viewer(std::stoi(server.readLine()), "clip", "stream=0");
    std::list<std::string> methods;
    EXPECT_TRUE(viewer.client.options(viewer.url, methods, viewer.status, viewer.headers));
    EXPECT_THAT(methods, testing::Contains("PLAY"));

    rtp::H264VideoProcessor processor;
    ASSERT_TRUE(processor.initialize(viewer.media.at(0)));
    ASSERT_TRUE(viewer.play("npt=0-"));
    const Clip received(depacketize(processor, viewer.receivePictures(30)));
    EXPECT_EQ(frameHashes(received.path()), frameHashes(clip.path()));
    EXPECT_TRUE(viewer.teardown());
}

/// A client whose peer says what it is told to.
struct ScriptedClient : testing::Test {
    void SetUp() override {
        ASSERT_TRUE(listener.create(Socket::TYPE_TCP));
        ASSERT_TRUE(listener.bind(kLoopback, 0));
        ASSERT_TRUE(listener.listen(1));
        ASSERT_TRUE(client.initialize());
    }

    /// Connects anew, to a peer that sends `reply` and nothing more.
    void expect(const std::string& reply) {
        peer.close();
        // The client can connect before accept() is called because the listening socket completes
        // the connection in its backlog. A failed assertion in here leaves this helper but not the
        // calling test.
        ASSERT_TRUE(client.open(kLoopback, listener.getPort(), 10'000));
        ASSERT_TRUE(listener.accept(&peer));
        peer.send(reinterpret_cast<const unsigned char*>(reply.data()), reply.size());
        // With a timeout of 0 the client does not wait for data. Tests that count on a reply raise
        // it again after this call; the damage rounds leave it, so a cut-off reply costs no time.
        client.setTimeout(0);
    }

    bool setup(bool multicast) {
        return client.setup("u", multicast, session, destination, rtp, rtcp, serverRTP, serverRTCP,
                            ssrc, status, headers);
    }

    Socket listener, peer;
    Client client;
    Client::StatusLine status;
    Client::Headers headers;
    std::string session, destination;
    unsigned short rtp = 0, rtcp = 0, serverRTP = 0, serverRTCP = 0;
    std::uint64_t ssrc = 0;
};

TEST_F(ScriptedClient, ReadsATransportAndSurvivesItsDamage) {
    // Header names count in any case, and the session loses its timeout parameter. The port range
    // 4-9 gives RTP 4 and RTCP 9, the single server port 6970 implies 6971 for RTCP, and the SSRC
    // is hexadecimal, so fF is 255.
    const std::string reply =
        "\r\nRTSP/1.0 200 OK\r\nSESSION: 12345678;timeout=60\r\nContent-Length: 2\r\n"
        "Transport: RTP/AVP;multicast;server_port=6970;destination=224.1.1.1;port=4-9;ssrc=fF\r\n"
        "\r\nab";
    expect(reply);
    client.setTimeout(10'000);
    ASSERT_TRUE(setup(true));
    EXPECT_EQ(std::tie(session, destination, rtp, rtcp, serverRTP, serverRTCP, ssrc),
              std::tuple("12345678", "224.1.1.1", 4, 9, 6970, 6971, 255u));

    expect("RTSP/1.0 200 OK\r\nTransport: RTP/AVP;server_port=6970;destination=224.1.1.1\r\n\r\n");
    client.setTimeout(10'000);
    EXPECT_FALSE(setup(true)) << "it names no port of the group";

    Mutator mutator(6);
    for (int round = 0; round < 300; ++round) {
        const Bytes damaged = mutator.mutate(Bytes(reply.begin(), reply.end()));
        expect({damaged.begin(), damaged.end()});
        // The result does not matter, as some mutations leave the reply valid; odd rounds ask for
        // multicast, even ones for unicast.
        setup(round % 2);
    }
}

TEST_F(ScriptedClient, FailsOnBadOrBoundlessReplies) {
    std::string manyHeaders;
    for (int i = 0; i < 300; ++i) manyHeaders += "X" + std::to_string(i) + ": y\r\n";
    const std::string ok = "RTSP/1.0 200 OK\r\n";
    // A status line without a reason phrase is not accepted and leaves the code at 0. The other
    // cases fail after the status was read, so the code stays 200 although the call fails: callers
    // have to check the return value, not just the status.
    const std::pair<std::string, unsigned int> cases[] = {
        {"RTSP/1.0 404 Not Found\r\n\r\n", 404},
        {"RTSP/1.0 200\r\n\r\n", 0},
        {ok + "Content-Length: 4000000000\r\n\r\nabc", 200},
        {ok + "Content-Length: 99999999999\r\n\r\nabc", 200},
        {ok + manyHeaders + "\r\n", 200},
        {ok + std::string(20'000, 'x') + "\r\n\r\n", 200},
    };
    for (const auto& [reply, code] : cases) {
        expect(reply);
        client.setTimeout(10'000);
        Buffer body;
        EXPECT_FALSE(client.describe("u", status, headers, body)) << reply;
        EXPECT_EQ(status.first, code);
        EXPECT_EQ(body.getLength(), 0u);
    }
}

TEST_F(ScriptedClient, TakesNoLateReplyForThatToTheNextRequest) {
    expect("");
    EXPECT_FALSE(client.pause("u", "s", "", status, headers)) << "nothing has come yet";
    // The first reply belongs to the pause() that gave up, the second to the teardown(). Taking
    // the first would report 200 for a session that the server does not know.
    const std::string replies =
        "RTSP/1.0 200 OK\r\nCSeq: 0\r\n\r\nRTSP/1.0 454 Session Not Found\r\nCSeq: 1\r\n\r\n";
    peer.send(reinterpret_cast<const unsigned char*>(replies.data()), replies.size());
    client.setTimeout(10'000);
    EXPECT_FALSE(client.teardown("u", "s", status, headers));
    EXPECT_EQ(status.first, 454u);
}

TEST_F(ScriptedClient, SendsNothingThatHoldsALineBreak) {
    expect("RTSP/1.0 200 OK\r\n\r\n");
    client.setTimeout(10'000);
    std::ostringstream trace;
    client.setStream(&trace);
    EXPECT_FALSE(client.play("u\r\nX: y", "s", "", status, headers));
    EXPECT_FALSE(client.play("u", "s\nX: y", "", status, headers));
    EXPECT_FALSE(client.pause("u", "s", "npt=0-\r", status, headers));
    EXPECT_TRUE(client.play("u", "s", "npt=1-", status, headers));
    // The trace shows a single request, numbered 0: the three refused calls wrote nothing and used
    // up no sequence number. The reply has no CSeq and is accepted all the same.
    EXPECT_EQ(trace.str(),
              "SENT: \nPLAY u RTSP/1.0\r\nCSeq: 0\r\nSession: s\r\nRange: npt=1-\r\n\r\n\n\n"
              "RECEIVED:\nRTSP/1.0 200 OK\r\n\r\n\n\n");
}

}  // namespace
}  // namespace quarnel::protocols::rtsp
