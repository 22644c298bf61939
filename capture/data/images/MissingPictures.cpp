#include "capture/data/images/MissingPictures.h"

#include <algorithm>

#include "capture/data/DataManager.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {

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
        return entry.second.m_Missing.size() == entry.second.m_Wanted;
    };
    if (!m_Cameras.empty() && std::ranges::all_of(m_Cameras, hasNone)) {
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
