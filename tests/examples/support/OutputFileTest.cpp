#include "examples/support/OutputFile.h"

#include <gtest/gtest.h>
#include <sys/statvfs.h>

#include <cerrno>
#include <cstdio>

#include "tests/support/Files.h"
#include "tests/support/TemporaryDirectory.h"

unsigned long room = 0;

/// In place of the system's, as on a disk with little room. The standard library must see it.
extern "C" [[gnu::visibility("default")]] int statvfs(const char*,
                                                      struct statvfs* status) noexcept {
    *status = {.f_bsize = 1, .f_frsize = 1, .f_bavail = room};
    return 0;
}

/// The same, as in a sticky folder with another user's file.
extern "C" int rename(const char*, const char*) noexcept {
    errno = EPERM;
    return -1;
}

namespace quarnel::test {
namespace {

TEST(OutputFile, OverwritesAFileOnlyWhereThereIsRoom) {
    const TemporaryDirectory folder;
    const std::string path = folder / "file";
    writeText(path, "old");
    const auto overwrite = [&] {
        OutputFile file(path);
        file << "longer";
        file.finish();
    };
    room = 2;
    EXPECT_THROW(overwrite(), std::exception);
    EXPECT_EQ(readText(path), "old");
    room = 3;
    overwrite();
    EXPECT_EQ(readText(path), "longer");
}

}  // namespace
}  // namespace quarnel::test
