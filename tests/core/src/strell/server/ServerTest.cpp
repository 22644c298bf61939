/*
 * Tests the server and its parts within one process: starting and stopping, the numbers of
 * attached conduits, the loading of schemas, the end of background work on annotations, the
 * datagrams of a link and the lending of ports. The first cases share a fixture whose server is
 * initialized without a data source. The system's send is wrapped, so that a case can make it fail
 * with an error of its choice on its own thread.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <cerrno>

#include "core/src/strell/server/delivery/DataLink.h"
#include "core/src/strell/server/state/ClientReach.h"
#include "core/src/strell/server/state/Tables.h"
#include "quarnel/base/Socket.h"
#include "quarnel/strell/server/Channel.h"
#include "quarnel/strell/server/ServerAPI.h"
#include "tests/support/Files.h"
#include "tests/support/archive/TestStore.h"
#include "tests/support/server/TestServer.h"

namespace {

/// What the system's `send` fails with on this thread, if not 0.
thread_local int sendError = 0;

}  // namespace

extern "C" ssize_t __real_send(int socket, const void* data, std::size_t length, int flags);
// Fails without sending while sendError is set. As that is thread-local, other threads go on
// sending as usual.
extern "C" ssize_t __wrap_send(int socket, const void* data, std::size_t length, int flags) {
    if (sendError == 0) return __real_send(socket, data, length, flags);
    errno = sendError;
    return -1;
}

namespace quarnel::strell {
namespace {

using testing::ElementsAre;

class BareServer : public testing::Test {
protected:
    BareServer() {
        server.setNetworkInterface("127.0.0.1");
        server.initialize(nullptr, nullptr, nullptr, 0);
    }

    Server server;
};

// A failed start must leave the server stopped but usable. A later stop drops what was attached,
// while properties outlive it.
TEST_F(BareServer, StartsAgainAfterAFailureAndAfterAStop) {
    Socket squatter;
    ASSERT_TRUE(squatter.create(Socket::TYPE_TCP));
    ASSERT_TRUE(squatter.bind("127.0.0.1", 0));
    ASSERT_TRUE(squatter.listen(1));
    // A server that was never initialized does not start.
    EXPECT_FALSE(Server().start(0));
    EXPECT_FALSE(server.start(squatter.getPort()));
    EXPECT_FALSE(server.stop());

    Channel channel;
    ServerAPI api;
    ASSERT_TRUE(server.start(0));
    ASSERT_TRUE(server.attach(&channel));
    ASSERT_TRUE(server.attach(&api));
    // While it runs, neither a second start nor a new port range is accepted.
    EXPECT_FALSE(server.start());
    EXPECT_FALSE(server.setArchiveDeliveryPortRange(6000, 6001));
    EXPECT_TRUE(server.addProperty("a", "1"));
    EXPECT_FALSE(server.addProperty("a", "2"));
    EXPECT_FALSE(server.setProperty("A", "2"));
    ASSERT_TRUE(server.stop());
    ASSERT_TRUE(server.start());

    EXPECT_EQ(channel.getServer(), nullptr);
    EXPECT_EQ(server.getServerAPI(0), nullptr);
    std::string value;
    EXPECT_TRUE(server.getProperty("a", value));
    EXPECT_EQ(value, "1");
    Event event(1, nullptr);
    EXPECT_FALSE(server.sendEvent(event));
}

TEST_F(BareServer, NeverListensBeyondItsInterface) {
    // This address is from a range reserved for documentation, so no interface here should have
    // it. The start must fail and not fall back on another interface.
    server.setNetworkInterface("192.0.2.1");
    EXPECT_FALSE(server.start(0));
}

TEST_F(BareServer, GivesNoNumberTwice) {
    ServerConfiguration configuration("plain", nullptr);
    ServerConduit first(&configuration), second(&configuration), stranger(&configuration);
    ASSERT_TRUE(server.attach(&first));
    ASSERT_TRUE(server.attach(&second));
    EXPECT_FALSE(server.attach(&first));
    // The stranger was never attached, so detaching has to go by the object and not by its number.
    EXPECT_FALSE(server.detach(&stranger)) << "though it too answers to number 0";
    {
        // Takes number 2 and is destroyed while still attached, so its destructor has to take it
        // off the server.
        ServerConduit passing(&configuration);
        ASSERT_TRUE(server.attach(&passing));
    }
    ASSERT_TRUE(server.detach(1U));
    // The numbers given so far are 0, 1 and 2, so the second conduit comes back as 3 although 1 is
    // free again.
    ASSERT_TRUE(server.attach(&second));

    std::list<unsigned int> numbers{7};
    EXPECT_TRUE(server.getAttachedConduitNumbers(numbers));
    // The 7 stays in front because the numbers are appended to the list.
    EXPECT_THAT(numbers, ElementsAre(7, 0, 3));
    EXPECT_FALSE(first.startMediaAcquisition());
}

TEST_F(BareServer, LoadsPluginsAndAsksSchemasInTheirOrder) {
    test::PlainSchema other("other"), prefix("plug"), twin("other");
    ASSERT_TRUE(server.load(&other));
    ASSERT_TRUE(server.load(&prefix));
    // Refused because a schema of the same name is loaded already.
    EXPECT_FALSE(server.load(&twin));
    // This library can be loaded but has no allocateSchema, and the next one does not exist.
    EXPECT_FALSE(server.load("libm.so.6"));
    EXPECT_FALSE(server.load("libmissing.so"));
    ASSERT_TRUE(server.load(test::buildPath("tests/libtest_schema_plugin.so")));

    // Unlike the conduit numbers above, this list is replaced: "stale" must be gone.
    std::list<std::string> services{"stale"};
    server.getSupportedServices(services);
    EXPECT_THAT(services, ElementsAre("plugged"));
    Buffer sample;
    sample.write("plugged in");
    std::string detected;
    // The sample begins with both "plug" and "plugged", and the schema loaded first wins.
    EXPECT_TRUE(server.detectSchema(detected, sample));
    EXPECT_EQ(detected, "plug");
}

TEST(Server, ThatGoesFirstEndsTheWorkOnItsAnnotations) {
    struct SlowPayloads : tools::SampleAnnotationPayloadArchive {
        using SampleAnnotationPayloadArchive::SampleAnnotationPayloadArchive;
        // Stays at work long enough for the server to be destroyed in the middle of it.
        bool adjust(const ArchiveID&, unsigned long long, unsigned int) override {
            isAtWork = true;
            Thread::sleep(100);
            isAtWork = false;
            return true;
        }
        std::atomic<bool> isAtWork = false;
    };
    test::TestDatabase database;
    const test::TemporaryDirectory home;
    test::TestStore store(database, home.path());
    Archive archive;
    const ArchiveID id = store.record(archive);
    Annotation annotation(0, test::TestStore::kBinary, nullptr, "", {}, 0);
    const test::Bytes slice(100);
    // The annotation at 150 lies behind the first slice of 100 bytes, so removing that slice makes
    // its payload need adjusting.
    ASSERT_TRUE(store.annotations.create(annotation, id, 150, "") &&
                archive.write(slice.data(), slice.size()) && archive.newSlice());

    DataSource& source = database.dataSource();
    SlowPayloads payloads(&source, 1, 2, 3, "AnnotationBinary", "AnnotationText",
                          "AnnotationSymbol");
    Service service(test::TestStore::kService, nullptr, nullptr, &payloads, {});
    // The payloads, the service and this manager are declared outside the block, so they outlive
    // the server that works with them.
    AnnotationManager annotations(&store.actions);
    {
        Server server;
        ArchiveManager archives(&server);
        unsigned long long removed = 0;
        ASSERT_TRUE(archives.initialize(home.path(), &source, "Archive", ArchiveID::NUMERIC_ID) &&
                    server.initialize(&source, &archives, &annotations, 0) &&
                    server.support(&service) && archives.removeArchiveSlice(removed, archive));
        // Without this wait the server could be gone before the work began, and the check after
        // the block would prove nothing.
        ASSERT_TRUE(test::eventually([&] { return payloads.isAtWork.load(); }));
    }
    EXPECT_FALSE(payloads.isAtWork);
}

TEST(DataLink, LosesOnlyTheDatagramsThatMeetAnOutage) {
    Socket receiver;
    ASSERT_TRUE(receiver.create(Socket::TYPE_UDP));
    ASSERT_TRUE(receiver.bind("127.0.0.1", 0));
    DataLink link;
    ASSERT_TRUE(link.connect("", "127.0.0.1", receiver.getPort(), std::nullopt));
    unsigned char datagram[100] = {};
    // The four errors are reported as sent datagrams, and only the last round, with 0, reaches the
    // receiver. The first byte tells the rounds apart.
    for (const int error : {ENETUNREACH, EHOSTUNREACH, ENETDOWN, EINVAL, 0}) {
        sendError = error;
        datagram[0] = static_cast<unsigned char>(error);
        EXPECT_EQ(link.send(datagram), 100) << error;
    }
    // A datagram that is too long is no outage, so the caller gets the error.
    sendError = EMSGSIZE;
    EXPECT_EQ(link.send(datagram), -1);
    sendError = 0;
    // Overwritten, so that the 0 expected below can only come from the receiver.
    datagram[0] = 1;
    EXPECT_EQ(receiver.receive(datagram, 100), 100);
    EXPECT_EQ(datagram[0], 0) << "the only one that was sent";
    // Five rounds of 100 bytes, lost ones included; the refused datagram does not count.
    EXPECT_EQ(link.getSentLength(), 500u) << "by which the client knows what it has missed";
}

// The file asked for exists, so the refusal comes from the empty reach.
TEST(ClientReach, IsNothingAtFirst) {
    const ClientReach reach;
    EXPECT_FALSE(reach.findPlugin("libm.so.6"));
    EXPECT_FALSE(reach.mayRead(test::sourcePath("CMakeLists.txt"), false));
}

TEST(DeliveryPorts, AreLentLowestFirst) {
    DeliveryPorts ports;
    // The range ends at the highest port there is, where a 16-bit counter would wrap to 0.
    ports.setRange({65534, 65535});
    unsigned short port = 0;
    Claim first = ports.claim(port);
    const Claim second = ports.claim(port);
    EXPECT_EQ(port, 65535);
    // Both ports are lent, 65534 to first and 65535 to second, so this claim comes back empty.
    EXPECT_FALSE(ports.claim(port));
    // Gives 65534 back, which makes it the lowest free port for the next claim.
    first.reset();
    EXPECT_TRUE(ports.claim(port));
    EXPECT_EQ(port, 65534);
}

}  // namespace
}  // namespace quarnel::strell
