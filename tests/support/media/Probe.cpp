/*
 * Runs ffprobe and ffmpeg on a file and turns what they print into records, packets, hashes or raw
 * samples. Everything goes through runOn(), which places the path between input and output
 * options. probeWith() parses ffprobe's sections, while convert() collects ffmpeg's output as
 * bytes for the extracting and decoding functions.
 */
#include "tests/support/media/Probe.h"

#include <cstring>
#include <sstream>

#include "tests/support/Process.h"

namespace quarnel::test {
namespace {

// Options in `before` apply to the input and those in `after` to the output. The path is inserted
// as a single argument instead of passing through words().
std::string runOn(const std::string& path, const std::string& before, const std::string& after) {
    Arguments command = words(before);
    command.insert(command.end(), {"-i", path});
    for (const std::string& word : words(after)) command.push_back(word);
    return run(command);
}

Bytes convert(const std::string& path, const std::string& options) {
    // The final "-" sends the result to standard output, so no temporary file is needed.
    const std::string output = runOn(path, "ffmpeg -nostdin -v error -threads 1", options + " -");
    return {output.begin(), output.end()};
}

std::vector<ProbeRecord> probeWith(const std::string& path, const std::string& section,
                                   const std::string& stream, const std::string& options) {
    const std::string selection = stream.empty() ? "" : " -select_streams " + stream;
    // ffprobe names its switches in the plural, as in -show_packets, except for -show_format.
    const std::string show = section == "format" ? " -show_format" : " -show_" + section + 's';
    std::istringstream lines(runOn(path, "ffprobe -v error " + options, selection + show));

    std::vector<ProbeRecord> records;
    int depth = 0;  // Sections such as [SIDE_DATA] nest in the ones that we asked for.
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with("[/")) {
            --depth;
        } else if (line.starts_with('[')) {
            if (++depth == 1) records.emplace_back();
        } else if (const auto equals = line.find('='); depth == 1 && equals != line.npos) {
            records.back()[line.substr(0, equals)] = line.substr(equals + 1);
        }
    }
    return records;
}

// ffprobe prints "N/A" for a value that is absent; other text that does not start with a number
// throws.
std::optional<std::int64_t> optionalNumber(const std::string& text) {
    if (text == "N/A") return std::nullopt;
    return std::stoll(text);
}

}  // namespace

std::vector<ProbeRecord> probe(const std::string& path, const std::string& section,
                               const std::string& stream) {
    return probeWith(path, section, stream, "");
}

std::vector<ProbedPacket> probePackets(const std::string& path, const std::string& stream) {
    std::vector<ProbedPacket> packets;
    // nofillin stops the demuxer from computing missing times, which would otherwise hide that the
    // file lacks them.
    for (const ProbeRecord& record : probeWith(path, "packet", stream, "-fflags +nofillin")) {
        packets.push_back({.pts = optionalNumber(record.at("pts")),
                           .dts = optionalNumber(record.at("dts")),
                           .position = optionalNumber(record.at("pos")),
                           .size = std::stoul(record.at("size")),
                           .key = record.at("flags").starts_with('K')});
    }
    return packets;
}

Bytes extractStream(const std::string& path, const std::string& stream) {
    // A stream copy normally drops packets before the first key frame; -copyinkf keeps them. The
    // data format writes the payloads with no container around them.
    return convert(path, "-map 0:" + stream + " -c copy -copyinkf -f data");
}

std::vector<std::string> frameHashes(const std::string& path) {
    // Passthrough keeps ffmpeg from repeating or dropping pictures to even out the frame rate, so
    // there is one hash per decoded picture.
    const Bytes table = convert(path, "-map 0:v:0 -fps_mode passthrough -f framemd5");
    std::istringstream lines(std::string(table.begin(), table.end()));
    std::vector<std::string> hashes;
    for (std::string line; std::getline(lines, line);) {
        // Lines with '#' are the table's header; in the others the hash is the last column.
        if (!line.starts_with('#')) hashes.push_back(line.substr(line.rfind(' ') + 1));
    }
    return hashes;
}

Bytes decodeVideo(const std::string& path, const std::string& pixelFormat) {
    return convert(path, "-map 0:v:0 -fps_mode passthrough -f rawvideo -pix_fmt " + pixelFormat);
}

std::vector<std::int16_t> decodeAudio(const std::string& path) {
    const Bytes bytes = convert(path, "-map 0:a:0 -f s16le");
    std::vector<std::int16_t> samples(bytes.size() / 2);
    // Copying the bytes directly relies on a little-endian host, as the samples are s16le. The
    // test avoids handing memcpy the null pointer that an empty vector may give.
    if (!samples.empty()) std::memcpy(samples.data(), bytes.data(), samples.size() * 2);
    return samples;
}

}  // namespace quarnel::test
