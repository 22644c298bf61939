/*
 * Carries bytes between strings, Buffers and NITF objects for the tests, and asks GDAL for its
 * view of a file. For GDAL the file must be on disk, where a Python script reads it and prints
 * fields or samples.
 */
#pragma once

#include <gmock/gmock.h>

#include <map>
#include <sstream>
#include <string>

#include "quarnel/nitf/NITF.h"
#include "tests/core/src/image/Pictures.h"
#include "tests/support/Process.h"

namespace quarnel::nitf {

inline std::string drain(Buffer& buffer) {
    std::string bytes;
    buffer.read(bytes, buffer.getLength());
    return bytes;
}

// Works on a copy, so a const file can be passed and the caller's stays as it was.
inline std::string bytesOf(NITF file) {
    Buffer buffer;
    EXPECT_TRUE(file.write(buffer));
    return drain(buffer);
}

inline bool readBytes(NITF& file, const std::string& bytes) {
    Buffer buffer(4096);
    buffer.write(bytes);
    return file.read(buffer);
}

/// "refused" when there are none.
inline std::string dataOf(const TaggedRecordExtension& extension) {
    Buffer buffer;
    return extension.getData(buffer) ? drain(buffer) : "refused";
}

inline bool parse(TaggedRecordExtension& extension, const std::string& data) {
    Buffer buffer;
    buffer.write(data);
    return extension.set(buffer);
}

inline TaggedRecordExtension plainExtension(const std::string& tag, const std::string& data) {
    TaggedRecordExtension extension(tag);
    EXPECT_TRUE(parse(extension, data));
    return extension;
}

// Replaces the first occurrence, which must exist: otherwise find() gives npos and replace()
// throws.
inline std::string replaced(std::string text, const std::string& old, const std::string& with) {
    return text.replace(text.find(old), old.size(), with);
}

/// A name that repeats has its values joined by commas.
using Fields = std::map<std::string, std::string>;

inline Fields gdalFields(NITF file) {
    const test::TemporaryDirectory folder;
    EXPECT_TRUE(file.write(folder / "file.ntf"));
    std::istringstream lines(
        test::runPython("tests/core/src/nitf/gdal_peer.py", {"fields", folder / "file.ntf"}));
    Fields fields;
    // The name ends at the first '=', so a value may contain more of them. Lines a=1 and a=2 give
    // "1,2"; an empty first value leaves no comma behind.
    for (std::string name, value; std::getline(lines, name, '=') && std::getline(lines, value);) {
        fields[name] += fields[name].empty() ? value : ',' + value;
    }
    return fields;
}

inline test::Bytes gdalPixels(const std::string& path) {
    const std::string samples =
        test::runPython("tests/core/src/nitf/gdal_peer.py", {"pixels", path});
    return {samples.begin(), samples.end()};
}

}  // namespace quarnel::nitf
