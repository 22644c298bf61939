/*
 * Keeps the date and eight texts of a release record and moves them into and out of its bytes. The
 * text setters all go through `setList`, so one length limit serves them all, and the getters read
 * the same array by enumerator. `format` and `parse` are private overrides, reached through the
 * base class.
 */
#pragma once

#include <array>
#include <string>

#include "quarnel/nitf/TypedExtension.h"

namespace quarnel::nitf {

/// Releasability and coalition: a date, unknown at first, and eight texts of any characters. A text
/// longer than `MAX_BCS_N_LENGTH` is refused and logged. The coalition's nations are in the record
/// only while it has an identification.
class QUARNEL_API RELCCA : public TypedExtension {
public:
    static const std::string IDENTIFIER;
    static constexpr unsigned int RELDATE_LENGTH = 8;
    static constexpr unsigned int LNTH_LENGTH = 4;
    // The largest length that the four digits of `LNTH_LENGTH` can state.
    static constexpr unsigned int MAX_BCS_N_LENGTH = 9999;
    // All texts empty: 8 bytes of date and 4 for the length of each of seven texts, 8 + 7 * 4 =
    // 36. The nations, absent without an identification, have no length either.
    static constexpr unsigned int MIN_RECORD_LENGTH = 36;
    // The texts cannot reach it: eight full ones, with their lengths and the date, make 8 + 8 * (4
    // + 9999) = 80,032 bytes.
    static constexpr unsigned int MAX_RECORD_LENGTH = 99999;

    RELCCA();
    using TaggedRecordExtension::operator=;

    std::string getDateReleaseabilityDeterminationAuthoritySource() const { return _date; }
    bool setDateReleaseabilityDeterminationAuthoritySource(const std::string& text);

    std::string getReleaseabilityDeterminationSource() const {
        return _lists[RELEASEABILITY_DETERMINATION_SOURCE];
    }
    bool setReleaseabilityDeterminationSource(const std::string& text) {
        // `__func__` is taken here because within `setList` it would name that method, not the
        // setter that was called.
        return setList(RELEASEABILITY_DETERMINATION_SOURCE, text, __func__);
    }
    std::string getCountryCodeStandard() const { return _lists[COUNTRY_CODE_STANDARD]; }
    bool setCountryCodeStandard(const std::string& text) {
        return setList(COUNTRY_CODE_STANDARD, text, __func__);
    }
    std::string getCoalitionIdCodeStandard() const { return _lists[COALITION_ID_CODE_STANDARD]; }
    bool setCoalitionIdCodeStandard(const std::string& text) {
        return setList(COALITION_ID_CODE_STANDARD, text, __func__);
    }
    std::string getReleaseOrganizationCodeStandard() const {
        return _lists[RELEASE_ORGANIZATION_CODE_STANDARD];
    }
    bool setReleaseOrganizationCodeStandard(const std::string& text) {
        return setList(RELEASE_ORGANIZATION_CODE_STANDARD, text, __func__);
    }
    std::string getCoalitionIdentification() const { return _lists[COALITION_IDENTIFICATION]; }
    bool setCoalitionIdentification(const std::string& text) {
        return setList(COALITION_IDENTIFICATION, text, __func__);
    }
    // Gives the stored text even while the lack of an identification keeps it out of the record.
    std::string getCoalitionNations() const { return _lists[COALITION_NATIONS]; }
    bool setCoalitionNations(const std::string& text) {
        return setList(COALITION_NATIONS, text, __func__);
    }
    std::string getCountryCodesForReleasability() const {
        return _lists[COUNTRY_CODES_FOR_RELEASABILITY];
    }
    bool setCountryCodesForReleasability(const std::string& text) {
        return setList(COUNTRY_CODES_FOR_RELEASABILITY, text, __func__);
    }
    std::string getOrganizationReleaseList() const { return _lists[ORGANIZATION_RELEASE_LIST]; }
    bool setOrganizationReleaseList(const std::string& text) {
        return setList(ORGANIZATION_RELEASE_LIST, text, __func__);
    }

private:
    enum ListEnum : unsigned int {
        RELEASEABILITY_DETERMINATION_SOURCE,
        COUNTRY_CODE_STANDARD,
        COALITION_ID_CODE_STANDARD,
        RELEASE_ORGANIZATION_CODE_STANDARD,
        COALITION_IDENTIFICATION,
        COALITION_NATIONS,
        COUNTRY_CODES_FOR_RELEASABILITY,
        ORGANIZATION_RELEASE_LIST,
        // Must stay last, as it is the size of `_lists`.
        LIST_COUNT
    };

    bool setList(ListEnum list, const std::string& text, const char* setter);
    // Takes a plain number, so that a loop can pass its counter without a cast.
    bool isPresent(unsigned int list) const;

    void format(FieldWriter& out) const override;
    bool parse(FieldReader& in) override;

    // Eight hyphens, the full `RELDATE_LENGTH`.
    std::string _date = "--------";
    std::array<std::string, LIST_COUNT> _lists;
};

}  // namespace quarnel::nitf
