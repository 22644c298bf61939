#pragma once

/// What the importers learn about capture files, and the rows that they add to a project.

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "capture/project/Database.h"
#include "capture/vesk/properties/Properties.h"
#include "capture/vesk/records/FileHeader.h"
#include "capture/vesk/records/FrameHeader.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {

/// One camera's share of a take, and the capture file that holds it.
struct VRecordedChannel {
    std::string m_Name;
    VVeskCaptureFileHeader m_Header;  ///< Repaired.
    VVeskProperties m_Properties;
    VVeskFrameHeader m_FirstFrame;  ///< Of the file or the take; where damaged, a later one.
    int m_Channel = 0;
    /// Of the pictures. The recorder's usual size where none can be decoded.
    std::uint32_t m_Width = 1280;
    std::uint32_t m_Height = 720;
    int m_BurnInX = 0;
    int m_BurnInY = 0;
    /// Where the take begins, counted from the file's first frame.
    int m_StartOffset = 0;
    /// What the burnt-in counter would show there, had no frame been dropped, and its growth in
    /// each further picture.
    int m_FirstCounter = 0;
    int m_CounterStep = 1;
    std::set<int> m_Drops;

    /// Names the recorder and the channel.
    std::string GetSensorName() const;
    /// 0 when it is not stated.
    std::uint64_t GetRecorderVersion() const;
};

/// Adds new frames and a sequence of them, in a compound edit.
void AddSequence(const std::shared_ptr<VDatabase>& database, std::size_t frameCount,
                 const std::string& editName);

/// Whether the sequence that was added last is the only one. A project has one clock and one set of
/// detector settings, which are those of its first take.
bool IsFirstTake(const VDatabase& database);

/// Adds a head camera. The project finds its file again from any working folder.
SensorId AddSensor(VDatabase& database, const VRecordedChannel& file);

/// By ascending `m_Channel`. Of two files of one channel, only the later is listed, with a warning.
template <class File>
std::vector<const File*> InChannelOrder(const std::vector<File>& files) {
    std::map<std::int64_t, const File*> byChannel;
    for (const File& file : files) {
        const File*& listed = byChannel[file.m_Channel];
        if (listed) {
            VANTRACE_WARN("Fenra", "[%s] is left out, for [%s] is of the same camera.",
                          listed->m_Name, file.m_Name);
        }
        listed = &file;
    }
    std::vector<const File*> ordered;
    for (const auto& [channel, file] : byChannel) ordered.push_back(file);
    return ordered;
}

}  // namespace Fenra
