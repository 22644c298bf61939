#pragma once

#include <quarnel/base/Buffer.h>
#include <quarnel/codecs/klv/LocalSet.h>
#include <quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h>
#include <quarnel/codecs/mpeg2/systems/ProgramMapTable.h>
#include <quarnel/codecs/mpeg2/systems/TransportStreamEncoder.h>

#include <cstdint>
#include <ostream>

/// Writes one program of MPEG-2 video and synchronous KLV (MISB ST 1402) as a transport stream.
/// Times are in 90 kHz ticks. Failures to write show in the state of `out`.
class Multiplexer {
public:
    enum class Contents { Video, VideoAndMetadata };

    Multiplexer(std::ostream& out, Contents contents);

    /// A coded picture, in decoding order.
    void writePicture(quarnel::Buffer& picture, std::uint64_t pts, std::uint64_t dts);
    void writeMetadata(const quarnel::codecs::klv::LocalSet& set, std::uint64_t pts);

private:
    void encodeTables();
    void send();

    std::ostream& _out;
    quarnel::codecs::mpeg2::ProgramAssociationTable _association;
    quarnel::codecs::mpeg2::ProgramMapTable _program;
    quarnel::codecs::mpeg2::TransportStreamEncoder _encoder;
    quarnel::Buffer _packets;
    unsigned int _pictureCount = 0;
    std::uint8_t _cellCount = 0;
};
