#include "quarnel/strell/database/Archive.h"

namespace quarnel::strell {

bool Archive::exists(ArchiveInformation& information) {
    SlicedFile file;
    if (!file.open(information.getFilename(), SlicedFile::READ)) return false;
    information.setLength(file.getLength());
    return true;
}

bool Archive::initialize(const ArchiveInformation& information) {
    close();
    _information = information;
    _masterFile.reset();
    _initialized = true;
    return true;
}

bool Archive::initialize(const ArchiveInformation& information, const std::string& archiveExtension,
                         const std::string& firstSliceName) {
    initialize(information);
    _masterFile = {archiveExtension, firstSliceName};
    return true;
}

bool Archive::getArchiveInformation(ArchiveInformation& information) const {
    if (_initialized) information = _information;
    return _initialized;
}

bool Archive::open() {
    if (!_initialized) return false;
    if (isOpen()) return true;
    if (!_masterFile) return _file.open(_information.getFilename(), SlicedFile::WRITE);

    if (!_file.open(_information.getFilename(), _masterFile->sliceExtension)) return false;
    if (_file.getNumberOfSlices() > 0) return true;
    const std::string& name = _masterFile->firstSliceName;
    if (name.empty() ? _file.newSlice() : _file.newSlice(name)) return true;
    close();
    return false;
}

bool Archive::getLength(unsigned long long& length) const {
    if (isOpen()) {
        length = _file.getLength();
        return true;
    }
    ArchiveInformation onDisk = _information;
    return _initialized && exists(onDisk) && onDisk.getLength(length);
}

bool Archive::write(const unsigned char* data, unsigned int length) {
    return _initialized && _file.write(data, length);
}

bool Archive::flush() {
    return _initialized && (!isOpen() || _file.flush());
}

bool Archive::newSlice() {
    return _initialized && _file.newSlice();
}

bool Archive::newSlice(const std::string& name) {
    return hasMasterFile() && _file.newSlice(name);
}

bool Archive::move(const std::string& filename, const std::string& sliceDirectory) {
    if (!hasMasterFile() || !open() || !_file.move(filename, sliceDirectory)) return false;
    _information.setFilename(filename);
    return true;
}

bool Archive::remove() {
    if (!open() || !_file.remove()) return false;
    _initialized = false;
    return true;
}

bool Archive::removeSlice(unsigned long long& length) {
    return hasMasterFile() && getNumberOfSlices() >= 2 && _file.remove(length, 0) && open();
}

}  // namespace quarnel::strell
