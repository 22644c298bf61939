// Prints one line of JSON for each frame of a transport stream file, as read_stream does, with the
// attitude that was received and, under "corrected", the attitude and the footprint that agree with
// the video.

#include <quarnel/vision/MetadataOptimizer.h>

#include <algorithm>
#include <iostream>
#include <queue>
#include <string>
#include <vector>

#include "Arguments.h"
#include "FrameJson.h"
#include "FrameReader.h"
#include "Ground.h"
#include "Lines.h"
#include "MetadataTrack.h"
#include "Require.h"
#include "Ticks.h"

using namespace quarnel;
using vision::MetadataOptimizer;

namespace {

constexpr const char* kUsage = "usage: georegister FILE [--klv PID] [--dted DIR] [--geoid DIR]";

/// So many frames may wait to be registered. While one takes long, the others are tracked.
constexpr std::size_t kMostWaiting = 30;

struct Options {
    std::string input;
    std::string metadataPID;
    std::string terrainFolder;
    std::string geoidFolder = "/usr/local/share/geotranz/data";  // as scripts/install-deps has it
};

/// Of the first frames, since not every stream states it.
double measureFrameRate(FrameReader& frames) {
    frames.next();
    std::vector<std::int64_t> steps;
    for (std::int64_t last = frames.time(); steps.size() < 10 && frames.next();
         last = frames.time()) {
        steps.push_back(frames.time() - last);
    }
    frames.rewind();
    std::ranges::sort(steps);
    return steps.empty() ? 30 : double(kTicksPerSecond) / steps[steps.size() / 2];
}

/// One pass over a file. Throws when it cannot go on.
class Georegistration {
public:
    explicit Georegistration(const Options& options)
        : _input(options.input),
          _metadataPID(options.metadataPID),
          _ground(options.geoidFolder, options.terrainFolder) {}

    void run() {
        FrameReader frames(_input);
        MetadataTrack metadata(_input, _metadataPID);
        _optimizer.setFrameRate(measureFrameRate(frames));
        for (; frames.next(); ++_frames) {
            const gis::CameraMetadata* received = metadata.find(frames.time());
            addFrame(frames.image(), frames.time(), metadata.pts(), received);
            takeCorrections();
        }
        require(_frames > 0, _input, "no frame could be decoded");
        require(_optimizer.isInitialized(), _input, "no frame has a camera pose");

        std::vector<std::string> news;
        const auto status = _optimizer.flush(&news);
        takeCorrections();
        _lines.flush();
        for (const std::string& text : news) tellNews(text);
        require(status == MetadataOptimizer::SUCCESS, _input, "the optimizer has failed");
        require(std::cout.flush().good(), "standard output", "cannot be written");
        warn("georegister", metadata.describeOthers());
        warn("georegister", frames.describeRest());
        std::cerr << _registered << " of " << _frames << " frames registered\n";
    }

private:
    void addFrame(const Image& image, std::uint64_t time, std::uint64_t pts,
                  const gis::CameraMetadata* received) {
        const std::uint64_t timestamp = time * 1'000'000 / kTicksPerSecond;
        _lines.add(describeFrame(_frames, pts, image.getSize(), received) +
                       (received ? describeAttitude(*received) : ""),
                   timestamp);
        // The optimizer holds a record itself, and has the camera fly on until the next one.
        if (received && received != _inForce) addMetadata(*received, image.getSize(), timestamp);
        _inForce = received;
        if (!_optimizer.isInitialized()) return _lines.flush();

        std::string news;
        const auto status =
            _optimizer.addImage(image, timestamp, news, _waiting.size() == kMostWaiting);
        require(status != MetadataOptimizer::FAILURE, _input, "the optimizer has failed");
        if (status == MetadataOptimizer::INVALID_IMAGE) return;  // of another size than the first
        _waiting.push(_frames);
        if (status == MetadataOptimizer::SUCCESS) tellNews(news);
    }

    /// Of the frame that has waited longest.
    void tellNews(const std::string& news) {
        if (!news.empty() && news != _lastNews) {
            std::cerr << "frame " << _waiting.front() << ": " << news << '\n';
            _lastNews = news;
        }
        _waiting.pop();
    }

    void addMetadata(const gis::CameraMetadata& received, const Size& size,
                     std::uint64_t timestamp) {
        gis::CameraMetadata camera = _ground.completed(received, size);
        if (!camera.isCameraPoseSet()) return;
        _ground.lookAt(camera);
        if (!_optimizer.isInitialized()) {
            require(_optimizer.initialize(size, _ground.footprint()) == MetadataOptimizer::SUCCESS,
                    _input, "the frames must be at least 360 pixels wide");
        }
        camera.setTimestamp(timestamp);
        _optimizer.addMetadata(camera);  // where it is refused, the record before it still holds
    }

    void takeCorrections() {
        gis::CameraMetadata camera;
        // The low-lag output is for live displays. It has to be read, or it would pile up.
        while (_optimizer.getLowLagMetadata(camera) == MetadataOptimizer::SUCCESS) {
        }
        for (bool registered = false;
             _optimizer.getOptimalMetadata(camera, registered) == MetadataOptimizer::SUCCESS;) {
            registered &= _ground.isHeightKnown();
            _lines.correct(camera, registered);
            _registered += registered;
        }
    }

    std::string _input;
    std::string _metadataPID;
    Ground _ground;
    MetadataOptimizer _optimizer;
    const gis::CameraMetadata* _inForce = nullptr;
    Lines _lines{std::cout};
    std::uint64_t _frames = 0, _registered = 0;
    std::queue<std::uint64_t> _waiting;  ///< The numbers of the frames that the optimizer holds.
    std::string _lastNews;
};

}  // namespace

int main(int argc, char** argv) {
    Options options;
    if (!readArguments({argv + 1, argv + argc}, options.input,
                       {{"--klv", &options.metadataPID},
                        {"--dted", &options.terrainFolder},
                        {"--geoid", &options.geoidFolder}})) {
        std::cerr << kUsage << '\n';
        return 2;
    }
    try {
        checkInput(options.input);
        Georegistration(options).run();
    } catch (const std::exception& error) {
        std::cerr << "georegister: " << error.what() << '\n';
        return 1;
    }
}
