/*
 * Runs an RTSP server inside the test process and checks what its clients see over the loopback
 * interface. The fixture starts it on a port the system picks and serves generated clips from a
 * temporary directory. Three kinds of client then meet it: ffmpeg, whose decoded frame hashes are
 * compared with those of the file; the project's own client and receiver, which expose single RTP
 * packets, timestamps and headers; and a bare socket for requests a proper client would not send.
 * Server settings that a test changes go in before the clip is served, because serving starts the
 * server.
 */
#include "quarnel/protocols/rtsp/Server.h"

#include <malloc.h>

#include <sstream>

#include "core/src/protocols/rtsp/Outbox.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/SlicedFile.h"
#include "quarnel/protocols/rtp/MPEG2VideoProcessor.h"
#include "tests/core/src/protocols/rtsp/Viewer.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::protocols::rtsp {
namespace {

using namespace test;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::StartsWith;
using Hashes = std::vector<std::string>;

const ClipRecipe kMPEG2 = {.format = "mpeg2video", .video = "mpeg2video"};

/// A connection on which a test says whatever it likes.
class RawClient {
public:
    explicit RawClient(unsigned short port) {
        EXPECT_TRUE(_socket.create(Socket::TYPE_TCP));
        EXPECT_TRUE(_socket.connect(kLoopback, port));
    }

    void send(const std::string& text) {
        _socket.send(reinterpret_cast<const unsigned char*>(text.data()), text.size());
    }

    /// The next reply up to its empty line, or what came before the connection ended.
    std::string receive() {
        std::string reply;
        // Reading byte by byte leaves the start of a following reply in the socket, so two replies
        // to requests sent together can be fetched by two calls. A connection that ends before it
        // has sent a byte gives an empty string, which is how tests recognise that the server hung
        // up.
        for (unsigned char byte; !reply.ends_with("\r\n\r\n") && _socket.receive(&byte, 1) == 1;) {
            reply += byte;
        }
        return reply;
    }

    // The filler header keeps the request well formed when a test has nothing to add: with empty
    // headers, an extra blank line would follow the end of the request.
    std::string ask(const std::string& method, const std::string& path,
                    const std::string& headers = "X: y") {
        send(method + " rtsp://host/" + path + " RTSP/1.0\r\n" + headers + "\r\n\r\n");
        return receive();
    }

private:
    Socket _socket;
};

struct ServerTest : testing::Test {
    void start() {
        FileUtilities::createDirectory(base);
        server.setBaseMediaDirectory(base);
        server.setMulticastAddress(kLoopback);
        ASSERT_TRUE(server.initialize());
        // Port 0 lets the system choose a free port, so the number has to be read back before a
        // client can connect.
        ASSERT_TRUE(server.start(0, kLoopback));
        ASSERT_TRUE(server.getServerPort(port));
    }

    /// Serves a clip under the name "clip", and gives its path.
    std::string serve(const ClipRecipe& recipe) {
        start();
        writeFile(base + "/clip", Clip(recipe).bytes());
        return base + "/clip";
    }

    /// The hashes of the frames that ffmpeg decodes before it meets so many seconds of silence.
    Hashes playUntilSilence(int seconds, const std::string& options) {
        // The timeout option counts microseconds, hence the factor of a million. Passthrough keeps
        // ffmpeg from repeating or dropping frames to hold a steady rate, which would upset the
        // comparison of hashes.
        Process ffmpeg(words("ffmpeg -nostdin -v error -rtsp_transport udp -threads 1 -timeout " +
                             std::to_string(seconds * 1'000'000) + ' ' + options +
                             " -i rtsp://127.0.0.1:" + std::to_string(port) +
                             "/clip -map 0:v:0 -fps_mode passthrough -f framemd5 -"));
        std::istringstream lines(ffmpeg.wait().output);
        Hashes hashes;
        for (std::string line; std::getline(lines, line);) {
            // Header lines of the framemd5 format start with '#'. In the others the hash is the
            // last field and follows a space. A line without a space is kept whole, since npos + 1
            // is 0.
            if (!line.starts_with('#')) hashes.push_back(line.substr(line.rfind(' ') + 1));
        }
        return hashes;
    }

    /// Silence is all that tells a player of the end, and a busy machine falls silent too. So a
    /// run that stops short of the file's last frame is made again, with more patience.
    Hashes playWithFFmpeg(const Hashes& file, const std::string& options = {}) {
        const Hashes played = playUntilSilence(1, options);
        // The emptiness check must come first, as back() on an empty vector is undefined. The
        // file's own list has to hold at least one hash for the same reason.
        const bool reachedEnd = !played.empty() && played.back() == file.back();
        return reachedEnd ? played : playUntilSilence(8, options);
    }

    // The order of these members matters: base is built from folder, and the server is destroyed
    // before the directory it serves from. Since base lies one level below folder, a test can also
    // put files beside it, outside what the server may give out.
    TemporaryDirectory folder;
    std::string base = folder / "media";
    Server server;
    unsigned short port = 0;
};

struct Playback {
    const char* format;
    const char* encoder;
    bool elementaryMode;
};

// Joins the fixture with a parameter, so that one test body runs for several containers, encoders
// and packetizer modes.
struct FFmpegPlays : ServerTest, testing::WithParamInterface<Playback> {
    std::string serveInMode(int frames) {
        const auto [format, encoder, elementaryMode] = GetParam();
        // The mode is set before serve() starts the server. The two B-frames per group below make
        // the pictures travel in an order other than the one they are shown in.
        server.setMPEG2TSPacketizerStreamingMode(elementaryMode);
        // Over RTP, ffmpeg drops a last PES packet that does not state its length.
        return serve({.format = format,
                      .video = encoder,
                      .frames = frames,
                      .bFrames = 2,
                      .options = elementaryMode ? "" : "-omit_video_pes_length 0"});
    }
};

TEST_P(FFmpegPlays, EveryFrameOfTheFile) {
    // The reference hashes come from decoding the file directly, so a difference points to the way
    // over RTP and not to the encoder.
    const auto all = frameHashes(serveInMode(30));
    EXPECT_EQ(playWithFFmpeg(all), all);
}

INSTANTIATE_TEST_SUITE_P(
    Server, FFmpegPlays,
    testing::Values(Playback{"h264", "libx264", true}, Playback{"mpeg2video", "mpeg2video", true},
                    Playback{"mpegts", "libx264", true}, Playback{"mpegts", "mpeg2video", true},
                    Playback{"mpegts", "libx264", false}, Playback{"mpegts", "mpeg2video", false}));

struct FFmpegJumps : FFmpegPlays {};

TEST_P(FFmpegJumps, OverTheMiddleOfTheFile) {
    const auto all = frameHashes(serveInMode(200));
    // Without accurate seeking ffmpeg shows all that it gets, so only the server skips frames.
    const auto played =
        playWithFFmpeg(all, "-analyzeduration 200000 -noaccurate_seek -seek_timestamp 1 -ss 7");
    // Keeps the iterators below in range: end() - 10 on a shorter list would point before its
    // start.
    ASSERT_GE(played.size(), 10u);
    EXPECT_TRUE(std::equal(all.end() - 10, all.end(), played.end() - 10));
    // At 25 frames a second, second 7 is frame 175, so frame 150, a full second earlier, shows up
    // if the server did not skip.
    EXPECT_THAT(played, testing::Not(testing::Contains(all[150])));
}

INSTANTIATE_TEST_SUITE_P(Server, FFmpegJumps,
                         testing::Values(Playback{"mpeg2video", "mpeg2video", true},
                                         Playback{"mpegts", "mpeg2video", true},
                                         Playback{"mpegts", "mpeg2video", false},
                                         Playback{"mpegts", "libx264", false}));

TEST_F(ServerTest, FFmpegSeeks) {
    const auto all = frameHashes(serve({.frames = 100}));
    // The first key frame after three seconds is frame 80.
    const auto played = playWithFFmpeg(all, "-analyzeduration 200000 -ss 3");
    // ffmpeg hides it if the first packet of another picture came just before. The frames that
    // follow are only right if it arrived.
    EXPECT_THAT(played, testing::AnyOf(testing::ElementsAreArray(all.begin() + 80, all.end()),
                                       testing::ElementsAreArray(all.begin() + 81, all.end())));
}

TEST_F(ServerTest, PausesWithoutLossAndSeeksAlsoAfterTheEnd) {
    // Long enough for a busy machine to pause before the end.
    constexpr int kFrames = 100;
    ClipRecipe recipe = kMPEG2;
    recipe.frames = kFrames;
    const Bytes file = readFile(serve(recipe));
    Viewer viewer(port, "clip");
    rtp::MPEG2VideoProcessor processor;
    ASSERT_TRUE(processor.initialize(viewer.media.at(0)));
    ASSERT_TRUE(viewer.play());

    // A picture counts as received when its marker packet arrives, so the pause comes after at
    // least three pictures of the hundred.
    MediaPackets packets = viewer.receivePictures(3);
    ASSERT_TRUE(viewer.pause());
    // Packets that left before the pause took hold still belong to the first part. Without
    // collecting them here, the comparison with the file would report a loss that did not happen.
    std::ranges::copy(viewer.receiveRest(), std::back_inserter(packets));
    const auto pictures = std::ranges::count(packets, true, &MediaPacket::marker);
    // Makes sure the pause fell before the end of the clip, as otherwise there would be nothing to
    // resume.
    ASSERT_LT(pictures, kFrames);
    ASSERT_TRUE(viewer.play());
    // Sequence numbers have 16 bits and go on across the pause without a gap: after 812 comes 813,
    // and after 65535 comes 0.
    EXPECT_THAT(viewer.headers["RTP-Info"],
                testing::EndsWith(";seq=" + std::to_string((packets.back().number + 1) % 65536)));
    std::ranges::copy(viewer.receivePictures(kFrames - pictures), std::back_inserter(packets));
    // Equal bytes show that the pause neither lost nor repeated a packet.
    EXPECT_EQ(depacketize(processor, packets), file);

    // The position falls on frame 90, as 3.6 × 25 = 90, and has the timestamp 3.6 × 90000 =
    // 324000. Frames 90 to 99 are left, which is why ten pictures are expected and why their bytes
    // must match the end of the file.
    ASSERT_TRUE(viewer.play("npt=3.6-"));
    EXPECT_EQ(viewer.headers["Range"], "npt=3.6-");
    EXPECT_THAT(viewer.headers["RTP-Info"], testing::EndsWith(";rtptime=324000"));
    const MediaPackets again = viewer.receivePictures(10);
    EXPECT_EQ(again.front().timestamp, 324000u);
    const Bytes tail = depacketize(processor, again);
    EXPECT_EQ(tail, Bytes(file.end() - tail.size(), file.end()));

    // Waits for silence, so that the server has come to the end. There "now" names a place with
    // nothing after it and is refused, while a request without a range starts over from zero.
    viewer.receiveRest();
    EXPECT_FALSE(viewer.play("npt=now-")) << "nothing follows the end";
    ASSERT_TRUE(viewer.play());
    EXPECT_EQ(viewer.headers["Range"], "npt=0-");
    EXPECT_EQ(viewer.receivePictures(1).front().timestamp, 0u);
}

TEST_F(ServerTest, PausesAtTheEndOfARange) {
    ClipRecipe recipe = kMPEG2;
    recipe.frames = 50;
    const Bytes file = readFile(serve(recipe));
    Viewer viewer(port, "clip");
    rtp::MPEG2VideoProcessor processor;
    ASSERT_TRUE(processor.initialize(viewer.media.at(0)));
    // The end of the range is inclusive. At 25 frames a second, frames are 3600 ticks apart, so 0
    // to 0.8 seconds covers frames 0 to 20, which is 21 timestamps, the last being 20 × 3600 =
    // 72000.
    ASSERT_TRUE(viewer.play("npt=0-0.8"));
    MediaPackets packets = viewer.receiveRest();
    // A picture may span several packets with one timestamp, so a set counts pictures rather than
    // packets.
    std::set<std::uint32_t> times;
    for (const MediaPacket& packet : packets) times.insert(packet.timestamp);
    EXPECT_EQ(times.size(), 21u);
    EXPECT_EQ(*times.rbegin(), 72'000u);

    ASSERT_TRUE(viewer.play("npt=now-"));
    // The first part ended after 21 pictures, which leaves 29. Both parts together must give the
    // file again, so frame 20 may be neither repeated nor skipped.
    std::ranges::copy(viewer.receivePictures(50 - 21), std::back_inserter(packets));
    EXPECT_EQ(depacketize(processor, packets), file) << "and goes on from there";
}

TEST_F(ServerTest, PlaysAgainWhatCannotBeSoughtInOnlyFromItsStart) {
    serve({.format = "h264", .video = "libx264", .frames = 5});
    Viewer viewer(port, "clip");
    ASSERT_TRUE(viewer.play("npt=0-"));
    const MediaPackets first = viewer.receivePictures(5);
    // A bare H.264 stream refuses a start at 0.1 seconds, but the refusal must leave the session
    // usable: the next request, for the very start, succeeds and brings as many packets as the
    // first time.
    EXPECT_FALSE(viewer.play("npt=0.1-"));
    ASSERT_TRUE(viewer.play("npt=0-"));
    EXPECT_EQ(viewer.receivePictures(5).size(), first.size());
}

TEST_F(ServerTest, HoldsLittleOfAFileForEachClient) {
    const std::string path = serve(kMPEG2);
    const Bytes clip = readFile(path);
    Bytes file;
    while (file.size() < 9'000'000) std::ranges::copy(clip, std::back_inserter(file));
    writeFile(path, file);

    // This field counts the heap memory that malloc obtained other than by mmap. The server runs
    // in this process, so whatever it holds there for its clients shows up in it.
    const std::size_t before = ::mallinfo2().arena;
    // A list builds its elements in place and keeps the connections open until the test ends, so
    // the server's state for the eight clients exists at once. Together they may add less than the
    // size of one file.
    std::list<RawClient> clients;
    for (int count = 0; count < 8; ++count) {
        EXPECT_THAT(clients.emplace_back(port).ask("DESCRIBE", "clip"), HasSubstr("200 OK"));
    }
    EXPECT_LT(::mallinfo2().arena, before + file.size());
}

TEST_F(ServerTest, FollowsASlicedFileAsItGrows) {
    start();
    const Bytes clip = Clip(kMPEG2).bytes();
    SlicedFile file;
    ASSERT_TRUE(file.open(base + "/live.ts", SlicedFile::WRITE, true, 20'000));
    ASSERT_TRUE(file.write(clip.data(), clip.size()));
    ASSERT_TRUE(file.flush());

    Viewer viewer(port, "live/live-0.ts");
    std::list<std::string> attributes;
    viewer.description.getAttributes(attributes);
    EXPECT_THAT(attributes, testing::Contains("range:npt=0-")) << "players stop at a range's end";
    ASSERT_TRUE(viewer.play("npt=0.8-"));
    viewer.receivePictures(9);
    viewer.receiveRest();
    // clock() measures the processor time of the whole process, server threads included. Waiting
    // costs next to nothing, while a loop that polls the end of the file would use up far more
    // than the twentieth of a second allowed. The drain before this line keeps the sending of the
    // last packets out of the measurement.
    const std::clock_t before = std::clock();
    viewer.receiveRest();
    EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 20) << "it spins at the end of the file";

    ASSERT_TRUE(file.write(clip.data(), clip.size()));
    ASSERT_TRUE(file.flush());
    // The same clip is appended, so its timestamps begin at 0 again. Receiving that value shows
    // that the server has gone on into the new bytes without a new request.
    EXPECT_EQ(viewer.receivePictures(2).back().timestamp, 0u);
}

TEST_F(ServerTest, EndsASessionThatWaitsForAFarTimestamp) {
    Bytes file = readFile(serve(kMPEG2));
    ClipRecipe later = kMPEG2;
    // The second clip's time code puts its first picture at 50 seconds, or 4,500,000 ticks, right
    // after a clip that ends near its beginning.
    later.options = "-timecode 00:00:50:00";
    std::ranges::copy(Clip(later).bytes(), std::back_inserter(file));
    writeFile(base + "/clip", file);

    Viewer viewer(port, "clip");
    ASSERT_TRUE(viewer.play());
    // The first packet of a picture is sent along with the picture before it, so it arrives early.
    // From then on the session waits for a moment far in the future, and the teardown has to be
    // answered during that wait.
    receiveUntil(viewer.receiver, [](const MediaPackets& packets) {
        return !packets.empty() && packets.back().timestamp == 50u * 90000;
    });
    EXPECT_TRUE(viewer.teardown());
}

// Packets are held back until one with a later timestamp than the current picture arrives, then
// spread evenly up to that time. The first four are released together over 4000 - 1000 = 3000
// ticks, 750 apart. The next five, reordered pictures included, cover 6000 ticks at 1200 each. For
// the jump to 900,000 the last two are 11,250 apart, as if the gap were 22,500, so a long gap does
// not stretch the sending.
TEST(Outbox, SpreadsPacketsUpToTheNextLaterPicture) {
    // A picture, one that is reordered with the one after it, and a long gap.
    const std::uint32_t timestamps[] = {1000, 1000, 1000,  4000,  4000,   2000,
                                        2000, 3000, 10000, 10000, 900'000};
    Outbox outbox;
    std::vector<std::int64_t> times;
    for (const std::uint32_t timestamp : timestamps) {
        outbox.prepare().packet.setTimestamp(timestamp);
        // One added packet can release several, or none while the outbox is still gathering, so
        // the loop empties it before the next is added.
        for (outbox.add(); !outbox.isGathering();) {
            times.push_back(outbox.getDueTime().count());
            // The due time was pushed just before, so the size less one is the index of the packet
            // now taken. This checks that packets leave in the order they came, whatever their
            // timestamps.
            EXPECT_EQ(outbox.take().packet.getTimestamp(), timestamps[times.size() - 1]);
        }
    }
    EXPECT_THAT(
        times, testing::ElementsAre(0, 750, 1500, 2250, 3000, 4200, 5400, 6600, 7800, 9000, 20250));
}

TEST_F(ServerTest, TakesItsPeriodToSendAPicture) {
    // The low quantizer makes large pictures that need many packets. At five frames a second each
    // picture has 200 ms to be sent in.
    serve({.width = 640, .height = 480, .frames = 3, .frameRate = 5, .options = "-qp 1"});
    Viewer viewer(port, "clip");
    const auto start = std::chrono::steady_clock::now();
    ASSERT_TRUE(viewer.play());
    viewer.receivePictures(1);
    // A busy machine can only make it slower.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(100));
}

TEST_F(ServerTest, FinishesThePictureInWhichAPlayerJumps) {
    serve({.width = 640,
           .height = 480,
           .frames = 6,
           .frameRate = 5,
           .keyInterval = 2,
           .options = "-qp 1"});
    Viewer viewer(port, "clip");
    ASSERT_TRUE(viewer.play());
    // Stops as soon as something has arrived, so that the pause most likely falls within a
    // picture.
    MediaPackets packets = receiveUntil(viewer.receiver, std::not_fn(&MediaPackets::empty));
    ASSERT_TRUE(viewer.pause());
    // At five frames a second 0.8 seconds is frame 4, a key frame as the key interval is 2.
    ASSERT_TRUE(viewer.play("npt=0.8-"));
    std::ranges::copy(viewer.receivePictures(2), std::back_inserter(packets));
    std::size_t begin = 0;
    for (std::size_t i = 1; i < packets.size(); ++i) {
        // Walks over runs of packets with equal timestamps; begin is where the current run starts.
        // When the timestamp changes, the run before it must have ended with a marker, or consist
        // of the single packet that was sent ahead.
        if (packets[i].timestamp == packets[begin].timestamp) continue;
        // The first packet of a picture leaves with the picture before it.
        EXPECT_TRUE(packets[i - 1].marker || i - begin == 1) << i - begin << " packets";
        begin = i;
    }
}

TEST_F(ServerTest, PortsWrapToTheirStart) {
    ASSERT_TRUE(server.setServerRTPStartPort(65532));
    // After 65534 the next pair would start at 65536, which does not fit in 16 bits, so the count
    // returns to the configured start.
    for (const int expected : {65532, 65534, 65532}) {
        unsigned short rtp = 0, rtcp = 0;
        server.getNextServerRTPPortPair(rtp, rtcp);
        EXPECT_EQ(std::tuple(rtp, rtcp), std::tuple(expected, expected + 1));
    }
}

TEST_F(ServerTest, PassesOverPortsThatOtherProgramsHold) {
    Socket other;
    ASSERT_TRUE(other.create(Socket::TYPE_UDP));
    ASSERT_TRUE(other.bind(0));
    // Rounds down to an even number, as pairs start on even ports: 40001 becomes 40000. Whichever
    // port of the pair the other socket holds, the server cannot use the pair. Making it the start
    // means that it is the first one tried.
    const unsigned short pair = other.getPort() & ~1;
    ASSERT_TRUE(server.setServerRTPStartPort(pair));
    serve(kMPEG2);
    const std::string reply =
        RawClient(port).ask("SETUP", "clip", "Transport: RTP/AVP;unicast;client_port=8-9");
    EXPECT_THAT(reply, HasSubstr(" 200 "));
    EXPECT_THAT(reply, testing::Not(HasSubstr("server_port=" + std::to_string(pair))));
}

TEST_F(ServerTest, ClosesConnectionsThatFinishNoRequest) {
    server.setRequestTimeout(1500);
    start();
    RawClient idle(port);
    ASSERT_THAT(idle.ask("OPTIONS", ""), HasSubstr(" 200 "));
    // One connection sends nothing and the other finishes one request, then stops in the middle of
    // the next. Both must be closed, though the second has already had a reply.
    RawClient silent(port), halting(port);
    halting.send("OPTIONS * RTSP/1.0\r\n\r\nOPTIONS * RTSP/1.0\r\nCSe");
    EXPECT_THAT(halting.receive(), HasSubstr(" 200 "));
    EXPECT_EQ(halting.receive(), "");
    EXPECT_EQ(silent.receive(), "");
    // Asked last, after the other two were closed, so this connection has outlived them: having no
    // request under way is no reason to close it.
    EXPECT_THAT(idle.ask("OPTIONS", ""), HasSubstr(" 200 "));
}

TEST_F(ServerTest, PlaysOnWhereReorderedTimestampsWrap) {
    // 47719.95 × 90000 = 4,294,795,500, which is 171,796 ticks below 2^32, where a 32-bit
    // timestamp starts again from zero. Fixed B-frame placement makes sure that pictures are
    // reordered around that point.
    serve({.bFrames = 2, .options = "-output_ts_offset 47719.95 -x264-params b-adapt=0"});
    Viewer viewer(port, "clip");
    ASSERT_TRUE(viewer.play());
    const MediaPackets packets = viewer.receivePictures(30);
    // A last timestamp smaller than the first proves that the wrap took place within the clip.
    EXPECT_LT(packets.back().timestamp, packets.front().timestamp);
}

TEST_F(ServerTest, DoesNotListenEverywhereInPlaceOfAForeignAddress) {
    ASSERT_TRUE(server.initialize());
    // The address belongs to a range reserved for documentation, so binding to it should fail. The
    // failure must be reported, and a second start with a usable name must still work.
    EXPECT_FALSE(server.start(0, "203.0.113.77"));
    EXPECT_TRUE(server.start(0, "localhost"));
}

TEST_F(ServerTest, AnswersWithTheStatusOfEachCase) {
    serve(kMPEG2);
    writeText(base + "/notes", "no video");
    writeFile(base + "/program", Clip({.format = "vob", .video = "mpeg2video"}).bytes());
    writeFile(base + "/Köln 1", Clip({.format = "mpegts"}).bytes());
    writeFile(base + "/mpeg4", Clip({.format = "mpegts", .video = "mpeg4"}).bytes());
    FileUtilities::createDirectory(base + "/folder");
    writeFile(base + "/folder/clip", readFile(base + "/clip"));

    RawClient client(port);
    const std::string unicast = "Transport: RTP/AVP;unicast;destination=192.0.2.1;client_port=8-9";
    // The header name is in capitals to show that case does not matter. The destination asked for
    // does not come back in the reply's Transport line.
    const std::string reply = client.ask("SETUP", "clip", "CSEQ: 7\r\n" + unicast);
    ASSERT_THAT(reply,
                ContainsRegex("^RTSP/1.0 200 OK\r\nCSeq: 7\r\nDate: .* GMT\r\n"
                              "Session: [0-9A-F]{8}\r\nTransport: RTP/AVP;unicast;"
                              "client_port=8-9;server_port=[0-9]+-[0-9]+;ssrc=[0-9a-f]{8}\r"));
    // "Session: " has 9 characters and the identifier 8, so 17 characters make a complete header
    // line to put into later requests.
    const std::string session = reply.substr(reply.find("Session"), 17);

    const std::string interleaved = "Transport: RTP/AVP/TCP;unicast;interleaved=0-1";
    // Rows hold method, path, headers and a part of the expected reply. They run in order on one
    // connection and share the session set up above, so their order matters: SETUP is refused with
    // 455 once the session has played, and PAUSE gets 454 only after TEARDOWN has ended it. A
    // range from 5 to 0.5 is answered as 0.5 to 0.5, and a scale of 2 as 1.
    const std::array<std::string, 4> cases[] = {
        {"OPTIONS", "", "X: y", "Public: OPTIONS, DESCRIBE, SETUP, TEARDOWN, PLAY, PAUSE"},
        {"GET_PARAMETER", "clip", "X: y", " 405 "},
        {"DESCRIBE", "clip", "Accept: text/html", " 405 "},
        {"DESCRIBE", "", "X: y", " 404 "},
        {"DESCRIBE", "missing", "X: y", " 404 "},
        {"DESCRIBE", "notes", "X: y", " 415 "},
        {"DESCRIBE", "program", "X: y", " 415 "},
        {"DESCRIBE", "mpeg4", "X: y", " 415 "},
        {"DESCRIBE", "K%C3%B6ln%201", "X: y", " 200 "},
        {"DESCRIBE", "Köln 1", "X: y", "Content-Base: rtsp://host/Köln 1/\r"},
        {"SETUP", "Köln 1/quarnel1", unicast, " 200 "},
        {"DESCRIBE", "x/%2e%2E/clip", "X: y", " 404 "},
        {"SETUP", "clip", "X: y", " 404 "},
        {"SETUP", "clip/other", unicast, " 404 "},
        {"SETUP", "clip", interleaved, " 461 "},
        {"SETUP", "clip", interleaved + ",RTP/AVP;unicast;client_port=8-9", "client_port=8-9;"},
        {"SETUP", "folder/clip", unicast, " 200 "},
        {"SETUP", "folder/clip", session + "\r\n" + unicast, " 459 "},
        {"OPTIONS", "", "Require: play.scale", "Unsupported: play.scale\r"},
        {"SETUP", "clip", "Transport: RTP/AVP;ttl=16", "=127.0.0.1;port=20500-20501;ttl=16\r"},
        {"SETUP", "clip", "Transport: RTP/AVP;unicast;client_port=8",
         "client_port=8-0;server_port="},
        {"PLAY", "clip", "Session: none", " 454 Session Not Found"},
        {"PLAY", "clip/quarnel1", session, " 460 Only Aggregate Operation Allowed"},
        {"PLAY", "notes", session, " 404 "},
        {"PLAY", "clip", session + "\r\nRange: npt=5-0.5", "Range: npt=0.5-0.5\r"},
        {"PLAY", "clip", session + "\r\nRange: npt=0:00:00.3-", "Range: npt=0.3-\r"},
        {"PLAY", "clip", session + "\r\nRange: npt=1e300-", " 457 "},
        {"PLAY", "clip", session + "\r\nRange: smpte=0:00:00:10-", "Range: npt=0-\r"},
        {"PLAY", "clip", session + "\r\nRange: clock=20260101T000000Z-", "Range: npt=0-\r"},
        {"PLAY", "clip", session + ";timeout=60\r\nScale: 2", "Scale: 1\r"},
        {"PAUSE", "clip", session + "\r\nRange: npt=1", " 200 "},
        {"SETUP", "clip", session + "\r\n" + unicast, " 455 Method Not Valid In This State"},
        {"TEARDOWN", "clip/", session, " 200 "},
        {"PAUSE", "clip", session, " 454 "},
    };
    for (const auto& [method, path, headers, expected] : cases) {
        EXPECT_THAT(client.ask(method, path, headers), HasSubstr(expected)) << method << headers;
    }

    // Bare line feeds are accepted as line ends, and two requests in one piece get two replies in
    // their order.
    client.send("OPTIONS * RTSP/1.0\nCSeq: 1\n\nOPTIONS * RTSP/1.0\nCSeq: 2\n\n");
    EXPECT_THAT(client.receive(), HasSubstr("CSeq: 1"));
    EXPECT_THAT(client.receive(), HasSubstr("CSeq: 2"));
}

TEST_F(ServerTest, HostileClientsFailWhileAnotherPlaysOn) {
    const Bytes file = readFile(serve(kMPEG2));
    writeFile(folder / "secret", file);
    FileUtilities::createDirectory(folder / "mediax");
    // The directory's name begins with that of the media directory, so comparing the start of a
    // path alone would take it for a part of it.
    writeFile(folder / "mediax/mediax-0.ts", file);
    Viewer viewer(port, "clip");
    ASSERT_TRUE(viewer.play());

    RawClient halfSent(port);
    halfSent.send("DESCRIBE rtsp://host/clip RTSP/1.0\r\nCSe");
    RawClient thief(port);
    const std::string transport = "Transport: RTP/AVP;unicast;client_port=8-9";
    // The length of 6 keeps the zero byte in the name; without it the string would end at "clip",
    // which exists. The other paths climb out of the media directory or name a file beside it.
    for (const std::string& path :
         {std::string("../secret"), std::string("..\\secret"), std::string("./../secret"),
          std::string("media-0x.ts"), std::string("clip\0x", 6), folder / "secret"}) {
        EXPECT_THAT(thief.ask("DESCRIBE", path), StartsWith("RTSP/1.0 404")) << path;
        EXPECT_THAT(thief.ask("SETUP", path + "/quarnel1", transport), StartsWith("RTSP/1.0 404"));
    }
    // A session belongs to the connection that set it up, so knowing its identifier is not enough
    // to end it from another one.
    EXPECT_THAT(thief.ask("TEARDOWN", "clip", "Session: " + viewer.session), HasSubstr(" 454 "));
    // Runs one time more than the limit allows, so that the last request meets the refusal.
    for (unsigned int i = 0; i <= Server::MAXIMUM_SESSIONS_PER_CONNECTION; ++i) {
        EXPECT_THAT(thief.ask("SETUP", "clip", transport),
                    HasSubstr(i < Server::MAXIMUM_SESSIONS_PER_CONNECTION ? " 200 " : " 500 "));
    }

    std::string manyHeaders = "X: y";
    // One header is there already, so the loop brings the count to one above the maximum. The
    // empty result means that the connection ended without a reply.
    for (unsigned int i = 0; i < Server::MAXIMUM_HEADERS; ++i) manyHeaders += "\r\nX: y";
    EXPECT_EQ(RawClient(port).ask("OPTIONS", "", manyHeaders), "");
    EXPECT_EQ(RawClient(port).ask("OPTIONS", std::string(20'000, 'x')), "");

    Mutator mutator(7);
    const std::string request = "SETUP rtsp://host/clip/quarnel1 RTSP/1.0\r\n" + transport;
    for (int round = 0; round < 60; ++round) {
        const Bytes damaged = mutator.mutate(Bytes(request.begin(), request.end()));
        RawClient client(port);
        client.send(std::string(damaged.begin(), damaged.end()) + "\r\n\r\n");
        // The first reply may answer the damaged request instead of this one, so just its
        // beginning is checked. What matters is that the server still answers.
        EXPECT_THAT(client.ask("OPTIONS", ""), StartsWith("RTSP/1.0 "));
    }

    rtp::MPEG2VideoProcessor processor;
    processor.initialize(90000);
    // The viewer has been playing since before the other requests. Getting its file whole shows
    // that none of them disturbed it.
    EXPECT_EQ(depacketize(processor, viewer.receivePictures(30)), file);
    server.stop();
    // Stopping the server must also end a connection whose request is still incomplete.
    EXPECT_EQ(halfSent.receive(), "");
}

}  // namespace
}  // namespace quarnel::protocols::rtsp
