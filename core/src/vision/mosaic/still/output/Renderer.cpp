/*
 * Renders one job into its target. `Renderer::run` probes the pixel format, places a grid of cells
 * for each image on the ground plane, drops the cells near the horizon and, for a georegistered
 * cluster, moves the rest to a grid of degrees. The layout then moves them once more, into mosaic
 * pixels, before tiles are rendered and handed to the target. The cells in `_plan` are changed in
 * place, so the steps must keep this order. An abort is not reported as a failure of its own;
 * callers ask the context.
 */
#include "core/src/vision/mosaic/still/output/Renderer.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <cmath>
#include <optional>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/output/Ground.h"
#include "core/src/vision/mosaic/still/output/TileRenderer.h"

namespace quarnel::vision::sim {
namespace {

using Facade = StillImageMosaicker;

constexpr double kLongestSide = 1 << 20;
/// How much larger a cell may be than the finest one. Nearer to the horizon, a few smeared pixels
/// would make the mosaic immense.
constexpr double kCoarsestCell = 50;
/// A cell needs four distinct corners.
constexpr int kShortestImageSide = 2 * kCellsPerSide;

/// Degrees, laid out flat in about metres: x to the east and y to the north of a georegistered
/// cluster's origin. GeoTIFF and KML place their pixels by them, while its plane bends off by tens
/// of metres within a few kilometres.
class DegreeGrid {
public:
    // The members are initialised in the order of their declaration, and `locate` needs the first
    // three. `_metresPerDegree` comes from a step of 100 along each axis: if that changes the
    // latitude by 0.0009 degrees, a degree is about 111,111 metres.
    DegreeGrid(const ClusterGeometry& geometry, const gis::Geodesy* geodesy)
        : _geometry(geometry),
          _geodesy(geodesy),
          _toGround(makePlaneMatrix(geometry.plane)),
          _origin(locate({0, 0})) {
        constexpr double kStep = 100;
        _metresPerDegree = {kStep / getOffset({kStep, 0}).x(), kStep / getOffset({0, kStep}).y()};
    }

    tnl_vector_2 fromPlane(const tnl_vector_2& point) const {
        return getOffset(point).cwiseProduct(_metresPerDegree);
    }
    /// Longitude and latitude. Across the antimeridian, longitudes go beyond 180 degrees.
    tnl_vector_2 toDegrees(const tnl_vector_2& point) const {
        // Undoes `fromPlane` but does not wrap the longitude, so the eastern edge stays greater
        // than the western one.
        return _origin + point.cwiseQuotient(_metresPerDegree);
    }

private:
    tnl_vector_2 locate(const tnl_vector_2& point) const {
        const auto place = toGeodetic(_geometry, _toGround * point.homogeneous(), _geodesy);
        return {place.getLongitude(), place.getLatitude()};
    }
    tnl_vector_2 getOffset(const tnl_vector_2& point) const {
        const tnl_vector_2 offset = locate(point) - _origin;
        // Takes the short way round: from 179.9 to -179.9 the difference of -359.8 becomes 0.2.
        return {std::remainder(offset.x(), 360), offset.y()};
    }

    const ClusterGeometry& _geometry;
    const gis::Geodesy* _geodesy;
    tnl_matrix_fixed<4, 3> _toGround;
    tnl_vector_2 _origin;
    tnl_vector_2 _metresPerDegree;
};

// Works for one job: `_plan` and `_layout` are filled step by step by `run` and are not reset.
class Renderer {
public:
    Renderer(const RenderJob& job, RenderTarget& target, StageContext& context)
        : _job(job), _target(target), _context(context), _log{context, "render", "Renderer"} {}

    Result run() {
        const PixelFormat format = probe();
        if (!_target.accepts(format)) {
            _log.error("Bad output format");
            return Facade::UNSUPPORTED_IMAGE_FORMAT;
        }
        placeOnPlane();
        dropCellsAtTheHorizon();
        if (_job.cluster.georegistered) {
            _grid.emplace(_job.cluster.geometry, _job.geodesy);
            // From here on the cells are measured in the metres of the degree grid, and `layOut`
            // takes the resolution from these.
            moveCells([&](const tnl_vector_2& corner) { return _grid->fromPlane(corner); });
        }
        if (_context.isAborted()) return Facade::SUCCESS;
        layOut();
        try {
            if (!allocate(format)) return reportTooLarge();
            if (_grid) setExtent();
            // The image type must match the format that the target was allocated with; formats
            // other than the two named use unsigned short pixels.
            const bool written = format == PixelFormat::Colour24 ? writeTiles<tic_colour_image>()
                                 : format == PixelFormat::Grey8  ? writeTiles<tic_grey_image>()
                                                                 : writeTiles<tic_ushort_image>();
            // `writeTiles` gives false both for an abort and for a target that fails, so the
            // context tells them apart.
            return written || _context.isAborted() ? Facade::SUCCESS
                                                   : Facade::INVALID_MOSAIC_FOLDER;
        } catch (const std::exception& problem) {  // OpenCV has its own for a lack of memory.
            _log.error(problem.what());
            return reportTooLarge();
        }
    }

private:
    PixelFormat probe() {
        ImageFile file;
        const auto loads = [&](const RenderJob::View& view) {
            return std::min(view.size.width, view.size.height) >= kShortestImageSide &&
                   file.load(view.path);
        };
        // Stops at the first view that is large enough and loads, so `file` still holds it below
        // and its format stands for the whole mosaic.
        if (std::ranges::none_of(_job.views, loads)) return PixelFormat::Invalid;
        return file.format();
    }

    void placeOnPlane() {
        const auto lacksCorners = [](const RenderJob::View& view) {
            return !lensCoversImage(view.size.width, view.size.height, view.radialCoefficient);
        };
        if (std::ranges::any_of(_job.views, lacksCorners)) {
            _log.warning("Leaving out the images' corners, which the lens model does not reach");
        }
        for (const RenderJob::View& view : _job.views) {
            const auto [width, height] = view.size;
            // The plane matrix takes points of the plane into space and the camera takes those to
            // pixels, so their product is a 3 x 3 matrix from plane to pixels, and its inverse
            // leads from pixels to the ground.
            const tnl_matrix_3x3 toPlane =
                (view.camera * makePlaneMatrix(_job.cluster.geometry.plane)).inverse();
            _plan.images.push_back({view.path, view.size, view.gain, view.falloff,
                                    makeCellGrid(width, height, toPlane,
                                                 makeLens(width, height, view.radialCoefficient))});
            // The image stays in the plan without cells, and the others are still rendered.
            if (_plan.images.back().cells.empty()) {
                _log.error("Leaving out the image " + view.path + " : it does not see the ground");
            }
        }
    }

    void dropCellsAtTheHorizon() {
        // Taken over all images, so that one measure holds for the mosaic: if the finest cell has
        // an extent of 2, cells above 100 go.
        double finest = std::numeric_limits<double>::infinity();
        for (const PlacedImage& image : _plan.images) {
            for (const Cell& cell : image.cells) finest = std::min(finest, cell.getExtent());
        }
        for (PlacedImage& image : _plan.images) {
            std::erase_if(image.cells, [&](const Cell& cell) {
                return cell.getExtent() > kCoarsestCell * finest;
            });
        }
    }

    template <class Map>
    void moveCells(const Map& map) {
        for (PlacedImage& image : _plan.images) {
            for (Cell& cell : image.cells) {
                for (tnl_vector_2& corner : cell.destination) corner = map(corner);
            }
        }
    }

    /// Moves the cells into the mosaic.
    void layOut() {
        std::vector<Cell> cells;
        double finestResolution = 0;
        for (const PlacedImage& image : _plan.images) {
            cells.insert(cells.end(), image.cells.begin(), image.cells.end());
            // The diagonal of a cell in source pixels: 40 by 30 gives 50, and with an extent of 5
            // that is 10 pixels for each unit.
            const double diagonal =
                std::hypot(image.size.width / kCellsPerSide, image.size.height / kCellsPerSide);
            for (const Cell& cell : image.cells) {
                finestResolution = std::max(finestResolution, diagonal / cell.getExtent());
            }
        }
        _layout = layOutMosaic(cells, finestResolution, _job.layout);
        moveCells([&](const tnl_vector_2& corner) -> tnl_vector_2 {
            return (_layout.planeToMosaic * corner.homogeneous()).hnormalized();
        });
    }

    bool allocate(PixelFormat format) {
        const auto fits = [](double side) { return side >= 1 && side <= kLongestSide; };
        // Comparisons with a value that is not a number are false, so such sides are refused too.
        // The test must come before the casts, which are undefined for values beyond an int.
        if (!fits(_layout.width) || !fits(_layout.height)) return false;
        _plan.width = static_cast<int>(_layout.width);
        _plan.height = static_cast<int>(_layout.height);
        _plan.levelCurves = _job.levelCurves;
        if (!_target.allocate(_plan.width, _plan.height, format)) return false;
        _log.info(formatText("Dimensions %i x %i pixels", _plan.width, _plan.height));
        return true;
    }

    Result reportTooLarge() const {
        _log.error(formatText("Out of memory attempting %.0f x %.0f mosaic!", _layout.width,
                              _layout.height));
        return Facade::OUT_OF_MEMORY;
    }

    /// From the outer edges of the pixels, whose centres are whole numbers.
    void setExtent() {
        const tnl_matrix_3x3 toGrid = _layout.planeToMosaic.inverse();
        // A mosaic 100 pixels wide has centres from 0 to 99, so its edges lie at -0.5 and 99.5.
        // Two corners suffice only because a georegistered mosaic is not turned.
        const auto locate = [&](double x, double y) {
            return _grid->toDegrees((toGrid * tnl_vector_3(x - 0.5, y - 0.5, 1)).hnormalized());
        };
        const tnl_vector_2 northWest = locate(0, 0);
        const tnl_vector_2 southEast = locate(_layout.width, _layout.height);
        const double north = northWest.y(), south = southEast.y();
        const double east = southEast.x(), west = northWest.x();
        _target.setExtent(north, south, east, west);
        _log.info(
            formatText("LatLon (%15.11f %15.11f) -> (%15.11f %15.11f)", north, west, south, east));
    }

    template <class Image>
    bool writeTiles() {
        TileRenderer<Image> renderer(_plan, _context);
        const int total = _plan.getTileCount();
        reportProgress(0);
        for (int index = 0; index < total && !_context.isAborted(); ++index) {
            _log.info(formatText("Rendering macro-tile %i of %i", index + 1, total));
            const Image tile = renderer.renderTile(index);
            const tic_rectangle<int> box = _plan.getTileBox(index);
            // The abort is asked for again after the rendering, so that a tile it may have cut
            // short is not written.
            if (_context.isAborted() || !_target.writeTile(tile, box.x0, box.y0)) return false;
            reportProgress((index + 1.0) / total);
        }
        if (_context.isAborted() || !_target.finish()) return false;
        reportProgress(1);
        return true;
    }

    void reportProgress(double done) {
        // A job from 0.25 to 0.5 that is half done reports 0.375.
        _context.setProgress(std::lerp(_job.progressStart, _job.progressEnd, done));
    }

    const RenderJob& _job;
    RenderTarget& _target;
    StageContext& _context;
    StageLog _log;
    std::optional<DegreeGrid> _grid;  ///< Of a georegistered cluster.
    MosaicLayout _layout;
    MosaicPlan _plan;
};

}  // namespace

Result render(const RenderJob& job, RenderTarget& target, StageContext& context) {
    return Renderer(job, target, context).run();
}

}  // namespace quarnel::vision::sim
