#include "core/src/protocols/rtsp/Media.h"

#include "quarnel/codecs/h264/VideoUtilities.h"
#include "quarnel/protocols/rtp/H264VideoPacketizer.h"
#include "quarnel/protocols/rtp/MPEG2TSPacketizer.h"
#include "quarnel/protocols/rtp/MPEG2VideoPacketizer.h"

namespace quarnel::protocols::rtsp {
namespace {

using codecs::mpeg2::SystemUtilities;

constexpr unsigned int kProbeLength = 8 << 20;

/// A sliced file is named by its master file, or by its first slice. "clip/clip-0.mpg" is then
/// rewritten to "clip.mpg", the name by which `SlicedFile` knows it.
bool detectSlicedFile(std::string& filename) {
    if (filename.ends_with(".xml") || filename.ends_with(".XML")) {
        std::list<std::string> slices;
        return SlicedFile::getFilenames(slices, filename) && !slices.empty();
    }

    // Any other ending would change the directory's name, and so lead into another directory.
    constexpr std::size_t kExtensionLength = 4;
    const std::size_t dot = filename.find_last_of("./\\");
    if (dot == std::string::npos || filename[dot] != '.' ||
        filename.size() - dot != kExtensionLength) {
        return false;
    }
    const std::string extension = filename.substr(dot);
    const std::string directory = filename.substr(0, filename.rfind('/'));
    const std::string parent = directory.substr(directory.find_last_of("/\\") + 1);
    if (filename != directory + '/' + parent + "-0" + extension) return false;
    filename = directory + extension;
    return true;
}

template <class VideoUtilities>
bool isElementaryStream(const Buffer& start) {
    bool elementary = false;
    SystemUtilities::SystemTypeEnum type;
    return VideoUtilities::detect(start, elementary, type) && elementary;
}

std::unique_ptr<rtp::MediaPacketizer> createPacketizer(rtp::MediaFile& file, Server& server) {
    Buffer start(rtp::kLargeBlockLength);
    unsigned int ssrc;
    if (!file.readInto(start, kProbeLength) || !server.random(ssrc)) return nullptr;

    if (SystemUtilities::SystemTypeEnum type; SystemUtilities::detect(start, type)) {
        if (type != SystemUtilities::TRANSPORT_STREAM) return nullptr;
        auto packetizer = std::make_unique<rtp::MPEG2TSPacketizer>(ssrc);
        packetizer->setElementaryStreamMode(server.getMPEG2TSPacketizerStreamingMode());
        return packetizer;
    }
    if (isElementaryStream<codecs::mpeg2::VideoUtilities>(start)) {
        return std::make_unique<rtp::MPEG2VideoPacketizer>(ssrc);
    }
    if (isElementaryStream<codecs::h264::VideoUtilities>(start)) {
        return std::make_unique<rtp::H264VideoPacketizer>(ssrc);
    }
    return nullptr;
}

}  // namespace

Reply::Status Media::open(const std::string& path, Server& server) {
    std::string filename = server.getBaseMediaDirectory() + '/' + path;
    const bool sliced = detectSlicedFile(filename);
    if (!file.open(filename, sliced)) {
        return sliced ? Reply::kUnsupportedMediaType : Reply::kNotFound;
    }
    packetizer = createPacketizer(file, server);
    if (!packetizer) return Reply::kUnsupportedMediaType;
    file.seek(0);

    unsigned short sequenceNumber;
    if (!server.random(sequenceNumber)) return Reply::kInternalError;
    return packetizer->initialize(filename, sliced, sequenceNumber) ? Reply::kOK : Reply::kNotFound;
}

}  // namespace quarnel::protocols::rtsp
