/*
 * Turns characters into coverage bitmaps with FreeType, from font files that fontconfig picks. A
 * request goes from `getGlyph`, which caches, to `render`, which gets a face from `findFace`; when
 * no open face has the character, `addFace` looks for another file. The measures of a line come
 * from the first face alone, so faces added later do not change them.
 */
#include "plugins/gl/Font.h"

#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>

#include "quarnel/base/WideStrings.h"

namespace quarnel::plugins::gl {
namespace {

struct FontFile {
    std::string path;
    int index = 0;
};

bool findFont(FontFile& file, const std::string& family, Font::WeightEnum weight,
              wchar_t character) {
    using Pattern =
        std::unique_ptr<FcPattern, decltype([](FcPattern* pattern) { FcPatternDestroy(pattern); })>;
    using CharacterSet =
        std::unique_ptr<FcCharSet, decltype([](FcCharSet* set) { FcCharSetDestroy(set); })>;
    const Pattern wanted(FcPatternCreate());
    if (!wanted) return false;
    FcPatternAddString(wanted.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>(family.c_str()));
    FcPatternAddInteger(wanted.get(), FC_WEIGHT,
                        weight == Font::BOLD ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR);
    FcPatternAddBool(wanted.get(), FC_SCALABLE, FcTrue);
    const CharacterSet characters(FcCharSetCreate());
    FcCharSetAddChar(characters.get(), static_cast<FcChar32>(character));
    FcPatternAddCharSet(wanted.get(), FC_CHARSET, characters.get());
    // Both substitutions have to come before the match: they apply the configured aliases and fill
    // in what the pattern leaves open.
    FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());

    FcResult result = FcResultNoMatch;
    // This is the nearest font, not necessarily one with the character, so `addFace` checks that
    // again.
    const Pattern match(FcFontMatch(nullptr, wanted.get(), &result));
    FcChar8* path = nullptr;
    if (!match || FcPatternGetString(match.get(), FC_FILE, 0, &path) != FcResultMatch) return false;
    // The path belongs to `match`, so it is copied before that goes.
    file.path = reinterpret_cast<const char*>(path);
    return FcPatternGetInteger(match.get(), FC_INDEX, 0, &file.index) == FcResultMatch;
}

/// A pixel of either kind of bitmap that FreeType renders here.
unsigned char getCoverage(const FT_Bitmap& bitmap, unsigned int x, unsigned int y) {
    const unsigned char* row = bitmap.buffer + static_cast<std::ptrdiff_t>(y) * bitmap.pitch;
    if (bitmap.pixel_mode != FT_PIXEL_MODE_MONO) return row[x];
    // Eight pixels share a byte, the leftmost in the highest bit: x = 10 reads byte 1 with the
    // mask 0x80 >> 2 = 0x20.
    return row[x / 8] & (0x80 >> x % 8) ? 255 : 0;
}

bool hasCharacter(FT_Face face, wchar_t character) {
    return FT_Get_Char_Index(face, static_cast<FT_ULong>(character)) != 0;
}

/// Which some fonts would show as a box.
bool isControl(wchar_t character) {
    return character < L' ' || (character >= 0x7F && character < 0xA0);
}

}  // namespace

std::wstring getCharacters(const std::string& text) {
    constexpr wchar_t kIllFormed = 0xFFFD;
    std::wstring characters = utf8ToWide(text);
    // One replacement character anywhere has the whole text read again, one character for each
    // byte. The cast to `unsigned char` keeps the byte 0xE9 at 233 where `char` is signed.
    if (characters.find(kIllFormed) != std::wstring::npos) {
        characters.resize(text.size());
        std::ranges::transform(text, characters.begin(),
                               [](char code) { return static_cast<unsigned char>(code); });
    }
    return characters;
}

// FreeType closes a library's remaining faces with it. `_library` is declared before `_faces`, so
// the faces are destroyed first and none is closed twice.
void Font::Closer::operator()(FT_LibraryRec_* library) const {
    FT_Done_FreeType(library);
}

void Font::Closer::operator()(FT_FaceRec_* face) const {
    FT_Done_Face(face);
}

std::unique_ptr<Font> Font::open(const std::string& family, int height, WeightEnum weight,
                                 RenderingEnum rendering) {
    if (height <= 0) return nullptr;
    std::unique_ptr<Font> font(new Font(family, height, weight, rendering));
    FT_Library library = nullptr;
    if (FT_Init_FreeType(&library) != 0) return nullptr;
    font->_library.reset(library);
    // The space opens the wanted font. A font that is returned thus has at least one face, on
    // which `findFace` and the line measures rely.
    return font->addFace(L' ') ? std::move(font) : nullptr;
}

bool Font::addFace(wchar_t character) {
    FontFile file;
    FT_Face opened = nullptr;
    if (!findFont(file, _family, _weight, character) ||
        FT_New_Face(_library.get(), file.path.c_str(), file.index, &opened) != 0) {
        return false;
    }
    std::unique_ptr<FT_FaceRec_, Closer> face(opened);
    // A face without the character is closed again here; otherwise each character that no font has
    // would add one more face. The width 0 means the same as the height.
    if (!hasCharacter(face.get(), character) ||
        FT_Set_Pixel_Sizes(face.get(), 0, static_cast<FT_UInt>(_height)) != 0) {
        return false;
    }
    _faces.push_back(std::move(face));
    return true;
}

FT_FaceRec_* Font::findFace(wchar_t character) {
    for (const auto& face : _faces) {
        if (hasCharacter(face.get(), character)) return face.get();
    }
    return (addFace(character) ? _faces.back() : _faces.front()).get();
}

Font::Glyph Font::render(wchar_t character) {
    Glyph glyph;
    // An empty glyph has no advance either, so control characters take up no room.
    if (isControl(character)) return glyph;
    FT_FaceRec_* const face = findFace(character);
    const FT_Int32 flags =
        FT_LOAD_RENDER | (_rendering == SMOOTH ? FT_LOAD_TARGET_NORMAL : FT_LOAD_TARGET_MONO);
    if (FT_Load_Char(face, static_cast<FT_ULong>(character), flags) != 0) return glyph;
    const FT_GlyphSlot slot = face->glyph;
    glyph.width = static_cast<int>(slot->bitmap.width);
    glyph.height = static_cast<int>(slot->bitmap.rows);
    glyph.left = slot->bitmap_left;
    glyph.top = slot->bitmap_top;
    // Advances are in 64ths of a pixel, and adding 32 rounds to the nearest: 680 is 10.6 pixels,
    // and 712 / 64 gives 11.
    glyph.advance = static_cast<int>((slot->advance.x + 32) / 64);
    // The next load into this face overwrites the slot, so the pixels are copied, without the
    // padding between rows. Pixel (x, y) ends up at y * width + x.
    for (unsigned int y = 0; y < slot->bitmap.rows; ++y) {
        for (unsigned int x = 0; x < slot->bitmap.width; ++x) {
            glyph.coverage.push_back(getCoverage(slot->bitmap, x, y));
        }
    }
    return glyph;
}

const Font::Glyph& Font::getGlyph(wchar_t character) {
    // A character is rendered once, even if the result is empty. References to glyphs stay valid
    // as the map grows, since rehashing does not move its elements.
    const auto [glyph, isNew] = _glyphs.try_emplace(character);
    if (isNew) glyph->second = render(character);
    return glyph->second;
}

int Font::getTextWidth(const std::wstring& characters) {
    int width = 0;
    for (const wchar_t character : characters) width += getGlyph(character).advance;
    return width;
}

int Font::getAscent() const {
    return static_cast<int>((_faces.front()->size->metrics.ascender + 32) / 64);
}

int Font::getLineHeight() const {
    // The descender is negative below the base line, so 32 is subtracted to round to the nearest:
    // -300 becomes -332 / 64 = -5, which adds 5 pixels to the ascent.
    return getAscent() - static_cast<int>((_faces.front()->size->metrics.descender - 32) / 64);
}

}  // namespace quarnel::plugins::gl
