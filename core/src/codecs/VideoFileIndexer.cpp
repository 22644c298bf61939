/*
 * Finds access points in a video file that is either an elementary stream or a container with one
 * chosen video stream. Both initialize() overloads settle the container fields and share open(),
 * which examines the file, while deserialize() restores saved findings instead. The searches need
 * one of these to have succeeded. They go through scan(), which builds a scanner from the stored
 * fields; its callback publishes the position in `_currentOffset` and returns false once
 * `_aborted` is set.
 */
#include "quarnel/codecs/VideoFileIndexer.h"

#include "core/src/codecs/mpeg2/systems/files/MovingVideo.h"
#include "core/src/codecs/mpeg2/systems/files/Records.h"
#include "core/src/codecs/mpeg2/systems/files/Signatures.h"
#include "core/src/codecs/mpeg2/systems/files/StartCodeScanner.h"

namespace quarnel::codecs {

bool VideoFileIndexer::initialize(const std::string& filename, bool sliced) {
    if (_initialized) reset();
    mpeg2::SystemUtilities system;
    _elementary = !system.initialize(filename, sliced);
    constexpr std::size_t kSignatureLength = 2048;
    // Elementary is a verdict by elimination, so the first bytes are tested too, and a padded
    // length found there turns the file down before its name is stored.
    if (_elementary &&
        findPaddedLength(ByteSource::open(filename, sliced)->read(0, kSignatureLength)) != 0) {
        return false;
    }
    _systemType = system.getSystemType();
    system.getVideoPID(_videoPID);
    return open(filename, sliced);
}

bool VideoFileIndexer::initialize(const std::string& filename, bool sliced,
                                  unsigned short videoPID) {
    if (_initialized) reset();
    _elementary = false;
    _systemType = SystemTypeEnum::TRANSPORT_STREAM;
    _videoPID = videoPID;
    return open(filename, sliced);
}

// The fields are set before examine() so that a scan made from it reads the new file. A failure
// clears them again, so no half-examined file remains.
bool VideoFileIndexer::open(const std::string& filename, bool sliced) {
    _filename = filename;
    _sliced = sliced;
    _aborted = false;
    _initialized = examine();
    if (!_initialized) reset();
    return _initialized;
}

void VideoFileIndexer::reset() {
    _initialized = false;
    _filename.clear();
    _currentOffset = 0;
    _movingVideo.reset();
    forgetFindings();
}

bool VideoFileIndexer::getNextAccessPoint(std::uint64_t& offset, std::uint64_t from) {
    return begin() && findAccessPoint(offset, from, DirectionEnum::FORWARD);
}

bool VideoFileIndexer::getPreviousAccessPoint(std::uint64_t& offset, std::uint64_t from) {
    if (!begin()) return false;
    // Stays at the end of the file if no access point follows, since findAccessPoint() writes its
    // result only on success. The reverse search starts here rather than at `from`.
    std::uint64_t next = kEndOfFile;
    findAccessPoint(next, from, DirectionEnum::FORWARD);
    return findAccessPoint(offset, next, DirectionEnum::REVERSE);
}

bool VideoFileIndexer::serialize(Serializer& serializer) const {
    return _initialized && serializer.serializeAll(_filename, _sliced) && writeFindings(serializer);
}

bool VideoFileIndexer::deserialize(Deserializer& deserializer) {
    reset();
    _initialized = deserializer.deserializeAll(_filename, _sliced) && readFindings(deserializer);
    if (!_initialized) reset();
    return _initialized;
}

// Replaces the stored path without examining the file, so the restored offsets fit only if its
// content is the same.
bool VideoFileIndexer::deserialize(Deserializer& deserializer, const std::string& filename,
                                   bool sliced) {
    if (!deserialize(deserializer)) return false;
    _filename = filename;
    _sliced = sliced;
    return true;
}

bool VideoFileIndexer::begin() {
    _aborted = false;
    return _initialized;
}

StartCodeScanner VideoFileIndexer::scan(std::uint64_t from, DirectionEnum direction,
                                        std::size_t lookahead) {
    const auto container =
        _elementary ? std::nullopt : std::optional(Container{_systemType, _videoPID});
    // The callback captures `this`, so the scanner must not outlive the indexer.
    const auto proceed = [this](std::uint64_t offset) {
        _currentOffset = offset;
        return !_aborted;
    };
    auto source = ByteSource::open(_filename, _sliced);
    // One MovingVideo serves successive scans until reset(). Testing `container` keeps elementary
    // files out, whatever `_systemType` holds.
    if (container && _systemType == SystemTypeEnum::TRANSPORT_STREAM) {
        if (!_movingVideo) _movingVideo = std::make_shared<MovingVideo>();
        source = _movingVideo->follow(std::move(source), _videoPID);
    }
    return {std::move(source),
            container,
            {from, direction, lookahead, hasLongStartCodes(), BUFFER_LENGTH, proceed}};
}

bool VideoFileIndexer::writeContainer(Serializer& serializer) const {
    return serializer.serializeAll(_elementary, static_cast<unsigned int>(_systemType), _videoPID);
}

// Must read in the order in which writeContainer() writes.
bool VideoFileIndexer::readContainer(Deserializer& deserializer) {
    return deserializer.deserialize(_elementary) && readEnum(deserializer, _systemType) &&
           deserializer.deserialize(_videoPID);
}

bool VideoFileIndexer::findAccessPoint(std::uint64_t& offset, std::uint64_t from,
                                       DirectionEnum direction) {
    // With the byte before `from`, the end of a four-byte start code is not taken for a whole one.
    const bool looksBack = direction == DirectionEnum::FORWARD && _elementary && from > 0;
    StartCodeScanner scanner = scan(looksBack ? from - 1 : from, direction, 1);
    while (const auto unit = scanner.next()) {
        // With `from` at 1000 the scan starts at 999: a unit reported at 999 is skipped, one at
        // 1000 counts.
        if (!isAccessPoint(unit->code()) || (looksBack && unit->offset < from)) continue;
        offset = unit->offset;
        return true;
    }
    return false;
}

}  // namespace quarnel::codecs
