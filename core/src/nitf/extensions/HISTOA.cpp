#include "quarnel/nitf/HISTOA.h"

#include <algorithm>

#include "core/src/nitf/fields/Field.h"
#include "core/src/nitf/fields/FieldStreams.h"

namespace quarnel::nitf {
namespace {

constexpr char kTag[] = "HISTOA";
constexpr std::size_t kMostComments = 9;

}  // namespace

const std::string HISTOA::IDENTIFIER = kTag;

constinit const FieldRow HISTOA::FIELDS[] = {
    {SYSTEM_TYPE, checked(SYSTYPE_LENGTH, Parser::isBCS_A)},
    {PRIOR_COMPRESSION, checked(PC_LENGTH, Parser::isBCS_A)},
    {PRIOR_ENHANCEMENTS, checked(PE_LENGTH, Parser::isBCS_A)},
    {SYSTEM_SPECIFIC_REMAP, checked(REMAP_FLAG_LENGTH, Parser::isSpaceZeroOrOne)},
    {DATA_MAPPING_ID, checked(DATA_MAPPING_ID_LENGTH, Parser::isDataMappingID)},
    {NUMBER_OF_PROCESSING_EVENTS, checked(NEVENTS_LENGTH, Parser::isOne)},
    {PROCESSING_DATE_AND_TIME, checked(PROC_DATE_TIME_LENGTH, Parser::isCCYYMMDDhhmmss)},
    {PROCESSING_SITE, checked(PSITE_LENGTH, Parser::isBCS_A)},
    {SOFTCOPY_PROCESSING_APPLICATION, checked(PAS_LENGTH, Parser::isBCS_A)},
    {NUMBER_OF_IMAGE_PROCESSING_COMMENTS, checked(NIPCOM_LENGTH, Parser::isBCS_N_POS_INT)},
    {INPUT_BIT_DEPTH, checked(BPP_LENGTH, Parser::isBitDepth)},
    {INPUT_PIXEL_VALUE_TYPE, checked(PVTYPE_LENGTH, Parser::isPixelValueType)},
    {INPUT_BANDWIDTH_COMPRESSION, checked(BWC_LENGTH, Parser::isBCS_A)},
    {DISPLAY_READY_FLAG, checked(DISP_FLAG_LENGTH, Parser::isSpaceZeroOrOne)},
    {IMAGE_ROTATION, checked(ROT_FLAG_LENGTH, Parser::isZeroOrOne)},
    {ANGLE_OF_ROTATION,
     checked(ROT_ANGLE_LENGTH, Parser::isRotationAngle).when(IMAGE_ROTATION, "1")},
    {ASYMMETRIC_CORRECTION, checked(ASYM_FLAG_LENGTH, Parser::isSpaceZeroOrOne)},
    {MAGNIFICATION_IN_LINE_DIRECTION,
     checked(MAGNIFICATION_LENGTH, Parser::isMagnification).when(ASYMMETRIC_CORRECTION, "1")},
    {MAGNIFICATION_IN_ELEMENT_DIRECTION,
     checked(MAGNIFICATION_LENGTH, Parser::isMagnification).when(ASYMMETRIC_CORRECTION, "1")},
    {IMAGE_PROJECTION, checked(PROJ_FLAG_LENGTH, Parser::isZeroOrOne)},
    {SHARPENING, checked(SHARP_FLAG_LENGTH, Parser::isZeroOrOne)},
    {SHARPENING_FAMILY_NUMBER,
     checked(SHARPENING_NUMBER_LENGTH, Parser::isBCS_N_POS_INT_OrMinusOne).when(SHARPENING, "1")},
    {SHARPENING_MEMBER_NUMBER,
     checked(SHARPENING_NUMBER_LENGTH, Parser::isBCS_N_POS_INT_OrMinusOne).when(SHARPENING, "1")},
    {SYMMETRICAL_MAGNIFICATION, checked(MAG_FLAG_LENGTH, Parser::isZeroOrOne)},
    {LEVEL_OF_RELATIVE_MAGNIFICATION,
     checked(MAGNIFICATION_LENGTH, Parser::isMagnification).when(SYMMETRICAL_MAGNIFICATION, "1")},
    {DYNAMIC_RANGE_ADJUSTMENT, checked(DRA_FLAG_LENGTH, Parser::isZeroToTwo)},
    {DRA_MULTIPLIER,
     checked(DRA_MULTIPLIER_LENGTH, Parser::isDraMultiplier).when(DYNAMIC_RANGE_ADJUSTMENT, "1")},
    {DRA_SUBTRACTOR,
     checked(DRA_SUBTRACTOR_LENGTH, Parser::isDraSubtractor).when(DYNAMIC_RANGE_ADJUSTMENT, "1")},
    {TONAL_TRANSFER_CURVE, checked(TTC_FLAG_LENGTH, Parser::isZeroOrOne)},
    {TTC_FAMILY_NUMBER, checked(TTC_NUMBER_LENGTH, Parser::isBCS_N_POS_INT_OrMinusOne)
                            .when(TONAL_TRANSFER_CURVE, "1")},
    {TTC_MEMBER_NUMBER, checked(TTC_NUMBER_LENGTH, Parser::isBCS_N_POS_INT_OrMinusOne)
                            .when(TONAL_TRANSFER_CURVE, "1")},
    {DEV_LUT, checked(DEVLUT_FLAG_LENGTH, Parser::isZeroOrOne)},
    {OUTPUT_BIT_DEPTH, checked(BPP_LENGTH, Parser::isBitDepth)},
    {OUTPUT_PIXEL_VALUE_TYPE, checked(PVTYPE_LENGTH, Parser::isPixelValueType)},
    {OUTPUT_BANDWIDTH_COMPRESSION, checked(BWC_LENGTH, Parser::isBCS_A)},
};

const HISTOA::Dependent HISTOA::DEPENDENTS[] = {
    {ANGLE_OF_ROTATION, IMAGE_ROTATION, "000.0000"},
    {MAGNIFICATION_IN_LINE_DIRECTION, ASYMMETRIC_CORRECTION, "00.0000"},
    {MAGNIFICATION_IN_ELEMENT_DIRECTION, ASYMMETRIC_CORRECTION, "00.0000"},
    {SHARPENING_FAMILY_NUMBER, SHARPENING, "00"},
    {SHARPENING_MEMBER_NUMBER, SHARPENING, "00"},
    {LEVEL_OF_RELATIVE_MAGNIFICATION, SYMMETRICAL_MAGNIFICATION, "00.0000"},
    {DRA_MULTIPLIER, DYNAMIC_RANGE_ADJUSTMENT, "000.000"},
    {DRA_SUBTRACTOR, DYNAMIC_RANGE_ADJUSTMENT, "+0000"},
    {TTC_FAMILY_NUMBER, TONAL_TRANSFER_CURVE, "00"},
    {TTC_MEMBER_NUMBER, TONAL_TRANSFER_CURVE, "00"},
};

HISTOA::HISTOA() : TypedExtension(kTag, MIN_RECORD_LENGTH, MAX_RECORD_LENGTH), _fields(FIELDS) {}

bool HISTOA::setFlag(FieldEnum flag, const std::string& text) {
    const std::string old = _fields.getBytes(flag);
    if (!_fields.accepts(flag, text) || (!old.empty() && !_fields.accepts(flag, old))) return false;
    _fields.set(flag, text);
    const bool isOn = text[0] == '1';
    if (isOn == (old == "1")) return true;
    for (const Dependent& dependent : DEPENDENTS) {
        if (dependent.flag == flag) _fields.store(dependent.id, isOn ? dependent.initial : "");
    }
    return true;
}

bool HISTOA::setDependent(FieldEnum id, const std::string& text) {
    if (!_fields.accepts(id, text)) return false;
    _fields.store(std::ranges::find(DEPENDENTS, id, &Dependent::id)->flag, "1");
    return _fields.set(id, text);
}

bool HISTOA::setNumberOfProcessingEvents(const std::string& text) {
    if (_fields.accepts(NUMBER_OF_PROCESSING_EVENTS, text)) {
        return _fields.set(NUMBER_OF_PROCESSING_EVENTS, text);
    }
    _fields.store(NUMBER_OF_PROCESSING_EVENTS, 1);
    return false;
}

bool HISTOA::hasCommentCount() const {
    return _fields.accepts(NUMBER_OF_IMAGE_PROCESSING_COMMENTS,
                           getNumberOfImageProcessingComments());
}

bool HISTOA::agreesWithComments() const {
    return _fields.getNumber(NUMBER_OF_IMAGE_PROCESSING_COMMENTS) == std::ssize(_comments);
}

bool HISTOA::setNumberOfImageProcessingComments(const std::string& text) {
    if (text.size() != NIPCOM_LENGTH || !validate(text, Parser::isBCS_N_POS_INT) ||
        !agreesWithComments()) {
        return false;
    }
    _comments.resize(text[0] - '0');
    return _fields.set(NUMBER_OF_IMAGE_PROCESSING_COMMENTS, text);
}

std::string HISTOA::getImageProcessingComment(unsigned int index) const {
    return index < _comments.size() ? _comments[index] : "";
}

bool HISTOA::setImageProcessingComment(unsigned int index, const std::string& text) {
    return index < _comments.size() &&
           FieldReader(text).field(_comments[index], IPCOM_LENGTH, Parser::isBCS_A);
}

bool HISTOA::addImageProcessingComment(const std::string& text) {
    if (_comments.size() >= kMostComments) return false;
    _comments.emplace_back();
    _fields.store(NUMBER_OF_IMAGE_PROCESSING_COMMENTS, std::ssize(_comments));
    return setImageProcessingComment(static_cast<unsigned int>(_comments.size() - 1), text);
}

void HISTOA::format(FieldWriter& out) const {
    _fields.write(out, SYSTEM_TYPE, NUMBER_OF_IMAGE_PROCESSING_COMMENTS);
    out.require(hasCommentCount() && agreesWithComments());
    for (const std::string& comment : _comments) out.text(comment, IPCOM_LENGTH);
    _fields.write(out, INPUT_BIT_DEPTH, OUTPUT_BANDWIDTH_COMPRESSION);
}

bool HISTOA::parse(FieldReader& in) {
    bool valid = _fields.read(in, SYSTEM_TYPE, DATA_MAPPING_ID);
    valid &= setNumberOfProcessingEvents(std::string(in.text(NEVENTS_LENGTH)));
    valid &= _fields.read(in, PROCESSING_DATE_AND_TIME, NUMBER_OF_IMAGE_PROCESSING_COMMENTS);
    if (hasCommentCount()) {
        _comments.resize(_fields.getNumber(NUMBER_OF_IMAGE_PROCESSING_COMMENTS));
        for (std::string& comment : _comments) {
            valid &= in.field(comment, IPCOM_LENGTH, Parser::isBCS_A);
        }
    }
    return _fields.read(in, INPUT_BIT_DEPTH, OUTPUT_BANDWIDTH_COMPRESSION) && valid;
}

}  // namespace quarnel::nitf
