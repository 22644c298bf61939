/*
 * Receives the media of a server, runs it through a transport stream reader, and hands the packets
 * and tables that come out to the `on...` methods, which do nothing here. On the side it judges
 * whether the media is a transport stream at all, by counting the bytes that come before the first
 * packet or association table. `mediaSourceSet` starts that judgement afresh for each source, and
 * at most one report follows until the next. Commands that seek a time are answered from the file
 * itself, apart from the media that flows.
 */
#include "quarnel/strell/tools/MPEG2TSServerMediaHandler.h"

#include <mutex>
#include <optional>

#include "core/src/codecs/mpeg2/systems/files/Signatures.h"
#include "core/src/strell/tools/demultiplexing/TransportReader.h"
#include "core/src/strell/tools/server/PTSLookup.h"
#include "quarnel/base/Logger.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"

namespace quarnel::strell::tools {

using namespace codecs::mpeg2;

namespace {

/// Tables come ten times a second, so no transport stream goes on for so long without one.
constexpr unsigned long long kEnoughToTell = 1 << 20;

}  // namespace

// The decoder is declared before the reader, since members are constructed in that order and the
// reader is given the decoder.
struct MPEG2TSServerMediaHandler::Parts {
    explicit Parts(TransportReader::Receivers receivers) : reader(decoder, std::move(receivers)) {}

    TransportStreamDecoder decoder;
    TransportReader reader;
    /// What has come before the first table or packet; nothing once that is there.
    std::optional<unsigned long long> unknownLength = 0;
    std::size_t paddedLength = 0;  ///< Of the packets with which the media begins.

    std::mutex filenameMutex;  ///< Commands come on the threads of the clients.
    std::string filename;
};

MPEG2TSServerMediaHandler::MPEG2TSServerMediaHandler(DataSource* dataSource,
                                                     const std::string& archiveExtension,
                                                     unsigned int maximumSliceLength)
    : ServerMediaHandler(dataSource, archiveExtension, maximumSliceLength),
      _parts(std::make_unique<Parts>(
          TransportReader::Receivers{.packet =
                                         [this](auto& packet, auto pid) {
                                             // One packet settles that this is a transport stream,
                                             // and the count ends. The offset passed on is that of
                                             // the piece received last, not the place of the
                                             // packet within it.
                                             _parts->unknownLength.reset();
                                             onPESPacket(&packet, pid, _lastOffset);
                                         },
                                     .associations =
                                         [this](auto& table) {
                                             _parts->unknownLength.reset();
                                             onProgramAssociationTable(table);
                                         },
                                     .map = [this](auto& table) { onProgramMapTable(table); }})) {}

MPEG2TSServerMediaHandler::~MPEG2TSServerMediaHandler() = default;

void MPEG2TSServerMediaHandler::receiveCommand(Command& command) {
    PTSLookup lookup("pts");
    {
        // Held just while the name is copied: a search through a file may take long, and
        // `mediaSourceSet` waits for the same lock.
        const std::lock_guard lock(_parts->filenameMutex);
        lookup.setArchive(_parts->filename);
    }
    lookup.answer(command, _lastOffset);  // Meanwhile the conduit may be given another source.
}

bool MPEG2TSServerMediaHandler::initialize() {
    if (_parts->decoder.initialize()) return true;
    Logger::log("MPEG2TSServerMediaHandler", "initialize",
                "The transport stream decoder failed to initialize.");
    return false;
}

bool MPEG2TSServerMediaHandler::receiveMedia(const unsigned char* data, unsigned int length,
                                             unsigned long long offset, unsigned int& lengthRead,
                                             Archive* archive,
                                             unsigned long long& offsetAdjustment) {
    // Set before anything is read, because the packet receiver passes it on during the calls
    // below.
    _lastOffset = offset;
    if (!ServerMediaHandler::receiveMedia(data, length, offset, lengthRead, archive,
                                          offsetAdjustment)) {
        return false;
    }
    // True for the first bytes of a source only: an empty optional is unequal to 0, and so is a
    // count that has begun.
    if (_parts->unknownLength == 0u) {
        _parts->paddedLength = codecs::findPaddedLength({data, length});
    }
    // Media that the reader does not take is no failure here, and is left to the count below. Only
    // a drain that fails ends the reception.
    if (_parts->reader.read(data, length) && !_parts->reader.drain()) return false;
    // Counted after the reading, which may just have cleared the optional. With pieces of 65536
    // bytes, the sixteenth brings the count to 1048576 and so the report.
    if (auto& unknown = _parts->unknownLength; unknown && (*unknown += length) >= kEnoughToTell) {
        reportOtherMedia();
    }
    return true;
}

void MPEG2TSServerMediaHandler::mediaAcquisitionStopped() {
    // Catches media that ends short of the limit. Nothing is said where no byte came, or where the
    // count was cleared by a packet, a table or an earlier report.
    if (_parts->unknownLength.value_or(0) > 0) reportOtherMedia();
}

void MPEG2TSServerMediaHandler::reportOtherMedia() {
    _parts->unknownLength.reset();
    const std::size_t length = _parts->paddedLength;
    Logger::log("MPEG2TSServerMediaHandler", "receiveMedia",
                length == 0 ? "The media is no transport stream, and will not play."
                            : "The media will not play. " + codecs::describePaddedPackets(length));
}

bool MPEG2TSServerMediaHandler::mediaSourceSet(ArchiveInformation& archive, bool) {
    _parts->reader.reset();
    _parts->unknownLength = 0;
    const std::lock_guard lock(_parts->filenameMutex);
    _parts->filename = archive.getFilename();
    _lastOffset = 0;
    return true;
}

void MPEG2TSServerMediaHandler::onPESPacket(PESPacket*, unsigned short, unsigned long long) {}
void MPEG2TSServerMediaHandler::onProgramAssociationTable(ProgramAssociationTable&) {}
void MPEG2TSServerMediaHandler::onProgramMapTable(ProgramMapTable&) {}

}  // namespace quarnel::strell::tools
