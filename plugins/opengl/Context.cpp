#include "quarnel/display/opengl/Context.h"

#include <algorithm>
#include <array>
#include <list>
#include <vector>

#include "plugins/gl/Context.h"
#include "plugins/gl/Font.h"
#include "plugins/gl/GL.h"

namespace quarnel::display::opengl {

namespace gl = plugins::gl;

namespace {

/// One more than the characters that are drawn, so that code 255 is a list that draws nothing.
constexpr int kLists = 256;

struct BitmapFont {
    std::string fontType;
    int height = 0;
    std::array<int, 256> characterWidths{};
    std::unique_ptr<gl::DisplayLists> lists;
};

/// As glBitmap takes it: one bit for each pixel, bottom row first.
std::vector<unsigned char> packBits(const gl::Font::Glyph& glyph) {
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

void compile(const gl::Font::Glyph& glyph, unsigned int list) {
    const std::vector<unsigned char> bits = packBits(glyph);
    glNewList(list, GL_COMPILE);
    glBitmap(glyph.width, glyph.height, static_cast<float>(-glyph.left),
             static_cast<float>(glyph.height - glyph.top), static_cast<float>(glyph.advance), 0,
             bits.data());
    glEndList();
}

/// False when there is no font at all.
bool build(BitmapFont& font, gl::Context& context) {
    const gl::CurrentContext use(context);
    if (!use) return false;
    const std::unique_ptr<gl::Font> glyphs =
        gl::Font::open(font.fontType, font.height, gl::Font::BOLD, gl::Font::BLACK_AND_WHITE);
    font.lists = std::make_unique<gl::DisplayLists>(kLists);
    if (!glyphs || font.lists->getFirst() == 0) return false;

    glPushClientAttrib(GL_CLIENT_PIXEL_STORE_BIT);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    for (unsigned int code = 0; code < font.characterWidths.size(); ++code) {
        const gl::Font::Glyph glyph = glyphs->render(static_cast<unsigned char>(code));
        font.characterWidths[code] = glyph.advance;
        if (code < 255) compile(glyph, font.lists->getFirst() + code);
    }
    glPopClientAttrib();
    return true;
}

}  // namespace

struct Context::State {
    std::unique_ptr<gl::Context> context;
    std::list<BitmapFont> fonts;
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
    const auto isWanted = [&](const BitmapFont& font) {
        return font.fontType == fontType && font.height == height;
    };
    auto font = std::ranges::find_if(_state->fonts, isWanted);
    if (font == _state->fonts.end()) {
        BitmapFont built{fontType, height, {}, nullptr};
        if (!build(built, *_state->context)) return -1;
        font = _state->fonts.insert(font, std::move(built));
    }
    return static_cast<int>(font->lists->getFirst());
}

int Context::getTextPixelWidth(const std::string& text, int fontIndex) {
    if (!_state) return -1;
    for (const BitmapFont& font : _state->fonts) {
        if (static_cast<int>(font.lists->getFirst()) != fontIndex) continue;
        int width = 0;
        for (const char* code = text.c_str(); *code; ++code) {
            width += font.characterWidths[static_cast<unsigned char>(*code)];
        }
        return width;
    }
    return -1;
}

}  // namespace quarnel::display::opengl
