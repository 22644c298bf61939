// Records, annotates and plays back transport streams for its clients, until it is interrupted.
// docs/operating-a-server.md goes on from here.

#include <quarnel/base/Logger.h>

#include <filesystem>
#include <fstream>
#include <iostream>
#include <optional>

#include "VideoSchema.h"
#include "examples/support/server/ArchiveServer.h"
#include "examples/support/server/Waiting.h"

namespace {

namespace fs = std::filesystem;

constexpr unsigned short kDefaultPort = 7000;

void serve(const fs::path& home, const std::string& address, unsigned short port) {
    prepareToServe();
    // `sigwait` needs these signals blocked in every thread. A new thread inherits the mask of its
    // creator, so this comes before the server starts.
    const sigset_t interrupts = holdInterrupts();
    fs::create_directories(home / "incoming");
    // Static, because the logger keeps a pointer to the stream after this function has returned or
    // thrown. The folder must exist before it is opened.
    static std::ofstream log(home / "server.log", std::ios::app);
    attempt(log.is_open(), "open the log");
    log << std::unitbuf;
    quarnel::Logger::setStream(&log);

    // The schema needs the payloads of the server, yet must outlive it. Declared first and filled
    // later, it is destroyed after the server.
    std::optional<VideoSchema> schema;
    ArchiveServer server(home);
    port = server.start(schema.emplace(server.getPayloads()), address, port, home / "incoming");
    std::cout << "listening on " << port << std::endl;

    int signal = 0;
    sigwait(&interrupts, &signal);
}

}  // namespace

int main(int argc, char** argv) {
    unsigned short port = kDefaultPort;
    // The order of the tests matters: `argv[1]` and `argv[2]` are read only once `argc` shows that
    // they exist.
    if (argc < 2 || argc > 4 || argv[1][0] == '-' || (argc > 2 && !parsePort(port, argv[2]))) {
        std::cerr << "usage: media_server DIR [PORT [ADDRESS]]\n"
                     "The port is 7000 unless given; 0 picks a free one. There is no login, so it\n"
                     "listens on 127.0.0.1 unless given an address: 0.0.0.0 stands for all.\n";
        return 2;
    }
    try {
        serve(fs::absolute(argv[1]), argc > 3 ? argv[3] : "127.0.0.1", port);
        return EXIT_SUCCESS;
    } catch (const std::exception& failure) {
        std::cerr << "media_server: " << failure.what() << '\n';
        return EXIT_FAILURE;
    }
}
