/*
 * Feeds small XML documents to a WMSCapabilities and checks what it makes of them, from complete
 * layers to missing, odd and damaged parts. The constants are building blocks: document and
 * capability wrap them into a whole text, and the fixture's read hands that to the one `service`
 * of the test. A document may lack the Service or the Capability section, but a section that is
 * present has to be complete, so the tests add just the parts they need to be accepted.
 */
#include <gmock/gmock.h>

#include "quarnel/gis/maps/wms/WMSCapabilities.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel::gis {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

const std::string kService = "<Service><Name>n</Name><Title>t</Title><OnlineResource/></Service>";
const std::string kRequests = "<Request><GetCapabilities/><GetMap/></Request>";

// Nearly each element carries a trap for the parser: wrong case, empty repeats, signs, spaces,
// trailing letters, numbers out of range and missing attributes. The tests below pin down how each
// one is read, so a change here shifts their expected values.
const std::string kLayer = R"(
<Layer queryable="1" cascaded="-2" opaque="true" noSubsets=" 3x" fixedWidth="512" fixedHeight="9">
  <name>wrong case</name><Name>top</Name><Name/><SRS>a b</SRS><CRS>c</CRS><CRS/><CRS>d</CRS>
  <LatLonBoundingBox minx="1" miny="2" maxx="3" maxy="4"/>
  <EX_GeographicBoundingBox>
    <westBoundLongitude>-200</westBoundLongitude><northBoundLatitude>95</northBoundLatitude>
    <eastBoundLongitude>7</eastBoundLongitude>
    <southBoundLatitude>8</southBoundLatitude><southBoundLatitude/>
  </EX_GeographicBoundingBox>
  <BoundingBox CRS="c" minx="1e3" miny="+2" maxx="3.5" maxy="x" resx="5" resy="6"/>
  <BoundingBox SRS="s" minx="1" miny="2" maxx="3" maxy="4"/>
  <Dimension name="time" units="u" unitSymbol="s" default="d" multipleValues="1" current="true"
             nearestValue="1">1/2</Dimension>
  <Dimension name="old" units="u"/>
  <Attribution><Title>us</Title><LogoURL width="-3" height="4"><Format>f</Format>
    <OnlineResource xlink:href="logo" xlink:type="other"/></LogoURL></Attribution>
  <AuthorityURL name="who"/><MetadataURL type="kind"/><DataURL/><DataURL/><FeatureListURL/>
  <Identifier authority="who">1</Identifier><Identifier/><Identifier authority="who">2</Identifier>
  <Style><Name>s</Name><LegendURL width="1"/><LegendURL width="2"/>
    <StyleSheetURL><Format>xsl</Format></StyleSheetURL>
    <StyleURL><Format>first</Format></StyleURL><StyleURL name="second"/></Style>
  <MinScaleDenominator>1e2</MinScaleDenominator><MaxScaleDenominator>200</MaxScaleDenominator>
  <ScaleHint min="1">text<xlink:inner/></ScaleHint>
  <Layer><Layer><Name>deep</Name><LatLonBoundingBox minx="nan" maxy="1" miny="0"/></Layer></Layer>
</Layer>)";

// The prefix xlink has to be declared, because the layers use it. It is bound to x here, and
// xlink:href is read all the same.
std::string document(const std::string& sections) {
    return "<WMS_Capabilities xmlns:xlink='x' updateSequence='7'>" + sections +
           "</WMS_Capabilities>";
}

std::string capability(const std::string& content) {
    return "<Capability>" + content + "</Capability>";
}

struct Capabilities : testing::Test {
    bool read(const std::string& text) {
        return service.initialize(reinterpret_cast<const unsigned char*>(text.data()), text.size());
    }

    WMSCapabilities service;
};

// Latitude comes first, as in the pairs the tests expect.
std::pair<double, double> position(const GeoCoordinate& corner) {
    return {corner.getLatitude(), corner.getLongitude()};
}

TEST_F(Capabilities, ReadsALayerAsItIsWritten) {
    ASSERT_TRUE(read(document(capability(kRequests + "<Exception/>" + kLayer))));
    // A copy, which must stay whole when the service is reset in the next line. A reference would
    // be left dangling.
    const WMSLayer layer = service.getLayers().at(0);
    service.reset();
    EXPECT_EQ(layer.getName(), "top");
    // A negative count such as -2 is read as 0, and " 3x" counts as true.
    EXPECT_EQ(std::tuple(layer.isQueryable(), layer.getCascaded(), layer.isOpaque(),
                         layer.isNoSubsets(), layer.getFixedWidth(), layer.getFixedHeight()),
              std::tuple(true, 0u, true, true, 512u, 9u));
    // An SRS element with a blank inside stays one entry, and the empty CRS between c and d is
    // dropped.
    EXPECT_THAT(layer.getSRSList(), ElementsAre("a b"));
    EXPECT_THAT(layer.getCRSList(), ElementsAre("c", "d"));
    // The first corner is the north-western one. It comes from EX_GeographicBoundingBox, with 95
    // limited to 90 and -200 to -180.
    EXPECT_THAT(position(layer.getGeoBoundingBox().first), Pair(90, -180));
    // The south-eastern corner keeps miny 2 and maxx 3 of the earlier LatLonBoundingBox, although
    // 7 and 8 follow, with an empty southern bound after them.
    EXPECT_THAT(position(layer.getGeoBoundingBox().second), Pair(2, 3));
    // An empty Identifier still creates the entry for its authority, here the empty name, but adds
    // no value to it.
    EXPECT_THAT(layer.getIdentifiers(),
                ElementsAre(Pair("", IsEmpty()), Pair("who", ElementsAre("1", "2"))));
    EXPECT_EQ(layer.getMinimumScaleDenominator(), 100);
    EXPECT_EQ(layer.getMaximumScaleDenominator(), 200);

    // Elements the reader doesn't know are kept in order. The lowercase `name` comes first, so
    // ScaleHint is at position 1.
    const XMLElement& hint = layer.getNonstandardElements().at(1);
    EXPECT_THAT(hint.getAttributes(), ElementsAre(Pair("min", "1")));
    EXPECT_EQ(hint.getElements().at(0).getName(), "xlink:inner");

    const WMSLayer& deep = layer.getSubLayers().at(0).getSubLayers().at(0);
    EXPECT_EQ(deep.getName(), "deep");
    // A layer holds only what is written in it: neither the CRS list nor the queryable flag is
    // passed down from the top layer.
    EXPECT_TRUE(deep.getCRSList().empty());
    EXPECT_FALSE(deep.isQueryable());
    // A minx of nan ends up as -180 and not as a number that compares with nothing.
    EXPECT_THAT(position(deep.getGeoBoundingBox().first), Pair(1, -180));
    // Without maxx the corner stays unset, even though miny is given.
    EXPECT_FALSE(deep.getGeoBoundingBox().second.isLatitudeSet());
}

TEST_F(Capabilities, ReadsTheRecordsOfALayer) {
    ASSERT_TRUE(read(document(capability(kRequests + "<Exception/>" + kLayer))));
    const WMSLayer& layer = service.getLayers().at(0);
    const WMSBoundingBox &box = layer.getBoundingBoxes().at(0),
                         &old = layer.getBoundingBoxes().at(1);
    // Exponent and plus sign are understood, and a maxy of x becomes 0 without spoiling the box.
    EXPECT_THAT((std::vector{box.getMinX(), box.getMinY(), box.getMaxX(), box.getMaxY(),
                             box.getResX(), box.getResY()}),
                ElementsAre(1000, 2, 3.5, 0, 5, 6));
    EXPECT_EQ(box.getCRS(), "c");
    EXPECT_TRUE(old.isInitialized());
    EXPECT_EQ(old.getCRS(), "s");

    const WMSDimension &time = layer.getDimensions().at(0), &bare = layer.getDimensions().at(1);
    EXPECT_EQ(time.getName() + time.getUnits() + time.getUnitSymbol() + time.getDefault() +
                  time.getExtent(),
              "timeusd1/2");
    EXPECT_TRUE(time.isMultipleValues());
    EXPECT_TRUE(time.isNearestValues());
    EXPECT_TRUE(time.isCurrent());
    EXPECT_TRUE(time.isInitialized());
    // The dimension has a name and units but no extent, so it isn't complete; what was read can
    // still be asked for.
    EXPECT_FALSE(bare.isInitialized());
    EXPECT_EQ(bare.getName(), "old");

    const WMSURL& logo = layer.getAttribution().getLogoURL();
    EXPECT_EQ(std::tuple(logo.getWidth(), logo.getHeight(), logo.getFormat(),
                         logo.getOnlineResource().getHRef(), logo.getOnlineResource().getType()),
              std::tuple(0u, 4u, "f", "logo", "other"));
    // The attribution has no OnlineResource of its own, so this is the default value.
    EXPECT_EQ(layer.getAttribution().getOnlineResource().getXLink(),
              "http://www.w3.org/1999/xlink");
    EXPECT_EQ(layer.getAuthorityURLs().at(0).getName(), "who");
    EXPECT_EQ(layer.getMetadataURLs().at(0).getType(), "kind");
    EXPECT_EQ(layer.getDataURLs().size(), 2u);
    EXPECT_EQ(layer.getFeatureListURLs().size(), 1u);

    const WMSStyle& style = layer.getStyles().at(0);
    EXPECT_EQ(style.getLegendURLs().at(1).getWidth(), 2u);
    EXPECT_EQ(style.getStyleSheetURL().getFormat(), "xsl");
    // Of two StyleURL elements the last replaces the first completely. Were they merged, the
    // result would end in "first".
    EXPECT_EQ(style.getStyleURL().getName() + style.getStyleURL().getFormat(), "second");
}

TEST_F(Capabilities, NeedsTheRequiredParts) {
    // In turn: no text, a root in a foreign namespace, no OnlineResource, no Exception, a second
    // Request without GetCapabilities, and an empty title.
    const std::string cases[] = {
        "",
        "<x:WMS_Capabilities xmlns:x='y'/>",
        document("<Service><Name>n</Name><Title>t</Title></Service>"),
        document(kService + capability(kRequests)),
        document(capability(kRequests + "<Request><GetMap/></Request><Exception/>")),
        document("<Service><Name>n</Name><Title/><Fees>f</Fees><OnlineResource/></Service>")};
    for (const std::string& text : cases) {
        EXPECT_FALSE(read(text) || service.isInitialized()) << text;
    }
    // From the last case. The name stands before the empty title and is kept, while the fees
    // behind it are not read any more.
    EXPECT_EQ(service.getName() + service.getFees(), "n");

    ASSERT_TRUE(
        read(document("<Service><Name>n</Name><Title>t</Title><OnlineResource/><LayerLimit>"
                      "-1</LayerLimit><MaxWidth>x</MaxWidth><MaxHeight>5</MaxHeight>"
                      "</Service>")));
    // The version is empty because the document names none, and a limit of -1 becomes the largest
    // unsigned value. A reset, by contrast, brings back a default version.
    EXPECT_EQ(std::tuple(service.getVersion(), service.getUpdateSequence(), service.getLayerLimit(),
                         service.getMaximumWidth(), service.getMaximumHeight()),
              std::tuple("", "7", UINT_MAX, 0u, 5u));
    service.reset();
    EXPECT_EQ(service.getVersion(), "1.3.0");
}

TEST_F(Capabilities, FindsTheMapEndpoint) {
    // The expected text is host, blank and path. A link that ends after the host leaves the path
    // as it was, hence "old", whereas a final slash makes it empty. Without // at the start or
    // behind a scheme there is no host and the call fails.
    const std::pair<std::string, std::string> cases[] = {{"http://h:1/a/b?c", "h:1 a/b?c"},
                                                         {"x://h/", "h "},
                                                         {"//h", "h old"},
                                                         {"a/b//c", "none"},
                                                         {"", "none"}};
    for (const auto& [link, expected] : cases) {
        ASSERT_TRUE(read(document(capability(
            "<Request><GetCapabilities/><GetMap><Format>image/PNG</Format><Format>XML</Format>"
            "<Format>image/a/b</Format><Format>text/xml</Format><Format>Image / png</Format>"
            "<DCPType/><DCPType><HTTP><Get><OnlineResource xlink:href='" +
            link + "'/></Get></HTTP></DCPType></GetMap><GetMap/></Request><Exception/><Own/>"))));
        std::string host, path = "old";
        EXPECT_EQ(service.getMapServerAndPath(host, path) ? host + ' ' + path : "none", expected);
    }
    // Types are compared without regard to case and blanks, and repeats are kept. XML has no slash
    // and image/a/b has two, so neither counts.
    EXPECT_THAT(service.getImageFormats(), ElementsAre("png", "png"));
    // Each pair holds the subtype first. Operation 1 is the first GetMap, after GetCapabilities.
    EXPECT_THAT(service.getOperations().at(1).getFullFormats().at(1), Pair("xml", "text"));
    EXPECT_EQ(service.getExtendedCapabilities().at(0).getName(), "Own");
}

TEST_F(Capabilities, OpensNothingAndExpandsNothingWithoutBound) {
    const test::TemporaryDirectory folder;
    test::writeText(folder / "secret", "secret");
    test::writeText(folder / "types.dtd", "<!ENTITY e 'secret'>");
    const std::string body =
        document("<Service><Name>n</Name><Title>t&e;</Title><OnlineResource/></Service>");
    std::string laughs = "<!ENTITY e0 'ha'>";
    // Each entity holds the one before it twice, so e40 would grow to 2^40 times "ha", which is 2
    // TiB.
    for (int level = 1; level <= 40; ++level) {
        const std::string inner = "&e" + std::to_string(level - 1) + ";";
        laughs += "<!ENTITY e" + std::to_string(level) + " '" + inner + inner + "'>";
    }
    for (const std::string& type :
         {"[<!ENTITY e SYSTEM 'file://" + folder / "secret" + "'>]",
          "SYSTEM 'file://" + folder / "types.dtd" + "'", "[" + laughs + "<!ENTITY e '&e40;'>]"}) {
        // The result is ignored, because both refusing the document and dropping the entity are
        // fine. What counts is that no more than the t of the title is left.
        read("<!DOCTYPE WMS_Capabilities " + type + ">" + body);
        EXPECT_LE(service.getTitle().size(), 1u) << type;
    }

    std::string opening, closing;
    // The tags are balanced, so only the depth of 100000 can be the reason for the refusal.
    // Following it down by recursion could exhaust the stack.
    for (int depth = 0; depth < 100000; ++depth) {
        opening += "<Layer>";
        closing += "</Layer>";
    }
    EXPECT_FALSE(read(document(capability(kRequests + "<Exception/>" + opening + closing))));
}

TEST_F(Capabilities, SurvivesDamagedDocuments) {
    const std::string valid = document(kService + capability(kRequests + "<Exception/>" + kLayer));
    test::Mutator mutator(9);
    for (int round = 0; round < 300; ++round) {
        const test::Bytes damaged = mutator.mutate(test::Bytes(valid.begin(), valid.end()));
        const bool accepted = service.initialize(damaged.data(), damaged.size());
        // A damaged text may still be valid, so neither outcome is demanded, only that the return
        // value and the state agree.
        EXPECT_EQ(accepted, service.isInitialized());
    }
}

}  // namespace
}  // namespace quarnel::gis
