// The annotation queries that a delivery makes for every block, in an archive with 100,000
// annotations against one with 1,000. Both have the same density, so the answers are as long.

#include <algorithm>
#include <cstdlib>
#include <string>

#include "benchmarks/support/Bench.h"
#include "quarnel/strell/database/AnnotationDeliverer.h"
#include "tests/support/archive/TestStore.h"

using namespace quarnel;
using namespace quarnel::strell;

namespace {

constexpr unsigned long long kSpacing = 10'000;  // Bytes from one annotation to the next.
constexpr unsigned long long kBlock = 1'000;
constexpr int kBlocks = 4'000;

/// Plays on from the middle of an archive whose annotations each last for five spacings.
class Player {
public:
    explicit Player(unsigned int annotations) : _start(annotations / 2 * kSpacing) {
        const std::string spacing = std::to_string(kSpacing);
        _database.shell(
            "CREATE TEMP TABLE s AS WITH RECURSIVE c(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM c "
            "WHERE n < " +
            std::to_string(annotations) + ") SELECT n, n * " + spacing +
            " AS at FROM c;"
            "INSERT INTO AnnotationAction SELECT 1, 2 * n, at, n, 0, 2, 'me', 0, 0, 0 FROM s;"
            "INSERT INTO AnnotationText SELECT 1, 2 * n, at, n, 'a vehicle' FROM s;"
            "INSERT INTO AnnotationAction SELECT 1, 2 * n + 1, at + 5 * " +
            spacing + ", n, 3, 0, 'me', 0, 0, 0 FROM s;");
        _deliverer.setArchive({_store.record(_archive), "", "", "", 0});
        byOffset();  // Loads the archive, and catches up with its first half.
    }

    void byOffset() {
        play(
            [&](auto offset) { _deliverer.getMedia(offset, MediaSource::FORWARD, _media, false); });
    }
    void byRange() {
        play([&](auto offset) { _deliverer.getMedia(offset, offset + kBlock, false, _media); });
    }

private:
    template <class Query>
    void play(Query query) {
        _media.clear();
        for (int block = 0; block < kBlocks; ++block) query(_start + block * kBlock);
        if (_media.getLength() == 0) std::abort();
    }

    unsigned long long _start;
    test::TestDatabase _database;
    test::TemporaryDirectory _home;
    test::TestStore _store{_database, _home.path()};
    Archive _archive;
    AnnotationDeliverer _deliverer{&_store.annotations};
    Buffer _media;
};

}  // namespace

int main() {
    Player large(100'000);
    Player small(1'000);
    const auto offset = bench::compare([&] { large.byOffset(); }, [&] { small.byOffset(); }, 20);
    const auto range = bench::compare([&] { large.byRange(); }, [&] { small.byRange(); }, 20);

    constexpr double kNanosecondsEach = 1e9 / kBlocks;
    bench::report(
        "annotations", std::min(offset.ratio(), range.ratio()),
        "ns a block with 1,000 and 100,000 annotations: by offset %.0f and %.0f, by range "
        "%.0f and %.0f",
        offset.peer * kNanosecondsEach, offset.ours * kNanosecondsEach,
        range.peer * kNanosecondsEach, range.ours * kNanosecondsEach);
}
