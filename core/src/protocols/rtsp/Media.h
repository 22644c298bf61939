#pragma once

#include <memory>

#include "core/src/protocols/rtp/packetizers/MediaFile.h"
#include "core/src/protocols/rtsp/Messages.h"
#include "quarnel/protocols/rtp/MediaPacketizer.h"
#include "quarnel/protocols/rtsp/Server.h"

namespace quarnel::protocols::rtsp {

/// A file of the server, with the packetizer that its contents call for.
struct Media {
    /// `path` is relative to the base directory. On `kOK`, the packetizer is initialised and the
    /// file is at its start.
    Reply::Status open(const std::string& path, Server& server);

    rtp::MediaFile file;
    std::unique_ptr<rtp::MediaPacketizer> packetizer;
};

}  // namespace quarnel::protocols::rtsp
