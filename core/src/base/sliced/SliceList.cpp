#include "core/src/base/sliced/SliceList.h"

#include <algorithm>

#include "core/src/base/files/File.h"
#include "quarnel/base/FileUtilities.h"

namespace quarnel::sliced {

SliceList::SliceList(const Layout& layout) : _layout(layout) {
    if (!layout.master) {
        if (!contains(0) && contains(1)) _firstNumber = 1;
        return;
    }
    auto entries = readEntries(layout.filename);
    _readable = entries.has_value();
    if (entries) _entries = std::move(*entries);

    const auto first = std::ranges::find_if(_entries, [&](const Entry& entry) {
        return FileUtilities::fileExists(resolve(layout.filename, entry.name));
    });
    if (first != _entries.end()) _entries.erase(_entries.begin(), first);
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

std::vector<unsigned long long> SliceList::sizes() const {
    std::vector<unsigned long long> sizes;
    while (const auto next = size(sizes.size())) sizes.push_back(*next);
    return sizes;
}

}  // namespace quarnel::sliced
