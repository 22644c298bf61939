// Uncapped play-back of an archive over TCP, against a loop that only reads its files and sends
// them. Both read the same files: how a file was written decides how fast the page cache gives it.

#include <fstream>
#include <stdexcept>
#include <thread>

#include "benchmarks/support/Bench.h"
#include "tests/support/Files.h"
#include "tests/support/archive/TestDatabase.h"
#include "tests/support/server/Player.h"
#include "tests/support/server/TestServer.h"

using namespace quarnel;

namespace {

using Paths = std::list<std::string>;

// A decimal megabyte, so `kMegabytes` divided by a time in seconds gives MB/s directly: 400 in
// half a second is 800 MB/s.
constexpr std::size_t kMegabyte = 1'000'000;
constexpr std::size_t kMegabytes = 400;
constexpr unsigned int kBlockLength = 65536;

// Makes one random megabyte and writes it 400 times, which gives a file of 400,000,000 bytes
// without holding that much in memory.
void writeMedia(const std::string& path) {
    const test::Bytes megabyte = test::randomBytes(kMegabyte, 1);
    std::ofstream file(path, std::ios::binary);
    for (std::size_t i = 0; i < kMegabytes; ++i) {
        file.write(reinterpret_cast<const char*>(megabyte.data()), kMegabyte);
    }
}

// Stops by counting bytes, not by waiting for the connection to close. An end or an error before
// 400 MB is thrown, so a broken run cannot pass for a fast one.
void receiveAll(Socket& socket) {
    test::Bytes block(1 << 18);
    for (std::size_t total = 0; total < kMegabytes * kMegabyte;) {
        const int count = socket.receive(block.data(), block.size());
        if (count <= 0) throw std::runtime_error("the media ended early");
        total += count;
    }
}

void readAndSend(const Paths& slices, Socket& listener) {
    Socket connection;
    listener.accept(&connection);
    test::Bytes block(kBlockLength);
    for (const std::string& slice : slices) {
        std::ifstream file(slice, std::ios::binary);
        // The last read of a slice usually comes up short, but its `gcount` is still sent. The
        // read after it gives 0 and ends the loop.
        while (const auto count =
                   file.read(reinterpret_cast<char*>(block.data()), kBlockLength).gcount()) {
            connection.send(block.data(), count);
        }
    }
}

void playPlainly(const Paths& slices) {
    Socket listener;
    Socket receiver;
    // Port 0 lets the system choose a free port, which `getPort` then tells the receiver.
    if (!listener.create(Socket::TYPE_TCP) || !listener.bind("127.0.0.1", 0) ||
        !listener.listen(1) || !receiver.create(Socket::TYPE_TCP) ||
        !receiver.connect("127.0.0.1", listener.getPort())) {
        throw std::runtime_error("cannot connect");
    }
    // The connection waits in the listener's backlog until this thread accepts it. The thread is
    // joined before the sockets it uses are destroyed, because it is declared after them.
    const std::jthread sender([&] { readAndSend(slices, listener); });
    receiveAll(receiver);
}

}  // namespace

int main() {
    const test::TemporaryDirectory folder;
    const std::string path = folder / "media";
    writeMedia(path);
    test::TestDatabase database;
    test::TestServer host(database.dataSource(), folder.path(), 100 * kMegabyte);
    host.schema.largestBite = kBlockLength;  // Whole blocks, as the plain loop sends.
    const strell::ArchiveInformation archive = host.import(path);
    Paths slices;
    SlicedFile::getFilenames(slices, archive.getFilename());

    const auto play = [&] {
        test::Player player(host.server.getPort(), archive, kBlockLength, false);
        player.start();
        receiveAll(player.media());
    };
    const bench::Timing timing = bench::compare(play, [&] { playPlainly(slices); });
    // The same play-back against the loop on the file as first written, not on the imported
    // slices. Its ratio appears only in the message; the result is the one above.
    const bench::Timing original = bench::compare(play, [&] { playPlainly({path}); });
    bench::report("archive", timing.ratio(),
                  "%.0f MB/s, read-and-send loop %.0f MB/s; %.2f of the loop on the imported file",
                  kMegabytes / timing.ours, kMegabytes / timing.peer, original.ratio());
}
