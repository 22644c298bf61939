#include "core/src/base/sliced/Maintenance.h"

#include <chrono>
#include <filesystem>
#include <ranges>
#include <set>
#include <span>
#include <thread>

#include "core/src/base/files/File.h"
#include "core/src/base/sliced/SliceList.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/Logger.h"

namespace quarnel::sliced {
namespace {

using namespace std::chrono_literals;

/// On a shared volume another machine may hold a file for a moment.
bool retry(int attempts, std::chrono::milliseconds pause, const auto& operation) {
    for (; attempts > 0; --attempts) {
        if (operation()) return true;
        std::this_thread::sleep_for(pause);
    }
    return false;
}

bool removeFile(const std::string& path) {
    return retry(10, 1ms, [&] { return std::remove(path.c_str()) == 0; });
}

bool closeGap(const SliceList& slices, unsigned int gap) {
    for (; slices.contains(gap + 1); ++gap) {
        const auto moveUp = [&] {
            return FileUtilities::rename(slices.path(gap + 1), slices.path(gap));
        };
        if (!retry(10, 1ms, moveUp)) return false;
    }
    return true;
}

void logMove(const std::string& message) {
    Logger::log("SlicedFile", "move", message);
}

bool isSameFile(const std::string& a, const std::string& b) {
    std::error_code error;
    return std::filesystem::equivalent(a, b, error);
}

struct Transfer {
    std::string from;
    std::string to;
};

struct MovePlan {
    Entries entries;
    std::vector<Transfer> transfers;
};

/// Adds `filename` to `taken`, with a counter in it if it is there already.
std::string claimName(std::set<std::string>& taken, std::string filename) {
    const NameParts parts(filename);
    for (unsigned int counter = 0; !taken.insert(filename).second; ++counter) {
        filename = createFilename("", parts.name, parts.extension, std::to_string(counter));
    }
    return filename;
}

bool planMove(MovePlan& plan, const SliceList& slices, const std::string& storedDirectory,
              const std::string& location) {
    std::set<std::string> taken;
    for (unsigned int number = 0; slices.contains(number); ++number) {
        const std::string from = slices.path(number);
        const std::string oldName = from.substr(from.find_last_of("/\\") + 1);
        if (oldName.empty()) return failMove("Failed to get file directory (" + from + ").");

        const std::string name = claimName(taken, oldName);
        const std::string to = join(location, name);
        plan.entries.push_back({join(storedDirectory, name), slices.entries()[number].length});
        if (!isSameFile(from, to)) plan.transfers.push_back({from, to});
    }
    return true;
}

void undo(std::span<const Transfer> transfers) {
    for (const auto& [from, to] : transfers | std::views::reverse) FileUtilities::rename(to, from);
}

bool transferAll(std::span<const Transfer> transfers) {
    for (std::size_t done = 0; done < transfers.size(); ++done) {
        const Transfer& next = transfers[done];
        if (!retry(11, 10ms, [&] { return FileUtilities::rename(next.from, next.to); })) {
            undo(transfers.first(done));
            return failMove("Failed to move file: " + next.from + " -> " + next.to);
        }
    }
    return true;
}

void removeVacatedDirectories(std::span<const Transfer> transfers) {
    std::set<std::string> directories;
    for (const Transfer& transfer : transfers) directories.insert(getDirectory(transfer.from));
    // Each pass may empty the parents of what it removes.
    while (std::erase_if(directories, FileUtilities::removeDirectory) > 0) {
    }
}

}  // namespace

bool removeAll(const Layout& layout) {
    const SliceList slices(layout);
    if (!slices.isReadable()) return false;
    bool removed = true;
    for (unsigned int number = 0; slices.contains(number); ++number) {
        const std::string path = slices.path(number);
        if (FileUtilities::fileExists(path) && !removeFile(path)) removed = false;
    }
    FileUtilities::removeDirectory(layout.sliceDirectory);
    if (layout.master && !removeFile(layout.filename)) removed = false;
    return removed;
}

bool removeSlice(const Layout& layout, unsigned int number, unsigned long long& length) {
    const SliceList slices(layout);
    if (number == 0 && !FileUtilities::fileExists(slices.path(1))) return false;
    const std::string path = slices.path(number);
    if (!FileUtilities::getFileLength(length, path)) return false;
    if (!layout.master) return removeFile(path) && closeGap(slices, number);

    // The entry goes first: a kill in between then leaves a stray file, and no hole.
    Entries remaining = slices.entries();
    remaining.erase(remaining.begin() + number);
    if (!rewriteEntries(layout.filename, remaining) &&
        !blankEntry(layout.filename, slices.entries()[number].name)) {
        return false;
    }
    if (removeFile(path)) return true;
    rewriteEntries(layout.filename, slices.entries());
    return false;
}

bool moveAll(Layout& layout, const std::string& masterFilename, const std::string& sliceDirectory) {
    const SliceList slices(layout);
    if (!slices.isReadable()) return failMove("Failed to read slice filenames from master file.");
    const bool keepsMaster = isSameFile(layout.filename, masterFilename);
    // What another master file lists could not be put in order again.
    const bool isTaken = !keepsMaster && files::length(masterFilename).value_or(0) > 0;
    files::Replacement master(masterFilename);
    if (isTaken || !master.isOpen()) {
        return failMove("Failed to open new master file: " + masterFilename);
    }

    const std::string location = besideMaster(masterFilename, sliceDirectory);
    const std::string writeFailure = "Failed to write to new master file: " + masterFilename;
    MovePlan plan;
    if (!planMove(plan, slices, sliceDirectory, location)) return false;
    if (!isStorable(sliceDirectory) || !master.stage(formatEntries(plan.entries))) {
        return failMove(writeFailure);
    }
    if (!files::createDirectories(location)) {
        return failMove("Failed to create new slice directory: " + location);
    }
    if (!transferAll(plan.transfers)) return false;
    if (!master.commit()) {
        undo(plan.transfers);
        return failMove(writeFailure);
    }

    if (!keepsMaster && std::remove(layout.filename.c_str()) != 0) {
        logMove("Warning: Failed to remove old master file: " + layout.filename);
    }
    removeVacatedDirectories(plan.transfers);
    layout.filename = masterFilename;
    layout.sliceDirectory = location;
    return true;
}

bool failMove(const std::string& message) {
    logMove(message);
    return false;
}

}  // namespace quarnel::sliced
