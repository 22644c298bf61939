#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

struct FT_FaceRec_;
struct FT_LibraryRec_;

namespace quarnel::plugins::gl {

/// The characters of a text in UTF-8 or, where it is not that, in Latin-1.
std::wstring getCharacters(const std::string& text);

/// The glyphs of a font at one size. What the font lacks comes from another one that has it.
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

    const Glyph& getGlyph(wchar_t character);
    int getTextWidth(const std::wstring& characters);
    /// From the top of a line of text to its base line.
    int getAscent() const;
    /// From the top of a line of text to its bottom.
    int getLineHeight() const;

private:
    struct Closer {
        void operator()(FT_LibraryRec_* library) const;
        void operator()(FT_FaceRec_* face) const;
    };

    Font(const std::string& family, int height, WeightEnum weight, RenderingEnum rendering)
        : _family(family), _height(height), _weight(weight), _rendering(rendering) {}
    /// The nearest to the wanted one among the fonts with `character`. False when there is none.
    bool addFace(wchar_t character);
    /// The first face, which will show a box, for a character that no font has.
    FT_FaceRec_* findFace(wchar_t character);
    Glyph render(wchar_t character);

    std::string _family;
    int _height;
    WeightEnum _weight;
    RenderingEnum _rendering;
    std::unique_ptr<FT_LibraryRec_, Closer> _library;
    std::vector<std::unique_ptr<FT_FaceRec_, Closer>> _faces;  ///< First the one that was wanted.
    std::unordered_map<wchar_t, Glyph> _glyphs;
};

}  // namespace quarnel::plugins::gl
