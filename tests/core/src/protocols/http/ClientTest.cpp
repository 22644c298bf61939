/*
 * Drives an HTTP client over real sockets against a scripted server on the loopback address and
 * checks what the request object holds at the end. The fixture gives each of its tests a fresh
 * server and a client with a started thread pool. A typical test sets a script, adds a probe as a
 * blocking request, then reads status, message and body from the probe. Others use bare sockets or
 * queue requests without blocking, and then have to wait for the probes or stop the client before
 * the probes go out of scope.
 */
#include <gmock/gmock.h>

#include "quarnel/protocols/http/Client.h"
#include "quarnel/protocols/http/URL.h"
#include "tests/support/Mutator.h"
#include "tests/support/http/ScriptedServer.h"

namespace quarnel::protocols::http {
namespace {

using test::eventually;
using Server = test::ScriptedServer;
using testing::ElementsAre;
using testing::StartsWith;

struct Probe : Request {
    explicit Probe(unsigned short port, ContentTypeEnum expected = OTHER)
        : Request(expected), port(port) {}

    std::string getHost() const override { return host; }
    unsigned short getPort() const override { return port; }
    std::string getPath() const override { return path; }
    std::string getQuery() const override { return query; }
    // The base class decides whether the response is acceptable, and the body is copied only then.
    // finished() is called on both paths, so a refused response ends the request too.
    bool responseReceived(Buffer& received, const Headers& fields) override {
        const bool accepted = Request::responseReceived(received, fields);
        if (accepted) received.read(body, received.getLength());
        headers = fields;
        finished();
        return accepted;
    }
    void finished() override {
        ++endings;
        Request::finished();
    }

    unsigned short port;
    std::string host = Server::kHost, path = "a/b", query = "c=1", body;
    Headers headers;
    // Atomic because a queued request may end on a pool thread while the test thread reads the
    // count.
    std::atomic<int> endings = 0;
};

struct HTTP : testing::Test {
    // With a single worker a second request has to queue behind a running one, which the tests of
    // queueing and stopping rely on.
    HTTP() { client.start(1, 1, ThreadPool::LIFO); }

    // The script has to be set before the request goes out. addRequest() returns true even when
    // the answer turns out bad, so the outcome must be read from the probe, which must have ended
    // exactly once.
    void fetch(Probe& probe, Server::Script script) {
        server.setScript(std::move(script));
        EXPECT_TRUE(client.addRequest(&probe, true));
        EXPECT_TRUE(probe.isFinished());
        EXPECT_EQ(probe.endings, 1);
    }

    // Members are destroyed in reverse order, so the client goes before the server it talks to.
    Server server;
    Client client;
};

const std::string kOk = "HTTP/1.1 200 OK\r\n";
const std::string kChunked = kOk + "Transfer-Encoding: Chunked\r\n\r\n";
// The chunks hold 4 and 5 bytes and join to "Wikipedia". The extension ";x=y" after the second
// size must not reach the body.
const std::string kTwoChunks = kChunked + "4\r\nWiki\r\n5;x=y\r\npedia\r\n0\r\n\r\n";

TEST_F(HTTP, WritesTheRequest) {
    // The query "c=1" is joined with whatever separator is still lacking: "a/b" gets "?",
    // "a?map=b" gets "&", and "a?" and "a?map=b&" get none.
    for (const char* path : {"a/b", "a?", "", "a?map=b", "a?map=b&"}) {
        Probe probe(server.port());
        probe.path = path;
        fetch(probe, Server::sending(kOk + "\r\n"));
    }
    EXPECT_THAT(
        server.requests(),
        ElementsAre("GET /a/b?c=1 HTTP/1.1\r\nHost: 127.0.0.1:" + std::to_string(server.port()) +
                        "\r\nConnection: keep_alive\r\n\r\n",
                    StartsWith("GET /a?c=1 "), StartsWith("GET /?c=1 "),
                    StartsWith("GET /a?map=b&c=1 "), StartsWith("GET /a?map=b&c=1 ")));
}

TEST_F(HTTP, ReadsEveryFramingHoweverItIsCut) {
    // The body ends by chunks, by the closing of the connection, or by a length. In the last reply
    // the lines "noise" and "odd" are skipped, the later length 9 wins over 3, and the text behind
    // the ninth byte is dropped.
    for (const std::string& reply :
         {kTwoChunks, kOk + "\r\nWikipedia",
          std::string("noise\nHTTP/1.0 202 x\nodd\nContent-Length: 3\ncontent-length:  9 \n\n"
                      "Wikipedia and more")}) {
        // The status line takes 17 bytes, so pieces of 21 cut into the header line after it, or
        // into the body of the second reply. With 1000 each reply goes out whole.
        for (const std::size_t piece : {1, 21, 1000}) {
            Probe probe(server.port());
            fetch(probe, [=](Server::Connection& connection) {
                // Without this and the pause below, TCP could merge the small pieces and the
                // client would not see the cuts.
                connection.socket.setNoDelay(true);
                for (std::size_t at = 0; at < reply.size(); at += piece) {
                    connection.send(reply.substr(at, piece));
                    std::this_thread::sleep_for(std::chrono::milliseconds(1));
                }
            });
            EXPECT_EQ(probe.getStatus(), Request::SUCCEEDED) << reply;
            EXPECT_EQ(probe.body, "Wikipedia") << reply;
        }
    }
}

TEST_F(HTTP, EveryBadAnswerEndsTheRequestWithItsReason) {
    const std::string failed = "Request failed. Status: ERROR_OCCURRED, Error: ";
    const std::string code = "Request failed. Error: RESPONSE_ERROR_CODE: ";
    // HTML or XML in place of the expected image is reported as an exception with its body as the
    // text. A body two bytes short of its length, or chunks without the closing zero chunk, count
    // as read failures. The last size is 2^64, one more than 64 bits hold; if it wrapped to 0 it
    // would pass for the closing chunk.
    const std::pair<std::string, std::string> cases[] = {
        {"HTTP/1.1 404 Not Found\r\n", failed + "RESPONSE_ERROR_CODE: 404"},
        {"HTTP/1.1 503 Busy\r\n", failed + "RESPONSE_ERROR_CODE: 503"},
        {Server::reply("text/plain", "why", "500 Oops"), code + "500, Text: why"},
        {"HTTP/1.1 301 x\r\nLocation: /There\r\n\r\n",
         code + "301 Moved Permanently. Location: /there"},
        {Server::reply("Text/HTML", "page"), "Request failed. Exception: page"},
        {Server::reply("application/xml", ""), "Request failed. Exception: (unknown)"},
        {"", failed + "SOCKET_READ_FAILURE"},
        {kOk + "Content-Length: 5\r\n\r\nabc", failed + "SOCKET_READ_FAILURE"},
        {kChunked + "3\r\nabc\r\n", failed + "SOCKET_READ_FAILURE"},
        {"HTTP/1.1\r\n", failed + "INVALID_RESPONSE_FORMAT"},
        {kOk + "Content-Length: -1\r\n\r\n", failed + "INVALID_RESPONSE_FORMAT"},
        {kOk + "Content-Length: 4294967295\r\n\r\n", failed + "MEMORY_ERROR"},
        {kChunked + "10000000000000000\r\n", failed + "MEMORY_ERROR"},
    };
    for (const auto& [reply, message] : cases) {
        Probe probe(server.port(), Request::IMAGE);
        probe.setIncludeResponseText(true);
        fetch(probe, Server::sending(reply));
        EXPECT_EQ(probe.getStatus(), Request::ERROR_OCCURRED) << reply;
        EXPECT_EQ(probe.getMessage(), message);
    }
}

TEST_F(HTTP, EndlessAnswersAreCutOff) {
    // 65536 bytes, which is the chunk size 10000 in hexadecimal used below.
    const std::string block(1 << 16, 'x');
    const std::tuple<std::string, std::string, Request::ErrorEnum> cases[] = {
        {"", block, Request::INVALID_RESPONSE_FORMAT},
        {kOk, "a: b\r\n", Request::INVALID_RESPONSE_FORMAT},
        {kChunked, "\r\n", Request::INVALID_RESPONSE_FORMAT},
        {kChunked, "10000\r\n" + block + "\r\n", Request::MEMORY_ERROR},
        {kOk + "\r\n", block, Request::MEMORY_ERROR},
    };
    for (const auto& [head, repeated, error] : cases) {
        Probe probe(server.port());
        fetch(probe, [head = head, repeated = repeated](Server::Connection& connection) {
            // The loop ends only when send() fails, so the client itself has to give up and close
            // the connection.
            for (connection.send(head); connection.send(repeated);) {
            }
        });
        EXPECT_EQ(probe.getError(), error) << head;
    }
}

TEST_F(HTTP, SilenceIsNotTheEndOfABody) {
    client.setDataTimeout(50);
    Probe probe(server.port());
    fetch(probe, [](Server::Connection& connection) {
        // Without a length the body lasts until the connection closes. A timeout is no such end,
        // so the half that arrived must not pass for a complete body.
        connection.send(kOk + "\r\nthe first half");
        connection.stall();
    });
    EXPECT_EQ(probe.getError(), Request::SOCKET_READ_TIMEOUT);
}

TEST_F(HTTP, KnowsWhereAnAnswerEndsOnAConnectionThatStaysOpen) {
    // 204 and 304 have no body, whatever length they announce, and 103 is an interim answer with
    // the real one behind it. As the connection stays open, a client that waited for more would
    // report a timeout instead of these texts.
    const std::pair<std::string, std::string> cases[] = {
        {"HTTP/1.1 204 No Content\r\n\r\n", "RESPONSE_ERROR_CODE: 204"},
        {"HTTP/1.1 304 Not Modified\r\nContent-Length: 9\r\n\r\n", "RESPONSE_ERROR_CODE: 304"},
        {"HTTP/1.1 103 Early Hints\r\nLink: a\r\n\r\n" + kTwoChunks, "NONE"}};
    client.setDataTimeout(500);
    for (const auto& [reply, error] : cases) {
        Probe probe(server.port());
        fetch(probe, [reply = reply](Server::Connection& connection) {
            connection.send(reply);
            connection.stall();
        });
        EXPECT_EQ(probe.getErrorText(), error);
    }
}

TEST_F(HTTP, SurvivesDamagedAnswers) {
    test::Mutator mutator(3);
    const test::Bytes valid(kTwoChunks.begin(), kTwoChunks.end());
    for (int round = 0; round < 200; ++round) {
        const test::Bytes damaged = mutator.mutate(valid);
        Probe probe(server.port());
        fetch(probe, Server::sending({damaged.begin(), damaged.end()}));
        // Decoding chunks only takes framing away, so a body longer than what was sent would hold
        // bytes from elsewhere. Whether the damaged answer succeeds or fails is left open.
        EXPECT_LE(probe.body.size(), damaged.size());
    }
}

TEST_F(HTTP, RefusesWhatItCannotSend) {
    // Each case spoils one field through a member pointer. A line break in the query would
    // otherwise put a "Cookie" header of its own into the request.
    const std::pair<std::string Probe::*, std::string> cases[] = {
        {&Probe::query, ""},
        {&Probe::query, "a\r\nCookie: b"},
        {&Probe::path, "a\n"},
        {&Probe::host, std::string(Server::kHost) + '\0'}};
    for (const auto& [part, text] : cases) {
        Probe probe(server.port());
        probe.*part = text;
        EXPECT_FALSE(client.addRequest(&probe, true));
        EXPECT_EQ(probe.getMessage(), "Request failed. Status: NOT_STARTED, Error: EMPTY_REQUEST");
    }
    EXPECT_TRUE(server.requests().empty());
}

TEST_F(HTTP, ReportsARefusedConnection) {
    // Bound but not listening: the port stays reserved, and connecting to it is refused.
    Socket deaf;
    ASSERT_TRUE(deaf.create(Socket::TYPE_TCP));
    ASSERT_TRUE(deaf.bind(Server::kHost, 0));
    Probe waiting(deaf.getPort()), blocking(deaf.getPort());
    EXPECT_FALSE(client.addRequest(&waiting, false));
    EXPECT_EQ(waiting.getErrorText(), "SOCKET_ERROR_NUMBER: " + std::to_string(ECONNREFUSED));
    EXPECT_EQ(waiting.endings, 0) << "the caller knows already";
    // With the timeout at 0 the same refusal is expected as SOCKET_CONNECT_FAILURE, without the
    // system's error number.
    client.setConnectionTimeout(0);
    EXPECT_FALSE(client.addRequest(&blocking, true));
    EXPECT_EQ(blocking.getError(), Request::SOCKET_CONNECT_FAILURE);
}

TEST_F(HTTP, QueuedRequestsHoldNoConnectionOfASmallServer) {
    Socket listener;
    ASSERT_TRUE(listener.create(Socket::TYPE_TCP));
    ASSERT_TRUE(listener.bind(Server::kHost, 0));
    ASSERT_TRUE(listener.listen(100));
    // Serves one connection at a time in order of arrival, while the client's pool takes the
    // newest request first. If queued requests were already connected, this thread would block in
    // receive() on an idle connection and the client would wait for an answer on another. The
    // thread is joined before the listener is destroyed.
    const std::jthread oneAfterAnother([&] {
        for (Socket connection; listener.accept(&connection); connection.close()) {
            unsigned char request[1024];
            // A continue still runs connection.close() in the loop header.
            if (connection.receive(request, sizeof request) <= 0) continue;
            connection.send(reinterpret_cast<const unsigned char*>(kTwoChunks.data()),
                            kTwoChunks.size());
        }
    });
    // A list keeps its elements in place, and the client works with their addresses while more are
    // added.
    std::list<Probe> probes;
    for (int count = 0; count < 20; ++count) {
        EXPECT_TRUE(client.addRequest(&probes.emplace_back(listener.getPort()), false));
    }
    for (const Probe& probe : probes) {
        EXPECT_TRUE(eventually([&] { return probe.isFinished(); }));
        EXPECT_EQ(probe.body, "Wikipedia") << probe.getMessage();
    }
    // Makes accept() fail, which ends the loop above; without it the join at the end of the test
    // would hang.
    listener.shutdown();
}

TEST_F(HTTP, StopsAndStartsAgain) {
    client.setDataTimeout(3600'000);  // stopping must not wait for this
    Probe running(server.port()), queued(server.port());
    ASSERT_TRUE(client.addRequest(&running, false));
    // Once the server has seen the first request, the only worker is busy and the next request
    // must stay in the queue.
    ASSERT_TRUE(eventually([&] { return server.requests().size() == 1; }));
    ASSERT_TRUE(client.addRequest(&queued, false));
    EXPECT_EQ(queued.getStatus(), Request::DOWNLOADING);
    EXPECT_TRUE(client.stop());
    for (const Probe* probe : {&running, &queued}) {
        EXPECT_EQ(probe->getStatus(), Request::ABORTED);
        EXPECT_EQ(probe->endings, 0);
    }

    Probe refused(server.port()), synchronous(server.port()), later(server.port());
    EXPECT_FALSE(client.addRequest(&refused, false));
    EXPECT_EQ(refused.getMessage(), "HTTP Client thread pool is not running");
    // A blocking request does not need the pool, so it still works between stop() and start().
    fetch(synchronous, Server::sending(kTwoChunks));
    ASSERT_TRUE(client.start(1, 1));
    ASSERT_TRUE(client.addRequest(&later, false));
    ASSERT_TRUE(eventually([&] { return later.isFinished(); }));
    EXPECT_EQ(later.body, "Wikipedia");

    // Unlike stop(), this turns away blocking requests as well and leaves them untouched.
    client.shutdown();
    Probe untouched(server.port());
    EXPECT_FALSE(client.addRequest(&untouched, true));
    EXPECT_EQ(untouched.getStatus(), Request::NOT_STARTED);
}

TEST_F(HTTP, ARequestIsNotFinishedWhileItsTaskUsesIt) {
    struct Watcher : Client {
        void taskFinished(ConnectionTask*) override { wasFinished = probe->isFinished(); }
        Probe* probe = nullptr;
        // Starts as true so that the test also fails if taskFinished() is never called.
        bool wasFinished = true;
    } watcher;
    Probe probe(server.port());
    watcher.probe = &probe;
    server.setScript(Server::sending(kTwoChunks));
    ASSERT_TRUE(watcher.start(1, 1));
    ASSERT_TRUE(watcher.addRequest(&probe, true));
    EXPECT_FALSE(watcher.wasFinished);
    EXPECT_TRUE(probe.isFinished());
}

TEST_F(HTTP, ATaskThatRunsAgainReconnects) {
    server.setScript(Server::sending(kOk + "Connection: Close\r\n\r\nbody"));
    Probe probe(server.port());
    ConnectionTask task(nullptr);
    ASSERT_TRUE(task.initialize(&probe, 10000));
    // initialize() already connects. The answer's "Connection: Close" then drops that connection
    // in the first run, so the second run has to open another one.
    ASSERT_TRUE(task.isConnected());
    task.run();
    EXPECT_TRUE(task.isFinished());
    EXPECT_FALSE(task.isConnected());
    EXPECT_TRUE(task.isConnectionCloseRequested());
    task.run();
    EXPECT_EQ(server.requests().size(), 2u);
    EXPECT_EQ(probe.body, "body");
}

TEST(URL, EncodesAndParses) {
    EXPECT_EQ(percentEncode("a b,c~\xE9-._Z9"), "a%20b%2Cc~%E9-._Z9");
    EXPECT_FALSE(needsPercentEncoding("roads"));
    // The string is built with a count because a literal would end at the zero byte and be empty.
    EXPECT_TRUE(needsPercentEncoding(std::string(1, '\0')));
    unsigned int first = 0, second = 0;
    for (const char* bad : {"", "640", "640,", "a,1"}) {
        EXPECT_FALSE(parseNumberPair(bad, first, second)) << bad;
    }
    ASSERT_TRUE(parseNumberPair("640,480", first, second));
    EXPECT_EQ(std::pair(first, second), std::pair(640u, 480u));
}

}  // namespace
}  // namespace quarnel::protocols::http
