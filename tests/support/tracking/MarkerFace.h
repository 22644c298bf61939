#pragma once

#include <algorithm>
#include <vector>

#include "capture/data/DataManager.h"

namespace quarnel::test {

/// Markers that no camera sees from one frame to another.
struct Occlusion {
    std::vector<int> markers{};
    int first = 0;
    int last = -1;

    bool hides(int marker, int frame) const {
        return first <= frame && frame <= last && std::ranges::count(markers, marker) > 0;
    }
};

/// How the face's markers are laid out.
struct MarkerGrid {
    int columns = 10;
    int rows = 6;
};

/// The take of marker_face.py, with its truth. Beyond the frames rendered, it starts again.
class MarkerFace {
public:
    /// After so many frames the motion repeats without a jump.
    static constexpr int kPeriod = 60;

    struct View {
        Fenra::VCameraPose pose;
        std::vector<VBlob_V3> blobs;  ///< By marker.
        ByteImage image;
    };

    explicit MarkerFace(int frames, Occlusion hidden = {}, MarkerGrid grid = {});

    // No id equals its index, so that a mix-up shows.
    static Fenra::FrameId frameId(int frame) { return Fenra::FrameId(100 + frame); }
    static Fenra::SensorId sensorId(int camera) { return Fenra::SensorId(10 + camera); }
    static Fenra::PointId pointId(int marker) { return Fenra::PointId(500 + marker); }

    const Fenra::TVector3& position(int marker, int frame) const {
        return at(frame).positions[marker];
    }
    const View& view(int camera, int frame) const { return at(frame).views[camera]; }

    /// A calibrated project with all pictures, and nothing detected or tracked.
    std::shared_ptr<Fenra::VDataManager> makeProject(int frames) const;

    /// Adds the visible markers as detections in a shuffled order, off by `noise` pixels.
    void detect(Fenra::VDataManager& project, int frame, float noise) const;

    /// Adds a frame's true poses, positions and links. A marker's detection has its number.
    void solve(Fenra::VDataManager& project, int frame) const;

    int cameras = 0;
    int faceMarkers = 0;  ///< They come before those of the brim.
    int markers = 0;
    const Occlusion occlusion;

private:
    struct Frame {
        std::vector<Fenra::TVector3> positions;
        std::vector<View> views;
    };

    const Frame& at(int frame) const { return _frames[frame % _frames.size()]; }

    Fenra::VSensorData _sensor{.Name = "camera", .AspectRatio = 1};
    Fenra::VCameraIntrinsics _lens;
    std::vector<Frame> _frames;
};

}  // namespace quarnel::test
