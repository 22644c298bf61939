/*
 * Locates a camera's capture by path and, if the project has recorded one, by checksum. The two
 * finders build candidate paths and let IsImported decide; they differ in whether the stored path
 * or the reference file's folder comes first.
 */
#include "capture/data/CapturePaths.h"

#include <algorithm>
#include <filesystem>
#include <iomanip>
#include <sstream>

#include "capture/data/CaptureFileInfo.h"

namespace Fenra::CapturePaths {

namespace fs = std::filesystem;

namespace {

bool IsImported(const VImageFileSpec& file, const std::string& path) {
    // An id of 0 means that none was recorded, so existence is enough. An unreadable file is
    // identified as 0, which cannot match a recorded id.
    return IsExistingFile(path) && (file.CaptureId == 0 || file.CaptureId == IdentifyCapture(path));
}

}  // namespace

bool IsExistingFile(const std::string& path) {
    std::error_code error;
    // Given an error code, `status` reports trouble there instead of throwing.
    const fs::file_status status = fs::status(path, error);
    return exists(status) && !is_directory(status);
}

std::optional<std::string> FindCapture(const VImageFileSpec& file,
                                       const std::string& referencePath) {
    if (IsImported(file, file.GetPath())) return file.GetPath();
    if (IsExistingFile(referencePath)) {
        std::string stored = file.FileSpec;
        std::ranges::replace(stored, '\\', '/');
        // `canonical` throws for a missing file, which the test above rules out.
        const fs::path behindLinks = fs::canonical(referencePath);
        for (const fs::path& reference : {fs::absolute(referencePath), behindLinks}) {
            fs::path tail;
            // From C:\old\day1\a.raw this tries a.raw, then day1/a.raw, then old/day1/a.raw.
            for (fs::path rest = stored; rest.has_filename(); rest = rest.parent_path()) {
                tail = tail.empty() ? rest.filename() : rest.filename() / tail;
                const fs::path found = reference.parent_path() / tail;
                if (IsImported(file, found)) return found;
            }
        }
    }
    return std::nullopt;
}

std::optional<std::string> FindLocalCapture(const VImageFileSpec& file,
                                            const std::string& referencePath) {
    // Without a separator the search gives npos, and adding 1 wraps to 0, which takes the whole
    // text.
    const std::string name = file.FileSpec.substr(file.FileSpec.find_last_of("/\\") + 1);
    const fs::path local = fs::path(referencePath).parent_path() / name;
    if (IsExistingFile(referencePath) && IsImported(file, local)) return local;
    return FindCapture(file, referencePath);
}

std::string Quoted(const std::string& path) {
    std::ostringstream text;
    // The default escape, a backslash, would double those in a Windows path.
    text << std::quoted(path, '"', '&');
    return text.str();
}

}  // namespace Fenra::CapturePaths
