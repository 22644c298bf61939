/*
 * Keeps the contact block of a capabilities document as plain strings, filled from a single
 * element. A caller runs `initialize`, checks its result or `isInitialized`, and then reads the
 * details through accessors that return references to the stored strings. The accessors do not
 * look at the flag themselves.
 */
#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/ConfigurationFileElement.h"

namespace quarnel::gis {

/// Whom to ask about a service.
class QUARNEL_API WMSContactInformation {
public:
    /// False unless the element is named "ContactInformation".
    bool initialize(const ConfigurationFileElement& element);
    bool isInitialized() const { return _initialized; }
    void reset();

    // Every detail starts as an empty string, so an empty result does not tell an absent detail
    // from an object that was never initialised.
    const std::string& getPerson() const { return _person; }
    const std::string& getOrganization() const { return _organization; }
    const std::string& getPosition() const { return _position; }
    const std::string& getAddressType() const { return _addressType; }
    const std::string& getAddress() const { return _address; }
    const std::string& getCity() const { return _city; }
    const std::string& getStateOrProvince() const { return _stateOrProvince; }
    const std::string& getPostCode() const { return _postCode; }
    const std::string& getCountry() const { return _country; }
    const std::string& getTelephone() const { return _telephone; }
    const std::string& getFax() const { return _fax; }
    const std::string& getEmail() const { return _email; }

private:
    bool _initialized = false;
    std::string _person;
    std::string _organization;
    std::string _position;
    std::string _addressType;
    std::string _address;
    std::string _city;
    std::string _stateOrProvince;
    std::string _postCode;
    std::string _country;
    std::string _telephone;
    std::string _fax;
    std::string _email;
};

}  // namespace quarnel::gis
