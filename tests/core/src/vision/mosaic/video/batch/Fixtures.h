/*
 * Gives the batch mosaicker tests a session that records what the mosaicker reports, and
 * footprints made from the known path of a pan. Session registers itself as its own listener while
 * it is constructed, so the callbacks of a run fill its public fields, and it deletes the mosaics
 * in its list at the end. Footprints turns pan positions into camera corners for tests that place
 * a mosaic on the map.
 */
#pragma once

#include <gmock/gmock.h>

#include <optional>

#include "quarnel/vision/BatchVideoMosaickerListener.h"
#include "quarnel/vision/Mosaic.h"
#include "tests/core/src/vision/mosaic/video/Pan.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

namespace quarnel::test {

using vision::BatchVideoMosaicker;
using enum BatchVideoMosaicker::ResultEnum;

/// A mosaicker that listens to itself, and owns what it makes.
struct Session : BatchVideoMosaicker, vision::BatchVideoMosaickerListener {
    Session(vision::VideoSource& source, const std::string& directory) {
        EXPECT_EQ(initialize(), SUCCESS);
        EXPECT_EQ(setListener(this), SUCCESS);
        EXPECT_EQ(setVideoSource(&source), SUCCESS);
        EXPECT_EQ(setIntermediateDirectory(directory), SUCCESS);
    }
    ~Session() override {
        for (const vision::Mosaic* mosaic : mosaics) delete mosaic;
    }

    void message(const std::string& text) override { lines.push_back(text); }
    void progress(double fraction) override {
        fractions.push_back(fraction);
        if (onProgress) onProgress();
    }
    void finishedStage() override {
        ++stagesFinished;
        if (onFinishedStage) onFinishedStage();
    }
    void finished(ResultEnum result) override { ending = result; }

    ResultEnum run() { return runAll(mosaics, 0, 0, false); }
    ResultEnum render() { return renderMosaics(mosaics); }

    /// The rows of the latest mosaic.
    std::vector<Bytes> raster() const {
        // With no mosaic yet, size() - 1 wraps to a huge index and at() throws instead of reading
        // past the end.
        const vision::Mosaic& mosaic = *mosaics.at(mosaics.size() - 1);
        std::vector<Bytes> rows;
        for (unsigned int y = 0; y < mosaic.getHeight(); ++y) {
            const unsigned char* row = mosaic.getBaseAddress() + y * mosaic.getStride();
            rows.emplace_back(row, row + 3 * mosaic.getWidth());
        }
        return rows;
    }

    std::vector<vision::Mosaic*> mosaics;
    std::vector<std::string> lines;
    std::vector<double> fractions;
    int stagesFinished = 0;
    // Empty until finished() is called, which tells a run that has not ended from one with any
    // result.
    std::optional<ResultEnum> ending;
    std::function<void()> onProgress, onFinishedStage;
};

/// The true corners of every third frame, with the photograph at 100,000 pixels to a degree, south
/// and east of the point where the equator meets 20 degrees east.
struct Footprints : BatchVideoMosaicker::MetadataList {
    Footprints(const Pan& pan, const std::function<std::uint64_t(int)>& timestampOf) {
        for (int frame = 0; frame < pan.frames; frame += 3) {
            const auto at = [origin = pan.path(frame)](int x, int y) {
                // For an origin of (100, 50), the corner (0, 0) becomes latitude -0.0005 and
                // longitude 20.001; y counts southwards, hence the minus sign.
                return gis::GeoCoordinate(-(origin.second + y) / 1e5,
                                          20 + (origin.first + x) / 1e5);
            };
            gis::CameraMetadata& camera = cameras.emplace_back();
            camera.setImageUpperLeft(at(0, 0));
            camera.setImageUpperRight(at(Pan::kWidth, 0));
            camera.setImageLowerRight(at(Pan::kWidth, Pan::kHeight));
            camera.setImageLowerLeft(at(0, Pan::kHeight));
            emplace_back(&camera, timestampOf(frame));
        }
    }

    // The base list is given pointers to these, and a std::list keeps its elements in place as it
    // grows; a vector could move them and leave the pointers dangling.
    std::list<gis::CameraMetadata> cameras;
};

}  // namespace quarnel::test
