#pragma once

#include <optional>
#include <string>

#include "core/src/base/files/File.h"

namespace quarnel::strell {

/// Dropping a slice changes first the files and then the database. Meanwhile this note lies beside
/// the master file, so that a server which is killed in between can finish the work later.
class CutNote {
public:
    struct Cut {
        unsigned long long length = 0;
        /// Of the last annotation action before the cut. Once the actions have moved, none is
        /// there.
        unsigned long long lastOffset = 0;
    };

    /// Notes that the first slice is about to go. On a full disk it goes without a note.
    CutNote(const std::string& masterFilename, unsigned long long lastOffset);
    /// Takes over a note whose writer has died, if there is one, and deletes a slice that it left.
    explicit CutNote(const std::string& masterFilename);
    /// Deletes the note.
    ~CutNote();

    /// What a dead writer had cut off the archive.
    const std::optional<Cut>& getAbandonedCut() const { return _abandonedCut; }

private:
    const std::string _path;
    files::File _file;  ///< Locked, which tells a living writer from a dead one.
    std::optional<Cut> _abandonedCut;
};

}  // namespace quarnel::strell
