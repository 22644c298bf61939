/*
 * Keeps what a placeholder tells about an original box, an equivalent box and codestreams. The
 * bits of one flags word tell which of them are present, so a caller asks the `has` methods before
 * using the matching ID or header.
 */
#pragma once

#include <vector>

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "phld": stands in for a box that a JPIP server sends in a data-bin of its own (ISO/IEC 15444-9
/// A.3.6.3).
class QUARNEL_API PlaceholderBox : public Box {
public:
    unsigned int getFlags() const { return _fields.flags; }
    // The three bits are tested independently: flags of 5 mean an original bin and a codestream,
    // but no equivalent bin.
    bool hasOriginalBin() const { return _fields.flags & 1; }
    bool hasEquivilantBin() const { return _fields.flags & 2; }
    bool hasCodeStream() const { return _fields.flags & 4; }
    unsigned long long getOriginalBinID() const { return _fields.originalID; }
    bool getOriginalBoxHeader(Buffer& header) const;
    unsigned long long getEquivilantBinID() const { return _fields.equivalentID; }
    bool getEquivilantBoxHeader(Buffer& header) const;
    unsigned long long getCodeStreamID() const { return _fields.codeStreamID; }
    unsigned int getNumberOfCodeStreams() const { return _fields.codeStreams; }

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Fields {
        unsigned int flags = 0, codeStreams = 0;
        // 0 is the cleared value but can also be a real ID, so it does not show by itself that an
        // ID is missing.
        unsigned long long originalID = 0, equivalentID = 0, codeStreamID = 0;
        std::vector<unsigned char> originalHeader, equivalentHeader;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
