// Lists the headers, segments and extensions of a NITF file, and saves the images that decode.

#include <filesystem>
#include <fstream>
#include <iostream>
#include <stdexcept>
#include <string>

#include "Arguments.h"
#include "Listing.h"
#include "quarnel/base/Logger.h"

namespace {

using namespace quarnel;

// A text left empty means that its argument was not given; an empty pictureDirectory makes run
// list the images without saving any.
struct Options {
    std::string input;
    std::string pictureDirectory;
};

/// What to tell the user about a file that `NITF::read` refused.
std::string diagnose(const std::string& path) {
    // With an error code the lookup does not throw, so a path that cannot be examined also ends as
    // "there is no such file".
    std::error_code ignored;
    if (!std::filesystem::is_regular_file(path, ignored)) return "there is no such file";
    std::ifstream file(path, std::ios::binary);
    if (!file) return "cannot be opened";
    // Nine blanks, as long as the two marks compared below. A file of fewer bytes leaves blanks at
    // the end and so matches neither.
    std::string version(9, ' ');
    file.read(version.data(), std::ssize(version));
    const bool isKnown = version == "NITF02.10" || version == "NSIF01.00";
    return isKnown ? "is cut short or damaged" : "is not a NITF 2.1 or NSIF 1.0 file";
}

// The name carries the segment's index, so it has gaps where images do not decode: if image 1 of 3
// fails, image_0.png and image_2.png appear.
std::string save(const Image& image, const std::string& directory, unsigned int index) {
    const std::string path = directory + "/image_" + std::to_string(index) + ".png";
    if (!image.writePNG(path)) throw std::runtime_error(path + ": cannot be written");
    return path;
}

void run(const Options& options) {
    Logger::setStream(&std::cerr);  // tells of segments that are left out
    nitf::NITF file;
    if (!file.read(options.input)) {
        // The reason is looked for only after the refusal, by opening the file a second time,
        // since read tells no more than false.
        throw std::runtime_error(options.input + ": " + diagnose(options.input));
    }
    const bool saves = !options.pictureDirectory.empty();
    // Comes before the listing, so a directory that cannot be made ends the run before anything is
    // printed.
    if (saves) std::filesystem::create_directories(options.pictureDirectory);

    unsigned int undecoded = 0;
    const nitf::FileHeader header = file.getFileHeader();
    listFileHeader(header);
    for (unsigned int index = 0; index < file.getNumberOfImageSegments(); ++index) {
        nitf::ImageSubheader subheader;
        Image image;
        // The result is kept for later because the subheader is listed in either case.
        const bool decodes = file.get(subheader, image, index);
        listImage(subheader, index, header.getImageLength(index));
        std::string outcome = decodes ? "decodes" : "does not decode";
        if (decodes && saves) {
            outcome += ", saved as " + save(image, options.pictureDirectory, index);
        }
        std::cout << "  image " << index << ' ' << outcome << '\n';
        // Adds 1 for a failure and 0 otherwise.
        undecoded += !decodes;
    }
    listOtherSegments(file);
    // Output is buffered, so a full disk may show only at this flush.
    if (!std::cout.flush()) throw std::runtime_error("the listing cannot be written");
    // Comes last so that the listing is complete by then. Without --png, images that do not decode
    // are no error.
    if (saves && undecoded > 0) {
        throw std::runtime_error(options.input + ": " + std::to_string(undecoded) + " of " +
                                 std::to_string(file.getNumberOfImageSegments()) +
                                 " images not saved, since they do not decode");
    }
}

}  // namespace

// The try block spans the whole function, so what readArguments throws is reported too. The exit
// status is 2 for wrong usage and 1 for a failure.
int main(int count, char** arguments) try {
    Options options;
    if (!readArguments({arguments + 1, arguments + count}, options.input,
                       {{"--png", &options.pictureDirectory}})) {
        std::cerr << "usage: read_nitf FILE [--png DIR]\n";
        return 2;
    }
    run(options);
    return 0;
} catch (const std::exception& error) {
    std::cerr << "read_nitf: " << error.what() << '\n';
    return 1;
}
