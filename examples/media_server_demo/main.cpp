// Starts a media server, and as its client imports a file, annotates the archive and plays it back.
// Exits with 0 when the bytes that return are those of the file.

#include <quarnel/base/Logger.h>
#include <quarnel/base/Thread.h>
#include <quarnel/strell/client/ClientMediaHandler.h>
#include <quarnel/strell/client/ServerManager.h>
#include <quarnel/strell/tools/SampleAnnotationUtilities.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <optional>
#include <sstream>
#include <string_view>

#include "RawSchema.h"
#include "examples/support/server/ArchiveServer.h"

namespace {

namespace fs = std::filesystem;

constexpr unsigned int kPollMilliseconds = 10;
constexpr unsigned int kConnectMilliseconds = 5000;
constexpr unsigned int kBufferLength = 65536;

/// A new folder that goes when this object does.
struct ScratchFolder {
    // The initializer of `path` runs before this body, although it stands below. `mkdtemp` then
    // replaces the six X's in place, so `path` holds the final name.
    ScratchFolder() { attempt(mkdtemp(path.data()) != nullptr, "create " + path); }
    ~ScratchFolder() {
        std::error_code ignored;
        // The overload with an error code does not throw on a file system error, which would end
        // the program from within a destructor.
        fs::remove_all(path, ignored);
    }

    std::string path = fs::temp_directory_path() / "media_server_demo-XXXXXX";
};

/// Holds the media that it is given against a file.
class Comparer : public strell::ClientMediaHandler {
public:
    explicit Comparer(const fs::path& file) : _file(file, std::ios::binary) {}

    /// For when the conduit has stopped.
    unsigned long long getReceived() const { return _received; }
    // Media that stop early leave bytes in the file, which `peek` finds. For a file of 10 bytes,
    // chunks of 4 and 6 give true, but the 4 alone give false.
    bool isSame() { return _isSame && _file.peek() == std::ifstream::traits_type::eof(); }

private:
    bool receiveMedia(const unsigned char* data, unsigned int length, unsigned int& lengthRead,
                      bool) override {
        _expected.resize(length);
        // Each chunk is compared with the next bytes of the file, so chunks must arrive in order
        // and without gaps. A read past the end fails, which catches media longer than the file.
        // After the first difference the file is not read any more, and the result stays false.
        _isSame = _isSame && _file.read(_expected.data(), length) &&
                  _expected == std::string_view(reinterpret_cast<const char*>(data), length);
        _received += length;
        // Takes the whole chunk, whether or not it matched, so that playback goes on and the count
        // is complete.
        lengthRead = length;
        return true;
    }

    std::ifstream _file;
    std::string _expected;
    unsigned long long _received = 0;
    bool _isSame = true;
};

// Has the server record the file, and returns when the recording is over. The file must lie in a
// folder from which the server allows imports.
void importFile(strell::ServerManager& client, const fs::path& file) {
    strell::ServerConduitManager recorder;
    unsigned long long length = 0;
    attempt(client.attach(recorder, RawSchema::kServiceID) &&
                recorder.import(file, false, length) && recorder.startMediaAcquisition(),
            "import " + file.string());

    auto source = strell::ServerConduit::NO_SOURCE;
    unsigned long long recorded = 0;
    // Polls at least once, as `acquiring` starts out true. There is no time limit: the loop ends
    // when the server reports the end, or throws when a query fails.
    for (bool acquiring = true; acquiring; quarnel::Thread::sleep(kPollMilliseconds)) {
        attempt(recorder.getInformation(source, acquiring, recorded), "follow the import");
    }
    strell::ArchiveInformation archive;
    // The number of the conduit leads to its archive, so the detaching comes last. The file name
    // becomes the description that `listArchives` prints.
    attempt(client.query(archive, recorder.getNumber()) &&
                client.updateArchiveDescription(archive.getID(), file.filename()) &&
                client.detachServerConduit(recorder.getNumber()),
            "finish the import");
    std::cout << "imported " << recorded << " of " << length << " bytes\n";
}

// Returns the last archive of the list. In the new folder of `roundTrip` that is the one just
// imported.
strell::ArchiveInformation listArchives(strell::Client& client) {
    std::list<strell::ArchiveInformation> archives;
    attempt(client.query(archives) && !archives.empty(), "list the archives");
    for (const strell::ArchiveInformation& archive : archives) {
        unsigned long long length = 0;
        archive.getLength(length);
        std::cout << "archive " << archive.getID().toString() << ": " << archive.getDescription()
                  << ", " << length << " bytes\n";
    }
    return archives.back();
}

// `note` holds the address of `payload`, so the buffer must last until `create` is done, and
// `setText` must fill it before.
void annotate(strell::ClientConduit& conduit, unsigned long long offset, const std::string& text) {
    quarnel::Buffer payload;
    strell::Annotation note(0, kText, &payload, "demo", {320, 240}, 0);
    attempt(strell::tools::SampleAnnotationUtilities::setText(&note, text) &&
                conduit.create(&note, offset, ""),
            "annotate the archive");
}

void listAnnotations(strell::Client& client, const strell::ArchiveID& archive) {
    std::list<strell::AnnotationAction> actions;
    attempt(client.query(actions, archive), "list the annotations");
    for (const strell::AnnotationAction& action : actions) {
        const std::unique_ptr<strell::Annotation> note(action.getAnnotation());
        // Both objects belong to the caller. Declared second, the payload is deleted before the
        // note that refers to it.
        const std::unique_ptr<quarnel::Buffer> payload(note->getPayload());
        std::string text;
        strell::tools::SampleAnnotationUtilities::getText(note.get(), text);
        std::cout << "annotation at byte " << action.getOffset() << ": " << text << '\n';
    }
}

bool roundTrip(const fs::path& file) {
    // Declared first and so destroyed last, when the server no longer uses the folder.
    const ScratchFolder home;
    std::optional<RawSchema> schema;
    ArchiveServer server(home.path);
    // The server reads the file itself, so the file's own folder is the one opened for imports.
    const unsigned short port =
        server.start(schema.emplace(server.getPayloads()), "127.0.0.1", 0, file.parent_path());
    std::cout << "server on 127.0.0.1:" << port << '\n';

    strell::ServerManager client;
    attempt(client.initialize() && client.connect("127.0.0.1", port, kConnectMilliseconds) ==
                                       strell::Client::CONNECTED,
            "connect");
    importFile(client, file);
    const strell::ArchiveInformation archive = listArchives(client);

    // The configuration points to the comparer and the conduit to the configuration, so they must
    // be declared in this order.
    Comparer comparer(file);
    strell::ClientConfiguration configuration(RawSchema::kServiceID, &comparer, {}, {});
    strell::ClientConduit conduit(&configuration);
    attempt(client.attach(&conduit) &&
                conduit.acquireArchive(archive, strell::TCP, kBufferLength, false, 0),
            "acquire the archive");
    // The conduit has its archive by now, but playback has not begun. A file of 1001 bytes gets
    // the note at byte 500.
    annotate(conduit, fs::file_size(file) / 2, "half-way");
    listAnnotations(client, archive.getID());

    attempt(conduit.startMediaAcquisition(), "play the archive");
    while (conduit.isAcquiringMedia()) quarnel::Thread::sleep(kPollMilliseconds);
    // Read only after the loop above, as nothing guards the comparer against a conduit that still
    // delivers.
    const bool isSame = comparer.isSame();
    std::cout << "played back " << comparer.getReceived() << " bytes over TCP: "
              << (isSame ? "the same as the file" : "NOT the same as the file") << '\n';
    return isSame;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2 || argv[1][0] == '-') {
        std::cerr << "usage: media_server_demo FILE\n";
        return 2;
    }
    // Static, so that the stream outlasts anything in `main` that may still log.
    static std::ostringstream log;  // Shown only after a failure.
    quarnel::Logger::setStream(&log);
    try {
        // `canonical` throws if the file is missing, and gives an absolute path, from which
        // `roundTrip` takes the parent folder.
        if (roundTrip(fs::canonical(argv[1]))) return EXIT_SUCCESS;
        std::cerr << log.str();
    } catch (const std::exception& failure) {
        std::cerr << log.str() << "media_server_demo: " << failure.what() << '\n';
    }
    return EXIT_FAILURE;
}
