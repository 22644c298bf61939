#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "quarnel/base/Size.h"

namespace quarnel::plugins::gl {

/// The textures and display lists that one or several contexts share.
///
/// OpenGL can delete them only where such a context is current, but their owners may go at any time
/// and on any thread. So they are given up here, and deleted when a context is next made current.
class Objects {
public:
    /// Those of the context that is current on this thread; null when none of ours is.
    static std::shared_ptr<Objects> getCurrent();

    void discardTexture(unsigned int texture);
    void discardLists(unsigned int first, int count);

    /// Deletes what was given up. One of the contexts must be current.
    void collect();

private:
    struct Lists {
        unsigned int first;
        int count;
    };

    std::mutex _mutex;
    std::vector<unsigned int> _textures;
    std::vector<Lists> _lists;
};

/// A two-dimensional texture without filtering, of the context that is current when it is made.
class Texture {
public:
    Texture();
    Texture(const Texture&) = delete;
    Texture& operator=(const Texture&) = delete;
    ~Texture();

    /// False where no context is current that has this texture.
    bool bind() const;

    /// Makes room in the bound texture, unless it has just that already. False, with nothing
    /// changed, for more than OpenGL takes. The formats are those of `PixelFormat`.
    bool allocate(const Size& size, int internalFormat, unsigned int format);

private:
    std::shared_ptr<Objects> _objects;
    unsigned int _name = 0;
    Size _size;
    int _internalFormat = 0;
};

/// Consecutive display lists of the context that is current when they are made.
class DisplayLists {
public:
    explicit DisplayLists(int count);
    DisplayLists(const DisplayLists&) = delete;
    DisplayLists& operator=(const DisplayLists&) = delete;
    ~DisplayLists();

    /// 0 when there are none.
    unsigned int getFirst() const { return _first; }
    /// Whether the current context has them.
    bool isUsable() const;

private:
    std::shared_ptr<Objects> _objects;
    int _count;
    unsigned int _first = 0;
};

}  // namespace quarnel::plugins::gl
