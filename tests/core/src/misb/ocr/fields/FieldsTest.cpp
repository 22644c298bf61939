#include "core/src/misb/ocr/fields/Fields.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string>
#include <vector>

#include "quarnel/misb/PredatorMetadata.h"
#include "quarnel/misb/UASDatalinkMetadata.h"

namespace quarnel::misb::fields {
namespace {

constexpr double kRefused = 1e9;

struct Case {
    std::string text;
    double latitude;
    double longitude;
};

TEST(Fields, ReadAnglesInBothForms) {
    const std::vector<Case> cases = {
        {"12.5", 12.5, 12.5},
        {"+12.5", 12.5, 12.5},
        {"-1e1", -10, -10},
        {"12.5 ", kRefused, kRefused},
        {"12,5", kRefused, kRefused},
        {"", kRefused, kRefused},
        {"nan", kRefused, kRefused},
        {"-inf", kRefused, kRefused},
        {"1e999", kRefused, kRefused},
        {"51:30:00", 51.5, 51.5},
        {"51.9:30.9:00", 51.515, 51.515},
        {"51:59:60", 52, 52},  // a source that rounds
        {"51:75:00", kRefused, kRefused},
        {"51:-30:00", kRefused, kRefused},
        {"51:30:75", kRefused, kRefused},
        {"-10:30:36", -10.51, -10.51},
        {"-0:30:00", -0.5, -0.5},
        {"51:30:00:N", 51.5, kRefused},
        {"51:30:00: s :more", -51.5, kRefused},
        {"0:30:00:W", kRefused, -0.5},
        {"0:30:00:e", kRefused, 0.5},
        {"51:30", kRefused, kRefused},
        {"51:30:", kRefused, kRefused},
        {"51:30:00:", kRefused, kRefused},
        {"51:30:00:X", kRefused, kRefused},
        {"51:nan:00", kRefused, kRefused},
    };
    for (const Case& test : cases) {
        double latitude = kRefused;
        double longitude = kRefused;
        EXPECT_EQ(getLatitude(latitude, test.text), test.latitude != kRefused) << test.text;
        EXPECT_EQ(getLongitude(longitude, test.text), test.longitude != kRefused) << test.text;
        EXPECT_DOUBLE_EQ(latitude, test.latitude) << test.text;
        EXPECT_DOUBLE_EQ(longitude, test.longitude) << test.text;
    }
}

/// A field's name, a text for it, and what the set's getter then gives.
template <class Metadata>
struct Stored {
    std::string field;
    std::string text;
    std::function<std::string(const Metadata&)> get;
    std::string expected;
};

/// Numbers are rounded, as a set keeps them in steps.
template <class Metadata, class Status, class Value>
auto getter(Status (Metadata::*get)(Value&) const) {
    return [get](const Metadata& metadata) {
        Value value{};
        (metadata.*get)(value);
        if constexpr (std::is_floating_point_v<Value>) value = std::round(value);
        return testing::PrintToString(value);
    };
}

template <class Metadata>
void expectStored(const std::vector<Stored<Metadata>>& fields) {
    Metadata metadata;
    for (const auto& [field, text, get, expected] : fields) {
        EXPECT_TRUE(setItem(metadata, field, text)) << field;
    }
    for (const auto& [field, text, get, expected] : fields) {
        EXPECT_EQ(get(metadata), expected) << field;
    }
    for (const std::string field : {"slant range ", "Slant Range", "corner latitude", ""}) {
        EXPECT_FALSE(setItem(metadata, field, "1")) << field;
    }
}

TEST(Fields, StoreInTheDatalinkSet) {
    using Datalink = UASDatalinkMetadata;
    expectStored<Datalink>({
        {"unix timestamp", "2012-03-04T23:59:12.5", getter(&Datalink::getUNIXTimestamp),
         "1330905552500000"},
        {"mission id", "MIS3", getter(&Datalink::getMissionID), "\"MIS3\""},
        {"platform tail number", "PLA4", getter(&Datalink::getPlatformTailNumber), "\"PLA4\""},
        {"platform heading angle", "5", getter(&Datalink::getPlatformHeadingAngle), "5"},
        {"platform pitch angle", "6", getter(&Datalink::getPlatformPitchAngle), "6"},
        {"platform roll angle", "7", getter(&Datalink::getPlatformRollAngle), "7"},
        {"platform true airspeed", "8", getter(&Datalink::getPlatformTrueAirspeed), "8"},
        {"platform indicated airspeed", "9", getter(&Datalink::getPlatformIndicatedAirspeed), "9"},
        {"platform designation", "PLA10", getter(&Datalink::getPlatformDesignation), "\"PLA10\""},
        {"image source sensor", "IMA11", getter(&Datalink::getImageSourceSensor), "\"IMA11\""},
        {"image coordinate system", "IMA12", getter(&Datalink::getImageCoordinateSystem),
         "\"IMA12\""},
        {"sensor latitude", "13:03:00:N", getter(&Datalink::getSensorLatitude), "13"},
        {"sensor longitude", "14:03:00:E", getter(&Datalink::getSensorLongitude), "14"},
        {"sensor true altitude", "15", getter(&Datalink::getSensorTrueAltitude), "15"},
        {"sensor horizontal field of view", "16", getter(&Datalink::getSensorHorizontalFieldOfView),
         "16"},
        {"sensor vertical field of view", "17", getter(&Datalink::getSensorVerticalFieldOfView),
         "17"},
        {"sensor relative azimuth angle", "18", getter(&Datalink::getSensorRelativeAzimuthAngle),
         "18"},
        {"sensor relative elevation angle", "19",
         getter(&Datalink::getSensorRelativeElevationAngle), "19"},
        {"sensor relative roll angle", "20", getter(&Datalink::getSensorRelativeRollAngle), "20"},
        {"slant range", "21", getter(&Datalink::getSlantRange), "21"},
        {"target width", "22", getter(&Datalink::getTargetWidth), "22"},
        {"frame center latitude", "23:03:00:N", getter(&Datalink::getFrameCenterLatitude), "23"},
        {"frame center longitude", "24:03:00:E", getter(&Datalink::getFrameCenterLongitude), "24"},
        {"frame center elevation", "25", getter(&Datalink::getFrameCenterElevation), "25"},
    });
}

TEST(Fields, StoreInThePredatorSet) {
    using Predator = PredatorMetadata;
    expectStored<Predator>({
        {"frame center latitude", "2:03:00:N", getter(&Predator::getFrameCenterLatitude), "2"},
        {"frame center longitude", "3:03:00:E", getter(&Predator::getFrameCenterLongitude), "3"},
        {"frame center elevation", "4", getter(&Predator::getFrameCenterElevation), "4"},
        {"image coordinate system", "IMA5", getter(&Predator::getImageCoordinateSystem),
         "\"IMA5\""},
        {"target width", "6", getter(&Predator::getTargetWidth), "6"},
        {"start date time", "20120304T235907", getter(&Predator::getStartDateTime),
         "\"20120304T235907\""},
        {"event start date time", "20120304T235908", getter(&Predator::getEventStartDateTime),
         "\"20120304T235908\""},
        {"user defined time stamp", "2012-03-04T23:59:12.5",
         getter(&Predator::getUserDefinedTimeStamp), "1330905552500000"},
        {"slant range", "10", getter(&Predator::getSlantRange), "10"},
        {"sensor roll angle", "11", getter(&Predator::getSensorRollAngle), "11"},
        {"angle to north", "12", getter(&Predator::getAngleToNorth), "12"},
        {"obliquity angle", "13", getter(&Predator::getObliquityAngle), "13"},
        {"platform roll angle", "14", getter(&Predator::getPlatformRollAngle), "14"},
        {"platform pitch angle", "15", getter(&Predator::getPlatformPitchAngle), "15"},
        {"platform heading angle", "16", getter(&Predator::getPlatformHeadingAngle), "16"},
        {"horizontal field of view", "17", getter(&Predator::getHorizontalFieldOfView), "17"},
        {"vertical field of view", "18", getter(&Predator::getVerticalFieldOfView), "18"},
        {"device altitude", "19", getter(&Predator::getDeviceAltitude), "19"},
        {"device latitude", "20:03:00:N", getter(&Predator::getDeviceLatitude), "20"},
        {"device longitude", "21:03:00:E", getter(&Predator::getDeviceLongitude), "21"},
        {"image source device", "IMA22", getter(&Predator::getImageSourceDevice), "\"IMA22\""},
        {"episode number", "EPI23", getter(&Predator::getEpisodeNumber), "\"EPI23\""},
        {"device designation", "DEV24", getter(&Predator::getDeviceDesignation), "\"DEV24\""},
    });
}

TEST(Fields, KeepTheirValuesWhenATextIsUnreadable) {
    PredatorMetadata metadata;
    for (const std::string text : {"20120304T235912", "yesterday", "", "20120304T245912",
                                   "20120230T235912", "2012-03-04T23:79:12"}) {
        EXPECT_TRUE(setItem(metadata, "start date time", text));
        EXPECT_TRUE(setItem(metadata, "user defined time stamp", text));
    }
    EXPECT_TRUE(setItem(metadata, "user defined time stamp", "1969-12-31T23:59:58"));
    EXPECT_TRUE(setItem(metadata, "slant range", "1200"));
    EXPECT_TRUE(setItem(metadata, "slant range", ""));
    EXPECT_TRUE(setItem(metadata, "episode number", ""));
    EXPECT_EQ(getter(&PredatorMetadata::getStartDateTime)(metadata), "\"20120304T235912\"");
    EXPECT_EQ(getter(&PredatorMetadata::getUserDefinedTimeStamp)(metadata), "1330905552000000");
    EXPECT_EQ(getter(&PredatorMetadata::getSlantRange)(metadata), "1200");
    EXPECT_EQ(getter(&PredatorMetadata::getEpisodeNumber)(metadata), "\"\"");
}

}  // namespace
}  // namespace quarnel::misb::fields
