/*
 * Reads and writes the two repeated groups as counted lists: point sets that hold points, and
 * parameters that hold values. Both directions share the same count limits and the same table of
 * point fields, so a writer's output has the layout its reader expects. A count that cannot be
 * followed fails the stream, because nothing after it can be located. A field with bad content
 * only turns the returned verdict false, and reading goes on with the next field.
 */
#include "core/src/nitf/extensions/SENSRBGroups.h"

namespace quarnel::nitf {
namespace {

using Point = SENSRBPoint6D;
using PointSet = SENSRBPointSet;
using Parameter = SENSRBAdditionalParameter;

// One column of a point as a getter, a setter, a width and the check used on reading, so that one
// loop can serve all the fields.
struct PointField {
    std::string (Point::*get)() const;
    bool (Point::*set)(const std::string&);
    unsigned int width;
    Parser::Validator validator;
};

// The order of the rows is the order of the fields in the record, for reading and writing alike.
constexpr PointField kPointFields[] = {
    {&Point::getRow, &Point::setRow, Point::ROW_COLUMN_LENGTH, Parser::isBCS_N_POS_INT},
    {&Point::getColumn, &Point::setColumn, Point::ROW_COLUMN_LENGTH, Parser::isBCS_N_POS_INT},
    {&Point::getLatitude, &Point::setLatitude, Point::LATITUDE_LENGTH,
     Parser::isBCS_N_POS_INT_OrPeriodSign},
    {&Point::getLongitude, &Point::setLongitude, Point::LONGITUDE_LENGTH,
     Parser::isBCS_N_POS_INT_OrPeriodSign},
    {&Point::getElevation, &Point::setElevation, Point::ELEVATION_LENGTH,
     Parser::isBCS_N_POS_INT_OrPeriodSign},
    {&Point::getRange, &Point::setRange, Point::RANGE_LENGTH, Parser::isBCS_N_POS_INT_OrPeriod},
};

struct Count {
    unsigned int width;
    unsigned int minimum;
    unsigned int maximum;

    // The minimum needs its own check, since the field width stops only numbers with too many
    // digits. A failure stays in `out`, and the caller finds it there.
    void write(FieldWriter& out, std::size_t value) const {
        out.require(value >= minimum);
        out.count(value, width);
    }

    // `number` leaves a field that it refuses unread without failing the reader, so the failure is
    // made final here. For `kPoints` a count of 0 fails, while for `kSets` it gives an empty list.
    std::optional<unsigned int> read(FieldReader& in) const {
        const std::optional<unsigned int> value = in.number(width, maximum);
        if (value && *value >= minimum) return value;
        in.fail();
        return std::nullopt;
    }
};

constexpr Count kSets{PointSet::POINT_SET_COUNT_LENGTH, 0, SENSRB::MAX_POINT_SET_COUNT};
constexpr Count kPoints{PointSet::POINT_COUNT_LENGTH, 1, PointSet::MAX_POINT_COUNT};
constexpr Count kParameters{Parameter::PARAMETERS_COUNT_LENGTH, 0,
                            SENSRB::MAX_ADDITIONAL_PARAMETER_COUNT};
constexpr Count kValueSize{Parameter::SIZE_LENGTH, 1, SENSRB::MAX_ADDITIONAL_PARAMETER_SIZE};
constexpr Count kValues{Parameter::PARAMETER_COUNT_LENGTH, 1,
                        SENSRB::MAX_ADDITIONAL_PARAMETER_VALUE_COUNT};

template <class Element, class Read>
bool readList(FieldReader& in, Count count, std::vector<Element>& list, Read readElement) {
    // A refused count returns before the resize, so `list` keeps what it held.
    const std::optional<unsigned int> length = count.read(in);
    if (!length) return false;
    list.resize(*length);
    bool valid = true;
    // `&=` does not short-circuit: each element is read even after an invalid one, or the later
    // ones would start at the wrong byte.
    for (Element& element : list) valid &= readElement(in, element);
    return valid;
}

template <class Owner>
bool readText(FieldReader& in, Owner& owner, bool (Owner::*set)(const std::string&),
              unsigned int width, Parser::Validator validator = Parser::isBCS_A) {
    std::string text;
    // The verdict is kept aside so that the setter is called even for text that the validator
    // refused. The result is true only if both agree.
    const bool valid = in.field(text, width, validator);
    return (owner.*set)(text) && valid;
}

bool readPoint(FieldReader& in, Point& point) {
    bool valid = true;
    for (const PointField& field : kPointFields) {
        valid &= readText(in, point, field.set, field.width, field.validator);
    }
    return valid;
}

bool readPointSet(FieldReader& in, PointSet& set) {
    const bool valid = readText(in, set, &PointSet::setType, PointSet::TYPE_LENGTH);
    // The list stands left of `&&` so that the points are consumed even when the type was invalid.
    return readList(in, kPoints, set.getPoints(), readPoint) && valid;
}

bool readParameter(FieldReader& in, Parameter& parameter) {
    const bool valid = readText(in, parameter, &Parameter::setName, Parameter::NAME_LENGTH);
    // The size must be known before the values, as it is the width of each one: size 4 and count 3
    // mean 12 bytes of values. On a refused size the old one stays, but the reader has failed by
    // then.
    parameter.setSize(kValueSize.read(in).value_or(parameter.getSize()));
    const auto readValue = [&](FieldReader&, std::string& value) {
        return in.field(value, parameter.getSize(), Parser::isBCS_A);
    };
    return readList(in, kValues, parameter.getValues(), readValue) && valid;
}

}  // namespace

void writePointSets(FieldWriter& out, const std::vector<PointSet>& sets) {
    kSets.write(out, sets.size());
    for (const PointSet& set : sets) {
        // `bytes` checks no width, so the type and the point fields must already have their full
        // length.
        out.bytes(set.getType());
        kPoints.write(out, set.getPointCount());
        for (const Point& point : set.getPoints()) {
            for (const PointField& field : kPointFields) out.bytes((point.*field.get)());
        }
    }
}

bool readPointSets(FieldReader& in, std::vector<PointSet>& sets) {
    return readList(in, kSets, sets, readPointSet);
}

void writeParameters(FieldWriter& out, const std::vector<Parameter>& parameters) {
    kParameters.write(out, parameters.size());
    for (const Parameter& parameter : parameters) {
        out.bytes(parameter.getName());
        kValueSize.write(out, parameter.getSize());
        kValues.write(out, parameter.getValueCount());
        // Unlike the name, a value goes through `text`, so one whose length differs from the
        // parameter's size fails the writer. So does a parameter without values, as `kValues`
        // begins at 1.
        for (const std::string& value : parameter.getValues()) out.text(value, parameter.getSize());
    }
}

bool readParameters(FieldReader& in, std::vector<Parameter>& parameters) {
    return readList(in, kParameters, parameters, readParameter);
}

}  // namespace quarnel::nitf
