#include "KlvStream.h"

#include <quarnel/codecs/klv/LocalSet.h>
#include <quarnel/codecs/klv/UniversalSet.h>
#include <quarnel/codecs/mpeg2/systems/MetadataAccessUnitCell.h>

#include <string>

using namespace quarnel;
using namespace quarnel::codecs;

namespace {

/// Synchronous metadata should come in access unit cells, but often does not. A payload is taken
/// for cells when their lengths add up to its own.
void unwrap(Buffer& payload, Buffer& klv) {
    mpeg2::MetadataAccessUnitCell cell;
    while (cell.read(payload)) {
        cell.getData(klv);
        if (payload.getLength() == 0) return;
    }
    klv.clear();
    payload.copy(klv);
}

/// SMPTE ST 336 gives the keys of all sets the same five first bytes.
bool beginsWithSet(const Buffer& klv) {
    std::string start;
    klv.peek(start, 5);
    return start == "\x06\x0E\x2B\x34\x02";
}

}  // namespace

KlvStream::KlvStream() {
    _decoder.initialize();
}

void KlvStream::read(const mpeg2::PESPacket& packet) {
    Buffer klv;
    unwrap(*packet.getPayload(), klv);

    // A set may span packets, but one that was cut short must not swallow the next.
    const bool isFreshStart = beginsWithSet(klv);
    if (isFreshStart) _decoder.reset();
    if (packet.hasPresentationTimestamp()) {
        _pts = packet.getPresentationTimestamp();
    } else if (isFreshStart) {
        _pts.reset();
    }
    _decoder.read(klv);
}

std::optional<Report> KlvStream::next() {
    while (_decoder.decode() != klv::Decoder::NONE) {
        Report report{_pts};
        if (klv::LocalSet set; _decoder.getLocalSet(set) && _datalink.update(set)) {
            _datalink.convert(report.camera);
            return report;
        }
        if (klv::UniversalSet set; _decoder.getUniversalSet(set) && _predator.update(set)) {
            _predator.convert(report.camera);
            return report;
        }
    }
    return std::nullopt;
}
