#pragma once

#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/SlicedFile.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"

namespace quarnel::strell {

/// An archive as it is being recorded: its record and its `SlicedFile`. For one thread at a time.
class QUARNEL_API Archive {
public:
    /// True when the archive's file can be read; its length then goes into the record.
    static bool exists(ArchiveInformation& information);

    /// Each closes the file. With `archiveExtension`, which the slices get, the record's file name
    /// is a master file; only that form has named slices, can move and can lose slices.
    bool initialize(const ArchiveInformation& information);
    bool initialize(const ArchiveInformation& information, const std::string& archiveExtension,
                    const std::string& firstSliceName = "");
    bool isInitialized() const { return _initialized; }
    bool getArchiveInformation(ArchiveInformation& information) const;

    /// Opens for appending, and creates what is missing.
    bool open();
    bool isOpen() const { return _initialized && _file.isOpen(); }
    void close() { _file.close(); }

    /// In bytes, also while closed.
    bool getLength(unsigned long long& length) const;
    /// Both are 0 while closed.
    unsigned long long getCurrentSliceLength() const { return _file.getCurrentSliceOffset(); }
    unsigned int getNumberOfSlices() const { return _file.getNumberOfSlices(); }

    /// Buffered: a full disk shows by `flush` at the latest.
    bool write(const unsigned char* data, unsigned int length);
    bool flush();
    bool newSlice();
    bool newSlice(const std::string& name);
    /// A relative `sliceDirectory` starts at the new master file. The archive table is not told.
    bool move(const std::string& filename, const std::string& sliceDirectory);

private:
    friend class ArchiveManager;

    struct MasterFile {
        std::string sliceExtension;
        std::string firstSliceName;
    };

    bool hasMasterFile() const { return _initialized && _masterFile; }
    bool remove();
    bool removeSlice(unsigned long long& length);

    SlicedFile _file;
    bool _initialized = false;
    ArchiveInformation _information;
    std::optional<MasterFile> _masterFile;
};

}  // namespace quarnel::strell
