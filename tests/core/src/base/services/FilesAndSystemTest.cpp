/*
 * Checks the helpers for files, libraries, memory, hardware, network and random numbers against
 * the real system. File tests work in a temporary folder and compare results with the standard
 * library, system calls or known contents. Some change process-wide limits or signal handling for
 * a moment and put them back before they check anything. Several reuse a variable or list that is
 * already filled, to tell whether a call replaces or extends it.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/HardwareUtilities.h"
#include "quarnel/base/Library.h"
#include "quarnel/base/MemoryUtilities.h"
#include "quarnel/base/NetworkUtilities.h"
#include "quarnel/base/RandomDevice.h"
#include "quarnel/base/System.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

namespace quarnel::test {
namespace {

TEST(FileUtilities, NeverReplacesAFile) {
    const TemporaryDirectory folder;
    writeText(folder / "a", "1");
    writeText(folder / "b", "2");
    EXPECT_FALSE(FileUtilities::rename(folder / "a", folder / "b"));
    EXPECT_FALSE(FileUtilities::copyFile(folder / "a", folder / "b"));
    EXPECT_FALSE(FileUtilities::createDirectory(folder / "b"));
    EXPECT_EQ(readText(folder / "b"), "2");
    EXPECT_FALSE(FileUtilities::copyFile(folder.path(), folder / "c"));
    EXPECT_TRUE(FileUtilities::copyFile(folder / "a", folder / "c"));

    // Shared memory is normally another file system, where a plain rename is impossible and the
    // file has to be copied and then removed. The process number keeps test runs at the same time
    // apart.
    const std::string otherVolume = "/dev/shm/quarnel-test-" + std::to_string(::getpid());
    // Only root may give a file away, so other users keep their own number, and the check of the
    // owner after both moves still holds.
    const uid_t owner = ::geteuid() == 0 ? 12'345 : ::geteuid();
    ASSERT_EQ(::chown((folder / "c").c_str(), owner, -1), 0);
    EXPECT_TRUE(FileUtilities::rename(folder / "c", otherVolume));
    EXPECT_FALSE(FileUtilities::fileExists(folder / "c"));
    EXPECT_TRUE(FileUtilities::rename(otherVolume, folder / "d"));
    EXPECT_EQ(readText(folder / "d"), "1");
    struct stat status;
    ASSERT_EQ(::stat((folder / "d").c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, owner);
}

TEST(FileUtilities, TellsOfADiskThatFillsUpDuringACopy) {
    const TemporaryDirectory folder;
    writeFile(folder / "a", Bytes(100'000));
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    // Just the soft limit is lowered, because a process without privileges could not raise the
    // hard one again.
    const rlimit small{50'000, usual.rlim_max};
    // Writing past the limit sends this signal, which would end the process. When it is ignored,
    // the write fails with an error, much as on a full disk.
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const bool copied = FileUtilities::copyFile(folder / "a", folder / "b");
    setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, previous);
    EXPECT_FALSE(copied);
    // The part that was already copied must not stay behind.
    EXPECT_FALSE(FileUtilities::fileExists(folder / "b"));
}

TEST(FileUtilities, ListsNamesInOrder) {
    const TemporaryDirectory folder;
    // The list already holds a name that sorts after all the others. It stays first, so the new
    // names are sorted among themselves and appended.
    std::list<std::string> expected{"z"};
    for (int i = 100; i < 200; ++i) {
        expected.push_back("frame" + std::to_string(i));
        writeText(folder / expected.back(), "");
    }
    std::list<std::string> names{"z"};
    ASSERT_TRUE(FileUtilities::getFileList(names, folder.path()));
    EXPECT_EQ(names, expected);
}

TEST(FileUtilities, ListsAndTotalsWithoutFollowingLinks) {
    const TemporaryDirectory folder;
    // Backslashes work as separators, doubled ones count once, the slash at the end is harmless,
    // and missing parents are created.
    ASSERT_TRUE(FileUtilities::createDirectory(folder / "x\\12:30\\\\y/"));
    writeText(folder / "x/12:30/y/deep", "1234");
    writeText(folder / "C", "12");
    writeText(folder / "b", "1");
    std::filesystem::create_directory_symlink(folder.path(), folder / ".loop");
    // The first entry is the access time, the second the modification time, which is 29 February
    // 2000. The extra 999 nanoseconds are expected to be cut off, since the result has whole
    // microseconds.
    const timespec times[] = {{0, 0}, {951'782'400, 500'000'999}};
    ASSERT_EQ(::utimensat(AT_FDCWD, (folder / "b").c_str(), times, 0), 0);

    std::list<FileInformation> entries;
    EXPECT_FALSE(FileUtilities::getFileList(entries, folder / "missing", true, true));
    ASSERT_TRUE(FileUtilities::getFileList(entries, folder.path(), true, true));
    entries.sort(FileInformation::compareFilename);
    std::string order;
    for (const FileInformation& entry : entries) order += entry.getFilename() + ' ';
    // Directories come before files, and a link to a directory counts as one. Names are compared
    // without regard to case, or C would precede b.
    EXPECT_EQ(order, ".loop x b C ");
    const FileInformation& link = entries.front();
    EXPECT_TRUE(link.isDirectory());
    EXPECT_TRUE(link.isSymbolicLink());
    EXPECT_TRUE(link.isHidden());
    entries.sort(FileInformation::compareModificationTime);
    EXPECT_EQ(entries.front().getModificationTime(), Timestamp(2000, 2, 29, 0, 0, 0, 500'000'000));

    unsigned long long size = 0;
    unsigned int files = 0, directories = 0;
    FileUtilities::getDirectoryInformation(size, files, directories, folder.path(), false);
    // Without subfolders there are 2 + 1 bytes in two files, and the link and x as directories.
    // With them come the 4 bytes of the deep file and two more directories, which gives 7, 3 and
    // 4. The link is counted but not entered, or the totals would grow further.
    EXPECT_THAT(std::tuple(size, files, directories), testing::FieldsAre(3, 2, 2));
    FileUtilities::getDirectoryInformation(size, files, directories, folder.path(), true);
    EXPECT_THAT(std::tuple(size, files, directories), testing::FieldsAre(7, 3, 4));

    unsigned long long used = 0, available = 0;
    ASSERT_TRUE(FileUtilities::getDiskStatistics(folder.path(), size, used, available));
    EXPECT_EQ(size, std::filesystem::space(folder.path()).capacity / 1024);

    // Others write to the disk meanwhile, so this tells the two apart only by a large reserve.
    const auto space = std::filesystem::space(folder.path());
    // The reserve is the free space that ordinary users may not use, here in units of 1024 bytes.
    // Taking free for available would be wrong by the whole reserve, so half of it is tolerated,
    // but at least a million units.
    const double reserve = (static_cast<double>(space.free) - space.available) / 1024;
    EXPECT_NEAR(available, space.available / 1024, std::max(reserve / 2, 1e6));
    EXPECT_EQ(used, size - available);
}

TEST(FileUtilities, KnowsAbsolutePaths) {
    for (const char* path : {"C:/x", "C:\\x", "/x", "\\x", "\\\\host\\share", "///x", "/"}) {
        EXPECT_TRUE(FileUtilities::isPathAbsolute(path)) << path;
    }
    // A drive without a slash depends on that drive's current folder, and a host without a share
    // names no place yet.
    for (const char* path : {"C:x", "C:", "x/y", "//", "\\\\host", ""}) {
        EXPECT_FALSE(FileUtilities::isPathAbsolute(path)) << path;
    }
}

TEST(Library, HoldsOneLibraryAtATime) {
    Library library;
    EXPECT_FALSE(library.load(""));
    EXPECT_FALSE(library.load("libmissing.so"));
    EXPECT_FALSE(library.unload());
    ASSERT_TRUE(library.load("libm.so.6"));
    EXPECT_FALSE(library.load("libc.so.6"));
    // The refused second load must leave the first library usable. The cast has to match the
    // function's real signature.
    EXPECT_EQ(reinterpret_cast<double (*)(double)>(library.getMethod("sqrt"))(9), 3);
    EXPECT_TRUE(library.unload());
    EXPECT_EQ(library.getMethod("sqrt"), nullptr);
}

TEST(MemoryUtilities, ReflectsAndAligns) {
    // The bits are mirrored within the width of the type: 10110100 becomes 00101101.
    EXPECT_EQ(MemoryUtilities::reflect(std::uint8_t{0xB4}), 0x2D);
    EXPECT_EQ(MemoryUtilities::reflect(std::uint16_t{0x1021}), 0x8408);
    EXPECT_EQ(MemoryUtilities::reflect(0x04C11DB7u), 0xEDB88320u);
    // Three is not a power of two. The size of 5 below shows that it need not be a multiple of the
    // alignment.
    EXPECT_EQ(MemoryUtilities::allocateAlignedMemory(8, 3), nullptr);
    for (const unsigned int alignment : {1, 4096}) {
        void* const memory = MemoryUtilities::allocateAlignedMemory(5, alignment);
        EXPECT_TRUE(memory);
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(memory) % alignment, 0);
        MemoryUtilities::deallocateAlignedMemory(memory);
    }
}

TEST(System, DescribesTheMachine) {
    // The expected number is that of the processors this process may run on, which can be lower
    // than the number installed.
    EXPECT_EQ(HardwareUtilities::getNumberOfProcessors(),
              std::stoul(run({python(), "-c", "import os; print(len(os.sched_getaffinity(0)))"})));
    EXPECT_TRUE(std::filesystem::equivalent(getExecutableDirectory(), buildPath("tests")));
    std::list<std::string> addresses{"stale"};
    EXPECT_TRUE(NetworkUtilities::getMACAddresses(addresses));
    // The stale entry would not match, so the list must have been replaced. An empty list passes,
    // for machines without a network card.
    EXPECT_THAT(addresses, testing::Each(testing::MatchesRegex("([0-9a-f]{2}:){5}[0-9a-f]{2}")));
}

TEST(RandomDevice, GeneratesOnlyWhileBound) {
    RandomDevice device;
    unsigned long long first = 0, second = 0;
    EXPECT_FALSE(device.generate(first));
    EXPECT_TRUE(device.initialize(""));
    EXPECT_TRUE(device.initialize(device.getDeviceName()));
    EXPECT_TRUE(device.generate(first));
    EXPECT_TRUE(device.generate(second));
    // The lowest byte is left out, so two values that differ only there count as equal.
    EXPECT_NE(first >> 8, second >> 8);
    // A failed initialization also drops the device that was bound before.
    EXPECT_FALSE(device.initialize("unknown"));
    EXPECT_FALSE(device.generate(first));
}

}  // namespace
}  // namespace quarnel::test
