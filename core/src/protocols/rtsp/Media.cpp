#include "core/src/protocols/rtsp/Media.h"

#include "core/src/codecs/mpeg2/systems/files/Signatures.h"
#include "core/src/codecs/mpeg2/systems/files/StartCodeScanner.h"
#include "quarnel/codecs/h264/VideoUtilities.h"
#include "quarnel/protocols/rtp/H264VideoPacketizer.h"
#include "quarnel/protocols/rtp/MPEG2TSPacketizer.h"
#include "quarnel/protocols/rtp/MPEG2VideoPacketizer.h"

namespace quarnel::protocols::rtsp {
namespace {

using codecs::mpeg2::SystemUtilities;

/// How much of an elementary stream is searched for its first access point.
constexpr std::uint64_t kProbeReach = 8 << 20;

/// A sliced file is named by its master file, or by its first slice. "clip/clip-0.mpg" is then
/// rewritten to "clip.mpg", the name by which `SlicedFile` knows it.
bool detectSlicedFile(std::string& filename) {
    if (filename.ends_with(".xml") || filename.ends_with(".XML")) {
        std::list<std::string> slices;
        return SlicedFile::getFilenames(slices, filename) && !slices.empty();
    }

    const std::size_t dot = filename.find_last_of("./\\");
    if (dot == std::string::npos || filename[dot] != '.') return false;
    const std::string extension = filename.substr(dot);
    const std::string directory = filename.substr(0, filename.rfind('/'));
    const std::string parent = directory.substr(directory.find_last_of("/\\") + 1);
    if (filename != directory + '/' + parent + "-0" + extension) return false;
    filename = directory + extension;
    return true;
}

/// Whether it is video of which `isAccessPoint` knows the access points by their start codes. The
/// file is not held as a whole: the thread of each client would keep that memory.
template <class VideoUtilities>
bool isElementaryStream(const std::shared_ptr<codecs::ByteSource>& source,
                        bool (*isAccessPoint)(std::uint8_t code)) {
    codecs::StartCodeScanner scanner(source, std::nullopt, {});
    scanner.stopAfter(kProbeReach);
    auto unit = scanner.next();
    while (unit && !isAccessPoint(unit->code())) unit = scanner.next();
    if (!unit) return false;

    Buffer start(rtp::kFormatLength);
    rtp::appendBytes(start, source->read(unit->offset, rtp::kFormatLength));
    bool elementary = false;
    SystemUtilities::SystemTypeEnum type;
    return VideoUtilities::detect(start, elementary, type) && elementary;
}

std::unique_ptr<rtp::MediaPacketizer> createPacketizer(const std::string& filename, bool sliced,
                                                       Server& server) {
    const auto source = codecs::ByteSource::open(filename, sliced);
    unsigned int ssrc;
    if (!server.random(ssrc)) return nullptr;

    if (const auto type = codecs::findSignature(*source)) {
        if (type != SystemUtilities::TRANSPORT_STREAM) return nullptr;
        auto packetizer = std::make_unique<rtp::MPEG2TSPacketizer>(ssrc);
        packetizer->setElementaryStreamMode(server.getMPEG2TSPacketizerStreamingMode());
        return packetizer;
    }
    const auto isSequenceHeader = [](std::uint8_t code) {
        return code == rtp::MPEG2VideoPacketizer::SEQUENCE_HEADER_CODE;
    };
    if (isElementaryStream<codecs::mpeg2::VideoUtilities>(source, isSequenceHeader)) {
        return std::make_unique<rtp::MPEG2VideoPacketizer>(ssrc);
    }
    const auto isParameterSet = [](std::uint8_t code) {
        return (code & 0x1F) == rtp::H264VideoPacketizer::SEQUENCE_PARAMETER_SET_TYPE;
    };
    if (isElementaryStream<codecs::h264::VideoUtilities>(source, isParameterSet)) {
        return std::make_unique<rtp::H264VideoPacketizer>(ssrc);
    }
    return nullptr;
}

}  // namespace

Reply::Status Media::open(const std::string& path, Server& server) {
    std::string filename;
    bool sliced = false;
    const auto openFile = [&](const std::string& name) {
        filename = server.getBaseMediaDirectory() + '/' + name;
        sliced = detectSlicedFile(filename);
        return file.open(filename, sliced);
    };
    // A file may also have been given a name with a "%20" of its own.
    const auto plainName = unescapePath(path);
    if (!openFile(path) && (!plainName || !openFile(*plainName))) {
        return sliced ? Reply::kUnsupportedMediaType : Reply::kNotFound;
    }
    packetizer = createPacketizer(filename, sliced, server);
    if (!packetizer) return Reply::kUnsupportedMediaType;

    unsigned short sequenceNumber;
    if (!server.random(sequenceNumber)) return Reply::kInternalError;
    if (!packetizer->initialize(filename, sliced, sequenceNumber)) return Reply::kNotFound;
    // A transport stream may hold only video of a kind that is not sent by itself.
    std::list<std::string> streams;
    packetizer->getStreams(streams);
    return streams.empty() ? Reply::kUnsupportedMediaType : Reply::kOK;
}

}  // namespace quarnel::protocols::rtsp
