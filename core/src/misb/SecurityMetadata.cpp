/*
 * Describes security metadata for both KLV forms, with one table of items and a default key each
 * for the local and the universal set. The inherited code does the plain reading, and this code
 * adds what the table cannot express: a UMID may come under several universal keys. Updating from
 * a universal set therefore makes a second pass over the four UMID fields, under the same lock as
 * the first. Local sets identify items by tag, so the question does not arise for them.
 */
#include "quarnel/misb/SecurityMetadata.h"

#include "core/src/misb/items/Format.h"

namespace quarnel::misb {

using namespace items;

namespace {

/// The label of a UMID also tells how it was generated, so each is known under six.
std::optional<ByteSpan> findUmid(const klv::UniversalSet& set, klv::Key key) {
    // Counted from zero, this is the twelfth byte, which is 10 in each UMID key of the table. The
    // byte before it tells video, audio, data and system apart and must stay as it is.
    constexpr std::size_t kMethodByte = 11;
    // The first method with an item wins, so a set that carries the same UMID under 0x10 and 0x20
    // yields the one under 0x10. The key was passed by value, so overwriting its byte leaves the
    // table untouched.
    for (const std::uint8_t method : {0x10, 0x11, 0x12, 0x20, 0x21, 0x22}) {
        key[kMethodByte] = method;
        if (const auto value = set.findItem(key)) return value;
    }
    // Reached only after all six keys have failed, which tells the caller that the UMID is absent.
    return std::nullopt;
}

}  // namespace

// Each row gives a field its format and universal key, and enumerated fields also refer to a table
// of names. Limits are text lengths: caveats and the declassification date may be empty or run to
// 32 characters, while the two version dates need exactly ten, the length of 2024-01-31.
struct SecurityMetadata::Definition {
    // The closing slashes belong to the text, so a name without them is a different string.
    static constexpr Name kClassifications[] = {
        {UNCLASSIFIED, "UNCLASSIFIED//"}, {RESTRICTED, "RESTRICTED//"},
        {CONFIDENTIAL, "CONFIDENTIAL//"}, {SECRET, "SECRET//"},
        {TOP_SECRET, "TOP SECRET//"},
    };

    // The mixed ISO 3166 and STANAG 1059 codings are listed twice, since each has two spellings.
    // Both texts stand for the same enumerator, so dropping a row would leave one spelling
    // unknown.
    static constexpr Name kCountryCodings[] = {
        {COUNTRY_ISO_3166_TWO_LETTER, "ISO-3166 TWO LETTER"},
        {COUNTRY_ISO_3166_THREE_LETTER, "ISO-3166 THREE LETTER"},
        {COUNTRY_FIPS_10_4_TWO_LETTER, "FIPS 10-4 TWO LETTER"},
        {COUNTRY_FIPS_10_4_FOUR_LETTER, "FIPS 10-4 FOUR LETTER"},
        {COUNTRY_ISO_3166_NUMERIC, "ISO-3166 NUMERIC"},
        {COUNTRY_STANAG_1059_TWO_LETTER, "1059 TWO LETTER"},
        {COUNTRY_STANAG_1059_THREE_LETTER, "1059 THREE LETTER"},
        {COUNTRY_STANAG_1059_NUMERIC, "1059 NUMERIC"},
        {COUNTRY_OTHER, "OTHER"},
        {COUNTRY_FIPS_10_4_MIXED, "FIPS 10-4 MIXED"},
        {COUNTRY_ISO_3166_MIXED, "ISO 3166 MIXED"},
        {COUNTRY_ISO_3166_MIXED, "ISO-3166 MIXED"},
        {COUNTRY_STANAG_1059_MIXED, "STANAG 1059 MIXED"},
        {COUNTRY_STANAG_1059_MIXED, "1059 MIXED"},
        {COUNTRY_GENC_TWO_LETTER, "GENC TWO LETTER"},
        {COUNTRY_GENC_THREE_LETTER, "GENC THREE LETTER"},
        {COUNTRY_GENC_NUMERIC, "GENC NUMERIC"},
        {COUNTRY_GENC_MIXED, "GENC MIXED"},
    };

    // Object countries need a table of their own even where the text is the same: ISO-3166 TWO
    // LETTER stands for one enumerator here and for another in the country codings. The choices
    // differ too, with FIPS-2 and GENC ADMINSUB found only here.
    static constexpr Name kObjectCodings[] = {
        {OBJECT_FIPS_2, "FIPS-2"},
        {OBJECT_ISO_3166_TWO_LETTER, "ISO-3166 TWO LETTER"},
        {OBJECT_ISO_3166_THREE_LETTER, "ISO-3166 THREE LETTER"},
        {OBJECT_ISO_3166_NUMERIC, "ISO-3166 NUMERIC"},
        {OBJECT_FIPS_10_4_TWO_LETTER, "FIPS 10-4 TWO LETTER"},
        {OBJECT_FIPS_10_4_FOUR_LETTER, "FIPS 10-4 FOUR LETTER"},
        {OBJECT_STANAG_1059_TWO_LETTER, "1059 TWO LETTER"},
        {OBJECT_STANAG_1059_THREE_LETTER, "1059 THREE LETTER"},
        {OBJECT_STANAG_1059_NUMERIC, "1059 NUMERIC"},
        {OBJECT_OTHER, "OTHER"},
        {OBJECT_GENC_TWO_LETTER, "GENC TWO LETTER"},
        {OBJECT_GENC_THREE_LETTER, "GENC THREE LETTER"},
        {OBJECT_GENC_NUMERIC, "GENC NUMERIC"},
        {OBJECT_GENC_ADMINSUB, "GENC ADMINSUB"},
    };

    // clang-format off
    static constexpr Item kItems[] = {
        {SECURITY_CLASSIFICATION,                   enumeration(kClassifications),
         makeKey("06 0E 2B 34 01 01 01 03 02 08 02 01 00 00 00 00")},
        {COUNTRY_CODING_METHOD,                     enumeration(kCountryCodings),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 20 01 02 07 00 00")},
        {CLASSIFYING_COUNTRY,                       text(),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 20 01 02 08 00 00")},
        {SECURITY_INFORMATION,                      text(),
         makeKey("06 0E 2B 34 01 01 01 01 0E 01 02 03 02 00 00 00")},
        {CAVEATS,                                   text(0, 32),
         makeKey("06 0E 2B 34 01 01 01 03 02 08 02 02 00 00 00 00")},
        {RELEASING_INSTRUCTIONS,                    text(),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 20 01 02 09 00 00")},
        {CLASSIFIED_BY,                             text(),
         makeKey("06 0E 2B 34 01 01 01 03 02 08 02 03 00 00 00 00")},
        {DERIVED_FROM,                              text(),
         makeKey("06 0E 2B 34 01 01 01 03 02 08 02 06 00 00 00 00")},
        {CLASSIFICATION_REASON,                     text(),
         makeKey("06 0E 2B 34 01 01 01 03 02 08 02 04 00 00 00 00")},
        {DECLASSIFICATION_DATE,                     text(0, 32),
         makeKey("06 0E 2B 34 01 01 01 03 02 08 02 05 00 00 00 00")},
        {CLASSIFICATION_AND_MARKING_SYSTEM,         text(),
         makeKey("06 0E 2B 34 01 01 01 03 02 08 02 08 00 00 00 00")},
        {OBJECT_COUNTRY_CODING_METHOD,              enumeration(kObjectCodings),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 20 01 02 06 00 00")},
        {OBJECT_COUNTRY_CODES,                      opaque(),
         makeKey("06 0E 2B 34 01 01 01 03 07 01 20 01 02 01 01 00")},
        {CLASSIFICATION_COMMENTS,                   text(),
         makeKey("06 0E 2B 34 01 01 01 03 02 08 02 07 00 00 00 00")},
        {UMID_VIDEO,                                opaque(),
         makeKey("06 0E 2B 34 01 01 01 01 01 01 01 10 00 00 00 00")},
        {UMID_AUDIO,                                opaque(),
         makeKey("06 0E 2B 34 01 01 01 01 01 01 02 10 00 00 00 00")},
        {UMID_DATA,                                 opaque(),
         makeKey("06 0E 2B 34 01 01 01 01 01 01 03 10 00 00 00 00")},
        {UMID_SYSTEM,                               opaque(),
         makeKey("06 0E 2B 34 01 01 01 01 01 01 04 10 00 00 00 00")},
        {STREAM_ID,                                 unsignedInteger(1),
         makeKey("06 0E 2B 34 01 01 01 03 01 03 04 02 00 00 00 00")},
        {TRANSPORT_STREAM_ID,                       unsignedInteger(2),
         makeKey("06 0E 2B 34 01 01 01 03 01 03 04 03 00 00 00 00")},
        {ITEM_DESIGNATOR_ID,                        opaque(),
         makeKey("06 0E 2B 34 01 01 01 03 01 03 06 01 00 00 00 00")},
        {VERSION,                                   unsignedInteger(2),
         makeKey("06 0E 2B 34 01 01 01 01 0E 01 02 05 04 00 00 00")},
        {COUNTRY_CODING_METHOD_VERSION_DATE,        text(10, 10),
         makeKey("06 0E 2B 34 01 01 01 01 0E 01 04 03 03 00 00 00")},
        {OBJECT_COUNTRY_CODING_METHOD_VERSION_DATE, text(10, 10),
         makeKey("06 0E 2B 34 01 01 01 01 0E 01 04 03 04 00 00 00")},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = makeKey("06 0E 2B 34 02 03 01 01 0E 01 03 03 02 00 00 00"),
        .universalKey = makeKey("06 0E 2B 34 02 01 01 01 02 08 02 00 00 00 00 00"),
    };
};

// The base class works from this one Format, so a new plain item needs a row in the table and no
// code here.
SecurityMetadata::SecurityMetadata() : MetadataSet(Definition::kFormat) {}

void SecurityMetadata::getDefaultLocalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

// Shares its signature with the local variant, which lets PredatorMetadata::update loop over the
// two as plain function pointers. The caller provides the 16 bytes.
void SecurityMetadata::getDefaultUniversalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.universalKey, key);
}

// The table names each UMID under method 0x10 alone, so the plain read cannot match the other five
// labels. The second pass covers them: an audio UMID labelled 0x21 is found on the fifth lookup.
bool SecurityMetadata::update(const klv::UniversalSet& set) {
    const Lock lock(_mutex);
    if (!read(set)) return false;
    for (const FieldEnum field : {UMID_VIDEO, UMID_AUDIO, UMID_DATA, UMID_SYSTEM}) {
        // The result of find is used unchecked, so every field in this list must have a row in the
        // table, as these four do.
        const auto umid = findUmid(set, Definition::kFormat.items.find(field)->key);
        // An absent UMID is passed over, and one that cannot be read does not turn the update into
        // a failure, because the result is not looked at.
        if (umid) _values.read(field, *umid);
    }
    return true;
}

}  // namespace quarnel::misb
