#pragma once

#include <sys/stat.h>

#include <cstddef>
#include <span>
#include <string>

namespace quarnel::files {

/// Beside which path to make what will take the place of a file: its own, or one in the folder for
/// temporary files if the file can be written, but its folder cannot.
std::string draftNeighbour(const std::string& path);

/// Gives a new file the owner of another, or else its group. Only the superuser may give a file
/// away, but anybody may give it to a group that he is in. False if the group differs afterwards.
bool takeOwner(const std::string& path, const struct stat& other);

/// Gives a complete draft the name of a file, and the old one's owner or else its group. Only a
/// file that all may read and write can do without. One that can be written but not replaced so
/// gets the contents instead, and the draft stays. False, with `errno` set, on failure.
bool putInPlace(const std::string& draft, const std::string& path);

/// Writes all of the bytes, or is false with `errno` set.
bool writeAll(int file, std::span<const std::byte> bytes);
/// The same with what is left to read of another file.
bool copyContents(int from, int to);

}  // namespace quarnel::files
