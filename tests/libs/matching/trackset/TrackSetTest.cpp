/*
 * Checks how TrackSet answers queries, forgets frames and tracks, and copes with refused pushes
 * and bad files. Most tests start from four small tracks, which the fixture builds through
 * newHandle and push. A new track is pushed under a handle and gets an id in the order of first
 * appearance; later calls may name it by either. Failed library checks collect in a recorder, and
 * tests that provoke them compare the list of expressions. Whole states are compared as text: dump
 * saves a set and lets a Python script read the file, so handles and counters count as well as
 * points.
 */
#include "libs/matching/trackset/TrackSet.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <thread>

#include "libs/bytes/ByteWriter.h"
#include "libs/matching/trackset/BinaryIO.h"
#include "tests/libs/checks/RecordedFailures.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace Tessel {
namespace {

using namespace quarnel::test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StrEq;
using testing::ThrowsMessage;
using testing::UnorderedElementsAre;
using Ids = std::vector<std::uint32_t>;
using Frames = std::vector<std::int32_t>;
using Points = std::vector<TrackPoint>;

// The first handle that a new set gives out. Having the top bit set keeps handles apart from the
// small ids.
constexpr std::uint32_t kHandle = 0x80000000;

// The coordinates encode track and frame, so a mixed-up point shows in a comparison. Because
// kHandle is a multiple of 16, a handle and its id give the same x: kHandle + 3 and 3 both give
// 3.5.
TrackPoint pointOf(std::uint32_t id, int frame) {
    return {id, id % 16 + 0.5f, float(frame), 1};
}

class TrackSetTest : public testing::Test {
protected:
    // Tracks 0 to 3 span frames 8-12, 8-9, 9-12 and 12.
    TrackSetTest() {
        for (int i = 0; i < 4; ++i) set.newHandle();
        // The order of first appearance is 0, 1, 2, 3, so every id equals its handle minus
        // kHandle, which the tests rely on. Within a frame the order is mixed on purpose, since
        // answers are expected sorted by id.
        const Ids onFrame[] = {{0, 1}, {2, 1, 0}, {0, 2}, {2, 0}, {3, 0, 2}};
        for (int frame = 8; frame <= 12; ++frame) {
            Points points;
            for (const auto id : onFrame[frame - 8]) points.push_back(pointOf(kHandle + id, frame));
            set.push(frame, points);
        }
    }

    Ids idsOn(int frame, int minLength = 1) {
        // The stale 99 shows whether getIds replaces the old contents, even where the answer is
        // empty.
        Ids ids{99};
        set.getIds(frame, minLength, ids);
        return ids;
    }

    /// All that the set holds, as the independent reader sees it.
    std::string dump(const TrackSet& tracks) {
        // The file stays in the folder until the next dump, and PythonReadsTheFile reads and loads
        // it again from there.
        EXPECT_TRUE(tracks.save(folder / "dump"));
        return runPython("tests/libs/matching/trackset/read_track_set.py", {folder / "dump"});
    }

    void rewrite(std::span<const std::uint8_t> contents) {
        std::remove(path.c_str());  // truncating a file waits for the disk
        writeFile(path, contents);
    }

    // Expressions add up over a test, so a later expectation lists the earlier failures too.
    RecordedFailures failures;
    TemporaryDirectory folder;
    // Built from folder, so it has to be declared after it.
    const std::string path = folder / "tracks";
    TrackSet set;
};

TEST_F(TrackSetTest, AnswersByFrame) {
    EXPECT_EQ(idsOn(9), (Ids{0, 1, 2}));
    EXPECT_EQ(idsOn(9, 3), (Ids{0, 2}));
    EXPECT_EQ(idsOn(7), Ids{});

    Points a, b;
    set.getMatches(9, 12, 1, a, b);
    EXPECT_THAT(a, ElementsAre(pointOf(0, 9), pointOf(2, 9)));
    EXPECT_THAT(b, ElementsAre(pointOf(0, 12), pointOf(2, 12)));
    Ids ids;
    // Tracks 0 and 1 are on both frames, but track 1 has just two points and misses the minimum
    // length of 3.
    set.getCommonIds(8, 9, 3, ids);
    EXPECT_EQ(ids, Ids{0});
    // A track counts as shared from two of the listed frames on: track 0 is on all three, track 2
    // on 10 and 12, while tracks 1 and 3 are on one each.
    set.getSharedIds({12, 8, 10}, ids);
    EXPECT_EQ(ids, (Ids{0, 2}));
    set.getPointsOfTracks(12, {3, kHandle}, a);
    EXPECT_THAT(a, ElementsAre(pointOf(3, 12), pointOf(0, 12)));
    EXPECT_THAT(failures.expressions, IsEmpty());

    a.clear();
    // Track 1 ended on frame 9. The answer still keeps one slot per requested track, so a default
    // point stands in its place and track 2 stays second.
    set.getPointsOfTracks(12, {1, 2}, a);
    EXPECT_THAT(a, ElementsAre(TrackPoint{}, pointOf(2, 12)));
    EXPECT_THAT(failures.expressions, ElementsAre(HasSubstr("id <= sortMap[p].first"),
                                                  HasSubstr("Track not visible on this frame")));
}

TEST_F(TrackSetTest, AnswersByTrack) {
    Frames frames;
    Points points;
    set.getTrack(kHandle + 1, frames, points);
    EXPECT_EQ(frames, (Frames{8, 9}));
    EXPECT_THAT(points, ElementsAre(pointOf(1, 8), pointOf(1, 9)));
    set.getTrackBetween(2, 0, 10, frames, points);
    EXPECT_EQ(frames, (Frames{9, 10}));
    set.getTrackBetween(1, 10, 20, frames, points);
    EXPECT_THAT(points, IsEmpty());
    set.deleteTrack(2);
    // Deletion takes away the handle, but the points can still be read by id. The answer follows
    // the order of the request and skips frame 8, before the track began, and frame 50, which does
    // not exist.
    set.getTrackOnFrames(2, {12, 8, 50, 9}, frames, points);
    EXPECT_EQ(frames, (Frames{12, 9}));
    EXPECT_FALSE(set.isActive(kHandle + 2));
    EXPECT_THAT(failures.expressions, IsEmpty());

    // The handle no longer leads to a track, so this one call records both failures.
    set.getTrack(kHandle + 2, frames, points);
    EXPECT_THAT(frames, IsEmpty());
    EXPECT_THAT(failures.expressions,
                ElementsAre(HasSubstr("access invalid track"), HasSubstr("access deleted track")));
}

TEST_F(TrackSetTest, ForgetsFramesAndTracks) {
    // Track 1 ended on frame 9 and vanishes entirely. The count of added frames stays at 5, though
    // three frames remain.
    set.purgeBefore(10);
    Ids ids;
    set.getTrackIds(ids);
    EXPECT_THAT(ids, UnorderedElementsAre(0, 2, 3));
    int first, last;
    set.getTrackRange(0, first, last);
    EXPECT_EQ(std::tuple(first, last, set.getTrackLength(0)), std::tuple(10, 12, 3));
    set.getFrameRange(first, last);
    EXPECT_EQ(std::tuple(first, last, set.getStatistics().numFramesAdded), std::tuple(10, 12, 5));

    // Tracks 0 and 2 have exactly three points left and stay; track 3 has one and goes, so
    // deleting it again is a failure.
    set.deleteShortTracks(3);
    EXPECT_EQ(idsOn(12), (Ids{0, 2}));
    set.deleteTrack(3);
    EXPECT_THAT(failures.expressions, ElementsAre(HasSubstr("delete previously deleted track")));

    set.clear();
    // Equal dumps mean that the counters for handles, ids and frames start afresh too.
    EXPECT_EQ(dump(set), dump(TrackSet()));
}

TEST(TrackSet, PurgingAlsoCountsPointsWhereFrameNumbersAreFarApart) {
    TrackSet set;
    const Points points{{set.newHandle()}};
    for (int frame = 0; frame <= 100; frame += 10) set.push(frame, points);
    // Frames 50, 60 and so on to 100 remain, which makes 6 points, although the frame numbers span
    // 51.
    set.purgeBefore(50);
    EXPECT_EQ(set.getTrackLength(0), 6);
}

TEST_F(TrackSetTest, DeletingATrackLeavesTheHandlesOfOthers) {
    const auto early = set.newHandle(), late = set.newHandle();
    set.push(13, {{late}, {early}});  // ids 4 and 5, against the order of their handles
    // Id 4 belongs to late, the second handle. Deriving the handle from the id by its offset would
    // drop early instead.
    set.deleteTrack(4);
    EXPECT_TRUE(set.isActive(early));
    EXPECT_FALSE(set.isActive(late));
}

TEST_F(TrackSetTest, ARefusedPushChangesNothing) {
    set.deleteTrack(1);
    const std::string before = dump(set);
    // Frame 11 lies before the newest frame, 12. The handle kHandle + 9 was not given out, so a
    // push that bound it before refusing would show in the dump.
    EXPECT_FALSE(set.push(11, {{0}, {kHandle + 9}}));
    EXPECT_THAT(failures.expressions, ElementsAre("frmIdx_.empty() || frmIdx >= maxFrmIdx_"));

    // From here a failed check throws. Track 0 is valid and comes first, so the dump also shows
    // that no point is kept when the second one fails.
    const quarnel::checks::ScopedFailureHandler throwing(
        [](const char* text, const char*, int) { throw std::logic_error(text); });
    EXPECT_THAT(
        [&] {
            set.push(13, Points({{0}, {1}}));
        },
        ThrowsMessage<std::logic_error>(HasSubstr("push to previously deleted track")));
    EXPECT_EQ(dump(set), before);
}

TEST_F(TrackSetTest, Statistics) {
    // Frame 13 is left out, so there are 7 frames between 8 and 15, and tracks 0 and 3 have gaps.
    set.push(14, {{3}});
    set.push(15, {{0}});
    const TrackSetStats stats = set.getStatistics();
    EXPECT_EQ(std::tuple(stats.first, stats.last, stats.numFrames, stats.numTracks),
              std::tuple(8, 15, 7, 4));
    EXPECT_EQ(stats.medianTrackLength, 4);  // of 2, 2, 4, 6
    EXPECT_EQ(stats.medianPointsPerFrame, 2);
    EXPECT_EQ(stats.numBreaks, 1);
    // There are 14 points, and the tracks span 8 + 2 + 4 + 3 = 17 frame numbers from first to
    // last, gaps included.
    EXPECT_DOUBLE_EQ(stats.fillRatio, 14.0 / 17);
    // The square of the median length 4, times 4 tracks, over 7 frames.
    EXPECT_DOUBLE_EQ(stats.squaredLengthDensity, 16.0 * 4 / 7);
}

TEST(TrackSet, IsReadAndPurgedWhileAnotherThreadPushes) {
    TrackSet set;
    std::thread writer([&] {
        const Points points{{set.newHandle()}, {set.newHandle()}};
        for (int frame = 0; frame < 3000; ++frame) set.push(frame, points);
    });
    for (int first = 0, last = 0; last < 2999;) {
        set.getFrameRange(first, last);
        // Until the first push arrives, the range is that of an empty set, whose last frame is
        // below its first.
        if (last < first) continue;
        // Leaves six frames up to last. Purging happens on this thread alone, so frame last is
        // still there for getMatches, however far the writer has gone on. The final round has last
        // at 2999 and keeps 2994 to 2999, hence the length of 6 below.
        set.purgeBefore(last - 5);
        Points a, b;
        set.getMatches(last, last, 1, a, b);
        EXPECT_EQ(a.size(), 2u);
    }
    writer.join();
    EXPECT_EQ(set.getTrackLength(0), 6);
}

TEST_F(TrackSetTest, PythonReadsTheFile) {
    // An empty set holds its limits reversed, so that any first frame narrows them.
    EXPECT_EQ(dump(TrackSet()),
              "header 1 2147483647 -2147483647\nhandles []\ntracks []\nnext 0x80000000 0 0\n");
    EXPECT_EQ(readFile(folder / "dump").size(), 44u);

    set.purgeBefore(11);
    // Removes the handle and the track entry, while the points of track 2 stay in their frames.
    set.deleteTrack(2);
    EXPECT_EQ(dump(set),
              "header 1 11 12\n"
              "frame 11 [(0, 0.5, 11.0, 1), (2, 2.5, 11.0, 1)]\n"
              "frame 12 [(0, 0.5, 12.0, 1), (2, 2.5, 12.0, 1), (3, 3.5, 12.0, 1)]\n"
              "handles [('0x80000000', 0), ('0x80000003', 3)]\n"
              "tracks [(0, 11, 12, 2), (3, 12, 12, 1)]\n"
              "next 0x80000004 4 5\n");

    TrackSet loaded;
    ASSERT_TRUE(loaded.load(folder / "dump"));
    // The same further steps on both sets show that the file also carries the handle mapping and
    // the counters: the new track must get the same handle and id in each.
    for (TrackSet* tracks : {&set, &loaded}) {
        tracks->push(13, {{kHandle}, {tracks->newHandle()}});
        tracks->deleteTrack(3);
    }
    EXPECT_EQ(dump(loaded), dump(set));
}

TEST_F(TrackSetTest, LoadsFramesInAnyOrderAndKeepsTracksThatTheFileLacks) {
    Bytes file;
    quarnel::bytes::LittleEndianWriter writer(file);
    // Counts of frames and points stand twice in a row. The point is id 9 with three zero fields,
    // and its track entry reads id, first frame, last frame, length. The last three numbers are
    // the next handle, the next id and the frames added.
    for (const int field : {1,
                            4,
                            5,
                            2,
                            2,
                            5,
                            4,
                            2,
                            /* frame 5 */ 1,
                            1,
                            9,
                            0,
                            0,
                            0,
                            /* 4 */ 0,
                            0,
                            /* handles */ -1,
                            /* tracks */ 1,
                            9,
                            5,
                            5,
                            1,
                            INT32_MIN,
                            10,
                            2}) {
        writer.i32(field);
    }
    rewrite(file);
    ASSERT_TRUE(set.load(path));
    EXPECT_EQ(idsOn(5), Ids{9});
    EXPECT_EQ(idsOn(4), Ids{});
    EXPECT_EQ(set.numFrames(), 2);
    // Track 3 comes from the fixture, and the file names neither it nor its handle.
    EXPECT_TRUE(set.isActive(3));
}

TEST_F(TrackSetTest, FileFailuresAreReportedAndChangeNothing) {
    using BinaryIO::Exception;
    // Writing to /dev/full fails for lack of space, which gives false; a path that cannot be
    // opened throws.
    EXPECT_FALSE(set.save("/dev/full"));
    EXPECT_THAT([&] { set.save(folder / "no/file"); },
                ThrowsMessage<Exception>(StrEq("BinaryIO::OutputStream failed")));
    EXPECT_THAT([&] { set.load(path); },
                ThrowsMessage<Exception>(StrEq("BinaryIO::InputStream failed")));
    EXPECT_FALSE(set.load(folder.path()));

    ASSERT_TRUE(set.save(path));
    const Bytes valid = readFile(path);
    TrackSet target;
    target.push(1, {{target.newHandle()}});
    const std::string before = dump(target);
    // Fields are little-endian words of four bytes: offset 15 is the high byte of the frame count,
    // 16 the low byte of its second copy, and 20 that of the first frame number.
    const auto loadWith = [&](std::size_t offset, std::uint8_t value) {
        Bytes damaged = valid;
        damaged[offset] = value;
        rewrite(damaged);
        return target.load(path);
    };
    EXPECT_FALSE(loadWith(0, 2));      // the version
    EXPECT_FALSE(loadWith(15, 0x7F));  // more frames than the file holds
    EXPECT_FALSE(loadWith(15, 0xFF));  // a negative count
    EXPECT_FALSE(loadWith(20, 9));     // a frame twice
    EXPECT_THAT([&] { loadWith(16, 4); },
                ThrowsMessage<Exception>(StrEq("BinaryIO::Read Number of elements disagreement")));
    // A file cut at any byte, even in the middle of a field, must give false without throwing.
    for (std::size_t length = 0; length < valid.size(); ++length) {
        rewrite(std::span(valid).first(length));
        EXPECT_FALSE(target.load(path)) << length;
    }
    EXPECT_EQ(dump(target), before);
}

TEST_F(TrackSetTest, ASaveThatFailsLeavesTheEarlierFile) {
    ASSERT_TRUE(set.save(path));
    const Bytes earlier = readFile(path);
    set.push(20, std::vector<TrackPoint>(1000, {set.newHandle()}));
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    // The limit leaves room for the whole earlier file, so a save that wrote over it in place
    // would destroy it before failing.
    const rlimit small{earlier.size() + 1, usual.rlim_max};
    // Crossing the limit raises SIGXFSZ, which would end the process; when it is ignored, the
    // write fails with an error instead.
    std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const bool saved = set.save(path);
    // The limit holds for the whole process, so it is lifted before anything else writes a file.
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_FALSE(saved);
    EXPECT_EQ(readFile(path), earlier);
}

TEST_F(TrackSetTest, SurvivesDamagedFiles) {
    ASSERT_TRUE(set.save(path));
    const Bytes valid = readFile(path);
    Mutator mutator(3);
    for (int round = 0; round < 1000; ++round) {
        rewrite(mutator.mutate(valid));
        TrackSet loaded;
        // A damaged file may load, be refused or throw this one exception type; another type would
        // fail the test. Whatever state results must then bear reading, pushing and purging.
        try {
            loaded.load(path);
        } catch (const BinaryIO::Exception&) {
        }
        Frames frames;
        Points points;
        loaded.getTrack(0, frames, points);
        loaded.push(13, {{0}, {loaded.newHandle()}});
        loaded.purgeBefore(10);
        // At most the five frames of the file and the one pushed here.
        EXPECT_LE(loaded.getStatistics().numFrames, 6);
    }
}

}  // namespace
}  // namespace Tessel
