// Each ready-made schema, from a remote import to the pictures at a client.

#include <gmock/gmock.h>

#include "quarnel/strell/client/ClientConfiguration.h"
#include "quarnel/strell/client/ServerManager.h"
#include "quarnel/strell/protocol/MediaListener.h"
#include "quarnel/strell/tools/MPEG2PSClientMediaHandler.h"
#include "quarnel/strell/tools/MPEG2PSSchema.h"
#include "quarnel/strell/tools/MPEG2TSClientMediaHandler.h"
#include "quarnel/strell/tools/MPEG2TSSchema.h"
#include "quarnel/strell/tools/VideoDecoderMediaProcessorFactory.h"
#include "quarnel/strell/tools/VideoDecoderSchema.h"
#include "tests/core/src/strell/tools/Viewing.h"
#include "tests/support/archive/TestDatabase.h"
#include "tests/support/server/TestServer.h"

namespace quarnel::strell::tools {
namespace {

using namespace test;

// The three schemas, the service made from them and the recorder that attaches to it have to use
// the same ID.
constexpr char kService[] = "video";

// A type for the suite below brings three things: the schema as its base, `Handler`, which turns
// the received media into pictures, and `stream`, which makes the media to import.
struct TransportType : MPEG2TSSchema {
    using Handler = Viewer<MPEG2TSClientMediaHandler>;
    static Bytes stream() { return Clip(mpeg2Recipe("mpegts")).bytes(); }
    std::string getServiceID() const override { return kService; }
};

struct ProgramType : MPEG2PSSchema {
    using Handler = Viewer<MPEG2PSClientMediaHandler>;
    static Bytes stream() { return Clip(mpeg2Recipe("vob")).bytes(); }
    std::string getServiceID() const override { return kService; }
};

// This schema leaves the choice of codec to its subclass, which supplies it through the factory
// for media processors.
struct ElementaryType : VideoDecoderSchema {
    using Handler = ElementaryViewer;

    struct Factory : VideoDecoderMediaProcessorFactory {
        codecs::VideoDecoder* allocateVideoDecoder() override {
            return new codecs::mpeg2::VideoDecoder;
        }
        void deallocateVideoDecoder(codecs::VideoDecoder* decoder) override { delete decoder; }
    };

    static Bytes stream() { return elementaryStream(); }
    std::string getServiceID() const override { return kService; }
    MediaProcessorFactory* allocateMediaProcessorFactory() override { return new Factory; }
    // Counterpart of the allocation above: what was made with `new` here is deleted here.
    void deallocateMediaProcessorFactory(MediaProcessorFactory* factory) override {
        delete factory;
    }
    std::string getArchiveFileExtension() override { return "m2v"; }
};

struct EndListener : MediaListener {
    void mediaUpdated(unsigned int) override {}
    void endOfMedia() override { ended = true; }
    // Atomic, because the test polls it while the client may report the end from another thread.
    std::atomic<bool> ended = false;
};

template <class MediaType>
class ReadyMadeSchema : public testing::Test {
protected:
    void SetUp() override {
        // The server has to know the schema and offer the service before the client connects and
        // attaches to it.
        ASSERT_TRUE(server.load(&schema));
        ASSERT_TRUE(server.support(service));
        ASSERT_TRUE(client.initialize());
        ASSERT_EQ(client.connect("127.0.0.1", server.getPort(), 0), Client::CONNECTED);
    }

    void TearDown() override {
        client.disconnect();
        // The server goes before the service it offers, so that it cannot use a freed one.
        // `server` refers into `host` and must not be touched after this line.
        host.reset();
        schema.deallocateService(service);
    }

    // Lets the server record the file through a conduit of its own and returns the archive that
    // came of it. The clip has to exist until the import is over, since its path is what is
    // passed.
    void import(const Clip& clip, ArchiveInformation& archive) {
        ServerConduitManager recorder;
        unsigned long long length = 0;
        ASSERT_TRUE(client.attach(recorder, kService));
        ASSERT_TRUE(recorder.import(clip.path(), false, 0, 5000, length));
        ASSERT_TRUE(recorder.startMediaAcquisition());
        ASSERT_TRUE(eventually([&] {
            auto source = ServerConduit::NO_SOURCE;
            // Starts as true, so that only an answer from the server can end the wait.
            bool acquiring = true;
            return recorder.getInformation(source, acquiring, length) && !acquiring;
        }));
        // The recorder's number leads to its archive, so the query comes before the conduit is
        // detached.
        ASSERT_TRUE(client.query(archive, recorder.getNumber()));
        ASSERT_TRUE(client.detachServerConduit(recorder.getNumber()));
    }

    MediaType schema;
    TemporaryDirectory folder;
    TestDatabase database;
    // Optional so that `TearDown` can destroy the server at a chosen moment, ahead of the other
    // members.
    std::optional<TestServer> host{std::in_place, database.dataSource(), folder.path()};
    Server& server = host->server;
    Service* const service = schema.allocateService(&server);
    ServerManager client;
};

using MediaTypes = testing::Types<TransportType, ProgramType, ElementaryType>;
TYPED_TEST_SUITE(ReadyMadeSchema, MediaTypes);

TYPED_TEST(ReadyMadeSchema, RecordsAndPlaysBackFfmpegsPictures) {
    const Clip clip(TypeParam::stream());
    ArchiveInformation archive;
    // An assertion that fails in the helper leaves only the helper; this stops the test as well.
    ASSERT_NO_FATAL_FAILURE(this->import(clip, archive));

    // The configuration points to the handler and the listener, and the conduit to the
    // configuration. Declared in this order, the conduit is destroyed first.
    typename TypeParam::Handler handler;
    EndListener listener;
    const std::unique_ptr<ClientConfiguration> configuration(
        this->schema.allocateClientConfiguration(&handler, {&listener}));
    ClientConduit conduit(configuration.get());
    ASSERT_TRUE(this->client.attach(&conduit));
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4096, true, 0));
    ASSERT_TRUE(conduit.startMediaAcquisition());
    ASSERT_TRUE(eventually([&] { return listener.ended.load(); }));
    // The pictures that came through import, storage, delivery and client have to match those that
    // are decoded from the file directly.
    expectSamePictures(handler.pixels, decodeVideo(clip.path()));
}

}  // namespace
}  // namespace quarnel::strell::tools
