/*
 * Imports generated camera recordings, head bars and X2D files into a project and checks what
 * arrives there. Make turns recipe fields into files whose pictures carry a burnt-in counter,
 * ImportAligned and ImportWithDrops run the importer's two ways of lining channels up, and
 * Counters reads the numbers back from the imported pictures. Comparing them with the expected row
 * shows at once whether channels are in step, which frames are missing and how long the take is.
 * Several tests damage the files in between, and others check warnings, stored settings or that
 * undoing leaves an empty project.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <sstream>
#include <thread>

#include "capture/data/DataManager.h"
#include "capture/data/FixedIds.h"
#include "capture/import/DataManagerImport.h"
#include "capture/vesk/BurnIn.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/capture/CaptureFile.h"
#include "tests/support/log/LogCapture.h"

namespace {

using namespace Fenra;
using namespace quarnel::test;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

using TNames = std::vector<std::string>;

class Import : public testing::Test {
protected:
    /// One file for each list of `Take` fields. Pictures are small unless `common` says otherwise.
    TNames Make(const TNames& takes, const std::string& common = R"("size": [176, 48])") {
        TNames files;
        std::vector<CaptureRecipe> recipes;
        for (const std::string& fields : takes) {
            files.push_back(m_Folder / (std::to_string(m_FilesMade++) + ".vesk"));
            // The take's own fields come last, so they win over the common ones: a take with its
            // own "size" gets that size.
            recipes.push_back({files.back(), common + ", " + fields});
        }
        makeCaptureFiles(recipes);
        return files;
    }

    bool ImportAligned(const TNames& files) {
        // The last argument picks the overload: the property map receives the recorded properties,
        // whereas ImportWithDrops passes a bool there.
        return m_Importer.ImportVeskFiles(files, {}, m_UsedBurnIn, m_NoLockPins, m_Recorded);
    }

    bool ImportWithDrops(const TNames& files, bool force = false, tmv_progress progress = {}) {
        return m_Importer.ImportVeskFiles(files, progress, m_UsedBurnIn, m_NoLockPins, force);
    }

    ByteImage Picture(std::size_t frame, std::size_t sensor) const {
        return m_Manager.GetImage(m_Importer.GetFrameIdAtIndex(frame),
                                  m_Manager.SensorIdFromIndex(sensor));
    }

    /// The counter in each of a sensor's pictures; -1 where it has none.
    std::vector<int> Counters(std::size_t sensor, int x = 16, int y = 8) const {
        std::vector<int> counters;
        // Runs until the importer knows no further frame, so the length of the result is the
        // number of frames and comparing two rows checks that as well.
        for (std::size_t frame = 0; m_Importer.GetFrameIdAtIndex(frame).IsValid(); ++frame) {
            counters.push_back(ReadBurnInCounter(Picture(frame, sensor), x, y));
        }
        return counters;
    }

    // Counting(5000, 3, 5) gives 5000, 5005, 5010. Tests then overwrite the places of lost frames
    // with -1.
    static std::vector<int> Counting(int first, int count, int step = 1) {
        std::vector<int> numbers;
        for (int i = 0; i < count; ++i) numbers.push_back(first + i * step);
        return numbers;
    }

    template <class T>
    T Setting(const std::string& name) const {
        T value{};
        // A missing property fails the test but does not stop it, and the value-initialised T is
        // returned.
        EXPECT_TRUE(m_Manager.GetAppData()->GetProperty(name, value));
        return value;
    }

    std::vector<std::string> Warnings() const {
        std::vector<std::string> warnings;
        for (const auto& [category, level, text] : m_Log.messages()) {
            if (level == Zelm::ILogCategorised::Warn) warnings.push_back(text);
        }
        return warnings;
    }

    // Compares the whole database with a new one, so anything left behind by a refused or undone
    // import shows.
    bool IsProjectEmpty() const { return m_Database->IsEqualExact(VDatabase()); }

    TemporaryDirectory m_Folder;
    int m_FilesMade = 0;
    LogCapture m_Log{Zelm::ILogCategorised::Debug};
    // The manager and the importer are built from this database, and the importer also from the
    // manager's application data, so these three must stay in this order.
    std::shared_ptr<VDatabase> m_Database = std::make_shared<VDatabase>();
    VDataManager m_Manager{m_Database};
    DataManagerImport m_Importer{m_Database, m_Manager.GetAppData()};
    bool m_UsedBurnIn = false;
    bool m_NoLockPins = false;
    TVeskPropertyMap m_Recorded;
};

TEST_F(Import, FourShuffledChannelsShowTheSameInstantFromEightThreads) {
    constexpr int kFrames = 12;
    const TNames files = Make(
        {R"("channel": 2, "lead_in": 9)", R"("channel": 0, "lead_in": 1)",
         R"("channel": 3, "lead_in": 4, "lag": 2)", R"("channel": 1, "lead_in": 6, "lag": -1)"},
        R"("frames": 12)");
    ASSERT_TRUE(ImportAligned(files));
    ASSERT_EQ(m_Database->GetFrames().size(), kFrames);
    ASSERT_EQ(m_Manager.GetSensorCount(), 4u);
    EXPECT_EQ(m_Manager.GetSensorName(m_Manager.SensorIdFromIndex(2)),
              "pandrel.vesk.00:1a:2b:3c:4d:5e.channel.2");

    // By channel: the file, and the record that holds the take's first picture.
    const std::pair<int, int> sources[] = {{1, 3}, {3, 7}, {0, 11}, {2, 8}};
    std::vector<std::tuple<int, int, ByteImage>> expected;
    for (int sensor = 0; sensor < 4; ++sensor) {
        const auto [file, record] = sources[sensor];
        const auto pictures = referencePictures(files[file], 1280, 720);
        for (int i = 0; i < kFrames; ++i) expected.emplace_back(i, sensor, pictures.at(record + i));
    }
    const auto readInRandomOrder = [&](unsigned seed) {
        // Each thread shuffles its own copy, and the shared list is only read.
        auto order = expected;
        std::ranges::shuffle(order, std::mt19937(seed));
        for (const auto& [frame, sensor, reference] : order) {
            const ByteImage picture = Picture(frame, sensor);
            EXPECT_EQ(ReadBurnInCounter(picture, 16, 8), 1000 + frame);
            // With seeds 0 to 7, exactly one thread compares each picture: frame 3 falls to seed
            // 5, as 3 + 5 = 8.
            if ((frame + seed) % 8 != 0) continue;  // The threads share the costly comparison.
            EXPECT_LE(largestDifference(picture, reference), 3) << frame << " of " << sensor;
        }
    };
    {
        // The threads join at the end of this block, before the import is undone.
        std::vector<std::jthread> readers;
        for (unsigned seed = 0; seed < 8; ++seed) readers.emplace_back(readInRandomOrder, seed);
    }

    m_Database->Undo();
    EXPECT_TRUE(IsProjectEmpty());
}

TEST_F(Import, TakesTheLongestChannelAndTheFirstFilesSettings) {
    const TNames files = Make({R"("frames": 8, "properties": {"blob_detection.black_thresh": 0.25,
        "blob_detection.black_blobs": "false", "blob_detection.white_blobs": 1,
        "blob_detection.s1_grey_threshold": "7.0", "blob_detection.s2_pass_percentage": 90})",
                               R"("frames": 11, "channel": 1, "jam_sync": [1, 1, 1, 1],
        "size": [192, 64])"});
    // A value set beforehand makes the import replace something, which is what the warning about
    // [0.5] reports.
    m_Manager.GetPropertyManager()->SetValue("BlobParameters.BlackThreshold", 0.5);
    // The first file is listed twice. The repeated camera only causes a warning and adds no third
    // sensor.
    ASSERT_TRUE(ImportAligned({files[0], files[1], files[0]}));
    EXPECT_EQ(m_Manager.GetSensorCount(), 2u);
    EXPECT_THAT(Warnings(), Contains(HasSubstr("of the same camera")));
    EXPECT_EQ(Counters(1), Counting(1000, 11));
    const std::vector<VDatabase::VSensorData> sensors = m_Database->GetSensors().values();
    EXPECT_EQ(std::pair(sensors[0].Width, sensors[0].Height), std::pair(176u, 48u));
    EXPECT_EQ(std::pair(sensors[1].Width, sensors[1].Height), std::pair(192u, 64u));
    EXPECT_EQ(m_Recorded.at("this_capture.channel_number"), "0");
    // The minute comes from the first file. The second one was synchronised at minute 1.
    EXPECT_EQ(m_Database->m_TimecodeData.at(0).JamsyncTimecodeMinutes, 20);

    EXPECT_EQ(Setting<double>("BlobParameters.BlackThreshold"), 0.25);
    // The recorded text "false" cannot be cast to bool, so this setting stays true. In the same
    // way "7.0" does not become the integer 7 below.
    EXPECT_TRUE(Setting<bool>("BlobParameters.FindBlackBlobs"));
    EXPECT_TRUE(Setting<bool>("BlobParameters.FindWhiteBlobs"));
    EXPECT_EQ(Setting<int>("BlobParameters.S1GreyThresh"), 5);
    EXPECT_EQ(Setting<int>("BlobParameters.S2PassPercentage"), 90);
    EXPECT_THAT(m_Log.texts(), Contains("Could not cast string [false] to type [bool]"));
    EXPECT_THAT(Warnings(), Contains(HasSubstr("[BlobParameters.BlackThreshold] from [0.5]")));
}

TEST_F(Import, RepairsACutFileInMemoryOnly) {
    const TNames files = Make({R"("frames": 30, "finished": false)"});
    Bytes cut = readFile(files[0]);
    cut.resize(cut.size() - 100);
    writeFile(files[0], cut);

    ASSERT_TRUE(ImportAligned(files));
    EXPECT_EQ(Counters(0), Counting(1000, 18));  // up to the I-frame before the last
    EXPECT_THAT(Warnings(), ElementsAre(HasSubstr("cut off: the take ends with frame [17].")));
    // The repair must not reach the disk, so the file still has to equal its cut form byte for
    // byte.
    EXPECT_EQ(readFile(files[0]), cut);
}

TEST_F(Import, KeepsAChannelInStepThatDroppedFramesAndNamesTheFirst) {
    const TNames files =
        Make({R"("channel": 0)", R"("channel": 1, "lag": 2, "dropped": [7, 8, 31])"},
             R"("size": [176, 48], "frames": 40)");
    ASSERT_TRUE(ImportAligned(files));
    EXPECT_THAT(
        Warnings(),
        ElementsAre(HasSubstr(".channel.1] dropped [3] frames, the first of them frame [7].")));
    std::vector<int> counters = Counting(1000, 40);
    EXPECT_EQ(Counters(0), counters);
    for (const int lost : {7, 8, 31}) counters[lost] = -1;
    EXPECT_EQ(Counters(1), counters);
    // Without this the second import would add to the first instead of starting from an empty
    // project.
    m_Database->Undo();
    EXPECT_TRUE(IsProjectEmpty());

    Bytes cut = readFile(files[1]);  // Now only the frames up to 27 are guaranteed.
    cut.pop_back();
    writeFile(files[1], cut);
    ASSERT_TRUE(ImportAligned(files));
    // The same row is expected from the cut file, including the lost frame 31, which lies behind
    // the guaranteed part.
    EXPECT_EQ(Counters(1), counters);
}

TEST_F(Import, FollowsTheCounterThroughStrongCompression) {
    ASSERT_TRUE(ImportAligned(
        Make({R"("dropped": [17])"}, R"("size": [176, 48], "frames": 39, "qp": 36)")));
    // The file holds 39 pictures, and the lost one still takes a place, so the take has 40 frames.
    std::vector<int> counters = Counting(1000, 40);
    counters[17] = -1;
    EXPECT_EQ(Counters(0), counters);
}

TEST_F(Import, KeepsTheEndOfATakeFromWhichAllCamerasLostFrames) {
    ASSERT_TRUE(
        ImportAligned(Make({R"("dropped": [4, 5])", R"("channel": 1, "dropped": [4, 5, 7])"})));
    // Ten pictures and the two frames that both cameras lost make 12. The third loss of channel 1
    // does not lengthen the take, since channel 0 has nothing there.
    std::vector<int> counters = Counting(1000, 12);
    counters[4] = counters[5] = -1;
    EXPECT_EQ(Counters(0), counters);
    counters[7] = -1;
    EXPECT_EQ(Counters(1), counters);
}

TEST_F(Import, SaysFromWhereOnACounterCannotBeRead) {
    const TNames files =
        Make({"\"channel\": 0", R"("burn_in": null)"}, R"("size": [176, 48], "frames": 40)");
    const auto fourthGroup = [](const Bytes& file) {
        constexpr std::uint8_t kIntraDelimiter[] = {0, 0, 0, 1, 9, 0x10};
        constexpr int kHeaders = 128 + 4;  // of the frame and its first transport packet
        auto begin = file.begin();
        for (int group = 0; group < 4; ++group) {
            // Searching from one byte behind the last match keeps the loop from finding the same
            // group again.
            begin = std::search(begin + 1, file.end(), std::begin(kIntraDelimiter),
                                std::end(kIntraDelimiter));
        }
        // Steps back over both headers, so that the cut falls between two records and the spliced
        // file stays readable.
        return begin - kHeaders;
    };
    const Bytes numbered = readFile(files[0]), bare = readFile(files[1]);
    // Each file needs its own search, as pictures with and without a counter compress to different
    // sizes. The fourth group starts with frame 25, the one that the warning names.
    Bytes spliced(numbered.begin(), fourthGroup(numbered));
    spliced.insert(spliced.end(), fourthGroup(bare), bare.end());
    writeFile(files[0], spliced);
    ASSERT_TRUE(ImportAligned({files[0]}));
    EXPECT_THAT(Warnings(), Contains(HasSubstr("numbers from frame [25] on")));
}

TEST_F(Import, FindsDroppedFramesBeforeADamagedEndAndInADamagedGroup) {
    const auto countersWithoutSecondGroup = [this](const std::string& take) {
        const TNames files = Make({take}, R"("size": [176, 48])");
        Bytes damaged = readFile(files[0]);
        constexpr std::uint8_t kIntraDelimiter[] = {0, 0, 0, 1, 9, 0x10};
        // The first group is skipped because the damage is meant for the second. Its delimiter
        // lies 4 bytes behind the start of a transport packet.
        const auto first = std::ranges::search(damaged, kIntraDelimiter);
        const std::ranges::subrange rest(first.end(), damaged.end());
        // The transport packet's sync byte.
        *(std::ranges::search(rest, kIntraDelimiter).begin() - 4) = 0;
        writeFile(files[0], damaged);

        // Takes back the import of the previous call, since the lambda runs twice on one project.
        m_Database->Undo();
        EXPECT_TRUE(ImportAligned(files));
        return Counters(0);
    };
    // The first group has 25 pictures, of which five lie before the take. The other 20, with the
    // lost frame 7 among them, reach up to frame 20. Behind it nothing can be decoded, yet the
    // length stays 40 + 1.
    std::vector<int> counters = Counting(1000, 21);
    counters[7] = -1;
    counters.resize(41, -1);
    EXPECT_EQ(countersWithoutSecondGroup(R"("dropped": [7], "frames": 40, "group_size": 25)"),
              counters);

    // Here the first group ends with frame 3. The nine pictures of the damaged second group and
    // the lost frame 8 cover frames 4 to 13. That 1014 stands at place 14 shows that the drop was
    // found although no picture around it can be read.
    counters = Counting(1000, 4);
    counters.resize(14, -1);
    counters.push_back(1014);
    EXPECT_EQ(countersWithoutSecondGroup(R"("dropped": [8], "frames": 14, "group_size": 9)"),
              counters);
}

TEST_F(Import, ADamagedStartCostsOnlyItsOwnGroup) {
    // An unfinished file yields only 28 of its 40 frames, so both the damage at the start and the
    // open end have to be handled together.
    for (const auto& [finished, frames] : {std::pair{"true", 40}, {"false", 28}}) {
        const TNames files = Make({std::string(R"("finished": )") + finished},
                                  R"("size": [176, 48], "frames": 40, "lock_pin": 5)");
        Bytes damaged = readFile(files[0]);
        const auto firstRecord = std::ranges::search(damaged, Bytes{100, 0, 0, 0}).begin();
        // Overwrites the first record's header and the start of its picture. The frames 0 to 4
        // depend on that group and are lost with it, while the clock must still be found.
        std::fill_n(firstRecord, 500, 0);
        writeFile(files[0], damaged);

        std::vector<int> counters = Counting(1000, frames);
        std::fill_n(counters.begin(), 5, -1);
        for (const bool withDrops : {false, true}) {
            ASSERT_TRUE(withDrops ? ImportWithDrops(files) : ImportAligned(files));
            EXPECT_EQ(Counters(0), counters);
            EXPECT_EQ(m_Database->m_TimecodeData.at(0).JamsyncTimecodeMinutes, 20);
            // The second way of importing has to start from an empty project too.
            m_Database->Clear();
        }
    }
}

TEST_F(Import, GoesOnWithoutACameraWhosePicturesAreAllDamaged) {
    const TNames files = Make({R"("channel": 0)", R"("channel": 1)"});
    Bytes damaged = readFile(files[0]);
    constexpr std::uint8_t kPacketStart[] = {0x47, 0x10, 0x11};
    // Each turn searches on from the last match. Setting its first byte to 0 keeps it from
    // matching again, and the loop ends when the search returns the end of the file.
    for (std::ranges::subrange rest(damaged);
         rest = {std::ranges::search(rest, kPacketStart).begin(), damaged.end()}, !rest.empty();) {
        rest.front() = 0;
    }
    writeFile(files[0], damaged);

    // Alone, a file without a readable picture is refused. Beside an intact channel it is kept as
    // a sensor whose places are all empty.
    EXPECT_FALSE(ImportAligned({files[0]}));
    ASSERT_TRUE(ImportAligned(files));
    EXPECT_THAT(Warnings(), ElementsAre(HasSubstr(".channel.0] has no pictures: none in")));
    EXPECT_EQ(Counters(0), std::vector(10, -1));
    EXPECT_EQ(Counters(1), Counting(1000, 10));
    // The first channel has no counter to offer, so the numbering must come from the second.
    EXPECT_EQ(m_Manager.BurnInFromIndex(3), 1003);
}

TEST_F(Import, GoesByALaterCounterWhereDamageBlursTheFirst) {
    const TNames files = Make({R"("lock_pin": 5)"}, R"("size": [176, 48], "frames": 20)");
    Bytes damaged = readFile(files[0]);
    const auto firstRecord = std::ranges::search(damaged, Bytes{100, 0, 0, 0}).begin();
    constexpr int kFrameHeader = 128, kPacket = 188;
    for (int packet = 5; packet < 12; ++packet) {  // The packets stay in step.
        // Skips the frame header and the 4 header bytes of each packet and overwrites 150 bytes of
        // the payload. For packet 5 that starts 128 + 5 * 188 + 4 = 1072 bytes behind the record's
        // start.
        std::fill_n(firstRecord + kFrameHeader + packet * kPacket + 4, 150, 0x5A);
    }
    writeFile(files[0], damaged);

    const std::vector<int> intact = Counting(1005, 15);
    for (const bool withDrops : {false, true}) {
        ASSERT_TRUE(withDrops ? ImportWithDrops(files) : ImportAligned(files));
        const std::vector<int> counters = Counters(0);
        // The first five frames are not compared, as the damage leaves open what can be read
        // there. From frame 5 on each number must be right, so the alignment cannot rest on a
        // misread first one.
        EXPECT_EQ(std::vector(counters.begin() + 5, counters.end()), intact);
        m_Database->Clear();
    }
}

TEST_F(Import, ARecorderLockedToTimecodeMayCountFasterThanItsFrames) {
    const TNames files = Make(
        {R"("counter_step": 5, "lag": 2, "dropped": [7, 8])", R"("channel": 1, "dropped": [4])"},
        R"("size": [176, 48], "frames": 12, "timing": [-3, -2])");
    ASSERT_TRUE(ImportAligned(files));
    // The recorder that counts in steps of 5 shows 1000 * 5 = 5000 at the first frame. The take
    // has 13 frames, as each camera lost at least one of its own.
    std::vector<int> tenths = Counting(5000, 13, 5);
    std::vector<int> frames = Counting(1000, 13);
    tenths[7] = tenths[8] = frames[4] = -1;
    EXPECT_EQ(Counters(0), tenths);
    EXPECT_EQ(Counters(1), frames);
    // The project numbers its frames by the counter of the first file: 5000 + 3 * 5 = 5015.
    EXPECT_EQ(m_Manager.BurnInFromIndex(3), 5015);
    EXPECT_EQ(m_Manager.IndexFromBurnIn(5015), 3);
}

TEST_F(Import, FramesDroppedAtTheStartShiftNothing) {
    const TNames files =
        Make({R"("channel": 0, "dropped": [0])", R"("channel": 1, "lag": 2, "dropped": [-1, 3])",
              R"("channel": 2, "lag": -2, "dropped": [0, 1])",
              R"("channel": 3, "lag": 3, "dropped": [-2, -1, 0])"},
             R"("size": [176, 48], "frames": 12)");
    ASSERT_TRUE(ImportAligned(files));
    int sensor = 0;
    // Drops at -1 and -2 lie before the take and leave no gap, so channel 1 misses only frame 3
    // and channel 3 only frame 0.
    for (const std::vector<int>& lost : {std::vector{0}, {3}, {0, 1}, {0}}) {
        std::vector<int> counters = Counting(1000, 13);  // All lost one, so the stop came later.
        for (const int frame : lost) counters[frame] = -1;
        EXPECT_EQ(Counters(sensor++), counters);
    }
}

TEST_F(Import, MoreFramesMayBeDroppedAtTheStartThanTheFileHasBeforeIt) {
    const TNames files = Make({R"("channel": 0)", R"("channel": 1, "dropped": [0, 1, 2, 3, 4, 5])"},
                              R"("size": [176, 48], "frames": 12)");
    ASSERT_TRUE(ImportAligned(files));
    std::vector<int> counters = Counting(1000, 12);
    // All six losses must show as gaps at the start. If they were overlooked, the channel would
    // begin with 1006 in the first place.
    std::fill_n(counters.begin(), 6, -1);
    EXPECT_EQ(Counters(1), counters);
}

TEST_F(Import, SaysWhereAChannelEndsBeforeTheOthers) {
    const TNames files =
        Make({R"("channel": 0)", R"("channel": 1)"}, R"("size": [176, 48], "frames": 40)");
    Bytes cut = readFile(files[1]);
    cut.resize(cut.size() * 6 / 10);
    writeFile(files[1], cut);
    ASSERT_TRUE(ImportAligned(files));
    const std::vector<std::string> warnings = Warnings();
    std::vector<int> counters = Counters(1);
    // Where the cut falls depends on the compressed sizes, so the end is taken from the counters,
    // and the warning must name that same frame.
    const auto end = std::ranges::find(counters, -1) - counters.begin();
    EXPECT_GT(end, 15);
    EXPECT_THAT(warnings,
                ElementsAre(HasSubstr(".channel.1] has no pictures from frame [" +
                                      std::to_string(end) + "] on: [" + files[1] + "] ends.")));
    EXPECT_EQ(Counters(0), Counting(1000, 40));
}

TEST_F(Import, RefusesUnusableFilesAndLeavesTheProjectAlone) {
    const std::pair<const char*, const char*> cases[] = {
        {R"("uid": 7)", "Uids okay : 0"},
        {R"("properties": {"system.bundle.version": 201210171305})", "[201210171305] okay : 0"},
        {R"("properties": {"this_capture.channel_number": "x"})", "Could not read 'this_capture"},
        {R"("burn_in": null)", "Unable to read burn-in number location"},
        {R"("properties": {"hardware.fpga.framecount_burn_in.0.pos.x": 600})",
         "Unable to read the burn-in number"},
        {R"("counter_step": 10)", "lies outside the file"},
        {R"("lead_in": -5)", "No frame found at -5."},
        {R"("frames": 5, "finished": false)", "before it starts"},
    };
    TNames takes{R"("channel": 1)"};
    // The intact take comes first, so case i is file i + 1.
    for (const auto& [fields, message] : cases) takes.push_back(fields);
    const TNames files = Make(takes);

    for (std::size_t i = 0; i < std::size(cases); ++i) {
        // A new capture for each case, so that the message cannot stem from an earlier one.
        const LogCapture log(Zelm::ILogCategorised::Debug);
        EXPECT_FALSE(ImportAligned({files[i + 1], files[0]})) << cases[i].first;
        EXPECT_THAT(log.texts(), Contains(HasSubstr(cases[i].second)));
    }
    for (const TNames& list :
         {TNames{}, {m_Folder / "missing"}, {files[0], files[1]}, {files[7]}, {files[8]}}) {
        // Files 7 and 8 are the cases with the lead-in of -5 and the unfinished five frames. Here
        // each stands alone, and both ways of importing must refuse them.
        EXPECT_FALSE(ImportAligned(list));
        EXPECT_FALSE(ImportWithDrops(list));
    }
    EXPECT_TRUE(IsProjectEmpty());
    EXPECT_TRUE(m_Database->m_TimecodeData.empty());
}

TEST_F(Import, ADamagedFileYieldsNoMoreFramesThanItHasRecords) {
    const TNames files = Make({R"("lock_pin": 1)"});
    const Bytes valid = readFile(files[0]);
    Mutator mutator(8);
    for (int round = 0; round < 60; ++round) {
        const Bytes damaged = mutator.mutate(valid);
        writeFile(files[0], damaged);
        const bool imported = round % 2 ? ImportAligned(files) : ImportWithDrops(files);
        // A damaged file is either imported or leaves no trace, with nothing in between.
        EXPECT_EQ(IsProjectEmpty(), !imported);
        // Each record has a header of 128 bytes, so the file size limits the frames. A damaged
        // count or number must not create more.
        EXPECT_LE(m_Database->GetFrames().size(), damaged.size() / 128);
        m_Database->Clear();
    }
}

TEST_F(Import, FindsPlantedDropsAndAlignsLockedChannels) {
    const TNames files =
        Make({R"("channel": 1, "lag": 2, "dropped": [5, 6, 12], "burn_in": [20, 24])",
              R"("channel": 0, "lead_in": 7)"},
             R"("size": [176, 48], "frames": 20, "lock_pin": 5, "counter_step": 5,
        "timing": [-3, -2], "properties": {"system.framerate": 50, "hardware.fpga_sync.ltc_rate": 30})");
    ASSERT_TRUE(ImportWithDrops(files));
    EXPECT_TRUE(m_UsedBurnIn);
    EXPECT_FALSE(m_NoLockPins);

    std::vector<int> counters = Counting(5000, 20, 5);
    EXPECT_EQ(Counters(0), counters);
    counters[5] = counters[6] = counters[12] = -1;
    // This channel has its counter at (20, 24) instead of the usual (16, 8), so it has to be read
    // there.
    EXPECT_EQ(Counters(1, 20, 24), counters);
    EXPECT_EQ(m_Manager.GetImageWidth(), 176u);

    EXPECT_EQ(Setting<int>("FrameCountBurnIn.PosX"), 20);
    // Stored relative to the first file's position: channel 0 has its counter at y = 8 and the
    // first file at 24, which gives 8 - 24 = -16.
    EXPECT_EQ(Setting<int>("FrameCountBurnIn.Channel0OffsetY"), -16);
    // The stated 30 does not go with 50 frames a second, so half the frame rate is stored.
    EXPECT_EQ(m_Database->m_TimecodeData.at(0).LtcRateProperty, "25");
    EXPECT_THAT(m_Log.texts(), Contains(HasSubstr("Logger Rate [50] and Timecode standard [30]")));

    m_Database->Undo();
    EXPECT_TRUE(IsProjectEmpty());
    ASSERT_TRUE(ImportWithDrops(files, true));  // by the positions just stored
    EXPECT_EQ(Counters(1, 20, 24), counters);
}

TEST_F(Import, AlignsLockedRecordersWhateverTheyCount) {
    const TNames files =
        Make({R"("lag": 3, "dropped": [-2, 7], "lock_pin": 5)",
              R"("channel": 1, "counter_step": 5)", R"("channel": 2, "lag": 1, "lock_pin": 5)",
              R"("channel": 3, "lag": 2, "dropped": [0], "lock_pin": 5)"},
             R"("size": [176, 48], "frames": 20, "timing": [-3, -2])");
    ASSERT_TRUE(ImportWithDrops(files));
    std::vector<int> frames = Counting(1000, 19);
    // Channel 1 counts in fives and the others in ones, yet the same place must mean the same
    // instant in all four.
    EXPECT_EQ(Counters(1), Counting(5000, 19, 5));
    EXPECT_EQ(Counters(2), frames);
    // Of the two losses of channel 0, frame -2 lies before the common start, so only frame 7
    // leaves a gap.
    frames[7] = -1;
    EXPECT_EQ(Counters(0), frames);
    frames = Counting(1000, 19);
    frames[0] = -1;
    EXPECT_EQ(Counters(3), frames);
}

TEST_F(Import, TheClockOfAlignedChannelsIsThatOfTheirFirstPicture) {
    ASSERT_TRUE(ImportWithDrops(
        Make({R"("lag": 2)", R"("channel": 1, "lag": 3)"}, R"("size": [176, 48], "lock_pin": 5)")));
    // The lag of 2 is not cut away here, so the first picture carries 1000 - 2 = 998, and both the
    // numbering and the timecode have to start from it.
    EXPECT_EQ(Counters(0).front(), 998);
    EXPECT_EQ(m_Manager.BurnInFromIndex(0), 998);
    std::string timecode, standard;
    ASSERT_TRUE(m_Manager.GetTimecodeStrings(0, timecode, standard));
    EXPECT_EQ(timecode, "10:21:03:08+00");  // 998 frames after the jam sync.
}

TEST_F(Import, AddsFurtherChannelsAndTakesToTheClockAndTheSettingsOfTheFirst) {
    const TNames files =
        Make({R"("properties": {"blob_detection.black_thresh": 0.25})",
              R"("channel": 1, "jam_sync": [1, 2, 3, 4],
                                  "properties": {"blob_detection.black_thresh": 0.75})",
              R"("channel": 2, "lock_pin": 5)", R"("start": 500, "uid": 7, "lock_pin": 5)"});
    // Each file is imported by itself. The second states another jam sync and another threshold,
    // neither of which may replace those of the first.
    ASSERT_TRUE(ImportAligned({files[0]}));
    ASSERT_TRUE(ImportAligned({files[1]}));
    ASSERT_TRUE(ImportWithDrops({files[2]}));
    for (const std::size_t sensor : {0, 1, 2}) EXPECT_EQ(Counters(sensor), Counting(1000, 10));

    // Another take, recognisable by its uid and its start at 500, is added in both ways and so
    // gives two more sensors. The clock of the project stays that of the first take.
    ASSERT_TRUE(ImportAligned({files[3]}));
    ASSERT_TRUE(ImportWithDrops({files[3]}));
    for (const std::size_t sensor : {3, 4}) EXPECT_EQ(Counters(sensor), Counting(500, 10));
    EXPECT_THAT(Warnings(), Each(HasSubstr("The project has a take already")));
    EXPECT_EQ(m_Database->GetSequences().size(), 5u);

    EXPECT_EQ(m_Manager.BurnInFromIndex(0), 1000);
    EXPECT_EQ(m_Database->m_TimecodeData.at(0).JamsyncTimecodeHours, 10);
    EXPECT_EQ(Setting<double>("BlobParameters.BlackThreshold"), 0.25);
}

TEST_F(Import, CamerasThatStartAtDifferentTimesStayInStep) {
    const TNames files = Make(
        {R"("start": 1000, "frames": 20)", R"("channel": 1, "start": 1005, "frames": 15, "lag": 1)",
         R"("channel": 2, "start": 1002, "frames": 18)", R"("channel": 3, "start": 2000)"});
    ASSERT_TRUE(ImportAligned({files[0], files[1]}));
    // Channel 0 runs from 1000 to 1019 and channel 1 starts at 1005, so 15 frames are common and
    // the first 5 of channel 0 are left out.
    for (const std::size_t sensor : {0, 1}) EXPECT_EQ(Counters(sensor), Counting(1005, 15));
    EXPECT_EQ(m_Manager.BurnInFromIndex(0), 1005);
    EXPECT_THAT(Warnings(), ElementsAre(HasSubstr("leaves [5] earlier frames out")));

    ASSERT_TRUE(ImportAligned({files[2]})) << "One by one";
    // The project already starts at 1005, so the frames 1002 to 1004 of the channel added later
    // have no place.
    EXPECT_EQ(Counters(2), Counting(1005, 15));

    m_Database->Clear();
    const TNames unrated = Make({R"("start": 1005)", R"("channel": 1, "frames": 15)"},
                                R"("size": [176, 48], "properties": {"system.framerate": null})");
    ASSERT_TRUE(ImportAligned({unrated[0]}));
    ASSERT_TRUE(ImportAligned({unrated[1]})) << "One by one, at an unknown frame rate";
    // The files cover 1005 to 1014 and 1000 to 1014, which leaves ten common frames.
    for (const std::size_t sensor : {0, 1}) EXPECT_EQ(Counters(sensor), Counting(1005, 10));

    m_Database->Clear();
    // Channel 0 ends with 1019 and the other file starts with 2000, so they have no instant in
    // common.
    EXPECT_FALSE(ImportAligned({files[0], files[3]})) << "The first had stopped by then";
    EXPECT_TRUE(IsProjectEmpty());
}

TEST_F(Import, ACounterOfEightDigitsMayStartAnewDuringTheTake) {
    const TNames files = Make({R"("lag": 1)", R"("channel": 1, "dropped": [7])"},
                              R"("size": [176, 48], "start": 9999996, "timing": [-3, -1],
                                 "counter_step": 10, "lock_pin": 5)");
    for (const bool withDrops : {false, true}) {
        ASSERT_TRUE(withDrops ? ImportWithDrops(files) : ImportAligned(files));
        std::vector<int> counters = Counters(1);
        // The counter shows 9,999,996 * 10 = 99,999,960 at first and 99,999,990 at frame 3. The
        // next value, 100,000,000, does not fit eight digits and appears as 0, so frame 8 shows
        // 40.
        EXPECT_EQ(counters.at(3), 99'999'990);
        EXPECT_EQ(counters.at(4), 0);
        EXPECT_EQ(counters.at(7), -1);
        EXPECT_EQ(counters.at(8), 40);
        EXPECT_EQ(m_Manager.BurnInFromIndex(5), 10);
        EXPECT_EQ(m_Manager.IndexFromBurnIn(10), 5);
        EXPECT_EQ(m_Manager.IndexFromBurnIn(99'999'990), 3);
        m_Database->Clear();
    }
}

TEST_F(Import, FramesDroppedBeforeTheCommonStartAreNoUnreadableNumbers) {
    ASSERT_TRUE(ImportWithDrops(Make({R"("lag": 3, "dropped": [-2])", R"("channel": 1)"},
                                     R"("size": [176, 48], "lock_pin": 5)")));
    // Exactly one warning is allowed, so the drop at -2 must not be reported as a number that
    // could not be read.
    EXPECT_THAT(Warnings(), ElementsAre(HasSubstr("Using burn-in frame numbers")));
}

TEST_F(Import, OldFirmwareStatesTheCounterTooFarToTheLeft) {
    ASSERT_TRUE(ImportWithDrops(Make({R"("lock_pin": 5, "properties": {
        "system.bundle.version": 201209010000, "hardware.fpga.framecount_burn_in.0.pos.x": 12})"})));
    EXPECT_TRUE(m_UsedBurnIn);
    // The file states 12 although the counter is drawn at 16, so the import has to correct the
    // position before reading.
    EXPECT_EQ(Setting<int>("FrameCountBurnIn.PosX"), 16);
}

TEST_F(Import, ACounterThatLeapsIsNotTakenForMillionsOfDrops) {
    ASSERT_TRUE(ImportWithDrops(Make({R"("dropped": [4], "counter_step": 2000000)"})));
    // The counter starts at 1000 * 2,000,000, whose last eight digits are 0, and then leaps by two
    // million a frame. Filling such gaps would create millions of frames, so the take keeps its
    // ten.
    EXPECT_EQ(m_Database->GetFrames().size(), 10u);
    EXPECT_THAT(m_Log.texts(), Contains(HasSubstr("The burnt-in frame number jumps from 0 to")));
}

TEST_F(Import, GoesByFrameNumbersWithoutLockPinsOrCounters) {
    const TNames files = Make({R"("frames": 9, "lag": 1)", R"("channel": 1, "frames": 12)",
                               R"("channel": 2, "dropped": [4], "burn_in": null)"});
    ASSERT_TRUE(ImportWithDrops({files[0], files[1]}));
    EXPECT_TRUE(m_NoLockPins);
    EXPECT_FALSE(m_UsedBurnIn);
    // Without lock pins the files are matched by their frame numbers, so the lag of 1 is not
    // corrected and the first picture shows 999.
    EXPECT_EQ(Counters(0), Counting(999, 9));

    m_Database->Clear();
    ASSERT_TRUE(ImportWithDrops(files));
    EXPECT_FALSE(m_NoLockPins);
    EXPECT_FALSE(m_UsedBurnIn);
    // Channel 2 has no counter, so its lost frame cannot be located. The import still succeeds and
    // reports this in the log.
    EXPECT_THAT(m_Log.texts(), Contains("Cannot automatically correct dropped frames!"));
}

TEST_F(Import, CanBeCancelled) {
    struct : tmv_progress_base {
        void update(double fraction, const std::string&) override { update(fraction); }
        void update(double fraction) override { m_Done = fraction; }
        // Stops the work only after it has passed 0.3, so the import is under way by then.
        bool is_cancelled() override { return m_Done > 0.3; }
        double m_Done = 0;
    } user;
    EXPECT_FALSE(ImportWithDrops(Make({R"("dropped": [4])"}), false, user.sub_progress(0, 1)));
    // Already set when the import is cancelled, which shows that the counters had been chosen as
    // the method, while the project is still untouched.
    EXPECT_TRUE(m_UsedBurnIn);
    EXPECT_TRUE(IsProjectEmpty());
}

TEST_F(Import, AHeadBarIsItsCompleteTriples) {
    // Line breaks do not matter. The seven numbers of the second text make two complete points,
    // and the 7 is left over.
    std::istringstream malformed("1 2 x 4 5 6"), valid("1 2\n3 4 5.5 6 7");
    EXPECT_FALSE(m_Importer.ImportHeadBar(malformed));
    EXPECT_FALSE(m_Importer.ImportHeadBar(m_Folder / "missing"));
    ASSERT_TRUE(m_Importer.ImportHeadBar(valid));
    EXPECT_THAT(m_Log.texts(), Contains(HasSubstr("ends with its point [2]")));
    writeText(m_Folder / "bar.txt", "-1 0 1e2");
    ASSERT_TRUE(m_Importer.ImportHeadBar(m_Folder / "bar.txt"));

    std::vector<TVector3> positions;
    for (const PointId point : m_Manager.GetPointsOfMotionGroup(BrimMotionGroupId)) {
        positions.push_back(m_Manager.GetHeadBarPointPosition(point));
        EXPECT_EQ(m_Manager.GetPointProperties(point), (VPointIdProperties{{0, 1, 0}, {}, 0.5}));
    }
    // The second bar adds its point to those of the first instead of replacing them.
    EXPECT_THAT(positions,
                ElementsAre(TVector3{1, 2, 3}, TVector3{4, 5.5, 6}, TVector3{-1, 0, 100}));
    EXPECT_EQ(m_Manager.GetMotionGroupName(BrimMotionGroupId), "Brim");
    // One step for each successful import. The refused ones must have left nothing to undo.
    m_Database->Undo();
    m_Database->Undo();
    EXPECT_TRUE(IsProjectEmpty());
}

TEST_F(Import, AnX2DFileGivesSensorsAndThenASequence) {
    const std::string path = m_Folder / "take.x2d";
    EXPECT_FALSE(m_Importer.ImportX2D(path));
    runPython("tests/support/make_x2d.py", {path, "3"});
    ASSERT_TRUE(m_Importer.ImportX2D(path));
    EXPECT_EQ(m_Manager.GetSensorName(m_Manager.SensorIdFromIndex(1)), "qv:7");
    EXPECT_EQ(m_Manager.GetImageSize(m_Manager.SensorIdFromIndex(1)).first, 640u);
    EXPECT_TRUE(m_Importer.GetFrameIdAtIndex(2).IsValid());
    EXPECT_FALSE(m_Importer.GetFrameIdAtIndex(3).IsValid());

    // Sensors and sequence are separate steps, so the first undo removes only the frames and both
    // sensors stay.
    m_Database->Undo();
    EXPECT_FALSE(m_Importer.GetFrameIdAtIndex(0).IsValid());
    EXPECT_EQ(m_Manager.GetSensorCount(), 2u);
}

}  // namespace
