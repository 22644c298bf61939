/*
 * Runs a WMS client against a Python map server in a child process, once per protocol version, and
 * checks its queries and error texts without that process. For each versioned test the fixture
 * starts the script, reads the port it prints and then initializes the client. Capabilities are
 * flattened to text and compared with the script's own description; maps and tiles are checked by
 * colours that encode longitude and latitude, and one map byte for byte against a direct fetch.
 * The last test uses a scripted server that sends prepared replies.
 */
#include <gmock/gmock.h>

#include <sstream>

#include "quarnel/gis/Geodesy.h"
#include "quarnel/gis/maps/wms/WMSClient.h"
#include "quarnel/gis/maps/wms/WMTSRequest.h"
#include "tests/core/src/gis/maps/Pictures.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/http/ScriptedServer.h"

namespace quarnel::gis {
namespace {

using Server = test::ScriptedServer;
using testing::HasSubstr;

constexpr char kScript[] = "tests/core/src/gis/maps/wms/map_server.py";

/// In the form that the script gives to what OWSLib has read.
std::string describe(const WMSCapabilities& service) {
    // The result is compared as a whole with the script's output, so the order of the fields, the
    // separators and the line breaks must stay the same on both sides.
    std::ostringstream text;
    // Writes one line with a bar after every value. The list comes first as an argument because
    // the pack has to be last, but it is written last: show({"c"}, "a", "b") gives "a|b|c|".
    const auto show = [&](const std::vector<std::string>& last, const auto&... first) {
        ((text << first << '|'), ...);
        for (const std::string& value : last) text << value << '|';
        text << '\n';
    };
    show(service.getKeywordList(), service.getVersion(), service.getName(), service.getTitle(),
         service.getAbstract(), service.getFees(), service.getAccessConstraints(),
         service.getOnlineResource().getHRef());
    const WMSContactInformation& contact = service.getContactInformation();
    show({}, contact.getPerson(), contact.getOrganization(), contact.getPosition(),
         contact.getAddress(), contact.getCity(), contact.getStateOrProvince(),
         contact.getPostCode(), contact.getCountry());
    show(service.getExceptionFormats());
    for (const WMSOperation& operation : service.getOperations()) {
        // Drops a namespace prefix from the name. Without a colon find returns npos, and npos + 1
        // wraps to 0, so the whole name is kept.
        show(operation.getFormats(), operation.getName().substr(operation.getName().find(':') + 1),
             operation.getDCPTypes().at(0).getGetResource().getHRef());
    }
    const WMSLayer& root = service.getLayers().at(0);
    // The root and its first two sublayers are copied into the list. With fewer sublayers at()
    // throws and the test fails.
    for (const WMSLayer& layer : {root, root.getSubLayers().at(0), root.getSubLayers().at(1)}) {
        const auto& [northWest, southEast] = layer.getGeoBoundingBox();
        show(layer.getKeywordList(), layer.getName(), layer.getTitle(), layer.getAbstract(),
             layer.isQueryable(), layer.isOpaque(), northWest.getLongitude(),
             southEast.getLatitude(), southEast.getLongitude(), northWest.getLatitude());
    }
    // The two versions keep their reference systems in different lists. The copy is sorted, so the
    // order in the document does not matter.
    auto systems = service.getVersion() == "1.3.0" ? root.getCRSList() : root.getSRSList();
    std::ranges::sort(systems);
    show(systems);
    const WMSStyle& style = root.getSubLayers().at(1).getStyles().at(0);
    show({}, style.getTitle(), style.getLegendURLs().at(0).getOnlineResource().getHRef());
    return text.str();
}

// Members are set up in the order of their declaration: the folder exists before the process that
// gets its path, and the process before the port read from it. Moving them breaks the start.
struct MapServer : testing::TestWithParam<std::string> {
    MapServer() {
        // The version string fills two arguments, one before and one after the port, and the flag
        // is true only for 1.3.0. The port is already known, since members are initialized before
        // this body runs.
        client.initialize(folder / "cache", Server::kHost, version, port, version,
                          version == "1.3.0", "");
        client.setLayer("ground");
    }

    /// The colours of the ground say where they lie, to a 256th of a degree.
    void expectGroundAt(double across, double down, const GeoCoordinate& place) const {
        unsigned char east, south, texture;
        // The position is given as fractions of the size, so the far edge is asked for as 0.999:
        // in a width of 256 that is 255.7, within column 255, while 1 would lie outside.
        image.getRGB(across * image.getWidth(), down * image.getHeight(), east, south, texture);
        // Red counts 256ths of a degree east of 13 and green those south of 52, so one byte spans
        // one degree. For longitude 13.125 red is about 32, giving 13.127; the margin is one and a
        // half steps.
        EXPECT_NEAR(13 + (east + 0.5) / 256, place.getLongitude(), 1.5 / 256);
        EXPECT_NEAR(52 - (south + 0.5) / 256, place.getLatitude(), 1.5 / 256);
    }

    const std::string version = GetParam();
    test::TemporaryDirectory folder;
    test::Process server{{test::python(), test::sourcePath(kScript), "serve", folder.path()}};
    // Waits for the first line that the script prints, which must be its port number; stoi throws
    // on anything else.
    const unsigned short port = std::stoi(server.readLine());
    Image image;
    WMSClient client;
    // The rotation starts far from the 0.0222 expected after the UTM request, so that check fails
    // if getMap does not write it.
    double rotation = 1, resolution = 100;
};

INSTANTIATE_TEST_SUITE_P(, MapServer, testing::Values("1.1.1", "1.3.0"));

TEST_P(MapServer, CapabilitiesEqualOWSLibs) {
    WMSCapabilities service;
    std::string error, document, host, path;
    ASSERT_TRUE(client.getCapabilities(service, error, Server::kHost, port, version)) << error;
    EXPECT_EQ(describe(service),
              test::runPython(kScript, {"describe", std::to_string(port), version}));
    // OWSLib misses this one in version 1.3.0.
    EXPECT_EQ(service.getContactInformation().getEmail(), "keeper@example.org");
    // Further formats are allowed here, but these two must be among them.
    EXPECT_THAT(service.getImageFormats(), testing::IsSupersetOf({"png", "jpeg"}));
    ASSERT_TRUE(service.getMapServerAndPath(host, path));
    EXPECT_EQ(host + ' ' + path, "127.0.0.1:8080 cgi/wms?");
    ASSERT_TRUE(client.getCapabilitiesXML(document, error, Server::kHost, port, version));
    EXPECT_EQ(document.find("<!DOCTYPE") != std::string::npos, version == "1.1.1");
}

TEST_P(MapServer, MapsAndTilesShowTheRightGround) {
    // The north-west corner comes first, then the south-east one, each as latitude and longitude.
    const MapClient::GeoBounds bounds({51.75, 13.125}, {51.5, 13.625});
    for (const char* system : {"CRS:84", "EPSG:4269", "EPSG:3857", ""}) {
        // CRS:84 is tried with 1.3.0 only. The empty name begins with its terminating zero and is
        // therefore not skipped; being last, it also stays set for the requests after the loop.
        if (version == "1.1.1" && *system == 'C') continue;
        client.setReferenceSystem(system);
        ASSERT_EQ(client.getMap(&image, rotation, resolution, bounds), MapClient::SUCCESS)
            << system;
        expectGroundAt(0, 0, bounds.first);
        expectGroundAt(0.999, 0.999, bounds.second);
    }
    // The height suits the ground's proportions at the middle latitude: 0.25 / (0.5 * cos 51.625°)
    // * 256 is about 206. The fetch below asks for the same size, and takes west, south, east and
    // north in that order.
    ASSERT_EQ(image.getSize(), Size(256, 206));
    test::runPython(kScript, {"fetch", std::to_string(port), version, folder / "direct.png",
                              "13.125", "51.5", "13.625", "51.75", "256", "206"});
    Image direct;
    ASSERT_TRUE(direct.readPNG(folder / "direct.png"));
    EXPECT_TRUE(contentsOf(image) == contentsOf(direct));

    client.setDatum(MapClient::WGS84_UTM);
    ASSERT_EQ(client.getMap(&image, rotation, resolution, bounds), MapClient::SUCCESS);
    expectGroundAt(0, 0, bounds.first);
    expectGroundAt(0.999, 0.999, bounds.second);
    // The meridians converge by the longitude from the zone's middle times the latitude's sine.
    EXPECT_NEAR(rotation, (15 - 13.375) * M_PI / 180 * std::sin(51.625 * M_PI / 180), 1e-4);

    const TileTag tile(171, 38, 10);
    // The same tile is refused while the UTM datum is set and delivered once the datum is WGS84
    // again.
    EXPECT_EQ(client.getMapTile(&image, tile), MapClient::FAILURE);
    client.setDatum(MapClient::WGS84);
    ASSERT_EQ(client.getMapTile(&image, tile), MapClient::SUCCESS);
    expectGroundAt(0.5, 0.5, client.getCenter(tile));
    EXPECT_EQ(client.getMapTile(&direct, {0, 0, 10}), MapClient::BLANK);
    client.setLayer("no such layer");
    EXPECT_EQ(client.getMapTile(&direct, tile), MapClient::FAILURE);

    // Once the process has ended nothing can answer, so the tile must come from what the client
    // stored earlier. Waiting before the request keeps a dying server from still serving it.
    server.signal();
    server.wait();
    client.setLayer("ground");
    ASSERT_EQ(client.getMapTile(&direct, tile), MapClient::SUCCESS);
    EXPECT_TRUE(contentsOf(image) == contentsOf(direct));
}

TEST(WMSClient, ComposesQueries) {
    WMSClient client;
    Image image;
    const MapClient::GeoBounds bounds({52, 13}, {51, 14});
    // Builds a new request on each call, so it reflects the client's settings at that moment.
    const auto query = [&] { return WMSRequest(&client, &image, {640, 350}, bounds).getQuery(); };
    client.setLayer("roads");
    EXPECT_EQ(query(),
              "SERVICE=WMS&VERSION=1.1.1&REQUEST=GetMap&LAYERS=roads&STYLES=&SRS=EPSG:4326&BBOX="
              "13.000000,51.000000,14.000000,52.000000&WIDTH=640&HEIGHT=350&FORMAT=image/png");
    client.setLayer("roads,bridges");
    client.setStyle("a b");
    client.setUseCRS(true);
    client.setFormat(MapClient::JPEG);
    // Commas and spaces are escaped while colons and slashes stay. The key is CRS although the
    // version is still 1.1.1, because setUseCRS decides it.
    EXPECT_THAT(query(), HasSubstr("=roads%2Cbridges&STYLES=a%20b&CRS=EPSG:4326&BBOX=13.0"));
    EXPECT_THAT(query(), testing::EndsWith("image/jpeg"));
    client.setReferenceSystem("EPSG:3857");
    client.setVersion("1.3.0");
    // In this system the box is in metres: 13 degrees times 111319.49 gives 1447153.38.
    EXPECT_THAT(query(), HasSubstr("&CRS=EPSG:3857&BBOX=1447153.380313,6621293.722740,"
                                   "1558472.871106,6800125.454397&"));
    EXPECT_EQ(WMTSRequest(&client, &image, {640, 350}, bounds).getQuery(), "");
    // EPSG:3857 is still named here, and together with the UTM datum it leaves no query.
    client.setDatum(MapClient::WGS84_UTM);
    EXPECT_EQ(query(), "");
}

TEST(WMSClient, SaysWhyItHasNoCapabilities) {
    const test::TemporaryDirectory folder;
    Server server;
    WMSClient client;
    const auto errorFor = [&](const std::string& reply) {
        server.setScript(Server::sending(reply));
        WMSCapabilities service;
        // Starts with a marker, so a caller can tell an error that was never written from one that
        // was cleared.
        std::string error = "untouched";
        client.getCapabilities(service, error, Server::kHost, server.port(), "wms");
        return error;
    };
    EXPECT_EQ(errorFor(""), "WMS Client is not initialized");
    ASSERT_TRUE(client.initialize(folder.path(), "unused", "", 1));
    EXPECT_THAT(errorFor("HTTP/1.1 404 x\r\n"), HasSubstr("RESPONSE_ERROR_CODE: 404"));
    // The last document names the right root element, but only inside a DOCTYPE that never closes,
    // so it must not be taken for the root.
    for (const char* bad : {"", "<ServiceExceptionReport/>", "<!DOCTYPE a [<WMS_Capabilities/>"}) {
        EXPECT_EQ(errorFor(Server::reply("text/xml", bad)), "Failed to parse WMS Capabilities XML");
    }
    // The content type for service exceptions is not an error by itself, and the DOCTYPE is
    // skipped with its nested brackets, so the root after it is found.
    EXPECT_EQ(errorFor(Server::reply("application/vnd.ogc.se_xml",
                                     "<!DOCTYPE a [<!NONSENSE <b>>]><WMS_Capabilities/>")),
              "untouched");
}

}  // namespace
}  // namespace quarnel::gis
