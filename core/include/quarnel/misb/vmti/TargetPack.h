#pragma once

#include <list>

#include "quarnel/misb/vmti/Location.h"
#include "quarnel/misb/vmti/VChip.h"
#include "quarnel/misb/vmti/VFeature.h"
#include "quarnel/misb/vmti/VMask.h"
#include "quarnel/misb/vmti/VObject.h"

namespace quarnel::misb {

/// What `VTarget` and `VTrackItem` both tell of one sighting of a target, under different tags.
///
/// Their `update` is false at the first ill-formed item and keeps the items before it; unknown
/// items are skipped. Their `encode` is false, and leaves the pack as it was, without a valid
/// identifier or when an item cannot be written, such as an incomplete location.
class QUARNEL_API TargetPack : public VMTISet {
public:
    /// Any value is taken, but only those up to 0xFFFFFF are encoded.
    bool getTargetIDNumber(unsigned int& value) const { return get(_tags.identifier, value); }
    bool setTargetIDNumber(unsigned int value) { return set(_tags.identifier, value); }

    /// Pixel numbers have 48 bits, and count row by row from 1 at the top left.
    bool getTargetCentroidPixelNumber(unsigned long long& value) const {
        return get(_tags.centroid, value);
    }
    bool setTargetCentroidPixelNumber(unsigned long long value) {
        return set(_tags.centroid, value);
    }
    bool getBoundingBoxTopLeftPixelNumber(unsigned long long& value) const {
        return get(_tags.topLeft, value);
    }
    bool setBoundingBoxTopLeftPixelNumber(unsigned long long value) {
        return set(_tags.topLeft, value);
    }
    bool getBoundingBoxBottomRightPixelNumber(unsigned long long& value) const {
        return get(_tags.bottomRight, value);
    }
    bool setBoundingBoxBottomRightPixelNumber(unsigned long long value) {
        return set(_tags.bottomRight, value);
    }

    bool getTargetCentroidPixelRow(unsigned int& value) const { return get(_tags.row, value); }
    bool setTargetCentroidPixelRow(unsigned int value) { return set(_tags.row, value); }
    bool getTargetCentroidPixelColumn(unsigned int& value) const {
        return get(_tags.column, value);
    }
    bool setTargetCentroidPixelColumn(unsigned int value) { return set(_tags.column, value); }

    bool getTargetPriority(unsigned char& value) const { return get(_tags.priority, value); }
    bool setTargetPriority(unsigned char value) { return set(_tags.priority, value); }

    bool getTargetConfidenceValue(unsigned char& value) const {
        return get(_tags.confidence, value);
    }
    bool setTargetConfidenceValue(unsigned char value) { return set(_tags.confidence, value); }

    bool getNewDetectionFlagTargetHistory(unsigned short& value) const {
        return get(_tags.history, value);
    }
    bool setNewDetectionFlagTargetHistory(unsigned short value) {
        return set(_tags.history, value);
    }

    /// 0 to 100.
    bool getPercentageOfTargetPixels(unsigned char& value) const {
        return get(_tags.percentage, value);
    }
    bool setPercentageOfTargetPixels(unsigned char value) { return set(_tags.percentage, value); }

    /// 0xRRGGBB.
    bool getTargetColor(unsigned int& value) const { return get(_tags.color, value); }
    bool setTargetColor(unsigned int value) { return set(_tags.color, value); }

    /// 24 bits.
    bool getTargetIntensity(unsigned int& value) const { return get(_tags.intensity, value); }
    bool setTargetIntensity(unsigned int value) { return set(_tags.intensity, value); }

    bool getTargetLocation(Location& value) const {
        return getMember(_tags.location, _location, value);
    }
    bool setTargetLocation(const Location& value) {
        return setMember(_tags.location, _location, value);
    }

    bool getTargetBoundary(std::list<Location>& value) const {
        return getMember(_tags.boundary, _boundary, value);
    }
    /// Needs two locations.
    bool setTargetBoundary(const std::list<Location>& value) {
        return value.size() >= 2 && setMember(_tags.boundary, _boundary, value);
    }

    /// Which focal plane array of a wide-area sensor saw the target.
    bool getWAMIFPAIndex(unsigned char& row, unsigned char& column) const;
    bool setWAMIFPAIndex(unsigned char row, unsigned char column) {
        return setMember(_tags.arrayIndex, _arrayIndex, {row, column});
    }

    bool getVMask(VMask& value) const { return getMember(_tags.mask, _mask, value); }
    bool setVMask(const VMask& value) { return setMember(_tags.mask, _mask, value); }

    bool getVObject(VObject& value) const { return getMember(_tags.object, _object, value); }
    bool setVObject(const VObject& value) { return setMember(_tags.object, _object, value); }

    bool getVFeature(VFeature& value) const { return getMember(_tags.feature, _feature, value); }
    bool setVFeature(const VFeature& value) { return setMember(_tags.feature, _feature, value); }

    /// A picture in the chip is encoded at the best quality.
    bool getVChip(VChip& value) const { return getMember(_tags.chip, _chip, value); }
    bool setVChip(const VChip& value) { return setMember(_tags.chip, _chip, value); }

protected:
    struct Tags {
        unsigned int identifier, centroid, topLeft, bottomRight, row, column;
        unsigned int priority, confidence, history, percentage, color, intensity;
        unsigned int location, boundary, arrayIndex, mask, object, feature, chip;
    };

    /// Both are borrowed for good.
    TargetPack(const items::Format& format, const Tags& tags) : VMTISet(format), _tags(tags) {}
    ~TargetPack() = default;

    const Tags& _tags;
    Location _location;
    std::list<Location> _boundary;
    std::array<std::uint8_t, 2> _arrayIndex{};
    VMask _mask;
    VObject _object;
    VFeature _feature;
    VChip _chip;
};

}  // namespace quarnel::misb
