/*
 * Holds a list of regions and gives out one field of one region at a time. To describe a whole
 * region, a caller passes the same index to each accessor, from 0 to one less than
 * `getNumberOfROIs`.
 */
#pragma once

#include <vector>

#include "quarnel/base/Point.h"
#include "quarnel/base/Size.h"
#include "quarnel/codecs/jpeg2000/Box.h"

namespace quarnel::codecs::jpeg2000 {

/// "roid": regions of interest (ISO/IEC 15444-2 M.11.16).
class QUARNEL_API ROIDescriptionBox : public Box {
public:
    // One byte can count at most 255 regions, and the indices have the same width.
    unsigned char getNumberOfROIs() const { return _fields.regions.size(); }
    unsigned char getROIPresent(unsigned char index) const {
        return entry(_fields.regions, index).present;
    }
    unsigned char getROIType(unsigned char index) const {
        return entry(_fields.regions, index).type;
    }
    unsigned char getROICodingPriority(unsigned char index) const {
        return entry(_fields.regions, index).priority;
    }
    Point<unsigned int> getROILocation(unsigned char index) const {
        return entry(_fields.regions, index).location;
    }
    Size getROISize(unsigned char index) const { return entry(_fields.regions, index).size; }

protected:
    void clear() override { _fields = {}; }
    bool update() override;

private:
    struct Region {
        // Without these initializers, a `Region` declared without braces would have indeterminate
        // values in its three bytes.
        unsigned char present = 0, type = 0, priority = 0;
        Point<unsigned int> location;
        Size size;
    };

    struct Fields {
        std::vector<Region> regions;
    };

    Fields _fields;
};

}  // namespace quarnel::codecs::jpeg2000
