#pragma once

#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Thread.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

class SliceRow;

/// Records a live source into slice files, which any number of readers follow or seek in.
/// `isActive` tells whether it records. One thread starts and stops it; all else is for any thread.
///
/// Absolute offsets count from the first byte ever recorded. A ring keeps up to two slices beyond
/// its maximum, so that slow readers can leave them; they are no longer part of the valid range.
class QUARNEL_API MediaBuffer : public Thread {
public:
    static constexpr unsigned int BUFFER_LENGTH = 16384;

    enum SeekEnum { BEGIN = 0, END = 1, CURRENT = 2 };

    MediaBuffer();
    ~MediaBuffer() override;

    /// Records into a ring of files "directory/baseName-N.extension", a new one every
    /// `slicePeriod` seconds. A period or a maximum of 0 keeps everything. `source` is borrowed,
    /// opened here and never closed.
    bool start(const std::string& directory, const std::string& baseName,
               const std::string& extension, unsigned int slicePeriod, unsigned int maximumSlices,
               MediaSource* source);
    /// Records into slices that the caller names, listed in a master file that `SlicedFile` reads.
    bool start(const std::string& masterFilename, const std::string& firstSlice,
               MediaSource* source);
    /// Also closes all readers.
    void stop();
    /// Only with a master file, at whose directory a relative name starts.
    bool newSlice(const std::string& name);

    /// True at first.
    bool getDeleteFilesOnStop() const { return _deleteFilesOnStop; }
    void setDeleteFilesOnStop(bool enabled) { _deleteFilesOnStop = enabled; }

    /// The valid range, in absolute offsets.
    unsigned long long getStartOffset() const;
    unsigned long long getEndOffset() const;
    unsigned long long getLength() const;

    /// A new reader stands at the start of the valid range.
    bool open(unsigned int& readerNumber);
    bool isOpen(unsigned int readerNumber) const;
    void close(unsigned int readerNumber);

    /// The number of bytes read. A negative `length` reads those before the reader, in media
    /// order, and moves it back. At the live end this waits for the recorder and gives 0, so the
    /// media is over only when `isActive` was false before the call. -1 on failure, and at the end
    /// of a recording that an error cut short.
    int read(unsigned char* data, int length, unsigned int readerNumber);
    /// To an absolute offset.
    bool seek(unsigned long long offset, unsigned int readerNumber);
    bool seek(long long offset, SeekEnum from, unsigned int readerNumber);
    /// Unless `absolute`, from the start of the valid range. 0 for an unknown reader.
    long long getOffset(unsigned int readerNumber, bool absolute) const;
    /// The bytes that the reader was made to skip because its slice was deleted.
    unsigned long long getOffsetAdjustment(unsigned int readerNumber) const;

protected:
    void run() override;

private:
    struct ReaderStruct;
    enum class State { Idle, Recording, Ended, Failed };

    bool prepare(MediaSource* source);
    bool begin(std::unique_ptr<SliceRow> slices, const std::string& firstSlice);
    State record();
    bool store(const unsigned char* data, unsigned int length);
    bool dropOldestSlice();
    ReaderStruct* findReader(unsigned int readerNumber) const;

    mutable std::mutex _mutex;
    std::condition_variable _changed;
    unsigned long long _wakeUps = 0;
    State _state = State::Idle;
    MediaSource* _source = nullptr;
    std::unique_ptr<SliceRow> _slices;  ///< Null while idle.
    std::map<unsigned int, std::unique_ptr<ReaderStruct>> _readers;
    unsigned int _nextReaderNumber = 0;
    std::atomic<bool> _stopping = false;
    std::atomic<bool> _deleteFilesOnStop = true;
};

}  // namespace quarnel::strell
