#include <gmock/gmock.h>

#include <filesystem>

#include "capture/formats/x2d/CustomHeaders.h"
#include "capture/formats/x2d/DataHolders.h"
#include "capture/formats/x2d/IndexTable.h"
#include "capture/formats/x2d/X2DImport.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/log/LogCapture.h"

namespace {

using namespace quarnel::test;
using namespace testing;

/// A caller's frame that cannot be filled in place.
struct IndirectFrame : ICentroidFrame {
    std::uint32_t Count() const override { return sets.size(); }
    void Resize(std::uint32_t count) override { sets.resize(count); }
    void GetSet(std::uint32_t, ICentroidSet&) const override {}
    void SetSet(std::uint32_t camera, const ICentroidSet& set) override {
        sets[camera].CopyFrom(set);
    }
    void Erase(std::uint32_t) override {}
    void CopyTo(ICentroidFrame&) const override {}

    std::vector<VCentroidSet> sets;
};

struct X2DFile : Test {
    void Make(const std::string& options) {
        runPython("tests/support/make_x2d.py", words(path + ' ' + options));
    }
    bool Read(int number) {
        return reader.ReadFrameByNumber(number, &centroids, &tracks, &blobs, &edges);
    }

    LogCapture log;
    TemporaryDirectory folder;
    std::string path = folder / "take.x2d";
    VX2DImport reader;
    VCentroidFrame centroids;
    VCentroidTrackFrame tracks;
    VGreyscaleBlobFrame blobs;
    VEdgePairFrame edges;
};

TEST_F(X2DFile, WrittenInPythonReadsBack) {
    for (const char* options : {"3 frame-info", "2", "2 no-index", "3 frame-info padded"}) {
        SCOPED_TRACE(options);
        Make(options);
        ASSERT_TRUE(reader.Open(path.c_str(), true));
        EXPECT_EQ(reader.GetNumberOfFrames(), 3u);
        VCameraInfoList info;
        reader.GetCameraInfo(info);
        EXPECT_EQ(info.m_HeaderValue, 120);
        EXPECT_EQ(info.m_Cameras.at(1),
                  (VCameraInfo{1, 640, 0, 7, 1, "left", "left", 0, {{1, 2, 3, 4, 5}}, -1}));
        VTimecode start;
        EXPECT_TRUE(reader.GetStartTimecode(start));
        EXPECT_EQ(start.ToString(true, true), "10:20:30:15(1) [PAL]");

        ASSERT_TRUE(Read(102));
        ASSERT_TRUE(Read(101));
        const VCentroidData centroid{17500.25, 101, 2.5, 0.5};
        EXPECT_THAT(centroids.GetSetPtr(1)->Records(), ElementsAre(centroid, centroid));
        EXPECT_THAT(tracks.GetSetPtr(1)->Records(), ElementsAre(VCentroidTrackData{~0ULL, 4, 1.5}));
        EXPECT_THAT(edges.GetSetPtr(0)->Records(), ElementsAre(VEdgePairData{1, 2, 3}));
        const VGreyscaleBlobSet grey = *blobs.GetSetPtr(1);
        EXPECT_EQ(grey.GetFrameInfo(), 101);  // The first camera's, as the second has none.
        ASSERT_EQ(grey.Size(), 5u);
        for (const VGreyscaleBlobData& blob : grey.Records()) {
            EXPECT_EQ(blob.flag, 1);
            EXPECT_EQ(blob.lineCount, 2);
            EXPECT_FALSE(blob.lines[1].pixels);
            EXPECT_EQ(std::string(blob.lines[0].pixels, blob.lines[0].pixels + 3), "abc");
        }

        IndirectFrame indirect;
        ASSERT_TRUE(reader.ReadFrame(1, &indirect, nullptr, nullptr, nullptr));
        EXPECT_EQ(indirect.sets.at(1).Name(), "qv:7");
        EXPECT_THAT(indirect.sets[1].Records(), ElementsAre(centroid, centroid));
        reader.Close();
    }
}

TEST_F(X2DFile, EndsWithItsLastWholeFrame) {
    Make("3 no-index");
    std::filesystem::resize_file(path, std::filesystem::file_size(path) - 1);
    ASSERT_TRUE(reader.Open(path.c_str(), true));
    EXPECT_EQ(reader.GetNumberOfFrames(), 2u);
    EXPECT_TRUE(Read(101));
}

TEST_F(X2DFile, SaysWhyItIsRefused) {
    for (const char* options : {"4", "1684955472" /* "Pand" */, "3 no-index"}) {
        Make(options);
        EXPECT_FALSE(reader.Open(path.c_str(), false));
    }
    EXPECT_FALSE(reader.ReadFrame(9, nullptr, nullptr, nullptr, nullptr));
    EXPECT_THAT(log.texts(), ElementsAre("Cannot read X2D files of version 4.",
                                         "Could not find the index table in the file.",
                                         "There is no frame index 9 in the file."));
}

TEST_F(X2DFile, RefusesWorkThatNoBytesPayFor) {
    for (const char* options : {"3 empty-cameras", "3 empty-fields"}) {
        Make(options);
        EXPECT_FALSE(reader.Open(path.c_str(), true)) << options;
    }
    EXPECT_THAT(log.texts(), Each(StartsWith("Corrupt file")));
}

TEST_F(X2DFile, SurvivesDamage) {
    Make("3 frame-info");
    const Bytes valid = readFile(path);
    Mutator mutator(1);
    int framesRead = 0;
    for (int round = 0; round < 3000; ++round) {
        writeFile(path, mutator.mutate(valid));
        if (reader.Open(path.c_str(), true)) framesRead += Read(100) + Read(102);
        reader.Close();
    }
    EXPECT_GT(framesRead, 0);
}

TEST_F(X2DFile, RecordsAreWrittenAsTheyAreRead) {
    const VCameraInfo camera{2, 640, 480, 3, 4, "a", "b", 5, {{1, 2, 3, 4, 5}}, 6};
    const VCentroidData centroid{100.5, 7.25, 3, 0.5};
    VCameraInfoHeader written, read;
    written.SetCameraInfo({{camera}, 9});
    VCentroidSet set;
    set.Set(&centroid, 1, 0, VStringStd());
    VCentroidDataHolder holder(1024u, 512u);
    holder.SetSource(&set);
    ofstream64 out;
    ASSERT_TRUE(out.open(path));
    written.Write(out);
    holder.WriteAll(out);
    ASSERT_TRUE(out.close());

    X2D::VFile file(1, 1);
    ASSERT_TRUE(file.OpenFile(path));
    read.Read(file);
    holder.SetTarget(&set);
    EXPECT_EQ(holder.ReadDatum(file, holder.GetFormatInfo().GetFields()), 5u);
    EXPECT_THAT(read.GetCameraInfo().m_Cameras, ElementsAre(camera));
    EXPECT_THAT(set.Records(), ElementsAre(centroid, centroid));
    EXPECT_EQ(file.Tell(), file.GetFileSize());
}

TEST_F(X2DFile, TracksEdgesBlobsAndTheIndexAreWrittenAsPythonPacksThem) {
    Make("3");
    ASSERT_TRUE(reader.Open(path.c_str(), false));
    ASSERT_TRUE(Read(100));
    ofstream64 out;
    ASSERT_TRUE(out.open(folder / "records"));
    const auto write = [&](auto holder, auto& frame) {
        holder.SetSource(frame.GetSetPtr(0));
        holder.WriteAll(out);
    };
    write(VCentroidTrackDataHolder(), tracks);
    write(VEdgeDataHolder(), edges);
    write(VGreyscaleBlobDataHolder(), blobs);
    VIndexTable index;
    index.Add(100, 77);
    index.Write(out);
    index.SetWideOffsets(false);
    index.Write(out);
    ASSERT_TRUE(out.close());

    run({python(), "-c", R"(
import sys
from struct import pack
blob = pack("<I4H3s3HI", 21, 2, 5, 6, 3, b"abc", 5, 7, 0, 1)
indices = pack("<Iiq", 1, 100, 77) + pack("<Iii", 1, 100, 77)
open(sys.argv[1], "wb").write(pack("<qif3H", -1, 4, 1.5, 1, 2, 3) + 5 * blob + indices)
)",
         folder / "expected"});
    EXPECT_EQ(readFile(folder / "records"), readFile(folder / "expected"));
}

TEST(FramePool, ReusesErasedSetsCleared) {
    VCentroidFrame frame;
    frame.Resize(3);
    VCentroidSet* first = frame.GetSetPtr(0);
    VCentroidSet* second = frame.GetSetPtr(1);
    first->Set(nullptr, 3, 1.5, VStringStd("name"));
    frame.Erase(0);
    EXPECT_EQ(frame.GetSetPtr(0), second);
    EXPECT_FALSE(frame.GetSetPtr(2));
    frame.Resize(3);
    EXPECT_EQ(frame.GetSetPtr(2), first);
    EXPECT_EQ(first->Size(), 0);
    EXPECT_TRUE(first->Name().empty());
}

TEST(ExchangeTimecode, CountsEveryFrameOfADay) {
    const std::uint32_t framesPerDay[] = {2'160'000, 2'592'000, 2'589'408, 2'073'600};
    for (int standard = 0; standard < 4; ++standard) {
        VTimecode timecode(0, 0, 0, 0, 0, false, VTimecode::ETimecodeStandard(standard), 1, 0);
        std::uint32_t frame = 0, count = 0;
        while (timecode.FromSubframeCount(frame) && timecode.ToSubframeCount(count) &&
               count == frame) {
            ++frame;
        }
        EXPECT_EQ(frame, framesPerDay[standard]);
    }
    const VTimecode last(0, 0, 59, 29, 0, false, VTimecode::ETimecodeNTSCDrop, 4, 0);
    EXPECT_EQ((last + 7).ToString(true, true), "00;01;00,02(3) [NTSC Drop]");
    EXPECT_EQ((last + 7) - last, 7);
    EXPECT_TRUE(last < last + 1);
    EXPECT_FALSE((last - 9000).IsValid());
    EXPECT_EQ(VTimecode().ToString(true, false), R"(??:??:??:??(??))");
}

}  // namespace
