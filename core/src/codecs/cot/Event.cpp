#include "quarnel/codecs/cot/Event.h"

#include "core/src/codecs/cot/AttributeRule.h"

namespace quarnel::codecs::cot {

bool Event::set(std::string type, std::string uid, Timestamp creationTime, Timestamp startTime,
                Timestamp staleTime, std::string how, double latitude, double longitude,
                double heightAboveEllipsoid, double circularArea, double heightRange,
                double version, OperationTypeEnum operationType, std::string qualityOfService,
                std::string accessControls) {
    _version = version;
    _type = std::move(type);
    _uid = std::move(uid);
    _creationTime = creationTime;
    _startTime = startTime;
    _staleTime = staleTime;
    _how = std::move(how);
    _operationType = operationType;
    _qualityOfService = std::move(qualityOfService);
    _accessControls = std::move(accessControls);
    return setLatitude(latitude) && setLongitude(longitude) &&
           setHeightAboveEllipsoid(heightAboveEllipsoid) && setCircularArea(circularArea) &&
           setHeightRange(heightRange);
}

bool Event::setLatitude(double value) {
    return within90(value) && assign(_latitude, value);
}

bool Event::setLongitude(double value) {
    return within180(value) && assign(_longitude, value);
}

}  // namespace quarnel::codecs::cot
