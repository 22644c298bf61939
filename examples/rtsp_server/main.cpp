// Serves the files of a directory as rtsp://HOST:PORT/NAME until it is interrupted.

#include <cstring>
#include <iostream>
#include <string>

#include "examples/support/server/Waiting.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/protocols/rtsp/Server.h"

int main(int argc, char** argv) {
    const bool wholeStreams = argc > 1 && std::strcmp(argv[1], "--whole") == 0;
    // Drops the flag, so that the directory is argv[1] and the port argv[2] with or without it.
    if (wholeStreams) --argc, ++argv;
    unsigned short port = 0;
    if (argc < 3 || argc > 4 || !parsePort(port, argv[2])) {
        std::cerr << "usage: rtsp_server [--whole] DIR PORT [ADDRESS]\n"
                     "--whole sends transport streams whole, with their audio and KLV.\n"
                     "Port 0 picks a free one. Without an address it listens on all interfaces.\n";
        return 2;
    }
    if (!quarnel::FileUtilities::directoryExists(argv[1])) {
        std::cerr << "rtsp_server: " << argv[1] << " is not a directory\n";
        return 1;
    }

    prepareToServe();
    // sigwait needs its signals blocked beforehand, and threads inherit the mask of the one that
    // starts them. This therefore comes before the server starts.
    const sigset_t interrupts = holdInterrupts();
    const std::string address = argc > 3 ? argv[3] : "0.0.0.0";
    quarnel::protocols::rtsp::Server server;
    server.setBaseMediaDirectory(argv[1]);
    // The flag is turned around: --whole switches this mode off.
    server.setMPEG2TSPacketizerStreamingMode(!wholeStreams);
    if (!server.initialize() || !server.start(port, address)) {
        std::cerr << "rtsp_server: cannot listen on " << address << ':' << port << '\n';
        return 1;
    }
    // With port 0 the number is known only after the start, so the server is asked for it before
    // it is printed.
    server.getServerPort(port);
    // endl flushes, so a program reading this through a pipe learns the port at once.
    std::cout << "listening on " << port << std::endl;

    int signal = 0;
    // The main thread sleeps here until one of the held signals arrives, then stops the server in
    // the ordinary way.
    sigwait(&interrupts, &signal);
    server.stop();
    return 0;
}
