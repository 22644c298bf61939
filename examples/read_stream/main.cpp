// Prints one line of JSON for each frame of a transport stream file: when it was taken, from where,
// and which ground it shows. The SDK decodes video and metadata apart; MetadataTrack pairs them.

#include <unistd.h>

#include <cstdint>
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
#include "Require.h"
#include "StatusLine.h"

using namespace quarnel;

namespace {

constexpr const char* kUsage = "usage: read_stream FILE [--klv PID] [--raw OUT] [--png DIR]";
constexpr int kFramesBetweenReports = 10;

// Empty means not given. Without metadataPID the track picks a sensor itself; without the other
// two, that output is not made.
struct Options {
    std::string input;
    std::string metadataPID;
    std::string rawFile;
    std::string pictureDirectory;
};

void readStream(const Options& options) {
    checkInput(options.input);
    FrameReader frames(options.input);
    // Reads the same file a second time, on its own. Only the frame times tie the metadata to the
    // pictures.
    MetadataTrack metadata(options.input, options.metadataPID);

    // Stays empty without --raw, and the loop tests it for each frame.
    std::optional<OutputFile> raw;
    if (!options.rawFile.empty()) raw.emplace(options.rawFile, options.input);
    std::optional<PictureFolder> pictures;
    if (!options.pictureDirectory.empty()) pictures.emplace(options.pictureDirectory);

    StatusLine status(!isatty(STDOUT_FILENO));  // not between the lines of JSON
    std::uint64_t number = 0;
    // Counts decoded frames from 0. The same number goes into the JSON and the picture's name, so
    // frame 42 belongs to frame_000042.png.
    for (; frames.next(); ++number) {
        const Image& image = frames.image();
        // Must come before metadata.pts(), which converts the time given here. The pointer leads
        // into the track's own store and is used up before the next call, which may erase the
        // report. It is null where no metadata fits, and the line then has just the frame number
        // and pts.
        const gis::CameraMetadata* camera = metadata.find(frames.time());
        std::cout << '{' << describeFrame(number, metadata.pts(), image.getSize(), camera) << "}\n";

        if (raw) require(writeRaw(*raw, image), options.rawFile, "cannot be written");
        if (pictures) pictures->add(image, number);
        if (number % kFramesBetweenReports == 0) {
            status.show("frame " + std::to_string(number) + ", " +
                        std::to_string(frames.percentRead()) + '%');
        }
    }
    // Waits for the last pictures, so that a failed write still ends the program with an error.
    if (pictures) pictures->finish();
    // A file can open well and still give no picture, which counts as a failure.
    require(number > 0, options.input, "no frame could be decoded");
    if (raw) raw->finish();
    // Both texts are settled only after the loop: one gathers PIDs with each find, the other
    // depends on how the last next ended.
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
        // Wrong usage returns 2, so that a script can tell it from a failed run, which returns 1.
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
