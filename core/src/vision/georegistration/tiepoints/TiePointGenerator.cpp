/*
 * Ties pixels of a camera frame to places on the ground by matching the frame to a picture
 * synthesized from map data for the camera's pose. Once initialize has succeeded, registerImage
 * gives the engine its settings and the grey frame, renders a reference view and has the engine
 * relate the two by a homography. Without a match, it tries neighbouring views as far as _scan
 * allows. The engine, _synthesizer and _matched carry the outcome to getTiePoint, which leads a
 * pixel through the homography into the reference and from there to the ground.
 */
#include "quarnel/vision/TiePointGenerator.h"

#include <Eigen/Geometry>
#include <cmath>

#include "core/src/vision/georegistration/tiepoints/TiePointEngine.h"
#include "libs/checks/Guarded.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/gis/FourCorners.h"
#include "quarnel/gis/maps/MapClient.h"

namespace quarnel::vision {
namespace {

using gis::CameraMetadata;

/// A view beside the first, in fractions of the fields of view.
struct Neighbour {
    TiePointGenerator::ScanEnum scan;
    // Positive to the right. At 0.5 the view moves by half its width and still shares the other
    // half with the first.
    double right;
    double up;
};

// The order counts, as the scan stops at the first match: sideways, then down and up, then the
// diagonals with the lower ones first.
constexpr Neighbour kNeighbours[] = {
    {TiePointGenerator::SCAN_HORIZONTAL, 0.5, 0},  {TiePointGenerator::SCAN_HORIZONTAL, -0.5, 0},
    {TiePointGenerator::SCAN_VERTICAL, 0, -0.5},   {TiePointGenerator::SCAN_VERTICAL, 0, 0.5},
    {TiePointGenerator::SCAN_DIAGONAL, 0.5, -0.5}, {TiePointGenerator::SCAN_DIAGONAL, -0.5, -0.5},
    {TiePointGenerator::SCAN_DIAGONAL, -0.5, 0.5}, {TiePointGenerator::SCAN_DIAGONAL, 0.5, 0.5},
};

/// Those of a complete pose, in degrees.
struct Angles {
    explicit Angles(const CameraMetadata& camera) {
        camera.getCameraAzimuthAngle(azimuth);
        camera.getCameraElevationAngle(elevation);
        camera.getCameraRollAngle(roll);
        camera.getFOVHorizontal(horizontalFoV);
        camera.getFOVVertical(verticalFoV);
    }

    double azimuth = 0, elevation = 0, roll = 0, horizontalFoV = 0, verticalFoV = 0;
};

/// Gives a camera that leans over backwards the same boresight upright. True if it did.
bool foldElevation(CameraMetadata& camera) {
    const Angles angles(camera);
    if (std::abs(angles.elevation) <= 90) return false;
    // An elevation of 100 becomes 180 - 100 = 80 and one of -100 becomes -80, each with the
    // azimuth turned by half a circle. The picture then stands on its head, so the caller has to
    // turn the roll too.
    camera.setCameraElevationAngle(std::copysign(180, angles.elevation) - angles.elevation);
    camera.setCameraAzimuthAngle(angles.azimuth + 180);
    return true;
}

bool toUprightGrey(Image& grey, const Image& frame) {
    if (!frame.getBaseAddress()) return false;
    if (frame.getOrigin() == Image::TOP_LEFT) return frame.toGreyscale(grey);
    Image inverted;
    return frame.toGreyscale(inverted) && inverted.moveOrigin(grey, Image::TOP_LEFT);
}

// Lays frame and reference over each other as a chequerboard, so that lines broken at the edges of
// the squares betray a poor fit.
void drawOverlay(Image& overlay, const Image& frame, const Homography& frameToReference,
                 const Image& reference) {
    constexpr unsigned int kMargin = 8;
    constexpr unsigned int kSquare = 32;
    Image board;
    if (!board.setParameters(reference.getSize(), Image::GREYSCALE, Image::TOP_LEFT)) return;
    board.clear();
    if (Rectangle inner(0, 0, frame.getSize()); inner.shrink(kMargin)) {
        frame.insert(board, {0, 0, board.getSize()}, inner, frameToReference, false);
    }
    for (unsigned int y = 0; y < board.getHeight(); ++y) {
        for (unsigned int x = 0; x < board.getWidth(); ++x) {
            unsigned char grey = 0;
            board.getGrey(x, y, grey);
            // At (40, 10), 40 ^ 10 = 34 contains the bit 32, so the reference shows; at (40, 40)
            // the frame does. Where the frame left the board at 0, the reference fills in.
            if (grey == 0 || ((x ^ y) & kSquare)) reference.getGrey(x, y, grey);
            board.setGrey(x, y, grey);
        }
    }
    board.copy(overlay);
}

}  // namespace

TiePointGenerator::TiePointGenerator() = default;
TiePointGenerator::~TiePointGenerator() = default;

bool TiePointGenerator::initialize(gis::MapClient* mapClient, gis::Geodesy* geodesy) {
    _initialized = _matched = false;
    if (!mapClient || !mapClient->isInitialized() || !geodesy || !geodesy->usingGeoid()) {
        Logger::log("TiePointGenerator", "initialize",
                    "It takes an initialized map client and a geodesy with a geoid.");
        return false;
    }
    return checks::guarded([&] {
        if (!_engine) _engine = std::make_unique<TiePointEngine>();
        _synthesizer.initialize(mapClient, geodesy);
        _synthesizer.setGrayScale(true);
        _reference.clear();
        // Set last, so that an exception from the steps above leaves the generator uninitialized.
        return _initialized = true;
    });
}

TiePointGenerator::ResultEnum TiePointGenerator::registerImage(const Image& frame,
                                                               const CameraMetadata& metadata) {
    return checks::guarded([&] { return registerImage(nullptr, frame, metadata); }, FAILURE);
}

TiePointGenerator::ResultEnum TiePointGenerator::registerImage(Image& overlay, const Image& frame,
                                                               const CameraMetadata& metadata) {
    return checks::guarded([&] { return registerImage(&overlay, frame, metadata); }, FAILURE);
}

TiePointGenerator::ResultEnum TiePointGenerator::registerImage(Image* overlay, const Image& frame,
                                                               const CameraMetadata& metadata) {
    // Cleared before any return, so that a frame that fails cannot yield tie points from the one
    // before.
    _matched = false;
    if (!_initialized || !metadata.isCameraPoseSet() || !_errors.hasAnyErrors()) return NOT_READY;
    configureEngine();
    CameraMetadata search;
    if (!computeSettings(search, metadata)) return NOT_READY;

    Image grey;
    if (!toUprightGrey(grey, frame)) return FAILURE;
    const Angles angles(metadata);
    _engine->setVideoFrame(grey, angles.horizontalFoV, angles.verticalFoV);

    // SUCCESS says only that a reference was rendered and compared; whether it fits is in
    // _matched.
    if (const ResultEnum result = findMatch(search); result != SUCCESS) return result;
    if (!_matched && _scan != SCAN_NONE) scanNeighbours(search);
    // Drawn without a match as well, as the homography then belongs to the best attempt.
    if (Homography transform; overlay && getTransformHomography(transform)) {
        drawOverlay(*overlay, grey, transform, _reference);
    }
    return _matched ? SUCCESS : NO_MATCH;
}

// Runs for each frame, so that settings changed in between take effect with the next one.
void TiePointGenerator::configureEngine() {
    _engine->setSampleCount(_sampleCount);
    _engine->setSamplingReductionFactor(_samplingReduction);
    _engine->setDecimationLevels(_fineLevel, _coarseLevel);
    _engine->setIterationCount(_iterationCount);
    _engine->setPhase2RatioThreshold(_intermediateThreshold);
    _engine->setPyramidLevelRatioThreshold(_pyramidThreshold);
    _engine->setTryFlip(_tryFlip);
    _engine->setRunGradientDescent(_gradientDescent);
    _engine->setCameraErrors(
        _errors.getScaleFactorStandardDeviation(), _errors.getAzimuthStandardDeviation(),
        _errors.getElevationStandardDeviation(), _errors.getRollStandardDeviation());
}

// Derives the view to render from the reported pose: biases are added and the field of view is
// widened by the expected errors.
bool TiePointGenerator::computeSettings(CameraMetadata& search, const CameraMetadata& metadata) {
    const Angles given(metadata);
    search = metadata;
    search.setCameraAzimuthAngle(given.azimuth + _errors.getAzimuthBias());
    search.setCameraElevationAngle(given.elevation + _errors.getElevationBias());
    // The reference is rendered without roll; the engine gets the frame's roll, negated, as its
    // starting value instead.
    search.setCameraRollAngle(0);
    _engine->setInitialRoll(-(given.roll + _errors.getRollBias()));

    const double field = std::max(given.horizontalFoV, given.verticalFoV);
    if (!(field > 0)) return false;
    // All three are shares of the picture. With a field of 10 degrees, 1 degree of error in both
    // angles and 0.1 in scale, they combine to 0.173, and a horizontal field of 10 degrees grows
    // to 13.46 unless _maximumScaleFactor is lower.
    const double relativeError = std::hypot(_errors.getElevationStandardDeviation() / field,
                                            _errors.getAzimuthStandardDeviation() / field,
                                            _errors.getScaleFactorStandardDeviation());
    _referenceFoV = given.horizontalFoV * std::min(1 + 2 * relativeError, _maximumScaleFactor);
    const double aspect = static_cast<double>(_renderSize.getWidth()) / _renderSize.getHeight();
    search.setFOVHorizontal(_referenceFoV);
    // The vertical field follows from the shape of the rendered picture, not from that of the
    // frame.
    search.setFOVVertical(gis::FourCorners::getVerticalFoV(_referenceFoV, aspect));
    return true;
}

TiePointGenerator::ResultEnum TiePointGenerator::findMatch(CameraMetadata& search) {
    _reference.clear();
    switch (_synthesizer.synthesize(search, _reference, _renderSize)) {
        case ImageSynthesizer::SUCCESS: break;
        case ImageSynthesizer::FOOTPRINT_ERROR: return FOOTPRINT_ERROR;
        case ImageSynthesizer::MAP_ERROR: return MAP_ERROR;
        default: return FAILURE;
    }
    // Read after the rendering, so that the engine and _referenceFoV get the fields of view that
    // search holds by then.
    const Angles rendered(search);
    _referenceFoV = rendered.horizontalFoV;
    _engine->setReferenceImage(_reference, rendered.horizontalFoV, rendered.verticalFoV);
    _engine->run();
    _peakRatio = _engine->getPeakRatio();
    // A lower ratio is better, and one equal to the threshold is no match.
    _matched = _peakRatio < _ratioThreshold;
    return SUCCESS;
}

// Tries the views beside the first until one matches. Otherwise it puts back the reference and
// engine state with the lowest ratio.
void TiePointGenerator::scanNeighbours(CameraMetadata search) {
    if (foldElevation(search)) _engine->turnInitialRoll();
    const Angles angles(search);
    // This sum is the elevation at the middle of a view half a field higher: -30 degrees with a
    // field of 20 gives -20. Views further up are tried only if it stays below the horizon by the
    // tolerance.
    const bool mayLookUp =
        angles.elevation + angles.verticalFoV / 2 <= -DEFAULT_HORIZON_PROXIMITY_TOLERANCE;

    double bestRatio = 0;
    Image bestReference;
    const auto keepAsBest = [&] {
        bestRatio = _peakRatio;
        _reference.copy(bestReference);
        _engine->saveState();
    };
    // The first view is the one to beat, and saving it gives restoreState something to return to
    // if no neighbour is better.
    keepAsBest();
    for (const Neighbour& neighbour : kNeighbours) {
        if (!(_scan & neighbour.scan) || (neighbour.up > 0 && !mayLookUp)) continue;
        // Each shift starts from a new copy, so that shifts do not add up.
        CameraMetadata view = search;
        view.shiftFieldOfView(neighbour.right, neighbour.up);
        if (findMatch(view) != SUCCESS) continue;
        // Reference, engine and synthesizer now all belong to the matching view, which getTiePoint
        // relies on.
        if (_matched) return;
        if (_peakRatio < bestRatio) keepAsBest();
    }
    _peakRatio = bestRatio;
    bestReference.copy(_reference);
    _engine->restoreState();
}

bool TiePointGenerator::getTiePoint(gis::GeoCoordinate& ground, const Point<double>& pixel) const {
    constexpr double kLeastDivisor = 1e-5;
    if (!_matched) return false;
    const tnl_vector_3 mapped =
        _engine->getHomography() * tnl_vector_3(pixel.getX(), pixel.getY(), 1);
    // Close to 0 the division would throw the point far away. Written this way, the test also
    // turns down NaN.
    if (!(std::abs(mapped.z()) > kLeastDivisor)) return false;
    const tnl_vector_2 position = mapped.hnormalized();
    return _synthesizer.imageToGround(ground, Point<double>(position.x(), position.y()));
}

bool TiePointGenerator::getTiePoint(gis::GeoCoordinate& ground, const Point<int>& pixel) const {
    // Whole numbers name a pixel, whose middle lies half a pixel further: (10, 20) becomes (10.5,
    // 20.5).
    return getTiePoint(ground, Point<double>(pixel.getX() + 0.5, pixel.getY() + 0.5));
}

bool TiePointGenerator::getTransformHomography(Homography& transform) const {
    if (!_engine) return false;
    transform.setRealValues(_engine->getHomography().data(), 3, 3, Homography::ROW_MAJOR);
    return true;
}

double TiePointGenerator::getCorrelationPeak() const {
    return _engine ? _engine->getPeak() : -1;
}

void TiePointGenerator::setSamplingReductionFactor(double factor) {
    // Keeps the factor within 0.1 and 1. NaN fails the comparison and becomes 0.1.
    _samplingReduction = factor >= 0.1 ? std::min(factor, 1.0) : 0.1;
}

void TiePointGenerator::setPowerOfTwoDecimationLevels(int fine, int coarse) {
    _fineLevel = fine < 0 ? DEFAULT_FINE_DECIMATION_LEVEL : fine;
    // The coarse level is at least the fine one: 2 and 1 become 2 and 2.
    _coarseLevel = std::max(coarse, _fineLevel);
}

void TiePointGenerator::getPowerOfTwoDecimationLevels(int& fine, int& coarse) const {
    fine = _fineLevel;
    coarse = _coarseLevel;
}

}  // namespace quarnel::vision
