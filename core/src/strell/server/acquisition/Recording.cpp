#include "core/src/strell/server/acquisition/Recording.h"

#include <array>
#include <filesystem>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "quarnel/base/Logger.h"

namespace quarnel::strell {

namespace {

constexpr std::size_t kPacketSize = codecs::mpeg2::TransportPacket::kSize;
/// So many packets in a row are no coincidence.
constexpr std::size_t kSurePackets = 5;

/// How many of the last bytes belong to a transport packet that is not whole. None does where the
/// bytes before are no transport stream.
std::size_t countPartOfPacket(codecs::ByteSpan end) {
    const std::size_t begin = codecs::mpeg2::findPackets(end, 0, kSurePackets + 1);
    // A short file may have fewer, from its first byte on.
    const bool isSure = begin == 0 || begin + kSurePackets * kPacketSize < end.size();
    return isSure ? (end.size() - begin) % kPacketSize : 0;
}

std::size_t countPartOfPacket(const std::string& slicedFile) {
    std::array<unsigned char, (kSurePackets + 1) * kPacketSize> end;
    SlicedFile file;
    if (!file.open(slicedFile, SlicedFile::READ)) return 0;
    file.seek(-static_cast<long long>(end.size()), SlicedFile::END);
    const int count = file.read(end.data(), end.size());
    return countPartOfPacket(codecs::ByteSpan(end).first(std::max(count, 0)));
}

bool cutOffEnd(const std::string& slicedFile, unsigned long long count) {
    std::list<std::string> paths;
    if (!SlicedFile::getFilenames(paths, slicedFile)) return false;
    // A finished slice may have its length in the master file, and stays as it is.
    std::error_code error;
    const auto size = paths.empty() ? 0 : std::filesystem::file_size(paths.back(), error);
    if (!error && size > 0) {
        std::filesystem::resize_file(paths.back(), size - std::min<std::uintmax_t>(size, count),
                                     error);
    }
    return !error;
}

}  // namespace

Recording::~Recording() {
    unsigned long long length = 0;
    const bool isEmpty = _archive.isOpen() && _archive.getLength(length) && length == 0;
    _archive.close();
    _claim.reset();
    if (isEmpty && !_isNew) {
        Logger::log("No media was recorded: " + _information.getFilename());
    }
    if (_isNew || (isEmpty && !_keepsEmpty && _manager.getEmptyArchiveRemovalEnabled())) {
        _manager.removeArchive(_information);
    }
}

Outcome Recording::open(Recordings& recordings, unsigned int conduitNumber,
                        ServerMediaHandler& handler, bool takesDatagrams) {
    _claim = recordings.claim(conduitNumber, _information.getID());
    if (!_claim) return failure("The archive is actively being written.");
    // Until it was claimed, a client could have removed it.
    if (!_isNew && !_manager.getArchive(_information.getID(), _information)) {
        return failure("The archive does not exist.");
    }
    if (Outcome initialized = initializeArchive(handler); !initialized) return initialized;
    // A kill can leave half a datagram, which would put all that follows out of step.
    const std::string filename = _information.getFilename();
    const std::size_t part = takesDatagrams && !_isNew ? countPartOfPacket(filename) : 0;
    if ((part != 0 && !cutOffEnd(filename, part)) || !_manager.open(_archive)) {
        return failure("Failed to open Archive.");
    }
    return require(_archive.getLength(_soundLength), "Failed to get Archive length.");
}

void Recording::markFailed() {
    // Measured now: by the time of `recover`, old slices may have gone to make room.
    _archive.close();
    unsigned long long length = 0;
    _archive.getLength(length);
    _unsoundLength = length - std::min(length, _soundLength);
    _manager.open(_archive);
}

bool Recording::recover() {
    _archive.close();
    if (!cutOffEnd(_information.getFilename(), *_unsoundLength)) return false;
    _unsoundLength = 0;
    if (!_manager.open(_archive)) return false;
    markSound();
    _unsoundLength.reset();
    return true;
}

Outcome Recording::initializeArchive(ServerMediaHandler& handler) {
    if (!handler.getUseMasterFile()) {
        return require(_archive.initialize(_information), "Failed to initialize Archive (2).");
    }
    return require(_archive.initialize(_information, handler.getArchiveExtension(),
                                       handler.getArchiveSliceFilename(_information)),
                   "Failed to initialize Archive (1).");
}

}  // namespace quarnel::strell
