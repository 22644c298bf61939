/*
 * Keeps the list of slices that were cut from the front of an archive while its annotations still
 * have to follow. The list is mirrored in an append-only note, in which the last line on a slice
 * wins: add() writes the line before the slice goes, noteLastOffset() repeats it with an offset,
 * and finish() or a failed removal strikes it. The constructor replays a note that it finds. One
 * mutex guards both, but add() lets go of it while the slice is being removed.
 */
#include "core/src/strell/database/archives/PendingCuts.h"

#include <algorithm>
#include <ranges>
#include <sstream>

#include "core/src/base/files/File.h"
#include "libs/text/Number.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/SlicedFile.h"

namespace quarnel::strell {

namespace {

constexpr char kSuffix[] = ".cut";

/// Those that are listed and on the disk.
std::list<std::string> slicesOf(const std::string& masterFilename) {
    std::list<std::string> paths;
    SlicedFile::getFilenames(paths, masterFilename);
    while (!paths.empty() && !FileUtilities::fileExists(paths.front())) paths.pop_front();
    return paths;
}

/// The counterpart of `PendingCuts::write`.
PendingCuts::Cut parse(const std::string& line) {
    std::istringstream fields(line);
    fields.imbue(std::locale::classic());
    PendingCuts::Cut cut;
    std::string lastOffset;
    fields >> cut.length >> lastOffset;
    cut.lastOffset = parseNumber<unsigned long long>(lastOffset);
    // Skips the one blank after the offset and takes the rest of the line, so that a path with
    // blanks survives.
    std::getline(fields.ignore(), cut.slice);
    return cut;
}

}  // namespace

PendingCuts::PendingCuts(const std::string& masterFilename)
    : _masterFilename(masterFilename), _path(masterFilename + kSuffix) {
    const auto note = files::readAll(_path);
    if (!note) return;
    std::istringstream lines(*note);
    // The last line on a slice counts, and one without its end was not finished.
    for (std::string line; std::getline(lines, line) && !lines.eof();) {
        Cut cut = parse(line);
        const auto known = std::ranges::find(_cuts, cut.slice, &Cut::slice);
        (known == _cuts.end() ? _cuts.emplace_back() : *known) = std::move(cut);
    }

    const auto slices = slicesOf(masterFilename);
    // A struck cut has length zero. A slice that is still there was never removed, so the
    // annotations must not move for it.
    std::erase_if(_cuts, [&](const Cut& cut) {
        return cut.length == 0 || slices.empty() || std::ranges::count(slices, cut.slice) > 0;
    });
    for (const Cut& cut : _cuts) std::remove(cut.slice.c_str());
    if (_cuts.empty()) std::remove(_path.c_str());
}

bool PendingCuts::add(const RemoveSlice& removeFirstSlice) {
    const auto slices = slicesOf(_masterFilename);
    Cut cut;
    if (!slices.empty()) cut = {slices.front(), files::length(slices.front()).value_or(0)};
    std::unique_lock lock(_mutex);
    // While the lock is open, finish() may empty the list. This flag keeps strike() from deleting
    // the note along with the line just written.
    _isAdding = true;
    write(cut);
    lock.unlock();

    const bool isGone = removeFirstSlice(cut.length);
    lock.lock();
    _isAdding = false;
    if (isGone) {
        _cuts.push_back(cut);
    } else {
        strike(cut.slice);
    }
    return isGone;
}

void PendingCuts::add(unsigned long long length) {
    const std::lock_guard lock(_mutex);
    write(_cuts.emplace_back(Cut{"", length}));
}

std::optional<PendingCuts::Cut> PendingCuts::get(std::size_t index) const {
    const std::lock_guard lock(_mutex);
    return index < _cuts.size() ? std::optional(*std::next(_cuts.begin(), index)) : std::nullopt;
}

unsigned long long PendingCuts::startAfter(std::size_t cuts) const {
    const std::lock_guard lock(_mutex);
    // With 100 bytes finished and cuts of 40 and 60 pending, startAfter(1) gives 140.
    unsigned long long start = _finishedLength;
    for (const Cut& cut : _cuts | std::views::take(cuts)) start += cut.length;
    return start;
}

void PendingCuts::noteLastOffset(unsigned long long offset) {
    const std::lock_guard lock(_mutex);
    _cuts.front().lastOffset = offset;
    write(_cuts.front());
}

void PendingCuts::finish() {
    const std::lock_guard lock(_mutex);
    const std::string slice = _cuts.front().slice;
    // The length moves from the list to the total, so start() stays the same. A cut must be
    // pending.
    _finishedLength += _cuts.front().length;
    _cuts.pop_front();
    strike(slice);
}

void PendingCuts::clear() {
    const std::lock_guard lock(_mutex);
    _cuts.clear();
    strike("");
}

void PendingCuts::write(const Cut& cut) const {
    // The dash fills the field, so that parse() still finds the slice in third place.
    const std::string lastOffset = cut.lastOffset ? std::to_string(*cut.lastOffset) : "-";
    if (const files::File note = files::open(_path, "a")) {
        files::write(note, std::to_string(cut.length) + ' ' + lastOffset + ' ' + cut.slice + '\n');
    }
}

void PendingCuts::strike(const std::string& slice) const {
    if (_cuts.empty() && !_isAdding) {
        std::remove(_path.c_str());
    } else {
        write({slice});
    }
}

}  // namespace quarnel::strell
