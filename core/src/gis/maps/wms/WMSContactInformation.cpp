/*
 * Flattens the nested ContactInformation element into plain fields for person, organization,
 * position, address, telephone, fax and email. The wrapper elements get readers of their own,
 * built first and then placed in the table for the outer element.
 */
#include "quarnel/gis/maps/wms/WMSContactInformation.h"

#include "core/src/gis/maps/wms/Reading.h"

namespace quarnel::gis {

using namespace wms;

void WMSContactInformation::reset() {
    *this = {};
}

bool WMSContactInformation::initialize(const Element& element) {
    reset();
    if (element.getName() != CONTACT_INFORMATION_ELEMENT) return false;
    // Person and organization sit one level deeper, in ContactPersonPrimary, so they need a table
    // of their own.
    const Reader person = group({
        {CONTACT_PERSON_ELEMENT, into(_person)},
        {CONTACT_ORGANIZATION_ELEMENT, into(_organization)},
    });
    // City and the like are looked for inside ContactAddress, not directly below the contact
    // information.
    const Reader address = group({
        {CONTACT_ADDRESS_TYPE_ELEMENT, into(_addressType)},
        {ADDRESS_ELEMENT, into(_address)},
        {CITY_ELEMENT, into(_city)},
        {STATE_OR_PROVINCE_ELEMENT, into(_stateOrProvince)},
        {POST_CODE_ELEMENT, into(_postCode)},
        {COUNTRY_ELEMENT, into(_country)},
    });
    const std::vector<Child> children = {
        {CONTACT_PERSON_PRIMARY_ELEMENT, person},
        {CONTACT_POSITION_ELEMENT, into(_position)},
        {CONTACT_ADDRESS_ELEMENT, address},
        {CONTACT_VOICE_TELEPHONE_ELEMENT, into(_telephone)},
        {CONTACT_FACSIMILE_TELEPHONE_ELEMENT, into(_fax)},
        {CONTACT_EMAIL_ADDRESS_ELEMENT, into(_email)},
    };
    readChildren(element, children);
    // No child is required: an empty element of the right name is accepted as well.
    return _initialized = true;
}

}  // namespace quarnel::gis
