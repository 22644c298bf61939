#pragma once

#include <list>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/image/Image.h"

namespace quarnel::thirdparty::mainconcept::jpeg2000 {

/// Encodes images of one size, each as a whole JPEG 2000 stream. For one thread at a time.
class QUARNEL_API Encoder {
public:
    // In these three, any other value counts as 1.
    enum ProgressionOrderEnum : unsigned int { PROGRESSION_LRCP = 0, PROGRESSION_RLCP = 1 };
    enum StreamTypeEnum : unsigned int { STREAM_JP2 = 0, STREAM_CODESTREAM = 1 };
    enum DWTTypeEnum : unsigned int { DWT_REVERSIBLE_5_3 = 0, DWT_IRREVERSIBLE_9_7 = 1 };

    Encoder() = default;
    Encoder(const Encoder&) = delete;
    Encoder& operator=(const Encoder&) = delete;

    bool isInitialized() const { return _initialized; }
    /// Keeps the other settings as they are.
    bool initialize(const Size& size, Image::ColorSpaceEnum colorSpace);
    /// False when already initialised, or for a value outside these ranges:
    /// - `size`: up to 4096 x 2160;
    /// - `colorSpace`: `BGR24`, `BGR32`, or `BGRA32`, whose alpha is stored too;
    /// - `codeBlockSize`: base-2 exponents, each 5 or 6;
    /// - `precinctSize`: base-2 exponents, each 7 or 8, or both 15 for no precincts;
    /// - `dwtLevels`: 1 to 6; a tiny image gets as many as it can take;
    /// - `layerRates`: for 1 to 6 layers, the size of the stream up to that layer in per cent of
    ///   the raw samples. 100 keeps all data, which is lossless with the reversible wavelet.
    bool initialize(const Size& size, Image::ColorSpaceEnum colorSpace, const Size& codeBlockSize,
                    const Size& precinctSize, unsigned int dwtLevels,
                    const std::list<double>& layerRates, ProgressionOrderEnum progressionOrder,
                    StreamTypeEnum streamType, DWTTypeEnum dwtType, bool multipleThreads);

    /// `image` has the configured size, in any colour space. Appends nothing when it fails.
    bool encode(Buffer& out, const Image& image);
    /// Keeps the settings.
    void reset() { _initialized = false; }

    Size getSize() const { return _size; }
    Image::ColorSpaceEnum getColorSpace() const { return _colorSpace; }
    Size getCodeBlockSize() const { return _codeBlockSize; }
    Size getPrecinctSize() const { return _precinctSize; }
    unsigned int getNumberOfDWTLevels() const { return _dwtLevels; }
    std::list<double> getLayerRates() const { return _layerRates; }
    ProgressionOrderEnum getProgressionOrder() const { return _progressionOrder; }
    StreamTypeEnum getStreamType() const { return _streamType; }
    DWTTypeEnum getDWTType() const { return _dwtType; }
    bool getMultipleThreadsEnabled() const { return _multipleThreads; }

private:
    bool _initialized = false;
    Size _size{640, 480};
    Image::ColorSpaceEnum _colorSpace = Image::BGR24;
    Size _codeBlockSize{6, 6};
    Size _precinctSize{15, 15};
    unsigned int _dwtLevels = 3;
    std::list<double> _layerRates{5.0};
    ProgressionOrderEnum _progressionOrder = PROGRESSION_LRCP;
    StreamTypeEnum _streamType = STREAM_CODESTREAM;
    DWTTypeEnum _dwtType = DWT_IRREVERSIBLE_9_7;
    bool _multipleThreads = true;
    Image _staging;
};

}  // namespace quarnel::thirdparty::mainconcept::jpeg2000
