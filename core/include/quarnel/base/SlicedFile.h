#pragma once

#include <iosfwd>
#include <list>
#include <memory>
#include <string>

#include "quarnel/Export.h"

namespace quarnel {

namespace sliced {
struct Layout;
class Reader;
class Writer;
}  // namespace sliced

/// One stream of bytes that is stored as a series of files, its slices. The name picks the layout:
///
/// - numbered: "clip.ts" stands for clip/clip-0.ts, clip/clip-1.ts and so on;
/// - master: a name that ends in ".xml" or ".XML" is a file that lists the slices, one a line.
///
/// An object serves one thread at a time. A reader may follow a writer, also in another process,
/// and misses nothing when slices that it has passed are removed. Offsets then fall, since they
/// count from the oldest byte that is left. A reader that the removal overtakes finishes its slice
/// and the next, and goes on with the oldest one, which it logs.
class QUARNEL_API SlicedFile {
public:
    enum OpenModeEnum { WRITE = 0, READ = 1 };
    enum SeekDirectionEnum { BEGIN = 0, CURRENT = 1, END = 2 };

    SlicedFile();
    ~SlicedFile();

    /// Opens either layout; false when already open. Writing continues an existing file. When
    /// `limited`, a new slice starts whenever one reaches `maximumSliceSize` bytes (at least 1);
    /// otherwise `newSlice` starts slices, and must start the first one of a new master file.
    bool open(const std::string& filename, OpenModeEnum mode, bool limited = false,
              unsigned int maximumSliceSize = 0);

    /// These open a master file for writing, and say how new slices are named. The directory and
    /// the name default to those of `splitFilename`.
    bool open(const std::string& masterFilename, const std::string& sliceDirectory,
              const std::string& sliceName, const std::string& sliceExtension);
    bool open(const std::string& masterFilename, const std::string& sliceDirectory,
              const std::string& sliceName, const std::string& sliceExtension,
              unsigned int maximumSliceSize);
    bool open(const std::string& masterFilename, const std::string& sliceExtension);
    bool open(const std::string& masterFilename, const std::string& sliceExtension,
              unsigned int maximumSliceSize);

    void close();
    bool isOpen() const;

    /// Appends bytes. They are buffered: readers see them, and a full disk shows, by `flush` at
    /// the latest.
    bool write(const unsigned char* data, unsigned int length);
    bool flush();
    /// Starts the next slice of a file that is not limited.
    bool newSlice();
    /// The same in the master layout, with a path that does not exist yet. A relative one starts
    /// at the master file's directory.
    bool newSlice(const std::string& name);

    /// The number of bytes read, which is short or 0 at the present end of the data; -1 on failure.
    int read(unsigned char* data, int length);
    /// Moves the read position. A target beyond either end gives false and moves to that end.
    bool seek(long long offset, SeekDirectionEnum direction);

    /// The read position; 0 while writing. All of these queries give 0 when closed.
    unsigned long long getOffset() const;
    unsigned long long getLength() const;
    unsigned long long getCurrentSliceOffset() const;
    unsigned int getCurrentSliceNumber() const;
    unsigned int getNumberOfSlices() const;

    /// Closes an open file and deletes its slices, its master file and, if empty, their directory.
    bool remove();
    /// Closes an open file and deletes one slice; those after it move up. Slice 0 goes only while
    /// there is a slice 1.
    bool remove(unsigned long long& length, unsigned int slice);
    bool remove(unsigned int slice);

    /// Moves the master-layout file that was last opened, and opens it again. A relative
    /// `sliceDirectory` starts at the new master file's directory. Fails where another file that is
    /// not empty has the new name. A failure is logged, and the slices that had moved are put back.
    bool move(const std::string& masterFilename, const std::string& sliceDirectory);

    /// "/data/clip.ts" gives "/data/clip", "clip" and "ts". Always true.
    static bool splitFilename(std::string& stem, std::string& name, std::string& extension,
                              const std::string& filename);
    /// The paths of a file's slices. They replace `paths` in the master layout, and are appended to
    /// it in the numbered one.
    static bool getFilenames(std::list<std::string>& paths, const std::string& filename);
    /// Writes a master file that lists `names`.
    static bool writeFilenames(std::ostream& stream, const std::list<std::string>& names);

private:
    bool open(const sliced::Layout& layout, OpenModeEnum mode);

    std::unique_ptr<sliced::Layout> _layout;  ///< Of the file last opened; never null.
    OpenModeEnum _mode = READ;
    std::unique_ptr<sliced::Reader> _reader;
    std::unique_ptr<sliced::Writer> _writer;
};

}  // namespace quarnel
