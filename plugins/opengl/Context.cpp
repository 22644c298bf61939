/*
 * Opens OpenGL contexts for windows or off-screen images and draws text in them by way of display
 * lists. The initialize variants all lead to open, which replaces the State that holds the context
 * and its fonts. A font is built on the first getFontIndex for its type and height; the index
 * returned is the key for measuring text and for getting its lists. Each successful opening raises
 * _openings, by which a Display notices that its OpenGL state is gone.
 */
#include "quarnel/display/opengl/Context.h"

#include <algorithm>
#include <list>
#include <map>
#include <vector>

#include "plugins/gl/Context.h"
#include "plugins/gl/Font.h"
#include "plugins/gl/GL.h"

namespace quarnel::display::opengl {

namespace gl = plugins::gl;

namespace {

/// As glBitmap takes it: one bit for each pixel, bottom row first.
std::vector<unsigned char> packBits(const gl::Font::Glyph& glyph) {
    // Rows are padded to whole bytes: 10 pixels take 2. The pixel at x = 9 is then bit 0x80 >> 1 =
    // 0x40 of the second byte, and the top row of the glyph lands in the last row of bits.
    const int stride = (glyph.width + 7) / 8;
    std::vector<unsigned char> bits(static_cast<std::size_t>(stride) * glyph.height);
    for (int y = 0; y < glyph.height; ++y) {
        for (int x = 0; x < glyph.width; ++x) {
            if (glyph.coverage[y * glyph.width + x] == 0) continue;
            bits[(glyph.height - 1 - y) * stride + x / 8] |= 0x80 >> x % 8;
        }
    }
    return bits;
}

// Needs a current context. Pixel storage is client state and never becomes part of a list, so it
// is set before glNewList and restored afterwards. OpenGL unpacks the bitmap while it compiles, so
// the bits may go when the function returns.
void compile(const gl::Font::Glyph& glyph, unsigned int list) {
    const std::vector<unsigned char> bits = packBits(glyph);
    glPushClientAttrib(GL_CLIENT_PIXEL_STORE_BIT);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glNewList(list, GL_COMPILE);
    // The origin lies inside the bitmap: with a height of 12 and a top of 10, two rows fall below
    // the raster position. The advance then moves that position on to the next glyph.
    glBitmap(glyph.width, glyph.height, static_cast<float>(-glyph.left),
             static_cast<float>(glyph.height - glyph.top), static_cast<float>(glyph.advance), 0,
             bits.data());
    glEndList();
    glPopClientAttrib();
}

/// A font as display lists: consecutive ones for Latin-1, and one for each other character that was
/// asked for.
class BitmapFont {
public:
    BitmapFont(const std::string& fontType, int height) : _fontType(fontType), _height(height) {}

    bool is(const std::string& fontType, int height) const {
        return fontType == _fontType && height == _height;
    }
    /// False when there is no font at all.
    bool build(gl::Context& context);

    // The first Latin-1 list doubles as the identity of the font. Valid only after build has
    // succeeded.
    int getIndex() const { return static_cast<int>(_latin->getFirst()); }
    int getWidth(const std::string& text) { return _glyphs->getTextWidth(gl::getCharacters(text)); }
    unsigned int getList(wchar_t character, gl::Context& context);

private:
    /// One more than the characters that are drawn, so that code 255 is a list that draws nothing.
    static constexpr int kLatinLists = 256;

    std::string _fontType;
    int _height;
    std::unique_ptr<gl::Font> _glyphs;
    std::unique_ptr<gl::DisplayLists> _latin;
    std::map<wchar_t, gl::DisplayLists> _others;
};

bool BitmapFont::build(gl::Context& context) {
    const gl::CurrentContext use(context);
    if (!use) return false;
    _glyphs = gl::Font::open(_fontType, _height, gl::Font::BOLD, gl::Font::BLACK_AND_WHITE);
    _latin = std::make_unique<gl::DisplayLists>(kLatinLists);
    // OpenGL never names a list 0, so that value means that none were allocated.
    if (!_glyphs || _latin->getFirst() == 0) return false;
    // Ends at 254: code 255 keeps its empty list, and an unsigned char could never reach a limit
    // of 256.
    for (unsigned char code = 0; code < 255; ++code) {
        compile(_glyphs->getGlyph(code), _latin->getFirst() + code);
    }
    return true;
}

// Latin-1 lists are consecutive, so their number is a mere sum. Any other character gets a list of
// its own on first use, which takes a current context, and is found in the map from then on.
unsigned int BitmapFont::getList(wchar_t character, gl::Context& context) {
    if (character < kLatinLists) return _latin->getFirst() + character;
    const auto known = _others.find(character);
    if (known != _others.end()) return known->second.getFirst();
    const gl::CurrentContext use(context);
    const unsigned int list = _others.try_emplace(character, 1).first->second.getFirst();
    compile(_glyphs->getGlyph(character), list);
    return list;
}

}  // namespace

// Members are destroyed in reverse order, so the fonts give up their lists while the context still
// exists. The list never moves its elements, which keeps pointers from findFont valid as fonts are
// added.
struct Context::State {
    std::unique_ptr<gl::Context> context;
    std::list<BitmapFont> fonts;

    /// Null for an index that `getFontIndex` did not give.
    BitmapFont* findFont(int index) {
        const auto font = std::ranges::find(fonts, index, &BitmapFont::getIndex);
        return font == fonts.end() ? nullptr : &*font;
    }
};

Context::Context() = default;

Context::~Context() = default;

bool Context::initialize(const DeviceContext& deviceContext, Context* shared) {
    return open(deviceContext.window, deviceContext.server, shared);
}

bool Context::initialize(const WindowHandle& window, Context* shared) {
    return open(window, "", shared);
}

bool Context::initialize(const Size& size, Context* shared) {
    return open(WindowHandle::offScreen(size), "", shared);
}

bool Context::open(const WindowHandle& window, const std::string& server, Context* shared) {
    // Sharing with itself has to be refused before close, which would destroy the very state to
    // share. Later failures leave this context closed.
    if (!window || shared == this) return false;
    close();
    if (shared && !shared->_state) return false;
    auto state = std::make_unique<State>();
    state->context =
        gl::Context::create(window, server, shared ? shared->_state->context.get() : nullptr);
    if (!state->context) return false;
    _state = std::move(state);
    ++_openings;
    return true;
}

bool Context::makeCurrent() {
    return _state && _state->context->makeCurrent();
}

void Context::swapBuffers() {
    if (_state) _state->context->swapBuffers();
}

void Context::close() {
    _state.reset();
}

int Context::getFontIndex(const std::string& fontType, int height) {
    if (!_state) return -1;
    std::list<BitmapFont>& fonts = _state->fonts;
    const auto known = std::ranges::find_if(
        fonts, [&](const BitmapFont& font) { return font.is(fontType, height); });
    if (known != fonts.end()) return known->getIndex();
    BitmapFont font(fontType, height);
    if (!font.build(*_state->context)) return -1;
    // Only fonts that were built are kept, so findFont may ask each for its index, and a failed
    // one is tried again at the next call. Moving the font does not change its index.
    return fonts.emplace_back(std::move(font)).getIndex();
}

int Context::getTextPixelWidth(const std::string& text, int fontIndex) {
    BitmapFont* const font = _state ? _state->findFont(fontIndex) : nullptr;
    return font ? font->getWidth(text.c_str()) : -1;
}

std::vector<unsigned int> Context::getLists(const std::string& text, int fontIndex) {
    std::vector<unsigned int> lists;
    BitmapFont* const font = _state ? _state->findFont(fontIndex) : nullptr;
    if (!font) return lists;
    // One list for each character, in the order of the text; characters new to the font are
    // compiled on the way.
    for (const wchar_t character : gl::getCharacters(text)) {
        lists.push_back(font->getList(character, *_state->context));
    }
    return lists;
}

}  // namespace quarnel::display::opengl
