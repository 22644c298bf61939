// Cached 256 x 256 JPEG tiles through one map client from four threads, against libjpeg reading the
// same files.

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>

// This needs <cstdio> first.
#include <jpeglib.h>

#include "benchmarks/support/Bench.h"
#include "quarnel/gis/maps/wms/WMSClient.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/http/ScriptedServer.h"

using namespace quarnel;

namespace {

constexpr int kTiles = 64;
constexpr int kThreads = 4;
constexpr int kPasses = 4;
constexpr unsigned int kSide = 256;

void getTile(gis::MapClient& client, Image& image, int index) {
    // A failed read would otherwise count as a very quick one, so it ends the run.
    if (client.getMapTile(&image, {0, index, 12}) != gis::MapClient::SUCCESS) std::abort();
}

/// With parts of an aerial photograph. The server is gone afterwards.
void fillCache(gis::WMSClient& client, const std::string& folder) {
    using Server = test::ScriptedServer;
    // Lives only until this function returns, so every later getTile has to be answered from the
    // folder, or it aborts.
    Server server;
    Image photograph, tile;
    if (!photograph.readJPEG("/usr/share/doc/opencv-doc/examples/data/aero1.jpg")) std::abort();
    client.setFormat(gis::MapClient::JPEG);
    client.initialize(folder, Server::kHost, "wms", server.port());
    for (int index = 0; index < kTiles; ++index) {
        Buffer buffer;
        std::string file;
        // Windows overlap, 8 to a row, 48 pixels apart across and 28 down. Index 63 starts at (7 *
        // 48, 7 * 28) = (336, 196), so the photograph must be at least 592 x 452 to fill them all.
        photograph.clip(tile, index % 8 * 48, index / 8 * 28, {kSide, kSide});
        tile.writeJPEG(buffer, Image::QUALITY_VERY_HIGH);
        buffer.read(file, buffer.getLength());
        // The reply must be in place before getTile sends its request.
        server.setScript(Server::sending(Server::reply("image/jpeg", file)));
        getTile(client, tile, index);
    }
}

void decodeWithLibjpeg(const std::string& path, std::vector<JSAMPLE>& pixels) {
    std::FILE* const file = std::fopen(path.c_str(), "rb");
    jpeg_error_mgr errors;
    jpeg_decompress_struct codec;
    codec.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&codec);
    jpeg_stdio_src(&codec, file);
    jpeg_read_header(&codec, TRUE);
    jpeg_start_decompress(&codec);
    // Three bytes a pixel, 196608 in all, which fits only a file of 256 x 256 with three
    // components. A thread passes the same vector each time, so only its first call allocates.
    pixels.resize(3 * kSide * kSide);
    while (codec.output_scanline < codec.output_height) {
        // Each call for one row moves output_scanline on, so the pointer is worked out afresh.
        JSAMPROW row = &pixels[3 * kSide * codec.output_scanline];
        jpeg_read_scanlines(&codec, &row, 1);
    }
    jpeg_finish_decompress(&codec);
    jpeg_destroy_decompress(&codec);
    std::fclose(file);
}

/// Every thread reads every tile into a `Target` of its own. Adds up the processor's seconds.
template <class Target, class Read>
void readAll(double& processorSeconds, Read read) {
    // The clock counts the processor time of the whole process: four threads that are busy for one
    // second add four.
    const std::clock_t start = std::clock();
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
        threads.emplace_back([&read] {
            Target target;
            // Each thread makes 4 * 64 = 256 reads, going through the indices in the same order as
            // the others.
            for (int count = 0; count < kPasses * kTiles; ++count) read(target, count % kTiles);
        });
    }
    // Destroying a jthread joins it. This must come before the clock is read again, and before
    // `read`, which the threads hold by reference, goes away.
    threads.clear();
    processorSeconds += static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

}  // namespace

int main() {
    const test::TemporaryDirectory folder;
    gis::WMSClient client;
    fillCache(client, folder.path());
    std::vector<std::string> files;
    // The order of a directory is unspecified, so index 5 may mean another tile here than in
    // getTile. That does not matter, as both sides go through the whole set.
    for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
        files.push_back(entry.path());
    }

    const auto ours = [&](Image& image, int index) { getTile(client, image, index); };
    const auto peer = [&](std::vector<JSAMPLE>& pixels, int index) {
        // With fewer than 64 files in the folder, at() throws rather than reading past the end.
        decodeWithLibjpeg(files.at(index), pixels);
    };
    // Both sums grow with each call that compare makes, so only their quotient is reported.
    double ourWork = 0, peerWork = 0;
    const bench::Timing timing =
        bench::compare([&] { readAll<Image>(ourWork, ours); },
                       [&] { readAll<std::vector<JSAMPLE>>(peerWork, peer); });
    // One call of readAll makes 4 * 4 * 64 = 1024 reads.
    constexpr double kReads = kThreads * kPasses * kTiles;
    bench::report("tiles", timing.ratio(),
                  "%.0f tiles/s, libjpeg %.0f tiles/s; %.2f by processor time",
                  kReads / timing.ours, kReads / timing.peer, peerWork / ourWork);
}
