/*
 * Refines the camera poses and face points of one frame by bundle adjustment, holding the head bar
 * points and the lenses fixed. An adjustment object loads cameras first, then head bar points,
 * then face points, because tracks are built from the loaded cameras and are matched to points by
 * their order. It solves on its own copies and writes to the project only when each pose and point
 * is finite, so a failed run leaves the project as it was. The public functions differ in which
 * cameras they take, how many views a point needs and which cameras move together.
 */
#include "capture/tracking/reconstruction/Bundler.h"

#include <algorithm>
#include <deque>
#include <numeric>

#include "capture/data/DataManager.h"
#include "capture/project/EigenViews.h"
#include "capture/tracking/reconstruction/Geometry.h"
#include "libs/bundle/rig/tbl_lens_pandrel.h"
#include "libs/bundle/rig/tbl_reprojection_euclidean_pandrel.h"
#include "libs/bundle/rig/tbl_rig_groups.h"
#include "libs/bundle/tbl_bundler.h"
#include "libs/bundle/tbl_rotation.h"
#include "libs/diagnostics/Log.h"

namespace Fenra::Bundler {
namespace {

constexpr int kMaxIterations = 500;
constexpr int kFewestPoints = 6;  // Fewer do not tell where a camera is.

/// Groups of cameras, by index, that move as one body. Without any, each camera moves freely.
using TRigidBlocks = std::vector<std::vector<int>>;

/// One frame of one structure, from the project through the solver and back.
class VAdjustment {
public:
    VAdjustment(VDataManager& project, StructureId structure, FrameId frame)
        : m_Project(project), m_Structure(structure), m_Frame(frame) {}

    /// Takes the cameras, then the points that at least `minViews` of them see.
    bool Load(const std::vector<SensorId>& sensors, std::size_t minViews) {
        // Cameras must come first: a track is gathered by asking each loaded camera for the point.
        if (!LoadWithoutFace(sensors, minViews)) return false;
        AddFacePoints(minViews);
        if (m_FacePoints.empty()) {
            VANTRACE_ERROR("Fenra", "Cannot run bundle adjustment with no face points.");
        }
        return !m_FacePoints.empty();
    }

    bool LoadWithoutFace(const std::vector<SensorId>& sensors, std::size_t minViews) {
        // Stops at the first camera without a pose or intrinsics, which fails the whole load.
        if (!std::ranges::all_of(sensors, [this](SensorId s) { return AddCamera(s); })) {
            return false;
        }
        AddHeadBarPoints(minViews);
        return true;
    }

    bool EveryCameraSeesAPoint() const {
        std::vector<bool> sees(m_Sensors.size());
        // Observations name a camera by its place in m_Sensors, not by its sensor id.
        for (const tbl_observation& seen : m_Tracks.observations()) sees[seen.camera] = true;
        return std::ranges::count(sees, false) == 0;
    }

    /// Writes the result only if there is a finite one.
    bool Run(const TRigidBlocks& blocks) {
        try {
            // An exception from the solver counts as a failed run, and Store is not reached.
            Solve(blocks);
        } catch (const std::exception&) {
            return false;
        }
        // Checked before anything is stored, so the project never gets a mixture of new poses and
        // unusable ones.
        if (!IsFinite()) return false;
        Store();
        return true;
    }

private:
    // Both lookups that can fail come before the first push. The sensor, its sightings, lens,
    // rotation and centre therefore share one index in their lists.
    bool AddCamera(SensorId sensor) {
        VCameraPose pose;
        if (!m_Project.FindCameraPose(sensor, m_Structure, m_Frame, pose.R, pose.t)) {
            VANTRACE_ERROR("Fenra", "Sensor %d in structure %d in frame %d is not solved", sensor,
                           m_Structure, m_Frame);
            return false;
        }
        TMatrix3 K;
        if (!m_Project.GetCameraModel(sensor, K)) {
            VANTRACE_ERROR("Fenra", "Bundle failed. Sensor %d has no intrinsics", sensor);
            return false;
        }
        const auto [k1, k2] = m_Project.GetRadialParams(sensor);
        m_Sensors.push_back(sensor);
        m_Project.GetTrackedPositionsForImage(m_Frame, sensor, m_Seen.emplace_back());
        m_Lenses.emplace_back(AsEigen(K), k1, k2, /*fixed=*/true, 2, false, false);
        m_Rotations.push_back(tbl_quaternion_from_rotation_matrix(AsEigen(pose.R)));
        m_Centres.emplace_back(AsEigen(pose.t));
        return true;
    }

    void AddHeadBarPoints(std::size_t minViews) {
        for (const PointId point : m_Project.GetHeadBarPointIds()) {
            // A point is stored only if its track was accepted, which keeps points and tracks in
            // step.
            if (!AddTrack(point, minViews)) continue;
            const auto [x, y, z] = m_Project.GetHeadBarPointPosition(point);
            m_FixedPoints.emplace_back(x, y, z, 1);
        }
    }

    void AddFacePoints(std::size_t minViews) {
        std::map<PointId, VPoint3DData> face;
        m_Project.GetPoints3DForFrame(m_Structure, m_Frame, face, /*withHeadBar=*/false);
        for (const auto& [point, data] : face) {
            // A head bar point is already present as a fixed point and must not enter again as a
            // free one. Predicted points are left out of the fit.
            if (data.Type == kPredictedPointType || m_Project.IsHeadBarPoint(point)) continue;
            if (!AddTrack(point, minViews)) continue;
            // The id and the point are pushed together, so Store can pair them by index.
            m_FacePoints.push_back(point);
            m_FreePoints.emplace_back(data.Point[0], data.Point[1], data.Point[2], 1);
        }
    }

    // Collects the point's position in each camera that sees it. With fewer than minViews
    // sightings nothing is added, and the caller must then leave the point out as well.
    bool AddTrack(PointId point, std::size_t minViews) {
        tbl_track_set::position_list positions;
        std::vector<int> cameras;
        for (int camera = 0; camera < std::ssize(m_Sensors); ++camera) {
            const auto seen = m_Seen[camera].find(point);
            if (seen == m_Seen[camera].end()) continue;
            positions.emplace_back(AsEigen(seen->second));
            cameras.push_back(camera);
        }
        if (cameras.size() < minViews) return false;
        m_Tracks.add_track(positions, cameras);
        return true;
    }

    std::unique_ptr<tbl_parameter_group<tbl_Rt>> MakePoseGroup(const TRigidBlocks& blocks) const {
        if (blocks.empty()) return std::make_unique<tbl_group_Rt>(m_Rotations, m_Centres);
        return std::make_unique<tbl_group_Rt_rigid_blocks>(m_Rotations, m_Centres, blocks);
    }

    /// Replaces the poses and the free points by their adjusted values.
    void Solve(const TRigidBlocks& blocks) {
        // The solver takes pointers to the lens base type; they point into m_Lenses, which no
        // longer grows at this stage.
        std::vector<tbl_lens_model*> lensModels;
        for (tbl_lens_model& lens : m_Lenses) lensModels.push_back(&lens);
        tbl_group_lens lensGroup(lensModels);
        const auto poseGroup = MakePoseGroup(blocks);
        tbl_group_X_fixed fixedGroup(m_FixedPoints);
        tbl_group_X freeGroup(m_FreePoints);

        tbl_parameter_array<tbl_lens_model*> lenses(&lensGroup);
        tbl_parameter_array<tbl_Rt> poses(poseGroup.get());
        // The fixed group goes in before the free one, in the order in which the tracks were
        // added, so track i belongs to point i.
        tbl_parameter_array<tbl_X> points(&fixedGroup);
        points.add_group(&freeGroup);
        tbl_scene_euclidean_pandrel scene(&lenses, &poses, &points);
        tbl_reprojection_euclidean_pandrel reprojection(&scene, &m_Tracks);

        // No observation has a robust threshold, so there are no inliers to refresh between steps.
        tbl_bundler bundler(&scene, &m_Tracks, &reprojection);
        bundler.minimiser().max_iterations = kMaxIterations;
        while (!bundler.iterate()) {
        }

        for (int camera = 0; camera < poses.size(); ++camera) {
            // Only a quaternion of unit length stands for a rotation, and the adjusted one may
            // have drifted from that.
            m_Rotations[camera] = tbl_quaternion_normalised(poses.get(camera).rotation);
            m_Centres[camera] = poses.get(camera).centre;
        }
        // The free points follow the fixed ones: with 3 fixed and 5 free they are numbers 3 to 7.
        int index = fixedGroup.size();
        for (tbl_X& point : m_FreePoints) {
            const tbl_X& adjusted = points.get(index++);
            // Scales w to 1, so that Store can take the first three coordinates as the position. A
            // w of zero gives values that are not finite, which IsFinite then catches.
            point = adjusted / adjusted.w();
        }
    }

    bool IsFinite() const {
        const auto isFinite = [](const auto& vector) { return vector.allFinite(); };
        return std::ranges::all_of(m_Rotations, isFinite, &tbl_R::as_vector) &&
               std::ranges::all_of(m_Centres, isFinite) &&
               std::ranges::all_of(m_FreePoints, isFinite);
    }

    // Writes the poses and face points only; the head bar points were held fixed and have nothing
    // new to store.
    void Store() const {
        for (std::size_t i = 0; i < m_Sensors.size(); ++i) {
            m_Project.SetCameraPose(m_Sensors[i], m_Structure, m_Frame,
                                    ToArray(tbl_rotation_matrix(m_Rotations[i])),
                                    ToArray(m_Centres[i]));
        }
        for (std::size_t i = 0; i < m_FacePoints.size(); ++i) {
            m_Project.SetPoint3D(m_Structure, m_Frame, m_FacePoints[i],
                                 ToArray(m_FreePoints[i].head<3>()));
        }
    }

    VDataManager& m_Project;
    StructureId m_Structure;
    FrameId m_Frame;

    std::vector<SensorId> m_Sensors;
    std::vector<std::map<PointId, TVector2>> m_Seen;  ///< By each sensor.
    std::deque<tbl_lens_pandrel_K> m_Lenses;
    std::vector<tbl_R> m_Rotations;
    std::vector<tbl_t> m_Centres;

    tbl_track_set m_Tracks;  ///< Those of the fixed points, then those of the free ones.
    std::vector<tbl_X> m_FixedPoints;
    std::vector<tbl_X> m_FreePoints;
    std::vector<PointId> m_FacePoints;  ///< One for each free point.
};

bool BundleFrame(VDataManager& project, FrameId frame, std::size_t minViews,
                 const TRigidBlocks& blocks) {
    if (!project.IsValidStructureId(GlobalStructureId)) {
        VANTRACE_ERROR("Fenra", "Bundle failed. Global structure has not been set up");
        return false;
    }
    std::vector<SensorId> sensors = project.GetSensorIds();
    // AddCamera fails the whole load for a camera without a pose, so such cameras are dropped
    // beforehand.
    std::erase_if(sensors,
                  [&](SensorId s) { return !project.HasCameraPose(s, GlobalStructureId, frame); });

    if (blocks.empty()) {  // One camera that is covered must not stop the others.
        // A camera with 5 tracked points is dropped and one with 6 stays. If none is left, no
        // point reaches minViews and Load reports the failure.
        std::erase_if(sensors, [&](SensorId s) {
            return std::ssize(project.GetTrackDataListForImage(frame, s)) < kFewestPoints;
        });
    }

    VAdjustment adjustment(project, GlobalStructureId, frame);
    if (!adjustment.Load(sensors, minViews)) return false;
    // A camera without a single observation adds nothing to the fit, so the frame is refused
    // before the solver starts.
    if (!adjustment.EveryCameraSeesAPoint()) {
        VANTRACE_ERROR(
            "Fenra",
            "One of the cameras has no 3D points. Cannot run unconstrained bundle adjustment");
        return false;
    }
    const bool isSolved = adjustment.Run(blocks);
    if (!isSolved) VANTRACE_ERROR("Fenra", "Bundle failed");
    return isSolved;
}

// Poses are looked up and stored under the caddy's own structure id, not the global one. One view
// is enough for a point to be used.
bool BundleCaddy(VDataManager& project, FrameId frame, StructureId caddy,
                 const TRigidBlocks& blocks) {
    VAdjustment adjustment(project, caddy, frame);
    if (!adjustment.Load(project.GetCaddySensors(caddy), /*minViews=*/1)) return false;
    const bool isSolved = adjustment.Run(blocks);
    if (!isSolved) VANTRACE_ERROR("Fenra", "Bundle failed in caddy %d", caddy);
    return isSolved;
}

// The numbers are places in the list of loaded sensors, not sensor ids. Four sensors make two
// pairs that move independently of each other; another count, such as 3, makes the single block
// {0, 1, 2}.
TRigidBlocks BlocksOfRig(std::size_t sensorCount) {
    if (sensorCount == 4) return {{0, 1}, {2, 3}};
    std::vector<int> all(sensorCount);
    std::iota(all.begin(), all.end(), 0);
    return {all};
}

}  // namespace

bool BundleFrameUnconstrained(const std::shared_ptr<VDataManager>& i_DataManager, FrameId i_Frame) {
    // A face point brings three unknowns and each view of it two equations, so a single view could
    // not fix it, let alone help to place a free camera.
    return BundleFrame(*i_DataManager, i_Frame, /*minViews=*/2, {});
}

bool BundleFrameRigid(const std::shared_ptr<VDataManager>& i_DataManager, FrameId i_Frame) {
    return BundleFrame(*i_DataManager, i_Frame, /*minViews=*/1,
                       BlocksOfRig(i_DataManager->GetSensorCount()));
}

// Places cameras by the head bar alone. Since those points are fixed and no face points are
// loaded, no camera's fit depends on another's.
bool BundleCamerasOnHeadBar(const std::shared_ptr<VDataManager>& i_DataManager, FrameId i_Frame) {
    const std::vector<PointId> headBar = i_DataManager->GetHeadBarPointIds();
    std::vector<SensorId> sensors = i_DataManager->GetSensorIds();
    std::erase_if(sensors, [&](SensorId sensor) {
        const auto isSeen = [&](PointId point) {
            return i_DataManager->HasTrackData(point, i_Frame, sensor);
        };
        // Counts head bar points only, because sightings of the face do not enter this fit.
        return std::ranges::count_if(headBar, isSeen) < kFewestPoints;
    });
    // Without this, an empty list would load successfully and reach the solver with nothing to
    // adjust.
    if (sensors.empty()) return false;
    VAdjustment adjustment(*i_DataManager, GlobalStructureId, i_Frame);
    // One view is enough here, as the position of the point is known. A chosen camera that has no
    // pose to start from still fails the whole call.
    return adjustment.LoadWithoutFace(sensors, /*minViews=*/1) && adjustment.Run({});
}

bool BundleCaddyUnconstrained(const std::shared_ptr<VDataManager>& i_DataManager, FrameId i_Frame,
                              StructureId i_Caddy) {
    // No blocks, so each camera of the caddy moves freely.
    return BundleCaddy(*i_DataManager, i_Frame, i_Caddy, {});
}

bool BundleCaddyRigid(const std::shared_ptr<VDataManager>& i_DataManager, FrameId i_Frame,
                      StructureId i_Caddy) {
    // Gives the one block {0, 1}: the caddy's two cameras move as one body.
    return BundleCaddy(*i_DataManager, i_Frame, i_Caddy, BlocksOfRig(2));
}

}  // namespace Fenra::Bundler
