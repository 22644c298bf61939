#pragma once

#include <chrono>
#include <deque>
#include <fstream>
#include <optional>
#include <string>

namespace quarnel::strell {

/// The files of a `MediaBuffer`, addressed by absolute offsets. For one thread at a time.
class SliceRow {
public:
    struct Ring {
        std::string directory;
        std::string baseName;
        std::string extension;
        std::chrono::seconds period{0};
        std::size_t maximumSlices = 0;  ///< 0 keeps all.
    };

    struct Slice {
        std::string path;
        unsigned long long number;
        unsigned long long begin;
        unsigned long long end;
    };

    /// The slice that one reader has open.
    struct OpenSlice {
        std::ifstream file;
        unsigned long long number = 0;
    };

    explicit SliceRow(Ring ring) : _ring(std::move(ring)) {}
    explicit SliceRow(std::string masterFilename) : _masterFilename(std::move(masterFilename)) {}

    bool isRing() const { return _masterFilename.empty(); }
    std::string nextRingName() const;
    bool isNextSliceDue() const;
    bool isOverfull() const;

    /// A failure leaves the present slice in use.
    bool addSlice(const std::string& name);
    bool append(const unsigned char* data, unsigned int length);
    bool removeOldest();
    void removeFiles();

    const Slice& operator[](std::size_t index) const { return _slices[index]; }
    /// Where the slices begin that are not about to be deleted.
    unsigned long long validBegin() const;
    unsigned long long end() const { return _slices.back().end; }

    /// The bytes must lie in slices that are still present.
    bool read(OpenSlice& open, unsigned long long offset, unsigned char* data,
              unsigned long long length) const;

private:
    std::string pathOf(const std::string& name) const;
    bool list(const std::string& name) const;

    Ring _ring;
    std::string _masterFilename;
    std::deque<Slice> _slices;
    unsigned long long _nextNumber = 0;
    std::ofstream _newest;
    std::chrono::steady_clock::time_point _newestSince;
};

}  // namespace quarnel::strell
