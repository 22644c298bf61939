/*
 * Replaces files, often as a user who does not own them, and checks contents, owner, group, mode
 * and leftovers. Such attempts run in a forked child that gives up root, so its lost rights,
 * limits and changed flags end with it, and the parent inspects the files afterwards. Without root
 * the same calls run as the current user, and owners are not compared.
 */
#include "libs/files/ReplaceFile.h"

#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <filesystem>
#include <functional>
#include <ostream>

#include "libs/files/Drafts.h"
#include "tests/support/Files.h"
#include "tests/support/TemporaryDirectory.h"

// Cleared only in a forked child, so that the parent and later tests keep it true.
bool canReserveRoom = true;

/// In place of the system's, so that the disk can be one that lacks it.
extern "C" int fallocate(int file, int mode, off_t start, off_t length) {
    // Asks the kernel directly, as a call of fallocate by name would come back here.
    if (canReserveRoom) return syscall(SYS_fallocate, file, mode, start, length);
    errno = EOPNOTSUPP;
    return -1;
}

namespace quarnel::test {
namespace {

constexpr uid_t kOwner = 12'345;
constexpr gid_t kGroup = 23'456;
constexpr uid_t kColleague = 65'534;

const bool isRoot = geteuid() == 0;

/// Whether a colleague who is in these groups succeeds. Who runs the tests without being root is
/// the colleague, and has no others.
bool asColleague(const std::vector<gid_t>& groups, const std::function<bool()>& action) {
    const int child = fork();
    if (child == 0) {
        // The order matters: once setuid has given root up, setgroups and setgid would be refused.
        const bool isReady = !isRoot || (setgroups(groups.size(), groups.data()) == 0 &&
                                         setgid(kColleague) == 0 && setuid(kColleague) == 0);
        try {
            // Leaves without unwinding, so that the child neither deletes the parent's temporary
            // directories nor goes on with its tests.
            _exit(isReady && action() ? 0 : 1);
        } catch (const std::exception& error) {
            fprintf(stderr, "%s\n", error.what());
        }
        _exit(1);
    }
    int status = -1;
    return waitpid(child, &status, 0) == child && status == 0;
}

TEST(ReplaceFile, LeavesFilesToTheirUsers) {
    // The owner afterwards tells how the file was written: the colleague cannot give files away,
    // so kColleague means a new file and kOwner the old one, rewritten. At 0646 a new file would
    // turn the members of kGroup into others, who may write, so the old one has to stay.
    const struct {
        const char* description;
        mode_t folder, file;
        std::vector<gid_t> groups;
        uid_t ownerAfterwards;
        gid_t groupAfterwards;
    } cases[] = {
        {"a shared project", 0777, 0666, {kGroup}, kColleague, kGroup},
        {"everybody's file", 0777, 0666, {}, kColleague, kColleague},
        {"a file that its group may only read", 0777, 0646, {}, kOwner, kGroup},
        {"a sticky folder", 01777, 0666, {kGroup}, kOwner, kGroup},
        {"a closed folder", 0555, 0666, {kGroup}, kOwner, kGroup},
    };
    for (const auto& [description, mode, fileMode, groups, owner, group] : cases) {
        SCOPED_TRACE(description);
        const TemporaryDirectory folder;
        const TemporaryDirectory temporary;
        const std::string path = folder / "project";
        // Longer than `new`, so that a rewrite which did not cut the file would leave `newh
        // older`.
        writeText(path, "much older");
        ASSERT_EQ(chmod(path.c_str(), fileMode), 0);
        ASSERT_EQ(chmod(temporary.path().c_str(), 0777), 0);
        ASSERT_EQ(chmod(folder.path().c_str(), mode), 0);
        ASSERT_TRUE(!isRoot || chown(path.c_str(), kOwner, kGroup) == 0);
        setenv("TMPDIR", temporary.path().c_str(), 1);
        EXPECT_TRUE(asColleague(groups, [&] {
            files::replaceFile(path, [](std::ostream& out) { return !!(out << "new"); });
            return true;
        }));
        unsetenv("TMPDIR");
        // Opens the folder again, or it could not be emptied without root.
        chmod(folder.path().c_str(), 0755);

        EXPECT_EQ(readText(path), "new");
        struct stat status;
        ASSERT_EQ(stat(path.c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & ACCESSPERMS, fileMode);
        EXPECT_TRUE(!isRoot || (status.st_uid == owner && status.st_gid == group));
        const std::filesystem::directory_iterator entries(folder.path());
        EXPECT_EQ(std::distance(begin(entries), end(entries)), 1);
        EXPECT_TRUE(std::filesystem::is_empty(temporary.path()));
    }
}

TEST(ReplaceFile, PutsADraftInPlaceOfAFileThatCannotBeWritten) {
    const TemporaryDirectory folder;
    const std::string path = folder / "file";
    writeText(path, "old");
    ASSERT_EQ(chmod(path.c_str(), 0444), 0);
    ASSERT_EQ(chmod(folder.path().c_str(), 0777), 0);
    EXPECT_TRUE(asColleague({}, [&] {
        writeText(folder / "draft", "new");
        return files::putInPlace(folder / "draft", path);
    }));
    EXPECT_EQ(readText(path), "new");
}

TEST(ReplaceFile, AFullDiskThatCannotReserveRoomLeavesTheOldContents) {
    const TemporaryDirectory folder, temporary;
    const std::string path = folder / "file", draft = temporary / "draft";
    writeText(path, "old");
    writeText(draft, "longer");
    ASSERT_EQ(chmod(path.c_str(), 0666), 0);
    ASSERT_EQ(chmod(temporary.path().c_str(), 0755), 0);
    ASSERT_EQ(chmod(folder.path().c_str(), 0555), 0);
    const auto putInPlace = [&](rlim_t room) {
        return asColleague({}, [&] {
            canReserveRoom = false;
            // Going past the limit raises SIGXFSZ, which would kill the child; when it is ignored,
            // the write fails with an error instead.
            std::signal(SIGXFSZ, SIG_IGN);
            const rlimit limit{room, room};
            return setrlimit(RLIMIT_FSIZE, &limit) == 0 && files::putInPlace(draft, path);
        });
    };
    // `longer` has 6 bytes, so 5 is one too few. The closed folder allows no new file, so the old
    // contents have to survive in the very file that was to be written.
    EXPECT_FALSE(putInPlace(5));
    EXPECT_EQ(readText(path), "old");
    EXPECT_TRUE(putInPlace(6));
    EXPECT_EQ(readText(path), "longer");
    chmod(folder.path().c_str(), 0755);
}

TEST(ReplaceFile, KeepsTheOwnerWhereThatIsAllowed) {
    const TemporaryDirectory folder;
    const std::string path = folder / "project";
    writeText(path, "old");
    ASSERT_TRUE(!isRoot || chown(path.c_str(), kOwner, kGroup) == 0);
    ASSERT_EQ(chmod(path.c_str(), 0640), 0);
    // Nobody gives up root here, and root can hand a new file back to its owner. The length of 3
    // leaves out the terminating zero.
    files::replaceFile(path, std::as_bytes(std::span("new", 3)));
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(readText(path), "new");
    EXPECT_EQ(status.st_mode & ACCESSPERMS, 0640);
    EXPECT_TRUE(!isRoot || (status.st_uid == kOwner && status.st_gid == kGroup));
}

}  // namespace
}  // namespace quarnel::test
