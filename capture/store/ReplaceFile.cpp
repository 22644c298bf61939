/*
 * Replaces a file's contents in one step: the bytes go to a draft in the same directory, are
 * forced to disk, and the draft is renamed over the target. Until the rename the old file is
 * untouched, and a file operation that fails throws a std::system_error.
 */
#include "capture/store/ReplaceFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <random>

namespace Fenra::Store {
namespace {

namespace fs = std::filesystem;

[[noreturn]] void Fail(int code = errno) {
    throw std::system_error(code, std::generic_category());
}

/// A new file beside another, which goes away again unless it has been renamed.
class VDraft {
public:
    explicit VDraft(const fs::path& neighbour)
        : m_Path(neighbour.parent_path() / (".saving-" + std::to_string(std::random_device()()))),
          m_Descriptor(open(m_Path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666)) {
        // Throwing here skips the destructor, so a file that already had this name, which O_EXCL
        // refuses, is not deleted.
        if (m_Descriptor < 0) Fail();
    }
    VDraft(const VDraft&) = delete;

    ~VDraft() {
        close(m_Descriptor);
        unlink(m_Path.c_str());
    }

    const fs::path& GetPath() const { return m_Path; }

    void WriteToDisk(std::span<const std::byte> bytes) {
        while (!bytes.empty()) {
            // A write may take only a part, such as 60 of 100 bytes; the loop then goes on with
            // the other 40. An interrupted one is repeated.
            const ssize_t written = write(m_Descriptor, bytes.data(), bytes.size());
            if (written < 0 && errno != EINTR) Fail();
            if (written > 0) bytes = bytes.subspan(written);
        }
        if (fsync(m_Descriptor) != 0) Fail();
    }

private:
    fs::path m_Path;
    int m_Descriptor;
};

}  // namespace

void ReplaceFile(const std::string& fileName, std::span<const std::byte> contents) {
    // Links are resolved first, so that the rename replaces the file they lead to and not the
    // link.
    const fs::path path = fs::weakly_canonical(fs::absolute(fileName));
    const fs::file_status old = fs::status(path);
    // Renaming would replace a device or a protected file just as well.
    if (fs::exists(old) && !fs::is_regular_file(old)) Fail(EINVAL);
    if (fs::exists(old) && access(path.c_str(), W_OK) != 0) Fail();

    VDraft draft(path);
    if (fs::exists(old)) fs::permissions(draft.GetPath(), old.permissions());
    draft.WriteToDisk(contents);
    fs::rename(draft.GetPath(), path);
}

}  // namespace Fenra::Store
