#pragma once

#include "core/src/strell/server/acquisition/ServerMediaAcquisitionThread.h"

namespace quarnel::strell {

/// What only the commands of clients do with a conduit.
struct ConduitAccess {
    /// Records what a sender streams over TCP into a new archive.
    static bool import(ServerConduit& conduit, std::shared_ptr<MediaSource> sender);
    /// Records and shares a source of the conduit's own, into a new archive unless one is named.
    static bool setSharedMediaSource(ServerConduit& conduit, std::shared_ptr<UDPMediaSource> source,
                                     unsigned int bufferLength,
                                     const std::optional<ArchiveID>& continuedArchive);
    /// Null when the conduit has no media handler.
    static auto getMediaAcquisitionThread(const ServerConduit& conduit) {
        return conduit.getMediaAcquisitionThread();
    }
};

}  // namespace quarnel::strell
