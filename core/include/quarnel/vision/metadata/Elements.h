#pragma once

#include "quarnel/vision/metadata/ElementBase.h"
#include "quarnel/vision/metadata/Values.h"

// The tree of an image-metadata document. One thread uses it at a time.
namespace Metadata {

class QUARNEL_API ITimeStamp : public ElementBase {
public:
    IDate* getDate() { return access(_date); }
    ITime* getTime() { return access(_time); }
    /// Without a date and a time, this may count from the start of the capture.
    std::uint64_t getMicroSec() const { return _microSec; }
    void setMicroSec(std::uint64_t microSec) { _microSec = microSec; }

private:
    friend DocumentWriter;
    Child<IDate> _date;
    Child<ITime> _time;
    std::uint64_t _microSec = 0;
};

/// Unrotated, a sensor looks north with the top of its image up, and a platform heads north.
class QUARNEL_API IPose : public ElementBase {
public:
    ILocation* getLocation() { return access(_location); }
    IOrientation* getOrientation() { return access(_orientation); }
    /// Microseconds from the capture of the image to the sample.
    std::int64_t getLocationTimeLag() const { return _locationTimeLag; }
    std::int64_t getOrientationTimeLag() const { return _orientationTimeLag; }
    void setLocationTimeLag(std::int64_t lag) { _locationTimeLag = lag; }
    void setOrientationTimeLag(std::int64_t lag) { _orientationTimeLag = lag; }

private:
    friend DocumentWriter;
    Child<ILocation> _location;
    Child<IOrientation> _orientation;
    std::int64_t _locationTimeLag = 0;
    std::int64_t _orientationTimeLag = 0;
};

/// Where the rays of the image's corners meet the ground.
class QUARNEL_API IFourCorners : public ElementBase {
public:
    ILocation* getTopLeft() { return access(_topLeft); }
    ILocation* getTopRight() { return access(_topRight); }
    ILocation* getBottomRight() { return access(_bottomRight); }
    ILocation* getBottomLeft() { return access(_bottomLeft); }

private:
    friend DocumentWriter;
    Child<ILocation> _topLeft;
    Child<ILocation> _topRight;
    Child<ILocation> _bottomLeft;
    Child<ILocation> _bottomRight;
};

/// Points of the image with their places on the ground. One that lacks either is not saved.
class QUARNEL_API ITiePointSet : public ElementBase {
public:
    IImageCoord* getImageCoord(int index) { return access(_imageCoords, index); }
    ILocation* getLocation(int index) { return access(_locations, index); }
    int getNumberOfTiePoints() const { return static_cast<int>(_locations.size()); }
    /// New entries are empty.
    void setNumberOfTiePoints(int count);

private:
    friend DocumentWriter;
    std::vector<Child<IImageCoord>> _imageCoords;
    std::vector<Child<ILocation>> _locations;
};

class QUARNEL_API IGeoRegistration : public ElementBase {
public:
    ISlantRange* getSlantRange() { return access(_slantRange); }
    ILocation* getImageCenter() { return access(_imageCenter); }
    IFourCorners* getFourCorners() { return access(_fourCorners); }
    ITiePointSet* getTiePoints() { return access(_tiePoints); }

private:
    friend DocumentWriter;
    std::vector<ElementBase*> getChildren() const override;

    Child<ISlantRange> _slantRange;
    Child<ILocation> _imageCenter;
    Child<IFourCorners> _fourCorners;
    Child<ITiePointSet> _tiePoints;
};

class QUARNEL_API IImage : public ElementBase {
public:
    std::string getId() const { return _id; }
    void setId(const std::string& id) { _id = id; }

    ITimeStamp* getTimeStamp() { return access(_timeStamp); }
    IImageDimensions* getImageDimensions() { return access(_imageDimensions); }
    IFieldOfView* getFieldOfView() { return access(_fieldOfView); }
    ILensModel* getLensModel() { return access(_lensModel); }
    IPose* getSensorPose() { return access(_sensorPose); }
    IPose* getPlatformPose() { return access(_platformPose); }
    IGeoRegistration* getGeoRegistration() { return access(_geoRegistration); }

private:
    friend DocumentWriter;
    std::vector<ElementBase*> getChildren() const override;

    std::string _id;
    Child<ITimeStamp> _timeStamp;
    Child<IImageDimensions> _imageDimensions;
    Child<IFieldOfView> _fieldOfView;
    Child<ILensModel> _lensModel;
    Child<IPose> _sensorPose;
    Child<IPose> _platformPose;
    Child<IGeoRegistration> _geoRegistration;
};

/// A document: a list of images, whose empty entries are counted but not saved.
class QUARNEL_API IMetadata : public ElementBase {
public:
    int getNumberOfImages() const { return static_cast<int>(_images.size()); }
    /// New entries are empty.
    void setNumberOfImages(int count) { _images.resize(std::max(count, 0)); }
    IImage* getImage(int index) { return access(_images, index); }
    /// The first image of that identifier. If there is none, one is appended, in any document.
    IImage* getImage(const std::string& id);

private:
    friend DocumentWriter;
    std::vector<ElementBase*> getChildren() const override;

    std::vector<Child<IImage>> _images;
};

}  // namespace Metadata
