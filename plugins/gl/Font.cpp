#include "plugins/gl/Font.h"

#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include FT_FREETYPE_H

namespace quarnel::plugins::gl {
namespace {

struct FontFile {
    std::string path;
    int index = 0;
};

bool findFont(FontFile& file, const std::string& family, Font::WeightEnum weight) {
    using Pattern =
        std::unique_ptr<FcPattern, decltype([](FcPattern* pattern) { FcPatternDestroy(pattern); })>;
    const Pattern wanted(FcPatternCreate());
    if (!wanted) return false;
    FcPatternAddString(wanted.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>(family.c_str()));
    FcPatternAddInteger(wanted.get(), FC_WEIGHT,
                        weight == Font::BOLD ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR);
    FcPatternAddBool(wanted.get(), FC_SCALABLE, FcTrue);
    FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());

    FcResult result = FcResultNoMatch;
    const Pattern match(FcFontMatch(nullptr, wanted.get(), &result));
    FcChar8* path = nullptr;
    if (!match || FcPatternGetString(match.get(), FC_FILE, 0, &path) != FcResultMatch) return false;
    file.path = reinterpret_cast<const char*>(path);
    return FcPatternGetInteger(match.get(), FC_INDEX, 0, &file.index) == FcResultMatch;
}

/// A pixel of either kind of bitmap that FreeType renders here.
unsigned char getCoverage(const FT_Bitmap& bitmap, unsigned int x, unsigned int y) {
    const unsigned char* row = bitmap.buffer + static_cast<std::ptrdiff_t>(y) * bitmap.pitch;
    if (bitmap.pixel_mode != FT_PIXEL_MODE_MONO) return row[x];
    return row[x / 8] & (0x80 >> x % 8) ? 255 : 0;
}

}  // namespace

void Font::Closer::operator()(FT_LibraryRec_* library) const {
    FT_Done_FreeType(library);
}

void Font::Closer::operator()(FT_FaceRec_* face) const {
    FT_Done_Face(face);
}

std::unique_ptr<Font> Font::open(const std::string& family, int height, WeightEnum weight,
                                 RenderingEnum rendering) {
    FontFile file;
    if (height <= 0 || !findFont(file, family, weight)) return nullptr;
    std::unique_ptr<Font> font(new Font);
    font->_rendering = rendering;
    FT_Library library = nullptr;
    if (FT_Init_FreeType(&library) != 0) return nullptr;
    font->_library.reset(library);
    FT_Face face = nullptr;
    if (FT_New_Face(library, file.path.c_str(), file.index, &face) != 0) return nullptr;
    font->_face.reset(face);
    if (FT_Set_Pixel_Sizes(face, 0, static_cast<FT_UInt>(height)) != 0) return nullptr;
    return font;
}

Font::Glyph Font::render(unsigned char code) const {
    Glyph glyph;
    const bool smooth = _rendering == SMOOTH;
    const FT_Int32 flags = FT_LOAD_RENDER | (smooth ? FT_LOAD_TARGET_NORMAL : FT_LOAD_TARGET_MONO);
    if (code < ' ' || FT_Load_Char(_face.get(), code, flags) != 0) return glyph;
    const FT_GlyphSlot slot = _face->glyph;
    glyph.width = static_cast<int>(slot->bitmap.width);
    glyph.height = static_cast<int>(slot->bitmap.rows);
    glyph.left = slot->bitmap_left;
    glyph.top = slot->bitmap_top;
    glyph.advance = static_cast<int>((slot->advance.x + 32) / 64);
    for (unsigned int y = 0; y < slot->bitmap.rows; ++y) {
        for (unsigned int x = 0; x < slot->bitmap.width; ++x) {
            glyph.coverage.push_back(getCoverage(slot->bitmap, x, y));
        }
    }
    return glyph;
}

const Font::Glyph& Font::getGlyph(unsigned char code) {
    std::optional<Glyph>& glyph = _glyphs[code];
    if (!glyph) glyph = render(code);
    return *glyph;
}

int Font::getTextWidth(const std::string& text) {
    int width = 0;
    for (const char code : text) width += getGlyph(static_cast<unsigned char>(code)).advance;
    return width;
}

int Font::getAscent() const {
    return static_cast<int>((_face->size->metrics.ascender + 32) / 64);
}

int Font::getLineHeight() const {
    return getAscent() - static_cast<int>((_face->size->metrics.descender - 32) / 64);
}

}  // namespace quarnel::plugins::gl
