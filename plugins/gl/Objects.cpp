/*
 * Lets textures and display lists be destroyed on any thread, with or without a context. Their
 * destructors only queue the names in the shared `Objects`, and `collect`, which
 * `Context::makeCurrent` calls, deletes them once a context that shares them is current. Each
 * texture or list holds on to its `Objects`, so the queue outlives it.
 */
#include "plugins/gl/Objects.h"

#include "plugins/gl/GL.h"

namespace quarnel::plugins::gl {

void Objects::discardTexture(unsigned int texture) {
    const std::lock_guard lock(_mutex);
    _textures.push_back(texture);
}

void Objects::discardLists(unsigned int first, int count) {
    const std::lock_guard lock(_mutex);
    _lists.push_back({first, count});
}

void Objects::collect() {
    // The queues may be filled from other threads meanwhile.
    const std::lock_guard lock(_mutex);
    glDeleteTextures(static_cast<int>(_textures.size()), _textures.data());
    _textures.clear();
    for (const Lists& lists : _lists) glDeleteLists(lists.first, lists.count);
    _lists.clear();
}

Texture::Texture() : _objects(Objects::getCurrent()) {
    if (!_objects) return;
    glGenTextures(1, &_name);
    glBindTexture(GL_TEXTURE_2D, _name);
    // The default filter expects mipmaps, and without them OpenGL would treat the texture as
    // incomplete.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
}

Texture::~Texture() {
    if (_name != 0) _objects->discardTexture(_name);
}

bool Texture::bind() const {
    // The same number may name another texture in contexts that do not share objects, so the owner
    // is compared too.
    if (_name == 0 || _objects != Objects::getCurrent()) return false;
    glBindTexture(GL_TEXTURE_2D, _name);
    return true;
}

bool Texture::allocate(const Size& size, int internalFormat, unsigned int format) {
    // Storage that already fits is kept, with its pixels.
    if (size == _size && internalFormat == _internalFormat) return true;
    // The format of the pixels to come lets OpenGL store them in the same order.
    const auto define = [&](GLenum target) {
        glTexImage2D(target, 0, internalFormat, static_cast<int>(size.getWidth()),
                     static_cast<int>(size.getHeight()), 0, format, GL_UNSIGNED_BYTE, nullptr);
    };
    // The proxy tests whether OpenGL can take such a texture without making one; its width reads 0
    // if not. The real call then acts on the bound texture, so this one has to be bound first.
    define(GL_PROXY_TEXTURE_2D);
    GLint width = 0;
    glGetTexLevelParameteriv(GL_PROXY_TEXTURE_2D, 0, GL_TEXTURE_WIDTH, &width);
    if (width == 0) return false;
    define(GL_TEXTURE_2D);
    _size = size;
    _internalFormat = internalFormat;
    return true;
}

DisplayLists::DisplayLists(int count) : _objects(Objects::getCurrent()), _count(count) {
    // `glGenLists` returns 0 on failure, which `isUsable` reports as false.
    if (_objects) _first = glGenLists(count);
}

DisplayLists::~DisplayLists() {
    if (_first != 0) _objects->discardLists(_first, _count);
}

bool DisplayLists::isUsable() const {
    return _first != 0 && _objects == Objects::getCurrent();
}

}  // namespace quarnel::plugins::gl
