/*
 * Holds the XML schema that decides which documents load. CompiledSchema compiles it once, and
 * each parse validates against it before DocumentReader looks at the tree. The reader leans on
 * what is promised here, such as three rows in a matrix, three numbers in a vector and angles in
 * range, while the writer has to follow the order of elements. A change to a name, type or order
 * here therefore needs the same change in both.
 */
#include "core/src/vision/mosaic/metadata/Schema.h"

namespace Metadata {

// The XML declaration must be the very first characters, so the text starts right after the
// opening delimiter. The target namespace has to satisfy isNamespace, or documents under other
// hosts would not match it. Groups declared with xs:all take their children in any order; those
// with xs:sequence fix it, as in a lens model or a pose. A location is either geodetic or
// Earth-centred, and an orientation has exactly one of three forms. Where minOccurs is 0 the
// reader must cope with absence: a missing altitude or time lag becomes 0. Latitude is limited to
// 90 degrees either way, other angles to 180.
const std::string_view kSchema = R"xsd(<?xml version="1.0" encoding="UTF-8"?>
<xs:schema xmlns:xs="http://www.w3.org/2001/XMLSchema"
           xmlns="http://www.example.org/MetadataXML/1.0"
           targetNamespace="http://www.example.org/MetadataXML/1.0"
           elementFormDefault="qualified" version="1.0.0">

  <xs:element name="mdxml">
    <xs:complexType>
      <xs:sequence>
        <xs:element ref="imageMetadata" minOccurs="0" maxOccurs="unbounded"/>
      </xs:sequence>
      <xs:attribute name="version" type="xs:token" use="required"/>
    </xs:complexType>
  </xs:element>

  <xs:element name="imageMetadata">
    <xs:complexType>
      <xs:all>
        <xs:element name="timeStamp" type="timeStampType" minOccurs="0"/>
        <xs:element name="imageDimensions" type="imageDimsType" minOccurs="0"/>
        <xs:element name="fieldOfView" type="fieldOfViewType" minOccurs="0"/>
        <xs:element name="lensModel" type="lensModelType" minOccurs="0"/>
        <xs:element name="sensorPose" type="poseType" minOccurs="0"/>
        <xs:element name="platformPose" type="poseType" minOccurs="0"/>
        <xs:element name="geoRegistration" type="geoRegistrationType" minOccurs="0"/>
      </xs:all>
      <xs:attribute name="id" type="xs:string"/>
    </xs:complexType>
  </xs:element>

  <xs:element name="ecefCoord" type="vec3Type"/>
  <xs:element name="quaternion" type="vec3Type"/>
  <xs:element name="timeLagMicroSec" type="xs:long"/>

  <xs:element name="rotationMatrix3x3">
    <xs:complexType>
      <xs:sequence>
        <xs:element name="row" type="vec3Type" minOccurs="3" maxOccurs="3"/>
      </xs:sequence>
    </xs:complexType>
  </xs:element>

  <xs:element name="TaitBryanAngles">
    <xs:complexType>
      <xs:sequence>
        <xs:element name="yaw" type="angle180Type"/>
        <xs:element name="pitch" type="angle180Type"/>
        <xs:element name="roll" type="angle180Type"/>
      </xs:sequence>
    </xs:complexType>
  </xs:element>

  <xs:complexType name="timeStampType">
    <xs:all>
      <xs:element name="date" type="xs:date" minOccurs="0"/>
      <xs:element name="time" type="xs:time" minOccurs="0"/>
      <xs:element name="microSec" type="xs:long" minOccurs="0"/>
    </xs:all>
  </xs:complexType>

  <xs:complexType name="imageDimsType">
    <xs:sequence>
      <xs:element name="widthPixels" type="xs:int"/>
      <xs:element name="heightPixels" type="xs:int"/>
    </xs:sequence>
  </xs:complexType>

  <xs:complexType name="fieldOfViewType">
    <xs:sequence>
      <xs:element name="widthDegrees" type="xs:double"/>
      <xs:element name="heightDegrees" type="xs:double"/>
    </xs:sequence>
  </xs:complexType>

  <xs:complexType name="lensModelType">
    <xs:sequence>
      <xs:element name="modelName" type="xs:string"/>
      <xs:element name="parameters">
        <xs:complexType>
          <xs:sequence>
            <xs:element name="parameter" maxOccurs="unbounded">
              <xs:complexType>
                <xs:simpleContent>
                  <xs:extension base="xs:double">
                    <xs:attribute name="name" type="xs:string" use="required"/>
                  </xs:extension>
                </xs:simpleContent>
              </xs:complexType>
            </xs:element>
          </xs:sequence>
        </xs:complexType>
      </xs:element>
    </xs:sequence>
  </xs:complexType>

  <xs:complexType name="poseType">
    <xs:sequence>
      <xs:element name="location" minOccurs="0">
        <xs:complexType>
          <xs:sequence>
            <xs:choice>
              <xs:group ref="geoCoordGroup"/>
              <xs:element ref="ecefCoord"/>
            </xs:choice>
            <xs:element ref="timeLagMicroSec" minOccurs="0"/>
          </xs:sequence>
        </xs:complexType>
      </xs:element>
      <xs:element name="orientation" minOccurs="0">
        <xs:complexType>
          <xs:sequence>
            <xs:choice>
              <xs:element ref="quaternion"/>
              <xs:element ref="rotationMatrix3x3"/>
              <xs:element ref="TaitBryanAngles"/>
            </xs:choice>
            <xs:element ref="timeLagMicroSec" minOccurs="0"/>
          </xs:sequence>
          <xs:attribute name="refFrame" type="orientationRefEnum"/>
        </xs:complexType>
      </xs:element>
    </xs:sequence>
  </xs:complexType>

  <xs:complexType name="geoRegistrationType">
    <xs:all>
      <xs:element name="slantRangeMeters" type="xs:double" minOccurs="0"/>
      <xs:element name="imageCenter" type="geoCoordType" minOccurs="0"/>
      <xs:element name="fourCorners" minOccurs="0">
        <xs:complexType>
          <xs:all>
            <xs:element name="topLeft" type="geoCoordType" minOccurs="0"/>
            <xs:element name="topRight" type="geoCoordType" minOccurs="0"/>
            <xs:element name="bottomLeft" type="geoCoordType" minOccurs="0"/>
            <xs:element name="bottomRight" type="geoCoordType" minOccurs="0"/>
          </xs:all>
        </xs:complexType>
      </xs:element>
      <xs:element name="tiePoints" minOccurs="0">
        <xs:complexType>
          <xs:sequence>
            <xs:element name="tiePoint" maxOccurs="unbounded">
              <xs:complexType>
                <xs:sequence>
                  <xs:element name="imageCoord" type="vec2Type"/>
                  <xs:group ref="geoCoordGroup"/>
                </xs:sequence>
              </xs:complexType>
            </xs:element>
          </xs:sequence>
        </xs:complexType>
      </xs:element>
    </xs:all>
  </xs:complexType>

  <xs:complexType name="geoCoordType">
    <xs:group ref="geoCoordGroup"/>
  </xs:complexType>

  <xs:group name="geoCoordGroup">
    <xs:sequence>
      <xs:element name="latitude" type="angle90Type"/>
      <xs:element name="longitude" type="angle180Type"/>
      <xs:element name="altitudeMeters" type="xs:double" minOccurs="0"/>
    </xs:sequence>
  </xs:group>

  <xs:simpleType name="angle90Type">
    <xs:restriction base="xs:double">
      <xs:minInclusive value="-90"/>
      <xs:maxInclusive value="90"/>
    </xs:restriction>
  </xs:simpleType>

  <xs:simpleType name="angle180Type">
    <xs:restriction base="xs:double">
      <xs:minInclusive value="-180"/>
      <xs:maxInclusive value="180"/>
    </xs:restriction>
  </xs:simpleType>

  <xs:simpleType name="orientationRefEnum">
    <xs:restriction base="xs:string">
      <xs:enumeration value="global"/>
      <xs:enumeration value="local"/>
    </xs:restriction>
  </xs:simpleType>

  <xs:simpleType name="vecType">
    <xs:list itemType="xs:double"/>
  </xs:simpleType>

  <xs:simpleType name="vec2Type">
    <xs:restriction base="vecType">
      <xs:length value="2"/>
    </xs:restriction>
  </xs:simpleType>

  <xs:simpleType name="vec3Type">
    <xs:restriction base="vecType">
      <xs:length value="3"/>
    </xs:restriction>
  </xs:simpleType>
</xs:schema>
)xsd";

}  // namespace Metadata
