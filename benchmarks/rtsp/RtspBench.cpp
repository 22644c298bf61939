// Serves a 5 Mbit/s transport stream to 100 clients at once, and asks whether the slowest got what
// was due in its first ten seconds.

#include <algorithm>
#include <chrono>
#include <ctime>
#include <latch>
#include <thread>

#include "benchmarks/support/Bench.h"
#include "quarnel/protocols/rtsp/Client.h"
#include "quarnel/protocols/rtsp/Server.h"
#include "tests/support/media/Clip.h"
#include "tests/support/rtp/Loopback.h"

using namespace quarnel;
using namespace quarnel::protocols;
using Clock = std::chrono::steady_clock;

namespace {

constexpr int kClients = 100;
constexpr int kBitsPerSecond = 5'000'000;
constexpr std::chrono::seconds kDuration{10};

/// The payload bytes that arrive in time, counted from the PLAY request.
std::size_t watch(unsigned short port, rtp::Receiver& receiver, std::latch& ready) {
    // The address has no port because open() is given the real one separately.
    const std::string url = "rtsp://127.0.0.1/clip.ts";
    rtsp::Client client;
    rtsp::Client::StatusLine status;
    rtsp::Client::Headers headers;
    std::string session, destination;
    unsigned short clientPort = receiver.getRTPPort();
    std::uint64_t ssrc;
    const bool isSetUp =
        client.initialize() && client.open(test::kLoopback, port, 10'000) &&
        client.setup(url, false, session, destination, clientPort, ssrc, status, headers);
    // Reached whether or not the setup worked. A client that returned before it would leave the
    // latch above zero, and all the others and main() would wait forever.
    ready.arrive_and_wait();

    // Taken before the PLAY request, so a slow answer from the server costs the client part of its
    // ten seconds.
    const Clock::time_point end = Clock::now() + kDuration;
    if (!isSetUp || !client.play(url, session, {}, status, headers)) return 0;
    // The packet is built on this buffer, whose length after each get() is what the count adds up.
    Buffer payload(2048);
    rtp::RTPPacket packet(&payload);
    std::size_t bytes = 0;
    // A read that fails ends the count early, and the client then reports what it has so far.
    while (Clock::now() < end && receiver.read()) {
        // One read may leave more than one packet ready, or none, so this goes on until nothing
        // more can be decoded.
        while (receiver.decode()) {
            if (receiver.get(packet)) bytes += payload.getLength();
        }
    }
    return bytes;
}

}  // namespace

int main() {
    const test::TemporaryDirectory folder;
    const test::Clip clip(
        {.video = "mpeg2video",
         .width = 1280,
         .height = 720,
         .frames = 300,
         .options = "-b:v 4M -maxrate 4M -bufsize 2M -muxrate " + std::to_string(kBitsPerSecond)});
    test::writeFile(folder / "clip.ts", clip.bytes());

    rtsp::Server server;
    server.setBaseMediaDirectory(folder.path());
    server.setMPEG2TSPacketizerStreamingMode(false);
    unsigned short port;
    // Port 0 lets the system choose a free one, which then has to be asked for.
    if (!server.initialize() || !server.start(0, test::kLoopback) || !server.getServerPort(port)) {
        return 1;
    }

    // Both vectors get their full size before the first thread starts, since the threads hold
    // references into them.
    std::vector<rtp::Receiver> receivers(kClients);
    for (rtp::Receiver& receiver : receivers) test::openOnLoopback(receiver);
    std::vector<std::size_t> received(kClients);
    // One more than the clients, for main(), which arrives last or waits with them. Nobody plays
    // until everyone is set up.
    std::latch ready(kClients + 1);
    std::vector<std::jthread> clients;
    for (int i = 0; i < kClients; ++i) {
        // `i` is copied, because the loop variable changes while the thread runs. Each thread
        // writes to an element of its own, so no lock is needed.
        clients.emplace_back([&, i] { received[i] = watch(port, receivers[i], ready); });
    }
    const double setUpSeconds = bench::seconds([&] { ready.arrive_and_wait(); });
    const std::clock_t start = std::clock();
    // Destroying a jthread joins it, so all results are complete after this line.
    clients.clear();
    // Processor time of the whole process over the ten seconds: 25 s of it would be 2.50 cores.
    const double cores = double(std::clock() - start) / CLOCKS_PER_SEC / kDuration.count();

    const std::size_t slowest = std::ranges::min(received);
    // 5,000,000 / 8 * 10 makes 6,250,000 bytes.
    const std::size_t due = kBitsPerSecond / 8 * kDuration.count();
    bench::report("rtsp", double(slowest) / due,
                  "slowest of %d clients %zu of %zu bytes; set up in %.1f s; %.2f cores for server "
                  "and clients",
                  kClients, slowest, due, setUpSeconds, cores);
}
