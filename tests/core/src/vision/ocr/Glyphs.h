#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "quarnel/base/ConversionUtilities.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/ocr/Template.h"
#include "tests/support/Files.h"

namespace quarnel::test {

constexpr unsigned int kGlyphWidth = 6;
constexpr unsigned int kGlyphHeight = 8;

/// Ten digits of an invented script: blocks of noise, of which some pixels are lit.
inline const std::vector<std::vector<bool>>& glyphs() {
    static const auto digits = [] {
        std::mt19937 random(41);
        std::vector<std::vector<bool>> made(10, std::vector<bool>(kGlyphWidth * kGlyphHeight));
        for (auto& digit : made) {
            for (std::size_t i = 0; i < digit.size(); ++i) digit[i] = random() % 2 != 0;
        }
        return made;
    }();
    return digits;
}

/// Appends a number as it lies in a model, least significant byte first.
template <class Number>
void append(Bytes& bytes, Number number) {
    const auto bits = std::bit_cast<std::uint32_t>(number);
    for (int shift = 0; shift < 32; shift += 8) {
        bytes.push_back(static_cast<std::uint8_t>(bits >> shift));
    }
}

/// The header of a model of these classes, components, width and height.
inline Bytes modelHeader(std::array<unsigned int, 4> shape, unsigned int version = 1) {
    Bytes header = {'O', 'C', 'R', ' ', 'P', 'C', 'A', ' '};
    append(header, version);
    for (const unsigned int count : shape) append(header, count);
    return header;
}

/// The cells of a model that knows the digits, without components.
inline Bytes glyphCells(float ink = 1, float paper = 0) {
    Bytes cells;
    for (const auto& digit : glyphs()) {
        for (const bool lit : digit) append(cells, lit ? ink : paper);
    }
    return cells;
}

inline Bytes glyphModel(float ink = 1, float paper = 0) {
    Bytes model = modelHeader({10, 0, kGlyphWidth, kGlyphHeight});
    const Bytes cells = glyphCells(ink, paper);
    model.insert(model.end(), cells.begin(), cells.end());
    return model;
}

/// The element of a recognizer that embeds this model.
inline std::string glyphRecognizer(const std::string& name, const std::string& attributes = "",
                                   const Bytes& model = glyphModel()) {
    std::string data;
    ConversionUtilities::convertBinaryToBase64(data, model);
    return "<Recognizer name='" + name + "' type='pca' " + attributes + "><Data>" + data +
           "</Data></Recognizer>";
}

inline vision::ocr::Template::StatusEnum initialize(vision::ocr::Template& ocrTemplate,
                                                    std::string_view document,
                                                    const std::string& directory = "") {
    return ocrTemplate.initialize(reinterpret_cast<const unsigned char*>(document.data()),
                                  static_cast<unsigned int>(document.size()), directory);
}

/// A black frame to write on.
struct Screen : Image {
    explicit Screen(ColorSpaceEnum colorSpace = GREYSCALE) {
        setParameters(Size(96, 32), colorSpace, TOP_LEFT);
        fill(0);
    }

    void fill(unsigned char value) {
        std::fill_n(getBaseAddress(), std::size_t{getStride()} * getHeight(), value);
    }

    /// Writes digits side by side; a blank leaves a place free.
    void write(unsigned int x, unsigned int y, std::string_view text, unsigned char ink = 255,
               unsigned char paper = 0) {
        for (const char letter : text) {
            for (unsigned int i = 0; letter != ' ' && i < kGlyphWidth * kGlyphHeight; ++i) {
                unsigned char* pixel = getBaseAddress() + (y + i / kGlyphWidth) * getStride() +
                                       (x + i % kGlyphWidth) * getBytesPerPixel();
                std::fill_n(pixel, getBytesPerPixel(), glyphs()[letter - '0'][i] ? ink : paper);
            }
            x += kGlyphWidth;
        }
    }
};

}  // namespace quarnel::test
