// Turns the video of a transport stream file into pictures of the ground. Where its KLV tells what
// the frames show, the pictures are north up and get world files.

#include <quarnel/codecs/mpeg2/video/VideoDecoder.h>
#include <quarnel/thirdparty/mainconcept/h264/VideoDecoder.h>
#include <quarnel/vision/BatchVideoMosaicker.h>
#include <quarnel/vision/BatchVideoMosaickerListener.h>
#include <quarnel/vision/MPEG2TSVideoSource.h>

#include <deque>
#include <filesystem>
#include <iostream>
#include <string>
#include <vector>

#include "Footprints.h"
#include "Output.h"
#include "Require.h"
#include "StatusLine.h"

using namespace quarnel;
using vision::BatchVideoMosaicker;
using vision::MPEG2TSVideoSource;

namespace {

/// Shows the stage and its progress, and remembers why a run has failed.
class Observer : public vision::BatchVideoMosaickerListener {
public:
    void message(const std::string& text) override {
        if (text.starts_with("Phase")) _stage = text;
        if (text.find("ERROR") != text.npos) _lastError = text;
    }
    void progress(double fraction) override {
        _status.show(_stage + ", " + std::to_string(static_cast<int>(100 * fraction)) + '%');
    }
    void finishedStage() override { _status.show(""); }

    std::string explain(BatchVideoMosaicker::ResultEnum result) const {
        if (_lastError.ends_with("No tracking data")) return "no two frames could be registered";
        return "mosaicking failed with result " + std::to_string(result) + ". " + _lastError;
    }

private:
    StatusLine _status;
    std::string _stage;
    std::string _lastError;
};

/// The mosaicker leaves its results for the caller to delete.
struct Mosaics : std::vector<vision::Mosaic*> {
    ~Mosaics() {
        for (const vision::Mosaic* mosaic : *this) delete mosaic;
    }
};

void setFootprints(BatchVideoMosaicker& mosaicker, const Footprints& footprints) {
    std::deque<gis::CameraMetadata> cameras;
    BatchVideoMosaicker::MetadataList list;
    for (const auto& [timestamp, corners] : footprints) {
        gis::CameraMetadata& camera = cameras.emplace_back();
        camera.setImageUpperLeft(corners[0]);
        camera.setImageUpperRight(corners[1]);
        camera.setImageLowerRight(corners[2]);
        camera.setImageLowerLeft(corners[3]);
        list.emplace_back(&camera, timestamp);
    }
    if (mosaicker.setMetadata(&list, false) != BatchVideoMosaicker::SUCCESS) throw std::bad_alloc();
}

void makeMosaics(const std::string& input, Mosaics& mosaics) {
    const Footprints footprints = readFootprints(input, findProgram(input));

    codecs::mpeg2::VideoDecoder mpeg2;
    thirdparty::mainconcept::h264::VideoDecoder h264;
    MPEG2TSVideoSource source(input, false);
    source.addDecoder(mpeg2, MPEG2TSVideoSource::MPEG2);
    source.addDecoder(h264, MPEG2TSVideoSource::H264);

    Observer observer;
    BatchVideoMosaicker mosaicker;
    mosaicker.initialize();
    mosaicker.setListener(&observer);
    require(mosaicker.setVideoSource(&source) == BatchVideoMosaicker::SUCCESS, input,
            "its video cannot be read");
    setFootprints(mosaicker, footprints);

    auto result = mosaicker.runAll(mosaics, 0, 0, false);
    if (result == BatchVideoMosaicker::SUCCESS && mosaics.empty() && !footprints.empty()) {
        std::cerr << "mosaic_video: the metadata does not fit the video, and is left out\n";
        mosaicker.setMetadata(nullptr, false);
        result = mosaicker.renderMosaics(mosaics);
    }
    require(result == BatchVideoMosaicker::SUCCESS, input, observer.explain(result).c_str());
    require(!mosaics.empty(), input, "its frames fit no plane");
}

void mosaicVideo(const std::string& input, const std::filesystem::path& directory) {
    checkInput(input);
    std::filesystem::create_directories(directory);
    Mosaics mosaics;
    makeMosaics(input, mosaics);
    for (std::size_t i = 0; i < mosaics.size(); ++i) {
        std::cout << saveMosaic(*mosaics[i], directory / ("mosaic_" + std::to_string(i))) << '\n';
    }
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 3 || argv[1][0] == '-') {
        std::cerr << "usage: mosaic_video FILE DIR\n";
        return 2;
    }
    try {
        mosaicVideo(argv[1], argv[2]);
    } catch (const std::exception& error) {
        std::cerr << "mosaic_video: " << error.what() << '\n';
        return 1;
    }
}
