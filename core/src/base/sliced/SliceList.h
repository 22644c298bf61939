#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/src/base/files/File.h"
#include "core/src/base/sliced/Layout.h"
#include "core/src/base/sliced/MasterFile.h"

namespace quarnel::sliced {

/// The slices of a file, in either layout. Slices that have vanished from before the first one
/// present count as removed.
class SliceList {
public:
    /// Borrows `layout`.
    explicit SliceList(const Layout& layout) : _layout(layout) { refresh(); }

    /// Takes up what anyone has written or removed since. It costs little when that is nothing.
    void refresh();

    /// False when the master file cannot be read; the list is then empty.
    bool isReadable() const { return _readable; }
    /// Whether a master file lists them, which may still be empty.
    bool isListed() const { return _layout.master && _readable; }
    /// The lines of the master file; none in the numbered layout.
    const Entries& entries() const { return _entries; }

    /// Whether the master file lists the slice or, in the numbered layout, its file exists.
    bool contains(unsigned int number) const;
    unsigned int count() const;
    /// Empty for a slice that the master file does not list.
    std::string path(unsigned int number) const;
    /// The recorded length, or else that of the slice's file.
    std::optional<unsigned long long> size(unsigned int number) const;
    /// What tells a slice from all others, wherever removals have moved it; empty without one.
    std::string identity(unsigned int number) const;
    /// That of the slice which `file` was opened as.
    std::string identity(unsigned int number, const files::File& file) const;
    /// The sizes from slice 0 up to the first that is not known.
    std::vector<unsigned long long> sizes() const;

private:
    bool isFirstMissing() const;

    const Layout& _layout;
    std::optional<files::Version> _masterVersion;
    Entries _entries;
    unsigned int _firstNumber = 0;  ///< In the numbered layout, that in the name of slice 0.
    bool _readable = true;
};

}  // namespace quarnel::sliced
