#pragma once

#include "quarnel/base/Timestamp.h"
#include "quarnel/codecs/cot/Detail.h"

namespace quarnel::codecs::cot {

/// A Cursor-on-Target event: what an object is, where it is, and for how long that holds.
///
/// An empty text counts as unset, and its getter is then false. Numbers start at 0, the version
/// at 2, and the times at the moment of construction.
class QUARNEL_API Event {
public:
    enum OperationTypeEnum : int { NONE = 0, LIVE = 1, SIMULATION = 2, EXERCISE = 3 };

    /// A latitude or longitude out of bounds gives false; it and the point values after it are
    /// then not stored.
    bool set(std::string type, std::string uid, Timestamp creationTime, Timestamp startTime,
             Timestamp staleTime, std::string how, double latitude, double longitude,
             double heightAboveEllipsoid, double circularArea, double heightRange,
             double version = 2, OperationTypeEnum operationType = NONE,
             std::string qualityOfService = "", std::string accessControls = "");

    bool copy(Event& target) const { return assign(target, *this); }

    bool getVersion(double& value) const { return assign(value, _version); }
    bool setVersion(double value) { return assign(_version, value); }

    bool getType(std::string& value) const { return !_type.empty() && assign(value, _type); }
    bool setType(const std::string& value) { return assign(_type, value); }

    bool getUID(std::string& value) const { return !_uid.empty() && assign(value, _uid); }
    bool setUID(const std::string& value) { return assign(_uid, value); }

    bool getCreationTime(Timestamp& value) const { return assign(value, _creationTime); }
    bool setCreationTime(const Timestamp& value) { return assign(_creationTime, value); }

    bool getStartTime(Timestamp& value) const { return assign(value, _startTime); }
    bool setStartTime(const Timestamp& value) { return assign(_startTime, value); }

    bool getStaleTime(Timestamp& value) const { return assign(value, _staleTime); }
    bool setStaleTime(const Timestamp& value) { return assign(_staleTime, value); }

    bool getHow(std::string& value) const { return !_how.empty() && assign(value, _how); }
    bool setHow(const std::string& value) { return assign(_how, value); }

    bool getOperationType(OperationTypeEnum& value) const { return assign(value, _operationType); }
    bool setOperationType(OperationTypeEnum value) { return assign(_operationType, value); }

    bool getQualityOfService(std::string& value) const {
        return !_qualityOfService.empty() && assign(value, _qualityOfService);
    }
    bool setQualityOfService(const std::string& value) { return assign(_qualityOfService, value); }

    bool getAccessControls(std::string& value) const {
        return !_accessControls.empty() && assign(value, _accessControls);
    }
    bool setAccessControls(const std::string& value) { return assign(_accessControls, value); }

    /// Degrees; refused outside [-90, 90].
    bool getLatitude(double& value) const { return assign(value, _latitude); }
    bool setLatitude(double value);

    /// Degrees; refused outside [-180, 180].
    bool getLongitude(double& value) const { return assign(value, _longitude); }
    bool setLongitude(double value);

    /// Metres.
    bool getHeightAboveEllipsoid(double& value) const {
        return assign(value, _heightAboveEllipsoid);
    }
    bool setHeightAboveEllipsoid(double value) { return assign(_heightAboveEllipsoid, value); }

    /// The horizontal error: a radius in metres.
    bool getCircularArea(double& value) const { return assign(value, _circularArea); }
    bool setCircularArea(double value) { return assign(_circularArea, value); }

    /// The vertical error in metres.
    bool getHeightRange(double& value) const { return assign(value, _heightRange); }
    bool setHeightRange(double value) { return assign(_heightRange, value); }

    /// Keeps the detail's present text. False when the detail cannot be written.
    bool add(Detail& detail) { return _details.add(detail); }
    unsigned int getNumberOfDetails() const { return _details.size(); }
    bool getDetailName(std::string& name, unsigned int index) const {
        return _details.getName(name, index);
    }
    /// Appends the text, for the `read` of the detail's class.
    bool getDetailXML(Buffer& xml, unsigned int index) const { return _details.getXML(xml, index); }
    bool removeDetail(unsigned int index) { return _details.remove(index); }
    void removeAllDetails() { _details.clear(); }

private:
    friend class Encoder;

    template <class T>
    static bool assign(T& to, const T& from) {
        to = from;
        return true;
    }

    double _version = 2;
    std::string _type;
    std::string _uid;
    Timestamp _creationTime;
    Timestamp _startTime = _creationTime;
    Timestamp _staleTime = _creationTime;
    std::string _how;
    OperationTypeEnum _operationType = NONE;
    std::string _qualityOfService;
    std::string _accessControls;
    double _latitude = 0;
    double _longitude = 0;
    double _heightAboveEllipsoid = 0;
    double _circularArea = 0;
    double _heightRange = 0;
    FragmentList _details;
};

}  // namespace quarnel::codecs::cot
