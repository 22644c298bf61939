/*
 * Checks paths, lists, creates and moves files, and finds the processes that have a file open.
 * File system errors are taken as error codes and turned into results: false, an incomplete
 * listing or a placeholder. Listing by extension and the search through `/proc` share one
 * directory reader, which keeps the entries found before an error.
 */
#include "capture/utils/FileSystem.h"

#include <strings.h>

#include <algorithm>
#include <filesystem>
#include <ranges>
#include <string_view>

namespace fs = std::filesystem;

namespace UtilsIO {
namespace {

/// Appends a directory's entries; false when the listing is incomplete.
bool ListDirectory(const fs::path& directory, std::vector<fs::path>& entries) {
    std::error_code error;
    for (fs::directory_iterator entry(directory, error), end; !error && entry != end;
         entry.increment(error)) {
        entries.push_back(entry->path());
    }
    return !error;
}

// Compares the links in the process's descriptor directory with the file. A directory that cannot
// be read yields no entries and therefore false.
bool HoldsFile(const fs::path& process, const fs::path& file) {
    std::vector<fs::path> descriptors;
    ListDirectory(process / "fd", descriptors);
    return std::ranges::any_of(descriptors, [&](const fs::path& descriptor) {
        std::error_code error;
        return fs::read_symlink(descriptor, error) == file;
    });
}

}  // namespace

bool IsLogicalDrive(const std::string& text) {
    return text == "/";
}

bool IsValidPathComponent(const std::string& text) {
    constexpr std::string_view kReserved = R"(":*<>?\/|)";
    // Unsigned, so that the bytes of non-ASCII UTF-8 characters are not negative and mistaken for
    // control characters.
    return !text.empty() && std::ranges::none_of(text, [&](unsigned char character) {
        return character < ' ' || kReserved.find(character) != std::string_view::npos;
    });
}

bool ValidatePath(const std::string& path, std::string& validated) {
    std::string normal = path;
    std::ranges::replace(normal, '\\', '/');
    // An empty path is refused here too, before the first character is skipped below.
    if (!IsLogicalDrive(normal.substr(0, 1))) return false;
    // Backslashes count as separators, so `\data\a` becomes `/data/a`. A doubled or trailing slash
    // gives an empty component and is refused, while `/` alone has no components and passes.
    for (const auto component : std::views::split(std::string_view(normal).substr(1), '/')) {
        if (!IsValidPathComponent({component.begin(), component.end()})) return false;
    }
    validated = std::move(normal);
    return true;
}

bool ListFilesWithExtension(const std::string& directory, std::vector<std::string>& files,
                            const std::string& extension, bool namesOnly, bool dropExtension) {
    std::vector<fs::path> entries;
    bool complete = ListDirectory(directory, entries);
    // Directory iteration has no defined order; sorting makes the result repeatable.
    std::ranges::sort(entries);
    for (const fs::path& entry : entries) {
        // The extension includes its dot and matches in either case: `.obj` finds `scan.OBJ`.
        if (strcasecmp(entry.extension().c_str(), extension.c_str()) != 0) continue;
        std::error_code error;
        const bool isDirectory = fs::is_directory(entry, error);
        // An entry whose type cannot be determined is left out and makes the result false, but the
        // others are still delivered.
        if (error) complete = false;
        if (error || isDirectory) continue;

        // The entry's own spelling of the extension, or the name would not open.
        fs::path name = namesOnly ? entry.filename() : entry;
        files.push_back(dropExtension ? name.replace_extension() : name);
    }
    return complete;
}

bool CreateDirectories(const std::string& path) {
    std::error_code error;
    fs::create_directories(path, error);
    // Judged by existence, because creating a directory that is already there reports that nothing
    // was created.
    return fs::exists(path, error);
}

bool MoveFileReplacing(const std::string& source, const std::string& destination, bool overwrite) {
    std::error_code error;
    // Looks at the link itself, so even a dangling symbolic link counts as an existing
    // destination.
    if (!overwrite && fs::exists(fs::symlink_status(destination, error))) return false;
    fs::rename(source, destination, error);
    // Renaming between two hard links of one file succeeds without doing anything; the source is
    // then still there, and the result is false.
    return !error && !fs::exists(source, error);
}

std::vector<std::string> FindProcessesHoldingFile(const std::string& path) {
    std::error_code error;
    // The links under `/proc` hold resolved, absolute paths, so the name has to be resolved in the
    // same way. A missing file has no holders.
    const fs::path file = fs::canonical(path, error);
    if (error) return {};

    std::vector<fs::path> processes;
    ListDirectory("/proc", processes);
    std::vector<std::string> programs;
    for (const fs::path& process : processes) {
        // Process directories are those named by digits alone.
        const bool isProcess =
            process.filename().string().find_first_not_of("0123456789") == std::string::npos;
        if (!isProcess || !HoldsFile(process, file)) continue;
        const fs::path program = fs::read_symlink(process / "exe", error);
        // One entry per process, however many descriptors it has on the file; a program running
        // twice appears twice.
        programs.push_back(error ? "unknown process" : program.string());
    }
    return programs;
}

}  // namespace UtilsIO
