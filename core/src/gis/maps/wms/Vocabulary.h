/*
 * Holds the element and attribute names that the WMS readers compare with and look up. A reader
 * first checks an element's own name against one of these, then pairs further names with the
 * fields they fill. The spellings of both versions stand side by side, so one table of names can
 * serve either document. The views are compared by content, so letter case and any prefix count as
 * part of a name. They refer to string literals, which last as long as the program.
 */
#pragma once

#include <string_view>

// The names in the capabilities documents of OGC WMS 1.1.1 and 1.3.0.
namespace quarnel::gis::wms {

// The root in 1.3.0. WMSCapabilities accepts this name or the next one and refuses a document with
// any other root.
inline constexpr std::string_view CAPABILITIES_ELEMENT = "WMS_Capabilities";
// The root in 1.1.1.
inline constexpr std::string_view WMT_MS_CAPABILITIES_ELEMENT = "WMT_MS_Capabilities";
inline constexpr std::string_view SERVICE_ELEMENT = "Service";
inline constexpr std::string_view CAPABILITY_ELEMENT = "Capability";
// Shared by the service, its layers and their styles; which one is meant follows from the element
// being read.
inline constexpr std::string_view NAME_ELEMENT = "Name";
inline constexpr std::string_view TITLE_ELEMENT = "Title";
inline constexpr std::string_view ABSTRACT_ELEMENT = "Abstract";
inline constexpr std::string_view KEYWORD_LIST_ELEMENT = "KeywordList";
inline constexpr std::string_view KEYWORD_ELEMENT = "Keyword";
// Used at several levels: below the service, an attribution, and the Get and Post endpoints.
inline constexpr std::string_view ONLINE_RESOURCE_ELEMENT = "OnlineResource";
inline constexpr std::string_view CONTACT_INFORMATION_ELEMENT = "ContactInformation";
// A wrapper around the person and the organization, unlike ContactPerson, which holds the text
// itself.
inline constexpr std::string_view CONTACT_PERSON_PRIMARY_ELEMENT = "ContactPersonPrimary";
inline constexpr std::string_view CONTACT_PERSON_ELEMENT = "ContactPerson";
inline constexpr std::string_view CONTACT_ORGANIZATION_ELEMENT = "ContactOrganization";
inline constexpr std::string_view CONTACT_POSITION_ELEMENT = "ContactPosition";
inline constexpr std::string_view CONTACT_ADDRESS_ELEMENT = "ContactAddress";
// The constant's name is longer than the element's, which has no "Contact" in front.
inline constexpr std::string_view CONTACT_ADDRESS_TYPE_ELEMENT = "AddressType";
// The street line inside ContactAddress, so the two names must not be swapped.
inline constexpr std::string_view ADDRESS_ELEMENT = "Address";
inline constexpr std::string_view CITY_ELEMENT = "City";
inline constexpr std::string_view STATE_OR_PROVINCE_ELEMENT = "StateOrProvince";
inline constexpr std::string_view POST_CODE_ELEMENT = "PostCode";
inline constexpr std::string_view COUNTRY_ELEMENT = "Country";
inline constexpr std::string_view CONTACT_VOICE_TELEPHONE_ELEMENT = "ContactVoiceTelephone";
inline constexpr std::string_view CONTACT_FACSIMILE_TELEPHONE_ELEMENT = "ContactFacsimileTelephone";
inline constexpr std::string_view CONTACT_EMAIL_ADDRESS_ELEMENT = "ContactElectronicMailAddress";
inline constexpr std::string_view FEES_ELEMENT = "Fees";
inline constexpr std::string_view ACCESS_CONSTRAINTS_ELEMENT = "AccessConstraints";
// This and the two maximum sizes are read as unsigned limits on the service.
inline constexpr std::string_view LAYER_LIMIT_ELEMENT = "LayerLimit";
inline constexpr std::string_view MAX_WIDTH_ELEMENT = "MaxWidth";
inline constexpr std::string_view MAX_HEIGHT_ELEMENT = "MaxHeight";
inline constexpr std::string_view REQUEST_ELEMENT = "Request";
inline constexpr std::string_view GET_CAPABILITIES_ELEMENT = "GetCapabilities";
inline constexpr std::string_view GET_MAP_ELEMENT = "GetMap";
inline constexpr std::string_view FORMAT_ELEMENT = "Format";
// Wraps HTTP, which wraps Get and Post; WMSDCPType walks down these levels.
inline constexpr std::string_view DCP_TYPE_ELEMENT = "DCPType";
inline constexpr std::string_view HTTP_ELEMENT = "HTTP";
inline constexpr std::string_view GET_ELEMENT = "Get";
inline constexpr std::string_view POST_ELEMENT = "Post";
inline constexpr std::string_view EXCEPTION_ELEMENT = "Exception";
inline constexpr std::string_view LAYER_ELEMENT = "Layer";
// The 1.3.0 name for a layer's reference system. WMSLayer keeps the values of this and of SRS in
// two separate lists.
inline constexpr std::string_view CRS_ELEMENT = "CRS";
// The 1.1.1 counterpart of CRS.
inline constexpr std::string_view SRS_ELEMENT = "SRS";
// Carries its four bounds as child elements, named by the next four constants, which begin with a
// small letter.
inline constexpr std::string_view EX_GEOGRAPHIC_BOUNDING_BOX_ELEMENT = "EX_GeographicBoundingBox";
inline constexpr std::string_view WEST_BOUND_LONGITUDE_ELEMENT = "westBoundLongitude";
inline constexpr std::string_view EAST_BOUND_LONGITUDE_ELEMENT = "eastBoundLongitude";
inline constexpr std::string_view SOUTH_BOUND_LATITUDE_ELEMENT = "southBoundLatitude";
inline constexpr std::string_view NORTH_BOUND_LATITUDE_ELEMENT = "northBoundLatitude";
// The 1.1.1 form of the geographic box. Its bounds are attributes, minx to maxy, and not child
// elements.
inline constexpr std::string_view LAT_LON_BOUNDING_BOX_ELEMENT = "LatLonBoundingBox";
// Gives a box in a named reference system, so it carries a CRS or SRS attribute beside its bounds.
inline constexpr std::string_view BOUNDING_BOX_ELEMENT = "BoundingBox";
inline constexpr std::string_view DIMENSION_ELEMENT = "Dimension";
inline constexpr std::string_view ATTRIBUTION_ELEMENT = "Attribution";
inline constexpr std::string_view LOGO_URL_ELEMENT = "LogoURL";
inline constexpr std::string_view AUTHORITY_URL_ELEMENT = "AuthorityURL";
// Its text is filed under the value of its authority attribute.
inline constexpr std::string_view IDENTIFIER_ELEMENT = "Identifier";
inline constexpr std::string_view METADATA_URL_ELEMENT = "MetadataURL";
inline constexpr std::string_view DATA_URL_ELEMENT = "DataURL";
inline constexpr std::string_view FEATURE_LIST_URL_ELEMENT = "FeatureListURL";
inline constexpr std::string_view STYLE_ELEMENT = "Style";
inline constexpr std::string_view LEGEND_URL_ELEMENT = "LegendURL";
inline constexpr std::string_view STYLE_SHEET_URL_ELEMENT = "StyleSheetURL";
inline constexpr std::string_view STYLE_URL_ELEMENT = "StyleURL";
inline constexpr std::string_view MIN_SCALE_DENOMINATOR_ELEMENT = "MinScaleDenominator";
inline constexpr std::string_view MAX_SCALE_DENOMINATOR_ELEMENT = "MaxScaleDenominator";

// Read from the root element, as is updateSequence.
inline constexpr std::string_view VERSION_ATTRIBUTE = "version";
inline constexpr std::string_view UPDATE_SEQUENCE_ATTRIBUTE = "updateSequence";
inline constexpr std::string_view QUERYABLE_ATTRIBUTE = "queryable";
inline constexpr std::string_view CASCADED_ATTRIBUTE = "cascaded";
inline constexpr std::string_view OPAQUE_ATTRIBUTE = "opaque";
inline constexpr std::string_view NO_SUBSETS_ATTRIBUTE = "noSubsets";
inline constexpr std::string_view FIXED_WIDTH_ATTRIBUTE = "fixedWidth";
inline constexpr std::string_view FIXED_HEIGHT_ATTRIBUTE = "fixedHeight";
// Spelled like the element CRS, but looked up among the attributes of BoundingBox.
inline constexpr std::string_view CRS_ATTRIBUTE = "CRS";
inline constexpr std::string_view SRS_ATTRIBUTE = "SRS";
// The four bounds serve both BoundingBox and LatLonBoundingBox. In the latter x is the longitude
// and y the latitude.
inline constexpr std::string_view MIN_X_ATTRIBUTE = "minx";
inline constexpr std::string_view MIN_Y_ATTRIBUTE = "miny";
inline constexpr std::string_view MAX_X_ATTRIBUTE = "maxx";
inline constexpr std::string_view MAX_Y_ATTRIBUTE = "maxy";
// Optional on BoundingBox: a box without resolutions still counts as complete.
inline constexpr std::string_view RES_X_ATTRIBUTE = "resx";
inline constexpr std::string_view RES_Y_ATTRIBUTE = "resy";
// Small letters tell this attribute of Dimension from the element Name.
inline constexpr std::string_view NAME_ATTRIBUTE = "name";
inline constexpr std::string_view UNITS_ATTRIBUTE = "units";
inline constexpr std::string_view UNIT_SYMBOL_ATTRIBUTE = "unitSymbol";
inline constexpr std::string_view DEFAULT_ATTRIBUTE = "default";
inline constexpr std::string_view MULTIPLE_VALUES_ATTRIBUTE = "multipleValues";
inline constexpr std::string_view NEAREST_VALUE_ATTRIBUTE = "nearestValue";
inline constexpr std::string_view CURRENT_ATTRIBUTE = "current";
// Supplies the key under which a layer stores an identifier.
inline constexpr std::string_view AUTHORITY_ATTRIBUTE = "authority";
inline constexpr std::string_view TYPE_ATTRIBUTE = "type";
inline constexpr std::string_view WIDTH_ATTRIBUTE = "width";
inline constexpr std::string_view HEIGHT_ATTRIBUTE = "height";
inline constexpr std::string_view XMLNS_ATTRIBUTE = "xmlns";
// Declares the xlink prefix, whereas the xlink names below are attributes that use it.
inline constexpr std::string_view XLINK_ATTRIBUTE = "xmlns:xlink";
inline constexpr std::string_view XSI_ATTRIBUTE = "xmlns:xsi";
// The prefix is part of the text, so this is a different name from the plain type attribute.
inline constexpr std::string_view XLINK_TYPE_ATTRIBUTE = "xlink:type";
inline constexpr std::string_view XLINK_HREF_ATTRIBUTE = "xlink:href";

}  // namespace quarnel::gis::wms
