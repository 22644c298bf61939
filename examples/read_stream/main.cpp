// Prints one line of JSON for each frame of a transport stream file: when it was taken, from where,
// and which ground it shows. The SDK decodes video and metadata apart; MetadataTrack pairs them.

#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <iostream>
#include <optional>
#include <stdexcept>
#include <string>

#include "Arguments.h"
#include "FrameJson.h"
#include "FrameReader.h"
#include "MetadataTrack.h"
#include "Output.h"
#include "OutputFile.h"
#include "PictureFolder.h"
#include "Program.h"
#include "Require.h"
#include "StatusLine.h"

namespace {

namespace fs = std::filesystem;

constexpr const char* kUsage = "usage: read_stream FILE [--klv PID] [--raw OUT] [--png DIR]";
constexpr int kFramesBetweenReports = 10;

struct Options {
    std::string input;
    std::string metadataPID;
    std::string rawFile;
    std::string pictureDirectory;
};

void readStream(const Options& options) {
    checkInput(options.input);
    const Program program = findProgram(options.input, options.metadataPID);
    FrameReader frames(options.input, program);
    MetadataTrack metadata(options.input, program);

    std::optional<OutputFile> raw;
    if (!options.rawFile.empty()) raw.emplace(options.rawFile, options.input);
    std::optional<PictureFolder> pictures;
    if (!options.pictureDirectory.empty()) pictures.emplace(options.pictureDirectory);

    const std::uint64_t fileSize = fs::file_size(options.input);
    StatusLine status(!isatty(STDOUT_FILENO));  // not between the lines of JSON
    std::uint64_t number = 0;
    for (; frames.next(); ++number) {
        const quarnel::Image& image = frames.image();
        const Place& place = frames.place();
        std::cout << '{' << describeFrame(number, place.pts, image.getSize(), metadata.find(place))
                  << "}\n";

        if (raw) require(writeRaw(*raw, image), options.rawFile, "cannot be written");
        if (pictures) pictures->add(image, number);
        if (number % kFramesBetweenReports == 0) {
            status.show("frame " + std::to_string(number) + ", " +
                        std::to_string(100 * place.offset / fileSize) + '%');
        }
    }
    if (pictures) pictures->finish();
    require(number > 0, options.input, "no frame could be decoded");
    if (raw) raw->finish();
    warn("read_stream", metadata.describeOthers());
    warn("read_stream", frames.describeRest());
    require(std::cout.flush().good(), "standard output", "cannot be written");
}

}  // namespace

int main(int argc, char** argv) {
    Options options;
    if (!readArguments({argv + 1, argv + argc}, options.input,
                       {{"--klv", &options.metadataPID},
                        {"--raw", &options.rawFile},
                        {"--png", &options.pictureDirectory}})) {
        std::cerr << kUsage << '\n';
        return 2;
    }
    try {
        readStream(options);
    } catch (const std::exception& error) {
        std::cerr << "read_stream: " << error.what() << '\n';
        return 1;
    }
}
