#pragma once

#include <quarnel/codecs/klv/Decoder.h>
#include <quarnel/codecs/mpeg2/systems/PESPacket.h>
#include <quarnel/gis/CameraMetadata.h>
#include <quarnel/misb/PredatorMetadata.h>
#include <quarnel/misb/UASDatalinkMetadata.h>

#include <cstdint>
#include <optional>

/// All that a stream has told about the camera, as of one of its sets.
struct Report {
    std::optional<std::uint64_t> pts;
    quarnel::gis::CameraMetadata camera = {};
};

/// Turns the packets of one PID into reports. Whatever is not a UAS Datalink or a Predator set is
/// passed over. A set that leaves items out keeps those of the sets before it.
class KlvStream {
public:
    KlvStream();

    /// After each packet, call `next` until it gives nothing.
    void read(const quarnel::codecs::mpeg2::PESPacket& packet);
    std::optional<Report> next();

private:
    quarnel::codecs::klv::Decoder _decoder;
    quarnel::misb::UASDatalinkMetadata _datalink;
    quarnel::misb::PredatorMetadata _predator;
    std::optional<std::uint64_t> _pts;
};
