/*
 * Holds two masks for the file as a whole and two lists of features, each feature with a mask of
 * its own. Standard features are named by a 16-bit number and vendor features by a 16-byte UUID,
 * and each list is indexed separately from 0. The masks are given out as 64-bit integers, whatever
 * length `getMaskLength` reports.
 */
#pragma once

#include <array>
#include <vector>

#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "rreq": the features that a JPX file uses (ISO/IEC 15444-2 M.11.1).
class QUARNEL_API ReaderRequirementsBox : public Box {
public:
    /// In bytes.
    unsigned char getMaskLength() const { return _fields.maskLength; }
    unsigned long long getFullyUnderstandableAspectsMask() const { return _fields.understandMask; }
    unsigned long long getDecodeCompletelyMask() const { return _fields.decodeMask; }
    unsigned short getNumberOfStandardFlags() const { return _fields.standard.size(); }
    unsigned short getStandardFlag(unsigned short index) const {
        return entry(_fields.standard, index).name;
    }
    unsigned long long getStandardMask(unsigned short index) const {
        return entry(_fields.standard, index).mask;
    }
    unsigned short getNumberOfVendorFeatures() const { return _fields.vendor.size(); }
    /// False, leaving `uuid` as it is, for an index out of range.
    bool getVendorFeature(unsigned char uuid[16], unsigned short index) const;
    unsigned long long getVendorMask(unsigned short index) const {
        return entry(_fields.vendor, index).mask;
    }

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    // One template serves both lists, as only the type of the name differs. It has no
    // initializers, so an entry starts with zeros only when it is value-initialized, as with `{}`.
    template <class Name>
    struct Feature {
        Name name;
        unsigned long long mask;
    };

    struct Fields {
        unsigned char maskLength = 0;
        // Each is wide enough for a mask of up to 8 bytes.
        unsigned long long understandMask = 0, decodeMask = 0;
        std::vector<Feature<unsigned short>> standard;
        std::vector<Feature<std::array<unsigned char, 16>>> vendor;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
