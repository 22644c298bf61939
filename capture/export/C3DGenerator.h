#pragma once

#include <map>
#include <memory>
#include <vector>

#include "capture/formats/c3d/C3DSource.h"
#include "capture/project/FrameRate.h"
#include "capture/project/Rows.h"

namespace Fenra {

class VDataManager;

/// Presents a project's reconstructed points to `VC3DFileWriter`. It serves one export, as it
/// lists the points when it is built and remembers the poses that it has read.
class VC3DGenerator : public VC3DSource {
public:
    /// Takes the frames with the indices `firstFrame` to `lastFrame`. `groupLabels` puts the motion
    /// group's name before a point's; `stabilize` applies each frame's stabilisation pose.
    VC3DGenerator(std::shared_ptr<VDataManager> dataManager, int firstFrame, int lastFrame,
                  EFenraFrameRate frameRate, bool includeBrimPoints, bool includeTimecode,
                  bool groupLabels, bool stabilize);
    /// For any rate, in frames per second.
    VC3DGenerator(std::shared_ptr<VDataManager> dataManager, int firstFrame, int lastFrame,
                  double frameRate, bool includeBrimPoints, bool includeTimecode, bool groupLabels,
                  bool stabilize);

    void GetFrameRange(Frame& first, Frame& last) override;
    float GetFrameRate() override { return m_FrameRate; }
    bool GetTimecode(VTimecode& timecode) override;

    Index GetSubjectCount() override { return 1; }
    void GetSubjectName(Index, std::string& name) override { name = "FenraFace"; }

    Index GetPointCount() override { return static_cast<Index>(m_Points.size()); }
    void GetPointInfo(Index point, VC3DLabelInfo& info) override;
    bool GetPointPosition(Frame frame, Index point, VC3DPosition& position,
                          double& residual) override;

    bool GetManufacturer(std::string& company, std::string& software,
                         std::string& version) override;
    void OnLabelTruncated(const std::string& message) override;

    /// The writer does not use it.
    virtual bool GetReservedFlag(Index, std::int32_t& flag);

private:
    std::string LabelOf(PointId point) const;
    void Stabilize(FrameId frame, VC3DPosition& position);

    std::shared_ptr<VDataManager> m_DataManager;
    Frame m_FirstFrame;  ///< The take's first is 1, as C3D files have it.
    Frame m_LastFrame;
    float m_FrameRate;
    bool m_IncludeTimecode;
    bool m_GroupLabels;
    bool m_Stabilize;
    std::vector<PointId> m_Points;
    std::map<FrameId, VTransformPose> m_PoseCache;
};

}  // namespace Fenra
