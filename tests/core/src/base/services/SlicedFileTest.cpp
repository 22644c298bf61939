/*
 * Checks recordings that are stored as a row of slices but read, written and searched like one
 * file. Most tests first append text with a small slice size, then reopen the recording and
 * compare offsets, slices or contents. The parameterized tests run with numbered slice files and
 * with an XML master file that lists the slices, and both must behave alike. Others cover writers
 * and readers at work together, removal of old slices, damaged master files, full disks and moves.
 */
#include "quarnel/base/SlicedFile.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <climits>
#include <csignal>
#include <filesystem>
#include <sstream>

#include "core/src/base/sliced/Reader.h"
#include "quarnel/base/Logger.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel::test {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

bool write(SlicedFile& file, std::string_view text) {
    return file.write(reinterpret_cast<const unsigned char*>(text.data()), text.size());
}

std::string read(SlicedFile& file, int length) {
    std::string text(length, '\0');
    // A negative result means failure and becomes empty text here.
    text.resize(std::max(0, file.read(reinterpret_cast<unsigned char*>(text.data()), length)));
    return text;
}

std::string noise(std::size_t length) {
    const Bytes bytes = randomBytes(length, 5);
    return {bytes.begin(), bytes.end()};
}

// The file is closed on return, so the next step finds everything written. An assertion that fails
// here leaves just this helper, not the calling test.
void append(const std::string& name, std::string_view text, unsigned int sliceSize) {
    SlicedFile file;
    ASSERT_TRUE(file.open(name, SlicedFile::WRITE, true, sliceSize));
    ASSERT_TRUE(write(file, text));
}

std::vector<std::string> slicesOf(const std::string& name) {
    std::list<std::string> paths;
    EXPECT_TRUE(SlicedFile::getFilenames(paths, name));
    std::vector<std::string> contents;
    for (const std::string& path : paths) contents.push_back(readText(path));
    return contents;
}

/// Works in an empty folder, so that names can be relative, and collects the log.
class SlicedFileTest : public testing::Test {
protected:
    SlicedFileTest() {
        fs::current_path(folder.path());
        Logger::setStream(&log);
    }
    // The log must be detached before it is destroyed, and the folder left before it is deleted.
    ~SlicedFileTest() override {
        Logger::setStream(nullptr);
        fs::current_path(home);
    }

    // This is set before the constructor's body changes the current folder.
    const fs::path home = fs::current_path();
    TemporaryDirectory folder;
    std::ostringstream log;
    SlicedFile file;
};

class EitherLayout : public SlicedFileTest, public testing::WithParamInterface<const char*> {
protected:
    // The dot in the folder's name must not be mistaken for the start of an extension, above all
    // for the clip that has none.
    EitherLayout() { fs::create_directory("v1.0"); }

    const std::string name = GetParam();
};
INSTANTIATE_TEST_SUITE_P(SlicedFile, EitherLayout,
                         testing::Values("v1.0/clip.ts", "v1.0/clip", "v1.0/clip.xml"));

TEST_P(EitherLayout, CutsSlicesAndContinues) {
    append(name, "abcdef", 3);
    // A full slice is followed at once by a new one, so six bytes in slices of three leave an
    // empty third.
    EXPECT_THAT(slicesOf(name), ElementsAre("abc", "def", ""));
    EXPECT_FALSE(file.open(name, SlicedFile::WRITE, true, 0));

    ASSERT_TRUE(file.open(name, SlicedFile::WRITE, true, 3));
    EXPECT_TRUE(write(file, "ghij"));
    EXPECT_TRUE(file.flush());
    // Slices are cut by size here, so asking for one by hand is refused.
    EXPECT_FALSE(file.newSlice());
    EXPECT_EQ(file.getLength(), 10u);
    EXPECT_EQ(file.getCurrentSliceNumber(), 3u);
    EXPECT_EQ(file.getCurrentSliceOffset(), 1u);
    EXPECT_THAT(slicesOf(name), ElementsAre("abc", "def", "ghi", "j"));
}

TEST_P(EitherLayout, RandomSeeksReadTheRightBytes) {
    const std::string data = noise(200);
    const long long size = data.size();
    append(name, data, 20);
    ASSERT_TRUE(file.open(name, SlicedFile::READ));
    EXPECT_EQ(file.getLength(), data.size());

    Mutator random(1);
    long long position = 0;
    for (int round = 0; round < 3000; ++round) {
        // Targets run from -10 to 210 for 200 bytes, so some lie outside at either end.
        const long long target = static_cast<long long>(random.below(size + 21)) - 10;
        const auto direction = static_cast<SlicedFile::SeekDirectionEnum>(random.below(3));
        // The direction's number picks its origin, so this order must match the values of the
        // enumeration.
        const long long origins[] = {0, position, size};
        // A position before the beginning counted from there, or past the end counted from the
        // end, leaves the file where it was. Other targets outside also return false but move to
        // the nearest end: from 150, a step of 60 forward stops at 200.
        const bool refused = (direction == SlicedFile::BEGIN && target < 0) ||
                             (direction == SlicedFile::END && target > size);
        ASSERT_EQ(file.seek(target - origins[direction], direction), target >= 0 && target <= size)
            << position << " to " << target << " from " << direction;
        if (!refused) position = std::clamp(target, 0LL, size);
        ASSERT_EQ(file.getOffset(), static_cast<unsigned long long>(position));

        const int length = random.below(50);
        ASSERT_EQ(read(file, length), data.substr(position, length));
        position = std::min(position + length, size);
    }
    // Adding to the largest number or negating the smallest would overflow, so both must be
    // refused without such a calculation.
    EXPECT_FALSE(file.seek(LLONG_MAX, SlicedFile::CURRENT));
    EXPECT_FALSE(file.seek(LLONG_MIN, SlicedFile::END));
}

TEST_P(EitherLayout, BoundaryBelongsToASliceByDirection) {
    append(name, "abcdefgh", 3);
    ASSERT_TRUE(file.open(name, SlicedFile::READ));
    const auto sliceAfter = [&](long long offset, SlicedFile::SeekDirectionEnum direction) {
        EXPECT_TRUE(file.seek(offset, direction));
        return file.getCurrentSliceNumber();
    };
    // The slices are abc, def and gh. Offset 3 counted from the beginning is the start of slice 1.
    // The relative step to offset 6 stays at the end of slice 1, while the same offset counted
    // from the end is the start of slice 2. The last step goes back to 3 and ends in slice 0.
    EXPECT_EQ(sliceAfter(3, SlicedFile::BEGIN), 1u);
    EXPECT_EQ(sliceAfter(3, SlicedFile::CURRENT), 1u);
    EXPECT_EQ(sliceAfter(-2, SlicedFile::END), 2u);
    EXPECT_EQ(sliceAfter(-3, SlicedFile::CURRENT), 0u);
}

TEST_P(EitherLayout, ReaderFollowsAWriterInAnotherProcess) {
    const std::string data = noise(300'000);
    // The recording must exist before the reader opens it, which happens before the writer's
    // process starts.
    append(name, "", 1500);
    ASSERT_TRUE(file.open(name, SlicedFile::READ));
    const pid_t child = ::fork();
    if (child == 0) {
        SlicedFile writer;
        bool sound = writer.open(name, SlicedFile::WRITE, true, 1500);
        // 188 does not divide 1500, so writes cross from one slice into the next; the eighth
        // covers bytes 1316 to 1504.
        for (std::size_t at = 0; at < data.size(); at += 188) {
            sound = sound && write(writer, data.substr(at, 188)) && writer.flush();
        }
        ::_exit(sound ? 0 : 1);
    }

    std::string received;
    int status = -1;
    while (::waitpid(child, &status, WNOHANG) == 0) received += read(file, 700);
    // The writer may have added data between the last read and its end, so the rest is fetched
    // once more.
    received += read(file, data.size());
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(received == data);
}

TEST_P(EitherLayout, ReaderMissesNothingWhileOldSlicesAreRemoved) {
    const std::string data = noise(6000);
    append(name, "", 20);
    SlicedFile reader;
    ASSERT_TRUE(reader.open(name, SlicedFile::READ));

    Mutator random(3);
    std::string received;
    for (std::size_t written = 0; written < data.size(); written += 30) {
        // Each round adds 30 bytes and then removes slices of 20 from the front until at most 80
        // bytes, but more than 60, remain.
        append(name, data.substr(written, 30), 20);
        while (file.open(name, SlicedFile::READ) && file.getLength() > 80) file.remove(0);
        file.close();

        // It may still be in a slice that is gone.
        const std::size_t oldest = written + 30 - reader.getLength();
        ASSERT_EQ(reader.getOffset(), std::max(received.size(), oldest) - oldest);
        const std::size_t behind = written + 30 - received.size();
        // The reader is never left more than 50 bytes behind, so with 30 new ones at most 80 are
        // unread, and what was removed of them lies in the slice it is in. For less than 50 the
        // subtraction wraps, turns negative as an int, and the random length is used.
        received += read(reader, std::max<int>(random.below(50), behind - 50));
        ASSERT_TRUE(data.starts_with(received)) << received.size();
    }
    EXPECT_TRUE(reader.seek(-10, SlicedFile::CURRENT));
    EXPECT_EQ(read(reader, 99), data.substr(received.size() - 10));
    // No message about skipped slices may appear.
    EXPECT_EQ(log.str(), "");
}

TEST_P(EitherLayout, OpensThoughTheFirstSliceHasJustGone) {
    append(name, "abcdefg", 3);
    const auto layout = sliced::Layout::of(name);
    sliced::Reader reader(layout);
    ASSERT_TRUE(file.open(name, SlicedFile::READ));
    ASSERT_TRUE(file.remove(0));
    // The reader was made before the removal and opens after it, so it has to settle for defg.
    EXPECT_TRUE(reader.open());
    EXPECT_EQ(reader.length(), 4u);
}

TEST_P(EitherLayout, SlowReaderLogsThatItSkips) {
    append(name, "abcdefghijklmno", 3);
    SlicedFile reader;
    ASSERT_TRUE(reader.open(name, SlicedFile::READ));
    for (int count = 0; count < 3; ++count) {
        ASSERT_TRUE(file.open(name, SlicedFile::READ));
        ASSERT_TRUE(file.remove(0));
    }
    // The reader can still deliver the slice it is in and the one after it, though both are
    // removed. The third, ghi, is gone before it gets there, and this must be logged.
    EXPECT_EQ(read(reader, 99), "abcdefjklmno");
    EXPECT_THAT(log.str(), HasSubstr("were removed unread."));
}

TEST_P(EitherLayout, RemovalKeepsTheRest) {
    append(name, "abcdefghij", 3);
    unsigned long long length = 0;
    EXPECT_TRUE(file.open(name, SlicedFile::READ));
    // This takes def out of the middle and reports its length. After abc goes too, ghi and j
    // remain.
    EXPECT_TRUE(file.remove(length, 1));
    EXPECT_EQ(length, 3u);
    EXPECT_TRUE(file.open(name, SlicedFile::WRITE));
    EXPECT_TRUE(file.remove(0));
    EXPECT_THAT(slicesOf(name), ElementsAre("ghi", "j"));
    EXPECT_TRUE(file.open(name, SlicedFile::READ));
    // Two slices are left, so index 2 does not exist.
    EXPECT_FALSE(file.remove(2));
    EXPECT_TRUE(file.open(name, SlicedFile::READ));
    EXPECT_TRUE(file.remove(1));
    EXPECT_TRUE(file.open(name, SlicedFile::READ));
    // The only slice left cannot be removed by its number.
    EXPECT_FALSE(file.remove(0));

    // The slice that is now last had its length recorded, and grows again.
    append(name, "XY", 10);
    ASSERT_TRUE(file.open(name, SlicedFile::READ));
    ASSERT_TRUE(file.seek(-3, SlicedFile::END));
    // The text goes into the same slice, since ghi and XY fit into 10 bytes. An outdated length of
    // 3 would hide the new bytes.
    EXPECT_EQ(read(file, 9), "iXY");
    EXPECT_TRUE(file.remove());
    EXPECT_TRUE(fs::is_empty("v1.0"));
}

TEST_P(EitherLayout, BeginsWithTheSecondSliceWhenTheFirstIsMissing) {
    append(name, "abcdefg", 3);
    std::list<std::string> paths;
    ASSERT_TRUE(SlicedFile::getFilenames(paths, name));
    // The file vanishes behind the recording's back, so a master file still lists it.
    ASSERT_TRUE(fs::remove(paths.front()));
    append(name, "hij", 3);
    ASSERT_TRUE(file.open(name, SlicedFile::READ));
    // The slice with g is filled up with hi, and j begins another, so def, ghi and j count 7
    // bytes.
    EXPECT_EQ(file.getLength(), 7u);
    EXPECT_EQ(read(file, 99), "defghij");
    EXPECT_TRUE(file.remove());
    EXPECT_TRUE(fs::is_empty("v1.0"));
}

TEST_F(SlicedFileTest, RemovesASliceWhereNoNewMasterFileFits) {
    append("m.xml", "abcdefghij", 3);
    ASSERT_TRUE(file.open("m.xml", SlicedFile::READ));
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{};
    getrlimit(RLIMIT_FSIZE, &usual);
    // The limit is the length of the first line, so a new master file with the three remaining
    // lines cannot be written. The removal must succeed all the same.
    const rlimit firstLine{readText("m.xml").find('\n'), usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &firstLine);
    const bool removed = file.remove(0);
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_TRUE(removed);
    EXPECT_THAT(slicesOf("m.xml"), ElementsAre("def", "ghi", "j"));
    // The file of the removed slice is gone as well, not just its entry.
    EXPECT_EQ(std::distance(fs::directory_iterator("m"), {}), 3);
}

TEST_F(SlicedFileTest, SplitsNames) {
    // Each row has the name, the part before the extension, that part without its folder, and the
    // extension. Only the last dot behind the last separator counts.
    const char* const cases[][4] = {{"C:\\data\\clip.ts", "C:\\data\\clip", "clip", "ts"},
                                    {"/a.b/c", "/a.b/c", "c", ""},
                                    {"x.y.z", "x.y", "x.y", "z"}};
    for (const auto& [filename, stem, name, extension] : cases) {
        std::string parts[3];
        SlicedFile::splitFilename(parts[0], parts[1], parts[2], filename);
        EXPECT_THAT(parts, ElementsAre(stem, name, extension));
    }
}

TEST_F(SlicedFileTest, WritesTheMasterFormat) {
    // With this form of open the caller names each slice, so there is nothing to write to until
    // the first one is begun.
    ASSERT_TRUE(file.open("m.xml", "ts"));
    SlicedFile early;
    ASSERT_TRUE(early.open("m.xml", SlicedFile::READ));
    EXPECT_FALSE(write(file, "x"));
    EXPECT_TRUE(file.newSlice("a.dat"));
    EXPECT_TRUE(write(file, "12345"));
    EXPECT_TRUE(file.newSlice("b.dat"));
    // A name may occur only once, and one with a line break could forge an entry of its own.
    EXPECT_FALSE(file.newSlice("a.dat"));
    EXPECT_FALSE(file.newSlice("c\n<Slice>victim"));
    // The length is entered when a slice is finished. The slice still being written has blanks
    // where one can be put in later.
    EXPECT_EQ(readText("m.xml"),
              "<Slice length=\"5\"              >a.dat</Slice>\n"
              "<Slice                         >b.dat</Slice>\n");
    EXPECT_EQ(read(early, 9), "12345");

    // The writer goes on in the master file that the removal put in place.
    EXPECT_TRUE(early.remove(0));
    EXPECT_TRUE(write(file, "6"));
    EXPECT_TRUE(file.newSlice("c.dat"));
    EXPECT_THAT(slicesOf("m.xml"), ElementsAre("6", ""));
}

TEST_F(SlicedFileTest, ReadsLenientAndDamagedMasters) {
    fs::create_directory("m");
    writeText("m/a", "12");
    writeText("b", "345");
    // Each line gives at most one slice. The second entry on the first line and the entry without
    // an end are ignored, while blanks, a plus sign and a longer tag are tolerated.
    const std::string master =
        "junk\n<Slice length = +7 >a</Slice><Slice>no</Slice>\r\n<Slice>open\n"
        "<Slices length=\"12a\">b</Slice>\n<Slice length=-5>a</Slice>";
    writeText("m/m.xml", master);
    // The file a lies beside the master file and b in the current folder, and both are found.
    EXPECT_THAT(slicesOf("m/m.xml"), ElementsAre("12", "345", "12"));
    ASSERT_TRUE(file.open("m/m.xml", SlicedFile::READ));
    // The length of 7 is believed, though the file has 2 bytes. The two that are not valid numbers
    // are replaced by the real sizes, 3 and 2.
    EXPECT_EQ(file.getLength(), 7u + 3 + 2);

    Mutator mutator(2);
    for (int round = 0; round < 500; ++round) {
        file.close();
        writeFile("m/m.xml", mutator.mutate(Bytes(master.begin(), master.end())));
        if (!file.open("m/m.xml", SlicedFile::READ)) continue;
        file.seek(-4, SlicedFile::END);
        file.seek(2, SlicedFile::CURRENT);
        // No slice file has more than 3 bytes, so whatever lengths the damaged text claims, a read
        // cannot give more than that for each slice.
        EXPECT_LE(read(file, 1000).size(), 3 * file.getNumberOfSlices());
    }
}

TEST_F(SlicedFileTest, ReportsAFullDisk) {
    fs::create_directory("clip");
    // Writing to this device fails as if the disk were full, and the link makes it the first slice
    // of the recording.
    fs::create_symlink("/dev/full", "clip/clip-0.ts");
    ASSERT_TRUE(file.open("clip.ts", SlicedFile::WRITE));
    // The result is ignored because the data may only be buffered; the flush has to report the
    // failure. After that, nothing more is accepted.
    write(file, "lost");
    EXPECT_FALSE(file.flush());
    EXPECT_FALSE(write(file, "more"));
    EXPECT_FALSE(file.newSlice());
}

TEST_F(SlicedFileTest, MovesWithoutLoss) {
    ASSERT_TRUE(file.open("m.xml", "dat"));
    ASSERT_TRUE(file.newSlice("a/x.dat"));
    ASSERT_TRUE(write(file, "1"));
    // Both slices have the same file name, so in a common folder the second must become x-0.dat.
    ASSERT_TRUE(file.newSlice("a/b/x.dat"));
    ASSERT_TRUE(write(file, "2"));
    EXPECT_FALSE(file.move("n.txt", "d"));
    EXPECT_THAT(log.str(), HasSubstr("does not have an xml extension: txt"));

    fs::create_directories("new/blocked");
    // This file occupies the place of the second slice, so the move fails after the first could be
    // moved. The check of the slices below shows that both are still in their old place.
    writeText("new/blocked/x-0.dat", "other");
    EXPECT_FALSE(file.move("new/n.xml", "blocked"));
    EXPECT_THAT(log.str(), HasSubstr("Failed to move file: a/b/x.dat -> new/blocked/x-0.dat"));
    writeText("taken.xml", "<Slice>y.dat</Slice>\n");
    EXPECT_FALSE(file.move("taken.xml", "d"));
    EXPECT_EQ(readText("taken.xml"), "<Slice>y.dat</Slice>\n");
    EXPECT_THAT(slicesOf("m.xml"), ElementsAre("1", "2"));

    ASSERT_TRUE(file.move("new/n.xml", "d"));
    EXPECT_EQ(readText("new/n.xml"),
              "<Slice length=\"1\">d/x.dat</Slice>\n<Slice>d/x-0.dat</Slice>\n");
    // The old master file and the folders that have become empty are removed.
    EXPECT_FALSE(fs::exists("m.xml"));
    EXPECT_FALSE(fs::exists("a"));

    // The target is the same master file under another spelling, and then the same target again,
    // so it must not be refused as taken.
    EXPECT_TRUE(file.move("new/./n.xml", "e"));
    EXPECT_TRUE(file.move("new/n.xml", "e"));
    // The open writer follows the move: 3 goes on in the slice that holds 2, and a new slice can
    // be begun without a name.
    EXPECT_TRUE(write(file, "3"));
    EXPECT_TRUE(file.newSlice());
    EXPECT_TRUE(write(file, "4"));
    EXPECT_TRUE(file.flush());
    EXPECT_THAT(slicesOf("new/n.xml"), ElementsAre("1", "23", "4"));
    // The folder for the slices is relative to the master file, not to the current folder.
    EXPECT_FALSE(fs::exists("e"));
}

}  // namespace
}  // namespace quarnel::test
