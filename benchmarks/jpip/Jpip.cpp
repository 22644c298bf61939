// Decoding from a full JPIP cache on one thread: a whole image against OpenJPEG on the same
// codestream, and one window in a huge image against the same window in a small one.

#include <openjpeg.h>

#include <algorithm>
#include <memory>

#include "benchmarks/support/Bench.h"
#include "tests/support/jpip/ImageServer.h"

namespace {

using namespace quarnel;
using protocols::jpip::Cache;
using protocols::jpip::Client;
using test::ImageServer;

constexpr int kRounds = 5;
// Precincts of 128 x 128 at each of the six resolutions let a window be fetched and decoded
// without the rest of its resolution level.
const std::string kLayout =
    "-p RPCL -n 6 -c [128,128],[128,128],[128,128],[128,128],[128,128],[128,128] ";

void require(bool condition) {
    if (!condition) throw std::runtime_error("a step of the benchmark failed");
}

/// A square image, all of it fetched.
class CachedImage {
public:
    // The client used for fetching ends with the constructor, but the cache stays filled for the
    // clients that secondsToDecode connects to it.
    CachedImage(ImageServer& server, const std::string& name, unsigned int side)
        : _server(server), _name(name), _side(side) {
        Client client;
        require(server.connect(client, name, Client::TRANSPORT_HTTP, &_cache));
        // Asks for the full size and the full window. Anything short of complete is refused, since
        // a cache with gaps would make the later decoding look cheaper.
        require(server.fetch(client, {side, side}, {side, side}) == Client::STATUS_COMPLETE);
    }

    /// For a square in the middle. The client is new, so that it has nothing decoded yet.
    double secondsToDecode(unsigned int side) {
        Client client;
        require(_server.connect(client, _name, Client::TRANSPORT_HTTP, &_cache));
        // A 512 square in a 16384 image starts at 7936 on both axes.
        const unsigned int corner = (_side - side) / 2;
        Image image;
        // Only the decoding is timed; connecting the new client comes before.
        return bench::seconds([&] {
            require(client.getImage(image, 0, {_side, _side}, {side, side}, {corner, corner}));
        });
    }

private:
    ImageServer& _server;
    std::string _name;
    unsigned int _side;
    Cache _cache;
};

void decodeWithOpenJPEG(const std::string& path) {
    // The deleters release the stream and the codec also when a step throws.
    const std::shared_ptr<opj_stream_t> stream(
        opj_stream_create_default_file_stream(path.c_str(), true), opj_stream_destroy);
    // The files are bare codestreams without the JP2 boxes, which is why the J2K codec is chosen.
    const std::shared_ptr<opj_codec_t> codec(opj_create_decompress(OPJ_CODEC_J2K),
                                             opj_destroy_codec);
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    // opj_read_header allocates the image, and the caller has to destroy it.
    opj_image_t* image = nullptr;
    require(opj_setup_decoder(codec.get(), &parameters) &&
            opj_read_header(stream.get(), codec.get(), &image) &&
            opj_decode(codec.get(), stream.get(), image));
    opj_image_destroy(image);
}

// Takes the best of five rounds for each side separately, so the two times may come from different
// rounds. The callables return their own seconds, which lets a side keep its set-up out of the
// measurement. The first round is the initializer, hence the loop from 1.
bench::Timing best(const std::function<double()>& ours, const std::function<double()>& peer) {
    bench::Timing timing{ours(), peer()};
    for (int round = 1; round < kRounds; ++round) {
        timing = {std::min(timing.ours, ours()), std::min(timing.peer, peer())};
    }
    return timing;
}

void wholeImage(ImageServer& server, const std::string& name, const std::string& picture,
                const std::string& options) {
    const std::string file = name + ".j2k";
    server.makePicture(picture, "4096 4096");
    server.compress(picture, file, kLayout + options);
    CachedImage image(server, file, 4096);
    // OpenJPEG's time includes opening the file and reading its header; ours starts from a
    // connected client and a full cache.
    const auto timing =
        best([&] { return image.secondsToDecode(4096); },
             [&] { return bench::seconds([&] { decodeWithOpenJPEG(server.path(file)); }); });
    bench::report(name, timing.ratio(), "4096 x 4096: %.0f ms, OpenJPEG %.0f ms", 1e3 * timing.ours,
                  1e3 * timing.peer);
}

// Here both sides are our own decoder. If the cost depends only on the window and not on the image
// around it, the ratio is close to 1.
void window(ImageServer& server) {
    for (const std::string side : {"2048", "16384"}) {
        server.makePicture("square.pgm", side + " " + side + " 2048");
        server.compress("square.pgm", side + ".j2k", kLayout);
    }
    CachedImage small(server, "2048.j2k", 2048), huge(server, "16384.j2k", 16384);
    const auto timing =
        best([&] { return huge.secondsToDecode(512); }, [&] { return small.secondsToDecode(512); });
    bench::report("jpip-window", timing.ratio(),
                  "512 x 512 of 16384 x 16384: %.1f ms, of 2048 x 2048: %.1f ms", 1e3 * timing.ours,
                  1e3 * timing.peer);
}

}  // namespace

int main() {
    ImageServer server;
    wholeImage(server, "jpip", "grey.pgm", "");
    // Adds the irreversible transform and three quality layers, with compression ratios of 80, 40
    // and 20.
    wholeImage(server, "jpip-lossy", "colour.ppm", "-I -r 80,40,20");
    window(server);
}
