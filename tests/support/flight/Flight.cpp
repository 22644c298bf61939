/*
 * Renders a test flight with a Python script, then reads back the true attitude and tie points of
 * each frame. The constructor also loads the rendered terrain and builds the geodesy and the
 * footprint on it. `play` feeds the frames with their metadata to a test, which can collect one
 * attitude for each and have `errorsOf` measure them against the truth.
 */
#include "tests/support/flight/Flight.h"

#include <Eigen/Geometry>
#include <fstream>
#include <numbers>
#include <stdexcept>

#include "FrameReader.h"
#include "MetadataTrack.h"
#include "tests/core/src/gis/geodesy/Scene.h"
#include "tests/support/Process.h"

namespace quarnel::test {
namespace {

// Must match the script's output: each frame has three angles and then nine groups of five
// numbers, 48 in all. Another count would put every later frame out of step.
constexpr int kTiePoints = 9;
constexpr double kDegree = std::numbers::pi / 180;

Eigen::Quaterniond rotationOf(const Attitude& attitude) {
    // The order matters: a camera vector is rolled first, then raised, then turned to its azimuth.
    return Eigen::AngleAxisd(attitude[0] * kDegree, Eigen::Vector3d::UnitZ()) *
           Eigen::AngleAxisd(attitude[1] * kDegree, Eigen::Vector3d::UnitY()) *
           Eigen::AngleAxisd(attitude[2] * kDegree, Eigen::Vector3d::UnitX());
}

}  // namespace

Attitude attitudeOf(const gis::CameraMetadata& camera) {
    Attitude attitude{};
    camera.getCameraAzimuthAngle(attitude[0]);
    camera.getCameraElevationAngle(attitude[1]);
    camera.getCameraRollAngle(attitude[2]);
    return attitude;
}

Flight::Flight(std::string_view options) {
    Arguments arguments = words(options);
    arguments.push_back(_folder.path());
    runPython("tests/support/flight/render_flight.py", arguments);

    std::ifstream file(_folder / "truth.txt");
    // Ends when three more angles cannot be read, which is how the end of the file is found.
    for (Attitude angles; file >> angles[0] >> angles[1] >> angles[2];) {
        Truth& truth = _truth.emplace_back(Truth{angles, {}, {}});
        for (int i = 0; i < kTiePoints; ++i) {
            double x = 0, y = 0, latitude = 0, longitude = 0, height = 0;
            file >> x >> y >> latitude >> longitude >> height;
            truth.pixels.emplace_back(x, y);
            truth.ground.emplace_back(latitude, longitude, height);
        }
    }

    // Each object is given the address of the one before it, so they are set up from the terrain
    // upwards.
    _model.initialize(terrain(), 0.1);
    _geodesy.initialize(gis::kGeoidFolder, &_model);
    _footprint.initialize(&_geodesy);
}

void Flight::play(
    const std::function<void(int, const Image&, const gis::CameraMetadata&)>& take) const {
    FrameReader frames(video());
    MetadataTrack metadata(video());
    for (int number = 0; frames.next(); ++number) {
        // A frame with no metadata is still handed on, with a default object, so the numbers stay
        // in step with `truth()`.
        const gis::CameraMetadata* camera = metadata.find(frames.time());
        take(number, frames.image(), camera ? *camera : gis::CameraMetadata());
    }
}

Flight::Errors Flight::errorsOf(const std::vector<Attitude>& attitudes) const {
    if (attitudes.size() != _truth.size()) throw std::length_error("not one attitude a frame");
    Errors errors;
    Eigen::Quaterniond before = Eigen::Quaterniond::Identity();
    for (std::size_t i = 0; i < attitudes.size(); ++i) {
        // The turn that takes the true attitude to the given one. If every azimuth is 2 degrees
        // too large, this is the same turn in each frame: `absolute` holds 2 throughout and
        // `frameToFrame` holds 0, so a steady bias shows only in the first.
        const auto error = rotationOf(attitudes[i]) * rotationOf(_truth[i].attitude).inverse();
        errors.absolute.push_back(error.angularDistance(Eigen::Quaterniond::Identity()) / kDegree);
        // The first frame has none before it and counts as 0, which keeps both lists as long as
        // the input.
        errors.frameToFrame.push_back(i == 0 ? 0 : error.angularDistance(before) / kDegree);
        before = error;
    }
    return errors;
}

}  // namespace quarnel::test
