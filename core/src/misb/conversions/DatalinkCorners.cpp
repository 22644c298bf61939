/*
 * Reads and writes image corners that a set can hold in two forms, as offsets from its frame
 * centre or as full coordinates. Reading prefers a complete offset pair and then a complete full
 * pair. Writing clears both forms, tries the offsets, reads them back through the same path that
 * readers take, and adds full coordinates if that gives no complete corner. The frame centre must
 * therefore be in the set before a corner is written.
 */
#include "core/src/misb/conversions/DatalinkCorners.h"

namespace quarnel::misb {
namespace {

using Datalink = UASDatalinkMetadata;
using Corner = Datalink::CornerPointEnum;
using Getter = Datalink::StatusEnum (Datalink::*)(Corner, double&) const;

std::optional<double> itemOf(const Datalink& set, Getter getter, Corner corner) {
    double degrees = 0;
    const bool isValid = (set.*getter)(corner, degrees) == Datalink::VALID;
    return isValid ? std::optional(degrees) : std::nullopt;
}

Position offsetCornerOf(const Datalink& set, Corner corner) {
    const auto latitude = valueOf(set, &Datalink::getFrameCenterLatitude);
    const auto longitude = valueOf(set, &Datalink::getFrameCenterLongitude);
    const auto north = itemOf(set, &Datalink::getOffsetCornerLatitude, corner);
    const auto east = itemOf(set, &Datalink::getOffsetCornerLongitude, corner);
    Position position;
    if (latitude && north) position.latitude = *latitude + *north;
    // A centre at 179.99 with an offset of 0.03 gives 180.02, which wraps to -179.98.
    if (longitude && east) position.longitude = wrapLongitude(*longitude + *east);
    return position;
}

}  // namespace

Position cornerOf(const Datalink& set, Corner corner) {
    const Position near = offsetCornerOf(set, corner);
    if (near.isComplete()) return near;
    const Position full{itemOf(set, &Datalink::getCornerLatitudeFull, corner),
                        itemOf(set, &Datalink::getCornerLongitudeFull, corner)};
    // The two forms are never mixed: a partial offset pair is returned as it is unless the full
    // pair is complete.
    return full.isComplete() || (!near.latitude && !near.longitude) ? full : near;
}

void clearCorner(Datalink& set, Corner corner) {
    constexpr unsigned int kFirstTags[] = {26, 27, 82, 83};  // MISB ST 0601
    // Each corner takes two tags in either form, so corner value 2 clears 30, 31, 86 and 87.
    for (const unsigned int tag : kFirstTags) set.clear(tag + 2 * corner);
}

void replaceCorner(Datalink& set, Corner corner, const Position& point, const Position& center) {
    clearCorner(set, corner);
    if (center.isComplete()) {
        // Beyond 0.075 degrees, an offset has only a code that says so.
        if (point.latitude) set.setOffsetCornerLatitude(corner, *point.latitude - *center.latitude);
        if (point.longitude) {
            const double offset = wrapLongitude(*point.longitude - *center.longitude);
            set.setOffsetCornerLongitude(corner, offset);
        }
        if (offsetCornerOf(set, corner).isComplete()) return;
    }
    // If one offset does not fit, both coordinates are written in full, since cornerOf takes them
    // as a pair.
    if (point.latitude) set.setCornerLatitudeFull(corner, *point.latitude);
    if (point.longitude) set.setCornerLongitudeFull(corner, *point.longitude);
}

}  // namespace quarnel::misb
