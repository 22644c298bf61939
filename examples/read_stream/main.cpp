// Prints one line of JSON for each frame of a transport stream file: when it was taken, from where,
// and which ground it shows. The SDK decodes video and metadata apart; MetadataTrack pairs them.

#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "FrameReader.h"
#include "MetadataTrack.h"
#include "Output.h"
#include "PictureFolder.h"
#include "Program.h"

namespace {

namespace fs = std::filesystem;

constexpr const char* kUsage = "usage: read_stream FILE [--raw OUT] [--png DIR]";

struct Options {
    std::string input;
    std::string rawFile;
    std::string pictureDirectory;
};

std::optional<Options> parse(const std::vector<std::string>& arguments) {
    Options options;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const bool hasValue = i + 1 < arguments.size();
        if (arguments[i] == "--raw" && hasValue) {
            options.rawFile = arguments[++i];
        } else if (arguments[i] == "--png" && hasValue) {
            options.pictureDirectory = arguments[++i];
        } else if (options.input.empty() && !arguments[i].starts_with("--")) {
            options.input = arguments[i];
        } else {
            return std::nullopt;
        }
    }
    return options.input.empty() ? std::nullopt : std::optional(options);
}

void require(bool condition, const std::string& subject, const char* complaint) {
    if (!condition) throw std::runtime_error(subject + ": " + complaint);
}

/// A line on a terminal's error stream, unless the JSON scrolls by on the terminal itself.
class Progress {
public:
    explicit Progress(std::uint64_t fileSize) : _fileSize(fileSize) {}
    ~Progress() {
        if (_shown) std::cerr << kEraseLine;
    }

    void update(std::uint64_t frame, std::uint64_t offset) {
        if (!_shown || frame % kFramesApart != 0) return;
        std::cerr << kEraseLine << "frame " << frame << ", " << 100 * offset / _fileSize << '%';
    }

private:
    static constexpr const char* kEraseLine = "\r\033[K";
    static constexpr int kFramesApart = 10;

    std::uint64_t _fileSize;
    bool _shown = isatty(STDERR_FILENO) && !isatty(STDOUT_FILENO);
};

void checkInput(const std::string& path) {
    require(fs::exists(path), path, "no such file");
    require(fs::is_regular_file(path), path, "not a regular file");
    require(fs::file_size(path) > 0, path, "the file is empty");
}

std::ofstream openRawFile(const Options& options) {
    std::error_code doesNotExist;
    require(!fs::equivalent(options.rawFile, options.input, doesNotExist), options.rawFile,
            "would overwrite the input");
    std::ofstream file(options.rawFile, std::ios::binary);
    require(file.is_open(), options.rawFile, "cannot be created");
    return file;
}

void readStream(const Options& options) {
    checkInput(options.input);
    const Program program = findProgram(options.input);
    FrameReader frames(options.input, program);
    MetadataTrack metadata(options.input, program);

    std::ofstream raw = options.rawFile.empty() ? std::ofstream() : openRawFile(options);
    std::optional<PictureFolder> pictures;
    if (!options.pictureDirectory.empty()) pictures.emplace(options.pictureDirectory);

    Progress progress(fs::file_size(options.input));
    std::uint64_t number = 0;
    for (; frames.next(); ++number) {
        const quarnel::Image& image = frames.image();
        const Place& place = frames.place();
        std::cout << describeFrame(number, place.pts, image.getSize(), metadata.find(place))
                  << '\n';

        if (raw.is_open()) require(writeRaw(raw, image), options.rawFile, "cannot be written");
        if (pictures) pictures->add(image, number);
        progress.update(number, place.offset);
    }
    if (pictures) pictures->finish();
    require(number > 0, options.input, "no frame could be decoded");
    require(std::cout.flush().good(), "standard output", "cannot be written");
}

}  // namespace

int main(int argc, char** argv) {
    const auto options = parse({argv + 1, argv + argc});
    if (!options) {
        std::cerr << kUsage << '\n';
        return 2;
    }
    try {
        readStream(*options);
    } catch (const std::exception& error) {
        std::cerr << "read_stream: " << error.what() << '\n';
        return 1;
    }
}
