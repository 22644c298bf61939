/*
 * Holds the security marking that goes with motion imagery and moves it between one store and two
 * KLV forms, a local set and a universal set. An update takes either form and fills the items;
 * encode writes the items to either form, so reading one and writing the other translates the
 * marking. Each accessor passes one field number to the base class, which holds the values. The
 * accessors do not tie items together: a country text, for example, is stored without regard to
 * the coding method that says how to read it.
 */
#pragma once

#include "quarnel/misb/MetadataSet.h"

namespace quarnel::misb {

/// The security marking of motion imagery (MISB ST 0102), in its local and its universal form. No
/// item is mandatory here; the sets that embed this one say what they require.
class QUARNEL_API SecurityMetadata : public MetadataSet {
public:
    // The numbers travel in the set, so they must not be changed. With a fixed underlying type a
    // variable can hold any byte, including 0, which has no name here; a switch over a received
    // value needs a default branch.
    enum SecurityClassificationEnum : unsigned char {
        UNCLASSIFIED = 1,
        RESTRICTED = 2,
        CONFIDENTIAL = 3,
        SECRET = 4,
        TOP_SECRET = 5,
    };

    // Not interchangeable with the object country coding methods below: numeric ISO 3166 is 5 here
    // and 3 there, and 3 here means two-letter FIPS 10-4.
    enum CountryCodingMethodEnum : unsigned char {
        COUNTRY_ISO_3166_TWO_LETTER = 1,
        COUNTRY_ISO_3166_THREE_LETTER = 2,
        COUNTRY_FIPS_10_4_TWO_LETTER = 3,
        COUNTRY_FIPS_10_4_FOUR_LETTER = 4,
        COUNTRY_ISO_3166_NUMERIC = 5,
        COUNTRY_STANAG_1059_TWO_LETTER = 6,
        COUNTRY_STANAG_1059_THREE_LETTER = 7,
        COUNTRY_STANAG_1059_NUMERIC = 8,
        COUNTRY_OTHER = 9,
        COUNTRY_FIPS_10_4_MIXED = 10,
        COUNTRY_ISO_3166_MIXED = 11,
        COUNTRY_STANAG_1059_MIXED = 12,
        COUNTRY_GENC_TWO_LETTER = 13,
        COUNTRY_GENC_THREE_LETTER = 14,
        COUNTRY_GENC_NUMERIC = 15,
        COUNTRY_GENC_MIXED = 16,
    };

    // Unlike the other two enumerations it gives 0 a meaning, so zero cannot serve as a mark for a
    // missing value. The numbers 10 to 12 have no name, and 64 lies apart from the rest, so code
    // must not assume a dense range.
    enum ObjectCountryCodingMethodEnum : unsigned char {
        OBJECT_FIPS_2 = 0,
        OBJECT_ISO_3166_TWO_LETTER = 1,
        OBJECT_ISO_3166_THREE_LETTER = 2,
        OBJECT_ISO_3166_NUMERIC = 3,
        OBJECT_FIPS_10_4_TWO_LETTER = 4,
        OBJECT_FIPS_10_4_FOUR_LETTER = 5,
        OBJECT_STANAG_1059_TWO_LETTER = 6,
        OBJECT_STANAG_1059_THREE_LETTER = 7,
        OBJECT_STANAG_1059_NUMERIC = 8,
        OBJECT_OTHER = 9,
        OBJECT_GENC_TWO_LETTER = 13,
        OBJECT_GENC_THREE_LETTER = 14,
        OBJECT_GENC_NUMERIC = 15,
        OBJECT_GENC_ADMINSUB = 64,
    };

    SecurityMetadata();

    // The set has one key for each of its forms. This and the universal counterpart fill the
    // caller's 16 bytes and touch no object.
    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;
    static void getDefaultUniversalSetKey(unsigned char key[16]);
    using MetadataSet::getUniversalSetKey;
    using MetadataSet::setUniversalSetKey;

    bool update(const klv::LocalSet& set) { return updateFrom(set); }
    bool encode(klv::LocalSet& set) const { return encodeInto(set); }
    bool update(const klv::UniversalSet& set);
    bool encode(klv::UniversalSet& set) const { return encodeInto(set); }
    bool copy(SecurityMetadata& target) const { return copyTo(target); }

    // The result says whether there is a value; look at the output only after true, since no item
    // is mandatory.
    bool getSecurityClassification(SecurityClassificationEnum& value) const {
        return get(SECURITY_CLASSIFICATION, value);
    }
    bool setSecurityClassification(SecurityClassificationEnum value) {
        return set(SECURITY_CLASSIFICATION, value);
    }

    bool getCountryCodingMethod(CountryCodingMethodEnum& value) const {
        return get(COUNTRY_CODING_METHOD, value);
    }
    // Changing the method leaves the classifying country text as it is, so the two should be set
    // together.
    bool setCountryCodingMethod(CountryCodingMethodEnum value) {
        return set(COUNTRY_CODING_METHOD, value);
    }

    bool getClassifyingCountry(std::string& value) const { return get(CLASSIFYING_COUNTRY, value); }
    bool setClassifyingCountry(const std::string& value) { return set(CLASSIFYING_COUNTRY, value); }

    bool getSecurityInformation(std::string& value) const {
        return get(SECURITY_INFORMATION, value);
    }
    bool setSecurityInformation(const std::string& value) {
        return set(SECURITY_INFORMATION, value);
    }

    /// At most 32 characters.
    bool getCaveats(std::string& value) const { return get(CAVEATS, value); }
    bool setCaveats(const std::string& value) { return set(CAVEATS, value); }

    bool getReleasingInstructions(std::string& value) const {
        return get(RELEASING_INSTRUCTIONS, value);
    }
    bool setReleasingInstructions(const std::string& value) {
        return set(RELEASING_INSTRUCTIONS, value);
    }

    bool getClassifiedBy(std::string& value) const { return get(CLASSIFIED_BY, value); }
    bool setClassifiedBy(const std::string& value) { return set(CLASSIFIED_BY, value); }

    bool getDerivedFrom(std::string& value) const { return get(DERIVED_FROM, value); }
    bool setDerivedFrom(const std::string& value) { return set(DERIVED_FROM, value); }

    bool getClassificationReason(std::string& value) const {
        return get(CLASSIFICATION_REASON, value);
    }
    bool setClassificationReason(const std::string& value) {
        return set(CLASSIFICATION_REASON, value);
    }

    /// At most 32 characters.
    bool getDeclassificationDate(std::string& value) const {
        return get(DECLASSIFICATION_DATE, value);
    }
    bool setDeclassificationDate(const std::string& value) {
        return set(DECLASSIFICATION_DATE, value);
    }

    bool getClassificationAndMarkingSystem(std::string& value) const {
        return get(CLASSIFICATION_AND_MARKING_SYSTEM, value);
    }
    bool setClassificationAndMarkingSystem(const std::string& value) {
        return set(CLASSIFICATION_AND_MARKING_SYSTEM, value);
    }

    bool getObjectCountryCodingMethod(ObjectCountryCodingMethodEnum& value) const {
        return get(OBJECT_COUNTRY_CODING_METHOD, value);
    }
    // Takes its own enumeration, and describes the object country codes below, not the classifying
    // country.
    bool setObjectCountryCodingMethod(ObjectCountryCodingMethodEnum value) {
        return set(OBJECT_COUNTRY_CODING_METHOD, value);
    }

    // Raw bytes, where the classifying country is a text: the caller has to know the character
    // encoding of the codes.
    bool getObjectCountryCodes(Buffer& value) const { return get(OBJECT_COUNTRY_CODES, value); }
    bool setObjectCountryCodes(const Buffer& value) { return set(OBJECT_COUNTRY_CODES, value); }

    bool getClassificationComments(std::string& value) const {
        return get(CLASSIFICATION_COMMENTS, value);
    }
    bool setClassificationComments(const std::string& value) {
        return set(CLASSIFICATION_COMMENTS, value);
    }

    // The four UMID items are separate fields, each handed over as plain bytes that these
    // accessors do not interpret.
    bool getUMIDVideo(Buffer& value) const { return get(UMID_VIDEO, value); }
    bool setUMIDVideo(const Buffer& value) { return set(UMID_VIDEO, value); }

    bool getUMIDAudio(Buffer& value) const { return get(UMID_AUDIO, value); }
    bool setUMIDAudio(const Buffer& value) { return set(UMID_AUDIO, value); }

    bool getUMIDData(Buffer& value) const { return get(UMID_DATA, value); }
    bool setUMIDData(const Buffer& value) { return set(UMID_DATA, value); }

    bool getUMIDSystem(Buffer& value) const { return get(UMID_SYSTEM, value); }
    bool setUMIDSystem(const Buffer& value) { return set(UMID_SYSTEM, value); }

    bool getStreamID(unsigned char& value) const { return get(STREAM_ID, value); }
    bool setStreamID(unsigned char value) { return set(STREAM_ID, value); }

    // A 16-bit number, so it cannot be passed through the one-byte stream ID item above.
    bool getTransportStreamID(unsigned short& value) const {
        return get(TRANSPORT_STREAM_ID, value);
    }
    bool setTransportStreamID(unsigned short value) { return set(TRANSPORT_STREAM_ID, value); }

    bool getItemDesignatorID(Buffer& value) const { return get(ITEM_DESIGNATOR_ID, value); }
    bool setItemDesignatorID(const Buffer& value) { return set(ITEM_DESIGNATOR_ID, value); }

    bool getVersion(unsigned short& value) const { return get(VERSION, value); }
    bool setVersion(unsigned short value) { return set(VERSION, value); }

    /// Exactly 10 characters.
    bool getCountryCodingMethodVersionDate(std::string& value) const {
        return get(COUNTRY_CODING_METHOD_VERSION_DATE, value);
    }
    // A date written YYYY-MM-DD fills the 10 characters; YYYYMMDD has 8 and does not fit.
    bool setCountryCodingMethodVersionDate(const std::string& value) {
        return set(COUNTRY_CODING_METHOD_VERSION_DATE, value);
    }

    /// Exactly 10 characters.
    bool getObjectCountryCodingMethodVersionDate(std::string& value) const {
        return get(OBJECT_COUNTRY_CODING_METHOD_VERSION_DATE, value);
    }
    bool setObjectCountryCodingMethodVersionDate(const std::string& value) {
        return set(OBJECT_COUNTRY_CODING_METHOD_VERSION_DATE, value);
    }

private:
    // Only named here. As a nested type it has access to the private field numbers below, and a
    // change to it does not force users of this header to recompile.
    struct Definition;

    // The numbers are the tags of the local set. Universal sets name their items by 16-byte keys,
    // so there these numbers serve only inside the class. Being private, they leave callers the
    // typed accessors as the way to an item.
    enum FieldEnum : unsigned int {
        SECURITY_CLASSIFICATION = 1,
        COUNTRY_CODING_METHOD = 2,
        CLASSIFYING_COUNTRY = 3,
        SECURITY_INFORMATION = 4,
        CAVEATS = 5,
        RELEASING_INSTRUCTIONS = 6,
        CLASSIFIED_BY = 7,
        DERIVED_FROM = 8,
        CLASSIFICATION_REASON = 9,
        DECLASSIFICATION_DATE = 10,
        CLASSIFICATION_AND_MARKING_SYSTEM = 11,
        OBJECT_COUNTRY_CODING_METHOD = 12,
        OBJECT_COUNTRY_CODES = 13,
        CLASSIFICATION_COMMENTS = 14,
        UMID_VIDEO = 15,
        UMID_AUDIO = 16,
        UMID_DATA = 17,
        UMID_SYSTEM = 18,
        STREAM_ID = 19,
        TRANSPORT_STREAM_ID = 20,
        ITEM_DESIGNATOR_ID = 21,
        VERSION = 22,
        COUNTRY_CODING_METHOD_VERSION_DATE = 23,
        OBJECT_COUNTRY_CODING_METHOD_VERSION_DATE = 24,
    };
};

}  // namespace quarnel::misb
