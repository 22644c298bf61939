#include "quarnel/base/SlicedFile.h"

#include <ostream>

#include "core/src/base/sliced/Maintenance.h"
#include "core/src/base/sliced/Reader.h"
#include "core/src/base/sliced/Writer.h"

namespace quarnel {
namespace {

using sliced::Layout;
using sliced::SliceList;

/// Null when the file does not open.
template <class Half>
std::unique_ptr<Half> openHalf(const Layout& layout) {
    auto half = std::make_unique<Half>(layout);
    return half->open() ? std::move(half) : nullptr;
}

}  // namespace

SlicedFile::SlicedFile() : _layout(std::make_unique<Layout>()) {}

SlicedFile::~SlicedFile() = default;

bool SlicedFile::open(const std::string& filename, OpenModeEnum mode, bool limited,
                      unsigned int maximumSliceSize) {
    Layout layout = Layout::of(filename);
    if (limited) layout.maximumSliceSize = maximumSliceSize;
    return open(layout, mode);
}

bool SlicedFile::open(const std::string& masterFilename, const std::string& sliceDirectory,
                      const std::string& sliceName, const std::string& sliceExtension) {
    const Layout layout{masterFilename, true, sliceDirectory, sliceName, sliceExtension};
    return Layout::of(masterFilename).master && open(layout, WRITE);
}

bool SlicedFile::open(const std::string& masterFilename, const std::string& sliceDirectory,
                      const std::string& sliceName, const std::string& sliceExtension,
                      unsigned int maximumSliceSize) {
    Layout layout{masterFilename, true, sliceDirectory, sliceName, sliceExtension};
    layout.maximumSliceSize = maximumSliceSize;
    return Layout::of(masterFilename).master && open(layout, WRITE);
}

bool SlicedFile::open(const std::string& masterFilename, const std::string& sliceExtension) {
    const sliced::NameParts parts(masterFilename);
    return open(masterFilename, parts.stem, parts.name, sliceExtension);
}

bool SlicedFile::open(const std::string& masterFilename, const std::string& sliceExtension,
                      unsigned int maximumSliceSize) {
    const sliced::NameParts parts(masterFilename);
    return open(masterFilename, parts.stem, parts.name, sliceExtension, maximumSliceSize);
}

bool SlicedFile::open(const Layout& layout, OpenModeEnum mode) {
    if (isOpen() || layout.filename.empty()) return false;
    *_layout = layout;
    _mode = mode;
    if (mode == WRITE) {
        _writer = openHalf<sliced::Writer>(*_layout);
    } else {
        _reader = openHalf<sliced::Reader>(*_layout);
    }
    return isOpen();
}

void SlicedFile::close() {
    _reader.reset();
    _writer.reset();
}

bool SlicedFile::isOpen() const {
    return _reader || _writer;
}

bool SlicedFile::write(const unsigned char* data, unsigned int length) {
    return _writer && (data || length == 0) &&
           _writer->write({reinterpret_cast<const char*>(data), length});
}

bool SlicedFile::flush() {
    return _writer && _writer->flush();
}

bool SlicedFile::newSlice() {
    return _writer && !_layout->maximumSliceSize && _writer->startSlice();
}

bool SlicedFile::newSlice(const std::string& name) {
    return _writer && _layout->master && !_layout->maximumSliceSize && _writer->startSlice(name);
}

int SlicedFile::read(unsigned char* data, int length) {
    if (length == 0) return 0;
    return _reader && data && length > 0 ? _reader->read(data, length) : -1;
}

bool SlicedFile::seek(long long offset, SeekDirectionEnum direction) {
    if (!_reader) return false;
    const auto ahead = static_cast<unsigned long long>(offset);
    const auto back = 0 - ahead;
    switch (direction) {
        case BEGIN: return offset >= 0 && _reader->seekFromBegin(ahead);
        case CURRENT: return offset > 0 ? _reader->seekForward(ahead) : _reader->seekBackward(back);
        case END: return offset <= 0 && _reader->seekFromEnd(back);
    }
    return false;
}

unsigned long long SlicedFile::getOffset() const {
    if (!_reader) return 0;
    _reader->follow();
    return _reader->offset();
}

unsigned long long SlicedFile::getLength() const {
    if (_reader) return _reader->length();
    return _writer ? _writer->length() : 0;
}

unsigned long long SlicedFile::getCurrentSliceOffset() const {
    if (_reader) return _reader->sliceOffset();
    return _writer ? _writer->sliceOffset() : 0;
}

unsigned int SlicedFile::getCurrentSliceNumber() const {
    if (_reader) {
        _reader->follow();
        return _reader->sliceNumber();
    }
    return _writer ? _writer->sliceNumber() : 0;
}

unsigned int SlicedFile::getNumberOfSlices() const {
    return isOpen() ? SliceList(*_layout).count() : 0;
}

bool SlicedFile::remove() {
    if (!isOpen()) return false;
    close();
    return sliced::removeAll(*_layout);
}

bool SlicedFile::remove(unsigned long long& length, unsigned int slice) {
    if (!isOpen()) return false;
    close();
    return sliced::removeSlice(*_layout, slice, length);
}

bool SlicedFile::remove(unsigned int slice) {
    unsigned long long length = 0;
    return remove(length, slice);
}

bool SlicedFile::move(const std::string& masterFilename, const std::string& sliceDirectory) {
    if (!_layout->master) return sliced::failMove("SlicedFile does not use an XML master file.");
    if (!Layout::of(masterFilename).master) {
        return sliced::failMove("Filename parameter does not have an xml extension: " +
                                sliced::NameParts(masterFilename).extension);
    }
    close();
    if (!sliced::moveAll(*_layout, masterFilename, sliceDirectory)) return false;
    open(*_layout, _mode);
    return true;
}

bool SlicedFile::splitFilename(std::string& stem, std::string& name, std::string& extension,
                               const std::string& filename) {
    const sliced::NameParts parts(filename);
    stem = parts.stem;
    name = parts.name;
    extension = parts.extension;
    return true;
}

bool SlicedFile::getFilenames(std::list<std::string>& paths, const std::string& filename) {
    const Layout layout = Layout::of(filename);
    if (!layout.master) {
        const SliceList slices(layout);
        for (unsigned int number = 0; slices.contains(number); ++number) {
            paths.push_back(slices.path(number));
        }
        return true;
    }
    paths.clear();
    const auto entries = sliced::readEntries(filename);
    if (!entries) return false;
    for (const auto& entry : *entries) paths.push_back(sliced::resolve(filename, entry.name));
    return true;
}

bool SlicedFile::writeFilenames(std::ostream& stream, const std::list<std::string>& names) {
    sliced::Entries entries;
    for (const std::string& name : names) {
        if (!sliced::isStorable(name)) return false;
        entries.push_back({name});
    }
    return stream.good() && (stream << sliced::formatEntries(entries)).flush().good();
}

}  // namespace quarnel
