#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <tuple>
#include <variant>
#include <vector>

#include "capture/project/PropertyManager.h"
#include "capture/project/Rows.h"
#include "capture/timecode/TimecodeValue.h"

namespace Fenra {

class VDataManager;

/// Hours, minutes, seconds, frames, and the fraction of a frame.
using TTimecodeTuple = std::tuple<int, int, int, int, double>;

/// A script's value as each type of property that it converts to, by `EPropertyType`.
using TPropertyCandidates = std::array<std::optional<TPropertyValue>, 4>;

/// One project as scripts see it; the operations bear the names of their Python methods.
///
/// A camera index counts the sensors by ascending id, a frame index the frames of the sequence.
/// Poses and positions are those of the global structure. An operation that fails returns false,
/// with the reason in the log, and what a project does not have is empty.
class PyFenraBase {
public:
    /// A quaternion or a matrix, and a translation; both or neither.
    using TPose =
        std::pair<std::optional<std::variant<TVector4, TMatrix3>>, std::optional<TVector3>>;
    /// x, y, width, height and angle.
    using TEllipse = std::array<float, 5>;

    PyFenraBase();

    /// For callers that share the project between threads.
    std::mutex& GetMutex() { return m_Mutex; }

    // Files

    /// Replaces all of the project; only the properties that no file keeps stay as they were. A
    /// failure changes nothing.
    bool open(const std::string& fileName);
    bool save(const std::string& fileName) const;
    bool import_vesk_files(const std::vector<std::string>& fileNames);
    bool import_xcp(const std::string& fileName);
    bool export_c3d(const std::string& fileName, bool includeBrimPoints,
                    bool includeTimecode) const;

    // Processing

    bool initialize_default_calibration_brim();
    bool initialize_from_ROM(const std::string& romFileName, int romFrameIndex, int frameIndex,
                             bool brimOnly);
    bool detect_blobs();

    /// Both ends are included. No cameras stands for all, and so does `start` > `end` for frames.
    /// Cameras that do not exist are left out.
    bool detect_blobs_in_range(const std::vector<int>& cameraIndices, int start, int end);

    /// Covers `count` frames from `start` on, or with -1 all that remain. It carries on from the
    /// frame before `start`; where only `start` itself has been tracked, from that.
    bool track(int start, int count, bool forwards);

    /// False for an unknown name, and for a value that is not of the property's type, not finite,
    /// or not whole where the tracker needs that.
    bool set_property(const std::string& name, const TPropertyCandidates& value);

    /// Those that are meant for users, in the order of their registration.
    VPropertyManager::TValueList get_properties() const;

    // Cameras

    int n_cameras() const;
    std::optional<std::string> camera_name(int cameraIndex) const;
    std::optional<std::string> vesk_filename(int cameraIndex) const;
    std::optional<std::pair<std::uint32_t, std::uint32_t>> image_size(int cameraIndex) const;
    std::optional<double> aspect_ratio(int cameraIndex) const;
    std::optional<double> focal_length(int cameraIndex) const;
    std::optional<TVector2> principal_point(int cameraIndex) const;

    /// The two coefficients, and the centre.
    std::optional<std::pair<TVector2, TVector2>> radial_distortion(int cameraIndex) const;

    /// Format 1 gives a matrix, any other a quaternion.
    TPose camera_pose_format(int cameraIndex, int frameIndex, int format) const;
    TPose camera_pose(int cameraIndex, int frameIndex) const;

    // Frames and clocks. The conversions do not stop at the ends of the sequence.

    int n_frames() const;
    std::optional<double> frame_rate() const;
    int timecode_standard() const;
    bool is_jam_synced() const;
    std::optional<std::string> timecode_string(int frameIndex) const;
    std::optional<TTimecodeTuple> timecode_from_index(int frameIndex) const;
    std::optional<TTimecodeTuple> timecode_from_burn_in(int burnIn) const;
    std::optional<int> burn_in_from_index(int frameIndex) const;
    std::optional<int> index_from_burn_in(int burnIn) const;
    std::optional<int> index_from_timecode(const TTimecodeTuple& timecode) const;
    std::optional<int> burn_in_from_timecode(const TTimecodeTuple& timecode) const;

    // Points. Scripts see the low 32 bits of an id.

    std::vector<int> points() const;
    std::vector<int> brim_points() const;
    std::vector<int> face_points() const;
    std::string point_name(int pointId) const;
    std::optional<TVector3> point_position(int pointId, int frameIndex) const;
    std::optional<std::map<int, TVector3>> points_and_3d_for_frame(int frameIndex) const;
    std::optional<std::map<int, TVector3>> frames_and_3d_for_point(int pointId) const;
    TPose stabilization_transform(int frameIndex) const;

    /// For each point that is tracked in the image, its key in `detections`.
    std::optional<std::map<int, int>> track_data(int cameraIndex, int frameIndex) const;
    std::optional<std::map<int, TEllipse>> detections(int cameraIndex, int frameIndex) const;

private:
    /// In the project's standard. Each field keeps its low 8 bits, unchecked.
    VTimecodeValue TimecodeFromTuple(const TTimecodeTuple& tuple) const;

    std::shared_ptr<VDataManager> m_DataManager;
    bool m_HasTrackingFailed = false;  ///< By the last call.
    std::mutex m_Mutex;
};

}  // namespace Fenra
