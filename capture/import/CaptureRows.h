#pragma once

/// The rows that the importers add to a project.

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "capture/project/Database.h"
#include "capture/vesk/records/FrameHeader.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {

/// Adds new frames and a sequence of them, in a compound edit.
void AddSequence(const std::shared_ptr<VDatabase>& database, std::size_t frameCount,
                 const std::string& editName);

/// Whether the sequence that was added last is the only one. A project has one clock and one set of
/// detector settings, which are those of its first take.
bool IsFirstTake(const VDatabase& database);

/// A head camera's sensor, named after the recorder that wrote `frame` and the channel.
VSensorData DescribeSensor(const VVeskFrameHeader& frame, std::int64_t channel, std::uint32_t width,
                           std::uint32_t height);

/// Adds a head camera whose first frame lies `startFrame` frames into its capture file. The project
/// finds that again from any working folder.
SensorId AddCaptureSensor(VDatabase& database, const VSensorData& sensor, const std::string& file,
                          int startFrame);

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
