#pragma once

#include <bitset>
#include <tuple>

#include "quarnel/misb/photogrammetry/AffineCorrection.h"
#include "quarnel/misb/photogrammetry/Boresight.h"
#include "quarnel/misb/photogrammetry/ExternalParametersCorrelation.h"
#include "quarnel/misb/photogrammetry/FocalPlane.h"
#include "quarnel/misb/photogrammetry/GPSDOP.h"
#include "quarnel/misb/photogrammetry/ImageSize.h"
#include "quarnel/misb/photogrammetry/InternalParametersCorrelation.h"
#include "quarnel/misb/photogrammetry/PlatformOrientation.h"
#include "quarnel/misb/photogrammetry/PlatformOrientationRate.h"
#include "quarnel/misb/photogrammetry/PlatformPosition.h"
#include "quarnel/misb/photogrammetry/PlatformVelocity.h"
#include "quarnel/misb/photogrammetry/RadialDistortion.h"
#include "quarnel/misb/photogrammetry/SensorAbsoluteOrientation.h"
#include "quarnel/misb/photogrammetry/SensorAbsoluteOrientationRate.h"
#include "quarnel/misb/photogrammetry/SensorAbsolutePosition.h"
#include "quarnel/misb/photogrammetry/SensorAbsoluteVelocity.h"
#include "quarnel/misb/photogrammetry/SlantRange.h"
#include "quarnel/misb/photogrammetry/TangentialDecentering.h"

namespace quarnel::misb::photogrammetry {

/// The photogrammetry items of one moment. Each travels as a KLV item of its own. Getters and
/// setters copy whole items, and getters are false for absent ones. Safe to share between threads.
class QUARNEL_API Metadata {
public:
    enum TypeEnum : unsigned int {
        NONE = 0,
        PLATFORM_POSITION = 1,
        PLATFORM_VELOCITY = 2,
        PLATFORM_ORIENTATION = 3,
        PLATFORM_ORIENTATION_RATE = 4,
        SENSOR_ABSOLUTE_POSITION = 5,
        SENSOR_ABSOLUTE_VELOCITY = 6,
        SENSOR_ABSOLUTE_ORIENTATION = 7,
        SENSOR_ABSOLUTE_ORIENTATION_RATE = 8,
        EXTERNAL_PARAMETERS_CORRELATION = 9,
        BORESIGHT = 10,
        IMAGE_SIZE = 11,
        FOCAL_PLANE = 12,
        RADIAL_DISTORTION = 13,
        TANGENTIAL_DECENTERING = 14,
        AFFINE_CORRECTION = 15,
        INTERNAL_PARAMETERS_CORRELATION = 16,
        SLANT_RANGE = 17,
        GPS_DOP = 18,
    };

    /// Each tells which item it took; `NONE`, with nothing changed, for any other key.
    TypeEnum update(const klv::LocalSet& set);
    TypeEnum update(const klv::FixedLengthPack& pack);
    /// The two correlations are local sets, and the rest packs. False for an absent item and for
    /// the wrong form.
    bool encode(klv::LocalSet& set, TypeEnum type) const;
    bool encode(klv::FixedLengthPack& pack, TypeEnum type) const;

    void clear();
    void clear(TypeEnum type);
    bool copy(Metadata& destination) const;

    bool getPlatformPosition(PlatformPosition& item) const { return get(PLATFORM_POSITION, item); }
    bool setPlatformPosition(const PlatformPosition& item) { return set(PLATFORM_POSITION, item); }

    bool getPlatformVelocity(PlatformVelocity& item) const { return get(PLATFORM_VELOCITY, item); }
    bool setPlatformVelocity(const PlatformVelocity& item) { return set(PLATFORM_VELOCITY, item); }

    bool getPlatformOrientation(PlatformOrientation& item) const {
        return get(PLATFORM_ORIENTATION, item);
    }
    bool setPlatformOrientation(const PlatformOrientation& item) {
        return set(PLATFORM_ORIENTATION, item);
    }

    bool getPlatformOrientationRate(PlatformOrientationRate& item) const {
        return get(PLATFORM_ORIENTATION_RATE, item);
    }
    bool setPlatformOrientationRate(const PlatformOrientationRate& item) {
        return set(PLATFORM_ORIENTATION_RATE, item);
    }

    bool getSensorAbsolutePosition(SensorAbsolutePosition& item) const {
        return get(SENSOR_ABSOLUTE_POSITION, item);
    }
    bool setSensorAbsolutePosition(const SensorAbsolutePosition& item) {
        return set(SENSOR_ABSOLUTE_POSITION, item);
    }

    bool getSensorAbsoluteVelocity(SensorAbsoluteVelocity& item) const {
        return get(SENSOR_ABSOLUTE_VELOCITY, item);
    }
    bool setSensorAbsoluteVelocity(const SensorAbsoluteVelocity& item) {
        return set(SENSOR_ABSOLUTE_VELOCITY, item);
    }

    bool getSensorAbsoluteOrientation(SensorAbsoluteOrientation& item) const {
        return get(SENSOR_ABSOLUTE_ORIENTATION, item);
    }
    bool setSensorAbsoluteOrientation(const SensorAbsoluteOrientation& item) {
        return set(SENSOR_ABSOLUTE_ORIENTATION, item);
    }

    bool getSensorAbsoluteOrientationRate(SensorAbsoluteOrientationRate& item) const {
        return get(SENSOR_ABSOLUTE_ORIENTATION_RATE, item);
    }
    bool setSensorAbsoluteOrientationRate(const SensorAbsoluteOrientationRate& item) {
        return set(SENSOR_ABSOLUTE_ORIENTATION_RATE, item);
    }

    bool getExternalParametersCorrelation(ExternalParametersCorrelation& item) const {
        return get(EXTERNAL_PARAMETERS_CORRELATION, item);
    }
    bool setExternalParametersCorrelation(const ExternalParametersCorrelation& item) {
        return set(EXTERNAL_PARAMETERS_CORRELATION, item);
    }

    bool getBoresight(Boresight& item) const { return get(BORESIGHT, item); }
    bool setBoresight(const Boresight& item) { return set(BORESIGHT, item); }

    bool getImageSize(ImageSize& item) const { return get(IMAGE_SIZE, item); }
    bool setImageSize(const ImageSize& item) { return set(IMAGE_SIZE, item); }

    bool getFocalPlane(FocalPlane& item) const { return get(FOCAL_PLANE, item); }
    bool setFocalPlane(const FocalPlane& item) { return set(FOCAL_PLANE, item); }

    bool getRadialDistortion(RadialDistortion& item) const { return get(RADIAL_DISTORTION, item); }
    bool setRadialDistortion(const RadialDistortion& item) { return set(RADIAL_DISTORTION, item); }

    bool getTangentialDecentering(TangentialDecentering& item) const {
        return get(TANGENTIAL_DECENTERING, item);
    }
    bool setTangentialDecentering(const TangentialDecentering& item) {
        return set(TANGENTIAL_DECENTERING, item);
    }

    bool getAffineCorrection(AffineCorrection& item) const { return get(AFFINE_CORRECTION, item); }
    bool setAffineCorrection(const AffineCorrection& item) { return set(AFFINE_CORRECTION, item); }

    bool getInternalParametersCorrelation(InternalParametersCorrelation& item) const {
        return get(INTERNAL_PARAMETERS_CORRELATION, item);
    }
    bool setInternalParametersCorrelation(const InternalParametersCorrelation& item) {
        return set(INTERNAL_PARAMETERS_CORRELATION, item);
    }

    bool getSlantRange(SlantRange& item) const { return get(SLANT_RANGE, item); }
    bool setSlantRange(const SlantRange& item) { return set(SLANT_RANGE, item); }

    bool getGPSDOP(GPSDOP& item) const { return get(GPS_DOP, item); }
    bool setGPSDOP(const GPSDOP& item) { return set(GPS_DOP, item); }

private:
    using Lock = std::lock_guard<std::mutex>;
    /// In the order of `TypeEnum`.
    using Items =
        std::tuple<PlatformPosition, PlatformVelocity, PlatformOrientation, PlatformOrientationRate,
                   SensorAbsolutePosition, SensorAbsoluteVelocity, SensorAbsoluteOrientation,
                   SensorAbsoluteOrientationRate, ExternalParametersCorrelation, Boresight,
                   ImageSize, FocalPlane, RadialDistortion, TangentialDecentering, AffineCorrection,
                   InternalParametersCorrelation, SlantRange, GPSDOP>;

    static constexpr unsigned int NUMBER_OF_ITEMS = std::tuple_size_v<Items> + 1;

    template <class Item>
    bool get(TypeEnum type, Item& item) const {
        const Lock lock(_mutex);
        return _isSet[type] && std::get<Item>(_items).copy(item);
    }
    template <class Item>
    bool set(TypeEnum type, const Item& item) {
        const Lock lock(_mutex);
        if (!item.copy(std::get<Item>(_items))) return false;
        return _isSet[type] = true;
    }
    template <class Carrier>
    TypeEnum updateFrom(const Carrier& carrier);
    template <class Carrier>
    bool encodeInto(Carrier& carrier, TypeEnum type) const;

    mutable std::mutex _mutex;
    std::bitset<NUMBER_OF_ITEMS> _isSet;
    Items _items;
};

}  // namespace quarnel::misb::photogrammetry
