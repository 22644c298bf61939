/*
 * Starts the rtsp_server binary as a child process and judges it from outside, by its output, its
 * exit status and the answers that clients get. Asking for port 0 leaves the choice of port to the
 * system, so the tests that stream must read the server's first output line before they can build
 * a URL. The test with many clients picks a port beforehand instead, because nobody reads the
 * server's output there.
 */
#include <gmock/gmock.h>

#include <sys/socket.h>

#include <list>

#include "quarnel/base/Socket.h"
#include "quarnel/base/Thread.h"
#include "tests/support/Ports.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"

namespace quarnel::test {
namespace {

TEST(RtspServer, ServesItsDirectoryUntilASignal) {
    const TemporaryDirectory folder;
    writeFile(folder / "clip.ts", Clip(ClipRecipe{}).bytes());
    for (const int signal : {SIGINT, SIGTERM}) {
        Process server({buildPath("bin/rtsp_server"), folder.path(), "0", "127.0.0.1"});
        const std::string line = server.readLine();
        // The pattern refuses 0, so the line has to carry the port that was assigned and not the
        // one that was requested.
        ASSERT_THAT(line, testing::MatchesRegex("listening on [1-9][0-9]*"));
        EXPECT_EQ(run(words("ffprobe -v error -rtsp_transport udp -analyzeduration 200000 "
                            "-show_entries stream=codec_name,width -of csv rtsp://127.0.0.1:" +
                            words(line).back() + "/clip.ts")),
                  "stream,h264,176\n");
        server.signal(signal);
        EXPECT_EQ(server.wait().status, 0);
    }
}

TEST(RtspServer, SendsWholeTransportStreamsWhenAsked) {
    const TemporaryDirectory folder;
    writeFile(folder / "clip.ts", Clip({.audio = "mp2"}).bytes());
    Process server({buildPath("bin/rtsp_server"), "--whole", folder.path(), "0", "127.0.0.1"});
    EXPECT_THAT(
        run(words("ffprobe -v error -rtsp_transport udp -analyzeduration 500000 "
                  "-timeout 5000000 -show_entries stream=codec_type -of csv rtsp://127.0.0.1:" +
                  words(server.readLine()).back() + "/clip.ts")),
        testing::HasSubstr("audio"));
}

TEST(RtspServer, TakesMoreClientsThanTheUsualLimitAndNeedsNoReader) {
    const TemporaryDirectory folder;
    const unsigned short port = freePort(SOCK_STREAM);
    // The soft limit of 40 descriptors is far below the 100 clients, while the hard limit stays as
    // it was, so the server can raise its own. The output goes to a process that ends at once. The
    // empty argument fills $0, so that "$@" begins with the binary, and exec puts the server in
    // the shell's place, where the signal below reaches it.
    Process server({"bash", "-c", "ulimit -Sn 40; exec \"$@\" > >(:)", "",
                    buildPath("bin/rtsp_server"), folder.path(), std::to_string(port),
                    "127.0.0.1"});
    std::list<Socket> clients(100);
    for (Socket& client : clients) {
        // Without a line to wait for, connecting is simply retried until the server listens. A
        // socket that failed is closed and created anew; one that connected stays open in the
        // list, so the connections add up to 100.
        for (int attempt = 0; attempt < 3000 && !client.isValid(); ++attempt) {
            client.create(Socket::TYPE_TCP);
            if (client.connect("127.0.0.1", port)) break;
            client.close();
            Thread::sleep(10);
        }
        const std::string request = "OPTIONS * RTSP/1.0\r\n\r\n";
        client.send(reinterpret_cast<const unsigned char*>(request.data()), request.size());
        ASSERT_EQ(client.select(Socket::SELECT_READ, 30'000), Socket::SELECT_STATUS_READY);
    }
    server.signal(SIGTERM);
    EXPECT_EQ(server.wait().status, 0);
}

TEST(RtspServer, NamesTheAddressThatItCannotUse) {
    const TemporaryDirectory folder;
    // The address comes from a block reserved for documentation, so no local interface should have
    // it and listening must fail.
    const ProcessResult result =
        Process({buildPath("bin/rtsp_server"), folder.path(), "0", "192.0.2.1"}).wait();
    EXPECT_EQ(result.status, 1);
    EXPECT_EQ(result.errors, "rtsp_server: cannot listen on 192.0.2.1:0\n");
}

}  // namespace
}  // namespace quarnel::test
