/*
 * Runs sockets and their serializers over the loopback interface, within this process and against
 * a Python peer. Connection gives its tests a connected pair, client and server, while the others
 * create their own sockets. Listeners mostly bind to port 0 and report the port they got, so that
 * tests do not compete for fixed numbers. The replaced getaddrinfo serves the whole program and
 * reads addressOfMovingHost, which a test must set before it sends to that name.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <future>
#include <tuple>

#include "quarnel/base/Buffer.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Size.h"
#include "quarnel/base/SocketDeserializer.h"
#include "quarnel/base/SocketSerializer.h"
#include "quarnel/base/Timestamp.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

namespace {

// The ending .invalid is reserved and does not resolve, so an address can only come from the
// function below.
constexpr std::string_view kMovingHost = "moving.invalid";
const char* addressOfMovingHost = "";

}  // namespace

/// Stands before the system's resolver, so that a test can move one name.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints,
                           addrinfo** results) {
    // Looks up the next definition after this one. Calling getaddrinfo by name would end up here
    // again without end.
    const auto system = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    // The host may be null in a lookup for a local address, so that is tested before the
    // comparison.
    const bool isMoving = host && host == kMovingHost;
    return system(isMoving ? addressOfMovingHost : host, service, hints, results);
}

namespace quarnel {
namespace {

using namespace test;

const std::string kLoopback = "127.0.0.1";

// One thread is enough for both ends: the system completes the connection while it waits in the
// listener's queue, so connect returns before accept is called. The listener is not needed
// afterwards.
struct Connection : testing::Test {
    void SetUp() override {
        Socket listener;
        ASSERT_TRUE(listener.create(Socket::TYPE_TCP));
        ASSERT_TRUE(listener.bind(kLoopback, 0));
        ASSERT_TRUE(listener.listen(1));
        ASSERT_TRUE(client.create(Socket::TYPE_TCP));
        ASSERT_TRUE(client.connect(kLoopback, listener.getPort()));
        ASSERT_TRUE(listener.accept(&server));
        ASSERT_EQ(server.getPeerPort(), client.getPort());
    }

    Socket client;
    Socket server;
};

TEST_F(Connection, ATimeOutIsAFailureButWouldBlockIsNot) {
    unsigned char byte = 0;
    ASSERT_TRUE(client.setReceiveTimeout(5));
    ASSERT_TRUE(client.setSendTimeout(5));
    // Nothing has been sent, so this waits for the time-out and reports -1. The same call further
    // down gives 0 once the socket no longer blocks; callers may try again after 0, but not after
    // -1.
    ASSERT_EQ(client.receive(&byte, 1), -1);
    EXPECT_FALSE(SocketDeserializer(&client).deserialize(byte));

    const Bytes block(1 << 20);
    int sent = 0;
    // The server does not read, so the buffers on both sides fill up until a send runs into its
    // time-out.
    while ((sent = client.send(block.data(), block.size())) > 0) {
    }
    EXPECT_EQ(sent, -1);

    ASSERT_TRUE(client.setBlocking(false));
    EXPECT_EQ(client.receive(&byte, 1), 0);
}

TEST(Socket, DatagramsFollowANameThatMoves) {
    Socket sender;
    ASSERT_TRUE(sender.create(Socket::TYPE_UDP));
    for (const char* address : {"127.0.0.1", "127.0.0.2"}) {
        Socket receiver;
        ASSERT_TRUE(receiver.create(Socket::TYPE_UDP));
        ASSERT_TRUE(receiver.bind(address, 0));
        // Turns a lost datagram into a failed check and not an endless wait.
        ASSERT_TRUE(receiver.setReceiveTimeout(2000));
        addressOfMovingHost = address;
        unsigned char byte = 7;
        ASSERT_EQ(sender.sendTo(&byte, 1, std::string(kMovingHost), receiver.getPort()), 1);
        EXPECT_EQ(receiver.receive(&byte, 1), 1) << address;
    }
}

TEST(SocketSerializer, ExchangesEveryTypeWithPython) {
    Process peer({python(), sourcePath("tests/core/src/base/serial/peer.py")});
    Socket socket;
    ASSERT_TRUE(socket.create(Socket::TYPE_TCP));
    // The peer prints its port as its first line, so it is listening by the time this connects.
    ASSERT_TRUE(socket.connect(kLoopback, std::stoi(peer.readLine())));
    // Transfers may now stop partway, so the serializers have to wait and continue by themselves.
    ASSERT_TRUE(socket.setBlocking(false));

    using Fields = std::tuple<bool, char, unsigned char, short, unsigned short, int, unsigned int,
                              long, unsigned long, long long, unsigned long long, float, double,
                              std::string, Timestamp, Size, Point<double>>;
    // Many values need the full width of their type: -70000 does not fit in 16 bits, 4'000'000'000
    // not in a signed int, and (1UL << 63) + 1 neither in a signed long nor exactly in a double.
    const Fields sent{true,
                      'q',
                      200,
                      -2,
                      0x1234,
                      -70000,
                      4'000'000'000,
                      -(1L << 40),
                      (1UL << 63) + 1,
                      -1,
                      -2,
                      1.5f,
                      -0.1,
                      "abc",
                      Timestamp(2013, 4, 5, 6, 7, 8, 9),
                      Size(640, 480),
                      Point(1., 2., 3.)};
    std::string payload;
    // 251 does not divide the block length of 4096, so neighbouring blocks start at different
    // points of the pattern and a lost or swapped block shows up.
    for (int i = 0; i < 1'000'000; ++i) payload += static_cast<char>(i % 251);
    Buffer buffer(4096);
    buffer.write(payload);

    SocketSerializer out(&socket);
    ASSERT_TRUE(
        std::apply([&](auto&... field) { return out.serializeAll(field..., buffer); }, sent));
    // Bytes still held back have to leave before the echo is awaited, or both sides could wait for
    // each other.
    ASSERT_TRUE(out.flush());

    Fields received;
    Buffer echo;
    SocketDeserializer in(&socket);
    ASSERT_TRUE(
        std::apply([&](auto&... field) { return in.deserializeAll(field..., echo); }, received));
    std::string echoed;
    echo.read(echoed, UINT32_MAX);
    // Compared inside EXPECT_TRUE, so a mismatch does not print a million characters.
    EXPECT_TRUE(received == sent);
    EXPECT_TRUE(echoed == payload);
    EXPECT_EQ(peer.wait().status, 0);
}

TEST_F(Connection, APeerClosingInMidRecordFailsTheRead) {
    // Sends six bytes, four for the int and two for the short. The temporary serializer is gone at
    // the end of the statement, before the socket is closed.
    SocketSerializer(&client).serializeAll(7, short{1});
    client.close();
    int first = 0;
    int second = 0;
    // The first int is complete and stays set although the call fails; the second finds two of its
    // four bytes and then the end.
    EXPECT_FALSE(SocketDeserializer(&server).deserializeAll(first, second));
    EXPECT_EQ(first, 7);
    // Writing to the closed peer fails too, without a signal.
    EXPECT_FALSE(SocketSerializer(&server).serialize(std::string(10'000'000, 'x')));
}

TEST_F(Connection, AFailedFlushDoesNotRepeatBytes) {
    ASSERT_TRUE(client.setBlocking(false));
    // A small buffer that nobody empties makes a flush stop in the middle of the data.
    ASSERT_TRUE(client.setSendBufferSize(4096));
    SocketSerializer out(&client, 20);
    unsigned int count = 0;
    // Each round adds 10,001 numbers, or 40,004 bytes, until a flush fails. The numbers ascend
    // without a gap over the rounds, which lets the reader detect a repeated or missing byte.
    do {
        for (int i = 0; i < 10'001; ++i) ASSERT_TRUE(out.serialize(count++));
    } while (out.flush());

    // From here on only this task uses out. It repeats the flush until the rest is gone, while the
    // main thread makes room by reading. Closing the client then ends the reading loop.
    auto rest = std::async([&] {
        while (!out.flush()) continue;
        client.close();
    });
    SocketDeserializer in(&server);
    unsigned int next = 0;
    unsigned int wrong = 0;
    for (unsigned int value = 0; in.deserialize(value); ++next) wrong += value != next;
    EXPECT_EQ(wrong, 0u);
    // Bytes lost at the very end would not upset the order, so the total is compared too.
    EXPECT_EQ(next, count);
}

TEST_F(Connection, WaitingEndsWithPatienceOrShutdown) {
    ASSERT_TRUE(server.setBlocking(false));
    int value = 0;
    // Nothing is on its way, so the second argument bounds the wait, and its end counts as
    // failure.
    EXPECT_FALSE(SocketDeserializer(&server, 5).deserialize(value));
    auto blocked = std::async([&] { return SocketDeserializer(&client).deserialize(value); });
    // Works in either order: a read that has already begun is woken, and one that begins later
    // finds the end at once.
    EXPECT_TRUE(client.shutdown());
    EXPECT_FALSE(blocked.get());
}

TEST(Socket, AServerCanStartAgainWhileItsConnectionsLinger) {
    Socket chosen;
    ASSERT_TRUE(chosen.create(Socket::TYPE_TCP) && chosen.bind(0));
    // Starts as true so that the getter has to write the answer.
    bool reuse = true;
    EXPECT_TRUE(chosen.getReuseAddress(reuse));
    EXPECT_FALSE(reuse) << "Another program could take the port";
    // Port 0 let the system choose a free port. Its number is kept for the two starts below, and
    // the socket is closed to give it back.
    const unsigned short port = chosen.getPort();
    chosen.close();

    // The second round binds to the port while the connection of the first is still winding down
    // in the system.
    for (int start = 0; start < 2; ++start) {
        Socket listener;
        Socket client;
        Socket server;
        ASSERT_TRUE(listener.create(Socket::TYPE_TCP));
        ASSERT_TRUE(listener.bind(port)) << start;
        ASSERT_TRUE(listener.listen(1));
        ASSERT_TRUE(client.create(Socket::TYPE_TCP) && client.connect(kLoopback, port));
        ASSERT_TRUE(listener.accept(&server));
        Socket second;
        ASSERT_TRUE(second.create(Socket::TYPE_TCP));
        // Reuse covers lingering connections only: while the listener is active, a second socket
        // must not get its port.
        EXPECT_FALSE(second.bind(port)) << "The port is taken";
        // Closing the server's end first leaves the lingering state on the server's port, which
        // the next round needs.
        server.close();
    }
}

TEST_F(Connection, ClosingEndsTheCallsOfOtherThreads) {
    const auto endsWhenClosed = [](Socket& socket, auto call) {
        auto blocked = std::async(call);
        // A time-out proves that the call was still blocked when the socket was closed. Had it
        // failed at once, the result would be ready and the check would fail.
        const bool waited =
            blocked.wait_for(std::chrono::milliseconds(50)) == std::future_status::timeout;
        socket.close();
        // Returns only if closing has woken the call; otherwise the test would hang here.
        blocked.get();
        return waited;
    };
    Socket listener;
    Socket datagrams;
    Socket caller;
    ASSERT_TRUE(listener.create(Socket::TYPE_TCP) && listener.listen(1));
    ASSERT_TRUE(datagrams.create(Socket::TYPE_UDP) && datagrams.bind(0));
    Bytes bytes(1);
    EXPECT_TRUE(endsWhenClosed(listener, [&] { return listener.accept(&caller); }));
    EXPECT_TRUE(endsWhenClosed(datagrams, [&] { return datagrams.receive(bytes.data(), 1) > 0; }));
    EXPECT_TRUE(endsWhenClosed(server, [&] { return server.receive(bytes.data(), 1) > 0; }));
    // The interrupted accept must not leave a half-made socket behind.
    EXPECT_FALSE(caller.isValid());
}

TEST(Socket, SendsABufferAsOneDatagramABlock) {
    Socket receiver;
    Socket sender;
    ASSERT_TRUE(receiver.create(Socket::TYPE_UDP));
    ASSERT_TRUE(receiver.bind(kLoopback, 0));
    ASSERT_TRUE(sender.create(Socket::TYPE_UDP));
    unsigned char data[600] = {};
    Buffer buffer;
    buffer.write(data, sizeof data);
    // No destination is known yet, so the empty address fails. The buffer keeps its 600 bytes, as
    // the sizes below add up to that.
    EXPECT_EQ(buffer.sendTo(sender, "", 0), -1);
    EXPECT_EQ(buffer.sendTo(sender, kLoopback, receiver.getPort(), 300), 300);
    // An empty address now means the previous destination.
    EXPECT_EQ(buffer.sendTo(sender, "", 0), 300);

    // A datagram ends at each block border and at the limit of a call. The first 300 bytes are a
    // block of 256 and 44 of the next; the second call sends the remaining 212 of that block and
    // then 88.
    for (const int expected : {256, 44, 212, 88}) {
        std::string address;
        unsigned int port = 0;
        EXPECT_EQ(receiver.receiveFrom(data, sizeof data, address, port), expected);
        EXPECT_EQ(address, kLoopback);
        EXPECT_EQ(port, sender.getPort());
    }
    EXPECT_EQ(sender.sendTo(data, sizeof data, "", 0), 600);
    // The datagram has 600 bytes and does not fit. It is used up all the same, as the select after
    // it finds nothing waiting.
    EXPECT_EQ(receiver.receive(data, 599), -1) << "The start of a datagram passed for all of it";
    EXPECT_EQ(receiver.select(Socket::SELECT_READ, 0), Socket::SELECT_STATUS_TIMEOUT);
    ASSERT_TRUE(receiver.setBlocking(false));
    EXPECT_EQ(receiver.receive(data, sizeof data), 0);
    // With nothing waiting, peek reports -1 where receive reports 0.
    EXPECT_EQ(receiver.peek(data, sizeof data), -1);
    EXPECT_TRUE(receiver.close());
    EXPECT_FALSE(receiver.close());
    EXPECT_EQ(receiver.select(Socket::SELECT_READ, 0), Socket::SELECT_STATUS_ERROR);
}

TEST(Socket, OptionsReadBackAsTheyWereSet) {
    Socket socket;
    // There is no socket to set an option on before create. A second create is refused further
    // down, so an open socket is not replaced.
    EXPECT_FALSE(socket.setBroadcast(true));
    ASSERT_TRUE(socket.create(Socket::TYPE_UDP));
    EXPECT_FALSE(socket.create(Socket::TYPE_UDP));
    const auto expectKept = [&](Socket::OptionEnum option, auto value) {
        // The type of the value decides how many bytes the option is given: bool, int or a single
        // byte.
        decltype(value) found{};
        EXPECT_TRUE(socket.setOption(option, &value));
        EXPECT_TRUE(socket.getOption(option, &found));
        EXPECT_EQ(found, value) << option;
    };
    expectKept(Socket::OPTION_BROADCAST, true);
    expectKept(Socket::OPTION_REUSE_ADDRESS, true);
    // Linux reports twice the size that was set, so getting the same number back depends on the
    // class making up for it.
    expectKept(Socket::OPTION_RECEIVE_BUFFER_SIZE, 32'768);
    expectKept(Socket::OPTION_RECEIVE_TIMEOUT, 1500);
    expectKept(Socket::OPTION_TIME_TO_LIVE, std::uint8_t{200});
    EXPECT_TRUE(socket.setIPAddMembership("239.1.2.3", kLoopback));
    EXPECT_TRUE(socket.setIPDropMembership("239.1.2.3", kLoopback));
    EXPECT_FALSE(socket.setIPAddMembership("no address", ""));
    EXPECT_TRUE(Socket::isMulticast("239.255.255.250"));
    EXPECT_FALSE(Socket::isMulticast("240.0.0.1"));
}

}  // namespace
}  // namespace quarnel
