#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct FT_FaceRec_;
struct FT_LibraryRec_;

namespace quarnel::plugins::gl {

/// The glyphs of a font at one size. Character codes are those of Latin-1.
class Font {
public:
    enum WeightEnum { REGULAR, BOLD };
    enum RenderingEnum { SMOOTH, BLACK_AND_WHITE };

    struct Glyph {
        int width = 0;
        int height = 0;
        int left = 0;     ///< From the pen to the first column.
        int top = 0;      ///< From the base line up to the top of the first row.
        int advance = 0;  ///< To the next pen position.
        std::vector<unsigned char> coverage;  ///< Top row first, 0 to 255.
    };

    /// The installed font that comes closest to `family`, `height` pixels high. Null when there is
    /// none.
    static std::unique_ptr<Font> open(const std::string& family, int height, WeightEnum weight,
                                      RenderingEnum rendering);

    Glyph render(unsigned char code) const;
    /// The same, but kept for the next time.
    const Glyph& getGlyph(unsigned char code);
    int getTextWidth(const std::string& text);
    /// From the top of a line of text to its base line.
    int getAscent() const;
    /// From the top of a line of text to its bottom.
    int getLineHeight() const;

private:
    struct Closer {
        void operator()(FT_LibraryRec_* library) const;
        void operator()(FT_FaceRec_* face) const;
    };

    Font() = default;

    std::unique_ptr<FT_LibraryRec_, Closer> _library;
    std::unique_ptr<FT_FaceRec_, Closer> _face;
    RenderingEnum _rendering = SMOOTH;
    std::array<std::optional<Glyph>, 256> _glyphs;
};

}  // namespace quarnel::plugins::gl
