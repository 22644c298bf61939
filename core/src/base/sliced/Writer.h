#pragma once

#include <string_view>
#include <vector>

#include "core/src/base/files/File.h"
#include "core/src/base/sliced/SliceList.h"

namespace quarnel::sliced {

/// The writing half of `SlicedFile`.
class Writer {
public:
    /// Borrows `layout`.
    explicit Writer(const Layout& layout) : _layout(layout) {}

    bool open();
    bool write(std::string_view bytes);
    bool flush();

    /// Finishes the present slice and starts one with the layout's next name, or the given one.
    bool startSlice();
    bool startSlice(const std::string& name);

    unsigned long long length() const { return _length; }
    unsigned long long sliceOffset() const { return _file ? _sliceLength : 0; }
    unsigned int sliceNumber() const { return _sliceCount > 0 ? _sliceCount - 1 : 0; }

private:
    bool continueLastSlice(const SliceList& slices);
    bool switchTo(const std::string& path, const std::string& storedName);
    files::File openSlice(const std::string& path, const char* mode);
    bool finishSlice();
    bool append(std::string_view bytes);

    const Layout& _layout;
    /// Takes a recorder's whole block. Written in pieces, it would lie in smaller pages of the
    /// cache, which slows down those who read it from there.
    std::vector<char> _buffer = std::vector<char>(16384);
    files::File _file;
    std::string _storedName;
    unsigned int _sliceCount = 0;
    unsigned long long _sliceLength = 0;
    unsigned long long _length = 0;
};

}  // namespace quarnel::sliced
