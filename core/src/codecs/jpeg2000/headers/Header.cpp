/*
 * Keeps the coding parameters that the segment readers collect and answers queries on them by
 * component. initialize() copies the parameters of another header, finalize() then fixes the grid
 * and expands derived quantization steps, and reset() returns the fields to their starting state.
 * Many getters go through styleOf() or quantizationOf(), which supply default values for a
 * component that does not exist, so their callers need no range check.
 */
#include "quarnel/codecs/jpeg2000/Header.h"

#include <algorithm>

#include "core/src/codecs/jpeg2000/Geometry.h"
#include "core/src/codecs/stream/BufferBytes.h"

namespace quarnel::codecs::jpeg2000 {

Header::~Header() = default;

// Takes the coding parameters alone; grid and offset have to come from finalize().
bool Header::initialize(const Header& other) {
    _coding = other._coding;
    return true;
}

bool Header::finalize(unsigned int components, const Size& grid,
                      const Point<unsigned int>& offset) {
    // Styles are sized by the COD, so this fails without one. It also keeps max_element below from
    // running on an empty list, where its result could not be dereferenced.
    if (components == 0 || components != _coding.styles.size()) return false;
    _grid = grid;
    _offset = offset;

    // Derived steps (E.1.1.1) are spelled out only now, when all level counts are known.
    constexpr unsigned char kScalarDerived = 1;
    const unsigned int levels =
        std::ranges::max_element(_coding.styles, {}, &CodingStyleStruct::levels)->levels;
    for (auto& [style, guardBits, exponents, mantissas] : _coding.quantizations) {
        if (style != kScalarDerived) continue;
        // Cutting back to the first step lets finalize() run again on parameters that initialize()
        // copied already expanded.
        exponents.resize(1);
        for (unsigned int i = 0; i < 3 * levels; ++i) {
            // One value for the lowest band and three per level: 10 with 2 levels gives 10, 10,
            // 10, 10, 9, 9, 9. The min() stops the unsigned result at 0 instead of wrapping.
            exponents.push_back(exponents[0] - std::min(exponents[0], i / 3));
        }
        mantissas = std::vector(exponents.size(), mantissas[0]);
    }
    return true;
}

void Header::reset() {
    _valid = false;
    _coding = {};
    _grid = {};
    _offset = {};
    _changes.clear();
    _commentRegistration = 0;
    _comment.clear();
}

const Header::CodingStyleStruct& Header::styleOf(unsigned int component) const {
    // Static, so the returned reference outlives the call.
    static const CodingStyleStruct none;
    return component < _coding.styles.size() ? _coding.styles[component] : none;
}

const Header::QuantizationStruct& Header::quantizationOf(unsigned int component) const {
    static const QuantizationStruct none;
    return component < _coding.quantizations.size() ? _coding.quantizations[component] : none;
}

unsigned char Header::getCodingStyle(unsigned int component) const {
    return styleOf(component).style;
}

unsigned int Header::getNumberOfDecompositionLevels(unsigned int component) const {
    return styleOf(component).levels;
}

unsigned int Header::getNumberOfResolutions(unsigned int component) const {
    return styleOf(component).levels + 1;
}

Point<unsigned int> Header::getCodeBlockExponents(unsigned int component) const {
    return styleOf(component).blockExponents;
}

unsigned char Header::getCodeBlockStyle(unsigned int component) const {
    return styleOf(component).blockStyle;
}

Header::TransformEnum Header::getTransform(unsigned int component) const {
    return styleOf(component).transform;
}

Point<unsigned int> Header::getPrecinctExponents(unsigned int component,
                                                 unsigned int resolution) const {
    const auto& exponents = styleOf(component).precinctExponents;
    if (resolution >= exponents.size()) return {};
    // The low four bits are the horizontal exponent, the high four the vertical: 0x98 gives (8,
    // 9).
    return Point<unsigned int>(exponents[resolution] & 0xF, exponents[resolution] >> 4);
}

Size Header::getPrecinctSize(unsigned int component, unsigned int resolution) const {
    // Without this test the default exponents would be used as if they described a real precinct.
    if (resolution >= styleOf(component).precinctExponents.size()) return {};
    return Area::cell(0, 0, getPrecinctExponents(component, resolution)).size();
}

Size Header::getResolutionSize(unsigned int component, unsigned int resolution) const {
    const unsigned int levels = styleOf(component).levels;
    // A resolution above levels must be refused before the unsigned subtraction below. With 5
    // levels, resolution 5 is reduced 0 times and resolution 0 five times.
    if (!_valid || component >= _coding.styles.size() || resolution > levels) return {};
    const Area area =
        Area::between(_offset, {_grid.getWidth(), _grid.getHeight()}).reduced(levels - resolution);
    return Size(area.x1 - area.x0, area.y1 - area.y0);
}

unsigned char Header::getQuantizationStyle(unsigned int component) const {
    return quantizationOf(component).style;
}

unsigned char Header::getQuantizationGuardBits(unsigned int component) const {
    return quantizationOf(component).guardBits;
}

std::vector<unsigned int> Header::getQuantizationExponents(unsigned int component) const {
    return quantizationOf(component).exponents;
}

std::vector<unsigned int> Header::getQuantizationMantissas(unsigned int component) const {
    return quantizationOf(component).mantissas;
}

unsigned char Header::getRegionOfInterestStyle(unsigned int component) const {
    // at() throws for a missing key, so hasRGN() is asked first; 0 is the answer without an RGN.
    return hasRGN(component) ? _coding.regions.at(component).first : 0;
}

unsigned char Header::getRegionOfInterestParameter(unsigned int component) const {
    return hasRGN(component) ? _coding.regions.at(component).second : 0;
}

bool Header::getProgressionOrderChange(unsigned int& firstComponent, unsigned int& endComponent,
                                       unsigned int& firstResolution, unsigned int& endResolution,
                                       unsigned int& endLayer, ProgressionOrderEnum& order,
                                       unsigned int index) const {
    // The out parameters keep their values on failure.
    if (index >= _changes.size()) return false;
    const Change& change = _changes[index];
    firstComponent = change.firstComponent;
    endComponent = change.endComponent;
    firstResolution = change.firstResolution;
    endResolution = change.endResolution;
    endLayer = change.endLayer;
    // readPOC refuses orders above CPRL, which keeps this cast within the enumeration.
    order = static_cast<ProgressionOrderEnum>(change.order);
    return true;
}

bool Header::getComment(Buffer& comment) const {
    return appendBytes(comment, _comment);
}

}  // namespace quarnel::codecs::jpeg2000
