#pragma once

#include <optional>
#include <string>

#include "quarnel/codecs/mpeg2/systems/SystemUtilities.h"
#include "quarnel/strell/protocol/Command.h"

namespace quarnel::strell::tools {

/// Fills the reply: failed where there is a `failure`, and succeeded otherwise.
void conclude(Reply& reply, const std::optional<std::string>& failure);

/// Answers `GET_PTS_OFFSET` for one archive, and refuses every other command.
class PTSLookup {
public:
    /// `ptsLabel` is what a failure's text calls the time that was sought.
    explicit PTSLookup(const char* ptsLabel) : _ptsLabel(ptsLabel) {}

    void setArchive(const std::string& filename);
    /// The search begins at the byte offset `start`, and fails once the command is abandoned.
    void answer(Command& command, unsigned long long start);

private:
    std::optional<std::string> handleGetPTSOffset(Command& command, unsigned long long start);

    const char* _ptsLabel;
    std::string _filename;
    codecs::mpeg2::SystemUtilities _utilities;
};

}  // namespace quarnel::strell::tools
