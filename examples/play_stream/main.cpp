// Plays the video of a transport stream in a window, with the position of the camera below it.

#include <cmath>
#include <iomanip>
#include <iostream>
#include <optional>
#include <sstream>
#include <stdexcept>
#include <string>

#include "Arguments.h"
#include "Footprint.h"
#include "FrameReader.h"
#include "MetadataTrack.h"
#include "OutputFile.h"
#include "Pace.h"
#include "Require.h"
#include "Screen.h"
#include "Window.h"

using quarnel::Size;
using quarnel::display::WindowHandle;

namespace {

constexpr int kDecimals = 5;  // a metre

/// The frames of a file, from the first one on, each with its caption.
class Player {
public:
    // Decodes the first frame at once, so size() and draw() can be used right away. The next call
    // of next() moves on to the second frame, which is why the loops below draw before they
    // advance.
    Player(const std::string& path, const std::string& metadataPID)
        : _frames(path), _metadata(path, metadataPID) {
        require(_frames.next(), path, "no frame could be decoded");
        _frames.decoder().getAspectRatio(_aspectRatio);
    }

    bool next() { return _frames.next(); }
    const FrameReader& frames() const { return _frames; }
    const MetadataTrack& metadata() const { return _metadata; }
    double aspectRatio() const { return _aspectRatio; }
    /// With square pixels.
    Size size() const {
        const Size size = _frames.image().getSize();
        // Written this way round so that NaN is turned away along with zero and negative ratios.
        if (!(_aspectRatio > 0)) return size;
        // Keeps the height and fits the width to it: 720 x 576 at 16:9 becomes 1024 x 576.
        return Size(std::lround(size.getHeight() * _aspectRatio), size.getHeight());
    }

    void draw(Screen& screen) { screen.draw(_frames.image(), caption()); }

private:
    std::string caption() {
        const quarnel::gis::CameraMetadata* camera = _metadata.find(_frames.time());
        quarnel::gis::GeoCoordinate position;
        if (camera) camera->getCameraLocation(position);
        // An empty caption makes Screen::draw() leave out the label.
        if (!isKnown(position)) return {};
        std::ostringstream text;
        text << std::fixed << std::setprecision(kDecimals) << position.getLatitude() << ", "
             << position.getLongitude();
        return text.str();
    }

    FrameReader _frames;
    MetadataTrack _metadata;
    double _aspectRatio = 0;
};

// Draws each frame before waiting for its time, so that only show() is left to do when it is due.
void play(Player& player, const std::string& title) {
    Window window(title, player.size());
    Screen screen(window.handle(), window.size());
    screen.setAspectRatio(player.aspectRatio());
    Pace pace;
    do {
        // The user may have resized the window, which the update() calls since the last frame have
        // taken in.
        screen.setSize(window.size());
        player.draw(screen);
        // Returns without showing the frame, as the window is closed.
        if (!pace.waitFor(player.frames().time(), window)) return;
        screen.show();
    } while (window.update() && player.next());
}

// Which frame is the last is known only once next() fails, so each one is drawn over the one
// before, and the last is still there to be saved.
void saveLastFrame(Player& player, const std::string& path) {
    Screen screen(WindowHandle::offScreen(player.size()), player.size());
    screen.setAspectRatio(player.aspectRatio());
    do player.draw(screen);
    while (player.next());
    screen.save(path);
}

}  // namespace

int main(int argc, char** argv) {
    std::string file, metadataPID, picture;
    // Both options may be left out: without `--png` the video plays in a window, and with it no
    // window is opened.
    if (!readArguments({argv + 1, argv + argc}, file,
                       {{"--klv", &metadataPID}, {"--png", &picture}})) {
        std::cerr << "usage: play_stream FILE [--klv PID] [--png OUT]\n";
        return 2;
    }
    try {
        checkInput(file);
        std::optional<OutputFile> output;
        if (!picture.empty()) output.emplace(picture, file);
        Player player(file, metadataPID);
        if (picture.empty()) {
            play(player, file);
        } else {
            saveLastFrame(player, output->unfinishedPath());
            // Not reached if saving throws, so only a complete picture is finished.
            output->finish();
        }
        // These come last because they report on what has been read by then. They are also given
        // when the user closes the window early.
        warn("play_stream", player.metadata().describeOthers());
        warn("play_stream", player.frames().describeRest());
    } catch (const std::exception& error) {
        std::cerr << "play_stream: " << error.what() << '\n';
        return 1;
    }
}
