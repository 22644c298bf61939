/*
 * Checks and stores the settings of a JPEG 2000 encoder, then encodes images of the one size they
 * name. `initialize` succeeds once and changes nothing when it refuses. `encode` converts the
 * image if its colour space differs, and lets `compress` read the settings back from this object.
 */
#include "quarnel/thirdparty/mainconcept/jpeg2000/Encoder.h"

#include <algorithm>

#include "libs/checks/Guarded.h"
#include "plugins/j2kencoder/Compression.h"

namespace quarnel::thirdparty::mainconcept::jpeg2000 {
namespace {

// The lower bound is the same for both sides, while the upper one may differ.
bool isWithin(const Size& size, unsigned int least, const Size& most) {
    return size.getWidth() >= least && size.getWidth() <= most.getWidth() &&
           size.getHeight() >= least && size.getHeight() <= most.getHeight();
}

bool areLayerRates(const std::list<double>& rates) {
    return !rates.empty() && rates.size() <= 6 &&
           std::ranges::all_of(rates, [](double rate) { return rate > 0 && rate <= 100; });
}

}  // namespace

bool Encoder::initialize(const Size& size, Image::ColorSpaceEnum colorSpace) {
    // Settings not given here keep the values the members already hold.
    return initialize(size, colorSpace, _codeBlockSize, _precinctSize, _dwtLevels, _layerRates,
                      _progressionOrder, _streamType, _dwtType, _multipleThreads);
}

bool Encoder::initialize(const Size& size, Image::ColorSpaceEnum colorSpace,
                         const Size& codeBlockSize, const Size& precinctSize,
                         unsigned int dwtLevels, const std::list<double>& layerRates,
                         ProgressionOrderEnum progressionOrder, StreamTypeEnum streamType,
                         DWTTypeEnum dwtType, bool multipleThreads) {
    // Block and precinct sizes are exponents: blocks are 32 or 64 on a side, precincts 128 or 256,
    // or the default of 15 by 15. The colour space test relies on the order of the enum.
    const bool valid = isWithin(size, 1, {4096, 2160}) && colorSpace >= Image::BGR24 &&
                       colorSpace <= Image::BGRA32 && isWithin(codeBlockSize, 5, {6, 6}) &&
                       (isWithin(precinctSize, 7, {8, 8}) || precinctSize == Size(15, 15)) &&
                       dwtLevels >= 1 && dwtLevels <= 6 && areLayerRates(layerRates);
    if (_initialized || !valid) return false;

    _size = size;
    _colorSpace = colorSpace;
    _codeBlockSize = codeBlockSize;
    _precinctSize = precinctSize;
    _dwtLevels = dwtLevels;
    _layerRates = layerRates;
    _progressionOrder = progressionOrder;
    _streamType = streamType;
    _dwtType = dwtType;
    _multipleThreads = multipleThreads;
    _initialized = true;
    return true;
}

bool Encoder::encode(Buffer& out, const Image& image) {
    if (!_initialized || image.getSize() != _size || !image.getBaseAddress()) return false;
    const bool suits = image.getColorSpace() == _colorSpace;
    // The staging image is used only when the colour space differs; otherwise the caller's image
    // is compressed directly.
    if (!suits && !image.convert(_staging, _colorSpace)) return false;
    return checks::guarded([&] {
        const plugins::Bytes stream = compress(suits ? image : _staging, *this);
        // An empty stream means that compression failed, and `out` is then not written to.
        return !stream.empty() && plugins::writeBytes(out, stream);
    });
}

}  // namespace quarnel::thirdparty::mainconcept::jpeg2000
