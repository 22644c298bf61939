// Many clients play at the media's rate at once: how much of its due does the slowest one get?

#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <thread>

#include "benchmarks/support/Bench.h"
#include "tests/support/Files.h"
#include "tests/support/archive/TestDatabase.h"
#include "tests/support/server/Player.h"
#include "tests/support/server/TestServer.h"

using namespace quarnel;

namespace {

constexpr int kClients = 1000;
constexpr std::chrono::seconds kDuration{10};
constexpr std::size_t kBytesDue = test::PlainSchema::kMediaByteRate * kDuration.count();

/// Both ends of each connection are in this process.
void allowManyDescriptors() {
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    // A process may raise its soft limit as far as the hard one without privileges. A thousand
    // connections need at least 2,000 descriptors here.
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);
}

std::size_t play(test::Player& player) {
    // The clock starts before the player does, so a slow start costs the client part of its due.
    const auto end = std::chrono::steady_clock::now() + kDuration;
    player.start();
    // Without a timeout, a client that gets nothing would block and never look at the clock again.
    player.media().setReceiveTimeout(100);
    test::Bytes block(65536);
    std::size_t total = 0;
    while (std::chrono::steady_clock::now() < end) {
        // A timeout or an error gives no positive count and adds nothing.
        total += std::max(0, player.media().receive(block.data(), block.size()));
    }
    return total;
}

}  // namespace

int main() {
    allowManyDescriptors();
    const test::TemporaryDirectory folder;
    // Twice what a client is due, so that the media does not run out before the time does.
    test::writeFile(folder / "media", test::randomBytes(2 * kBytesDue, 1));
    test::TestDatabase database;
    test::TestServer host(database.dataSource(), folder.path(), kBytesDue / 2);
    const strell::ArchiveInformation archive = host.import(folder / "media");

    // A deque builds its elements in place and does not move them as it grows.
    std::deque<test::Player> players;
    for (int i = 0; i < kClients; ++i) {
        players.emplace_back(host.server.getPort(), archive, 65536, true);
    }
    std::vector<std::size_t> received(kClients);
    {
        // Leaving this scope joins the threads, so the counts are complete before they are
        // compared. A thread writes only its own element, which needs no lock.
        std::vector<std::jthread> threads;
        for (int i = 0; i < kClients; ++i) {
            threads.emplace_back([&, i] { received[i] = play(players[i]); });
        }
    }
    // The slowest client decides the result, so one starved client shows even if the average is
    // good.
    const auto [slowest, fastest] = std::ranges::minmax(received);
    bench::report("clients", static_cast<double>(slowest) / kBytesDue,
                  "%d clients got %zu to %zu of %zu bytes", kClients, slowest, fastest, kBytesDue);
}
