/*
 * Runs a server inside the test process and records files into its archives. The constructor
 * brings up folders, archives, server, schema and service in that order and throws if a step
 * fails; the destructor stops the server before the members it uses are destroyed. `import`
 * attaches a conduit of its own to that server and polls with `eventually` until acquisition ends.
 */
#include "tests/support/server/TestServer.h"

#include <chrono>
#include <stdexcept>

#include "quarnel/base/FileUtilities.h"

namespace quarnel::test {

using namespace strell;

bool eventually(const std::function<bool()>& condition) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    // The condition is tested before the clock, so it is tested at least once, and once more after
    // the last sleep.
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        Thread::sleep(2);
    }
    return true;
}

TestServer::TestServer(DataSource& dataSource, const std::string& folder, unsigned int sliceLength,
                       ArchiveID::TypeEnum idType)
    : payloads(&dataSource, 1, 2, 3, "AnnotationBinary", "AnnotationText", "AnnotationSymbol"),
      schema(kService, &payloads, sliceLength),
      actions(&dataSource, "AnnotationAction"),
      _sliceLength(sliceLength) {
    server.setNetworkInterface("127.0.0.1");
    server.setImportDirectories({folder + "/imports"});
    if (!FileUtilities::createDirectory(folder + "/imports") ||
        !archives.initialize(folder + "/archives", &dataSource, "Archive", idType) ||
        !server.initialize(&dataSource, &archives, &annotations, UINT_MAX) ||
        !server.load(&schema) || !server.support(service.get()) || !server.start(0)) {
        throw std::runtime_error("cannot start the server");
    }
}

TestServer::~TestServer() {
    server.stop();
}

ArchiveInformation TestServer::import(const std::string& filename) {
    // The conduit is declared last and so destroyed first, before the configuration and the
    // handler behind it.
    ServerMediaHandler handler(nullptr, "dat", _sliceLength);
    ServerConfiguration configuration(kService, &handler);
    ServerConduit conduit(&configuration);
    unsigned long long length = 0;
    ArchiveID id;
    ArchiveInformation archive;
    if (!server.attach(&conduit) || !conduit.import(filename, false, length) ||
        !conduit.startMediaAcquisition() ||
        !eventually([&] { return !conduit.isAcquiringMedia(); }) ||
        !server.mapConduitToArchive(id, conduit.getNumber()) || !archives.getArchive(id, archive)) {
        throw std::runtime_error("cannot import " + filename);
    }
    return archive;
}

}  // namespace quarnel::test
