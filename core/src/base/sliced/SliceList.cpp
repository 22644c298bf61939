#include "core/src/base/sliced/SliceList.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "quarnel/base/FileUtilities.h"

namespace quarnel::sliced {

namespace {

/// Of a numbered slice: the file at `path` or, when that is empty, the open one.
std::string identityOf(int descriptor, const char* path) {
    // A new file may get the inode of a removed one, but not its time of birth.
    struct statx status;
    if (::statx(descriptor, path, AT_EMPTY_PATH, STATX_INO | STATX_BTIME, &status) != 0) return {};
    return std::to_string(status.stx_ino) + ' ' + std::to_string(status.stx_btime.tv_sec) + ' ' +
           std::to_string(status.stx_btime.tv_nsec);
}

}  // namespace

void SliceList::refresh() {
    if (!_layout.master) {
        _firstNumber = 0;
        if (!contains(0) && contains(1)) _firstNumber = 1;
        return;
    }
    // Taken before the reading, so that a change during it is seen the next time.
    const auto version = files::version(_layout.filename);
    if (version && version == _masterVersion && !isFirstMissing()) return;
    _masterVersion = version;

    auto entries = readEntries(_layout.filename);
    _readable = entries.has_value();
    _entries = std::move(entries).value_or(Entries());
    const auto first = std::ranges::find_if(_entries, [&](const Entry& entry) {
        return FileUtilities::fileExists(resolve(_layout.filename, entry.name));
    });
    if (first != _entries.end()) _entries.erase(_entries.begin(), first);
}

bool SliceList::isFirstMissing() const {
    return !_entries.empty() && !FileUtilities::fileExists(path(0));
}

bool SliceList::contains(unsigned int number) const {
    return _layout.master ? number < _entries.size() : FileUtilities::fileExists(path(number));
}

unsigned int SliceList::count() const {
    unsigned int count = 0;
    while (contains(count)) ++count;
    return count;
}

std::string SliceList::path(unsigned int number) const {
    if (!_layout.master) return _layout.numberedPath(_firstNumber + number);
    return contains(number) ? resolve(_layout.filename, _entries[number].name) : std::string();
}

std::optional<unsigned long long> SliceList::size(unsigned int number) const {
    if (number < _entries.size() && _entries[number].length) return _entries[number].length;
    return files::length(path(number));
}

std::string SliceList::identity(unsigned int number) const {
    if (!_layout.master) return identityOf(AT_FDCWD, path(number).c_str());
    return contains(number) ? _entries[number].name : std::string();
}

std::string SliceList::identity(unsigned int number, const files::File& file) const {
    if (_layout.master) return identity(number);
    return file ? identityOf(::fileno(file.get()), "") : std::string();
}

std::vector<unsigned long long> SliceList::sizes() const {
    std::vector<unsigned long long> sizes;
    while (const auto next = size(sizes.size())) sizes.push_back(*next);
    return sizes;
}

}  // namespace quarnel::sliced
