/*
 * Keeps a tally per sensor of the pictures asked for and of the frames that had none, which Report
 * turns into log lines and a verdict. Each picture has to pass through Count first, for Report
 * asks the project only about dropped frames, names and frame indices.
 */
#include "capture/data/images/MissingPictures.h"

#include <algorithm>

#include "capture/data/DataManager.h"
#include "capture/data/RowAccess.h"
#include "capture/data/images/CaptureFrames.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

// Drop lists hold the capture's own frame numbers, so the sequence index is converted with the
// sensor's start frame. A frame without an index, or a sensor without a start frame, counts as not
// dropped.
bool IsDropped(const VDataManager& project, const TImageId& image) {
    std::int32_t startFrame = 0;
    const auto index = project.FrameIndexFromId(image.Frame);
    return index && project.GetImageStartFrame(image.Sensor, startFrame) &&
           ValueOrDefault(project.GetDatabase()->GetImageSequenceDrops(), image.Sensor)
               .contains(CaptureFrameNumber(static_cast<int>(*index), startFrame));
}

}  // namespace

void VMissingPictures::Count(const TImageId& image, bool isMissing) {
    auto& [wanted, missing] = m_Cameras[image.Sensor];
    ++wanted;
    if (isMissing) missing.insert(image.Frame);
}

bool VMissingPictures::IsMissing(const TImageId& image) const {
    const auto camera = m_Cameras.find(image.Sensor);
    return camera != m_Cameras.end() && camera->second.m_Missing.contains(image.Frame);
}

bool VMissingPictures::Report(const VDataManager& project, const char* operation) const {
    const auto hasNone = [](const auto& entry) {
        // Relies on each image being counted once: a second count of a missing frame raises
        // m_Wanted but not the set.
        return entry.second.m_Missing.size() == entry.second.m_Wanted;
    };
    const auto hasDroppedThem = [&](const auto& entry) {
        return std::ranges::all_of(entry.second.m_Missing, [&](FrameId frame) {
            return IsDropped(project, {frame, entry.first});
        });
    };
    if (!m_Cameras.empty() && std::ranges::all_of(m_Cameras, hasNone)) {
        // A single missing frame that was not dropped, on any camera, is enough to make this an
        // error.
        if (std::ranges::all_of(m_Cameras, hasDroppedThem)) return true;  // The import has told.
        VANTRACE_ERROR("Fenra", "%s | There are no pictures. Are the capture files in place?",
                       operation);
        return false;
    }
    for (const auto& [sensor, camera] : m_Cameras) {
        if (camera.m_Missing.empty()) continue;
        VANTRACE_WARN("Fenra", "%s | Camera [%s] lacks [%d] of [%d] pictures, first at frame [%d].",
                      operation, project.GetSensorName(sensor), camera.m_Missing.size(),
                      camera.m_Wanted,
                      project.FrameIndexFromId(*camera.m_Missing.begin()).value_or(0));
    }
    return true;
}

}  // namespace Fenra
