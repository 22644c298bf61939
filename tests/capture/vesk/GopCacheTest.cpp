/*
 * Checks that the cache gives the right picture for each position, or none, whatever order is
 * asked for and whatever is damaged. The pictures carry a burnt-in counter, so a test can read off
 * which one it really got. Most tests make a take, find a record's offset in the intact file,
 * change bytes in memory, write them back and only then open a cache. Record numbers count in file
 * order and positions in display order, which differ as soon as there are B pictures.
 */
#include <gmock/gmock.h>

#include <numeric>
#include <random>

#include "capture/vesk/BurnIn.h"
#include "capture/vesk/CaptureHeader.h"
#include "capture/vesk/video/GopCacheQuarnel.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/capture/CaptureFile.h"
#include "tests/support/log/LogCapture.h"

namespace {

using namespace quarnel::test;
using VDecodedFrame = VVeskGopCacheQuarnel::VDecodedFrame;

// The 50 frames and three further records on either side.
constexpr std::uint32_t kRecords = 56;
// The counter runs two behind the frame number: position 0 is frame 997 and shows 995.
constexpr int kFirstCounter = 995;
/// Twelve pictures end in two B pictures, which the next group's I picture serves too.
constexpr char kOpenGroups[] = R"(, "b_frames": 2, "group_size": 12)";

class GopCache : public testing::Test {
protected:
    // Leaves the same intact bytes on disk and in m_Bytes, where tests apply their damage.
    void Make(const std::string& moreFields = "") {
        makeCaptureFiles({{m_Path, R"("size": [176, 48], "frames": 50)" + moreFields}});
        m_Bytes = readFile(m_Path);
    }

    // Walks the records of the file on disk, not of m_Bytes. Offsets must therefore be taken
    // before a damaged header is written, while changes to m_Bytes alone do not disturb it.
    std::size_t OffsetOf(std::uint32_t position) const {
        const VFileDescriptor file(FileOpen64(m_Path.c_str(), O_RDONLY));
        VVeskCaptureFileHeader header;
        VeskCaptureHeader::ReadCaptureFileHeader(file.Get(), header, nullptr, false, false);
        std::size_t offset = header.m_FirstFrameFileOffset;
        for (VVeskFrameHeader frame; position-- > 0; offset += frame.GetRecordSize()) {
            VeskCaptureHeader::ReadFrameHeaderAt(file.Get(), offset, frame);
        }
        return offset;
    }

    /// The position that a picture's counter tells; -1 for no picture.
    static int PositionShown(const std::shared_ptr<VDecodedFrame>& frame) {
        if (!frame) return -1;
        // An unreadable counter gives -1 - 995 = -996, so it cannot pass for a missing picture.
        return ReadBurnInCounter(VDecodedFrame::GetGreyView(frame), 16, 8) - kFirstCounter;
    }

    TemporaryDirectory m_Folder;
    std::string m_Path = m_Folder / "take.vesk";
    Bytes m_Bytes;
    LogCapture m_Log;
};

TEST_F(GopCache, GivesFfmpegsPicturesInAnyOrder) {
    for (const char* coding : {"", kOpenGroups, R"(, "group_size": 1)"}) {
        SCOPED_TRACE(coding);
        Make(coding);
        const auto expected = referencePictures(m_Path, 176, 48);
        ASSERT_EQ(expected.size(), kRecords);

        VVeskGopCacheQuarnel cache(m_Path);
        EXPECT_EQ(cache.GetNumberOfFrames(), kRecords);
        // Steps 0 to 55 go through the take in order; the 16 after them are jumps to shuffled
        // positions. The fixed seed keeps a failure repeatable.
        std::vector<std::uint32_t> order(2 * kRecords);
        std::iota(order.begin(), order.end(), 0);
        std::shuffle(order.begin() + kRecords, order.end(), std::mt19937(1));
        order.resize(kRecords + 16);  // Every jump restarts the decoder, which is costly.

        // Held across all the steps below, to show that a picture stays valid while the cache
        // moves on.
        const auto held = cache.GotoFrame(3);
        for (const std::uint32_t step : order) {
            const std::uint32_t position = step % kRecords;
            const auto frame = cache.GotoFrame(position);
            ASSERT_EQ(PositionShown(frame), position) << "step " << step;
            EXPECT_EQ(frame->m_Header.m_FrameNumber, 997 + position);
            // Allows a difference of three grey levels from the reference decoder.
            EXPECT_LE(largestDifference(VDecodedFrame::CopyGreyPicture(frame), expected[position]),
                      3);
        }
        EXPECT_EQ(PositionShown(held), 3);
        // A position behind the end is refused without spoiling the cache for the next call, which
        // goes two pictures further than its argument says: 7 gives 9.
        EXPECT_EQ(cache.GotoFrame(kRecords), nullptr);
        EXPECT_EQ(PositionShown(cache.GotoFrameWithOffset(7)), 9);
    }
}

TEST_F(GopCache, ReadsAFileWithoutAHeaderUpToItsLastCompleteRecord) {
    Make();
    // Starts at the first record, so there is no file header to rely on, and drops the last byte,
    // which makes record 55 incomplete.
    writeFile(m_Path, Bytes(m_Bytes.begin() + OffsetOf(0), m_Bytes.end() - 1));
    VVeskGopCacheQuarnel cache(m_Path);
    EXPECT_EQ(PositionShown(cache.GotoFrame(kRecords - 2)), kRecords - 2);
    EXPECT_EQ(cache.GotoFrame(kRecords - 1), nullptr);
}

TEST_F(GopCache, ABrokenStreamCostsNothingBeforeItOrFromTheNextGroupOn) {
    Make();
    // Hits the first byte behind the record's header. The record can still be found, but its
    // stream is broken.
    m_Bytes[OffsetOf(22) + sizeof(VVeskFrameHeader)] = 0;
    writeFile(m_Path, m_Bytes);
    VVeskGopCacheQuarnel cache(m_Path);
    for (int position = 0; position < static_cast<int>(kRecords); ++position) {
        const bool isLost = position >= 22 && position < 30;
        EXPECT_EQ(PositionShown(cache.GotoFrame(position)), isLost ? -1 : position);
    }
    EXPECT_FALSE(cache.HasFailed());
}

TEST_F(GopCache, GivesNoPictureWithDamageInItOrBehindIt) {
    // In open groups the records hold the pictures 0, 3, 1, 2, 6 and so on. Record 1 is picture 3,
    // to which the B pictures 1 and 2 refer, so the loss begins at 1. Record 25 is picture 27 and
    // takes 25 and 26 with it.
    const std::tuple<std::string, int, int, int> cases[] = {
        {"", 14, 14, 20}, {kOpenGroups, 1, 1, 12}, {kOpenGroups, 25, 25, 36}};
    for (const auto& [fields, damaged, firstLost, firstShown] : cases) {
        Make(fields);
        // The middle between two offsets lies in the record's coded data and leaves its header
        // alone.
        m_Bytes[(OffsetOf(damaged) + OffsetOf(damaged + 1)) / 2] ^= 0x55;
        writeFile(m_Path, m_Bytes);
        VVeskGopCacheQuarnel cache(m_Path);
        for (int step = 0; step < 2 * static_cast<int>(kRecords); ++step) {
            // Forwards, and then by jumps.
            const int position = step < static_cast<int>(kRecords) ? step : step * 23 % kRecords;
            const bool isLost = position >= firstLost && position < firstShown;
            EXPECT_EQ(PositionShown(cache.GotoFrame(position)), isLost ? -1 : position);
        }
    }
}

TEST_F(GopCache, DamageDoesNotSpoilTheGroupsThatFollow) {
    const std::pair<std::string, int> cases[] = {{"", 29}, {kOpenGroups, 21}};
    for (const auto& [fields, lastOfGroup] : cases) {
        Make(R"(, "cabac": false)" + fields);
        VVeskGopCacheQuarnel intact(m_Path);
        const std::size_t begin = OffsetOf(lastOfGroup);
        m_Bytes[begin + (OffsetOf(lastOfGroup + 1) - begin) * 7 / 8] ^= 0xFF;
        // The damaged copy gets a path of its own, since the intact take serves as the yardstick
        // at the same time.
        const std::string damagedPath = m_Folder / "damaged.vesk";
        writeFile(damagedPath, m_Bytes);
        VVeskGopCacheQuarnel cache(damagedPath);
        // One position lies before the damage in the same group, the other in the group after it.
        // Both must match to the pixel.
        for (const int position : {lastOfGroup - 5, lastOfGroup + 5}) {
            const ByteImage expected = VDecodedFrame::GetGreyView(intact.GotoFrame(position));
            const ByteImage shown = VDecodedFrame::GetGreyView(cache.GotoFrame(position));
            EXPECT_TRUE(shown.has_same_pixels(expected)) << position;
        }
    }
}

TEST_F(GopCache, ReadingAheadChangesNoResult) {
    for (const char* coding : {"", kOpenGroups}) {
        Make(coding);
        m_Bytes[(OffsetOf(14) + OffsetOf(15)) / 2] ^= 0x55;
        // Damages a record's header, while the line above damages coded data, so both kinds of
        // loss are met with reading ahead.
        m_Bytes[OffsetOf(33)] ^= 1;
        writeFile(m_Path, m_Bytes);
        VVeskGopCacheQuarnel plain(m_Path);
        VVeskGopCacheQuarnel ahead(m_Path);
        ahead.SetReadAheadEnabled(true);
        for (std::uint32_t step = 0; step < 3 * kRecords; ++step) {
            // On from the beginning, from 20 and from 40.
            const std::uint32_t position = (step + step / kRecords * 20) % kRecords;
            EXPECT_EQ(PositionShown(ahead.GotoFrame(position)),
                      PositionShown(plain.GotoFrame(position)))
                << "step " << step;
        }
    }
}

TEST_F(GopCache, ABrokenStreamSparesAnOpenGroupThatFollows) {
    Make(kOpenGroups);
    m_Bytes[OffsetOf(25) + sizeof(VVeskFrameHeader)] = 0;
    writeFile(m_Path, m_Bytes);
    VVeskGopCacheQuarnel cache(m_Path);
    for (const int position : {33, 34, 35}) EXPECT_EQ(cache.GotoFrame(position), nullptr);
    EXPECT_EQ(PositionShown(cache.GotoFrame(36)), 36);
}

TEST_F(GopCache, GoesOnAtTheNextGroupAfterLostHeaders) {
    Make();
    // Runs from inside record 22 into record 24, so the header of 23 is gone and the next record
    // cannot be found by adding up sizes.
    std::fill(m_Bytes.begin() + OffsetOf(22) + 200, m_Bytes.begin() + OffsetOf(24) + 200, 0x5A);
    m_Bytes[OffsetOf(52)] ^= 1;  // in the last group
    writeFile(m_Path, m_Bytes);
    VVeskGopCacheQuarnel cache(m_Path);
    EXPECT_EQ(cache.GetNumberOfFrames(), kRecords);
    for (int position = kRecords; position-- > 0;) {
        // No group follows the last one, so its loss lasts to the end of the file.
        const bool isLost = (position >= 22 && position < 30) || position >= 52;
        EXPECT_EQ(PositionShown(cache.GotoFrame(position)), isLost ? -1 : position);
    }
}

TEST_F(GopCache, ShowsNoPictureWhoseNeighboursWereLost) {
    Make(kOpenGroups);
    const Bytes intact = m_Bytes;
    // The I or P picture before each damaged record is shown after it.
    for (const auto& [damaged, firstLost, firstShown] : {std::tuple{23, 22, 36}, {2, 1, 12}}) {
        // Restores the headers on disk first, because OffsetOf below has to walk past the record
        // that the previous round damaged.
        writeFile(m_Path, intact);
        m_Bytes = intact;
        m_Bytes[OffsetOf(damaged)] ^= 1;
        writeFile(m_Path, m_Bytes);
        VVeskGopCacheQuarnel cache(m_Path);
        for (int position = 0; position < static_cast<int>(kRecords); ++position) {
            // Record 1 holds picture 3 and is intact, but with record 2 damaged it is withheld
            // too, as are the others up to 12.
            const bool isLost = position >= firstLost && position < firstShown;
            EXPECT_EQ(PositionShown(cache.GotoFrame(position)), isLost ? -1 : position);
        }
    }
}

TEST_F(GopCache, ShowsNoPictureOutOfPlaceWhereTheFileIsCutOff) {
    Make(kOpenGroups);
    // From record 13 on, the file holds the pictures 15, 13, 14, 18, 16, 17 and so on.
    for (const auto& [lastIntact, shown] : {std::pair{13, 13}, {15, 13}, {16, 16}}) {
        writeFile(m_Path, Bytes(m_Bytes.begin(), m_Bytes.begin() + OffsetOf(lastIntact + 1) + 99));
        VVeskGopCacheQuarnel cache(m_Path);
        for (int position = 10; position < 20; ++position) {
            EXPECT_EQ(PositionShown(cache.GotoFrame(position)), position < shown ? position : -1)
                << "up to record " << lastIntact;
        }
    }
}

TEST_F(GopCache, ALostPictureDoesNotShiftTheOthers) {
    Make();
    m_Bytes[OffsetOf(14) + offsetof(VVeskFrameHeader, m_H264Pid)] ^= 1;
    writeFile(m_Path, m_Bytes);
    VVeskGopCacheQuarnel cache(m_Path);
    EXPECT_EQ(PositionShown(cache.GotoFrame(13)), 13);
    for (const int position : {14, 19}) EXPECT_EQ(cache.GotoFrame(position), nullptr);
    EXPECT_EQ(PositionShown(cache.GotoFrame(20)), 20);
}

TEST_F(GopCache, ALostPictureLeavesItsGapWhereItWouldBeShown) {
    Make(kOpenGroups);
    const Bytes valid = m_Bytes;
    const auto lose = [&](int record) {
        // Starts from the valid bytes, so that just one record is lost at a time.
        m_Bytes = valid;
        m_Bytes[OffsetOf(record) + offsetof(VVeskFrameHeader, m_H264Pid)] ^= 1;
        writeFile(m_Path, m_Bytes);
    };
    // From record 10 on, the file holds the pictures 12, 10, 11, 15, 13, 14, 18 and so on.
    for (const auto& [record, picture] : {std::pair{11, 10}, {15, 14}, {24, 23}}) {
        lose(record);
        VVeskGopCacheQuarnel cache(m_Path);
        for (int position = 0; position < 36; ++position) {
            EXPECT_EQ(PositionShown(cache.GotoFrame(position)), position == picture ? -1 : position)
                << "without record " << record;
        }
    }
    lose(13);  // All others up to the next I picture refer to picture 15.
    VVeskGopCacheQuarnel cache(m_Path);
    for (int position = 10; position < 22; ++position) {
        EXPECT_EQ(cache.GotoFrame(position) == nullptr, position >= 13) << position;
    }
}

TEST_F(GopCache, AGroupBeyondTheMemoryLimitIsRefusedAlone) {
    Make();
    m_Bytes[OffsetOf(30) + offsetof(VVeskFrameHeader, m_FrameType)] = EVeskFrameTypeP;
    writeFile(m_Path, m_Bytes);
    // Room for 15 pictures of three bytes a pixel, 380160 bytes: enough for a group of ten but not
    // for one of 20.
    VVeskGopCacheQuarnel cache(m_Path, 15 * 176 * 48 * 3);
    // Includes the neighbours on both sides and a jump back, to show that the refusal does not
    // last.
    for (const int position : {19, 20, 39, 40, 10}) {
        const bool isInLongGroup = position >= 20 && position < 40;
        EXPECT_EQ(PositionShown(cache.GotoFrame(position)), isInLongGroup ? -1 : position);
    }
    EXPECT_THAT(m_Log.texts(), testing::Contains(testing::HasSubstr("at frame 20 needs more")));
}

TEST_F(GopCache, AMissingFileFailsForGood) {
    VVeskGopCacheQuarnel cache(m_Path);
    // The failure is already known after construction. The request for a frame adds one more
    // message, the question for the number of frames none.
    EXPECT_TRUE(cache.HasFailed());
    EXPECT_EQ(cache.GotoFrame(4), nullptr);
    EXPECT_EQ(cache.GetNumberOfFrames(), 0u);
    EXPECT_THAT(m_Log.texts(), testing::ElementsAre("Failed to open: VeskFilename=" + m_Path,
                                                    "Failed to open " + m_Path,
                                                    "GotoFrame() failed FrameNumber=4"));
}

TEST_F(GopCache, SurvivesDamagedFiles) {
    Make(R"(, "b_frames": 2)");
    Mutator mutator(6);
    for (int round = 0; round < 60; ++round) {
        writeFile(m_Path, mutator.mutate(m_Bytes));
        VVeskGopCacheQuarnel cache(m_Path);
        // The results are not checked, as damage may cost any picture; what counts is that no call
        // crashes or hangs. Reading the counter also touches the pixels of what was returned. The
        // last position is the largest that 32 bits hold.
        for (const std::uint32_t position : {12u, 55u, 31u, 0xFFFFFFFFu}) {
            PositionShown(cache.GotoFrame(position));
        }
    }
}

}  // namespace
