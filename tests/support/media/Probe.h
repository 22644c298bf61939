#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "tests/support/Files.h"

// What ffprobe and ffmpeg make of a media file. `stream` is one of their stream specifiers, such as
// "v:0", "a:0" or "d:0". All throw when the tool fails.
namespace quarnel::test {

using ProbeRecord = std::map<std::string, std::string>;

/// One record for each "stream", "packet", "frame" or "format" section, with all its fields. An
/// empty `stream` selects every stream.
std::vector<ProbeRecord> probe(const std::string& path, const std::string& section,
                               const std::string& stream = {});

struct ProbedPacket {
    std::optional<std::int64_t> pts;
    std::optional<std::int64_t> dts;
    std::optional<std::int64_t> position;  ///< The offset in the file.
    std::size_t size = 0;
    bool key = false;
};

/// The stream's access units in file order, with only those times that the file itself holds.
std::vector<ProbedPacket> probePackets(const std::string& path, const std::string& stream = "v:0");

/// The elementary stream, as `-c copy` gives it.
Bytes extractStream(const std::string& path, const std::string& stream = "v:0");

/// The MD5 of each decoded picture, in display order.
std::vector<std::string> frameHashes(const std::string& path);

/// All decoded pictures, one after another, with their planes tightly packed.
Bytes decodeVideo(const std::string& path, const std::string& pixelFormat = "yuv420p");

/// All decoded samples, with the channels interleaved.
std::vector<std::int16_t> decodeAudio(const std::string& path);

}  // namespace quarnel::test
