/*
 * Gives tests a player that is ready to start: constructing it connects, describes the
 * presentation and sets up one stream on a receiver bound to loopback. After that, requests go
 * through the client while media arrives at the receiver. Status and headers are overwritten by
 * each request, so a test must look at them before it makes the next one.
 */
#pragma once

#include <gmock/gmock.h>

#include "quarnel/protocols/rtsp/Client.h"
#include "quarnel/protocols/sdp/SessionDescription.h"
#include "tests/support/rtp/Loopback.h"

namespace quarnel::protocols::rtsp {

/// Our client and receiver, with the first stream of a presentation set up.
struct Viewer {
    Viewer(unsigned short port, const std::string& path, const std::string& stream = "quarnel1")
        : url("rtsp://127.0.0.1:" + std::to_string(port) + '/' + path) {
        test::openOnLoopback(receiver);
        client.initialize();
        Buffer body;
        EXPECT_TRUE(client.open(test::kLoopback, port, 10'000));
        EXPECT_TRUE(client.describe(url, status, headers, body));
        EXPECT_TRUE(description.read(body, body.getLength()));
        EXPECT_TRUE(description.getMediaDescriptions(media));

        std::string destination;
        unsigned short rtp = receiver.getRTPPort(), rtcp = receiver.getRTCPPort(), serverPort;
        std::uint64_t ssrc;
        // Both server ports go into one variable because nothing here reads them. The stream has
        // its own URL for this request, while play, pause and teardown use that of the whole
        // presentation.
        EXPECT_TRUE(client.setup(url + '/' + stream, false, session, destination, rtp, rtcp,
                                 serverPort, serverPort, ssrc, status, headers));
    }

    bool play(const std::string& range = {}) {
        return client.play(url, session, range, status, headers);
    }
    bool pause() { return client.pause(url, session, {}, status, headers); }
    bool teardown() { return client.teardown(url, session, status, headers); }

    test::MediaPackets receivePictures(int count) {
        return test::receiveUntil(receiver, [&](const test::MediaPackets& packets) {
            // A marker closes a picture, so this counts finished pictures; the result may also
            // hold packets of the next one.
            return std::ranges::count(packets, true, &test::MediaPacket::marker) >= count;
        });
    }

    /// All that comes before a silence.
    test::MediaPackets receiveRest() {
        test::MediaPackets packets;
        // The initial -1 becomes the largest size_t, which no count equals, so at least one
        // attempt is made. The loop ends with the first attempt that adds nothing.
        for (std::size_t before = -1; before != packets.size();) {
            before = packets.size();
            test::receiveOnce(receiver, packets);
        }
        return packets;
    }

    std::string url;
    Client client;
    rtp::Receiver receiver;
    sdp::SessionDescription description;
    std::vector<sdp::MediaDescription> media;
    std::string session;
    Client::StatusLine status;
    Client::Headers headers;
};

}  // namespace quarnel::protocols::rtsp
