/*
 * Turns the output of marker_face.py into a take with known truth and feeds parts of it to
 * projects. The constructor runs the script once and keeps each frame's marker positions, camera
 * poses, blobs and pictures. `makeProject` sets up the frames, cameras, pictures and points;
 * `detect` or `solve` then adds to such a project one frame at a time, the first imperfect
 * detections and the second the true result.
 */
#include "tests/support/tracking/MarkerFace.h"

#include <fstream>
#include <random>
#include <sstream>

#include "tests/support/Process.h"

namespace quarnel::test {

using namespace Fenra;

namespace {

template <class T, std::size_t N>
std::istream& operator>>(std::istream& in, std::array<T, N>& values) {
    for (T& value : values) in >> value;
    return in;
}

VBlob_V3 readBlob(std::istream& in) {
    VBlob_V3 blob{.score = 1,
                  .DetectionColor = EDetectionColorBlack,
                  .DetectionMethod = EDetectionMethodRandomForest,
                  .LocalizationStatus = ELocalizationStatusDetected};
    in >> blob.x >> blob.y >> blob.width;
    blob.height = blob.width;
    return blob;
}

}  // namespace

MarkerFace::MarkerFace(int frames, Occlusion hidden, MarkerGrid grid)
    : occlusion(std::move(hidden)), _frames(frames) {
    const TemporaryDirectory folder;
    Arguments arguments{folder / "pictures"};
    std::vector numbers{frames, grid.columns, grid.rows, occlusion.first, occlusion.last};
    // `hidden` has been moved from, so the occlusion is read from the member. Its markers come
    // last because their number varies.
    numbers.insert(numbers.end(), occlusion.markers.begin(), occlusion.markers.end());
    for (const int number : numbers) arguments.push_back(std::to_string(number));
    std::istringstream truth(runPython("tests/support/tracking/marker_face.py", arguments));
    std::ifstream pictures(arguments.front(), std::ios::binary);
    truth.exceptions(std::ios::failbit);
    // From here on, a read that falls short throws, and so does this line itself if the pictures
    // could not be opened.
    pictures.exceptions(std::ios::failbit);

    int brimMarkers = 0;
    truth >> cameras >> faceMarkers >> brimMarkers >> _sensor.Width >> _sensor.Height >>
        _lens.FocalLength >> _lens.PrincipalPoint >> _lens.RadialParams;
    _lens.RadialCentre = _lens.PrincipalPoint;
    markers = faceMarkers + brimMarkers;

    // The text has, for each frame, all positions and then for each camera its pose and one blob a
    // marker. The file of pictures has the same order of frames and cameras, so the two are read
    // in step.
    for (Frame& frame : _frames) {
        frame.positions.resize(markers);
        for (TVector3& position : frame.positions) truth >> position;
        frame.views.resize(cameras);
        for (View& view : frame.views) {
            truth >> view.pose.R >> view.pose.t;
            for (int marker = 0; marker < markers; ++marker) view.blobs.push_back(readBlob(truth));
            view.image = ByteImage::packed(_sensor.Width, _sensor.Height);
            // Packed rows follow each other without gaps, so one read fills the whole picture.
            pictures.read(reinterpret_cast<char*>(view.image.row(0)), view.image.size());
        }
    }
}

std::shared_ptr<VDataManager> MarkerFace::makeProject(int frames) const {
    const auto database = std::make_shared<VDatabase>();
    auto project = std::make_shared<VDataManager>(database, nullptr);
    project->AddGlobalStructure();

    std::vector<FrameId> sequence;
    for (int frame = 0; frame < frames; ++frame) {
        database->GetFrames().add(sequence.emplace_back(frameId(frame)));
    }
    database->GetSequences().add_next(sequence);

    for (int camera = 0; camera < cameras; ++camera) {
        database->GetSensors().add(sensorId(camera), _sensor);
        database->GetCameraIntrinsics().add(sensorId(camera), _lens);
        for (int frame = 0; frame < frames; ++frame) {
            project->SetImage({frameId(frame), sensorId(camera)}, view(camera, frame).image);
        }
    }
    for (int marker = 0; marker < markers; ++marker) {
        const bool onFace = marker < faceMarkers;
        database->GetPoints().add(pointId(marker), onFace ? project->GetFaceMotionGroup()
                                                          : project->GetBrimMotionGroup());
        // Brim markers are also registered with their positions in frame 0, which face markers are
        // not.
        if (!onFace) database->GetHeadBarPoints().add(pointId(marker), position(marker, 0));
    }
    return project;
}

void MarkerFace::detect(VDataManager& project, int frame, float noise) const {
    // Seeding with the frame number gives a frame the same noise and order on every call, while
    // the cameras draw from one generator in turn and so differ.
    std::mt19937 generator(frame);
    std::normal_distribution<float> normal;
    for (int camera = 0; camera < cameras; ++camera) {
        std::vector<VBlob_V3> blobs;
        for (int marker = 0; marker < markers; ++marker) {
            if (occlusion.hides(marker, frame)) continue;
            VBlob_V3& blob = blobs.emplace_back(view(camera, frame).blobs[marker]);
            blob.x += noise * normal(generator);
            blob.y += noise * normal(generator);
        }
        std::ranges::shuffle(blobs, generator);
        project.AddDetections(frameId(frame), sensorId(camera), blobs);
    }
}

void MarkerFace::solve(VDataManager& project, int frame) const {
    for (int camera = 0; camera < cameras; ++camera) {
        const View& seen = view(camera, frame);
        const SensorId sensor = sensorId(camera);
        project.SetCameraPose(sensor, GlobalStructureId, frameId(frame), seen.pose.R, seen.pose.t);
        for (int marker = 0; marker < markers; ++marker) {
            // Occlusion is not consulted here, so hidden markers are linked as well.
            project.SetTrackData(pointId(marker), frameId(frame), sensor,
                                 project.AddDetection(frameId(frame), sensor, seen.blobs[marker]));
        }
    }
    // Only face markers get a 3D point; those of the brim are tracked but left without one.
    for (int marker = 0; marker < faceMarkers; ++marker) {
        VPoint3DData data;
        data.Point = position(marker, frame);
        project.AddPoint3D(GlobalStructureId, frameId(frame), pointId(marker), data);
    }
}

}  // namespace quarnel::test
