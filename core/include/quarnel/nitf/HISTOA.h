/*
 * Holds a softcopy history record as text fields in a FieldSet, plus a list of free comments
 * beside it. Plain fields are stored directly, while the six flags go through setFlag and the
 * fields they bring in through setDependent, so that a flag and its fields change together. The
 * table DEPENDENTS links the two groups. The number of comments is stored as a digit apart from
 * the list, and the two have to agree. As flags and comments change the length of the record,
 * format and parse have to follow them from front to back.
 */
#pragma once

#include <string>
#include <vector>

#include "quarnel/nitf/TypedExtension.h"

namespace quarnel::nitf {

/// The softcopy history (STDI-0002), with exactly one processing event.
///
/// Six flags bring further fields into the record while they are "1": rotation, asymmetric
/// correction, sharpening, symmetrical magnification, dynamic range adjustment and tonal transfer
/// curve. Switching one on gives those fields zeros, switching it off empties them, and setting
/// such a field switches its flag on. The setters of these flags and fields store nothing that they
/// reject.
class QUARNEL_API HISTOA : public TypedExtension {
public:
    // This is an object and not a constant expression, so static objects in other source files
    // should not rely on it while they are being constructed.
    static const std::string IDENTIFIER;
    // The length with no comments and the six flags off: 41 bytes up to the number of events, 51
    // from the date to the display flag, 8 for the single-byte flags from rotation to DEVLUT, and
    // 15 for the output fields, which gives 115.
    static constexpr unsigned int MIN_RECORD_LENGTH = 115;
    // A record with one event stays far below this: 115 bytes, 49 for the fields of the six flags
    // and 9 * 80 for comments make 884.
    static constexpr unsigned int MAX_RECORD_LENGTH = 83512;

    static constexpr unsigned int SYSTYPE_LENGTH = 20;
    static constexpr unsigned int PC_LENGTH = 12;
    static constexpr unsigned int PE_LENGTH = 4;
    static constexpr unsigned int REMAP_FLAG_LENGTH = 1;
    static constexpr unsigned int DATA_MAPPING_ID_LENGTH = 2;
    // Two digits, so the single event is stated as "01" and not as "1".
    static constexpr unsigned int NEVENTS_LENGTH = 2;
    static constexpr unsigned int PROC_DATE_TIME_LENGTH = 14;
    static constexpr unsigned int PSITE_LENGTH = 10;
    static constexpr unsigned int PAS_LENGTH = 10;
    // One digit, which is what limits the comments to nine.
    static constexpr unsigned int NIPCOM_LENGTH = 1;
    // This width and the next two serve the input and the output fields alike, so their 15 bytes
    // count twice in the minimum length.
    static constexpr unsigned int BPP_LENGTH = 2;
    static constexpr unsigned int PVTYPE_LENGTH = 3;
    static constexpr unsigned int BWC_LENGTH = 10;
    static constexpr unsigned int DISP_FLAG_LENGTH = 1;
    static constexpr unsigned int ROT_FLAG_LENGTH = 1;
    static constexpr unsigned int ROT_ANGLE_LENGTH = 8;
    static constexpr unsigned int ASYM_FLAG_LENGTH = 1;
    // Asymmetric correction brings in two fields of this width, so switching it on lengthens a
    // record of 115 bytes to 129.
    static constexpr unsigned int MAGNIFICATION_LENGTH = 7;
    static constexpr unsigned int PROJ_FLAG_LENGTH = 1;
    static constexpr unsigned int SHARP_FLAG_LENGTH = 1;
    static constexpr unsigned int SHARPENING_NUMBER_LENGTH = 2;
    static constexpr unsigned int MAG_FLAG_LENGTH = 1;
    static constexpr unsigned int DRA_FLAG_LENGTH = 1;
    // The multiplier and the subtractor come and go together, 7 + 5 = 12 bytes.
    static constexpr unsigned int DRA_MULTIPLIER_LENGTH = 7;
    static constexpr unsigned int DRA_SUBTRACTOR_LENGTH = 5;
    static constexpr unsigned int TTC_FLAG_LENGTH = 1;
    static constexpr unsigned int TTC_NUMBER_LENGTH = 2;
    static constexpr unsigned int DEVLUT_FLAG_LENGTH = 1;
    static constexpr unsigned int IPCOM_LENGTH = 80;

    HISTOA();
    using TaggedRecordExtension::operator=;

    std::string getSystemType() const { return _fields.getBytes(SYSTEM_TYPE); }
    bool setSystemType(const std::string& text) { return _fields.set(SYSTEM_TYPE, text); }
    std::string getPriorCompression() const { return _fields.getBytes(PRIOR_COMPRESSION); }
    bool setPriorCompression(const std::string& text) {
        return _fields.set(PRIOR_COMPRESSION, text);
    }
    std::string getPriorEnhancements() const { return _fields.getBytes(PRIOR_ENHANCEMENTS); }
    bool setPriorEnhancements(const std::string& text) {
        return _fields.set(PRIOR_ENHANCEMENTS, text);
    }
    std::string getSystemSpecificRemap() const { return _fields.getBytes(SYSTEM_SPECIFIC_REMAP); }
    bool setSystemSpecificRemap(const std::string& text) {
        return _fields.set(SYSTEM_SPECIFIC_REMAP, text);
    }
    std::string getDataMappingID() const { return _fields.getBytes(DATA_MAPPING_ID); }
    bool setDataMappingID(const std::string& text) { return _fields.set(DATA_MAPPING_ID, text); }
    std::string getNumberOfProcessingEvents() const {
        return _fields.getBytes(NUMBER_OF_PROCESSING_EVENTS);
    }
    /// Any other number than 1 is false, and gives "01".
    bool setNumberOfProcessingEvents(const std::string& text);
    std::string getProcessingDateAndTime() const {
        return _fields.getBytes(PROCESSING_DATE_AND_TIME);
    }
    bool setProcessingDateAndTime(const std::string& text) {
        return _fields.set(PROCESSING_DATE_AND_TIME, text);
    }
    std::string getProcessingSite() const { return _fields.getBytes(PROCESSING_SITE); }
    bool setProcessingSite(const std::string& text) { return _fields.set(PROCESSING_SITE, text); }
    std::string getSoftcopyProcessingApplication() const {
        return _fields.getBytes(SOFTCOPY_PROCESSING_APPLICATION);
    }
    bool setSoftcopyProcessingApplication(const std::string& text) {
        return _fields.set(SOFTCOPY_PROCESSING_APPLICATION, text);
    }
    std::string getNumberOfImageProcessingComments() const {
        // Reads the stored digit and not the size of `_comments`, so whatever changes the list
        // must update this field as well.
        return _fields.getBytes(NUMBER_OF_IMAGE_PROCESSING_COMMENTS);
    }
    /// One digit. Comments are dropped from the end, or added empty.
    bool setNumberOfImageProcessingComments(const std::string& text);
    std::string getInputBitDepth() const { return _fields.getBytes(INPUT_BIT_DEPTH); }
    bool setInputBitDepth(const std::string& text) { return _fields.set(INPUT_BIT_DEPTH, text); }
    std::string getInputPixelValueType() const { return _fields.getBytes(INPUT_PIXEL_VALUE_TYPE); }
    bool setInputPixelValueType(const std::string& text) {
        return _fields.set(INPUT_PIXEL_VALUE_TYPE, text);
    }
    std::string getInputBandwidthCompression() const {
        return _fields.getBytes(INPUT_BANDWIDTH_COMPRESSION);
    }
    bool setInputBandwidthCompression(const std::string& text) {
        return _fields.set(INPUT_BANDWIDTH_COMPRESSION, text);
    }
    std::string getDisplayReadyFlag() const { return _fields.getBytes(DISPLAY_READY_FLAG); }
    bool setDisplayReadyFlag(const std::string& text) {
        // No other field hangs on this flag, so it is stored directly, without setFlag.
        return _fields.set(DISPLAY_READY_FLAG, text);
    }
    std::string getImageRotation() const { return _fields.getBytes(IMAGE_ROTATION); }
    // Must not bypass setFlag: "1" has to bring in the angle's 8 bytes, taking a record of 115
    // bytes to 123, and switching off has to remove them again.
    bool setImageRotation(const std::string& text) { return setFlag(IMAGE_ROTATION, text); }
    std::string getAngleOfRotation() const { return _fields.getBytes(ANGLE_OF_ROTATION); }
    bool setAngleOfRotation(const std::string& text) {
        // There is no need to call setImageRotation first, as this turns the flag on. Switching
        // the flag off afterwards loses the angle.
        return setDependent(ANGLE_OF_ROTATION, text);
    }
    std::string getAsymmetricCorrection() const { return _fields.getBytes(ASYMMETRIC_CORRECTION); }
    bool setAsymmetricCorrection(const std::string& text) {
        return setFlag(ASYMMETRIC_CORRECTION, text);
    }
    std::string getMagnificationInLineDirection() const {
        return _fields.getBytes(MAGNIFICATION_IN_LINE_DIRECTION);
    }
    bool setMagnificationInLineDirection(const std::string& text) {
        // Both magnifications hang on one flag, so setting this one brings the element direction
        // into the record too. Set both, or the other does not hold a chosen value.
        return setDependent(MAGNIFICATION_IN_LINE_DIRECTION, text);
    }
    std::string getMagnificationInElementDirection() const {
        return _fields.getBytes(MAGNIFICATION_IN_ELEMENT_DIRECTION);
    }
    bool setMagnificationInElementDirection(const std::string& text) {
        return setDependent(MAGNIFICATION_IN_ELEMENT_DIRECTION, text);
    }
    std::string getImageProjection() const { return _fields.getBytes(IMAGE_PROJECTION); }
    // Named like the flags around it, but it brings in no fields, so a plain store is enough.
    bool setImageProjection(const std::string& text) { return _fields.set(IMAGE_PROJECTION, text); }
    std::string getSharpening() const { return _fields.getBytes(SHARPENING); }
    bool setSharpening(const std::string& text) { return setFlag(SHARPENING, text); }
    std::string getSharpeningFamilyNumber() const {
        return _fields.getBytes(SHARPENING_FAMILY_NUMBER);
    }
    bool setSharpeningFamilyNumber(const std::string& text) {
        // The family and member numbers share the sharpening flag, so after setting one, set the
        // other as well.
        return setDependent(SHARPENING_FAMILY_NUMBER, text);
    }
    std::string getSharpeningMemberNumber() const {
        return _fields.getBytes(SHARPENING_MEMBER_NUMBER);
    }
    bool setSharpeningMemberNumber(const std::string& text) {
        return setDependent(SHARPENING_MEMBER_NUMBER, text);
    }
    std::string getSymmetricalMagnification() const {
        return _fields.getBytes(SYMMETRICAL_MAGNIFICATION);
    }
    bool setSymmetricalMagnification(const std::string& text) {
        return setFlag(SYMMETRICAL_MAGNIFICATION, text);
    }
    std::string getLevelOfRelativeMagnification() const {
        return _fields.getBytes(LEVEL_OF_RELATIVE_MAGNIFICATION);
    }
    bool setLevelOfRelativeMagnification(const std::string& text) {
        return setDependent(LEVEL_OF_RELATIVE_MAGNIFICATION, text);
    }
    std::string getDynamicRangeAdjustment() const {
        return _fields.getBytes(DYNAMIC_RANGE_ADJUSTMENT);
    }
    bool setDynamicRangeAdjustment(const std::string& text) {
        return setFlag(DYNAMIC_RANGE_ADJUSTMENT, text);
    }
    std::string getDraMultiplier() const { return _fields.getBytes(DRA_MULTIPLIER); }
    // Turns on dynamic range adjustment, which also puts the subtractor into the record.
    bool setDraMultiplier(const std::string& text) { return setDependent(DRA_MULTIPLIER, text); }
    std::string getDraSubtractor() const { return _fields.getBytes(DRA_SUBTRACTOR); }
    bool setDraSubtractor(const std::string& text) { return setDependent(DRA_SUBTRACTOR, text); }
    std::string getTonalTransferCurve() const { return _fields.getBytes(TONAL_TRANSFER_CURVE); }
    bool setTonalTransferCurve(const std::string& text) {
        return setFlag(TONAL_TRANSFER_CURVE, text);
    }
    std::string getTtcFamilyNumber() const { return _fields.getBytes(TTC_FAMILY_NUMBER); }
    bool setTtcFamilyNumber(const std::string& text) {
        // Turns on the tonal transfer curve, and with it the member number.
        return setDependent(TTC_FAMILY_NUMBER, text);
    }
    std::string getTtcMemberNumber() const { return _fields.getBytes(TTC_MEMBER_NUMBER); }
    bool setTtcMemberNumber(const std::string& text) {
        return setDependent(TTC_MEMBER_NUMBER, text);
    }
    std::string getDevLUT() const { return _fields.getBytes(DEV_LUT); }
    bool setDevLUT(const std::string& text) { return _fields.set(DEV_LUT, text); }
    std::string getOutputBitDepth() const { return _fields.getBytes(OUTPUT_BIT_DEPTH); }
    bool setOutputBitDepth(const std::string& text) { return _fields.set(OUTPUT_BIT_DEPTH, text); }
    std::string getOutputPixelValueType() const {
        return _fields.getBytes(OUTPUT_PIXEL_VALUE_TYPE);
    }
    bool setOutputPixelValueType(const std::string& text) {
        return _fields.set(OUTPUT_PIXEL_VALUE_TYPE, text);
    }
    std::string getOutputBandwidthCompression() const {
        return _fields.getBytes(OUTPUT_BANDWIDTH_COMPRESSION);
    }
    bool setOutputBandwidthCompression(const std::string& text) {
        return _fields.set(OUTPUT_BANDWIDTH_COMPRESSION, text);
    }

    /// Empty for an index past the end.
    std::string getImageProcessingComment(unsigned int index) const;
    bool setImageProcessingComment(unsigned int index, const std::string& text);
    /// There may be nine. Too short a text still adds a comment, which stays empty.
    bool addImageProcessingComment(const std::string& text);

private:
    // Each of the six flags stands directly before the fields it brings in, as in the record. A
    // new id needs its row in FIELDS, and one in DEPENDENTS if a flag governs it.
    enum FieldEnum : unsigned int {
        SYSTEM_TYPE,
        PRIOR_COMPRESSION,
        PRIOR_ENHANCEMENTS,
        SYSTEM_SPECIFIC_REMAP,
        DATA_MAPPING_ID,
        NUMBER_OF_PROCESSING_EVENTS,
        PROCESSING_DATE_AND_TIME,
        PROCESSING_SITE,
        SOFTCOPY_PROCESSING_APPLICATION,
        // The comments have no ids because their number varies. In the record they stand between
        // this count and the input bit depth, so the fields cannot be handled as one unbroken run
        // of ids.
        NUMBER_OF_IMAGE_PROCESSING_COMMENTS,
        INPUT_BIT_DEPTH,
        INPUT_PIXEL_VALUE_TYPE,
        INPUT_BANDWIDTH_COMPRESSION,
        DISPLAY_READY_FLAG,
        IMAGE_ROTATION,
        ANGLE_OF_ROTATION,
        ASYMMETRIC_CORRECTION,
        MAGNIFICATION_IN_LINE_DIRECTION,
        MAGNIFICATION_IN_ELEMENT_DIRECTION,
        IMAGE_PROJECTION,
        SHARPENING,
        SHARPENING_FAMILY_NUMBER,
        SHARPENING_MEMBER_NUMBER,
        SYMMETRICAL_MAGNIFICATION,
        LEVEL_OF_RELATIVE_MAGNIFICATION,
        DYNAMIC_RANGE_ADJUSTMENT,
        DRA_MULTIPLIER,
        DRA_SUBTRACTOR,
        TONAL_TRANSFER_CURVE,
        TTC_FAMILY_NUMBER,
        TTC_MEMBER_NUMBER,
        DEV_LUT,
        OUTPUT_BIT_DEPTH,
        OUTPUT_PIXEL_VALUE_TYPE,
        OUTPUT_BANDWIDTH_COMPRESSION
    };
    static const FieldRow FIELDS[];

    /// A field that a flag brings in, with the text that it then gets.
    struct Dependent {
        // Names one field, while `flag` may recur: SHARPENING governs both the family and the
        // member number. A search by flag must therefore go on after the first match.
        FieldEnum id;
        FieldEnum flag;
        // A bare pointer that owns nothing, so the text must outlive the table, as a string
        // literal does. It has to fit the field's width, such as 8 characters for the angle.
        const char* initial;
    };
    // One row for each of the ten fields that depend on a flag. A field left out would not follow
    // its flag.
    static const Dependent DEPENDENTS[];

    // `flag` must be one of the six that govern other fields; the remaining fields go straight to
    // `_fields.set`.
    bool setFlag(FieldEnum flag, const std::string& text);
    // `id` must be a field listed in DEPENDENTS, since that is where its flag is found.
    bool setDependent(FieldEnum id, const std::string& text);
    bool hasCommentCount() const;
    // Needed because the count and the list are stored apart: with the digit "3" and two comments,
    // a reader of the record would take the next 80 bytes for a comment.
    bool agreesWithComments() const;

    // Being const, it cannot bring flags, fields and comments into line, so the setters must have
    // done so before.
    void format(FieldWriter& out) const override;
    // A flag has to be known before what follows it can be read: after a rotation of "1" come 8
    // bytes of angle, after "0" the asymmetric correction follows at once.
    bool parse(FieldReader& in) override;

    // A field whose flag is off is empty here, and so adds nothing to the length of the record.
    FieldSet _fields;
    // In record order, at most nine, and as many as NUMBER_OF_IMAGE_PROCESSING_COMMENTS states.
    std::vector<std::string> _comments;
};

}  // namespace quarnel::nitf
