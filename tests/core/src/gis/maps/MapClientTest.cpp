/*
 * Runs a GoogleMapsClient against a local scripted HTTP server and checks the pictures, requests,
 * cache files and listener calls that come of it. The Maps fixture ties the parts together: the
 * server hands out a generated picture, the client fetches, cuts and stores it below a temporary
 * folder and reports to a Recorder. getMapTile and getMap return the final status, whereas
 * requestMapTile may return DOWNLOADING and report later, so tests of it wait on the Recorder
 * first. The number of requests the server has seen tells a cached answer from a download.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <future>
#include <sstream>

#include "core/src/gis/maps/Gif.h"
#include "quarnel/base/Logger.h"
#include "quarnel/gis/maps/GoogleMapsClient.h"
#include "quarnel/gis/maps/MapListener.h"
#include "tests/core/src/gis/maps/Pictures.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/http/ScriptedServer.h"

namespace quarnel::gis {
namespace {

using test::eventually;
using Server = test::ScriptedServer;
using Status = MapClient::StatusEnum;
using Bounds = MapClient::GeoBounds;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

const TileTag kTile(0, 0, 1);

/// Red is the row and green the column, but the first `plainRows` are white.
std::string pictureFile(MapClient::ImageFormatEnum format = MapClient::PNG,
                        unsigned int plainRows = 0, Size size = {256, 320}) {
    // The default of 256 by 320 is the size the client asks for when it wants a tile; other sizes
    // serve as wrong answers.
    Image image;
    image.setParameters(size, Image::RGB24, Image::TOP_LEFT);
    for (unsigned int y = 0; y < size.getHeight(); ++y) {
        for (unsigned int x = 0; x < size.getWidth(); ++x) {
            y < plainRows ? image.setRGB(x, y, 255, 255, 255) : image.setRGB(x, y, y, x, 7);
        }
    }
    Buffer buffer;
    format == MapClient::JPEG ? image.writeJPEG(buffer, Image::QUALITY_BEST)
                              : image.writePNG(buffer);
    std::string file;
    buffer.read(file, buffer.getLength());
    return file;
}

// The type is passed on beside the file unchecked, so a test can answer a JPEG request with a PNG.
Server::Script serving(const std::string& file, const std::string& type = "image/png") {
    return Server::sending(Server::reply(type, file));
}

// Calls may arrive from the client's worker threads while a test reads the list, so both sides
// take the mutex.
class Recorder : public MapListener {
public:
    /// A map is heard of as column -1.
    using Call = std::pair<int, Status>;

    void updated(Image*, const TileTag& tile, Status status) override {
        const std::lock_guard lock(_mutex);
        _calls.emplace_back(tile.getLongitudeIndex(), status);
    }
    void updated(Image* image, Status status) override { updated(image, {0, -1, 0}, status); }

    // Returns a copy, because a reference would be read after the lock is released.
    std::vector<Call> calls() const {
        const std::lock_guard lock(_mutex);
        return _calls;
    }
    // Waits for at least `count` calls and is false if that takes too long. Surplus calls pass
    // here, so a test that needs an exact number compares the whole list afterwards. The lock is
    // taken anew for each look, which lets the workers report in between.
    bool await(std::size_t count) const {
        return eventually([&] { return calls().size() >= count; });
    }

private:
    mutable std::mutex _mutex;
    std::vector<Call> _calls;
};
using Call = Recorder::Call;

// The order of the members matters: the client is declared after the server, the listener and the
// image, so it is destroyed before them and its threads never outlive what they use.
struct Maps : testing::Test {
    Maps() {
        client.addListener(&heard);
        start(client);
    }

    // May be called again on a client that is already set up, to give it a key or to revive it
    // after an abort. A failed ASSERT leaves only this function, not the test that called it.
    void start(GoogleMapsClient& which, const std::string& key = "") {
        ASSERT_TRUE(which.initialize(folder / "cache", key, Server::kHost,
                                     GoogleMapsClient::DEFAULT_PATH, server.port()));
    }

    // The directory is listed in no particular order, so only tests with a single file may rely on
    // positions.
    std::vector<std::string> cacheFiles() const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder / "cache")) {
            names.push_back(entry.path().filename());
        }
        return names;
    }

    test::TemporaryDirectory folder;
    Server server{serving(pictureFile())};
    Recorder heard;
    Image image;
    GoogleMapsClient client;
    // getMap takes both by reference and overwrites them with what it really used, so a test that
    // calls it twice starts the second time from the first result.
    double rotation = 1, resolution = 10;
};

TEST_F(Maps, FetchesATileCutsItAndKeepsIt) {
    const std::string query =
        "center=66.513260,90.000000&zoom=1&size=256x320&maptype=satellite&sensor=false&format=png";
    ASSERT_EQ(client.getMapTile(&image, kTile), MapClient::SUCCESS);
    EXPECT_THAT(server.requests(),
                ElementsAre(testing::StartsWith("GET /maps/api/staticmap?" + query + " HTTP")));
    ASSERT_EQ(image.getSize(), Size(256, 256));
    // Red is the row, so 32 proves that the surplus of 320 - 256 = 64 rows is cut in equal halves
    // from top and bottom.
    EXPECT_EQ(*image.getBaseAddress(), 32);
    // The cache name is the MD5 of host, port, path without its leading slash, query and a final
    // 0. The tool prints 32 hex digits before anything else, hence the substr. A change to any of
    // these parts would leave maps already stored unfound.
    const std::string key = "127.0.0.1" + std::to_string(server.port()) + "maps/api/staticmap";
    EXPECT_THAT(cacheFiles(),
                ElementsAre(test::run({"md5sum"}, key + query + "0").substr(0, 32) + ".png"));

    client.setWorkOffline(true);
    Image cached;
    // A stored tile is answered at once even offline, so the status is SUCCESS and not
    // DOWNLOADING.
    EXPECT_EQ(client.requestMapTile(&cached, kTile), MapClient::SUCCESS);
    EXPECT_TRUE(contentsOf(cached) == contentsOf(image));
    // The greyscale version is not stored yet and cannot be fetched offline. This failure reaches
    // neither the server nor the listener.
    EXPECT_EQ(client.getMapTile(&cached, kTile, true), MapClient::FAILURE);
    EXPECT_EQ(server.requests().size(), 1u);
    EXPECT_THAT(heard.calls(),
                ElementsAre(Call(0, MapClient::SUCCESS), Call(0, MapClient::SUCCESS)));

    client.setWorkOffline(false);
    // Greyscale has a cache entry of its own: the first round downloads, the second does not,
    // which makes two requests together with the coloured one.
    for (int round = 0; round < 2; ++round) {
        Image grey;
        EXPECT_EQ(client.getMapTile(&grey, kTile, true), MapClient::SUCCESS);
        EXPECT_EQ(grey.getColorSpace(), Image::GREYSCALE);
    }
    EXPECT_EQ(server.requests().size(), 2u);
}

TEST_F(Maps, RemembersBlankTilesButNotFailures) {
    // Neither bytes that are no picture nor one of 9 by 9 pixels may be stored, or the tile would
    // stay broken after the server has recovered.
    for (const std::string& file : {std::string("junk"), pictureFile(MapClient::PNG, 0, {9, 9})}) {
        server.setScript(serving(file));
        EXPECT_EQ(client.getMapTile(&image, kTile), MapClient::FAILURE);
    }
    client.setFormat(MapClient::JPEG);
    const std::string whole = pictureFile(MapClient::JPEG);
    // JPEG decoders tend to fill in a missing end and merely warn, so half a file has to be turned
    // into a failure explicitly.
    server.setScript(serving(whole.substr(0, whole.size() / 2), "image/jpeg"));
    EXPECT_EQ(client.getMapTile(&image, kTile), MapClient::FAILURE);
    EXPECT_TRUE(cacheFiles().empty());

    // 308 of 320 rows are white, which is 96.25% and counts as blank; 300 rows are 93.75% and do
    // not.
    server.setScript(serving(pictureFile(MapClient::PNG, 308)));  // 96%
    EXPECT_EQ(client.getMapTile(&image, kTile), MapClient::BLANK);
    EXPECT_THAT(cacheFiles(), ElementsAre(testing::EndsWith(".blank")));
    server.setScript(serving(pictureFile(MapClient::PNG, 300)));  // 94%
    // Still blank although the server now sends another picture, because the stored marker answers
    // for this tile.
    EXPECT_EQ(client.getMapTile(&image, kTile), MapClient::BLANK);
    // A tile without a marker gets the new picture. Rows 32 to 287, which remain after the cut,
    // are all white here too, so the share must be taken from the uncut picture.
    EXPECT_EQ(client.getMapTile(&image, {-1, 0, 1}), MapClient::SUCCESS);
}

TEST_F(Maps, ADamagedCacheFileIsAFailure) {
    for (const auto format : {MapClient::PNG, MapClient::JPEG}) {
        client.setFormat(format);
        ASSERT_EQ(client.getMapTile(&image, kTile), MapClient::SUCCESS);
        // Each round removes its file at the end, so the one at position 0 belongs to the current
        // format.
        const std::string path = folder / ("cache/" + cacheFiles().at(0));
        std::filesystem::resize_file(path, std::filesystem::file_size(path) / 2);
        testing::internal::CaptureStderr();
        EXPECT_EQ(client.getMapTile(&image, kTile), MapClient::FAILURE) << path;
        // Image libraries print their complaints to stderr by default; none may get through.
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
        std::filesystem::remove(path);
    }
    // One download per format: a damaged file is not silently replaced by fetching it again.
    EXPECT_EQ(server.requests().size(), 2u);
}

TEST_F(Maps, ACachedMapThatOnlyAnotherUserMayReadIsFetchedAgain) {
    using std::filesystem::perms;
    ASSERT_EQ(client.getMapTile(&image, kTile), MapClient::SUCCESS);
    // Folder and cache are opened to everyone, so that after the change of user only the file
    // itself is out of reach.
    std::filesystem::permissions(folder.path(), perms::all);
    std::filesystem::permissions(folder / "cache", perms::all);
    std::filesystem::permissions(folder / ("cache/" + cacheFiles().at(0)), perms::none);
    const uid_t user = ::geteuid();
    ASSERT_EQ(::seteuid(user == 0 ? 65534 : user), 0);  // root may read everything
    EXPECT_EQ(client.getMapTile(&image, kTile), MapClient::SUCCESS);
    // Must be undone before the test ends, since the user applies to the whole process and so to
    // later tests.
    ASSERT_EQ(::seteuid(user), 0);
    EXPECT_EQ(server.requests().size(), 2u);
}

TEST_F(Maps, DecodesEachFormat) {
    test::runPython("tests/core/src/gis/maps/reference.py", {"gif", folder.path()});
    const std::tuple<MapClient::ImageFormatEnum, std::string, std::string, std::string> cases[] = {
        {MapClient::JPEG, "jpg-baseline", "image/jpeg", pictureFile(MapClient::JPEG)},
        {MapClient::JPEG, "jpg-baseline", "image/jpg;charset=UTF-8", pictureFile(MapClient::JPEG)},
        {MapClient::JPEG, "jpg-baseline", "image/png", pictureFile()},
        {MapClient::PNG32, "png32", "image/png", pictureFile()},
        {MapClient::GIF, "gif", "image/gif", test::readText(folder / "0.gif")}};
    // Each case takes a new column, because the three JPEG cases send the same format and would
    // otherwise find each other's cache entry.
    int column = 0;
    for (const auto& [format, word, type, file] : cases) {
        client.setFormat(format);
        server.setScript(serving(file, type));
        const TileTag tile(0, column++, 5);
        EXPECT_EQ(client.getMapTile(&image, tile), MapClient::SUCCESS) << type;
        // The second call has to read back what the first one stored, which tests the cached form
        // of each format as well.
        EXPECT_EQ(client.getMapTile(&image, tile), MapClient::SUCCESS) << type;
        EXPECT_THAT(server.requests().back(), HasSubstr("&format=" + word + " "));
    }
    EXPECT_EQ(server.requests().size(), 5u);
    // Cached files are named after the format asked for, so the PNG that answered a JPEG request
    // counts among the three.
    EXPECT_THAT(cacheFiles(), testing::Contains(testing::EndsWith(".jpeg")).Times(3));
}

TEST_F(Maps, ReadsPillowsGIFsAndSurvivesDamagedOnes) {
    test::runPython("tests/core/src/gis/maps/reference.py", {"gif", folder.path()});
    const auto read = [&](const test::Bytes& file) {
        Buffer buffer;
        buffer.write(file.data(), file.size());
        return maps::readGIF(image, buffer);
    };
    test::Bytes file;
    for (const std::string name : {"0", "1", "2"}) {
        file = test::readFile(folder / (name + ".gif"));
        Image expected;
        ASSERT_TRUE(read(file));
        ASSERT_TRUE(expected.readPNG(folder / (name + ".png")));
        EXPECT_TRUE(contentsOf(image) == contentsOf(expected)) << name;
    }
    // `file` still holds the last of the three GIFs. Without its final 9 bytes it must be refused,
    // and below it is the material for 5000 altered copies, whose results don't matter as long as
    // the reader returns.
    EXPECT_FALSE(read({file.begin(), file.end() - 9}));
    test::Mutator mutator(11);
    for (int round = 0; round < 5000; ++round) read(mutator.mutate(file));
}

TEST_F(Maps, AMapDropsLevelsUntilItFits) {
    EXPECT_EQ(client.getMap(&image, rotation, resolution, Bounds({0.5, 10}, {-0.5, 11})),
              MapClient::SUCCESS);
    // At level 9 the world is 256 * 2^9 = 131072 pixels wide, so one degree takes 364. Level 10
    // would double that.
    EXPECT_THAT(server.requests().at(0), HasSubstr("=0.000000,10.500000&zoom=9&size=364x362&"));
    // The equator's 40075017 m divided by 131072 pixels give 305.748 m per pixel, in place of the
    // 10 asked for.
    EXPECT_NEAR(resolution, 305.748, 1e-3);
    EXPECT_EQ(rotation, 0);
    EXPECT_THAT(heard.calls(), ElementsAre(Call(-1, MapClient::SUCCESS)));

    // Beyond half the world the shortest way between the edges goes round the back.
    EXPECT_EQ(client.getMap(&image, rotation, resolution, Bounds({10, -170}, {-10, 170})),
              MapClient::SUCCESS);
    // 340 of 360 degrees take 484 of the 512 pixels at level 1. The short way round would be 20
    // degrees and only 28 pixels wide.
    EXPECT_THAT(server.requests().at(1), HasSubstr("&zoom=1&size=484x28&"));

    // At the mean latitude, under which stored maps are found again.
    resolution = 300;
    EXPECT_EQ(client.getMap(&image, rotation, resolution, Bounds({63, 10}, {61, 13})),
              MapClient::SUCCESS);
    // Mercator stretches latitude by 1 / cos(62), about 2.1, so 2 degrees of latitude need more
    // pixels than 3 of longitude. The Mercator middle of 61 and 63 would lie slightly north of 62.
    EXPECT_THAT(server.requests().at(2), HasSubstr("=62.000000,11.500000&zoom=7&size=273x387&"));

    client.setMaximumImageSize({16, 16});  // too small even at level 0
    // Level 0 shows the world in 256 pixels, so 160 degrees still need about 114, far above 16.
    EXPECT_EQ(client.getMap(&image, rotation, resolution, Bounds({60, -80}, {-60, 80})),
              MapClient::INVALID_REQUEST);
}

TEST_F(Maps, RefusesBadQueriesWithoutAsking) {
    const Bounds bounds({52, 13}, {51, 14});
    double zero = 0;
    EXPECT_EQ(client.getMap(&image, rotation, zero, bounds), MapClient::FAILURE);
    // The corners are swapped, so the south-eastern one comes first.
    EXPECT_EQ(client.getMap(&image, rotation, resolution, std::pair(bounds.second, bounds.first)),
              MapClient::FAILURE);
    EXPECT_EQ(client.getMapTile(&image, {2, 0, 1}), MapClient::FAILURE);
    EXPECT_EQ(client.getMapTile(nullptr, kTile), MapClient::INVALID_REQUEST);
    client.setDatum(MapClient::WGS84_UTM);
    // These bounds lie within one UTM zone, yet the request is invalid; corners in different zones
    // fail with another status.
    EXPECT_EQ(client.getMap(&image, rotation, resolution, bounds), MapClient::INVALID_REQUEST);
    EXPECT_EQ(client.getMap(&image, rotation, resolution, Bounds({52, 11}, {51, 19})),  // two zones
              MapClient::FAILURE);
    // Nothing can be created below /dev/null. The failed attempt also ends the earlier, working
    // setup, as the next call shows.
    EXPECT_FALSE(client.initialize("/dev/null/cache", Server::kHost, "", server.port()));
    EXPECT_EQ(client.requestMapTile(&image, kTile), MapClient::NOT_INITIALIZED);
    EXPECT_TRUE(server.requests().empty());
    EXPECT_TRUE(heard.calls().empty());
    EXPECT_TRUE(client.removeListener(&heard));
    EXPECT_FALSE(client.removeListener(&heard));
}

TEST_F(Maps, TheKeyIsEncodedAndNeverLogged) {
    start(client, "Secret&key");
    std::ostringstream log;
    Logger::setStream(&log);
    // The server echoes the key both plain and encoded, once in a body and once in a header, and
    // both texts end up in the log.
    for (const std::string& reply :
         {Server::reply("text/plain", "no such key: Secret&key, Secret%26key"),
          std::string("HTTP/1.1 301 x\r\nLocation: /?key=Secret%26key\r\n\r\n")}) {
        server.setScript(Server::sending(reply));
        EXPECT_EQ(client.getMapTile(&image, kTile), MapClient::FAILURE);
    }
    // The logger must let go of the stream before the local `log` is destroyed.
    Logger::setStream(nullptr);
    // Unencoded, the ampersand would end the key parameter and begin another.
    EXPECT_THAT(server.requests().at(0), HasSubstr("&format=png&key=Secret%26key HTTP"));
    EXPECT_THAT(log.str(), testing::AllOf(HasSubstr("no such key"), HasSubstr("Location"),
                                          Not(HasSubstr("ecret"))));
}

TEST_F(Maps, TheListenerHearsOfEachAnswerOnce) {
    const std::string file = pictureFile(), ok = "HTTP/1.1 200 OK\r\nContent-Type: image/png\r\n";
    std::ostringstream chunked;
    // Chunk sizes are hexadecimal: 10 announces the 16 bytes that follow, and a chunk of size 0
    // ends the body.
    chunked << ok << "Transfer-Encoding: chunked\r\n\r\n10\r\n"
            << file.substr(0, 16) << "\r\n"
            << std::hex << file.size() - 16 << "\r\n"
            << file.substr(16) << "\r\n0\r\n\r\n";
    const auto inTwoSteps = [=](Server::Connection& connection) {
        // No length is announced, so the body ends only with the connection and the client has to
        // wait through the pause.
        connection.send(ok + "\r\n" + file.substr(0, 16));
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        connection.send(file.substr(16));
    };
    const std::tuple<Server::Script, unsigned int, Status> cases[] = {
        {Server::sending(chunked.str()), 60000, MapClient::SUCCESS},
        {inTwoSteps, 60000, MapClient::SUCCESS},
        {Server::sending("HTTP/1.1 404 Not Found\r\n\r\n"), 60000, MapClient::FAILURE},
        {Server::sending(ok + "Content-Length: 999999999\r\n\r\n"), 60000, MapClient::FAILURE},
        {&Server::Connection::stall, 50, MapClient::FAILURE}};
    std::vector<Call> expected;
    for (const auto& [script, timeout, status] : cases) {
        server.setScript(script);
        client.setDataTimeout(timeout);
        // The size is taken before the element is added, so the cases get columns 0, 1, 2 and so
        // on, and no success is answered from the cache of an earlier one.
        const Call call = expected.emplace_back(expected.size(), status);
        EXPECT_THAT(client.requestMapTile(&image, {0, call.first, 5}),
                    testing::AnyOf(MapClient::DOWNLOADING, status));
        // Waiting here keeps one request in flight at a time, which is what lets all cases share
        // one image.
        ASSERT_TRUE(heard.await(expected.size()));
    }
    client.abort();
    EXPECT_EQ(heard.calls(), expected);
}

TEST_F(Maps, TheNewestRequestIsServedFirst) {
    std::promise<void> gate;
    // A shared future can be copied along with the script and waited on by each connection; a
    // plain future could not.
    server.setScript([open = gate.get_future().share(),
                      answer = serving(pictureFile())](Server::Connection& connection) {
        open.wait();
        answer(connection);
    });
    client.setMaximumThreadCount(1);
    start(client);
    for (int column = 0; column < 3; ++column) {
        EXPECT_EQ(client.requestMapTile(&image, {0, column, 5}), MapClient::DOWNLOADING);
        // Column 0 must occupy the only thread before the others are queued. Columns 1 and 2 then
        // wait together, and 2 overtakes 1 when the gate opens.
        EXPECT_TRUE(eventually([&] { return !server.requests().empty(); }));
    }
    gate.set_value();
    ASSERT_TRUE(heard.await(3));
    EXPECT_THAT(heard.calls(), ElementsAre(testing::Key(0), testing::Key(2), testing::Key(1)));
}

TEST_F(Maps, AbortingSilencesTheRequestsUntilInitializedAgain) {
    server.setScript(&Server::Connection::stall);
    EXPECT_EQ(client.requestMapTile(&image, kTile), MapClient::DOWNLOADING);
    EXPECT_TRUE(client.abort());
    EXPECT_TRUE(heard.calls().empty());
    EXPECT_EQ(client.requestMapTile(&image, kTile), MapClient::FAILURE);
    server.setScript(serving(pictureFile()));
    start(client);
    client.requestMapTile(&image, kTile);
    ASSERT_TRUE(heard.await(2));
    // The aborted request is not reported at all. The first entry is the one refused after the
    // abort, the second the one after the new start.
    EXPECT_THAT(heard.calls(),
                ElementsAre(Call(0, MapClient::FAILURE), Call(0, MapClient::SUCCESS)));
}

TEST_F(Maps, MayBeAbortedOrDestroyedInMidFlight) {
    for (int round = 0; round < 20; ++round) {
        Image images[2][6];
        Recorder recorder;
        auto doomed = std::make_unique<GoogleMapsClient>();
        doomed->addListener(&recorder);
        start(*doomed, "key");
        const auto ask = [&](int row) {
            for (int column = 0; column < 6; ++column) {
                // Rows 2 * round and 2 * round + 1 are new in each round, so no tile comes from
                // the cache of an earlier one.
                doomed->requestMapTile(&images[row][column], {2 * round + row, column, 10});
            }
        };
        std::thread first(ask, 0), second(ask, 1);
        // Moves the moment of the abort or the destruction: it waits for 0 to 7 reports, depending
        // on the round.
        recorder.await(round % 8);
        if (round % 2) doomed->abort();
        // Both threads still call the client, so they have to end before it is destroyed.
        first.join();
        second.join();
        doomed.reset();
        // Two threads ask for 6 tiles each. Fewer than 12 reports are fine, more would mean that
        // one was made twice.
        EXPECT_LE(recorder.calls().size(), 12u);
    }
}

TEST_F(Maps, ThreadsThatShareTilesNeverMeetHalfAFile) {
    std::list<std::jthread> threads;
    for (int count = 0; count < 4; ++count) {
        threads.emplace_back([this] {
            Image own;
            for (int column = 0; column < 20; ++column) {
                EXPECT_EQ(client.getMapTile(&own, {0, column, 8}), MapClient::SUCCESS);
            }
        });
    }
    // Destroying a jthread joins it, so all downloads are over before the files are counted.
    threads.clear();
    // Exactly one file per tile: no temporary file is left behind by threads that stored the same
    // tile.
    EXPECT_EQ(cacheFiles().size(), 20u);
}

TEST_F(Maps, TheCacheIsNotLockedWhileItAnswers) {
    struct Meeting : GoogleMapsClient {
        // Holds each answer back until the other thread has one too. If the cache were locked
        // during this call, the second thread could not arrive and the wait would run out.
        void requestFinished(MapRequest*, bool) override {
            ++arrived;
            EXPECT_TRUE(eventually([this] { return arrived == 2; }));
        }
        std::atomic<int> arrived = 0;
    } meeting;
    start(meeting);
    // Stores the tile through the other client, which shares folder and server, so that `meeting`
    // finds it in the cache both times.
    ASSERT_EQ(client.getMapTile(&image, kTile), MapClient::SUCCESS);
    Image other;
    // Declared last, so it is joined before `other` and `meeting` go away.
    const std::jthread second([&] { meeting.getMapTile(&other, kTile); });
    meeting.getMapTile(&image, kTile);
    EXPECT_EQ(server.requests().size(), 1u);
}

}  // namespace
}  // namespace quarnel::gis
