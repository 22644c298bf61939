// Turns the video of a transport stream file into pictures of the ground. Where its KLV tells what
// the frames show, the pictures are north up and get world files.

#include <quarnel/vision/BatchVideoMosaicker.h>
#include <quarnel/vision/BatchVideoMosaickerListener.h>

#include <algorithm>
#include <deque>
#include <filesystem>
#include <iostream>
#include <string>
#include <utility>
#include <vector>

#include "Footprints.h"
#include "Output.h"
#include "Require.h"
#include "StatusLine.h"
#include "Ticks.h"

using namespace quarnel;
using vision::BatchVideoMosaicker;

namespace {

/// Shows the stage and its progress, warns of lost frames, and remembers why a run has failed.
class Observer : public vision::BatchVideoMosaickerListener {
public:
    void message(const std::string& text) override {
        // The stage is kept for progress(), which is given only a fraction.
        if (text.starts_with("Phase")) _stage = text;
        if (text.find("ERROR") != text.npos) _lastError = text;
        const auto has = [&](const char* words) { return text.find(words) != text.npos; };
        if (has("Left out") || has("Uncertain") || has("WARNING") ||
            text.ends_with("seek failed")) {
            warn(text);
        }
    }
    void progress(double fraction) override {
        // Cut off, not rounded, so 0.996 still shows 99%.
        _status.show(_stage + ", " + std::to_string(static_cast<int>(100 * fraction)) + '%');
    }
    void finishedStage() override { _status.show(""); }

    void warn(const std::string& text) {
        // Drops a text only if it equals the one just before it: A, A, B, A prints A, B, A.
        if (std::exchange(_lastWarning, text) == text) return;
        _status.show("");
        std::cerr << "mosaic_video: " << text << '\n';
    }

    std::string explain(BatchVideoMosaicker::ResultEnum result) const {
        // This case gets words of its own; any other failure shows the result as a number,
        // followed by the last error text, if there was one.
        if (_lastError.ends_with("No tracking data")) return "no two frames could be registered";
        return "mosaicking failed with result " + std::to_string(result) + ". " + _lastError;
    }

private:
    StatusLine _status;
    std::string _stage;
    std::string _lastError;
    std::string _lastWarning;
};

/// The mosaicker leaves its results for the caller to delete.
struct Mosaics : std::vector<vision::Mosaic*> {
    // Owns what its pointers lead to. A mosaic may therefore stand in one `Mosaics` only, and the
    // list is passed by reference, since a copy would delete the same mosaics again.
    ~Mosaics() {
        for (const vision::Mosaic* mosaic : *this) delete mosaic;
    }
};

void setFootprints(BatchVideoMosaicker& mosaicker, const Footprints& footprints) {
    // A deque leaves its elements in place as it grows, so the pointers in `list` stay valid. A
    // vector would move them.
    std::deque<gis::CameraMetadata> cameras;
    BatchVideoMosaicker::MetadataList list;
    for (const auto& [timestamp, corners] : footprints) {
        gis::CameraMetadata& camera = cameras.emplace_back();
        // The corners run clockwise from the upper left.
        camera.setImageUpperLeft(corners[0]);
        camera.setImageUpperRight(corners[1]);
        camera.setImageLowerRight(corners[2]);
        camera.setImageLowerLeft(corners[3]);
        list.emplace_back(&camera, timestamp);
    }
    if (mosaicker.setMetadata(&list, false) != BatchVideoMosaicker::SUCCESS) throw std::bad_alloc();
}

// One mosaic alone has to cover the whole stretch. For a stretch from 0 to 100, mosaics from 0 to
// 50 and from 50 to 100 do not count, though they cover it together.
bool isShownBy(const Mosaics& mosaics, const vision::Mosaic& stretch) {
    return std::ranges::any_of(mosaics, [&](const vision::Mosaic* mosaic) {
        return mosaic->getStartTimestamp() <= stretch.getStartTimestamp() &&
               mosaic->getEndTimestamp() >= stretch.getEndTimestamp();
    });
}

/// The mosaicker leaves out what it cannot place: where KLV is missing, or looks over the horizon.
/// This adds plain mosaics of those stretches.
BatchVideoMosaicker::ResultEnum addUnplaced(BatchVideoMosaicker& mosaicker, Mosaics& placed) {
    Mosaics plain;
    mosaicker.setMetadata(nullptr, false);
    const auto result = mosaicker.renderMosaics(plain);
    // Moves the stretches that are already shown to the front and returns the others, in the order
    // in which they were rendered.
    const auto wanted = std::ranges::stable_partition(
        plain, [&](const vision::Mosaic* mosaic) { return isShownBy(placed, *mosaic); });
    placed.insert(placed.end(), wanted.begin(), wanted.end());
    // From here on `placed` alone owns the wanted mosaics. Those left in `plain` are deleted on
    // return.
    plain.erase(wanted.begin(), wanted.end());
    return result;
}

// Compares the summed length of the mosaics with that of the video. For a video of 60 s, 59.6 s
// are enough and 59.4 s are not.
bool showsAll(const Mosaics& mosaics, const vision::VideoSource& source) {
    constexpr double kSecondsLostAtEnds = 0.5;
    double ticks = 0;
    for (const vision::Mosaic* mosaic : mosaics) {
        ticks += mosaic->getEndTimestamp() - mosaic->getStartTimestamp();
    }
    // Without the first condition, a video shorter than half a second would count as shown even
    // with no mosaics, as its limit is below zero.
    return ticks > 0 && ticks / kTicksPerSecond > source.getDurationSeconds() - kSecondsLostAtEnds;
}

/// False if part of the video could not be read, and is missing from them.
bool makeMosaics(const std::string& input, Mosaics& mosaics) {
    FrameReader frames(input);
    vision::VideoSource& source = frames.source();
    // Has to be done before the mosaicker gets the source, because it reads from the same one and
    // rewinds it.
    const Footprints footprints = readFootprints(input, frames);

    // Declared before the mosaicker, which holds a pointer to it, and so destroyed after it.
    Observer observer;
    BatchVideoMosaicker mosaicker;
    mosaicker.initialize();
    mosaicker.setListener(&observer);
    require(mosaicker.setVideoSource(&source) == BatchVideoMosaicker::SUCCESS, input,
            "its video cannot be read");
    setFootprints(mosaicker, footprints);

    bool isWhole = true;
    // A file error is let through and only noted, so that what could be read still gets its
    // mosaics. Other failures throw.
    const auto check = [&](BatchVideoMosaicker::ResultEnum result) {
        const bool isPartial = result == BatchVideoMosaicker::FILE_ERROR;
        require(result == BatchVideoMosaicker::SUCCESS || isPartial, input,
                observer.explain(result).c_str());
        isWhole &= !isPartial;
    };
    const auto result = mosaicker.runAll(mosaics, 0, 0, false);
    // With footprints, a layout error is not final: showsAll() is false while there are no
    // mosaics, so addUnplaced() tries without the metadata, and its result is checked instead.
    const bool isUnplaced = result == BatchVideoMosaicker::LAYOUT_ERROR && !footprints.empty();
    if (!isUnplaced) check(result);
    if (const std::size_t placed = mosaics.size();
        !footprints.empty() && !showsAll(mosaics, source)) {
        check(addUnplaced(mosaicker, mosaics));
        // A second rendering that adds nothing new gives no cause for a warning.
        if (mosaics.size() > placed) observer.warn("the metadata does not place all of the video");
    }
    frames.skipToEnd();
    warn("mosaic_video", frames.describeRest());
    require(!mosaics.empty(), input, "its frames fit no plane");
    return isWhole;
}

void mosaicVideo(const std::string& input, const std::filesystem::path& directory) {
    checkInput(input);
    std::filesystem::create_directories(directory);
    Mosaics mosaics;
    const bool isWhole = makeMosaics(input, mosaics);
    // Made only now, because its constructor removes the pictures of the last run. A run that
    // fails before this leaves them in place.
    OutputFolder output(directory);
    for (vision::Mosaic* mosaic : mosaics) std::cout << output.save(*mosaic) << '\n';
    // Comes after the saving: an incomplete result is kept, but the program still ends with an
    // error.
    require(isWhole, input, "part of it could not be read, and is missing from the mosaics");
}

}  // namespace

int main(int argc, char** argv) {
    // An argument that starts with a dash is taken for an option, and there are none. Wrong usage
    // returns 2, a failed run 1.
    if (argc != 3 || argv[1][0] == '-') {
        std::cerr << "usage: mosaic_video FILE DIR\n";
        return 2;
    }
    try {
        mosaicVideo(argv[1], argv[2]);
    } catch (const std::exception& error) {
        std::cerr << "mosaic_video: " << error.what() << '\n';
        return 1;
    }
}
