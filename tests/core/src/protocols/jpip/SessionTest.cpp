/*
 * Exercises the life of a client session: the exact request texts, the transports and framings,
 * caches kept between sessions, recovery from lost answers, aborting, and the refusal of bad
 * calls. The tests steer the server through X- header items set on the client, then judge the
 * outcome by the client's status, by the decoded image, or by the "requests" and "sent" files that
 * the server side writes. Where a test needs just the later traffic, it deletes the file first.
 * The last test does without the shared fixture and lets a scripted server send one fixed answer
 * per case.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/protocols/jpip/StatusListener.h"
#include "tests/core/src/protocols/jpip/Browsing.h"
#include "tests/support/http/ScriptedServer.h"

namespace quarnel::test {
namespace {

using protocols::jpip::Cache;
using testing::ElementsAre;
using testing::HasSubstr;
using Sessions = Browsing;

struct Recorder : protocols::jpip::StatusListener {
    void statusUpdated(ImageServer::Client::StatusEnum status) override {
        statuses.push_back(status);
    }
    std::vector<int> statuses;
};

TEST_F(Sessions, RequestsHaveTheirExactTexts) {
    Client client;
    ASSERT_TRUE(client.setHTTPHeaderItems({"A: b"}));
    ASSERT_TRUE(connect(client, publish("-r 50")));
    ASSERT_TRUE(client.requestMainHeader());
    // The header is complete by now, so this call succeeds without sending anything; the expected
    // text below has one such request, not two.
    ASSERT_TRUE(client.requestMainHeader());
    ASSERT_EQ(fetch(client, kWhole, {30, 20}, {271, 2}), Client::STATUS_COMPLETE);
    EXPECT_EQ(client.getReasonCode(), 2u);
    ASSERT_TRUE(client.requestAllMetadata());
    await(client);
    // Closes the channel before the log is read, since the closing request is part of the expected
    // text.
    client.disconnect();
    const auto post = [](const std::string& body) {
        return "POST /jpip HTTP/1.1\r\nContent-type: "
               "application/x-www-form-urlencoded\r\nContent-length: " +
               std::to_string(body.size()) +
               "\r\nHost: 127.0.0.1\r\nCache-control: no-cache\r\nA: b\r\n\r\n" + body;
    };
    // The window request carries model=Hm, which tells the server that the main header is already
    // held; the metadata request after it does not repeat this. The region reaches the right edge,
    // as 271 + 30 = 301.
    EXPECT_EQ(
        readText(path("requests")),
        "GET /image1.j2k?stream=0&len=2000&tid=0&type=jpp-stream&cnew=http HTTP/1.1\r\nHost: "
        "127.0.0.1\r\nA: b\r\n\r\n" +
            post("fsiz=0,0,closest&roff=0,0&rsiz=0,0&stream=0&len=2000&cid=C1") +
            post("fsiz=301,217,closest&roff=271,2&rsiz=30,20&stream=0&len=20000&cid=C1&model=Hm") +
            post("metareq=[*/a]R0&stream=0&len=20000&cid=C1") +
            "GET /jpip?cclose=C1&len=0 HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: "
            "close\r\nCache-Control: no-cache\r\nA: b\r\n\r\n");
}

TEST_F(Sessions, EveryTransportAndFramingBringsTheImageWhileItIsDecoded) {
    const std::string name = publish("-c [64,64] -n 3 -r 10,1");
    const Picture expected = reference(name);
    for (const auto transport : {Client::TRANSPORT_HTTP, Client::TRANSPORT_HTTP_TCP}) {
        for (const std::string framing : {"length", "chunked", "close", "1.0"}) {
            SCOPED_TRACE(framing + std::to_string(transport));
            Client client;
            Recorder recorder;
            client.add(&recorder);
            // Adding the same listener twice must not report a status twice, as the two entries
            // expected below show.
            client.add(&recorder);
            client.setHTTPHeaderItems({"X-Framing: " + framing});
            ASSERT_TRUE(connect(client, name, transport));
            ASSERT_TRUE(client.setViewWindow(kWhole, kWhole, {}));
            // Decodes again and again while data arrives. The result is ignored, since early on
            // there may not be enough to decode; what counts is that decoding and receiving do not
            // disturb each other.
            for (Image image; client.isActive(); client.getImage(image, 0)) {
                EXPECT_TRUE(client.isConnected());
            }
            EXPECT_THAT(recorder.statuses,
                        ElementsAre(Client::STATUS_IN_PROGRESS, Client::STATUS_COMPLETE));
            // The recorder is declared after the client and so destroyed before it, which means it
            // has to be removed first. The count below also proves that the next fetch no longer
            // reaches it.
            client.remove(&recorder);
            expectImage(client, expected);
            EXPECT_EQ(recorder.statuses.size(), 2u);
        }
    }
}

TEST_F(Sessions, NoCompleteBinOfASavedCacheIsSentAgain) {
    const std::string name = publish("-c [32,32] -n 3 -t 200,200", ".jp2");
    Cache first, second;
    Client client;
    client.setHTTPHeaderItems({"X-Budget: 40000"});
    ASSERT_TRUE(connect(client, name, Client::TRANSPORT_HTTP, &first));
    ASSERT_EQ(fetch(client, kWhole, kWhole), Client::STATUS_COMPLETE);
    client.disconnect();
    Buffer saved;
    BufferSerializer serializer(&saved);
    BufferDeserializer deserializer(&saved);
    ASSERT_TRUE(first.serialize(serializer));
    ASSERT_TRUE(second.deserialize(deserializer));
    // The commas at both ends let a bin be searched for as a whole entry, so that a name is not
    // found inside a longer one, as P1 would be in P12.
    const std::string held = "," + first.getModel(0) + ",";
    EXPECT_GT(held.size(), 500u);

    // Leaves in the file just what is sent to the client with the restored cache.
    std::filesystem::remove(path("sent"));
    client.setHTTPHeaderItems({});
    ASSERT_TRUE(connect(client, name, Client::TRANSPORT_HTTP, &second));
    expectImage(client, reference(name));
    for (const std::string& bin : words(readText(path("sent")))) {
        EXPECT_EQ(held.find("," + bin + ","), std::string::npos) << bin;
    }

    ASSERT_TRUE(client.disconnect());
    ASSERT_TRUE(connect(client, publish(""), Client::TRANSPORT_HTTP, &second));
    // A cache belongs to one image. Connecting it to another must empty it, or bins of the first
    // would be taken for parts of the second.
    EXPECT_EQ(second.getModel(0), "");
}

TEST_F(Sessions, ALongModelGoesOutInPieces) {
    const std::string name = publish("-c [8,8] -n 2");
    Cache cache;
    Client client;
    ASSERT_TRUE(connect(client, name, Client::TRANSPORT_HTTP, &cache));
    fetch(client, kWhole, kWhole);
    ASSERT_TRUE(client.disconnect());
    ASSERT_TRUE(connect(client, name, Client::TRANSPORT_HTTP, &cache));
    std::filesystem::remove(path("requests"));
    std::string told;
    // A request carries about 10,000 characters of the model at most, so more than 20,000 need at
    // least three requests. The whole image was fetched before, so these small windows should not
    // alter the model that is compared at the end.
    for (int request = 0; request < 5; ++request) fetch(client, kWhole, {1, 1});
    const std::string requests = readText(path("requests"));
    for (std::size_t at = 0; (at = requests.find("&model=", at)) != std::string::npos;) {
        at += 7;
        // The model is the last field of a body, so a piece runs up to the next POST. After the
        // last one find returns npos, and substr cuts the huge length to what is left.
        const std::string piece = requests.substr(at, requests.find("POST", at) - at);
        EXPECT_LT(piece.size(), 10010u);
        told += piece + ",";
    }
    EXPECT_GT(told.size(), 20000u);
    EXPECT_EQ(told, cache.getModel(0) + ",");
}

TEST_F(Sessions, ALostConnectionIsMadeAgain) {
    const std::string name = publish("");
    const Picture expected = reference(name);
    int faults = 0;
    for (const auto transport : {Client::TRANSPORT_HTTP, Client::TRANSPORT_HTTP_TCP}) {
        Client client;
        client.setHTTPHeaderItems({"X-Lose: hangup 2 " + std::to_string(transport)});
        ASSERT_TRUE(connect(client, name, transport));
        expectImage(client, expected);
        client.setHTTPHeaderItems({"X-Fault: forget " + std::to_string(++faults)});
        expectImage(client, expected);
    }
    const std::string requests = readText(path("requests"));
    EXPECT_THAT(requests, HasSubstr("GET /jpip?stream=0&len=2000&cid=C1 HTTP/1.1\r\nHost: "
                                    "127.0.0.1\r\nCache-control: no-cache\r\n"));
    // Two clients open one channel each, so a fourth channel shows that new ones were opened after
    // a fault.
    EXPECT_THAT(requests, HasSubstr("cclose=C4"));
}

TEST_F(Sessions, AnAnswerLostAtAnyStepLeavesNoHole) {
    const std::string name = publish("-c [64,64] -n 3 -r 8", ".jp2");
    const Picture expected = reference(name);
    std::optional<codecs::Bytes> metadata;
    const auto browse = [&](Client& client, Client::TransportProtocolEnum transport) {
        // Allows three tries and stops at the first success. One lost answer may cost a call, but
        // must not spoil the later ones.
        const auto insist = [](const auto& step) { return step() || step() || step(); };
        ASSERT_TRUE(insist([&] { return connect(client, name, transport); }));
        ASSERT_TRUE(insist([&] { return client.requestMainHeader(); }));
        for (const Size& region : {Size(100, 100), kWhole}) {
            ASSERT_TRUE(
                insist([&] { return fetch(client, kWhole, region) == Client::STATUS_COMPLETE; }));
            Image image;
            ASSERT_TRUE(client.getImage(image, 0));
            EXPECT_EQ(Picture(image).differenceFrom(expected, {}, region == kWhole ? 0 : 16), 0);
        }
        ASSERT_TRUE(insist([&] {
            return client.requestAllMetadata() && await(client) == Client::STATUS_COMPLETE;
        }));
        Buffer boxes;
        EXPECT_TRUE(client.getMetadata(boxes));
        // The first metadata received becomes the measure for the sessions that follow, whichever
        // answer they lose.
        if (!metadata) metadata = codecs::storedBytes(boxes);
        EXPECT_EQ(codecs::storedBytes(boxes), *metadata);
    };
    for (const auto transport : {Client::TRANSPORT_HTTP, Client::TRANSPORT_HTTP_TCP}) {
        for (const std::string fault : {"late", "close", "cut", "200", "504"}) {
            // In these cases the client notices the loss just by running into its timeout, so a
            // short one is set for 18 of the 60 sessions. The others get a long one, so that a
            // timeout cannot stand in for noticing the fault directly.
            const bool waits = fault == "late" || (fault == "200" && transport != 0);
            for (int answer = 1; answer <= 6; ++answer) {
                const std::string loss = fault + " " + std::to_string(answer);
                SCOPED_TRACE(loss + " " + std::to_string(transport));
                Client client;
                client.setDataTimeout(waits ? 250 : 20000);
                client.setHTTPHeaderItems({"X-Lose: " + loss + " " + std::to_string(transport)});
                browse(client, transport);
            }
        }
    }
}

TEST_F(Sessions, AServerThatStallsClosesOrLiesFailsOnlyThatRequest) {
    const std::string name = publish("-r 20");
    const Picture expected = reference(name);
    for (const auto transport : {Client::TRANSPORT_HTTP, Client::TRANSPORT_HTTP_TCP}) {
        for (const std::string fault : {"stall", "close", "error", "garbage", "endless"}) {
            SCOPED_TRACE(fault + std::to_string(transport));
            Client client;
            ASSERT_TRUE(connect(client, name, transport));
            client.setHTTPHeaderItems({"X-Fault: " + fault});
            client.setDataTimeout(250);
            EXPECT_EQ(fetch(client, kWhole, kWhole), Client::STATUS_FAILED);
            EXPECT_FALSE(client.requestMainHeader());
            // The client is not connected again by the test: once the fault is gone, the same
            // client must bring the whole image.
            client.setHTTPHeaderItems({});
            client.setDataTimeout(20000);
            if (fault != "endless") expectImage(client, expected);
        }
    }
}

TEST_F(Sessions, DisconnectEndsATrickleAndAbortARequest) {
    const std::string name = publish("");
    Client client;
    ASSERT_TRUE(connect(client, name));
    client.setHTTPHeaderItems({"X-Fault: trickle"});
    client.setDataTimeout(500);
    ASSERT_TRUE(client.setViewWindow(kWhole, kWhole, {}));
    // Waits until the request has really reached the server, so that the calls below meet a
    // running request and disconnect() has something to abort.
    ASSERT_TRUE(
        eventually([&] { return readText(path("requests")).find("POST") != std::string::npos; }));
    EXPECT_FALSE(client.requestAllMetadata());
    EXPECT_FALSE(client.requestMainHeader());
    EXPECT_TRUE(client.disconnect());
    EXPECT_FALSE(client.isActive());
    EXPECT_FALSE(client.isConnected());
    EXPECT_EQ(client.getStatus(), Client::STATUS_ABORTED);

    struct Aborter : protocols::jpip::StatusListener {
        explicit Aborter(Client& client) : client(client) {}
        // Calls back into the client from within its own notification, so the client must be able
        // to take abort() there without blocking itself.
        void statusUpdated(Client::StatusEnum) override { client.abort(); }
        Client& client;
    } aborter(client);
    client.setHTTPHeaderItems({});
    client.setDataTimeout(20000);
    ASSERT_TRUE(connect(client, name));
    client.add(&aborter);
    EXPECT_EQ(fetch(client, kWhole, kWhole), Client::STATUS_ABORTED);
    client.remove(&aborter);
    EXPECT_EQ(fetch(client, kWhole, kWhole), Client::STATUS_COMPLETE);
}

TEST_F(Sessions, BadCallsAreRefused) {
    const std::string name = publish("-t 200,200");
    Client client;
    Image image;
    Buffer buffer;
    codecs::jpeg2000::TilePartHeader tile;
    // Not initialized yet, so even good arguments are refused.
    EXPECT_FALSE(client.connect(kHost, name, port()));
    EXPECT_FALSE(connect(client, name, Client::TransportProtocolEnum(2)));
    EXPECT_FALSE(connect(client, name + "\r\nX: y"));
    EXPECT_FALSE(client.setHTTPHeaderItems({"A: b\r\n\r\nGET /"}));
    // The refused calls, including those whose line breaks would have added lines to a request,
    // must not have sent anything.
    EXPECT_FALSE(std::filesystem::exists(path("requests")));
    EXPECT_FALSE(client.setViewWindow(kWhole, kWhole, {}));
    EXPECT_FALSE(client.requestAllMetadata());
    EXPECT_FALSE(client.requestMainHeader());
    EXPECT_FALSE(client.getImage(image, 0));
    EXPECT_FALSE(client.getJPEG2000(buffer));
    EXPECT_FALSE(client.getTilePartHeader(tile, 0));

    ASSERT_TRUE(connect(client, name));
    ASSERT_TRUE(client.requestMainHeader());
    EXPECT_FALSE(connect(client, name));
    // Tiles of 200 by 200 cut the 301 by 217 image into 2 × 2, so the indices run from 0 to 3.
    EXPECT_TRUE(client.getTilePartHeader(tile, 3));
    EXPECT_FALSE(client.getTilePartHeader(tile, 4));
    EXPECT_FALSE(client.setViewWindow(kWhole, {0, 5}, {}));
    EXPECT_FALSE(client.setViewWindow(kWhole, {5, 5}, {297, 0}));
    // In 32 bits, ~0u + 5 wraps round to 4, so a plain check of the sum against the height would
    // let this through. The line before exceeds the width by one: 297 + 5 = 302.
    EXPECT_FALSE(client.setViewWindow(kWhole, {5, 5}, {0, ~0u}));
}

TEST(Channels, OpenOnlyOnASoundGrant) {
    // Just the first grant opens a channel, even with a space before its colon. The others lack a
    // target id, name the path before the channel id, offer a transport that was not asked for,
    // hold a lone carriage return, or point to another port.
    const std::pair<std::string, bool> cases[] = {
        {"JPIP-tid: 7\r\nJPIP-cnew : cid=C1,path=p", true},
        {"JPIP-cnew: cid=C1,path=p", false},
        {"JPIP-tid: 7\r\nJPIP-cnew: path=p,cid=C1", false},
        {"JPIP-tid: 7\r\nJPIP-cnew: cid=C1,transport=udp", false},
        {"JPIP-tid: 7\r\nJPIP-cnew: cid=C1,path=p\rX: y", false},
        {"JPIP-tid: 7\r\nJPIP-cnew: cid=C1,port=1", false}};
    for (const auto& [fields, opens] : cases) {
        ScriptedServer server(ScriptedServer::sending("HTTP/1.1 202 OK\r\n" + fields +
                                                      "\r\nContent-Length: 2\r\n\r\nok"));
        protocols::jpip::Client client;
        client.initialize();
        EXPECT_EQ(client.connect(server.kHost, "a", server.port()), opens) << fields;
    }
}

}  // namespace
}  // namespace quarnel::test
