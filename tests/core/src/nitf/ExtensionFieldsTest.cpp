// Every field of the typed extensions, as GDAL finds it in a file.

#include "quarnel/base/StringUtilities.h"
#include "quarnel/nitf/BLOCKA.h"
#include "quarnel/nitf/ICHIPB.h"
#include "tests/core/src/nitf/Support.h"
#include "tests/core/src/nitf/TextFields.h"

namespace quarnel::nitf {
namespace {

/// Stores `extension` with an image, checks that it comes back, and gives GDAL's view of it.
template <class Extension>
Fields throughFile(const Extension& extension, Extension& readBack) {
    ImageSubheader subheader;
    NITF file;
    EXPECT_EQ(subheader.insert(&extension, ImageSubheader::EXTENDED_SUBHEADER_DATA),
              Header::STATUS_OK);
    EXPECT_TRUE(file.insert(test::Picture::noise(Size(4, 4), Image::GREYSCALE), subheader));

    Buffer data;
    // Receives the record in its untyped form; set() below turns it into the typed extension.
    TaggedRecordExtension plain("");
    // Reads the file's own bytes back into the same object, so that what follows comes from the
    // written form and not from what was inserted.
    EXPECT_TRUE(readBytes(file, bytesOf(file)));
    EXPECT_TRUE(file.get(subheader, data, 0));
    EXPECT_TRUE(subheader.getExtendedSubheaderData(plain, 0));
    EXPECT_TRUE(readBack.set(plain));
    // Compares the raw record, which also covers parts that have no getter in the field table.
    EXPECT_EQ(dataOf(readBack), dataOf(extension));

    // GDAL's names have the form identifier, dot, field. The identifier is padded to a fixed width
    // for the file, so the blanks must go before the dot is added.
    const std::string prefix = StringUtilities::trim(Extension::IDENTIFIER) + '.';
    Fields own;
    for (const auto& [name, value] : gdalFields(file)) {
        // Fields of the file and image headers are left out here, which lets the caller compare
        // the result for exact equality.
        if (name.starts_with(prefix)) own[name.substr(prefix.size())] = value;
    }
    return own;
}

/// `others` are the fields that the table leaves out, or that have changed since.
template <class Extension>
void expectEveryField(const Extension& extension, Fields others) {
    // Works in two directions: the getters of the extension that was read back and GDAL's view
    // must both match the same expected fields.
    Extension readBack;
    const Fields seen = throughFile(extension, readBack);
    for (const auto& field : fieldsOf<Extension>()) {
        // An existing entry is not overwritten by emplace(), so a value given by the caller wins
        // over the one in the table. Blanks that only pad a field to its width are ignored.
        others.emplace(field.name, StringUtilities::trimRight(field.value));
        EXPECT_EQ(StringUtilities::trimRight((readBack.*field.get)()), others[field.name])
            << field.name;
    }
    // An exact comparison: a field that GDAL knows but neither the table nor the caller names
    // makes the test fail.
    EXPECT_THAT(seen, testing::ContainerEq(others));
}

TEST(ExtensionFields, ACFTB) {
    expectEveryField(filled<ACFTB>(), {});
}

// GDAL also lists the three reserved fields, for which the table has no entry.
TEST(ExtensionFields, AIMIDB) {
    expectEveryField(filled<AIMIDB>(),
                     {{"RESERVED_1", ""}, {"RESERVED_2", ""}, {"RESERVED_3", ""}});
}

// Adding two comments must also bring the count to 2. GDAL joins the values of a repeated field
// with a comma.
TEST(ExtensionFields, HISTOA) {
    HISTOA history = filled<HISTOA>();
    const std::string first(80, 'a'), second(80, 'b');
    ASSERT_TRUE(history.addImageProcessingComment(first));
    ASSERT_TRUE(history.addImageProcessingComment(second));
    expectEveryField(history, {{"NIPCOM", "2"}, {"IPCOM", first + ',' + second}});
}

TEST(ExtensionFields, SENSRB) {
    SENSRBPointSet set;
    // A new point set already holds one point, so this becomes the second. That is why the count
    // below is 002 and the lists start with zeros.
    SENSRBPoint6D& point = set.getPoints().emplace_back();
    ASSERT_TRUE(set.setType("Image Center             "));
    ASSERT_TRUE(point.setRow("00000012"));
    ASSERT_TRUE(point.setColumn("00000034"));
    ASSERT_TRUE(point.setLatitude("+45.123456"));
    ASSERT_TRUE(point.setLongitude("-122.654321"));
    ASSERT_TRUE(point.setElevation("+123.4"));
    ASSERT_TRUE(point.setRange("01500.25"));
    SENSRBAdditionalParameter parameter;
    ASSERT_TRUE(parameter.setName("gain                     "));
    // The size is the width of one value, so both values must have three characters.
    parameter.setSize(3);
    parameter.getValues() = {"1.5", "low"};
    SENSRB sensor = filled<SENSRB>();
    // The count is set before the entry at index 0 is stored.
    ASSERT_TRUE(sensor.setPointSetCount(1));
    ASSERT_TRUE(sensor.setPointSet(set, 0));
    ASSERT_TRUE(sensor.setAdditionalParameterCount(1));
    ASSERT_TRUE(sensor.setAdditionalParameter(parameter, 0));
    expectEveryField(sensor, {{"POINT_SET_DATA", "01"},
                              {"POINT_SET_TYPE_MM", "Image Center"},
                              {"POINT_COUNT_MM", "002"},
                              {"P_ROW_NNN", "00000000,00000012"},
                              {"P_COLUMN_NNN", "00000000,00000034"},
                              {"P_LATITUDE_NNN", "0000000000,+45.123456"},
                              {"P_LONGITUDE_NNN", "00000000000,-122.654321"},
                              {"P_ELEVATION_NNN", "000000,+123.4"},
                              {"P_RANGE_NNN", "00000000,01500.25"},
                              {"ADDITIONAL_PARAMETER_DATA", "001"},
                              {"PARAMETER_NAME_MMM", "gain"},
                              {"PARAMETER_SIZE_MMM", "003"},
                              {"PARAMETER_COUNT_MMM", "0002"},
                              {"PARAMETER_VALUE_NNNN", "1.5,low"}});
}

TEST(ExtensionFields, BLOCKA) {
    BLOCKA block, readBack;
    ASSERT_TRUE(block.setBlockInstance(7));
    ASSERT_TRUE(block.setNGray(123));
    ASSERT_TRUE(block.setLLines(4567));
    ASSERT_TRUE(block.setLayoverAngle(359));
    // An angle above 359 means that there is no value. It is written as blanks and reads back as
    // 360, whatever number was given.
    ASSERT_TRUE(block.setShadowAngle(400));
    block.setFRLCLocation({45.5, -122.25});
    // The altitude of 100 has no place in the field and is lost.
    block.setLRLCLocation({-5.5, 7.25, 100});
    // Six decimals are kept, so this becomes -00.123457: the last digit is rounded, and the sign
    // stays although the degrees are 0.
    block.setLRFCLocation({-0.1234567, 180});
    block.setFRFCLocation({90, 0});
    const Fields expected{{"BLOCK_INSTANCE", "07"},
                          {"N_GRAY", "00123"},
                          {"L_LINES", "04567"},
                          {"LAYOVER_ANGLE", "359"},
                          {"SHADOW_ANGLE", ""},
                          {"FRLC_LOC", "+45.500000-122.250000"},
                          {"LRLC_LOC", "-05.500000+007.250000"},
                          {"LRFC_LOC", "-00.123457+180.000000"},
                          {"FRFC_LOC", "+90.000000+000.000000"}};
    EXPECT_THAT(throughFile(block, readBack), testing::ContainerEq(expected));
    EXPECT_EQ(readBack.getShadowAngle(), 360U);
    EXPECT_EQ(readBack.getLRLCLocation().getLongitude(), 7.25);
}

TEST(ExtensionFields, ICHIPB) {
    ICHIPB chip, readBack;
    chip.setNonLinearTransformFlag(false);
    chip.setAnamorphicCorrection(true);
    // The height goes to the row field and the width to the column field.
    chip.setFullImageSize(Size(640, 480));
    ASSERT_TRUE(chip.setScaleFactor(2.5));
    ASSERT_TRUE(chip.setScanBlockNumber(99));
    Fields expected{{"XFRM_FLAG", "00"},   {"SCALE_FACTOR", "0002.50000"}, {"ANAMRPH_CORR", "01"},
                    {"SCANBLK_NUM", "99"}, {"FI_ROW", "00000480"},         {"FI_COL", "00000640"}};
    const std::string corners[] = {"11", "12", "21", "22"};
    for (const auto position :
         {ICHIPB::UPPER_LEFT, ICHIPB::UPPER_RIGHT, ICHIPB::LOWER_LEFT, ICHIPB::LOWER_RIGHT}) {
        // The corner's enumerator doubles as offset, digit and index into corners, so it must run
        // from 0 to 3 in the order of that array. LOWER_LEFT is 2 and gives OP_COL_21 = 10.5 + 2,
        // written as 00000012.500.
        const int step = position;
        ASSERT_TRUE(chip.setOutputProductPoint({10.5 + step, 20.25 + step}, position));
        ASSERT_TRUE(chip.setFullImagePoint({30.125 + step, 40.0 + step}, position));
        const std::string digit = std::to_string(position);
        expected["OP_COL_" + corners[position]] = "0000001" + digit + ".500";
        expected["OP_ROW_" + corners[position]] = "0000002" + digit + ".250";
        expected["FI_COL_" + corners[position]] = "0000003" + digit + ".125";
        expected["FI_ROW_" + corners[position]] = "0000004" + digit + ".000";
    }
    EXPECT_THAT(throughFile(chip, readBack), testing::ContainerEq(expected));
    gis::Point point;
    EXPECT_TRUE(readBack.getFullImagePoint(point, ICHIPB::LOWER_LEFT));
    // The first coordinate is the column, 30.125 + 2, and the second the row, 40 + 2.
    EXPECT_EQ(point, gis::Point(32.125, 42));
}

}  // namespace
}  // namespace quarnel::nitf
