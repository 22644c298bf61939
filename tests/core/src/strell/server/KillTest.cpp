/*
 * Runs test_dying_server with a step count that rises by one, on a new folder and database each
 * time, until it ends by itself. After each run a new server opens what was left, and its archives
 * are played by a client and their annotations read. The media played decides which annotation
 * offsets are expected, so the two must agree on whether the first slice is gone.
 */
#include <gmock/gmock.h>

#include "quarnel/strell/tools/SampleAnnotationUtilities.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/archive/TestDatabase.h"
#include "tests/support/server/Player.h"
#include "tests/support/server/TestServer.h"

namespace quarnel::strell {
namespace {

using namespace test;

// Gives no bytes if the media ends early or a receive fails, which matches none of the accepted
// contents.
Bytes play(TestServer& host, const ArchiveInformation& archive) {
    unsigned long long length = 0;
    archive.getLength(length);
    Player player(host.server.getPort(), archive, 4096, false);
    player.start();
    player.media().setReceiveTimeout(30'000);
    Bytes bytes(length);
    for (std::size_t at = 0; at < length;) {
        const int count = player.media().receive(&bytes[at], length - at);
        if (count <= 0) return {};
        at += count;
    }
    return bytes;
}

/// Each as "text@offset".
std::vector<std::string> liveTexts(TestServer& host, const ArchiveInformation& archive) {
    AnnotationManager::Actions live;
    // Offset 199 lies behind the start of both annotations, whether they are at 10 and 150 or have
    // moved to 0 and 50.
    host.annotations.getStatus(archive.getID(), 199, live, false);
    std::vector<std::string> texts;
    for (const AnnotationAction* action : live) {
        tools::SampleAnnotationUtilities::getText(action->getAnnotation(), texts.emplace_back());
        texts.back() += '@' + std::to_string(action->getOffset());
    }
    AnnotationAction::deallocate(live);
    return texts;
}

TEST(KilledServer, ComesBackWholeAfterEveryStep) {
    const Bytes media = randomBytes(300, 1);
    const auto part = [&](int begin, int end) { return Bytes(&media[begin], &media[0] + end); };
    int step = 0;
    for (int status = -1; status != 0;) {
        SCOPED_TRACE(++step);
        const TemporaryDirectory folder;
        TestDatabase database;
        // 0 ends the loop; 1 means that a call failed without a kill.
        status = Process({buildPath("tests/test_dying_server"), database.connectionString(),
                          folder.path(), std::to_string(step)})
                     .wait()
                     .status;
        ASSERT_THAT(status, testing::AnyOf(0, 128 + SIGKILL));

        TestServer host(database.dataSource(), folder.path());
        std::list<ArchiveInformation> archives;
        ASSERT_TRUE(host.server.getArchives(archives));
        ASSERT_FALSE(archives.empty());
        ASSERT_EQ(archives.front().getID(), ArchiveID(1));
        for (const ArchiveInformation& archive : archives) {
            const Bytes played = play(host, archive);
            EXPECT_THAT(played, testing::AnyOf(part(0, 200), media, part(100, 300)));
            // Without the first 100 bytes, 150 becomes 50, and the annotation begun in them starts
            // at 0.
            const auto expected = played == part(100, 300)
                                      ? testing::ElementsAre("across@0", "after@50")
                                      : testing::ElementsAre("across@10", "after@150");
            EXPECT_THAT(liveTexts(host, archive), expected);
            // Reads the stored actions anew, so memory and database are both checked.
            ASSERT_TRUE(host.annotations.refreshAnnotationActions(archive.getID()));
            EXPECT_THAT(liveTexts(host, archive), expected) << "when loaded again";
        }
    }
    EXPECT_GT(step, 30) << "the calls are not being counted";
}

}  // namespace
}  // namespace quarnel::strell
