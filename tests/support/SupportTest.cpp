// Every other test trusts these helpers to fail when they should.

#include <gtest/gtest.h>

#include <set>

#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace quarnel::test {
namespace {

TEST(Process, PassesInputAndReturnsOutput) {
    EXPECT_EQ(run(words("tr a-z A-Z"), "klv"), "KLV");
}

TEST(Process, ThrowsForAFailingOrMissingTool) {
    EXPECT_THROW(run({"false"}), std::runtime_error);
    // The spawn itself fails here, with a system_error, which is a kind of runtime_error.
    EXPECT_THROW(run({"no-such-tool"}), std::runtime_error);
}

TEST(Process, RunsBesideTheTestUntilSignalled) {
    // With `exec`, sleep takes the shell's place and gets the signal itself. As a child it would
    // survive the shell and hold the output open, and `wait` would last the full 100 seconds.
    Process process({"sh", "-c", "echo ready; exec sleep 100"});
    EXPECT_EQ(process.readLine(), "ready");
    process.signal(SIGTERM);
    EXPECT_EQ(process.wait().status, 128 + SIGTERM);
}

TEST(Mutator, GivesVariedDamageThatItsSeedRepeats) {
    const Bytes valid = randomBytes(300, 1);
    Mutator first(5);
    Mutator second(5);
    std::set<Bytes> results;
    for (int round = 0; round < 200; ++round) {
        const Bytes damaged = first.mutate(valid);
        ASSERT_EQ(damaged, second.mutate(valid));
        results.insert(damaged);
    }
    // Up to 9 of the 200 results may be repeats, as short cuts or small faults can coincide.
    EXPECT_GT(results.size(), 190U);
}

}  // namespace
}  // namespace quarnel::test
