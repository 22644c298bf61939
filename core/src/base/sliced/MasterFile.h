#pragma once

#include <optional>
#include <string>
#include <vector>

// A master file has no root element and no escaping. Each line names one slice:
//
//     <Slice length="1024">clip/first.dat</Slice>
//
// A writer leaves 24 blanks in place of the length, and fills them in when the slice is finished.
// No operation here keeps the file open, because a rewrite replaces it.
namespace quarnel::sliced {

struct Entry {
    std::string name;
    std::optional<unsigned long long> length;
};
using Entries = std::vector<Entry>;

/// Skips the lines that name no slice. Fails only when the file cannot be read.
std::optional<Entries> readEntries(const std::string& masterFilename);
/// Where a stored name leads: beside the master file or, failing that, in the working directory.
std::string resolve(const std::string& masterFilename, const std::string& name);

/// Whether `name` reads back as it was written.
bool isStorable(const std::string& name);
std::string formatEntries(const Entries& entries);
bool rewriteEntries(const std::string& masterFilename, const Entries& entries);
/// Overwrites the first line that names `name` with blanks, which needs no room on the disk.
bool blankEntry(const std::string& masterFilename, const std::string& name);

/// Appends a line with room for a length.
bool appendEntry(const std::string& masterFilename, const std::string& name);
/// Writes the length into the last line, if that is the line that `appendEntry` wrote for `name`.
bool recordLength(const std::string& masterFilename, const std::string& name,
                  unsigned long long length);

}  // namespace quarnel::sliced
