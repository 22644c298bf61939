#include "libs/files/ReplaceFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

#include "libs/files/Drafts.h"

namespace quarnel::files {
namespace {

namespace fs = std::filesystem;

[[noreturn]] void Fail(int code = errno) {
    throw std::system_error(code, std::generic_category());
}

constexpr std::string_view kDraftPrefix = ".saving-";

/// Not by `flock`: HDF5 locks what it reads, and would fail until this lock is gone.
bool LockWhole(int descriptor, int command) {
    struct flock lock = {};
    lock.l_type = F_WRLCK;
    return fcntl(descriptor, command, &lock) == 0;
}

bool IsDraftName(std::string_view name) {
    return name.starts_with(kDraftPrefix) &&
           std::ranges::all_of(name.substr(kDraftPrefix.size()),
                               [](char c) { return c >= '0' && c <= '9'; });
}

/// A new file beside another, which goes away again unless it has been renamed. It is locked, which
/// tells it from those that killed processes left.
class VDraft {
public:
    explicit VDraft(const fs::path& neighbour)
        : m_Path(neighbour.parent_path() /
                 (std::string(kDraftPrefix) + std::to_string(std::random_device()()))) {
        do {
            m_Descriptor = open(m_Path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
            if (m_Descriptor < 0) Fail();
        } while (!Lock());
    }
    VDraft(const VDraft&) = delete;

    ~VDraft() {
        close(m_Descriptor);
        unlink(m_Path.c_str());
    }

    const fs::path& GetPath() const { return m_Path; }

    void Write(std::span<const std::byte> bytes) {
        if (!writeAll(m_Descriptor, bytes)) Fail();
    }

    void WaitForDisk() {
        if (fsync(m_Descriptor) != 0) Fail();
    }

private:
    /// False, with the file closed, if another process removed it just before.
    bool Lock() {
        struct stat status = {};
        LockWhole(m_Descriptor, F_OFD_SETLKW);
        if (fstat(m_Descriptor, &status) != 0 || status.st_nlink > 0) return true;
        close(m_Descriptor);
        return false;
    }

    fs::path m_Path;
    int m_Descriptor = -1;
};

void RemoveAbandonedDrafts(const fs::path& folder) {
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        if (!IsDraftName(entry->path().filename().native())) continue;
        const int draft = open(entry->path().c_str(), O_RDWR | O_NOFOLLOW | O_CLOEXEC);
        if (draft < 0) continue;
        if (LockWhole(draft, F_OFD_SETLK)) unlink(entry->path().c_str());
        close(draft);
    }
}

/// Where a write to the path goes, even if there is nothing yet.
fs::path FollowLinks(fs::path path) {
    constexpr int kMostLinks = 40;
    for (int links = 0; fs::is_symlink(path); ++links) {
        if (links == kMostLinks) Fail(ELOOP);
        path = path.parent_path() / fs::read_symlink(path);
    }
    return path;
}

void ReplaceBy(const std::string& fileName, auto fill) {
    const fs::path path = FollowLinks(fs::absolute(fileName));
    const fs::file_status old = fs::status(path);
    // Renaming would replace a device or a protected file just as well.
    if (fs::exists(old) && !fs::is_regular_file(old)) Fail(EINVAL);
    if (fs::exists(old) && access(path.c_str(), W_OK) != 0) Fail();

    VDraft draft(draftNeighbour(path));
    std::error_code ignored;  // Some network storage has no permissions.
    if (fs::exists(old)) fs::permissions(draft.GetPath(), old.permissions(), ignored);
    fill(draft);
    draft.WaitForDisk();
    if (!putInPlace(draft.GetPath(), path)) Fail();
    RemoveAbandonedDrafts(draft.GetPath().parent_path());
}

}  // namespace

void replaceFile(const std::string& fileName, std::span<const std::byte> contents) {
    ReplaceBy(fileName, [&](VDraft& draft) { draft.Write(contents); });
}

void replaceFile(const std::string& fileName, const std::function<bool(std::ostream&)>& write) {
    std::error_code error;
    if (fs::is_other(fileName, error)) {  // such as a pipe
        std::ofstream out(fileName, std::ios::binary);
        if (!out) Fail();
        if (!write(out) || !out.flush()) Fail(EIO);
        return;
    }
    ReplaceBy(fileName, [&](const VDraft& draft) {
        std::ofstream out(draft.GetPath(), std::ios::binary);
        if (!write(out) || !out.flush()) Fail(EIO);
    });
}

}  // namespace quarnel::files
