/*
 * Checks the file layer on real files in a temporary folder: streams, descriptor calls and the
 * memory-mapped reader are run over the same bytes and must agree. Other tests cover a full
 * device, a file that a writer still holds, and moving, listing and validating paths. The fixture
 * supplies a path whose file does not exist until a test writes it.
 */
#include <gmock/gmock.h>

#include "capture/utils/FileStreams.h"
#include "capture/utils/FileSystem.h"
#include "capture/utils/MemoryMappedFile.h"
#include "tests/support/Files.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/log/LogCapture.h"

namespace {

using namespace quarnel::test;
using namespace testing;
using namespace UtilsIO;

constexpr std::size_t kMiB = 1 << 20;

struct CaptureFiles : Test {
    TemporaryDirectory folder;
    // Built from the folder, which must therefore be declared first.
    std::string path = folder / "file";
};

TEST_F(CaptureFiles, ReachPastFourGiBAndStopAtTheEnd) {
    // Five GiB does not fit in 32 bits, so an offset cut to that width would land elsewhere.
    // Seeking before the first write leaves a hole, and just four bytes are written.
    constexpr std::int64_t kFar = 5LL << 30;
    ofstream64 out;
    ASSERT_TRUE(out.open(path));
    ASSERT_TRUE(out.Seek(kFar));
    ASSERT_TRUE(out.Write("tail", 4));
    ASSERT_TRUE(out.close());

    char bytes[11] = {};
    std::uint64_t done = 0;
    const VFileDescriptor file(FileOpen64(path.c_str(), O_RDONLY));
    // Ten bytes are asked for and four are there: a short read gives 1, sets EIO and still reports
    // the four in done.
    EXPECT_EQ(FileReadAt64(file.Get(), kFar, bytes, 10, &done), 1);
    EXPECT_EQ(errno, EIO);
    EXPECT_EQ(std::string(bytes, done), "tail");
    EXPECT_EQ(FileReadAt64(file.Get(), -1, bytes, 1), -1);
    EXPECT_EQ(FileSeek64(-5, 0, SEEK_SET), -5);

    VMemoryMappedFileReadOnly mapped(1, 2);
    ASSERT_TRUE(mapped.OpenFile(path));
    ASSERT_TRUE(mapped.Seek(kFar + 1));
    // The read fills the buffer before the string is built from it, and its result is the string's
    // length.
    EXPECT_EQ(std::string(bytes, mapped.Read(10, bytes)), "ail");
    EXPECT_TRUE(mapped.IsEndOfFile());

    ifstream64 in;
    ASSERT_TRUE(in.open(path));
    in.Seek(kFar + 2);
    // Two bytes are left at this place. The read of three fails but still delivers them, and the
    // failure has to be cleared before the next seek can be judged by itself.
    EXPECT_FALSE(in.Read(bytes, 3));
    EXPECT_EQ(std::string(bytes, 2), "il");
    in.clear();
    in.Seek(kFar + 4);
    EXPECT_TRUE(in.good());
    // Offset 4 behind kFar is exactly the end, which is a good position; one byte further is not.
    EXPECT_TRUE(in.IsEndOfFile());
    in.Seek(kFar + 5);
    EXPECT_FALSE(in.good());
}

TEST_F(CaptureFiles, CrossBufferAndWindowBorders) {
    // The five bytes beyond 3 MiB need a page of their own, hence the four pages in the statistics
    // below.
    Bytes content = randomBytes(3 * kMiB + 5, 2);
    ofstream64 out;
    ASSERT_TRUE(out.open(path));
    ASSERT_TRUE(out.Write(content.data(), content.size()));
    content[7] = 'x';
    // Overwrites one byte far behind the write position; the expected content gets the same
    // change.
    ASSERT_TRUE(out.Seek(7));
    ASSERT_TRUE(out.Write("x", 1));
    ASSERT_EQ(out.Tell(), 8);
    ASSERT_TRUE(out.close());
    EXPECT_TRUE(readFile(path) == content);

    Bytes streamed(content.size()), windowed(content.size());
    ifstream64 in;
    EXPECT_TRUE(in.open(path));
    EXPECT_TRUE(in.Read(streamed.data(), streamed.size()));
    EXPECT_EQ(streamed, content);

    LogCapture log(Zelm::ILogCategorised::Debug);
    VMemoryMappedFileReadOnly mapped(1, 2);
    ASSERT_TRUE(mapped.Open(path));
    // Asks for more than the file holds. The buffer has just the file's size, so the read must
    // stop at the end.
    EXPECT_EQ(mapped.Read(9 * kMiB, windowed.data()), content.size());
    EXPECT_EQ(windowed, content);
    // The long read costs four swaps and leaves pages 2 and 3 mapped. Page 2 is still there, page
    // 0 costs the fifth swap and must push out page 3, the one unused for longest, so that page 2
    // is found again.
    for (const std::size_t position : {2 * kMiB, 0 * kMiB, 2 * kMiB}) {  // kept, evicted, kept
        mapped.Seek(position);
        mapped.Read(1, windowed.data());
    }
    mapped.Close();
    EXPECT_THAT(log.texts(),
                ElementsAre("VMappedFileStreamInput stats: 5 swaps, 4 pages in file."));
}

TEST_F(CaptureFiles, ReportAFullDevice) {
    ofstream64 out;
    // This device can be opened, but writes to it fail for lack of space.
    ASSERT_TRUE(out.open("/dev/full"));
    EXPECT_FALSE(out.Write(Bytes(kMiB).data(), kMiB));
    EXPECT_FALSE(out.close());
    // The temporary descriptor lives to the end of the full expression, so it is still open during
    // the write.
    EXPECT_EQ(FileWrite64(VFileDescriptor(FileOpen64("/dev/full", O_WRONLY)).Get(), "x", 1), -1);
}

TEST_F(CaptureFiles, NameTheWriterThatHoldsThem) {
    LogCapture log;
    VMemoryMappedFileReadOnly mapped(1, 2);
    // The file does not exist yet. This failure logs nothing, as the single expected text comes
    // from the attempt below.
    EXPECT_FALSE(mapped.OpenFile(path));
    ofstream64 out;
    ASSERT_TRUE(out.open(path));
    EXPECT_FALSE(mapped.OpenFile(path));
    // The writer is this very process, so the pattern depends on the name of the test's
    // executable.
    EXPECT_THAT(log.texts(), ElementsAre(ContainsRegex("locked by processes  '/.*capture_utils'")));
}

TEST_F(CaptureFiles, AreMovedListedAndValidated) {
    const std::string kept = folder / "a/kept.X2D";
    // A directory that bears the extension must not be listed as a file.
    ASSERT_TRUE(CreateDirectories(folder / "a/b.x2d"));
    writeText(kept, "old");
    // A missing source, a move onto itself and a target that may not be replaced all fail and
    // leave the old text.
    EXPECT_FALSE(MoveFileReplacing(path, kept, true));
    EXPECT_FALSE(MoveFileReplacing(kept, kept, true));
    writeText(path, "new");
    EXPECT_FALSE(MoveFileReplacing(path, kept, false));
    EXPECT_EQ(readText(kept), "old");
    EXPECT_TRUE(MoveFileReplacing(path, kept, true));
    EXPECT_EQ(readText(kept), "new");

    std::vector<std::string> files;
    // Both listings append to the same vector: first the full path, then the bare name without its
    // extension. The third call gets a file instead of a folder and adds nothing.
    EXPECT_TRUE(ListFilesWithExtension(folder / "a", files, ".x2d", false, false));
    EXPECT_TRUE(ListFilesWithExtension(folder / "a", files, ".x2d", true, true));
    EXPECT_FALSE(ListFilesWithExtension(kept, files, ".x2d", true, true));
    EXPECT_THAT(files, ElementsAre(kept, "kept"));

    std::string valid;
    EXPECT_TRUE(ValidatePath("/takes\\day 1", valid));
    EXPECT_EQ(valid, "/takes/day 1");
    for (const char* bad : {"", "takes", "/a//b", "/a?"}) EXPECT_FALSE(ValidatePath(bad, valid));
}

}  // namespace
