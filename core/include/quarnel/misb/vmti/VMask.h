#pragma once

#include <utility>

#include "quarnel/base/Rectangle.h"
#include "quarnel/misb/vmti/VMTISet.h"

namespace quarnel::vision {
class Mask;
}

namespace quarnel::misb {

/// The pixels of a target (MISB ST 0903), as a polygon or as runs.
class QUARNEL_API VMask : public VMTISet {
public:
    static constexpr unsigned char LOCAL_SET_KEY[16] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x03,
                                                        0x01, 0x01, 0x0E, 0x01, 0x03, 0x03,
                                                        0x08, 0x00, 0x00, 0x00};
    /// Tags of its items are below this.
    static constexpr unsigned int MAXIMUM_ITEMS = 3;

    enum LocalDataSetTagEnum : unsigned int {
        POLYGON = 1,
        BIT_MASK = 2,
    };

    /// The pixel numbers of the vertices.
    using Polygon = std::vector<unsigned long long>;
    /// A first pixel number and a length. A run may cross the end of a row.
    using Run = std::pair<unsigned long long, unsigned long long>;
    using Runs = std::vector<Run>;

    VMask();

    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;

    bool update(const klv::LocalSet& set);
    /// False for a pixel number beyond 48 bits.
    bool encode(klv::LocalSet& set) const;
    bool copy(VMask& target) const;
    using MetadataSet::clear;
    void clear(LocalDataSetTagEnum tag) { clearItem(tag); }

    bool getPolygon(Polygon& value) const { return getMember(POLYGON, _polygon, value); }
    /// Needs three vertices.
    bool setPolygon(const Polygon& value) {
        return value.size() >= 3 && setMember(POLYGON, _polygon, value);
    }

    bool getBitMask(Runs& value) const { return getMember(BIT_MASK, _runs, value); }
    /// Needs a run.
    bool setBitMask(const Runs& value) {
        return !value.empty() && setMember(BIT_MASK, _runs, value);
    }

    /// Clears `mask`, which has the frame's size, and draws the runs. False at the first run that
    /// leaves the frame; those before it are drawn.
    bool getBitMask(vision::Mask& mask) const;
    /// `mask` has the frame's size.
    bool setBitMask(const vision::Mask& mask);

    /// The bounds of the runs. False when they cover no pixel, or leave the frame.
    bool getBitMaskROI(Rectangle& region, const Size& frame) const;
    /// Also gives `mask` the size of that region, and draws the runs into it.
    bool getBitMask(vision::Mask& mask, Rectangle& region, const Size& frame) const;

private:
    struct Definition;

    Polygon _polygon;
    Runs _runs;
};

}  // namespace quarnel::misb
