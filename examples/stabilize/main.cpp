// Writes the video of a transport stream, steadied, as an MPEG-2 transport stream.

#include <quarnel/vision/Stabilizer.h>

#include <iostream>
#include <string>

#include "FrameReader.h"
#include "OutputFile.h"
#include "Program.h"
#include "Require.h"
#include "StatusLine.h"
#include "VideoWriter.h"

using quarnel::vision::Stabilizer;

namespace {

constexpr unsigned int kFramesBetweenReports = 10;

// Reads, steadies and writes one frame at a time, so memory does not grow with the length of the
// video.
void stabilize(const std::string& input, const std::string& output) {
    checkInput(input);
    FrameReader frames(input);
    // The writer takes its size and frame rate from this frame. Reading it before the output is
    // opened also means that a file without pictures fails first.
    require(frames.next(), input, "no frame could be decoded");
    OutputFile file(output, input);
    VideoWriter writer(file, frames);

    Stabilizer stabilizer;
    require(stabilizer.initialize(), "the stabiliser", "cannot start");
    quarnel::Image steadied;
    unsigned int count = 0;
    unsigned int unchanged = 0;
    {
        // Lives in a block of its own, so that it is gone before the warnings and the summary are
        // printed.
        StatusLine status(true);
        // The first frame is already there, so the loop reads the next one at its end.
        do {
            // At a cut, or where there is nothing to hold on to, the frame comes back as it was.
            const Stabilizer::ResultEnum result = stabilizer.stabilize(steadied, frames.image());
            // Failed tracking is expected and counted below; any other failure ends the run.
            require(result == Stabilizer::SUCCESS || result == Stabilizer::TRACKING_FAILED, input,
                    "a frame cannot be processed");
            unchanged += result != Stabilizer::SUCCESS;
            // Written in both cases and with the source's time, so no frame is dropped and the
            // pace stays.
            writer.add(steadied, frames.time());
            // Tested after each frame, so a full disk stops the work early instead of after the
            // whole video.
            require(file.good(), output, "cannot be written");
            if (++count % kFramesBetweenReports == 0) status.show("frame " + std::to_string(count));
        } while (frames.next());
    }
    // Comes before file.finish(), because the encoder's last pictures still have to go into the
    // file.
    writer.finish();
    file.finish();
    warn("stabilize", frames.describeRest());
    const Program program(input);
    if (program.pids.size() > 1) warn("stabilize", "sound and metadata were left out");
    if (program.isJoined()) warn("stabilize", "breaks in the recording were closed");
    std::cout << count << " frames, " << unchanged << " of them left as they were\n";
}

}  // namespace

int main(int argc, char** argv) {
    // A name with a leading dash is refused, so a mistyped option shows the usage instead of
    // becoming a file name.
    if (argc != 3 || argv[1][0] == '-' || argv[2][0] == '-') {
        std::cerr << "usage: stabilize FILE OUT\n";
        return 2;
    }
    try {
        stabilize(argv[1], argv[2]);
    } catch (const std::exception& error) {
        std::cerr << "stabilize: " << error.what() << '\n';
        return 1;
    }
}
