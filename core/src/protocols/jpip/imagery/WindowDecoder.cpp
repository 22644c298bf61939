/*
 * Decodes the part of a cached codestream that a view window shows, and has a converter make an
 * image of it. `decode` locates the window and goes through the tiles it touches; for each one
 * `decodeComponent` gathers wavelet coefficients from the precincts and inverts the wavelet, and
 * `finishDecode` puts the samples in their place in the planes. Precincts are kept between calls
 * in `_tiles`, so a later call decodes again only what has gained data or needs other layers. Kept
 * data depends on the headers it was read with, and is dropped when those change.
 */
#include "core/src/protocols/jpip/imagery/WindowDecoder.h"

#include <climits>
#include <new>

#include "core/src/codecs/jpeg2000/transforms/Transforms.h"
#include "libs/checks/Guarded.h"

namespace quarnel::protocols::jpip {

namespace {

using namespace codecs::jpeg2000;

unsigned int depthOf(const MainHeader& main, unsigned int component) {
    // The low seven bits hold the depth less one, and the top bit the sign: 0x87 is signed with 8
    // bits.
    return (main.getComponentPrecision(component) & 0x7F) + 1;
}

bool isSigned(const MainHeader& main, unsigned int component) {
    return main.getComponentPrecision(component) & 0x80;
}

bool hasComponentTransform(const MainHeader& main, const TilePartHeader& tile) {
    return tile.getMultipleComponentTransform() && main.getNumberOfComponents() >= 3;
}

/// False for what would come out wrong: packed packet headers, the extensions of later parts of the
/// standard, and components that lack the resolution or the step sizes for it.
bool isDecodable(const MainHeader& main, const TilePartHeader& tile, unsigned int reduction) {
    constexpr unsigned int kExtensions = 0xC000, kOtherBlockCoders = 0xC0, kMaximumDepth = 31;
    if (main.hasPPM() || tile.hasPPT() || main.getCapabilities() & kExtensions) return false;
    for (unsigned int component = 0; component < main.getNumberOfComponents(); ++component) {
        const unsigned int levels = tile.getNumberOfDecompositionLevels(component);
        if (levels < reduction ||
            tile.getQuantizationExponents(component).size() <= 3 * (levels - reduction) ||
            tile.getCodeBlockStyle(component) & kOtherBlockCoders ||
            depthOf(main, component) > kMaximumDepth ||
            precinctCells(tile, component, levels - reduction).count() > UINT_MAX) {
            return false;
        }
    }
    // The first three components are transformed back together, with the transform of component 0,
    // so they have to agree on it.
    return !hasComponentTransform(main, tile) || (tile.getTransform(1) == tile.getTransform(0) &&
                                                  tile.getTransform(2) == tile.getTransform(0));
}

bool isAffordable(const MainHeader& main, const Area& area) {
    // Dividing the limit avoids a product over the components that could overflow.
    return area.count() <= WindowDecoder::kMaximumSamples / main.getNumberOfComponents();
}

}  // namespace

const MainHeader* WindowDecoder::mainHeader() {
    if (Bytes bin = _source.mainHeader(); bin != _mainHeaderBin) {
        // The kept precincts were made with the old main header, so they go before it is replaced.
        _tiles.clear();
        readMainHeader(_main, bin);
        // Also remembered when it could not be read, so that the same bytes are not parsed again.
        _mainHeaderBin = std::move(bin);
    }
    return _main.isValid() ? &_main : nullptr;
}

bool WindowDecoder::decode(Image& image, unsigned int layers, const Size& fullSize,
                           const ViewWindow& view, ComponentConverter& converter) {
    return checks::guarded([&] {
        // `mainHeader` has to run first, as it brings `_main` up to date for everything that
        // follows.
        const auto window = mainHeader() ? locateWindow(_main, fullSize, view) : std::nullopt;
        if (!window || !isAffordable(_main, window->samples)) return false;
        std::vector<Plane> planes(_main.getNumberOfComponents());
        const std::int64_t across = tileCells(_main, imageArea(_main)).width();
        for (std::int64_t row = window->tiles.y0; row < window->tiles.y1; ++row) {
            for (std::int64_t column = window->tiles.x0; column < window->tiles.x1; ++column) {
                // Tiles are numbered row by row: with 5 across, row 2 and column 1 give tile 11.
                if (!decodeTile(planes, row * across + column, layers, *window)) return false;
            }
        }
        return writeImage(image, planes, window->samples, converter);
    });
}

bool WindowDecoder::decodeTile(std::vector<Plane>& planes, unsigned int tile, unsigned int layers,
                               const WindowGeometry& window) {
    TileJob job{.kept = _tiles[tile], .reduction = window.reduction};
    // A tile's header may arrive after precincts, and change how they read.
    if (Bytes bin = _source.tileHeader(tile); bin != job.kept.headerBin) {
        // Replaces the whole entry, and so forgets the tile's precincts. A tile without a header
        // bin compares equal to a new entry, and is read with the main header's settings.
        job.kept = {std::move(bin)};
    }
    if (!readTileHeader(job.header, job.kept.headerBin, _main, tile) ||
        !isDecodable(_main, job.header, job.reduction)) {
        return false;
    }
    // 0 asks for all layers, and a larger number than the tile has is cut down to it.
    job.layers = std::min(layers == 0 ? UINT_MAX : layers, job.header.getNumberOfLayers());
    job.window = window.samples;
    job.share = shareOfTile(window, _main, job.header);
    const Area stored = job.share.reduced(job.reduction);
    if (stored.empty()) return true;
    // The window was checked before, but the buffers cover the tile's whole share, which can be
    // much larger.
    if (!isAffordable(_main, stored)) return false;

    std::vector<Plane> samples(planes.size());
    Plane scratch;
    for (unsigned int component = 0; component < samples.size(); ++component) {
        if (!decodeComponent(samples[component], scratch, job, component)) return false;
    }
    finishDecode(planes, samples, job, window.samples);
    return true;
}

bool WindowDecoder::decodeComponent(Plane& samples, Plane& scratch, const TileJob& job,
                                    unsigned int component) {
    const Area stored = job.share.reduced(job.reduction);
    // Coefficients that no precinct delivers stay 0, which costs detail but does not stop the
    // decoding.
    assignZeros(samples, stored.count());
    const unsigned int levels = job.header.getNumberOfDecompositionLevels(component);
    std::vector<Area> areas;
    // `write` gets the size of the resolution below the precinct's own, so this is updated only
    // after the loops over the precincts.
    Size lowerSize;
    // Adding the reduction, rather than subtracting it from the levels, keeps the comparison free
    // of wrapping. 5 levels and a reduction of 2 give resolutions 0 to 3.
    for (unsigned int resolution = 0; resolution + job.reduction <= levels; ++resolution) {
        const Area area = areas.emplace_back(job.share.reduced(levels - resolution));
        const Area all = precinctCells(job.header, component, resolution);
        // The window is already in reduced samples, so it takes fewer halvings than the share:
        // with 5 levels, a reduction of 2 and resolution 1, it takes 2 and the share 4.
        const Area shown = job.window.reduced(levels - resolution - job.reduction);
        // The wavelet filters also draw on neighbours, so the window is widened by `kReach` before
        // the precincts are chosen. Those outside are not even looked up.
        const Area touched = (shown.grown(kReach) & area)
                                 .cells(job.header.getPrecinctExponents(component, resolution));
        const PrecinctIDs ids(_main, job.header, component, resolution);
        for (std::int64_t row = touched.y0; row < touched.y1; ++row) {
            for (std::int64_t column = touched.x0; column < touched.x1; ++column) {
                // Counted in the grid of the whole tile, not in the touched part. If the grid
                // starts at column 2 and row 0 and is 4 wide, the cell at column 3 of row 1 is
                // number 4 + 1 = 5.
                const unsigned int number = (row - all.y0) * all.width() + (column - all.x0);
                const Precinct* precinct =
                    getPrecinct(job, component, resolution, number, ids[number]);
                if (!precinct) continue;
                // Damaged packets decode as far as they go. This is a coding beyond our limits.
                if (!precinct->isDecoded()) return false;
                precinct->write(samples.data(), stored.width(), job.share.upperLeft<int>(),
                                job.share.lowerRight<int>(), lowerSize, job.header);
            }
        }
        lowerSize = Size(area.x1 - area.x0, area.y1 - area.y0);  // One of them may be 0.
    }
    inverseWavelet(samples, scratch, areas, job.header.getTransform(component));
    return true;
}

const Precinct* WindowDecoder::getPrecinct(const TileJob& job, unsigned int component,
                                           unsigned int resolution, unsigned int number,
                                           std::uint64_t id) {
    auto& precincts = job.kept.precincts;
    auto found = precincts.find(id);
    if (found != precincts.end()) {
        // Only the absurd counts of a damaged header can give two precincts one identifier.
        const Precinct& precinct = found->second.precinct;
        if (precinct.getComponent() != component || precinct.getResolution() != resolution) {
            return nullptr;
        }
        // With all wanted layers read, more bytes would change nothing, so the cache is not asked.
        if (found->second.layers == job.layers && precinct.getLayersRead() == job.layers) {
            return &precinct;
        }
    }
    if (!_source.precinct(_packets, id)) return nullptr;
    if (found == precincts.end()) {
        found =
            precincts.emplace(id, KeptPrecinct{{_main, job.header, component, resolution, number}})
                .first;
    }

    auto& [precinct, layers, binLength] = found->second;
    // A changed length shows that the bin has received more data. Reading then starts over from
    // the first packet, since `_packets` holds the bin from its beginning.
    if (layers != job.layers || binLength != _packets.getLength()) {
        layers = job.layers;
        binLength = _packets.getLength();
        precinct.reset();
        while (precinct.getLayersRead() < layers && precinct.read(_packets)) {
        }
        // The entry stays, with its layers and length noted, so the same data is not decoded again
        // in vain.
        if (!precinct.decode()) precinct.reset();
    }
    return &precinct;
}

void WindowDecoder::finishDecode(std::vector<Plane>& planes, std::vector<Plane>& samples,
                                 const TileJob& job, const Area& window) const {
    // Has to come before the samples are finished, as it works on the three components together.
    if (hasComponentTransform(_main, job.header)) {
        inverseComponentTransform(samples[0].data(), samples[1].data(), samples[2].data(),
                                  samples[0].size(), job.header.getTransform(0));
    }
    const Area stored = job.share.reduced(job.reduction);
    const Area shown = stored & window;
    for (unsigned int component = 0; component < planes.size(); ++component) {
        // Taken before the swap, which moves the samples to the plane without changing their
        // address.
        const int* from = samples[component].data();
        Plane& plane = planes[component];
        // Finishing in place works because a sample's new position is not behind its old one. With
        // 100 samples stored per row and a window 40 wide from column 10, row 1 is read from 110
        // and written to 40.
        if (shown == window) plane.swap(samples[component]);  // which then is finished in place
        if (plane.empty()) assignZeros(plane, window.count());
        for (std::int64_t y = shown.y0; y < shown.y0 + shown.height(); ++y) {
            finishSamples(&plane[(y - window.y0) * window.width() + (shown.x0 - window.x0)],
                          from + (y - stored.y0) * stored.width() + (shown.x0 - stored.x0),
                          shown.width(), job.header.getTransform(component),
                          depthOf(_main, component), isSigned(_main, component));
        }
    }
}

bool WindowDecoder::writeImage(Image& image, std::vector<Plane>& planes, const Area& window,
                               ComponentConverter& converter) const {
    std::list<int*> samples;
    std::list<bool> signs;
    std::list<unsigned int> depths;
    for (unsigned int component = 0; component < planes.size(); ++component) {
        // A plane that was swapped in can be longer than the window. It is cut before its address
        // is taken, as resizing may move it.
        planes[component].resize(window.count());
        samples.push_back(planes[component].data());
        signs.push_back(isSigned(_main, component));
        depths.push_back(depthOf(_main, component));
    }
    return converter.convert(image, window.size(), samples, signs, depths);
}

}  // namespace quarnel::protocols::jpip
