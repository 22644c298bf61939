#include "core/src/strell/server/state/FolderClaim.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

namespace quarnel::strell {

Claim claimFolder(const std::string& folder) {
    // The servers of one process share the lock, since they can share their `ArchiveManager`.
    static std::mutex mutex;
    static std::map<std::filesystem::path, std::weak_ptr<void>> claims;
    const std::lock_guard lock(mutex);
    std::error_code ignored;
    std::weak_ptr<void>& known = claims[std::filesystem::weakly_canonical(folder, ignored)];
    if (Claim shared = known.lock()) return shared;

    // It ends with the process, however that ends.
    const int descriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const auto close = [descriptor](void*) {
        if (descriptor >= 0) ::close(descriptor);
    };
    const Claim claim(&known, close);
    // Some network file systems have no such locks.
    if (flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return nullptr;
    known = claim;
    return claim;
}

}  // namespace quarnel::strell
